#include "ql_wifi/mcu/fw_cmd.h"

int QlCmdSendMsg(VSMP_ADAPTER *, CMD_MSG *) { return 0; }
