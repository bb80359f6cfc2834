// Received data as Ethernet frames: up to the network stack, and to other stations. Each function takes its packet.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;
struct RX_BLK;

void Indicate_Legacy_Packet(VSMP_ADAPTER *, RX_BLK *, u8 wdev_idx);
void Indicate_802_3_Packet(VSMP_ADAPTER *, RX_BLK *, u8 wdev_idx); // one that the chip has translated
u32 Indicate_AMSDU_Packet(VSMP_ADAPTER *, RX_BLK *, u8 wdev_idx);  // how many parts were looked at
// Two frames in one: the length of the second, the first one's body, and the second as an Ethernet frame.
void Indicate_AVesnor_Packet(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, RX_BLK *, u8 wdev_idx);

// The packet's marks name interface and station.
u32 deaggregate_AMSDU_announce(VSMP_ADAPTER *, NDIS_PACKET *, u8 *data, u32 len, u8 op_mode);
void Announce_or_Forward_802_3_Packet(VSMP_ADAPTER *, NDIS_PACKET *, u8 wdev_idx, u8 op_mode);
