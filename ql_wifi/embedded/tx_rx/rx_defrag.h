// Reassembles fragmented data frames, at most one at a time for each authorized station. Senders that are not
// authorized share the last reassembly buffer, and can't use the other buffers. Any device can send a first fragment,
// and would otherwise push out the frame of an authorized station.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct FRAG_FRAME;
struct RX_BLK;
struct VSMP_ADAPTER;

// Senders count sequence numbers separately for each TID, and once for all frames without QoS. Duplicates are therefore
// detected in one slot for each TID and one slot for all frames without QoS. duplicate_detection_slot() returns the
// frame's slot.
constexpr u32 DUPLICATE_SLOT_NO_QOS = 16;
constexpr u32 duplicate_detection_slot(u8 frame_control, u8 tid)
{
    constexpr u8 qos = 0x80;
    return frame_control & qos ? tid & 0xF : DUPLICATE_SLOT_NO_QOS;
}
u32 duplicate_detection_slot(const RX_BLK *);

// Adds a fragment to its frame, and takes over the packet in the RX_BLK. After the last fragment, the RX_BLK describes
// the whole frame. Otherwise its pRxPacket is null: fragments are still missing, or the fragment or the whole frame was
// dropped.
void VSMPDeFragmentDataFrame(VSMP_ADAPTER *, RX_BLK *);
// Returns the buffer in which the sender's fragments are collected.
FRAG_FRAME &select_fragment_buffer(VSMP_ADAPTER *, u8 wcid);
void discard_station_fragments(VSMP_ADAPTER *, u8 wcid); // call it when the station leaves or gets a new key
