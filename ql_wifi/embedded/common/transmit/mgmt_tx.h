// Sends management and control frames that the driver has built.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

constexpr u32 MGMT_DMA_BUFFER_SIZE = 1600;
// Flag in `queue`: the chip sends the frame from the queue for data frames of the same access category, not from the
// management queue.
constexpr u8 MM_QUEUE_DATA_RING = 0x80;

// Queues a copy of the frame for the chip. The frame's Address 2 determines the interface or repeater client that sends
// it. queue: the access category in bits 0 to 5, and MM_QUEUE_DATA_RING. Returns STATUS_OK if the frame was queued, or
// dropped because the fast path's queue is full. Any other status: the frame was refused, for example because the radio
// is off or the band must be silent.
Status queue_mgmt_frame(VSMP_ADAPTER *, u8 queue, const void *frame, u32 length);
// Calls queue_mgmt_frame() for callers that need no result, because they treat a refused frame like a frame that is
// lost on the air.
void MiniportMMRequest(VSMP_ADAPTER *, u8 queue, const void *frame, u32 length);

// Sends a packet that begins with room for the descriptor. If the packet is refused, the caller has to free it.
Status MlmeHardTransmit(VSMP_ADAPTER *, u8 que_idx, NDIS_PACKET *, bool use_data_ring);
