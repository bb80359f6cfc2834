// The thread that programs the chip, one request at a time.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

int HwCtrlInit(VSMP_ADAPTER *); // 0, or 1 when its thread did not start
void HwCtrlExit(VSMP_ADAPTER *);

int HwCtrlSetFlag(VSMP_ADAPTER *, u32 flags); // HWCTRL_FLAG_*; 0, or 1 when the card is gone
