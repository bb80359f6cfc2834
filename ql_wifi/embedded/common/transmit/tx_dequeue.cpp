#include "ql_wifi/embedded/common/transmit/tx_dequeue.h"

#include "ql_wifi/embedded/ap/ap_data.h"
#include "ql_wifi/embedded/common/rings/cut_through.h"
#include "ql_wifi/embedded/common/rings/rx_ring.h"
#include "ql_wifi/embedded/common/rings/tx_ring.h"
#include "ql_wifi/embedded/common/transmit/fast_path.h"
#include "ql_wifi/embedded/common/transmit/wdev_tx.h"
#include "ql_wifi/hw_ctrl/access/cmm_chip_ql.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"

namespace {

constexpr u8 TX_CLASS_GROUP = 1;
constexpr u32 RESERVED_SLOTS = 3; // ring slots that the software queues leave free for management and fast path frames

u8 oldest_wcid(const TX_SWQ &order) { return order.swq[order.DeqIdx]; }

void remove_oldest_from_tx_order(VSMP_ADAPTER *pAd, TX_SWQ &order)
{
    order.swq[order.DeqIdx] = 0;
    order.DeqIdx = (order.DeqIdx + 1) % TX_SWQ_SIZE;
    pAd->TxSwqUsed--;
}

bool must_stop_dequeue(const VSMP_ADAPTER *pAd)
{
    constexpr u32 reasons = fVSMP_ADAPTER_GONE | fVSMP_ADAPTER_SCAN_IN_PROGRESS | fVSMP_ADAPTER_DISABLE_DEQUEUE;
    return flags_any(&pAd->Flags, reasons) || IsStopingPdma(&pAd->SerCurStat);
}

// Returns the frame's TxFrameType. A frame that is too long is fragmented only without a block-ack session, because a
// session makes retransmissions cheap.
u8 select_tx_frame_type(VSMP_ADAPTER *pAd, const TR_ENTRY &peer, NDIS_PACKET *pkt)
{
    const PacketControlBlock &marks = packet_control_block(pkt);
    if (marks.tx_class == TX_CLASS_GROUP)
        return TX_BMC_FRAME;
    const u16 agreements = pAd->MacTab.Content[peer.wcid].TXBAbitmap;
    return marks.fragments < 2 || agreements >> marks.user_priority & 1 ? TX_UNICAST_FRAME : TX_FRAGMENT_FRAME;
}

u8 tx_ring_index_of(VSMP_ADAPTER *pAd, const WDEV *wdev) { return wdev ? HcGetTxRingIdx(pAd, wdev) : u8(0); }

// Checks that there are a slot and a token for each fragment. If not, reclaims slots and tokens that the chip has
// returned. Returns 0, or CT_BLOCK_RING_FULL or CT_BLOCK_NO_TOKEN if there are still too few.
u8 reclaim_slots_and_tokens(VSMP_ADAPTER *pAd, const WDEV *wdev, u32 fragments)
{
    const u8 ring = tx_ring_index_of(pAd, wdev);
    const CT_CTRL_BLOCK *ctrl = pAd->PktTokenCtrl;
    if (!is_tx_token_list_ready(ctrl) || (wdev && is_tx_paused_by_csa_or_cac(pAd, wdev)))
        return 0; // APHardTransmit() or CutThroughPktTx() then drops the frame
    const u32 slots = fragments + RESERVED_SLOTS;
    if (count_free_tx_slots(pAd, ring) < slots)
        VSMPFreeTXDUponTxDmaDone(pAd, ring, ring);
    if (tx_tokens_above_low_mark(ctrl) <= fragments)
        RxRing1DoneInterruptHandle(pAd);
    if (count_free_tx_slots(pAd, ring) < slots)
        return CT_BLOCK_RING_FULL;
    return tx_tokens_above_low_mark(ctrl) <= fragments ? u8(CT_BLOCK_NO_TOKEN) : u8(0);
}

void stop_dequeue_of_queue(DEQ_INFO *deq)
{
    deq->deq_pkt_cnt = deq->q_max_cnt[deq->cur_qidx] = 0;
    deq->closed |= u8(1 << deq->cur_qidx);
}

// Sends one packet, if there is room for it. False: no queue has a packet that may be sent at present. Bottom halves
// stay disabled from vsmp_deq_req() to vsmp_deq_report(), so that no other call selects the same entry of tx_swq.
bool send_next_packet(VSMP_ADAPTER *pAd, u32 max, DEQ_INFO *deq, u32 *rings_used)
{
    BhOff guard;
    vsmp_deq_req(pAd, max, deq);
    if (deq->end)
        return false;
    // Frames for this station that still wait on the fast path are sent first. Without such frames, the fast path
    // doesn't run here, because its frames for other stations might use the last tokens.
    if (fast_path_has_packets_for(pAd, deq->cur_wcid)) {
        FastPathDequeBh(uptr(pAd));
        if (fast_path_has_packets_for(pAd, deq->cur_wcid)) {
            stop_dequeue_of_queue(deq);
            return true;
        }
    }
    TX_BLK blk;
    os_zero_mem(&blk, sizeof blk);
    const bool found = deq_packet_gatter(pAd, deq, &blk);
    if (found) {
        const WDEV *wdev = blk.wdev;
        const bool sends = wdev && wdev->wdev_hard_tx;
        ASSERT_TEXT(wdev, "pTxBlk->wdev");
        if (!sends)
            LOG(LOG_TX, LOG_ERROR, "%s():ERR! pTxBlk->wdev=%p, wdev_hard_tx=%p\n", "VSMPDeQueuePacket", wdev, nullptr);
        BhLock ring{pAd->fp_ring_lock};
        (sends ? wdev->wdev_hard_tx : APHardTransmit)(pAd, &blk);
        if (wdev)
            *rings_used |= 1u << HcGetTxRingIdx(pAd, wdev);
    }
    vsmp_deq_report(pAd, deq);
    LOG(LOG_TX, LOG_INFO, "%s(): deq_packet_gatter %s, TotalFrmNum=%d\n", "VSMPDeQueuePacket",
        found ? "success" : "fail", blk.TotalFrameNum);
    return true;
}

} // namespace

// --- the three steps: select, take and report a packet. Bottom halves are disabled ----------------------------------

void vsmp_deq_req(VSMP_ADAPTER *pAd, u32 max, DEQ_INFO *deq)
{
    BhLock guard{pAd->TxQueueLock};
    if (!deq->inited) {
        deq->inited = TRUE;
        deq->cur_qidx = QID_VO;
        for (u16 &count : deq->q_max_cnt)
            count = u16(max);
    }
    for (; deq->cur_qidx >= QID_BE; deq->cur_qidx--) {
        const u8 wcid = oldest_wcid(pAd->tx_swq[deq->cur_qidx]);
        if (!wcid || !deq->q_max_cnt[deq->cur_qidx])
            continue;
        deq->cur_wcid = wcid;
        const u16 quota = deq->q_max_cnt[deq->cur_qidx];
        LOG(LOG_TX, LOG_INFO, "%s(): DeqReq %s, Start/End/Cur Queue=%d/%d/%d\n", __func__, "success", QID_VO, QID_BE,
            deq->cur_qidx);
        LOG(LOG_TX, LOG_INFO, "\tdeq_info=>wcid:%d, qidx:%d, pkt_cnt:%d, q_max_cnt=%d, QueuedNum=%d\n", wcid,
            deq->cur_qidx, quota, quota, pAd->MacTab.tr_entry[wcid].tx_queue[deq->cur_qidx].Number);
        return;
    }
    deq->end = TRUE;
}

bool deq_packet_gatter(VSMP_ADAPTER *pAd, DEQ_INFO *deq, TX_BLK *pTxBlk)
{
    TR_ENTRY &peer = pAd->MacTab.tr_entry[deq->cur_wcid];
    const u8 qidx = u8(deq->cur_qidx);
    PacketList &queue = peer.tx_queue[qidx];
    deq->deq_pkt_cnt = 1;
    if (!queue.head) { // the packet was freed, but its entry is still in tx_swq
        LOG(LOG_TX, LOG_INFO, "<--%s():Try deQ a empty Q. pTxBlk.TxPktList.Num=%d, deq_info.pkt_cnt=%d\n", __func__, 0,
            deq->q_max_cnt[qidx]);
        return false;
    }

    const u8 type = select_tx_frame_type(pAd, peer, queue.head), fragments = packet_control_block(queue.head).fragments;
    if (const u8 lacks = reclaim_slots_and_tokens(pAd, peer.wdev, type == TX_FRAGMENT_FRAME ? fragments : 1)) {
        const u8 ring = tx_ring_index_of(pAd, peer.wdev);
        if (peer.wdev) // stops the device's queue until there is room again
            cut_through_tx_flow_block(pAd->PktTokenCtrl, peer.wdev->if_dev, lacks, TRUE, ring);
        pAd->DeqNoTxDesc++;
        stop_dequeue_of_queue(deq);
        LOG(LOG_TX, LOG_TRACE, "%s(): No free TxD(hwd_cnt=%ld, SWIDx=%d, CIDX=%d)\n", __func__,
            count_free_tx_slots(pAd, ring), pAd->TxRing[ring].TxSwFreeIdx, pAd->TxRing[ring].TxCpuIdx);
        return false;
    }

    BhLock guard{pAd->TxQueueLock};
    NDIS_PACKET *pkt = packet_list_remove_head(&queue);
    if (!pkt) // reclaim_slots_and_tokens() handles firmware events, which may have emptied the queue
        return false;
    peer.QueuedPktNum--;
    ASSERT(packet_control_block(pkt).wcid == deq->cur_wcid);
    pTxBlk->TxFrameType = type;
    pTxBlk->QueIdx = qidx;
    pTxBlk->TotalFrameNum = 1;
    pTxBlk->TotalFragNum = fragments;
    pTxBlk->TotalFrameBytes = u16(pkt->len);
    pTxBlk->cur_pkt = pkt;
    pTxBlk->wdev = peer.wdev;
    pTxBlk->TR_Entry = &peer;
    pTxBlk->pMacEntry = &pAd->MacTab.Content[deq->cur_wcid];
    pTxBlk->pSrcBufHeader = pkt->data;
    packet_list_append(&pTxBlk->TxPacketList, pkt);
    return true;
}

void vsmp_deq_report(VSMP_ADAPTER *pAd, DEQ_INFO *deq)
{
    if (deq->cur_qidx < QID_BE || !deq->deq_pkt_cnt)
        return;
    BhLock guard{pAd->TxQueueLock};
    TX_SWQ &order = pAd->tx_swq[deq->cur_qidx];
    u16 &quota = deq->q_max_cnt[deq->cur_qidx];
    for (u32 i = 0; i < deq->deq_pkt_cnt && oldest_wcid(order) == deq->cur_wcid; i++)
        remove_oldest_from_tx_order(pAd, order);
    quota -= quota < deq->deq_pkt_cnt ? quota : deq->deq_pkt_cnt;
    LOG(LOG_TX, LOG_INFO, "%s():Success DeQ(QId=%d) for WCID(%d), PktCnt=%d, TxSWQDeQ/EnQ ID=%d/%d\n", __func__,
        deq->cur_qidx, deq->cur_wcid, deq->deq_pkt_cnt, order.DeqIdx, order.EnqIdx);
    LOG(LOG_TX, LOG_INFO, "After DeqReport, tx_swq D/EQIdx=%d/%d, deq_info.q_max_cnt/pkt_cnt=%d/%d\n", order.DeqIdx,
        order.EnqIdx, quota, quota);
}

void VSMPDeQueuePacket(VSMP_ADAPTER *pAd, u8, u8, u8, u32 max)
{
    if (!pAd->TxSwqUsed) // saves time: this function is called often, and the queues are nearly always empty
        return;
    constexpr u32 passes_max = 1024;
    DEQ_INFO deq{};
    u32 pass = 0, rings_used = 0;
    while (pass < passes_max && !must_stop_dequeue(pAd) && send_next_packet(pAd, max, &deq, &rings_used))
        pass++;
    if (pass == passes_max)
        LOG(LOG_TX, LOG_ERROR, "%s():ForceToBreak!!Buggy here?\n", __func__);
    if (rings_used) {
        BhLock ring{pAd->fp_ring_lock};
        kick_tx_rings(pAd, rings_used);
    }
    // Runs again soon if a queue was stopped, because neither a free slot in ring 0 nor a returned token calls this
    // function. After the card was removed, its registers can't be read, and the driver stops trying.
    if (deq.closed && !must_stop_dequeue(pAd) && read_dma_idx(pAd, pAd->TxRing[0], TX_RING_SIZE) != DMA_IDX_NONE)
        tasklet_schedule(pAd->OS_Handle->tasklets.dequeue_tasklet);
}
