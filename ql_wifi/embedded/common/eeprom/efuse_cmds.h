// Private commands for the chip's one-time memory.
#pragma once

#include "ql_wifi/embedded/common/commands/priv_cmd.h"

extern const PRIV_CMD_ENTRY efuse_set_cmds[], efuse_show_cmds[];
