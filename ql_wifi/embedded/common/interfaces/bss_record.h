// The BSS record that the firmware gets for each interface: type, addresses, cipher, channel, and the rates of group
// frames.
#pragma once

#include "ql_wifi/records/wdev.h"

void BssInfoArgumentLinker(VSMP_ADAPTER *, WDEV *);
u8 BssInfoArgumentUnLink(VSMP_ADAPTER *, WDEV *);
void ReleaseBssIdx(VSMP_ADAPTER *, u32 idx);
// Returns the rate that the administrator has set for group frames on the interface's band. On 5 GHz, OFDM replaces
// CCK.
TX_RATE_WORD configured_group_rate(const VSMP_ADAPTER *, const WDEV *);
// Sends the BSS record to the firmware again if group rates, channel or width have changed. Called after each new
// beacon. Does nothing before the firmware has confirmed the record. Fails if the firmware refuses the new record.
Status send_bss_record_if_changed(VSMP_ADAPTER *, WDEV *);
