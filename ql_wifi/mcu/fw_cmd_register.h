// Commands to the firmware: registers that only it reaches, stored calibration, and its own checks.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct RLM_CAL_CACHE;

int QlCmdRFRegAccessRead(VSMP_ADAPTER *, u32 rf_idx, u32 offset, u32 *value);
int rlmCalCacheApply(VSMP_ADAPTER *, RLM_CAL_CACHE *);
int CmdExtGeneralTestOn(VSMP_ADAPTER *, u8 enable);
int CmdExtGeneralTestMode(VSMP_ADAPTER *, u8 module, u8 sub_module);
