// The VHT elements of 802.11 frames: writes our own, and reads the channel width from those of other access points.
#pragma once

#include "ql_wifi/embedded/common/frames/elements.h"
#include "ql_wifi/records/adapter.h"

// Writes the VHT elements that a frame of this FrameContext::kind contains: capabilities, operation and operating mode.
// Returns their total length, or 0 if the interface uses no VHT or "room" is too small.
u32 build_vht_ies(const FrameContext &, std::span<u8> room);

constexpr u32 VHT_TXPWR_ENVELOPE_MAX = 5;
// Writes the body of a Transmit Power Envelope element. Returns its length, or 0 if "body" is too small.
u32 build_vht_txpwr_envelope(VSMP_ADAPTER *, const WDEV *, std::span<u8> body);

// Both functions return the channel width that an access point announces.
u8 check_vht_op_bw(const VHT_OPERATION *);                               // returns VHT_BW_*
u8 announced_bw(const HT_OPERATION *, const VHT_OPERATION *vht_or_null); // returns BW_*; BW_160 also for 80+80 MHz
