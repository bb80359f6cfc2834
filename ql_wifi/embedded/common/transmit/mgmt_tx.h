// Sends management and control frames that the driver has built.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

constexpr u32 MGMT_DMA_BUFFER_SIZE = 1600;
// Flag in `queue`: the chip sends the frame from the queue for data frames of the same access category, not from the
// management queue.
constexpr u8 MM_QUEUE_DATA_RING = 0x80;

// Sends a copy of the frame. The frame's Address 2 determines the interface or repeater client that sends it. queue:
// the access category in bits 0 to 5, and MM_QUEUE_DATA_RING. Returns 0 if the frame was queued, or dropped because the
// fast path's queue is full. Any other value: the frame was refused.
Status MiniportMMRequest(VSMP_ADAPTER *, u8 queue, const u8 *frame, u32 length);

// Sends a packet that begins with room for the descriptor. Returns 0, or 1 if the packet was refused and the caller has
// to free it.
Status MlmeHardTransmit(VSMP_ADAPTER *, u8 que_idx, NDIS_PACKET *, bool use_data_ring);
