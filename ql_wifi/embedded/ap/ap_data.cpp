#include "ql_wifi/embedded/ap/ap_data.h"

#include "ql_wifi/embedded/common/frames/ethernet.h"
#include "ql_wifi/embedded/common/frames/frame_view.h"
#include "ql_wifi/embedded/common/transmit/mlme_edca.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/records/adapter.h"

namespace {

constexpr u32 IP_HEADER_LEN = 20;
constexpr u8 TX_CLASS_SINGLE = 2; // leaves as it is, at a safe rate

constexpr u8 WMM_UP2AC_MAP[8] = {QID_BE, QID_BK, QID_BK, QID_BE, QID_VI, QID_VI, QID_VO, QID_VO};

// How far a frame was read: its type, and what lies behind it.
struct Parsed {
    u16 type;
    FrameView payload;
};

bool skip_llc_snap(Parsed *frame, PacketMarks &marks)
{
    const FrameView &llc = frame->payload;
    if (!llc.has(LLC_SNAP_LEN) || llc.left[0] != 0xAA || llc.left[1] != 0xAA || llc.left[2] != 3)
        return false;
    *frame = {llc.get_be16(6), llc.from(LLC_SNAP_LEN)};
    marks.kind |= PKT_KIND_LLC_SNAP;
    return true;
}

bool skip_vlan_tag(Parsed *frame, const WDEV *wdev, PacketMarks &marks, u8 *priority)
{
    const FrameView &tagged = frame->payload;
    if (!tagged.has(VLAN_TAG_LEN))
        return false;
    const u16 tag = tagged.get_be16(0), vlan_id = tag & 0xFFF;
    const u16 own = wdev->wdev_type == WDEV_TYPE_AP ? static_cast<const MBSS_ENTRY *>(wdev->func_dev)->VLAN_VID : 0;
    if (own && own != vlan_id) {
        LOG(LOG_TX, LOG_ERROR, "%s():failed for VLAN_ID(vlan_id=%d, VLAN_VID=%d)\n", "VSMPCheckEtherType", vlan_id,
            own);
        return false;
    }
    *priority = u8(tag >> 13);
    *frame = {tagged.get_be16(2), tagged.from(VLAN_TAG_LEN)};
    marks.kind |= PKT_KIND_VLAN;
    return true;
}

u8 ip_priority(const Parsed &frame)
{
    if (frame.type == ETHER_IPV4)
        return frame.payload.byte(1) >> 5;
    if (frame.type == ETHER_IPV6 && frame.payload.byte(0) >> 4 == 6)
        return frame.payload.byte(0) >> 1 & 7;
    return 0;
}

bool is_dhcp(const FrameView &ip)
{
    constexpr u8 udp = 17;
    constexpr u16 server = 67, client = 68;
    if (!ip.has(IP_HEADER_LEN) || ip.left[9] != udp)
        return false;
    const u32 header_len = 4 * (ip.left[0] & 0xF);
    const u16 from = ip.get_be16(header_len), to = ip.get_be16(header_len + 2);
    return (from == client && to == server) || (from == server && to == client);
}

void mark_protocol(const Parsed &frame, u32 len, PacketMarks &marks)
{
    u8 kind = 0;
    if (frame.type == ETHER_IPV4) {
        ASSERT_TEXT(len > ETH_HEADER_LEN + IP_HEADER_LEN, "(pktLen > (ETH_HDR_LEN + IP_HDR_LEN))");
        marks.kind |= PKT_KIND_IPV4;
        if (is_dhcp(frame.payload))
            kind = PKT_KIND_ARP_DHCP;
    } else if (frame.type == ETHER_ARP) {
        kind = PKT_KIND_ARP_DHCP;
    } else if (frame.type == ETHER_EAPOL) {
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

u8 ApAllowToSendPacket(VSMP_ADAPTER *pAd, WDEV *wdev, NDIS_PACKET *pkt, u8 *wcid)
{
    ASSERT(wdev->func_idx < pAd->ApCfg.BssidNum);
    ASSERT(wdev->wdev_type == WDEV_TYPE_AP);
    if (wdev->func_idx >= MAX_MBSSID_NUM)
        return FALSE;
    const WDEV *own = &pAd->ApCfg.MBSSID[wdev->func_idx].wdev;
    if (wdev != own)
        LOG(LOG_TX, LOG_ERROR, "%s(): wdev(0x%p) not equal MBSS(0x%p), func_idx=%d\n", __func__, wdev, own,
            wdev->func_idx);

    const u8 *dest = pkt->data;
    if (dest[0] & 1) {
        *wcid = wdev->tr_tb_idx;
        return wdev->PortSecured == PORT_SECURED;
    }
    const MAC_TABLE_ENTRY *entry = MacTableLookup2(pAd, dest, wdev);
    if (!entry || entry->Sst != SST_ASSOC)
        return FALSE;
    *wcid = entry->wcid;
    return TRUE;
}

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
    const FrameView whole{{pkt->data, linear}};
    Parsed frame{whole.get_be16(12), whole.from(ETH_HEADER_LEN)};
    if (frame.type <= ETHER_LENGTH_MAX && !skip_llc_snap(&frame, marks))
        return FALSE;
    u8 priority;
    if (frame.type != ETHER_VLAN)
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
