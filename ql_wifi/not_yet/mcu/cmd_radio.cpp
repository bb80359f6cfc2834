#include "ql_wifi/mcu/cmd_radio.h"

int QlCmdEfusBufferModeSet(VSMP_ADAPTER *) { return STATUS_OK; }
