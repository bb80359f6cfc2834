// Registers that only the firmware reaches.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

int QlCmdRFRegAccessRead(VSMP_ADAPTER *, u32 rf_idx, u32 offset, u32 *value);
