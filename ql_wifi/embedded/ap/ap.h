// The access point's start and stop.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void APStartUpByRf(VSMP_ADAPTER *, u8 rf); // RF_CAP_* of the bands
void APStopByRf(VSMP_ADAPTER *, u8 rf);
