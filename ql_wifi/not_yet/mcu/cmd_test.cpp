#include "ql_wifi/mcu/cmd_test.h"

int QlCmdRfTestSwitchMode(VSMP_ADAPTER *, u32, u8, u16) { return STATUS_OK; }
