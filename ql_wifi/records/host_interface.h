// The chip's host interface: DMA rings with what shadows them, and the interrupt bookkeeping.
#pragma once

#include "ql_wifi/records/lists.h"

// Ring and queue identifiers.
enum : u8 {
    QID_BE = 0,
    QID_BK = 1,
    QID_VI = 2,
    QID_VO = 3,
    QID_BMC = 8,
    QID_MGMT = 13,
    QID_RX = 14,
    QID_CTRL = 16,
    QID_BCN = 17,
};
constexpr u8 HW_QUEUE_BCN_BAND0 = 18, HW_QUEUE_BCN_BAND1 = 22;

constexpr u32 TX_RING_SIZE = 1024;
constexpr u32 CTRL_RING_SIZE = 128;
constexpr u32 RX_RING_SIZE = 512;
constexpr u32 TX_RING_NUM = 2;
constexpr u32 RX_RING_NUM = 2;
constexpr u32 TX_FIRST_BUF_SIZE = 128;
constexpr u32 RX_RING0_BUFFER_SIZE = 1900;
constexpr u32 RX_RING1_BUFFER_SIZE = 1700;
constexpr u32 RING_MAX_PER_RUN = 65; // frames or events one run of an RX tasklet takes

// Shared with the DMA engine, which writes it while the host looks: every access is one 32-bit word.
struct PCI_DMA_DESC {
    u32 SDPtr0;
    u32 word1; // the DESC_* fields
    u32 SDPtr1;
    u32 RxInfo;
};
static_assert(sizeof(PCI_DMA_DESC) == 16);

constexpr u32 DESC_SDLEN1 = 0x00003FFF;
constexpr u32 DESC_LASTSEC1 = 0x00004000;
constexpr u32 DESC_BURST = 0x00008000;
constexpr u32 DESC_SDLEN0 = 0x3FFF0000;
constexpr u32 DESC_LASTSEC0 = 0x40000000;
constexpr u32 DESC_DMADONE = 0x80000000; // 1: the host's, 0: the DMA engine's
constexpr u32 desc_len0(u32 word1) { return (word1 & DESC_SDLEN0) >> 16; }
constexpr u32 desc_len1(u32 word1) { return word1 & DESC_SDLEN1; }

struct DMA_BLOCK { // coherent memory, or one mapped buffer
    u32 AllocSize;
    u8 *AllocVa;
    u32 AllocPa;
};

// What a slot carries has one owner: the token if the slot has one, else this cell.
struct RING_CELL {
    u32 AllocSize;
    PCI_DMA_DESC *AllocVa;
    u32 AllocPa;
    void *pNdisPacket;            // a packet; on RX ring 0 a page fragment
    NDIS_PACKET *pNextNdisPacket; // always none on this chip
    u32 PacketPa;                 // TX: the mapped payload
    u32 PacketLen;                // TX: bytes of it that were mapped
    DMA_BLOCK DmaBuf;             // TX: the slot's first buffer; RX: the receive buffer
    u16 TokenId;                  // CT_TOKEN_NONE where the cell owns
};

struct RING_REGS { // offsets of the ring's registers
    u32 RegBase, RegCount, RegCpuIdx, RegDmaIdx;
};

struct TX_RING : RING_REGS { // one slot stays empty, else a full ring would look like an empty one
    RING_CELL Cell[TX_RING_SIZE];
    u32 TxCpuIdx;    // next slot the host fills
    u32 TxDmaIdx;    // as last read back
    u32 TxSwFreeIdx; // next slot to reclaim
    u32 OwnPackets;  // slots whose packet no token owns
    u32 ReclaimCnt, ReclaimThreshold;
};

struct CTRL_RING : RING_REGS { // firmware commands, and the download
    RING_CELL Cell[CTRL_RING_SIZE];
    u32 TxCpuIdx, TxDmaIdx, TxSwFreeIdx;
    u32 RingSize;
    SpinLock lock; // bottom halves: commands are placed from threads and tasklets
};

struct RX_RING : RING_REGS {
    RING_CELL Cell[RX_RING_SIZE];
    u32 RxCpuIdx;    // last slot handed to the hardware
    u32 RxDmaIdx;    // as last read back
    u32 RxSwReadIdx; // next slot the host reads
    u16 RingSize;    // 0 unless every slot has its buffer: the ring then counts as empty
    u16 BufferSize;
    // Fixed when the ring is filled, whatever the cut-through mode becomes: each buffer starts with room for its
    // frame's RX_BLK, which the DMA area follows, and has an RX token. Ring 0 alone.
    u8 CutThroughRx;
};

constexpr u32 num_free_ring_slots(u32 cpu_idx, u32 free_idx, u32 size)
{
    return (cpu_idx < free_idx ? free_idx : free_idx + size) - cpu_idx - 1;
}

// The order in which stations queued packets on one access category: a WCID for each packet, 0 for a free slot.
constexpr u32 TX_SWQ_SIZE = 512;
struct TX_SWQ {
    u8 swq[TX_SWQ_SIZE];
    u32 EnqIdx, DeqIdx;
};

struct PCI_HIF {
    u8 *CSRBaseAddress; // the register window
};

constexpr u32 FRAG_FRAME_SIZE = 3840;
struct FRAG_FRAME { // the frame being put together from fragments
    NDIS_PACKET *pFragPacket;
    u32 RxSize;                  // collected so far
    u16 Sequence, LastFrag;      // LastFrag tells a repeated fragment, also of a frame that is complete
    u8 wcid, slot, is_protected; // the sender. A fragment in which one of these differs belongs to another frame
    u8 Header802_3;              // the chip had translated the first fragment
    u8 header_len;               // of the 802.11 header in front
    u8 Header[16], Addr[3][6];   // of a translated frame: what stands for its 802.11 header, and its addresses
};

constexpr u32 FRAG_FRAME_NUM = 5; // frames that may be put together at the same time. 802.11 asks for three

constexpr u32 PDMA_RESET_DROPS = 11;

struct HostInterface {
    PCI_HIF PciHif;
    u8 bRegAccessBlocked; // reads give 0, writes are dropped
    u8 bDrvOwn;           // the driver owns the chip
    u8 LowPower;          // radios off, BSSs stopped, and the chip is the firmware's

    u32 int_enable_reg;       // sources the driver wants
    u32 int_disable_mask;     // sources whose bottom half is pending
    u32 int_pending;          // sources whose bottom half is scheduled and has not taken them yet
    u32 ser_int_status;       // the last error-recovery event, for its tasklet
    SpinLock ser_status_lock; // interrupts

    TX_RING TxRing[TX_RING_NUM];
    DMA_BLOCK TxDescRing[TX_RING_NUM];
    DMA_BLOCK TxBufSpace[TX_RING_NUM];
    CTRL_RING CtrlRing;
    DMA_BLOCK CtrlDescRing;
    CTRL_RING FwDwloRing;
    DMA_BLOCK FwDwloDescRing;
    RX_RING RxRing[RX_RING_NUM];
    DMA_BLOCK RxDescRing[RX_RING_NUM];
    FRAG_FRAME FragFrame[FRAG_FRAME_NUM]; // the last one is for all stations that have not logged in
    u8 NextFragFrame;                     // the one that the next sender without a frame here gets

    u8 bPdmaReset;   // received buffers go back unread
    u32 RxDropCount; // how many did; the reset is over with PDMA_RESET_DROPS

    // The watchdogs: stalls seen in a row, resets that followed, and their steps that timed out.
    u8 PDMAMonitorEn, PSEMonitorEn;
    u8 TxDMACheckTimes, RxDMACheckTimes, RxPseCheckTimes;
    u32 TxRCntr, RxRCounter, PDMARFailCount;
    u32 RCounter, PSETriggerType1Count, PSETriggerType2Count, PSERFailCount;

    u16 mgmt_seq; // 0 to 4095
    u32 TxDoneCount[4];
    TX_SWQ tx_swq[4];     // by access category
    u32 TxSwqUsed;        // taken in all of them
    SpinLock TxQueueLock; // bottom halves: tx_swq, and each station's queues with their counts
    u32 DeqNoTxDesc;      // dequeue attempts that found too few free descriptors
};
