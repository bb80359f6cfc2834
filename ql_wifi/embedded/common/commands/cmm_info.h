// Commands for whoever looks after the driver: its log, and the firmware's own checks.
#pragma once

#include "ql_wifi/embedded/common/commands/priv_cmd.h"

extern const PRIV_CMD_ENTRY cmm_info_set_cmds[];
extern const PRIV_CMD_ENTRY cmm_info_show_cmds[];
