// 20/40 coexistence: BSSs that 40 MHz would disturb.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void APOverlappingBSSScan(VSMP_ADAPTER *); // leaves the radio on the last channel that it looked at
