// Commands to the firmware: the records of BSSs and client links, and the chip's own MAC addresses. All commands wait
// for the answer, and return the result of send_cmd().
#pragma once

#include "ql_wifi/records/wifisys.h"

struct VSMP_ADAPTER;

// Sends the record of a BSS or client link. If the N9 accepts the record, the driver updates the state that it keeps
// for this BSS or link: BSS_INFO_STATE_ACTIVE_ACKED if the BSS or link is active, else BSS_INFO_STATE_NONE. If the
// record is sent to the CR4 (BssInfoDest 2 or 3), the state does not change.
Status CmdExtBssInfoUpdate(VSMP_ADAPTER *, BSS_INFO_ARGUMENT);
// Sends only the beacon interval and the DTIM period of a BSS. For a BSS that is not active, sends zeros, which disable
// the BSS's beacon timing.
Status CmdSetSyncModeByBssInfoUpdate(VSMP_ADAPTER *, BSS_INFO_ARGUMENT);
Status CmdExtDevInfoUpdate(VSMP_ADAPTER *, u8 omac_idx, const u8 *addr, u8 band, u8 active, u32 features);
