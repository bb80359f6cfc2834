// Keys of stations that were here before.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void VSMPMaintainPMKIDCache(VSMP_ADAPTER *); // once a second: old ones go
