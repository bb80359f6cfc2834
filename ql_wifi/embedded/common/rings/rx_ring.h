// Reads the RX rings. Ring 0 contains received frames and reports of the MAC, and ring 1 contains firmware events.
#pragma once

#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/records/adapter.h"

// rx_ring_next_frame(), rx_ring_next_event() and GetPacketFromRxRing() return the next packet of a ring, or null. The
// caller frees the packet.
// - *pRxBlk is a block that the caller has zeroed. The function fills the block, or changes the pointer to another
//   block that is filled. RX_BLK::NoFrame is set if there is nothing left to process: the packet contained an
//   incomplete frame, or a report of the chip, which has already been handled.
// - *pRxPending is the number of filled slots that are still to be read. The caller sets it to 0 before the first call.
//   If the function returns null and *pRxPending is not 0, a buffer was dropped, and the caller continues.
// - *bReschedule is 1 if the ring has to be read again even without another interrupt.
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
// Reads frames from ring 0 while is_rx_fast_path_on(). The ring must not use tokens. Handles each frame that
// rx_try_fast_path() accepts, and decrements *left. Returns the first frame that rx_try_fast_path() does not accept,
// with its block filled. Null has four reasons, which the caller checks in this order:
// - *left is 0: the limit for one run is reached, and the ring may contain more frames.
// - is_rx_fast_path_on() is false: the caller reads the other frames with GetPacketFromRxRing().
// - *pRxPending is not 0: a buffer was dropped, and the caller continues.
// - *pRxPending is 0: the ring is empty, or there is no memory for new buffers. If memory is short,
//   rx_ring_has_leftover_frames() is true.
NDIS_PACKET *rx_ring_run_fast_path(VSMP_ADAPTER *, RX_BLK *, u32 *pRxPending, u32 *left);
// Frees the packet. If the ring uses tokens, also frees the token of the frame.
void free_received_frame(VSMP_ADAPTER *, const RX_BLK *, NDIS_PACKET *);

// Call this function when a read has returned null and no slots are pending. True: ring 0 still contains frames,
// because there was no memory for new buffers.
inline bool rx_ring_has_leftover_frames(const VSMP_ADAPTER *pAd)
{
    return pAd->RxRing[0].RxSwReadIdx != pAd->RxRing[0].RxDmaIdx;
}

// Handles the events in ring 1. True: the tasklet has to run again.
bool RxRing1DoneInterruptHandle(VSMP_ADAPTER *);
void VSMPHandleRxCoherentInterrupt(VSMP_ADAPTER *);

// Empties a ring before it is restarted. Drops received frames, but handles events and frees the tokens that the chip
// has returned.
void drain_rx_ring(VSMP_ADAPTER *, u8 RxRingNo);

// Copies the beginning of a frame, first_len bytes, into a longer buffer and returns this buffer. Null: no memory. The
// old buffer is freed in every case.
u8 *ExpandPacketBuffer(VSMP_ADAPTER *, u8 *buffer, u32 first_len, u32 headroom, u32 total_len);
