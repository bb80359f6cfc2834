// State of the chip's host interface: the DMA rings with the driver's record of each slot, interrupt sources, and the
// watchdogs of the DMA engine.
#pragma once

#include "ql_wifi/records/lists.h"

// Identifiers of rings and queues.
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
constexpr u32 RING_MAX_PER_RUN = 65; // highest number of frames or events that an RX tasklet handles in one run

// DMA descriptor of a ring slot. The DMA engine may write it while the driver reads it, so each access is a whole
// 32-bit word.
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
constexpr u32 DESC_DMADONE = 0x80000000; // 1: the driver owns the descriptor; 0: the DMA engine owns it
constexpr u32 desc_len0(u32 word1) { return (word1 & DESC_SDLEN0) >> 16; }
constexpr u32 desc_len1(u32 word1) { return word1 & DESC_SDLEN1; }

struct DMA_BLOCK { // a block of coherent memory, or one mapped buffer
    u32 AllocSize;
    u8 *AllocVa;
    u32 AllocPa;
};

// The driver's record of a ring slot. In a TX ring, a token may own the packet and its DMA mapping. In all other cases,
// they belong to this cell.
struct RING_CELL {
    u32 AllocSize;
    PCI_DMA_DESC *AllocVa;
    u32 AllocPa;
    // TX: packet that this slot owns, or null. Fragments of a frame share a packet, which the last fragment's slot
    // owns. RX ring 0: page fragment of the buffer. RX ring 1: packet of the buffer.
    void *pNdisPacket;
    NDIS_PACKET *pNextNdisPacket; // always null on this chip
    u32 PacketPa;                 // TX: DMA address of the payload
    u32 PacketLen;                // TX: payload bytes that this cell has to unmap; 0 if a token owns the mapping
    DMA_BLOCK DmaBuf;             // TX: the slot's first buffer; RX: the receive buffer
    u16 TokenId; // TX: token that owns the packet; RX: token of the buffer. CT_TOKEN_NONE: the slot has no token
};

struct RING_REGS { // register offsets of a ring
    u32 RegBase, RegCount, RegCpuIdx, RegDmaIdx;
};

struct TX_RING : RING_REGS { // one slot always stays empty: otherwise a full ring would look like an empty one
    RING_CELL Cell[TX_RING_SIZE];
    u32 TxCpuIdx;    // next slot that the driver fills
    u32 TxDmaIdx;    // the DMA engine's index, as last read from the chip
    u32 TxSwFreeIdx; // next slot whose packet the driver reclaims
    u32 OwnPackets;  // number of filled slots without a token, whose packets the driver has to free
    u32 ReclaimCnt, ReclaimThreshold;
};

struct CTRL_RING : RING_REGS { // ring for firmware commands or for the firmware download
    RING_CELL Cell[CTRL_RING_SIZE];
    u32 TxCpuIdx, TxDmaIdx, TxSwFreeIdx;
    u32 RingSize;
    SpinLock lock; // disables bottom halves: threads and tasklets send commands
};

struct RX_RING : RING_REGS {
    RING_CELL Cell[RX_RING_SIZE];
    u32 RxCpuIdx; // last slot that was given to the DMA engine
    // the DMA engine's index, as last read from the chip; equal to RxSwReadIdx if the chip returned an invalid index
    u32 RxDmaIdx;
    u32 RxSwReadIdx; // next slot that the driver reads
    // number of slots; 0 while not all slots have a buffer, so that the driver treats the ring as empty
    u16 RingSize;
    u16 BufferSize;
    // 1: each buffer has an RX token, and space for the frame's RX_BLK in front of the DMA area. Only ring 0 has such
    // buffers. The value is set when the ring is filled. Later changes of CtMode have no effect on the ring.
    u8 CutThroughRx;
};

constexpr u32 num_free_ring_slots(u32 cpu_idx, u32 free_idx, u32 size)
{
    return (cpu_idx < free_idx ? free_idx : free_idx + size) - cpu_idx - 1;
}

// The order in which packets were queued on one access category. swq contains the WCID of each packet's receiver, and 0
// in free slots.
constexpr u32 TX_SWQ_SIZE = 512;
struct TX_SWQ {
    u8 swq[TX_SWQ_SIZE];
    u32 EnqIdx, DeqIdx;
};

struct PCI_HIF {
    u8 *CSRBaseAddress; // start of the mapped register window
};

constexpr u32 FRAG_FRAME_SIZE = 3840;
struct FRAG_FRAME { // a frame that is reassembled from its fragments
    NDIS_PACKET *pFragPacket;
    u32 RxSize; // number of bytes received so far, with the header; 0: there is no unfinished frame
    // LastFrag: number of the last fragment that was added. The number stays after the frame is complete, so that a
    // retransmission of this fragment is recognized.
    u16 Sequence, LastFrag;
    // Sender, TID (duplicate_detection_slot) and encryption of the frame. A fragment that differs in one of these
    // belongs to another frame.
    u8 wcid, slot, is_protected;
    u8 Header802_3; // 1: the chip has replaced the 802.11 header of the first fragment by an Ethernet header
    u8 header_len;  // length of the header in front of the data
    // Valid only if Header802_3 is 1. Header: the part of the 802.11 header that the chip has reported. Addr: the
    // addresses 1 to 3 of this header.
    u8 Header[16], Addr[3][6];
};

// number of frames that can be reassembled at the same time; 802.11 requires at least 3
constexpr u32 FRAG_FRAME_NUM = 5;

constexpr u32 PDMA_RESET_DROPS = 11;

struct HostInterface {
    PCI_HIF PciHif;
    // 1: the driver must not access registers. reg_read() then returns 0, and reg_write() does nothing
    u8 bRegAccessBlocked;
    u8 bDrvOwn; // 1: the driver owns the chip, and not the firmware
    // 1: low power. The radios are off, the BSSs are stopped, and the firmware owns the chip. Stays 1 if the driver
    // fails to end low power
    u8 LowPower;

    u32 int_enable_reg;       // interrupt sources that the driver uses; 0 during a reset of the DMA engine
    u32 int_disable_mask;     // interrupt sources that are masked at present
    u32 int_pending;          // sources (rings and INT_MAC_3) that have fired, and whose bottom half has not begun yet
    u32 ser_int_status;       // cause of the last error-recovery interrupt; 0 after ser_tasklet has read the cause
    SpinLock ser_status_lock; // disables interrupts: the interrupt handler writes ser_int_status

    TX_RING TxRing[TX_RING_NUM];
    DMA_BLOCK TxDescRing[TX_RING_NUM];
    DMA_BLOCK TxBufSpace[TX_RING_NUM];
    CTRL_RING CtrlRing;
    DMA_BLOCK CtrlDescRing;
    CTRL_RING FwDwloRing;
    DMA_BLOCK FwDwloDescRing;
    RX_RING RxRing[RX_RING_NUM];
    DMA_BLOCK RxDescRing[RX_RING_NUM];
    FRAG_FRAME FragFrame[FRAG_FRAME_NUM]; // the last element is shared by all devices whose port is closed
    u8 NextFragFrame;                     // counter that selects the element for a new sender

    u8 bPdmaReset; // 1: the DMA engine was reset, and received frames are dropped
    // Counts the receive buffers dropped after the reset. At PDMA_RESET_DROPS, the driver accepts frames again.
    // PDMAResetAndRecovery() begins the count at PDMA_RESET_DROPS - 1, so that only one buffer is dropped.
    u32 RxDropCount;

    // Watchdogs of the DMA engine (PDMA) and of the packet buffer (PSE).
    u8 PDMAMonitorEn, PSEMonitorEn;                       // 1: the watchdog is on
    u8 TxDMACheckTimes, RxDMACheckTimes, RxPseCheckTimes; // number of checks in a row that found a stall
    // Number of resets after a stall of the TX DMA (TxRCntr), the RX DMA (RxRCounter) or the packet buffer (RCounter).
    // *FailCount: number of reset steps that the hardware did not finish. PSETriggerType*: number of checks that found
    // a stall of this type.
    u32 TxRCntr, RxRCounter, PDMARFailCount;
    u32 RCounter, PSETriggerType1Count, PSETriggerType2Count, PSERFailCount;

    u16 mgmt_seq; // sequence number of the next management frame, 0 to 4095
    u32 TxDoneCount[4];
    TX_SWQ tx_swq[4];     // one for each access category
    u32 TxSwqUsed;        // number of used slots in all elements of tx_swq
    SpinLock TxQueueLock; // disables bottom halves; protects tx_swq, and the queues of each station with their counters
    // how often queued frames had to wait for free ring slots or tokens; never read
    u32 DeqNoTxDesc;
};
