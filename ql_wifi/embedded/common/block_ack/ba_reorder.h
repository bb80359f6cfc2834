// Received frames of an agreement, back in order.
//
// A frame that is next in line goes up at once. One behind a gap waits in a block of the pool, by its number, until
// the gap closes, the peer says that it won't, or the time is up.
#pragma once

#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/rx_blk.h"

int ba_reordering_resource_init(VSMP_ADAPTER *, u32 blocks); // TRUE or FALSE
void ba_reordering_resource_release(VSMP_ADAPTER *);         // frees what still waits

// --- what every frame asks ------------------------------------------------------------------------------------------

// The chip splits A-MSDUs: their parts come one by one, with one number. A first part may be the only one.
enum : u16 { PASSED = 0, DUPLICATE = 1, TOO_OLD = 2, HELD = 3 }; // LastCheck

constexpr u16 wrap_sequence_number(u32 n) { return n & 0xFFF; } // they have 12 bits and wrap

inline BARecEntry *find_rx_ba_session(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY &peer, u8 tid) // null: none
{
    const u16 idx = tid < std::size(peer.BARecWcidArray) ? peer.BARecWcidArray[tid] % BA_ENTRY_NUM : 0;
    return idx ? &pAd->BATable.BARecEntry[idx] : nullptr;
}

// True for most frames: a whole one, the next in line, and no other frame waits. LastIndTime then needs no update.
inline bool can_deliver_without_reordering(const BARecEntry &ba, u16 seq)
{
    return ba.REC_BA_Status == REC_BA_ACTIVE && ba.PrevAmsduState < SUBFRAME_MIDDLE && !ba.list.qlen &&
           seq == wrap_sequence_number(ba.LastIndSeq + 1u);
}
inline void record_in_order_sequence_number(BARecEntry *ba, u16 seq)
{
    ba->LastIndSeq = ba->PrevSN = seq;
    ba->PrevAmsduState = 0;
    ba->LastCheck = PASSED;
    ba->MissCheck = TRUE;
}

// --------------------------------------------------------------------------------------------------------------------

// Frames of a TID with an agreement. Each takes the block's packet.
void Indicate_AMPDU_Packet(VSMP_ADAPTER *, RX_BLK *, u8 wdev_idx);
void BAReorder(VSMP_ADAPTER *, RX_BLK *, u8 wdev_idx); // one that the chip has translated

int CntlEnqueueForRecv(VSMP_ADAPTER *, u8 wcid, u32 len, const u8 *frame); // a BlockAckReq; TRUE: it was heeded
void ba_indicate_all(VSMP_ADAPTER *, BARecEntry *);                        // all that waits goes up
void ba_flush_session(VSMP_ADAPTER *, BARecEntry *);                       // the same, before it ends or begins anew

void ba_timeout_monitor(VSMP_ADAPTER *); // every 100 ms: looks for frames that have waited too long
void ba_timeout_flush(VSMP_ADAPTER *);   // passes these up, in the receive tasklet; clears ba_flush_pending
