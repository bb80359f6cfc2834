// Puts fragments together again. A station that has logged in has one frame at a time. All others share one place,
// since any device can begin a frame, and would push out that of a station.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct FRAG_FRAME;
struct RX_BLK;
struct VSMP_ADAPTER;

// Frames have one sequence of numbers for each TID, and one for all frames without a TID. This is the frame's sequence.
constexpr u32 DUPLICATE_SLOT_NO_QOS = 16;
constexpr u32 duplicate_detection_slot(u8 frame_control, u8 tid)
{
    constexpr u8 qos = 0x80;
    return frame_control & qos ? tid & 0xF : DUPLICATE_SLOT_NO_QOS;
}
u32 duplicate_detection_slot(const RX_BLK *);

// Takes the block's packet. Afterwards the block describes the whole frame, or has no packet: there is more to come, or
// the fragment fitted nowhere.
void VSMPDeFragmentDataFrame(VSMP_ADAPTER *, RX_BLK *);
FRAG_FRAME &select_fragment_buffer(VSMP_ADAPTER *, u8 wcid); // the place where its frames are put together
void discard_station_fragments(VSMP_ADAPTER *, u8 wcid);     // of a station that goes, or gets a new key
