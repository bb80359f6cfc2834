// Computes how long a frame occupies the channel.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

u16 VSMPCalcDuration(VSMP_ADAPTER *, u8 rate, u32 len); // returns microseconds. rate: legacy rate index; len: bytes
