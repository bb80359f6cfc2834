// How long a frame is on the air.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

u16 VSMPCalcDuration(VSMP_ADAPTER *, u8 rate, u32 len); // legacy rate index, bytes; microseconds
