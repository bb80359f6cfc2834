// Upkeep of the stations.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void MacTableMaintenance(VSMP_ADAPTER *); // once a second
