// The record of an interface's BSS, as the firmware gets it: type, addresses, cipher, rates of group frames, channel.
#pragma once

#include "ql_wifi/records/wdev.h"

int BssInfoArgumentLinker(VSMP_ADAPTER *, WDEV *);
u8 BssInfoArgumentUnLink(VSMP_ADAPTER *, WDEV *);
void ReleaseBssIdx(VSMP_ADAPTER *, u32 idx);
// The rate that the owner has set for group frames on the interface's band; on 5 GHz OFDM in place of CCK.
TX_RATE_WORD configured_group_rate(const VSMP_ADAPTER *, const WDEV *);
// Sends the record again if rates, channel or width have changed. Not 0: the firmware refused, and is told again with
// the next beacon.
[[nodiscard]] int send_bss_record_if_changed(VSMP_ADAPTER *, WDEV *);
