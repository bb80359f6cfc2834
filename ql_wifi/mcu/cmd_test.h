// Commands to the firmware: tests.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

int QlCmdRfTestSwitchMode(VSMP_ADAPTER *, u32 mode, u8 icap_len, u16 rsp_len);
