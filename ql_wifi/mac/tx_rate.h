// Transmit rates as descriptors and the station table have them: 12 bits.
#pragma once

#include "ql_wifi/records/rates.h"

u16 tx_rate_to_tmi_rate(u8 mode, u8 mcs, u8 nsts, u8 stbc, u8 preamble); // preamble: not 0 for a long one
u8 get_nsts_by_mcs(u8 mode, u8 mcs, u8 stbc, u8 vht_nss);                // space-time streams
