// How frames speak of VHT.
#pragma once

#include "ql_wifi/embedded/common/frames/elements.h"
#include "ql_wifi/records/adapter.h"

// ElementWriter: capabilities, operation and operating mode, as the frame wants them. 0: the interface has no VHT.
u32 build_vht_ies(const FrameContext &, std::span<u8> room);

constexpr u32 VHT_TXPWR_ENVELOPE_MAX = 5;
u32 build_vht_txpwr_envelope(VSMP_ADAPTER *, const WDEV *, std::span<u8> body); // its length; 0: no room

// What an access point runs, as it announces it.
u8 check_vht_op_bw(const VHT_OPERATION *);                               // VHT_BW_*
u8 announced_bw(const HT_OPERATION *, const VHT_OPERATION *vht_or_null); // BW_*, 160 for two halves of 80 as well
