// Restores the order of frames that are received in a block-ack session.
//
// A frame with the next sequence number is delivered at once. A frame behind a gap is stored in a block of the pool
// until the missing frames arrive, the peer announces by a BlockAckReq that they will not arrive, or a timeout ends.
// EAPOL frames never wait, and no frame waits while the pool is empty.
#pragma once

#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/rx_blk.h"

// Allocates the blocks in which frames wait. False: no memory.
bool ba_reordering_resource_init(VSMP_ADAPTER *, u32 blocks);
void ba_reordering_resource_release(VSMP_ADAPTER *); // frees the pool and all waiting frames

// --- check of each received frame -----------------------------------------------------------------------------------

// Values of BARecEntry::LastCheck, the result for the last frame. The chip splits an A-MSDU into subframes with the
// same sequence number, which arrive one by one. The driver handles the later subframes like the first one.
enum : u16 { PASSED = 0, DUPLICATE = 1, TOO_OLD = 2, HELD = 3 };

constexpr u16 wrap_sequence_number(u32 n) { return n & 0xFFF; } // sequence numbers have 12 bits

// Returns the peer's session for received frames, or null if there is none.
inline BARecEntry *find_rx_ba_session(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY &peer, u8 tid)
{
    const u16 idx = tid < std::size(peer.BARecWcidArray) ? peer.BARecWcidArray[tid] % BA_ENTRY_NUM : 0;
    return idx ? &pAd->BATable.BARecEntry[idx] : nullptr;
}

// True for most frames: the session is active, its last A-MSDU is complete, no other frame waits, and this frame has
// the next sequence number. The caller checks that the frame is no subframe of an A-MSDU.
inline bool can_deliver_without_reordering(const BARecEntry &ba, u16 seq)
{
    return ba.REC_BA_Status == REC_BA_ACTIVE && ba.PrevAmsduState < SUBFRAME_MIDDLE && !ba.list.qlen &&
           seq == wrap_sequence_number(ba.LastIndSeq + 1u);
}
inline void record_in_order_sequence_number(BARecEntry *ba, u16 seq)
{
    ba->LastIndSeq = ba->NewestSN = seq;
    ba->PrevAmsduState = 0;
    ba->LastCheck = PASSED;
    ba->MissCheck = TRUE;
}

// --- delivery of frames ---------------------------------------------------------------------------------------------

// Both functions handle a received frame and take over the packet of its RX_BLK. They deliver the frame, store it until
// the frames before it arrive, or drop it as a duplicate or as too old. Indicate_AMPDU_Packet() also drops frames that
// are too long.
void Indicate_AMPDU_Packet(VSMP_ADAPTER *, RX_BLK *, u8 wdev_idx);
// The receive path calls BAReorder() if the chip has translated the frame to 802.3, else Indicate_AMPDU_Packet().
void BAReorder(VSMP_ADAPTER *, RX_BLK *, u8 wdev_idx);

// Handles a received BlockAckReq. False: the request was ignored.
bool CntlEnqueueForRecv(VSMP_ADAPTER *, u8 wcid, u32 len, const u8 *frame);
void ba_indicate_all(VSMP_ADAPTER *, BARecEntry *); // delivers all waiting frames
// Delivers all waiting frames. Stores the newest sequence number of an active session in cacheSn, so that later frames
// continue after this number. Called before a session starts or ends.
void ba_flush_session(VSMP_ADAPTER *, BARecEntry *);

// Schedules ba_timeout_flush() if a frame has waited too long. Called every 100 ms.
void ba_timeout_monitor(VSMP_ADAPTER *);
// Delivers frames that have waited too long, and clears ba_flush_pending. Runs in the receive tasklet.
void ba_timeout_flush(VSMP_ADAPTER *);
