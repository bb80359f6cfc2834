// VHT: elements, channels and the settings of the interfaces.
#pragma once

#include "ql_wifi/records/adapter.h"

u8 vht_cent_ch_freq(u8 channel, u8 vht_bw); // centre of the block that holds the channel
const char *VhtBw2Str(u8 vht_bw);           // "80" and so on

void vsmp_set_vht(VSMP_ADAPTER *, DESIRED_HT_PHY_INFO *);
