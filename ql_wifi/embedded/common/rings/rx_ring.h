// Reads the RX rings. Ring 0 contains received frames and reports of the MAC, and ring 1 contains firmware events.
#pragma once

#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/records/adapter.h"

// rx_ring_next_frame(), rx_ring_next_event() and GetPacketFromRxRing() return the next packet of a ring, or null. The
// caller frees the packet.
// - *pRxBlk describes the packet. The caller lets it point to a zeroed RX_BLK. If the ring uses tokens, it points to an
//   RX_BLK in the packet's buffer afterwards. RX_BLK::DataSize is 0 if the packet contained an incomplete frame, or a
//   report of the chip, which has already been handled.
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
// Delivers frames from ring 0 by the fast path, and decrements *left for each of them. Call this function only if
// is_rx_fast_path_on() is true and the ring uses no tokens. Returns the first frame that needs the slow path, and fills
// the RX_BLK for this frame. If the function returns null, the caller checks *left first:
// - *left is 0: this run has reached its limit of frames, and the ring may contain more.
// - *pRxPending is not 0: the caller continues to read. A buffer was dropped, or the fast path was switched off.
// - *pRxPending is 0: the ring is empty, or rx_ring_has_leftover_frames() is true.
NDIS_PACKET *rx_ring_run_fast_path(VSMP_ADAPTER *, RX_BLK *, u32 *pRxPending, u32 *left);
// Frees the packet. If the ring uses tokens, also frees the token of the frame.
void free_received_frame(VSMP_ADAPTER *, const RX_BLK *, NDIS_PACKET *);

// Call this function when a read has returned null and no slots are pending. True: ring 0 still contains frames that
// could not be read yet, for example because the chip has not finished writing them.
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
