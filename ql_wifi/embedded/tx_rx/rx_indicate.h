// Received data as Ethernet frames: up to the network stack, and to other stations. Each function takes its packet.
#pragma once

#include "ql_wifi/embedded/common/frames/ethernet.h"
#include "ql_wifi/records/adapter.h"

void Indicate_Legacy_Packet(VSMP_ADAPTER *, RX_BLK *, u8 wdev_idx);
void Indicate_802_3_Packet(VSMP_ADAPTER *, RX_BLK *, u8 wdev_idx); // one that the chip has translated
u32 Indicate_AMSDU_Packet(VSMP_ADAPTER *, RX_BLK *, u8 wdev_idx);  // how many parts were looked at
// Two frames in one: the length of the second, the first one's body, and the second as an Ethernet frame.
void Indicate_AVesnor_Packet(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, RX_BLK *, u8 wdev_idx);

// True: the sender may use this source address. A station may only use its own. Each part of an A-MSDU names a source,
// too, and could name another device.
inline bool is_source_address_allowed(const MAC_TABLE_ENTRY &sender, const u8 *source)
{
    return sender.EntryType != ENTRY_TYPE_STA_CLIENT || same_address(sender.Addr, source);
}
std::span<u8> amsdu_body(const RX_BLK *); // the parts of one that the chip did not take apart

// The packet's marks name interface and station.
u32 deaggregate_AMSDU_announce(VSMP_ADAPTER *, NDIS_PACKET *, u8 *data, u32 len, u8 op_mode);
void Announce_or_Forward_802_3_Packet(VSMP_ADAPTER *, NDIS_PACKET *, u8 wdev_idx, u8 op_mode);
