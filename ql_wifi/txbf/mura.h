// How the firmware finds the rates of stations that are served at once: what a test fixes, and what it shows of itself.
#pragma once

#include "ql_wifi/records/fw_cmd.h"

void SetMuraPlatformTypeProc(VSMP_ADAPTER *); // tells the firmware what kind of board it is on

bool MuraEventDispatcher(CMD_MSG *, std::span<const u8> reply); // of each query of EXT_CMD_ID_MURA_CTRL
