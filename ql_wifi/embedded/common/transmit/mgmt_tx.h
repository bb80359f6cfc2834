// Management frames on their way to the chip.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

constexpr u32 MGMT_DMA_BUFFER_SIZE = 1600;
constexpr u8 MM_QUEUE_DATA_RING = 0x80; // in order with the data of the same access category

// Sends a copy of the frame from the interface or repeater client that its Address 2 names. 0: handed on. Bits 0-5 of
// "queue" name the access category.
int MiniportMMRequest(VSMP_ADAPTER *, u8 queue, const u8 *frame, u32 length);

// The packet begins with room for the descriptor. 0: taken; 1: refused, and the caller frees it.
int MlmeHardTransmit(VSMP_ADAPTER *, u8 que_idx, NDIS_PACKET *, bool use_data_ring);
