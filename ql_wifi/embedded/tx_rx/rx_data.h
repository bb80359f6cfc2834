// Received data frames: whose they are, whether they may come in, and where they go.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct RX_BLK;
struct WDEV;

// Each takes the block's packet.
void dev_rx_data_frm(VSMP_ADAPTER *, RX_BLK *);
void dev_rx_802_3_data_frm(VSMP_ADAPTER *, RX_BLK *); // those that the chip has translated

int rx_chk_duplicate_frame(VSMP_ADAPTER *, RX_BLK *, WDEV *); // 1: it came before
