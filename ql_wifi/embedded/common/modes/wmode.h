// Sets of wireless modes (WMODE_*).
#pragma once

#include "ql_wifi/os/linux/types.h"

int wmode_band_equal(u8 a, u8 b); // TRUE: both or neither have modes of each band
u8 wmode_2_rfic(u8 wmode);        // RF_CAP_*; none counts as 2.4 GHz
u8 channel_2_rfic(u8 channel);    // RF_CAP_* of the channel's band
char *wmode_2_str(u8 wmode);      // "B/G/gN", the caller's to free; null without memory
