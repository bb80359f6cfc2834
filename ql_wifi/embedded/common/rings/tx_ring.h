// The TX rings. Writes frames into the slots, and reclaims the slots when the DMA engine has fetched the frames.
#pragma once

#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/records/adapter.h"

inline u32 count_free_tx_slots(const TX_RING &ring)
{
    return num_free_ring_slots(ring.TxCpuIdx, ring.TxSwFreeIdx, TX_RING_SIZE);
}
inline u32 count_free_tx_slots(const VSMP_ADAPTER *pAd, u32 ring) { return count_free_tx_slots(pAd->TxRing[ring]); }

// --- writing frames. Bottom halves are disabled. The caller finally writes the ring's CPU index --------------

// Hands a descriptor to the DMA engine by writing its word1. All other words have to be written before.
inline void ql_write_txd(VSMP_ADAPTER *, PCI_DMA_DESC *desc, u32 word1)
{
    write_barrier();
    __atomic_store_n(&desc->word1, word1 & ~DESC_DMADONE, __ATOMIC_RELAXED);
}

// Hands the next slot to the DMA engine and returns the slot's index. The slot's first buffer contains len0 bytes. The
// memory at the cell's PacketPa contains len1 bytes.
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

// The next three functions fill a slot and return its index. TX_SLOT_NONE: no slot was filled, nothing has changed, and
// the caller keeps the packet. The transmit path does not call them, because it sends all frames by
// submit_frame_with_token().
constexpr u16 TX_SLOT_NONE = 0xFFFF;
u16 VsmpPCI_WriteSingleTxResource(VSMP_ADAPTER *, TX_BLK *, u8 bIsLast, u16 *free_num);
u16 VsmpPCI_WriteMultiTxResource(VSMP_ADAPTER *, TX_BLK *, u8 frame_num, u16 *free_num); // one frame of an aggregate
u16 VsmpPCI_WriteFragTxResource(VSMP_ADAPTER *, TX_BLK *, u8 frag_num, u16 *free_num);
// Writes the total length of an aggregate into its first slot. The transmit path does not call this function.
void VsmpPCI_FinalWriteTxResource(VSMP_ADAPTER *, TX_BLK *, u16 total_len, u16 first_slot);

// --- reclaim -------------------------------------------------------------------------------------------------

constexpr u32 DMA_IDX_NONE = 0xFFFFFFFF;
// Returns the ring index that the DMA engine has reached. DMA_IDX_NONE: register access is blocked, or the card is
// gone.
u32 read_dma_idx(const VSMP_ADAPTER *, const RING_REGS &, u32 ring_size);

// Reclaims the slots that the DMA engine has fetched. True: nothing was reclaimed, because the function was called
// fewer than ReclaimThreshold times. This never happens at present, because the threshold is 1.
bool VSMPFreeTXDUponTxDmaDone(VSMP_ADAPTER *, u8 que_idx, u8 ring);
void free_tx_slot_packets(VSMP_ADAPTER *, RING_CELL *, const char *caller); // unmaps and frees the cell's packets
void free_command_slot_packets(VSMP_ADAPTER *, RING_CELL *, const char *caller);
// Wakes the devices that were stopped because the ring was full, if enough slots are free again.
void wake_devices_when_ring_has_room(VSMP_ADAPTER *, u8 ring);

// Bottom halves of the TX interrupts. They return true if the bottom half has to run again. Values of ring_set: 0x1 for
// ring 0, 0x2 for ring 1, 0x40 for group frames.
bool VSMPHandleTxRingDmaDoneInterrupt(VSMP_ADAPTER *, u32 ring_set);
bool VSMPHandleTxRing8DmaDoneInterrupt(VSMP_ADAPTER *); // reclaims the ring of firmware commands
bool VSMPHandleFwDwloCmdRingDmaDoneInterrupt(VSMP_ADAPTER *);
// The next two functions do nothing, because this chip has no rings for management frames and beacons.
bool VSMPHandleMgmtRingDmaDoneInterrupt(VSMP_ADAPTER *);
bool VSMPHandleBcnDmaDoneInterrupt(VSMP_ADAPTER *);
