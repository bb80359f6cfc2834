// Converts transmit rates to the 12-bit codes that descriptors and the chip's station table contain.
#pragma once

#include "ql_wifi/records/rates.h"

u16 tx_rate_to_tmi_rate(u8 mode, u8 mcs, u8 nsts, u8 stbc, u8 preamble); // preamble: not 0 for a long preamble
u8 get_nsts_by_mcs(u8 mode, u8 mcs, u8 stbc, u8 vht_nss);                // returns the number of space-time streams
