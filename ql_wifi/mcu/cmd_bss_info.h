// What the firmware knows of BSSs and of own addresses. All wait for its answer, and none returns the firmware's own
// status: 0: answered, 1: refused or not answered, 3: no message.
#pragma once

#include "ql_wifi/records/wifisys.h"

struct VSMP_ADAPTER;

// The answer moves the record's state on: an active one is confirmed, any other is gone.
[[nodiscard]] int CmdExtBssInfoUpdate(VSMP_ADAPTER *, BSS_INFO_ARGUMENT);
[[nodiscard]] int CmdSetSyncModeByBssInfoUpdate(VSMP_ADAPTER *,
                                                BSS_INFO_ARGUMENT); // beacon times alone: on while it is active
[[nodiscard]] int CmdExtDevInfoUpdate(VSMP_ADAPTER *, u8 omac_idx, const u8 *addr, u8 band, u8 active, u32 features);
