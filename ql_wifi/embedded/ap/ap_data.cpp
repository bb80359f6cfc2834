#include "ql_wifi/embedded/ap/ap_data.h"

#include "ql_wifi/embedded/common/frames/ethernet.h"
#include "ql_wifi/embedded/common/frames/frame_view.h"
#include "ql_wifi/embedded/common/transmit/ct_send.h"
#include "ql_wifi/embedded/common/transmit/fast_path.h"
#include "ql_wifi/embedded/common/transmit/ip_gather.h"
#include "ql_wifi/embedded/common/transmit/tx_header.h"
#include "ql_wifi/embedded/common/transmit/tx_swq.h"
#include "ql_wifi/embedded/common/transmit/wdev_tx.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/hw_ctrl/resources/mlme_edca.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/records/adapter.h"

namespace {

constexpr u32 IP_HEADER_LEN = 20;
constexpr u8 TX_CLASS_GROUP = 1, TX_CLASS_SINGLE = 2; // TX_CLASS_SINGLE: ARP, DHCP and EAPOL packets

constexpr u8 WMM_UP2AC_MAP[8] = {QID_BE, QID_BK, QID_BK, QID_BE, QID_VI, QID_VI, QID_VO, QID_VO};

// State while a frame's headers are parsed: the last EtherType that was found, and the bytes behind it.
struct ParsedFrame {
    u16 type;
    FrameView payload;
};

bool parse_llc_snap(ParsedFrame *frame, PacketControlBlock &marks)
{
    const FrameView &llc = frame->payload;
    if (!llc.has(LLC_SNAP_LEN) || llc.left[0] != 0xAA || llc.left[1] != 0xAA || llc.left[2] != 3)
        return false;
    *frame = {llc.get_be16(6), llc.from(LLC_SNAP_LEN)};
    marks.kind |= PKT_KIND_LLC_SNAP;
    return true;
}

bool parse_and_check_vlan_tag(ParsedFrame *frame, const WDEV *wdev, PacketControlBlock &marks, u8 *priority)
{
    const FrameView &tagged = frame->payload;
    if (!tagged.has(VLAN_TAG_LEN))
        return false;
    const u16 tag = tagged.get_be16(0), vlan_id = tag & 0xFFF;
    const MBSS_ENTRY *bss = bss_of(wdev);
    const u16 own = bss ? bss->VLAN_VID : 0;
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

u8 ip_priority(const ParsedFrame &frame)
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

void mark_protocol(const ParsedFrame &frame, u32 len, PacketControlBlock &marks)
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

// Called when the bridge sends a group frame over this interface. If the source address is that of a station of this
// interface, the station has moved to another card or access point without a deauthentication, and is marked.
static void mark_roamed_station(VSMP_ADAPTER *pAd, const WDEV *wdev, const u8 *sender)
{
    MAC_TABLE_ENTRY *station = MacTableLookup(pAd, sender);
    if (station && station->EntryType == ENTRY_TYPE_STA_CLIENT && station->wdev == wdev)
        station->IsBehindNeighbourAp = TRUE;
}

bool ApAllowToSendPacket(VSMP_ADAPTER *pAd, WDEV *wdev, NDIS_PACKET *pkt, u8 *wcid)
{
    ASSERT(wdev->func_idx < pAd->ApCfg.BssidNum);
    ASSERT(wdev->wdev_type == WDEV_TYPE_AP);
    if (wdev->func_idx >= MAX_MBSSID_NUM)
        return false;
    const WDEV *own = &pAd->ApCfg.MBSSID[wdev->func_idx].wdev;
    if (wdev != own)
        LOG(LOG_TX, LOG_ERROR, "%s(): wdev(0x%p) not equal MBSS(0x%p), func_idx=%d\n", __func__, wdev, own,
            wdev->func_idx);

    const u8 *dest = pkt->data;
    if (dest[0] & 1) {
        mark_roamed_station(pAd, wdev, pkt->data + ADDR_LEN);
        *wcid = wdev->tr_tb_idx;
        return wdev->PortSecured == PORT_SECURED;
    }
    const MAC_TABLE_ENTRY *entry = MacTableLookup2(pAd, dest, wdev);
    if (!entry || entry->Sst != SST_ASSOC)
        return false;
    *wcid = entry->wcid;
    return true;
}

bool VSMPCheckEtherType(VSMP_ADAPTER *pAd, NDIS_PACKET *pkt, TR_ENTRY *, WDEV *wdev, u8 *user_priority, u8 *que_idx)
{
    *user_priority = 0;
    *que_idx = QID_BE;
    const u32 linear = pkt->len - pkt->data_len;
    ASSERT(pkt->data);
    if (!pkt->data || linear < ETH_HEADER_LEN)
        return false;

    PacketControlBlock &marks = packet_control_block(pkt);
    marks.kind = 0;
    const FrameView whole{{pkt->data, linear}};
    ParsedFrame frame{whole.get_be16(12), whole.from(ETH_HEADER_LEN)};
    if (frame.type <= ETHER_LENGTH_MAX && !parse_llc_snap(&frame, marks))
        return false;
    u8 priority;
    if (frame.type != ETHER_VLAN)
        priority = ip_priority(frame);
    else if (!parse_and_check_vlan_tag(&frame, wdev, marks, &priority))
        return false;
    mark_protocol(frame, pkt->len, marks);

    if (!wdev->bWmmCapable)
        return true;
    const u8 queue = WMM_UP2AC_MAP[priority];
    if (ap_edca_set_of(pAd, wdev)->Acm[queue]) // admission control is required, but not supported: uses best effort
        return true;
    *user_priority = priority;
    *que_idx = queue;
    return true;
}

bool VSMP_OffloadFillTxBlkInfo(VSMP_ADAPTER *, TX_BLK *pTxBlk)
{
    NDIS_PACKET *pkt = pTxBlk->cur_pkt;
    if (!pkt)
        return false;
    const PacketControlBlock &marks = packet_control_block(pkt);
    pTxBlk->pSrcBufHeader = pTxBlk->pSrcBufData = pkt->data;
    pTxBlk->SrcBufLen = pkt->len;
    pTxBlk->wdev_idx = marks.wdev_idx;
    if (marks.is_mgmt)
        pTxBlk->blk_flags |= TXBLK_F_MGMT;
    if (marks.clear_frame)
        pTxBlk->blk_flags |= TXBLK_F_NO_ENCRYPT;
    return true;
}

// --- from the interface to the software queues ----------------------------------------------------------------------

namespace {

enum : u8 { // reasons to drop a packet: the log shows these numbers as drop_reason
    DROP_INCOMPLETE_DATAGRAM = 0,
    DROP_TOO_SHORT = 1,
    DROP_NO_RECEIVER = 2,
    DROP_NO_INTERFACE = 4,
    DROP_ETHER_TYPE = 5,
    DROP_PORT_CLOSED = 6,
    DROP_QUEUE_FULL = 10,
    DROP_NOT = 0xFF,
};

u8 fragments_needed(const WDEV *wdev, const NDIS_PACKET *pkt)
{
    const u32 room = wlan_operate_get_frag_thld(wdev) - 28, len = pkt->len - 6;
    return len < room ? 1 : u8(len / room + 1);
}

u8 check_and_classify_tx_packet(VSMP_ADAPTER *pAd, NDIS_PACKET *pkt, u8 *que_idx)
{
    PacketControlBlock &marks = packet_control_block(pkt);
    if (!pkt->data || pkt->len <= ETH_HEADER_LEN)
        return DROP_TOO_SHORT;
    if (marks.wcid >= MAX_LEN_OF_TR_TABLE)
        return DROP_NO_RECEIVER;
    TR_ENTRY &receiver = pAd->MacTab.tr_entry[marks.wcid];
    if (receiver.EntryType == ENTRY_TYPE_FREE)
        return DROP_NO_RECEIVER;
    if (!receiver.wdev)
        return DROP_NO_INTERFACE;
    u8 user_priority;
    if (!VSMPCheckEtherType(pAd, pkt, &receiver, receiver.wdev, &user_priority, que_idx))
        return DROP_ETHER_TYPE;
    if (!may_pass_port(receiver, marks.kind & PKT_KIND_EAPOL))
        return DROP_PORT_CLOSED;

    marks.fragments = fragments_needed(receiver.wdev, pkt);
    marks.user_priority = user_priority;
    if (receiver.EntryType == ENTRY_CAT_MCAST) {
        marks.user_priority = 0;
        marks.tx_class = TX_CLASS_GROUP;
        *que_idx = QID_BE;
    }
    return DROP_NOT;
}

} // namespace

bool APSendPacket(VSMP_ADAPTER *pAd, NDIS_PACKET *pkt)
{
    const u8 wcid = packet_control_block(pkt).wcid;
    u8 que_idx;
    u8 reason = check_and_classify_tx_packet(pAd, pkt, &que_idx);
    bool freed = false;
    if (reason == DROP_NOT) {
        TR_ENTRY *receiver = &pAd->MacTab.tr_entry[wcid];
        const bool gathers = !(pAd->CommonCfg.BACapability & BA_CAP_AUTO);
        const int gathered = gathers ? vsmp_IpAssembleHandle(pAd, receiver, pkt, que_idx) : int(IP_GATHER_NONE);
        if (gathered == IP_GATHER_TAKEN ||
            (gathered == IP_GATHER_NONE && vsmp_enq_req(pAd, pkt, que_idx, receiver, FALSE, nullptr)))
            return true;
        freed = gathered == IP_GATHER_DROPPED;
        reason = freed ? DROP_INCOMPLETE_DATAGRAM : DROP_QUEUE_FULL;
    }
    LOG(LOG_SEC, LOG_INFO, "%s():drop pkt, drop_reason=%d!, wcid = %d\n", __func__, reason,
        reason == DROP_TOO_SHORT ? WCID_NONE : wcid);
    if (!freed)
        VSMPFreeNdisPacket(pAd, pkt);
    return false;
}

// --- from the software queues to the chip ---------------------------------------------------------------------------

static void drop_tx_packets(VSMP_ADAPTER *pAd, TX_BLK *pTxBlk)
{
    while (NDIS_PACKET *pkt = packet_list_remove_head(&pTxBlk->TxPacketList))
        VSMPFreeNdisPacket(pAd, pkt);
}

static void APLegacyFrameTx(VSMP_ADAPTER *pAd, TX_BLK *pTxBlk)
{
    if (!VSMP_FillTxBlkInfo(pAd, pTxBlk)) {
        count_tx_drop(pTxBlk);
        LOG(LOG_TX, LOG_TRACE, "<--%s(%d): ##########Fail#########\n", __func__, __LINE__);
        return;
    }
    select_tx_key(pTxBlk);
    if (pTxBlk->blk_flags & TXBLK_F_HDR_TRANS) // the chip builds the 802.11 header
        pTxBlk->pSrcBufData = pTxBlk->pSrcBufHeader;
    else
        build_tx_header(pAd, pTxBlk);
    u8 dest[ADDR_LEN];
    os_move_mem(dest, pTxBlk->pSrcBufHeader, ADDR_LEN);
    CutThroughPktTx(pAd, pTxBlk);
    count_tx_frame_or_drop(pAd, pTxBlk, dest);
}

void APHardTransmit(VSMP_ADAPTER *pAd, TX_BLK *pTxBlk)
{
    const WDEV *wdev = pTxBlk->wdev;
    if (!wdev || is_tx_paused_by_csa_or_cac(pAd, wdev) || exceeds_token_share(pAd, pTxBlk->cur_pkt))
        return drop_tx_packets(pAd, pTxBlk);
    // Clears PKT_KIND_VLAN, which would make the chip remove the VLAN tag: frames keep their tag, as in the fast path.
    // Only fragmented frames of a BSS with VLAN_Tag=0 lose their tag.
    PacketControlBlock &marks = packet_control_block(pTxBlk->cur_pkt);
    const MBSS_ENTRY *bss = bss_of(wdev);
    if (marks.fragments < 2 || !bss || bss->VLAN_Tag)
        marks.kind &= u8(~PKT_KIND_VLAN);

    switch (pTxBlk->TxFrameType) {
    case TX_UNICAST_FRAME:
        pTxBlk->blk_flags |= TXBLK_F_HDR_TRANS;
        [[fallthrough]];
    case TX_BMC_FRAME:
        APLegacyFrameTx(pAd, pTxBlk);
        break;
    case TX_FRAGMENT_FRAME:
        APFragmentFrameTx(pAd, pTxBlk);
        break;
    default:
        LOG(LOG_TX, LOG_ERROR, "Send a pacekt was not classified!!\n");
        return drop_tx_packets(pAd, pTxBlk);
    }
    LOG(LOG_TX, LOG_INFO, "<--%s(%d)\n", __func__, __LINE__);
}
