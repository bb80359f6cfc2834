// The PHY rate that a transmit setting gives.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

extern const u32 VesnorRate[256]; // in 500 kbit/s, for one stream

void VsmpDrvMaxRateGet(VSMP_ADAPTER *, u8 mode, u8 short_gi, u8 bw, u8 mcs, u8 streams, u32 *rate); // bit/s
