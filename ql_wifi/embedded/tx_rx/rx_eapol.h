// Passes received EAPOL frames to the WPA handshakes, or through the network stack to the 802.1X daemon. The functions
// take over the packet in the RX_BLK.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;
struct RX_BLK;

void rx_eapol_frm_handle(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, RX_BLK *, u8 wdev_idx);
void Indicate_EAPOL_Packet(VSMP_ADAPTER *, RX_BLK *, u8 wdev_idx); // the sender is pRxBlk->pEntry
