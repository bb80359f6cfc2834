// Selects the state machine, and its message, for a received management or EAPOL frame. "frame" begins with the 802.11
// header and has at least 24 bytes. All functions return false if no state machine handles the frame.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include <span>

struct VSMP_ADAPTER;

// Selects the state machine for frames that are addressed to a BSS. Also selects it for frames that the functions below
// refuse, such as broadcast probe requests.
bool APMsgTypeSubst(VSMP_ADAPTER *, std::span<const u8> frame, u32 *machine, u32 *msg_type);
// Selects the state machine for beacons and probe responses that are not addressed to one of our BSSs.
bool preCheckMsgTypeSubset(VSMP_ADAPTER *, std::span<const u8> frame, u32 *machine, u32 *msg_type);
// Selects the state machine for frames that are addressed to a client link, or sent by its root access point.
bool ApCliMsgTypeSubst(VSMP_ADAPTER *, std::span<const u8> frame, u32 *machine, u32 *msg_type);
