#include "ql_wifi/embedded/common/transmit/fast_path.h"

#include "ql_wifi/embedded/ap/ap_data.h"
#include "ql_wifi/embedded/common/address_translation/cmm_mat.h"
#include "ql_wifi/embedded/common/frames/ethernet.h"
#include "ql_wifi/embedded/common/frames/frame_view.h"
#include "ql_wifi/embedded/common/rings/cut_through.h"
#include "ql_wifi/embedded/common/rings/tx_ring.h"
#include "ql_wifi/embedded/common/transmit/ct_ring.h"
#include "ql_wifi/embedded/common/transmit/ct_send.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/mac/ql_dmac.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"

#include <algorithm>

// --- the tasklet's queues. Bottom halves are disabled ---------------------------------------------------------

static void schedule(VSMP_ADAPTER *pAd)
{
    if (pAd->fp_tasklet_ready)
        tasklet_schedule(pAd->fp_tasklet);
}

static void enqueue_on_fast_path(VSMP_ADAPTER *pAd, PacketList *queue, NDIS_PACKET *pkt)
{
    pAd->FPTxElementFreeNum--;
    pAd->MinFPTxElementFreeNum = std::min(pAd->MinFPTxElementFreeNum, pAd->FPTxElementFreeNum);
    packet_list_append(queue, pkt);
    schedule(pAd);
}

static NDIS_PACKET *dequeue_from_fast_path(VSMP_ADAPTER *pAd, PacketList *queue)
{
    NDIS_PACKET *pkt = packet_list_remove_head(queue);
    pAd->FPTxElementFreeNum += pkt != nullptr;
    return pkt;
}

static void requeue_packet_in_front(VSMP_ADAPTER *pAd, PacketList *queue, NDIS_PACKET *pkt)
{
    pAd->FPTxElementFreeNum--;
    packet_list_add_head(queue, pkt);
}

template <class Leaves>
static void drop_matching_packets(VSMP_ADAPTER *pAd, PacketList *queue, Leaves leaves)
{
    BhOff guard;
    PacketList all = *queue;
    packet_list_init(queue);
    while (NDIS_PACKET *pkt = packet_list_remove_head(&all)) {
        if (!leaves(packet_control_block(pkt))) {
            packet_list_append(queue, pkt);
            continue;
        }
        pAd->FPTxElementFreeNum++;
        VSMPFreeNdisPacket(pAd, pkt);
    }
}

// --- queueing frames -----------------------------------------------------------------------------------------

static FrameView linear_data_of(const NDIS_PACKET *pkt) { return {{pkt->data, pkt->len - pkt->data_len}}; }

void FullOffloadFrameTx(VSMP_ADAPTER *pAd, NDIS_PACKET *pPacket, u8, u8)
{
    if (pPacket->len <= ETH_HEADER_LEN) {
        LOG(LOG_HIF, LOG_INFO, "%s: 802.3 Length too small in FastPathTxFreeQue", __func__);
        VSMPFreeNdisPacket(pAd, pPacket);
        return;
    }

    BhOff guard;
    if (!pAd->FPTxElementFreeNum) {
        LOG(LOG_HIF, LOG_INFO, "%s: Not available element in FastPathTxFreeQue", __func__);
        pAd->FPTxElementFullNum++;
        VSMPFreeNdisPacket(pAd, pPacket);
        return;
    }
    enqueue_on_fast_path(pAd, &pAd->FastPathTxQue, pPacket);
    packet_orphan(pPacket); // the sending socket may continue before the chip has sent the frame
}

void VsmpPCIMgmtKickOut(VSMP_ADAPTER *pAd, u8, NDIS_PACKET *pPacket, u8 *)
{
    BhOff guard;
    if (!pAd->FPTxElementFreeNum) {
        LOG(LOG_HIF, LOG_ERROR, "%s: Not available element in FastPathTxFreeQue", __func__);
        VSMPFreeNdisPacket(pAd, pPacket);
        return;
    }
    packet_control_block(pPacket).is_mgmt = 1;
    enqueue_on_fast_path(pAd, &pAd->FastPathTxMgmtQue, pPacket);
}

bool fast_path_has_packets_for(VSMP_ADAPTER *pAd, u8 wcid)
{
    BhOff guard;
    for (NDIS_PACKET *pkt = pAd->FastPathTxQue.head; pkt; pkt = pkt->next)
        if (packet_control_block(pkt).wcid == wcid)
            return true;
    return false;
}

void fast_path_drop_packets_of_wcid(VSMP_ADAPTER *pAd, u8 wcid)
{
    drop_matching_packets(pAd, &pAd->FastPathTxQue,
                          [wcid](const PacketControlBlock &marks) { return marks.wcid == wcid; });
}

void fast_path_drop_mgmt_frames_of_kind(VSMP_ADAPTER *pAd, u8 kind)
{
    drop_matching_packets(pAd, &pAd->FastPathTxMgmtQue,
                          [kind](const PacketControlBlock &marks) { return marks.kind & kind; });
}

// --- the tasklet ---------------------------------------------------------------------------------------------
static MAC_TABLE_ENTRY *packet_receiver_of(VSMP_ADAPTER *pAd, NDIS_PACKET *pkt)
{
    const s8 wcid = VSMP_GET_PACKET_WCID(pkt);
    return wcid < 0 ? nullptr : &pAd->MacTab.Content[wcid];
}

NDIS_PACKET *translate_source_and_mark_active(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *pEntry, NDIS_PACKET *pkt)
{
    if (pEntry->EntryType == ENTRY_TYPE_REPEATER_CLI)
        pEntry->Activity = 0;
    u32 mat_idx = pEntry->func_tb_idx;
    const u8 *own = pEntry->pApCli ? pEntry->pApCli->wdev.if_addr : nullptr;
    if (pEntry->EntryType == ENTRY_TYPE_REPEATER_CLI && pAd->ApCfg.RepeaterEnable) {
        mat_idx = MAT_REPEATER_CLIENT + pEntry->ReptCliIdx;
        own = pAd->pRepeaterCliPool && pEntry->ReptCliIdx != CLI_IDX_NONE
                  ? pAd->pRepeaterCliPool[pEntry->ReptCliIdx].FakeMac
                  : nullptr;
    }
    if (!own) {
        LOG(LOG_TX, LOG_OFF, "%s(): pMacAddr == NULL)", "FastPathDequeBh");
        VSMPFreeNdisPacket(pAd, pkt);
        return nullptr;
    }

    pkt = ExpandPacket(pAd, pkt, 0, 0); // copies the packet if its data is shared
    if (!pkt)
        return nullptr;
    if (NDIS_PACKET *translated = MATEngineTxHandle(pAd, pkt, mat_idx)) {
        packet_control_block(translated) = packet_control_block(pkt);
        VSMPFreeNdisPacket(pAd, pkt);
        pkt = translated;
    }
    os_move_mem(pkt->data + ADDR_LEN, own, ADDR_LEN);
    return pkt;
}

// Returns the counters of the BSS or client link that sends the frame. Null: there are no counters.
static NET_COUNTERS *net_counters_of(const MAC_TABLE_ENTRY *to, const WDEV *wdev)
{
    if (to->EntryType == ENTRY_TYPE_STA_CLIENT)
        return to->pMbss ? &to->pMbss->counters : nullptr;
    if (is_root_ap(to))
        return to->pApCli ? &to->pApCli->counters : nullptr;
    // The station entry for the group frames of a BSS does not name the BSS, so the interface determines it.
    MBSS_ENTRY *bss = to->EntryType & ENTRY_CAT_MCAST && wdev ? bss_of(wdev) : nullptr;
    return bss ? &bss->counters : nullptr;
}

static inline void update_netdev_tx_stats(MAC_TABLE_ENTRY *to, NET_COUNTERS *counters, u32 len, bool sent)
{
    if (!counters)
        return;
    if (sent) {
        counters->TxCount++;
        counters->TransmittedByteCount += u16(len);
    } else if (to->EntryType == ENTRY_TYPE_STA_CLIENT) {
        counters->TxErrorCount++;
        to->TxDropped++;
    }
}

// Counts a group frame that was put on the ring. `dest` points into the frame's packet, which a token now owns. The
// packet is still there, because the chip is notified of the frame only at the end of the burst.
static void count_group_frame(VSMP_ADAPTER *pAd, const WDEV *wdev, const u8 *dest)
{
    pAd->MulticastTransmittedFrameCount++;
    if (MBSS_ENTRY *bss = bss_of(wdev))
        (is_broadcast(dest) ? bss->cast.BroadcastTx : bss->cast.MulticastTx)++;
}

static void drop_packet_without_wcid(VSMP_ADAPTER *pAd, NDIS_PACKET *pkt)
{
    LOG(LOG_TX, LOG_INFO, "%s(): WCID is invalid", "FastPathDequeBh");
    VSMPFreeNdisPacket(pAd, pkt);
}

// True: the frame is an IPv4 frame to a multicast group outside 224.0.0.x. Hosts and routers of one link find each
// other by the groups 224.0.0.x. The Ethernet address is not enough for this check: groups 239.0.0.x have the same
// addresses.
static bool is_multicast_stream(FrameView frame, u16 type)
{
    const u32 group = frame.get_be32(ETH_HEADER_LEN + 16);
    return type == ETHER_IPV4 && group >> 28 == 0xE && group >> 8 != 0xE00000;
}

// True: the frame has to be dropped, because its receiver already has too many frames in the chip. `has` is their
// number, which is above 64. A station may have half as many frames in the chip as tokens are left. For urgent frames
// (ARP, and IPv4 of priority 4 and above), this limit is four times as high.
[[gnu::noinline]] static bool exceeds_receiver_token_limit(VSMP_ADAPTER *pAd, u32 has, NDIS_PACKET *pkt)
{
    constexpr u32 group_frames_max = 80, short_frame_max_bytes = 300, extra_short_frames = 64;
    constexpr u8 priority4 = 0x80;
    const FrameView frame = linear_data_of(pkt);
    const u16 type = frame.get_be16(12);
    const u8 wcid = packet_control_block(pkt).wcid;
    // Group frames have a fixed limit, because a BSS that goes down has to wait until all of them are sent. Bridges
    // flood multicast streams into the Wi-Fi, so these frames are dropped first.
    if (pAd->MacTab.tr_entry[wcid].EntryType == ENTRY_CAT_MCAST)
        return has >= group_frames_max * (type == ETHER_ARP ? 2 : 1) || is_multicast_stream(frame, type);
    bool is_urgent = type == ETHER_IPV4 ? frame.byte(15) >= priority4 : type == ETHER_ARP;
    if (type == ETHER_EAPOL) {
        const MBSS_ENTRY *bss = pAd->MacTab.Content[wcid].pMbss; // null: the receiver is a root access point
        // The BSS's own EAPOL frames have no limit: a handshake must not fail because of a download. EAPOL frames of
        // other devices have the limit of normal data, because any device could flood a station with them.
        if (bss && same_address(pkt->data + ADDR_LEN, bss->wdev.if_addr))
            return false;
        // To a root access point, all EAPOL frames are urgent. The fast path has already replaced their source address
        // by that of the client link, so the link's own frames can't be recognized.
        is_urgent = !bss;
    }
    const u32 left = tx_tokens_above_low_mark(pAd->PktTokenCtrl);
    // Short frames may be voice. Voice from the internet mostly has no priority in its IP header.
    const u32 extra = pkt->len <= short_frame_max_bytes ? extra_short_frames : 0;
    // A station that is alone on the card has no limit.
    return pAd->MacTab.Size > 1 && has > (is_urgent ? 2 * left : left / 2) + extra;
}

static inline bool exceeds_token_share(VSMP_ADAPTER *pAd, const CT_TOKEN_LIST &tokens, NDIS_PACKET *pkt)
{
    constexpr u32 always_allowed = 64;
    const u32 has = tokens.TxFramesByWcid[packet_control_block(pkt).wcid];
    return has > always_allowed && exceeds_receiver_token_limit(pAd, has, pkt);
}

bool exceeds_token_share(VSMP_ADAPTER *pAd, NDIS_PACKET *pkt)
{
    return is_tx_token_list_ready(pAd->PktTokenCtrl) &&
           exceeds_token_share(pAd, *pAd->PktTokenCtrl->TxTokenQue.list, pkt);
}

static inline TxResult send_802_3_in_burst(VSMP_ADAPTER *pAd, Burst *burst, MAC_TABLE_ENTRY *to, NDIS_PACKET *pkt,
                                           u8 peer_wcid)
{
    const PacketControlBlock &marks = packet_control_block(pkt);
    if (marks.wdev_idx != burst->wdev_idx || !burst->room)
        if (const TxResult fate = prepare_ring_for_burst(pAd, burst, marks.wdev_idx); fate != SENT)
            return fate;
    if (exceeds_token_share(pAd, *burst->tokens, pkt))
        return LOST;
    const u16 flags = marks.clear_frame ? TXP_F_CLEAR : 0;
    const u32 len = pkt->len;
    return submit_frame_with_token(pAd, burst, {to, pkt, pkt->data, len, flags, peer_wcid},
                                   [len](TMAC_TXD *txd) { write_txd_802_3(txd, len); });
}

// Sends one data frame. The caller holds fp_ring_lock. False: there is no room, and the frame is back at the head of
// its queue.
[[gnu::always_inline]] static inline bool send_queued_data_frame(VSMP_ADAPTER *pAd, NDIS_PACKET *pkt, Burst *burst)
{
    MAC_TABLE_ENTRY *to = packet_receiver_of(pAd, pkt);
    if (!to) {
        drop_packet_without_wcid(pAd, pkt);
        return true;
    }
    u8 peer_wcid = WCID_NONE;
    if (is_root_ap(to)) {
        if (!packet_control_block(pkt).translated) // a frame that was refused before is already translated
            pkt = translate_source_and_mark_active(pAd, to, pkt);
        if (!pkt)
            return true;
        packet_control_block(pkt).translated = 1;
        peer_wcid = packet_control_block(pkt).wcid;
    }

    const u32 len = pkt->len;
    const TxResult fate = send_802_3_in_burst(pAd, burst, to, pkt, peer_wcid);
    if (fate == REFUSED) {
        requeue_packet_in_front(pAd, &pAd->FastPathTxQue, pkt);
        return false;
    }
    if (fate == LOST)
        VSMPFreeNdisPacket(pAd, pkt);
    if (to->EntryType & ENTRY_CAT_MCAST && fate == SENT)
        count_group_frame(pAd, burst->wdev, pkt->data);
    update_netdev_tx_stats(to, net_counters_of(to, burst->wdev), len, fate == SENT);
    return true;
}

// Sends one management frame. False: there is no room at present, and the caller keeps the packet.
static bool send_queued_mgmt_frame(VSMP_ADAPTER *pAd, NDIS_PACKET *pkt, Burst *burst)
{
    MAC_TABLE_ENTRY *to = packet_receiver_of(pAd, pkt);
    if (!to) {
        drop_packet_without_wcid(pAd, pkt);
        return true;
    }
    TX_BLK blk;
    os_zero_mem(&blk, sizeof blk);
    blk.TxFrameType = packet_control_block(pkt).tx_type == TX_BMC_FRAME ? TX_BMC_FRAME : TX_UNICAST_FRAME;
    blk.pMacEntry = to;
    blk.TotalFrameNum = blk.TotalFragNum = 1;
    blk.TotalFrameBytes = u16(pkt->len);
    blk.cur_pkt = pkt;
    VSMP_OffloadFillTxBlkInfo(pAd, &blk);
    burst->room = 0; // the frame uses a slot and a token, so the next data frame has to check for room again
    if (!CutThroughPktTx(pAd, &blk))
        return false;
    if (!(to->EntryType & ENTRY_CAT_MCAST))
        update_netdev_tx_stats(to, net_counters_of(to, nullptr), blk.TotalFrameBytes, blk.has_token);
    if (blk.has_token)
        burst->rings_used |= 1u << blk.QueIdx;
    return true;
}

// Sends all management frames, then all data frames. If there is no room for a frame, the frame stays at the head of
// its queue, and all others wait.
static void send_queued_frames(VSMP_ADAPTER *pAd, Burst *burst)
{
    while (NDIS_PACKET *pkt = dequeue_from_fast_path(pAd, &pAd->FastPathTxMgmtQue))
        if (!send_queued_mgmt_frame(pAd, pkt, burst))
            return requeue_packet_in_front(pAd, &pAd->FastPathTxMgmtQue, pkt);
    while (NDIS_PACKET *pkt = dequeue_from_fast_path(pAd, &pAd->FastPathTxQue))
        if (!send_queued_data_frame(pAd, pkt, burst))
            return;
}

void kick_tx_rings(VSMP_ADAPTER *pAd, u32 rings)
{
    for (u32 r = 0; r < TX_RING_NUM; r++)
        if (rings & 1u << r)
            reg_write(pAd, pAd->TxRing[r].RegCpuIdx, pAd->TxRing[r].TxCpuIdx);
}

void FastPathDequeBh(uptr data)
{
    auto *pAd = reinterpret_cast<VSMP_ADAPTER *>(data);
    // While the driver halts, the card is gone or the chip recovers from an error, nothing is sent. Queued frames are
    // freed together with the rings, or sent when the next frame is queued.
    if (flags_any(&pAd->Flags, fVSMP_ADAPTER_GONE) || IsStopingPdma(&pAd->SerCurStat))
        return;

    {
        BhLock guard{pAd->fp_ring_lock}; // taken once for the whole burst
        Burst burst = make_tx_burst();
        if (pAd->fp_tasklet_ready && is_tx_token_list_ready(pAd->PktTokenCtrl))
            send_queued_frames(pAd, &burst);
        kick_tx_rings(pAd, burst.rings_used);
    }
    // While frames are queued, the tasklet schedules itself again, because nothing else reports a free slot in ring 0.
    // This ends when the card is gone, and its registers can't be read.
    if (fast_path_queue_length(pAd) && read_dma_idx(pAd, pAd->TxRing[0], TX_RING_SIZE) != DMA_IDX_NONE)
        schedule(pAd);
}
