// The MAC's counters.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

int NICUpdateRawCounters(VSMP_ADAPTER *); // into the adapter's statistics
