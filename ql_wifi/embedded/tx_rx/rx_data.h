// Slow path for received data frames: finds the sender, checks cipher, port and duplicates, and delivers the frame.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct RX_BLK;
struct WDEV;

// Both functions handle a data frame, and take over the packet in the RX_BLK.
void dev_rx_data_frm(VSMP_ADAPTER *, RX_BLK *);
void dev_rx_802_3_data_frm(VSMP_ADAPTER *, RX_BLK *); // for frames that the chip has translated to 802.3

bool rx_chk_duplicate_frame(VSMP_ADAPTER *, RX_BLK *, WDEV *); // returns true if the frame is a duplicate
