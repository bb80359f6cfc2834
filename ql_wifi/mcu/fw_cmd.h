// Messages to the firmware and their answers.
#pragma once

#include "ql_wifi/records/fw_cmd.h"

int QlCmdSendMsg(VSMP_ADAPTER *, CMD_MSG *); // takes the message
