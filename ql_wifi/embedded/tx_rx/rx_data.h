// Received data frames. Each takes the block's packet.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct RX_BLK;

void dev_rx_data_frm(VSMP_ADAPTER *, RX_BLK *);
void dev_rx_802_3_data_frm(VSMP_ADAPTER *, RX_BLK *); // those that the chip has translated
