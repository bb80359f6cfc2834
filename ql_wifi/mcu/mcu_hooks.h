// The firmware channel's place in the chip's operations.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void ChipOpsMCUHook(VSMP_ADAPTER *, u32 mcu_kind);
int MCUSysExit(VSMP_ADAPTER *);
