#include "ql_wifi/os/linux/packet.h"

#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>

static constexpr u32 IP_ALIGN = 2; // bytes in front of the 14-byte Ethernet header: they align the IP header behind it
static constexpr u32 ETH_HEADER_LEN = 14;
static constexpr u32 VLAN_TAG_LEN = 4;
static constexpr u32 TKIP_MIC_LEN = 8;

// --- allocation -----------------------------------------------------------------------------------------

NDIS_PACKET *VsmpOSNetPktAlloc(VSMP_ADAPTER *, u32 size) { return kern::packet_alloc(size + IP_ALIGN); }

NDIS_PACKET *VSMP_AllocateFragPacketBuffer(VSMP_ADAPTER *, u32 size)
{
    NDIS_PACKET *pkt = kern::packet_alloc(size);
    if (!pkt)
        LOG(LOG_OS, LOG_ERROR, "can't allocate frag rx %ld size packet\n", size);
    return pkt;
}

static void append_packet_bytes(NDIS_PACKET *pkt, const u8 *data, u32 len)
{
    if (data && len)
        os_move_mem(kern::packet_put(pkt, len), data, len);
}

Status VSMPAllocateNdisPacket(VSMP_ADAPTER *, NDIS_PACKET **out, const u8 *header, u32 header_len, const u8 *data,
                              u32 data_len)
{
    constexpr u32 spare = 27;
    *out = kern::packet_alloc(header_len + data_len + spare);
    if (!*out)
        return STATUS_FAIL;
    append_packet_bytes(*out, header, header_len);
    append_packet_bytes(*out, data, data_len);
    return STATUS_OK;
}

void VSMPFreeNdisPacketIRQ(VSMP_ADAPTER *, NDIS_PACKET *pkt)
{
    if (pkt)
        kern::packet_free_irq(pkt);
}

u32 VSMP_QueryPacketInfo(NDIS_PACKET *pkt, PACKET_INFO *info, u8 **data, u32 *len)
{
    *info = {.BufferCount = 1, .PhysicalBufferCount = 1, .TotalPacketLength = pkt->len, .pFirstBuffer = pkt->data};
    *data = pkt->data;
    *len = pkt->len;
    return pkt->len;
}

NetDevice *VsmpOsPktNetDevGet(NDIS_PACKET *pkt) { return pkt->dev; }

// --- copies ---------------------------------------------------------------------------------------------

NDIS_PACKET *ClonePacket(VSMP_ADAPTER *, NDIS_PACKET *pkt, u8 *data, u32 len)
{
    ASSERT(pkt);
    if (!pkt)
        return nullptr;
    ASSERT_TEXT(len < 1530, "sz < 1530");

    NDIS_PACKET *clone = kern::packet_clone(pkt);
    if (clone)
        VsmpOsPktInit(clone, pkt->dev, data, len);
    return clone;
}

NDIS_PACKET *DuplicatePacket(NetDevice *dev, NDIS_PACKET *pkt)
{
    NDIS_PACKET *clone = kern::packet_clone(pkt);
    if (clone)
        clone->dev = dev;
    return clone;
}

static NDIS_PACKET *copy_and_free_packet(NDIS_PACKET *pkt, u32 headroom, u32 tailroom, const char *failure)
{
    NDIS_PACKET *copy = kern::packet_copy(pkt, headroom, tailroom);
    if (!copy)
        LOG(LOG_OS, LOG_ERROR, failure);
    kern::packet_free(pkt);
    return copy;
}

NDIS_PACKET *duplicate_pkt_with_TKIP_MIC(VSMP_ADAPTER *, NDIS_PACKET *pkt)
{
    // The caller writes the MIC behind the frame. This needs free space there, and no other packet may share the bytes.
    if (!kern::packet_shared(pkt) && kern::packet_tailroom(pkt) >= TKIP_MIC_LEN)
        return pkt;
    return copy_and_free_packet(pkt, kern::packet_headroom(pkt), TKIP_MIC_LEN,
                                "Extend Tx.MIC for packet failed!, dropping packet!\n");
}

NDIS_PACKET *ExpandPacket(VSMP_ADAPTER *, NDIS_PACKET *pkt, u32 headroom, u32 tailroom)
{
    const u32 head = kern::packet_headroom(pkt), tail = kern::packet_tailroom(pkt);
    const bool linear = pkt->data_len == 0;
    if (!kern::packet_shared(pkt) && head >= headroom && (tail >= tailroom || !linear))
        return pkt;
    return copy_and_free_packet(pkt, std::max(head, headroom), std::max(tail, tailroom),
                                "Extend Tx buffer for WPI failed!, dropping packet!\n");
}

NDIS_PACKET *copy_packet_if_not_writable(NDIS_PACKET *pkt, u32 tailroom)
{
    if (!kern::packet_shared(pkt) && kern::packet_tailroom(pkt) >= tailroom)
        return pkt;
    return kern::packet_copy(pkt, kern::packet_headroom(pkt), tailroom);
}

// --- Ethernet headers -----------------------------------------------------------------------------------

u32 VLAN_8023_Header_Copy(u16 vlan_vid, u16 vlan_priority, const u8 *header, u32 header_len, u8 *dest, const u8 *tpid)
{
    if (vlan_vid == 0) {
        os_move_mem(dest, header, header_len);
        return 0;
    }

    constexpr u32 addresses = 2 * ADDR_LEN;
    const u16 tci = u16((vlan_priority & 0x7) << 13 | (vlan_vid & 0xFFF));
    os_move_mem(dest, header, addresses);
    os_move_mem(dest + addresses, tpid, 2);
    dest[addresses + 2] = u8(tci >> 8);
    dest[addresses + 3] = u8(tci);
    os_move_mem(dest + addresses + VLAN_TAG_LEN, header + addresses, header_len - addresses);
    return VLAN_TAG_LEN;
}

static u32 tag_len(u16 vlan_vid) { return vlan_vid ? VLAN_TAG_LEN : 0; }

void wlan_802_11_to_802_3_packet(NetDevice *dev, u8, u16 vlan_vid, u16 vlan_priority, NDIS_PACKET *pkt, u8 *data,
                                 u32 len, const u8 *header_802_3, const u8 *tpid)
{
    ASSERT_TEXT(header_802_3, "pHeader802_3");
    if (!header_802_3)
        return;

    VsmpOsPktInit(pkt, dev, data, len);
    u8 *header = kern::packet_push(pkt, ETH_HEADER_LEN + tag_len(vlan_vid));
    VLAN_8023_Header_Copy(vlan_vid, vlan_priority, header_802_3, ETH_HEADER_LEN, header, tpid);
}

// Allocates an empty packet for a frame that the driver builds. Returns null if there is no memory.
static NDIS_PACKET *frame_alloc(NetDevice *dev, u32 len)
{
    NDIS_PACKET *pkt = kern::packet_alloc(len + IP_ALIGN);
    if (!pkt)
        return nullptr;
    kern::packet_reserve(pkt, IP_ALIGN);
    pkt->dev = dev;
    return pkt;
}

NDIS_PACKET *duplicate_pkt_vlan(NetDevice *dev, u16 vlan_vid, u16 vlan_priority, const u8 *header, u32 header_len,
                                const u8 *data, u32 data_len, const u8 *tpid)
{
    const u32 tagged_len = header_len + tag_len(vlan_vid);
    NDIS_PACKET *pkt = frame_alloc(dev, tagged_len + data_len);
    if (!pkt)
        return nullptr;
    VLAN_8023_Header_Copy(vlan_vid, vlan_priority, header, header_len, kern::packet_put(pkt, tagged_len), tpid);
    append_packet_bytes(pkt, data, data_len);
    return pkt;
}

// --- the driver's own layer-2 frames --------------------------------------------------------------------

bool VSMPL2FrameTxAction(VSMP_ADAPTER *pAd, NetDevice *dev, L2SendFunction send, u8, const u8 *frame, u32 len,
                         u8 argument)
{
    NDIS_PACKET *pkt = frame_alloc(dev, len);
    if (!pkt) {
        LOG(LOG_OS, LOG_ERROR, "%s : Error! Can't allocate a skb.\n", __func__);
        return false;
    }
    append_packet_bytes(pkt, frame, len);
    LOG(LOG_OS, LOG_TRACE, "%s doen\n", __func__);
    send(pAd, pkt, argument);
    return true;
}

// Layer-2 Update frame (IEEE 802.11F): a broadcast with a station's address as source. From this frame, the switches of
// the network learn at which port the station now is.
struct IappL2Update {
    u8 destination[ADDR_LEN], source[ADDR_LEN];
    u8 length[2]; // big-endian
    u8 dsap, ssap, control;
    u8 xid_info[3];
};
WIRE_SIZE(IappL2Update, 20);

NDIS_PACKET *VsmpOsPktIappMakeUp(NetDevice *dev, const u8 *station)
{
    if (!dev)
        return nullptr;

    IappL2Update update{.destination = {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF},
                        .length = {0x00, 0x06},
                        .dsap = 0x00,
                        .ssap = 0x01,
                        .control = 0xAF,
                        .xid_info = {0x81, 0x01, 0x02}};
    os_move_mem(update.source, station, ADDR_LEN);

    NDIS_PACKET *pkt = frame_alloc(dev, sizeof update);
    if (!pkt) {
        LOG(LOG_OS, LOG_ERROR, "Error! Can't allocate a skb.\n");
        return nullptr;
    }
    append_packet_bytes(pkt, reinterpret_cast<const u8 *>(&update), sizeof update);
    return pkt;
}

// --- connection state -----------------------------------------------------------------------------------

void VSMP_IndicateMediaState(VSMP_ADAPTER *pAd, u32 state)
{
    if (state)
        flags_set(&pAd->OpStatusFlags, OP_STATUS_MEDIA_CONNECTED);
    else
        flags_clear(&pAd->OpStatusFlags, OP_STATUS_MEDIA_CONNECTED);
}
