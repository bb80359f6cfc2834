// Conversions of wireless modes: sets of WMODE_* bits, for 802.11a, b, g, n and ac.
#pragma once

#include "ql_wifi/os/linux/types.h"

bool wmode_band_equal(u8 a, u8 b); // True: both sets contain modes of the same bands
u8 wmode_2_rfic(u8 wmode);         // returns RF_CAP_*; RF_CAP_2G for an empty set
u8 channel_2_rfic(u8 channel);     // returns RF_CAP_* of the channel's band
char *wmode_2_str(u8 wmode);       // returns a text like "B/G/gN" that the caller frees; null: no memory
