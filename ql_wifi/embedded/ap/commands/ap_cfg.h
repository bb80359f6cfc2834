// Settings of the access point that profile and private commands share.
#pragma once

#include "ql_wifi/records/netdev.h"

int ApCfg_Set_PerMbssMaxStaNum_Proc(VSMP_ADAPTER *, u32 bss, const char *text); // stations; 0: no limit
int ApCfg_Set_IdleTimeout_Proc(VSMP_ADAPTER *, const char *text);               // seconds, 60 at least
