#include "ql_wifi/embedded/common/rings/tx_ring.h"

#include "ql_wifi/embedded/common/power_save/uapsd.h"
#include "ql_wifi/embedded/common/rings/cut_through.h"
#include "ql_wifi/embedded/common/transmit/fast_path.h"
#include "ql_wifi/embedded/common/transmit/tx_dequeue.h"
#include "ql_wifi/embedded/common/transmit/tx_swq.h"
#include "ql_wifi/hw_ctrl/access/cmm_chip_ql.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/os/linux/dma.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"

#include <algorithm>

static u32 next_tx_slot(u32 idx) { return (idx + 1) & (TX_RING_SIZE - 1); }

// --- writing frames. This code runs for each frame, so its shared parts are inline ---------------------------

// Returns the offset in first_buf at which segment 0 (descriptor and 802.11 header) ends. Segment 0 begins at
// hw_rsv_len, behind the bytes that are reserved for the hardware.
static u32 first_buf_end(const VSMP_ADAPTER *pAd, const TX_BLK *pTxBlk)
{
    return pTxBlk->MpduHeaderLen + pTxBlk->HdrPadLen + pAd->chipCap.tx_hw_hdr_len;
}

// Copies segment 0 (descriptor and 802.11 header) into the slot's first buffer. Returns the number of copied bytes.
static inline u16 write_first_buf(VSMP_ADAPTER *pAd, const TX_BLK *pTxBlk, u8 *first_buf, u32 end)
{
    const u32 len = end - pTxBlk->hw_rsv_len;
    if (pTxBlk->blk_flags & TXBLK_F_PRINT_FIRST_BUF)
        LOG(LOG_TX, LOG_OFF, "%s(): first_buf_len=%d, HwHdrLen=%d, pTxBlk->MpduHdrLen=%d, HdrPadLen=%d, HwRsvLen=%d",
            __func__, len, pAd->chipCap.tx_hw_hdr_len, pTxBlk->MpduHeaderLen, pTxBlk->HdrPadLen, pTxBlk->hw_rsv_len);
    os_move_mem(first_buf, pTxBlk->first_buf + pTxBlk->hw_rsv_len, len);
    return u16(len);
}

// Maps the payload. The slot then owns the packet and the mapping. False: the payload can't be mapped, and nothing has
// changed.
static bool attach_packet_to_slot(VSMP_ADAPTER *pAd, TX_BLK *pTxBlk, RING_CELL *cell)
{
    const u32 pa = VsmpDrvPciMapSingle(pAd, pTxBlk, 0, MAP_TX_BLK, OS_DMA_TO_DEVICE);
    if (!pa && pTxBlk->SrcBufLen)
        return false;
    pTxBlk->bSrcBufMapped = 0;
    cell->TokenId = CT_TOKEN_NONE;
    cell->pNdisPacket = pTxBlk->cur_pkt;
    cell->pNextNdisPacket = nullptr;
    cell->PacketPa = pa;
    cell->PacketLen = pTxBlk->SrcBufLen;
    return true;
}

struct TxSlot {
    TX_RING *ring;
    RING_CELL *cell; // null: there is no slot
};

// Prepares the next slot for the packet of the TX_BLK. Returns no slot and changes nothing if QueIdx is not a TX ring,
// segment 0 does not fit into the slot's first buffer, the ring is full or the payload can't be mapped.
static inline TxSlot prepare_next_tx_slot(VSMP_ADAPTER *pAd, TX_BLK *pTxBlk, u32 end_of_segment0)
{
    if (pTxBlk->QueIdx >= TX_RING_NUM || end_of_segment0 > TX_FIRST_BUF_SIZE)
        return {};
    TX_RING *ring = &pAd->TxRing[pTxBlk->QueIdx];
    if (!count_free_tx_slots(*ring))
        return {};

    RING_CELL *cell = ring->Cell + ring->TxCpuIdx;
    if (!pTxBlk->has_token)
        return {ring, attach_packet_to_slot(pAd, pTxBlk, cell) ? cell : nullptr};
    cell->TokenId = pTxBlk->ct_token; // the token still owns the packet and its mapping
    cell->pNdisPacket = cell->pNextNdisPacket = nullptr;
    cell->PacketPa = pTxBlk->SrcBufPa;
    cell->PacketLen = 0;
    return {ring, cell};
}

static inline u16 submit_and_count_tx_slot(VSMP_ADAPTER *pAd, const TxSlot &slot, u32 len0, u32 len1, bool is_last,
                                           u16 *free_num)
{
    (*free_num)--;
    slot.ring->OwnPackets += slot.cell->TokenId == CT_TOKEN_NONE;
    return submit_tx_slot(pAd, *slot.ring, *slot.cell, len0, len1, is_last);
}

u16 VsmpPCI_WriteSingleTxResource(VSMP_ADAPTER *pAd, TX_BLK *pTxBlk, u8 bIsLast, u16 *free_num)
{
    const u32 end = first_buf_end(pAd, pTxBlk);
    const TxSlot slot = prepare_next_tx_slot(pAd, pTxBlk, end);
    if (!slot.cell)
        return TX_SLOT_NONE;

    const u32 len0 = write_first_buf(pAd, pTxBlk, slot.cell->DmaBuf.AllocVa, end);
    // For a frame with a token, the ring's descriptor covers only the first bytes of the payload. The address of the
    // whole payload is in the frame's CT_TxP_Info.
    const u32 len1 = pTxBlk->has_token ? std::min<u32>(pTxBlk->SrcBufLen, pAd->chipCap.tx_first_buf_max)
                                       : pTxBlk->SrcBufLen & DESC_SDLEN1;
    return submit_and_count_tx_slot(pAd, slot, len0, len1, bIsLast, free_num);
}

u16 VsmpPCI_WriteMultiTxResource(VSMP_ADAPTER *pAd, TX_BLK *pTxBlk, u8 frame_num, u16 *free_num)
{
    constexpr u32 build_offset = 4;
    ASSERT(pTxBlk->TxFrameType == TX_AMSDU_FRAME || pTxBlk->TxFrameType == TX_VESNOR_FRAME);
    const u32 len0 = frame_num ? pTxBlk->MpduHeaderLen : first_buf_end(pAd, pTxBlk);
    const TxSlot slot = prepare_next_tx_slot(pAd, pTxBlk, build_offset + len0);
    if (!slot.cell)
        return TX_SLOT_NONE;

    os_move_mem(slot.cell->DmaBuf.AllocVa, pTxBlk->first_buf + build_offset, len0);
    return submit_and_count_tx_slot(pAd, slot, len0, pTxBlk->SrcBufLen & DESC_SDLEN1,
                                    frame_num + 1 == pTxBlk->TotalFrameNum, free_num);
}

void VsmpPCI_FinalWriteTxResource(VSMP_ADAPTER *pAd, TX_BLK *pTxBlk, u16 total_len, u16 first_slot)
{
    if (first_slot >= TX_RING_SIZE || pAd->chipCap.hif_type != HIF_QL)
        return;
    const le16 len = total_len;
    os_move_mem(pAd->TxRing[pTxBlk->QueIdx].Cell[first_slot].DmaBuf.AllocVa, &len, sizeof len);
}

u16 VsmpPCI_WriteFragTxResource(VSMP_ADAPTER *pAd, TX_BLK *pTxBlk, u8 frag_num, u16 *free_num)
{
    const u32 end = first_buf_end(pAd, pTxBlk);
    const TxSlot slot = prepare_next_tx_slot(pAd, pTxBlk, end);
    if (!slot.cell)
        return TX_SLOT_NONE;

    if (frag_num != pTxBlk->TotalFragNum) { // all fragments share the packet, and the last fragment's slot owns it
        slot.cell->pNdisPacket = nullptr;
        slot.cell->TokenId = CT_TOKEN_NONE;
    }
    pTxBlk->TotalFrameBytes += u16(pTxBlk->SrcBufLen);
    const u32 len0 = write_first_buf(pAd, pTxBlk, slot.cell->DmaBuf.AllocVa, end);
    return submit_and_count_tx_slot(pAd, slot, len0, pTxBlk->SrcBufLen & DESC_SDLEN1, true, free_num);
}

// --- reclaim -------------------------------------------------------------------------------------------------

u32 read_dma_idx(const VSMP_ADAPTER *pAd, const RING_REGS &ring, u32 ring_size)
{
    if (pAd->bRegAccessBlocked)
        return DMA_IDX_NONE;
    const u32 idx = reg_read(pAd, ring.RegDmaIdx);
    return idx < ring_size ? idx : DMA_IDX_NONE;
}

static void free_unexpected_second_packet(VSMP_ADAPTER *pAd, RING_CELL *cell, const char *caller)
{
    if (!cell->pNextNdisPacket)
        return;
    LOG(LOG_HIF, LOG_OFF, "%s():ERR!!5290 shall not has one TxD with 2 pkt buffer!", caller);
    VSMPFreeNdisPacket(pAd, cell->pNextNdisPacket);
    cell->pNextNdisPacket = nullptr;
}

void free_tx_slot_packets(VSMP_ADAPTER *pAd, RING_CELL *cell, const char *caller)
{
    linux_pci_unmap_single(pAd->OS_Handle->pci_dev, cell->PacketPa, cell->PacketLen, OS_DMA_TO_DEVICE);
    cell->PacketLen = 0;
    VSMPFreeNdisPacket(pAd, static_cast<NDIS_PACKET *>(cell->pNdisPacket));
    cell->pNdisPacket = nullptr;
    free_unexpected_second_packet(pAd, cell, caller);
}

void free_command_slot_packets(VSMP_ADAPTER *pAd, RING_CELL *cell, const char *caller)
{
    if (cell->pNdisPacket) {
        const PCI_DMA_DESC *desc = cell->AllocVa;
        linux_pci_unmap_single(pAd->OS_Handle->pci_dev, desc->SDPtr0, desc_len0(desc->word1), OS_DMA_TO_DEVICE);
        VSMPFreeNdisPacket(pAd, static_cast<NDIS_PACKET *>(cell->pNdisPacket));
        cell->pNdisPacket = nullptr;
    }
    free_unexpected_second_packet(pAd, cell, caller);
}

// tx_swq has one entry for each queued packet: the WCID of its station. Adds an entry for this station if one of its
// packets has none. This never happens at present: TokenCount counts such packets, and no code increments it.
static void requeue_station_if_packets_wait(VSMP_ADAPTER *pAd, u8 que_idx, s8 wcid)
{
    if (que_idx > QID_VO || wcid < 0)
        return;
    TR_ENTRY &station = pAd->MacTab.tr_entry[wcid];
    if (!station.tx_queue[que_idx].Number) {
        station.TokenCount[que_idx] = 0;
        return;
    }
    TX_SWQ &order = pAd->tx_swq[que_idx];
    if (station.PsMode || !station.TokenCount[que_idx] || order.swq[order.EnqIdx] || !station.enq_cap)
        return;
    append_station_to_tx_order(pAd, order, u8(wcid));
    station.TokenCount[que_idx]--;
}

static void complete_and_free_tx_packet(VSMP_ADAPTER *pAd, u8 que_idx, RING_CELL *cell)
{
    auto *pkt = static_cast<NDIS_PACKET *>(cell->pNdisPacket);
    if (pkt) {
        UAPSD_SP_PacketCheck(pAd, pkt, cell->DmaBuf.AllocVa + pAd->chipCap.tx_hw_hdr_len);
        requeue_station_if_packets_wait(pAd, que_idx, VSMP_GET_PACKET_WCID(pkt));
    }
    free_tx_slot_packets(pAd, cell, "VSMPFreeTXDUponTxDmaDone");
}

void wake_devices_when_ring_has_room(VSMP_ADAPTER *pAd, u8 ring)
{
    CT_CTRL_BLOCK *ctrl = pAd->PktTokenCtrl;
    if (ctrl && ctrl->tx_flow_state[ring] & CT_BLOCK_RING_FULL &&
        count_free_tx_slots(pAd, ring) > ctrl->TxRingUnblockMark)
        cut_through_tx_flow_block(ctrl, nullptr, CT_BLOCK_RING_FULL, FALSE, ring);
}

bool VSMPFreeTXDUponTxDmaDone(VSMP_ADAPTER *pAd, u8 que_idx, u8 ring_idx)
{
    if (que_idx == QID_BMC)
        return false; // this chip has no ring for group frames
    ASSERT(ring_idx < TX_RING_NUM);
    if (ring_idx >= TX_RING_NUM) {
        LOG(LOG_HIF, LOG_ERROR, "%s: RingIdx=%d", __func__, ring_idx);
        return false;
    }

    TX_RING &ring = pAd->TxRing[ring_idx];
    if (++ring.ReclaimCnt < ring.ReclaimThreshold)
        return true;
    ring.ReclaimCnt = 0;
    const u32 dma_idx = read_dma_idx(pAd, ring, TX_RING_SIZE);
    if (dma_idx == DMA_IDX_NONE)
        return false;
    ring.TxDmaIdx = dma_idx;

    // Tokens own all packets of the ring: there is nothing to free.
    if (!ring.OwnPackets && !IsStopingPdma(&pAd->SerCurStat)) {
        if (que_idx <= QID_VO)
            pAd->TxDoneCount[que_idx] += (dma_idx - ring.TxSwFreeIdx) % TX_RING_SIZE;
        ring.TxSwFreeIdx = dma_idx;
    }
    while (ring.TxSwFreeIdx != dma_idx) {
        if (IsStopingPdma(&pAd->SerCurStat))
            return false;
        RING_CELL *cell = &ring.Cell[ring.TxSwFreeIdx];
        if (cell->TokenId == CT_TOKEN_NONE) {
            complete_and_free_tx_packet(pAd, que_idx, cell);
            ring.OwnPackets--;
        }
        if (que_idx <= QID_VO)
            pAd->TxDoneCount[que_idx]++;
        ring.TxSwFreeIdx = next_tx_slot(ring.TxSwFreeIdx);
    }
    wake_devices_when_ring_has_room(pAd, ring_idx);
    return false;
}

// --- bottom halves -------------------------------------------------------------------------------------------

bool VSMPHandleTxRingDmaDoneInterrupt(VSMP_ADAPTER *pAd, u32 ring_set)
{
    bool again = false;
    {
        BhOff guard;
        if (ring_set & 0x1)
            again |= VSMPFreeTXDUponTxDmaDone(pAd, QID_BE, 0);
        if (ring_set & 0x2)
            again |= VSMPFreeTXDUponTxDmaDone(pAd, QID_BK, 1);
        if (ring_set & 0x40)
            again |= VSMPFreeTXDUponTxDmaDone(pAd, QID_BMC, 0);
    }

    dequeue_all_tx_queues(pAd);
    if (pAd->fp_tasklet_ready && fast_path_queue_length(pAd))
        tasklet_schedule(pAd->fp_tasklet);
    return again;
}

static bool reclaim_command_ring(VSMP_ADAPTER *pAd, CTRL_RING &ring, const char *caller)
{
    BhOff guard;
    const u32 dma_idx = read_dma_idx(pAd, ring, CTRL_RING_SIZE);
    if (dma_idx == DMA_IDX_NONE)
        return false;
    ring.TxDmaIdx = dma_idx;
    while (ring.TxSwFreeIdx != dma_idx) {
        free_command_slot_packets(pAd, &ring.Cell[ring.TxSwFreeIdx], caller);
        ring.TxSwFreeIdx = (ring.TxSwFreeIdx + 1) % CTRL_RING_SIZE;
    }
    return false;
}

bool VSMPHandleTxRing8DmaDoneInterrupt(VSMP_ADAPTER *pAd) { return reclaim_command_ring(pAd, pAd->CtrlRing, __func__); }

bool VSMPHandleFwDwloCmdRingDmaDoneInterrupt(VSMP_ADAPTER *pAd)
{
    return reclaim_command_ring(pAd, pAd->FwDwloRing, __func__);
}

bool VSMPHandleMgmtRingDmaDoneInterrupt(VSMP_ADAPTER *) { return false; }
bool VSMPHandleBcnDmaDoneInterrupt(VSMP_ADAPTER *) { return false; }
