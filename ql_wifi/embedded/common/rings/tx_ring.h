// The TX rings: frames into their slots, and the slots back when the DMA engine is done with them.
#pragma once

#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/records/adapter.h"

inline u32 count_free_tx_slots(const TX_RING &ring)
{
    return num_free_ring_slots(ring.TxCpuIdx, ring.TxSwFreeIdx, TX_RING_SIZE);
}
inline u32 count_free_tx_slots(const VSMP_ADAPTER *pAd, u32 ring) { return count_free_tx_slots(pAd->TxRing[ring]); }

// --- writers: bottom halves are off, and the caller writes the ring's CPU index after the last frame ---------

// Everything else of the descriptor is written; word1 hands it to the DMA engine.
inline void ql_write_txd(VSMP_ADAPTER *, PCI_DMA_DESC *desc, u32 word1)
{
    write_barrier();
    __atomic_store_n(&desc->word1, word1 & ~DESC_DMADONE, __ATOMIC_RELAXED);
}

// Hands the next slot to the DMA engine. "len0" bytes lie in its first buffer, and "len1" bytes at the cell's PacketPa.
// Every frame passes here.
inline u16 submit_tx_slot(VSMP_ADAPTER *pAd, TX_RING &ring, const RING_CELL &cell, u32 len0, u32 len1, bool is_last)
{
    const u32 ends = !len1 ? DESC_LASTSEC0 : is_last ? DESC_LASTSEC1 : 0;
    cell.AllocVa->SDPtr0 = cell.DmaBuf.AllocPa;
    cell.AllocVa->SDPtr1 = cell.PacketPa;
    ql_write_txd(pAd, cell.AllocVa, len0 << 16 | len1 | ends);

    const u16 idx = u16(ring.TxCpuIdx);
    ring.TxCpuIdx = (idx + 1u) % TX_RING_SIZE;
    return idx;
}

// The slot that was filled. TX_SLOT_NONE: none, nothing has changed, and the packet is still the caller's.
constexpr u16 TX_SLOT_NONE = 0xFFFF;
u16 VsmpPCI_WriteSingleTxResource(VSMP_ADAPTER *, TX_BLK *, u8 bIsLast, u16 *free_num);
u16 VsmpPCI_WriteMultiTxResource(VSMP_ADAPTER *, TX_BLK *, u8 frame_num, u16 *free_num); // of an aggregate
u16 VsmpPCI_WriteFragTxResource(VSMP_ADAPTER *, TX_BLK *, u8 frag_num, u16 *free_num);
void VsmpPCI_FinalWriteTxResource(VSMP_ADAPTER *, TX_BLK *, u16 total_len, u16 first_slot); // ends an aggregate

// --- reclaim -------------------------------------------------------------------------------------------------

constexpr u32 DMA_IDX_NONE = 0xFFFFFFFF;
// Returns the ring index that the DMA engine has reached. DMA_IDX_NONE: registers are blocked, or the card is gone.
u32 read_dma_idx(const VSMP_ADAPTER *, const RING_REGS &, u32 ring_size);

int VSMPFreeTXDUponTxDmaDone(VSMP_ADAPTER *, u8 que_idx, u8 ring);          // TRUE: put off to a later pass
void free_tx_slot_packets(VSMP_ADAPTER *, RING_CELL *, const char *caller); // unmaps and frees the packets of the cell
void free_command_slot_packets(VSMP_ADAPTER *, RING_CELL *, const char *caller);
void wake_devices_when_ring_has_room(VSMP_ADAPTER *,
                                     u8 ring); // wakes the devices that waited for slots, when there are enough

// The bottom halves. TRUE: run again.
int VSMPHandleTxRingDmaDoneInterrupt(VSMP_ADAPTER *, u32 ring_set); // 0x1, 0x2: the rings; 0x40: group frames
int VSMPHandleTxRing8DmaDoneInterrupt(VSMP_ADAPTER *);              // firmware commands
int VSMPHandleFwDwloCmdRingDmaDoneInterrupt(VSMP_ADAPTER *);
int VSMPHandleMgmtRingDmaDoneInterrupt(VSMP_ADAPTER *); // rings that this chip does not have
int VSMPHandleBcnDmaDoneInterrupt(VSMP_ADAPTER *);
