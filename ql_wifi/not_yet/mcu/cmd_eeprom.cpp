#include "ql_wifi/mcu/cmd_eeprom.h"

int QlCmdEfusBufferModeSet(VSMP_ADAPTER *) { return STATUS_OK; }
