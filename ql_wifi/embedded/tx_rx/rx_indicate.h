// Delivers received data as Ethernet frames, to the network stack and to other stations. The functions that deliver a
// packet also take it over.
#pragma once

#include "ql_wifi/embedded/common/frames/ethernet.h"
#include "ql_wifi/records/adapter.h"

void Indicate_Legacy_Packet(VSMP_ADAPTER *, RX_BLK *, u8 wdev_idx);
void Indicate_802_3_Packet(VSMP_ADAPTER *, RX_BLK *, u8 wdev_idx); // for frames that the chip has translated to 802.3
// Returns the number of subframes, including a malformed subframe at the end.
u32 Indicate_AMSDU_Packet(VSMP_ADAPTER *, RX_BLK *, u8 wdev_idx);
// Delivers both frames of an aggregate in the vendor's own format. The body contains the length of the second frame (2
// bytes), the body of the first frame, and the second frame with its Ethernet header.
void Indicate_AVesnor_Packet(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, RX_BLK *, u8 wdev_idx);

// True: the sender may use this source address. A station may use only its own address. This also holds for each
// subframe of an A-MSDU, because a subframe has its own source address field, and could contain the address of another
// device.
inline bool is_source_address_allowed(const MAC_TABLE_ENTRY &sender, const u8 *source)
{
    return sender.EntryType != ENTRY_TYPE_STA_CLIENT || same_address(sender.Addr, source);
}
std::span<u8> amsdu_body(const RX_BLK *); // returns the subframes of an A-MSDU

// The packet's control block must contain the WCID of the sender. deaggregate_AMSDU_announce() also reads the index of
// the interface there.
u32 deaggregate_AMSDU_announce(VSMP_ADAPTER *, NDIS_PACKET *, u8 *data, u32 len, u8 op_mode);
void Announce_or_Forward_802_3_Packet(VSMP_ADAPTER *, NDIS_PACKET *, u8 wdev_idx, u8 op_mode);
// Passes an Ethernet frame to the network stack. If a client link has received the frame, its destination is first
// replaced by the address of the host behind the link. MATEngineRxHandle() may also drop the frame.
void announce_802_3_packet(VSMP_ADAPTER *, NDIS_PACKET *, u8 op_mode);
