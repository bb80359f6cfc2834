// How frames speak of VHT.
#pragma once

#include "ql_wifi/embedded/common/frames/elements.h"
#include "ql_wifi/records/adapter.h"

// ElementWriter: capabilities, operation and operating mode, as the frame wants them. 0: the interface has no VHT.
u32 build_vht_ies(const FrameContext &, std::span<u8> room);

constexpr u32 VHT_TXPWR_ENVELOPE_MAX = 5;
u32 build_vht_txpwr_envelope(VSMP_ADAPTER *, const WDEV *, std::span<u8> body); // its length; 0: no room

u8 check_vht_op_bw(const VHT_OPERATION *); // VHT_BW_* that an access point runs
