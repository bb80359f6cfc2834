// Commands to the firmware: registers, calibration and small operations.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct RLM_CAL_CACHE;

int CmdExtGeneralTestOn(VSMP_ADAPTER *, u8 enable);
int CmdExtGeneralTestMode(VSMP_ADAPTER *, u8 module, u8 sub_module);
int rlmCalCacheApply(VSMP_ADAPTER *, RLM_CAL_CACHE *);
