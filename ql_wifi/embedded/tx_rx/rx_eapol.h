// Received EAPOL frames: to the handshakes, or up to the 802.1X daemon. Each function takes the block's packet.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;
struct RX_BLK;

void rx_eapol_frm_handle(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, RX_BLK *, u8 wdev_idx);
void Indicate_EAPOL_Packet(VSMP_ADAPTER *, RX_BLK *, u8 wdev_idx); // of the station that the block names
