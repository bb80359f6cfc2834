#include "ql_wifi/embedded/common/rings/ring_memory.h"

#include "ql_wifi/embedded/common/rings/cut_through.h"
#include "ql_wifi/embedded/common/rings/rx_ring.h"
#include "ql_wifi/embedded/common/rings/tx_ring.h"
#include "ql_wifi/embedded/common/transmit/tx_swq.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/os/linux/dma.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/os/linux/rx_buffer.h"

static constexpr u32 DESC_SIZE = sizeof(PCI_DMA_DESC);
static constexpr u32 RX_BUFFER_SIZE[RX_RING_NUM] = {RX_RING0_BUFFER_SIZE, RX_RING1_BUFFER_SIZE};

static kern::PciDev *pci_dev(const VSMP_ADAPTER *pAd) { return pAd->OS_Handle->pci_dev; }

// --- allocation ----------------------------------------------------------------------------------------------

static bool alloc_dma_block(VSMP_ADAPTER *pAd, DMA_BLOCK *block, u32 index, u32 size, bool first_buffers = false)
{
    void *va = nullptr;
    (first_buffers ? VSMP_AllocateFirstTxBuffer : VsmpAllocDescBuf)(pci_dev(pAd), index, size, FALSE, &va,
                                                                    &block->AllocPa);
    block->AllocVa = static_cast<u8 *>(va);
    block->AllocSize = va ? size : 0;
    if (!va)
        LOG(LOG_HIF, LOG_ERROR, "Failed to allocate a big buffer");
    return va;
}

static void free_dma_block(VSMP_ADAPTER *pAd, DMA_BLOCK *block)
{
    if (block->AllocVa)
        VsmpFreeDescBuf(pci_dev(pAd), block->AllocSize, block->AllocVa, block->AllocPa);
    os_zero_mem(block, sizeof *block);
}

static bool alloc_tx_rings(VSMP_ADAPTER *pAd)
{
    for (u32 r = 0; r < TX_RING_NUM; r++) {
        if (!alloc_dma_block(pAd, &pAd->TxDescRing[r], r, TX_RING_SIZE * DESC_SIZE))
            return false;
        LOG(LOG_HIF, LOG_TRACE, "TxRing[%d]: total %d bytes allocated", r, pAd->TxDescRing[r].AllocSize);
        if (!alloc_dma_block(pAd, &pAd->TxBufSpace[r], r, TX_RING_SIZE * TX_FIRST_BUF_SIZE, true))
            return false;
    }
    return true;
}

static bool alloc_command_rings(VSMP_ADAPTER *pAd)
{
    if (!alloc_dma_block(pAd, &pAd->CtrlDescRing, 0, CTRL_RING_SIZE * DESC_SIZE))
        return false;
    LOG(LOG_HIF, LOG_TRACE, "CTRL Ring: total %d bytes allocated", pAd->CtrlDescRing.AllocSize);
    if (!alloc_dma_block(pAd, &pAd->FwDwloDescRing, 0, pAd->FwDwloRing.RingSize * DESC_SIZE))
        return false;
    LOG(LOG_HIF, LOG_TRACE, "FwDwlo Ring: total %d bytes allocated", pAd->FwDwloDescRing.AllocSize);
    return true;
}

static bool alloc_rx_rings(VSMP_ADAPTER *pAd)
{
    for (u32 r = 0; r < RX_RING_NUM; r++) {
        if (!alloc_dma_block(pAd, &pAd->RxDescRing[r], r, RX_RING_SIZE * DESC_SIZE))
            return false;
        LOG(LOG_HIF, LOG_TRACE, "Rx[%d] Ring: total %d bytes allocated", r, pAd->RxDescRing[r].AllocSize);
    }
    return true;
}

// Creates the token lists if they don't exist yet. False: no memory.
static bool init_cut_through_once(VSMP_ADAPTER *pAd)
{
    return pAd->PktTokenCtrl || cut_through_init(&pAd->PktTokenCtrl, pAd);
}

Status VSMPAllocTxRxRingMemory(VSMP_ADAPTER *pAd)
{
    LOG(LOG_HIF, LOG_TRACE, "-->VSMPAllocTxRxRingMemory");
    const bool made =
        alloc_tx_rings(pAd) && alloc_command_rings(pAd) && init_cut_through_once(pAd) && alloc_rx_rings(pAd);
    const Status status = made ? STATUS_OK : STATUS_NO_RESOURCE;
    LOG(LOG_HIF, LOG_TRACE, "<-- VSMPAllocTxRxRingMemory, Status=%x", status);
    return status;
}

void VSMPFreeTxRxRingMemory(VSMP_ADAPTER *pAd)
{
    LOG(LOG_HIF, LOG_TRACE, "--> VSMPFreeTxRxRingMemory");
    for (DMA_BLOCK *block : {&pAd->RxDescRing[0], &pAd->RxDescRing[1], &pAd->CtrlDescRing, &pAd->FwDwloDescRing,
                             &pAd->TxBufSpace[1], &pAd->TxDescRing[1], &pAd->TxBufSpace[0], &pAd->TxDescRing[0]})
        free_dma_block(pAd, block);
    if (pAd->PktTokenCtrl)
        cut_through_deinit(&pAd->PktTokenCtrl);
    LOG(LOG_HIF, LOG_TRACE, "<-- VSMPFreeTxRxRingMemory");
}

// --- initialising descriptors and buffers --------------------------------------------------------------------

static PCI_DMA_DESC *init_ring_cell(RING_CELL *cell, const DMA_BLOCK &descriptors, u32 slot)
{
    os_zero_mem(cell, sizeof *cell);
    cell->AllocSize = DESC_SIZE;
    cell->AllocVa = reinterpret_cast<PCI_DMA_DESC *>(descriptors.AllocVa) + slot;
    cell->AllocPa = descriptors.AllocPa + slot * DESC_SIZE;
    cell->TokenId = CT_TOKEN_NONE;
    return cell->AllocVa;
}

static void init_tx_ring(VSMP_ADAPTER *pAd, u32 r)
{
    const DMA_BLOCK &descriptors = pAd->TxDescRing[r], &buffers = pAd->TxBufSpace[r];
    os_zero_mem(descriptors.AllocVa, descriptors.AllocSize);
    os_zero_mem(buffers.AllocVa, buffers.AllocSize);
    for (u32 slot = 0; slot < TX_RING_SIZE; slot++) {
        RING_CELL *cell = &pAd->TxRing[r].Cell[slot];
        PCI_DMA_DESC *desc = init_ring_cell(cell, descriptors, slot);
        const u32 at = slot * TX_FIRST_BUF_SIZE;
        cell->DmaBuf = {TX_FIRST_BUF_SIZE, buffers.AllocVa + at, buffers.AllocPa + at};
        desc->SDPtr0 = cell->DmaBuf.AllocPa;
        desc->word1 = DESC_DMADONE;
    }
    pAd->TxRing[r].TxCpuIdx = pAd->TxRing[r].TxSwFreeIdx = pAd->TxRing[r].OwnPackets = 0;
    LOG(LOG_HIF, LOG_TRACE, "TxRing[%d]: total %d entry initialized", r, TX_RING_SIZE);
}

static void init_command_ring(CTRL_RING *ring, const DMA_BLOCK &descriptors, const char *name)
{
    os_zero_mem(descriptors.AllocVa, descriptors.AllocSize);
    for (u32 slot = 0; slot < CTRL_RING_SIZE; slot++)
        init_ring_cell(&ring->Cell[slot], descriptors, slot)->word1 = DESC_DMADONE;
    ring->TxCpuIdx = ring->TxSwFreeIdx = 0;
    ring->RingSize = CTRL_RING_SIZE;
    LOG(LOG_HIF, LOG_TRACE, "%s: total %d entry initialized", name, CTRL_RING_SIZE);
}

// Returns the size of the area for an RX_BLK in front of each buffer's data. Only a ring with cut-through RX has this
// area.
static u32 rx_blk_headroom(const RX_RING &ring) { return ring.CutThroughRx ? sizeof(RX_BLK) : 0; }

static bool fill_rx_slot(VSMP_ADAPTER *pAd, u32 r, u32 slot, u32 buffer_size)
{
    RX_RING &ring = pAd->RxRing[r];
    RING_CELL *cell = &ring.Cell[slot];
    DMA_BLOCK &buffer = cell->DmaBuf;
    PCI_DMA_DESC *desc = init_ring_cell(cell, pAd->RxDescRing[r], slot);

    void *va = nullptr;
    buffer.AllocSize = buffer_size;
    if (r == 0)
        cell->pNdisPacket =
            VSMP_AllocateRxPacketBufferOnly(pAd, pci_dev(pAd), buffer_size, FALSE, &va, &buffer.AllocPa);
    else
        cell->pNdisPacket = VSMP_AllocateRxPacketBuffer(pAd, pci_dev(pAd), buffer_size, FALSE, &va, &buffer.AllocPa);
    if (!cell->pNdisPacket) {
        LOG(LOG_HIF, LOG_ERROR, "Failed to allocate RxRing's 1st buffer");
        return false;
    }

    buffer.AllocVa = static_cast<u8 *>(va) + rx_blk_headroom(ring);
    buffer.AllocPa += rx_blk_headroom(ring);
    if (ring.CutThroughRx) {
        cell->TokenId = cut_through_rx_enq(pAd->PktTokenCtrl, cell->pNdisPacket, CT_TYPE_RX);
        desc->SDPtr1 = cell->TokenId;
    }
    desc->SDPtr0 = buffer.AllocPa;
    desc->word1 = u32(ring.BufferSize) << 16;
    return true;
}

static bool init_rx_ring(VSMP_ADAPTER *pAd, u32 r)
{
    RX_RING &ring = pAd->RxRing[r];
    const DMA_BLOCK &descriptors = pAd->RxDescRing[r];
    const bool cut_through = cut_through_get_mode(&pAd->PktTokenCtrl->CtMode) & CT_MODE_RX;
    LOG(LOG_HIF, LOG_OFF, "RX[%d] DESC %p size = %lu", r, descriptors.AllocVa, descriptors.AllocSize);
    os_zero_mem(descriptors.AllocVa, descriptors.AllocSize);
    os_zero_mem(ring.Cell, sizeof ring.Cell);
    ring.RxCpuIdx = RX_RING_SIZE - 1;
    ring.RxSwReadIdx = 0;
    ring.BufferSize = RX_BUFFER_SIZE[r];
    ring.CutThroughRx = cut_through && r == 0;

    for (u32 slot = 0; slot < RX_RING_SIZE; slot++)
        if (!fill_rx_slot(pAd, r, slot, ring.BufferSize + (cut_through ? sizeof(RX_BLK) : 0)))
            return false;
    ring.RingSize = RX_RING_SIZE;
    return true;
}

Status VSMPInitTxRxRingMemory(VSMP_ADAPTER *pAd)
{
    for (u32 r = 0; r < TX_RING_NUM; r++)
        init_tx_ring(pAd, r);
    LOG(LOG_HIF, LOG_TRACE, "MgmtRing: Not Required!");
    init_command_ring(&pAd->CtrlRing, pAd->CtrlDescRing, "CtrlRing");
    init_command_ring(&pAd->FwDwloRing, pAd->FwDwloDescRing, "FwDwloRing");
    LOG(LOG_HIF, LOG_TRACE, "BcnRing: Not Required!");

    if (!init_cut_through_once(pAd))
        return STATUS_NO_RESOURCE;
    bool whole = true;
    for (u32 r = 0; r < RX_RING_NUM; r++)
        whole &= init_rx_ring(pAd, r);

    for (FRAG_FRAME &frame : pAd->FragFrame) {
        os_zero_mem(&frame, sizeof frame);
        frame.pFragPacket = VSMP_AllocateFragPacketBuffer(pAd, FRAG_FRAME_SIZE);
        whole &= frame.pFragPacket != nullptr;
    }
    vsmp_tx_swq_init(pAd);
    pAd->DeqNoTxDesc = 0;
    return whole ? STATUS_OK : STATUS_NO_RESOURCE;
}

// --- ring registers ------------------------------------------------------------------------------------------

static void program_ring_registers(VSMP_ADAPTER *pAd, RING_REGS *ring, u32 reg, u32 descriptors, u32 cpu_idx, u32 count)
{
    *ring = {.RegBase = reg, .RegCount = reg + 0x4, .RegCpuIdx = reg + 0x8, .RegDmaIdx = reg + 0xC};
    reg_write(pAd, ring->RegBase, descriptors);
    reg_write(pAd, ring->RegCpuIdx, cpu_idx);
    reg_write(pAd, ring->RegCount, count);
}

static void program_ring_registers(VSMP_ADAPTER *pAd, CTRL_RING *ring, u32 reg, u32 descriptors, const char *text)
{
    ring->TxCpuIdx = ring->TxSwFreeIdx = 0;
    program_ring_registers(pAd, ring, reg, descriptors, 0, CTRL_RING_SIZE);
    LOG(LOG_HIF, LOG_TRACE, text, descriptors, CTRL_RING_SIZE);
}

void ql_asic_init_txrx_ring(VSMP_ADAPTER *pAd)
{
    constexpr u32 tx_regs[] = {0x4300, 0x4310}, rx_regs[] = {0x4400, 0x4410};
    AsicSetWPDMA(pAd, PDMA_TX_RX, 0);
    AsicWaitPDMAIdle(pAd, 100, 1000);
    reg_write(pAd, REG_DMA_DELAY, 0);
    reg_write(pAd, REG_DMA_RESET_IDX, 0xFFFFFFFF);

    for (u32 r = 0; r < TX_RING_NUM; r++) {
        TX_RING &ring = pAd->TxRing[r];
        ring.TxCpuIdx = ring.TxSwFreeIdx = ring.OwnPackets = 0;
        ring.ReclaimCnt = 0;
        ring.ReclaimThreshold = 1;
        program_ring_registers(pAd, &ring, tx_regs[r], pAd->TxDescRing[r].AllocPa, ring.TxCpuIdx, TX_RING_SIZE);
        LOG(LOG_HIF, LOG_TRACE, "-->TX_RING_%d[0x%x]: Base=0x%x, Cnt=%d!", r, ring.RegBase, pAd->TxDescRing[r].AllocPa,
            TX_RING_SIZE);
    }
    program_ring_registers(pAd, &pAd->CtrlRing, 0x4320, pAd->CtrlDescRing.AllocPa,
                           "-->TX_RING_CTRL: Base=0x%x, Cnt=%d!");
    program_ring_registers(pAd, &pAd->FwDwloRing, 0x4330, pAd->FwDwloDescRing.AllocPa,
                           "-->TX_RING_FwDwlo: Base=0x%x, Cnt=%d!");
    for (u32 r = 0; r < RX_RING_NUM; r++) {
        RX_RING &ring = pAd->RxRing[r];
        ring.RxCpuIdx = RX_RING_SIZE - 1;
        ring.RxSwReadIdx = 0;
        program_ring_registers(pAd, &ring, rx_regs[r], pAd->RxDescRing[r].AllocPa, ring.RxCpuIdx, RX_RING_SIZE);
        LOG(LOG_HIF, LOG_TRACE, "-->RX_RING%d[0x%x]: Base=0x%x, Cnt=%d", r, ring.RegBase, pAd->RxDescRing[r].AllocPa,
            RX_RING_SIZE);
    }
}

// --- emptying the rings --------------------------------------------------------------------------------------

static void free_command_ring_packets(VSMP_ADAPTER *pAd, CTRL_RING *ring)
{
    ring->TxDmaIdx = reg_read(pAd, ring->RegDmaIdx);
    while (ring->TxSwFreeIdx != ring->TxCpuIdx) {
        if (ring->TxSwFreeIdx >= CTRL_RING_SIZE) {
            LOG(LOG_HIF, LOG_TRACE, "--> TxSwFreeIdx is out of range! %d", ring->TxSwFreeIdx);
            return;
        }
        RING_CELL *cell = &ring->Cell[ring->TxSwFreeIdx];
        cell->AllocVa->word1 &= ~DESC_DMADONE;
        free_command_slot_packets(pAd, cell, "VSMPResetTxRxRingMemory");
        ring->TxSwFreeIdx = (ring->TxSwFreeIdx + 1) % CTRL_RING_SIZE;
    }
}

static void free_rx_ring_buffers(VSMP_ADAPTER *pAd, u32 r)
{
    RX_RING &ring = pAd->RxRing[r];
    for (u32 slot = RX_RING_SIZE; slot-- > 0;) {
        const RING_CELL &cell = ring.Cell[slot];
        if (!cell.pNdisPacket)
            continue;
        if (cell.DmaBuf.AllocPa)
            linux_pci_unmap_single(pci_dev(pAd), cell.DmaBuf.AllocPa - rx_blk_headroom(ring), cell.DmaBuf.AllocSize,
                                   OS_DMA_FROM_DEVICE);
        if (r == 0)
            free_rx_page_frag(static_cast<u8 *>(cell.pNdisPacket));
        else
            VSMPFreeNdisPacket(pAd, static_cast<NDIS_PACKET *>(cell.pNdisPacket));
    }
    os_zero_mem(ring.Cell, sizeof ring.Cell);
    ring.RingSize = 0;
}

void VSMPResetTxRxRingMemory(VSMP_ADAPTER *pAd)
{
    vsmp_tx_swq_exit(pAd, WCID_NONE);
    for (TX_RING &ring : pAd->TxRing)
        for (RING_CELL &cell : ring.Cell)
            free_tx_slot_packets(pAd, &cell, __func__);
    free_command_ring_packets(pAd, &pAd->CtrlRing);
    free_command_ring_packets(pAd, &pAd->FwDwloRing);
    for (u32 r = 0; r < RX_RING_NUM; r++)
        free_rx_ring_buffers(pAd, r);
    if (pAd->PktTokenCtrl)
        cut_through_deinit(&pAd->PktTokenCtrl);
    for (FRAG_FRAME &frame : pAd->FragFrame) {
        VSMPFreeNdisPacket(pAd, frame.pFragPacket);
        frame.pFragPacket = nullptr;
    }
}

// --- rings after a reset of the DMA engine -------------------------------------------------------------------

// Frees the tokens and packets of the frames that the DMA engine has not fetched. The chip never received these frames,
// so it can't return their tokens.
static void drop_unsent_frames(VSMP_ADAPTER *pAd, TX_RING *ring, u32 dma_idx)
{
    for (u32 slot = dma_idx; slot != ring->TxCpuIdx; slot = (slot + 1) % TX_RING_SIZE) {
        RING_CELL &cell = ring->Cell[slot];
        if (cell.TokenId == CT_TOKEN_NONE || !pAd->PktTokenCtrl)
            continue;
        u8 type;
        VSMPFreeNdisPacket(pAd, cut_through_tx_deq(pAd->PktTokenCtrl, cell.TokenId, &type));
        cell.TokenId = CT_TOKEN_NONE;
    }
}

static void reset_tx_ring_after_dma_reset(VSMP_ADAPTER *pAd, u8 r)
{
    TX_RING &ring = pAd->TxRing[r];
    const u32 dma_idx = read_dma_idx(pAd, ring, TX_RING_SIZE);
    if (dma_idx == DMA_IDX_NONE)
        return;
    drop_unsent_frames(pAd, &ring, dma_idx);
    for (RING_CELL &cell : ring.Cell)
        free_tx_slot_packets(pAd, &cell, "VSMPRingCleanUp");
    ring.OwnPackets = 0;
    ring.TxDmaIdx = ring.TxSwFreeIdx = ring.TxCpuIdx = dma_idx;
    reg_write(pAd, ring.RegCpuIdx, dma_idx);

    wake_devices_when_ring_has_room(pAd, r);
    if (pAd->PktTokenCtrl)
        wake_devices_when_tokens_are_free(pAd->PktTokenCtrl);
}

static void reset_command_ring_after_dma_reset(VSMP_ADAPTER *pAd)
{
    CTRL_RING &ring = pAd->CtrlRing;
    const u32 dma_idx = read_dma_idx(pAd, ring, CTRL_RING_SIZE);
    if (dma_idx == DMA_IDX_NONE)
        return;
    for (RING_CELL &cell : ring.Cell)
        free_command_slot_packets(pAd, &cell, "VSMPRingCleanUp");
    ring.TxDmaIdx = ring.TxSwFreeIdx = ring.TxCpuIdx = dma_idx;
    reg_write(pAd, ring.RegCpuIdx, dma_idx);
}

static void reset_rx_ring_after_dma_reset(VSMP_ADAPTER *pAd, u8 r)
{
    RX_RING &ring = pAd->RxRing[r];
    const u32 dma_idx = read_dma_idx(pAd, ring, ring.RingSize);
    if (dma_idx == DMA_IDX_NONE)
        return;
    drain_rx_ring(pAd, r);
    if (!ring.Cell[ring.RxSwReadIdx].DmaBuf.AllocPa)
        // The buffer of this slot is still not mapped for DMA. The next read of the ring tries to map it again, and
        // continues at this slot.
        return;
    for (RING_CELL &cell : ring.Cell)
        cell.AllocVa->word1 = (cell.AllocVa->word1 & ~(DESC_SDLEN0 | DESC_DMADONE)) | u32(ring.BufferSize) << 16;
    ring.RxDmaIdx = ring.RxSwReadIdx = dma_idx;
    ring.RxCpuIdx = dma_idx ? dma_idx - 1 : RX_RING_SIZE - 1;
    reg_write(pAd, ring.RegCpuIdx, ring.RxCpuIdx);
}

static u32 count_used_tx_tokens(const CT_CTRL_BLOCK *pCtCtrl)
{
    return is_tx_token_list_ready(pCtCtrl) ? CT_TOKEN_NUM - pCtCtrl->TxTokenQue.list->FreeTokenNum : 0;
}

void VSMPRingCleanUp(VSMP_ADAPTER *pAd, u8 ring)
{
    LOG(LOG_HIF, LOG_OFF, "VSMPRingCleanUp(RingIdx=%d, Pending-NDIS=%ld)", ring,
        count_used_tx_tokens(pAd->PktTokenCtrl));
    BhOff guard;
    if (ring < TX_RING_NUM) {
        reset_tx_ring_after_dma_reset(pAd, ring);
    } else if (ring == QID_CTRL) {
        reset_command_ring_after_dma_reset(pAd);
    } else if (ring == QID_RX) {
        reset_rx_ring_after_dma_reset(pAd, 0);
        reset_rx_ring_after_dma_reset(pAd, 1);
    }
}

// --- the chip's packet memory --------------------------------------------------------------------------------

void DumpPseInfo(VSMP_ADAPTER *pAd)
{
    constexpr u32 base = 0xA5000000, end = 0xA501E000, links = 1280;
    constexpr u32 frame_link = base + 0x1B0, next_frame = base + 0x1B4, page_link = base + 0x1B8;
    const RemapWindow window(pAd, RemapWindow::Window2, base);
    for (u32 address = base; address < end; address += 4)
        LOG(LOG_HIF, LOG_OFF, "Offset[0x%x] = 0x%x", address, window.read(address));
    for (u32 i = 0; i < links; i++) {
        window.write(frame_link, word_with_field(window.read(frame_link), 0xFFF, i));
        LOG(LOG_HIF, LOG_OFF, "Frame Linker(0x%x) = 0x%x", i, window.read(next_frame));
    }
    for (u32 i = 0; i < links; i++) {
        window.write(page_link, word_with_field(window.read(page_link), 0xFFF0000, i));
        LOG(LOG_HIF, LOG_OFF, "Page Linker(0x%x) = 0x%x", i, window.read(page_link) & 0xFFF);
    }
}
