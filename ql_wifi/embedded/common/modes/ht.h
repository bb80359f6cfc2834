// HT: capabilities of the interfaces and of the stations.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

// FALSE: no open interface runs 40 MHz on the channel. Else the bandwidth, the side and CommonCfg.CentralChannel.
int get_ht_cent_ch(VSMP_ADAPTER *, u8 *bw, u8 *ext_cha, u8 channel);
