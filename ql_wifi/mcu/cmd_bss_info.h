// Commands to the firmware: the records of BSSs and client links, and the chip's own MAC addresses. All commands wait
// for the answer, and return the result of send_cmd().
#pragma once

#include "ql_wifi/records/wifisys.h"

struct VSMP_ADAPTER;

// Sends the record of a BSS or client link. If the N9 accepts it, the driver's state of the BSS or link becomes
// BSS_INFO_STATE_ACTIVE_ACKED, or BSS_INFO_STATE_NONE if it is not active. A record for the CR4 (BssInfoDest 2 or 3)
// changes no state.
Status CmdExtBssInfoUpdate(VSMP_ADAPTER *, BSS_INFO_ARGUMENT);
// Sends only the beacon interval and the DTIM period of a BSS. For a BSS that is not active, sends zeros, which disable
// the BSS's beacon timing.
Status CmdSetSyncModeByBssInfoUpdate(VSMP_ADAPTER *, BSS_INFO_ARGUMENT);
Status CmdExtDevInfoUpdate(VSMP_ADAPTER *, u8 omac_idx, const u8 *addr, u8 band, u8 active, u32 features);
