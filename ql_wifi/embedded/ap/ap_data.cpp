#include "ql_wifi/embedded/ap/ap_data.h"

#include "ql_wifi/embedded/common/transmit/mlme_edca.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/records/adapter.h"

namespace {

constexpr u32 ETH_HEADER_LEN = 14, LLC_SNAP_LEN = 8, VLAN_TAG_LEN = 4, IP_HEADER_LEN = 20;
constexpr u16 LENGTH_MAX = 1500; // above: a type
enum : u16 { TYPE_IPV4 = 0x0800, TYPE_ARP = 0x0806, TYPE_VLAN = 0x8100, TYPE_IPV6 = 0x86DD, TYPE_EAPOL = 0x888E };
constexpr u8 TX_CLASS_SINGLE = 2; // leaves as it is, at a safe rate

constexpr u8 WMM_UP2AC_MAP[8] = {QID_BE, QID_BK, QID_BK, QID_BE, QID_VI, QID_VI, QID_VO, QID_VO};

u16 get_be16(const u8 *p) { return u16(p[0] << 8 | p[1]); }

// How far a frame was read: its type, and what lies behind it.
struct Parsed {
    u16 type;
    const u8 *payload, *end;

    bool has(u32 bytes) const { return u32(end - payload) >= bytes; }
};

bool skip_llc_snap(Parsed *frame, PacketMarks &marks)
{
    if (!frame->has(LLC_SNAP_LEN) || frame->payload[0] != 0xAA || frame->payload[1] != 0xAA || frame->payload[2] != 3)
        return false;
    frame->type = get_be16(frame->payload + 6);
    frame->payload += LLC_SNAP_LEN;
    marks.kind |= PKT_KIND_LLC_SNAP;
    return true;
}

bool skip_vlan_tag(Parsed *frame, const WDEV *wdev, PacketMarks &marks, u8 *priority)
{
    if (!frame->has(VLAN_TAG_LEN))
        return false;
    const u16 tag = get_be16(frame->payload), vlan_id = tag & 0xFFF;
    const u16 own = wdev->wdev_type == WDEV_TYPE_AP ? static_cast<const MBSS_ENTRY *>(wdev->func_dev)->VLAN_VID : 0;
    if (own && own != vlan_id) {
        LOG(LOG_TX, LOG_ERROR, "%s():failed for VLAN_ID(vlan_id=%d, VLAN_VID=%d)\n", "VSMPCheckEtherType", vlan_id,
            own);
        return false;
    }
    *priority = u8(tag >> 13);
    frame->type = get_be16(frame->payload + 2);
    frame->payload += VLAN_TAG_LEN;
    marks.kind |= PKT_KIND_VLAN;
    return true;
}

u8 ip_priority(const Parsed &frame)
{
    if (frame.type == TYPE_IPV4 && frame.has(2))
        return frame.payload[1] >> 5;
    if (frame.type == TYPE_IPV6 && frame.has(1) && frame.payload[0] >> 4 == 6)
        return frame.payload[0] >> 1 & 7;
    return 0;
}

bool is_dhcp(const Parsed &frame)
{
    constexpr u8 udp = 17;
    constexpr u16 server = 67, client = 68;
    const u32 header_len = 4 * (frame.payload[0] & 0xF);
    if (frame.payload[9] != udp || !frame.has(header_len + 4))
        return false;
    const u16 from = get_be16(frame.payload + header_len), to = get_be16(frame.payload + header_len + 2);
    return (from == client && to == server) || (from == server && to == client);
}

void mark_protocol(const Parsed &frame, u32 len, PacketMarks &marks)
{
    u8 kind = 0;
    if (frame.type == TYPE_IPV4) {
        ASSERT_TEXT(len > ETH_HEADER_LEN + IP_HEADER_LEN, "(pktLen > (ETH_HDR_LEN + IP_HDR_LEN))");
        marks.kind |= PKT_KIND_IPV4;
        if (frame.has(IP_HEADER_LEN) && is_dhcp(frame))
            kind = PKT_KIND_ARP_DHCP;
    } else if (frame.type == TYPE_ARP) {
        kind = PKT_KIND_ARP_DHCP;
    } else if (frame.type == TYPE_EAPOL) {
        kind = PKT_KIND_EAPOL;
    }
    if (kind) {
        marks.kind |= kind;
        marks.tx_class = TX_CLASS_SINGLE;
    }
    marks.ether_type[0] = u8(frame.type);
    marks.ether_type[1] = u8(frame.type >> 8);
}

} // namespace

int VSMPCheckEtherType(VSMP_ADAPTER *pAd, NDIS_PACKET *pkt, TR_ENTRY *, WDEV *wdev, u8 *user_priority, u8 *que_idx)
{
    *user_priority = 0;
    *que_idx = QID_BE;
    const u32 linear = pkt->len - pkt->data_len;
    ASSERT(pkt->data);
    if (!pkt->data || linear < ETH_HEADER_LEN)
        return FALSE;

    PacketMarks &marks = packet_marks(pkt);
    marks.kind = 0;
    Parsed frame{get_be16(pkt->data + 12), pkt->data + ETH_HEADER_LEN, pkt->data + linear};
    if (frame.type <= LENGTH_MAX && !skip_llc_snap(&frame, marks))
        return FALSE;
    u8 priority;
    if (frame.type != TYPE_VLAN)
        priority = ip_priority(frame);
    else if (!skip_vlan_tag(&frame, wdev, marks, &priority))
        return FALSE;
    mark_protocol(frame, pkt->len, marks);

    if (!wdev->bWmmCapable)
        return TRUE;
    const u8 queue = WMM_UP2AC_MAP[priority];
    if (ap_edca_of(pAd, wdev)->Acm[queue]) // nobody was admitted
        return TRUE;
    *user_priority = priority;
    *que_idx = queue;
    return TRUE;
}

int VSMP_OffloadFillTxBlkInfo(VSMP_ADAPTER *, TX_BLK *pTxBlk)
{
    NDIS_PACKET *pkt = pTxBlk->cur_pkt;
    if (!pkt)
        return 0;
    const PacketMarks &marks = packet_marks(pkt);
    pTxBlk->pSrcBufHeader = pTxBlk->pSrcBufData = pkt->data;
    pTxBlk->SrcBufLen = pkt->len;
    pTxBlk->wdev_idx = marks.wdev_idx;
    if (marks.is_mgmt)
        pTxBlk->blk_flags |= TXBLK_F_MGMT;
    if (marks.clear_frame)
        pTxBlk->blk_flags |= TXBLK_F_NO_ENCRYPT;
    return 1;
}
