// Scanning for other networks.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void PartialScanInit(VSMP_ADAPTER *); // one channel with each request, from the first one on
