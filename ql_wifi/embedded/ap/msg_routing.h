// Which state machine takes a received management or EAPOL frame. The frame counts from its 802.11 header on and is at
// least 24 bytes long. FALSE: none does.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include <span>

struct VSMP_ADAPTER;

int APMsgTypeSubst(VSMP_ADAPTER *, std::span<const u8> frame, u32 *machine, u32 *msg_type); // for a BSS
// Before the interface is known.
int preCheckMsgTypeSubset(VSMP_ADAPTER *, std::span<const u8> frame, u32 *machine, u32 *msg_type);
int ApCliMsgTypeSubst(VSMP_ADAPTER *, std::span<const u8> frame, u32 *machine, u32 *msg_type); // for a client link
