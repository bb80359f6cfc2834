// Settings of the access point that both the profile and private commands can change.
#pragma once

#include "ql_wifi/records/netdev.h"

// text: number of stations; 0: no limit
bool ApCfg_Set_PerMbssMaxStaNum_Proc(VSMP_ADAPTER *, u32 bss, const char *text);
bool ApCfg_Set_IdleTimeout_Proc(VSMP_ADAPTER *, const char *text); // text: seconds; less than 60 counts as 60
