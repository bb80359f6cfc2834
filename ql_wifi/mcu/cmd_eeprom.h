// Commands to the firmware: the EEPROM image.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

int QlCmdEfusBufferModeSet(VSMP_ADAPTER *);
