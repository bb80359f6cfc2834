// Received buffers out of the RX rings: frames and the MAC's reports on ring 0, firmware events on ring 1.
#pragma once

#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/records/adapter.h"

// The next packet, which is the caller's to free, or null. The block was zeroed by the caller; it comes filled, and
// the pointer may lead to another one. What the chip reported is dealt with when the call returns: NoFrame is set.
// pRxPending is the caller's: 0 when a run starts. Null with more pending: a buffer was dropped, go on.
// bReschedule: come again even if no interrupt follows.
NDIS_PACKET *rx_ring_next_frame(VSMP_ADAPTER *, RX_BLK **pRxBlk, u8 *bReschedule, u32 *pRxPending);
NDIS_PACKET *rx_ring_next_event(VSMP_ADAPTER *, RX_BLK **pRxBlk, u8 *bReschedule, u32 *pRxPending);
inline NDIS_PACKET *GetPacketFromRxRing(VSMP_ADAPTER *pAd, RX_BLK **pRxBlk, u8 *bReschedule, u32 *pRxPending,
                                        u8 RxRingNo)
{
    if (!pRxBlk || !*pRxBlk) {
        LOG(LOG_HIF, LOG_ERROR, "%s:() Error! _pRxBlk is null", __func__);
        return nullptr;
    }
    BhOff guard;
    return RxRingNo == 0 ? rx_ring_next_frame(pAd, pRxBlk, bReschedule, pRxPending)
                         : rx_ring_next_event(pAd, pRxBlk, bReschedule, pRxPending);
}
// Takes frames from ring 0 while is_rx_fast_path_on(), if the ring has no tokens. A usual frame goes up at once, and
// lowers "left". The first frame of another kind is returned, its block filled. Null has four reasons. In the order in
// which the caller checks them:
// - "left" is 0: the run has had its share, and there may be more.
// - is_rx_fast_path_on() no longer holds: GetPacketFromRxRing() takes the others.
// - pRxPending is not 0: a buffer was dropped. Go on.
// - pRxPending is 0: the ring is empty, or lacks memory for new buffers. rx_ring_has_frames() tells which.
NDIS_PACKET *rx_ring_run_fast_path(VSMP_ADAPTER *, RX_BLK *, u32 *pRxPending, u32 *left);
void free_received_frame(VSMP_ADAPTER *, const RX_BLK *,
                         NDIS_PACKET *); // frees the packet, and its token if it has one

// After a run that returned null. True: frames are left, because there was no memory for new buffers.
inline bool rx_ring_has_frames(const VSMP_ADAPTER *pAd)
{
    return pAd->RxRing[0].RxSwReadIdx != pAd->RxRing[0].RxDmaIdx;
}

int RxRing1DoneInterruptHandle(VSMP_ADAPTER *); // TRUE: run again
void VSMPHandleRxCoherentInterrupt(VSMP_ADAPTER *);

// Empties a ring before it starts anew. Frames are dropped, but returned tokens are taken, and events handled.
void drain_rx_ring(VSMP_ADAPTER *, u8 RxRingNo);

// A longer buffer with the first part of a frame in it. The old one is gone in every case.
u8 *ExpandPacketBuffer(VSMP_ADAPTER *, u8 *buffer, u32 first_len, u32 headroom, u32 total_len);
