// Commands to the firmware: radio and MAC.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

int QlCmdEfusBufferModeSet(VSMP_ADAPTER *);
