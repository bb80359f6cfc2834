// Allocates and copies packets, writes their Ethernet headers, and passes received packets to the network stack.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

// The driver's part of a packet's control block (cb). vs54xx_send_packets() clears it for each packet of the network
// stack.
struct PacketControlBlock {
    u8 user_priority;
    u8 fragments;
    u8 wcid; // WCID of the receiver. VSMP_GET_PACKET_WCID returns WCID_NONE as -1
    u8 wdev_idx;
    u8 apcli_idx;   // only in management frames: index of the repeater client that sends the frame, or 255
    u8 tx_type;     // TX_BMC_FRAME: a group-addressed management frame. No code sets this value yet
    u8 kind;        // PKT_KIND_*
    u8 is_mgmt;     // 1: management frame. Its packet has space for the descriptor in front of the frame
    u8 clear_frame; // 1: the frame is sent unencrypted
    u8 more_data, eosp;
    u8 ether_type[2]; // EtherType, low byte first
    u8 tx_class;      // 1: group frame; 2: ARP, DHCP or EAPOL frame to a single receiver
    u8 txs_pid;
    u8 translated; // 1: the source address was already translated for the client link
    u8 spare[10];
};
constexpr u32 PACKET_CONTROL_BLOCK_OFFSET = 10;
static_assert(sizeof(PacketControlBlock) == 26 && alignof(PacketControlBlock) == 1);

enum : u8 {
    PKT_KIND_ARP_DHCP = 0x01,
    PKT_KIND_EAPOL = 0x02,
    PKT_KIND_IPV4 = 0x04,
    PKT_KIND_VLAN = 0x10,
    PKT_KIND_LLC_SNAP = 0x20,
    PKT_KIND_TEST = 0x40, // frame of the test mode
};

inline PacketControlBlock &packet_control_block(NDIS_PACKET *pkt)
{
    return *reinterpret_cast<PacketControlBlock *>(pkt->cb + PACKET_CONTROL_BLOCK_OFFSET);
}
inline s8 VSMP_GET_PACKET_WCID(NDIS_PACKET *pkt) { return s8(packet_control_block(pkt).wcid); }

struct PACKET_INFO {
    u32 BufferCount, PhysicalBufferCount, TotalPacketLength;
    u8 *pFirstBuffer;
};

NDIS_PACKET *VsmpOSNetPktAlloc(VSMP_ADAPTER *, u32 size); // allocates 2 more bytes, for the alignment of the IP header
NDIS_PACKET *VSMP_AllocateFragPacketBuffer(VSMP_ADAPTER *, u32 size);
Status VSMPAllocateNdisPacket(VSMP_ADAPTER *, NDIS_PACKET **, const u8 *header, u32 header_len, const u8 *data,
                              u32 data_len);
inline void VSMPFreeNdisPacket(VSMP_ADAPTER *, NDIS_PACKET *pkt) // pkt may be null
{
    if (pkt)
        kern::packet_free(pkt);
}
void VSMPFreeNdisPacketIRQ(VSMP_ADAPTER *, NDIS_PACKET *);
u32 VSMP_QueryPacketInfo(NDIS_PACKET *, PACKET_INFO *, u8 **data, u32 *len);
using kern::packet_orphan; // releases the packet from its socket, which may then send the next one
using kern::packet_push;
using kern::packet_put;
using kern::packet_reserve;
using kern::packet_trim;
inline void VsmpOsPktInit(NDIS_PACKET *pkt, NetDevice *dev, u8 *data, u32 len)
{
    pkt->dev = dev;
    pkt->data = data;
    pkt->len = len;
    pkt->tail = data + len;
}
NetDevice *VsmpOsPktNetDevGet(NDIS_PACKET *);
NDIS_PACKET *ClonePacket(VSMP_ADAPTER *, NDIS_PACKET *, u8 *data, u32 len);
NDIS_PACKET *DuplicatePacket(NetDevice *, NDIS_PACKET *);
// Both functions return the given packet if no other packet shares its bytes and it has enough room. Otherwise, they
// free the packet and return a copy, or null if there is no memory.
// - duplicate_pkt_with_TKIP_MIC() needs 8 bytes behind the data.
// - ExpandPacket() needs `headroom` and `tailroom`. It ignores `tailroom` if the packet's data is in several pieces.
NDIS_PACKET *duplicate_pkt_with_TKIP_MIC(VSMP_ADAPTER *, NDIS_PACKET *);
NDIS_PACKET *ExpandPacket(VSMP_ADAPTER *, NDIS_PACKET *, u32 headroom, u32 tailroom);

// Returns the packet itself if no other packet shares its bytes and "tailroom" bytes are free behind them. Otherwise
// returns a copy, or null if there is no memory. The caller has to free the copy as well as the packet.
NDIS_PACKET *copy_packet_if_not_writable(NDIS_PACKET *, u32 tailroom);

u32 VLAN_8023_Header_Copy(u16 vlan_vid, u16 vlan_priority, const u8 *header, u32 header_len, u8 *dest, const u8 *tpid);
void wlan_802_11_to_802_3_packet(NetDevice *, u8 op_mode, u16 vlan_vid, u16 vlan_priority, NDIS_PACKET *, u8 *data,
                                 u32 len, const u8 *header_802_3, const u8 *tpid);
NDIS_PACKET *duplicate_pkt_vlan(NetDevice *, u16 vlan_vid, u16 vlan_priority, const u8 *header, u32 header_len,
                                const u8 *data, u32 data_len, const u8 *tpid);
using L2SendFunction = void (*)(VSMP_ADAPTER *, NDIS_PACKET *, u8 argument);
bool VSMPL2FrameTxAction(VSMP_ADAPTER *, NetDevice *, L2SendFunction, u8 if_idx, const u8 *frame, u32 len, u8 argument);
NDIS_PACKET *VsmpOsPktIappMakeUp(NetDevice *, const u8 *station);
inline void VsmpOsPktProtocolAssign(NDIS_PACKET *pkt) { pkt->protocol = kern::eth_type_trans(pkt, pkt->dev); }
inline void VsmpOsPktRcvHandle(NDIS_PACKET *pkt) { kern::netif_rx(pkt); }
void VSMP_IndicateMediaState(VSMP_ADAPTER *, u32 state);
