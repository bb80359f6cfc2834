// Computes the PHY rate of a transmit setting.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

extern const u32 VesnorRate[256]; // PHY rates in units of 500 kbit/s. The VHT rates are those of one stream

void VsmpDrvMaxRateGet(VSMP_ADAPTER *, u8 mode, u8 short_gi, u8 bw, u8 mcs, u8 streams, u32 *rate); // rate: bit/s
