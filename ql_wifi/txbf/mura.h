// Private commands for the firmware's rate adaptation in MU-MIMO transmission: they fix its values for a test, and
// print its state.
#pragma once

#include "ql_wifi/records/fw_cmd.h"

void SetMuraPlatformTypeProc(VSMP_ADAPTER *); // informs the firmware that it runs in an access point

// Handles the reply to each query of EXT_CMD_ID_MURA_CTRL.
bool MuraEventDispatcher(CMD_MSG *, std::span<const u8> reply);
