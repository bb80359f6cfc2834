// Rate adaptation, which the firmware does: what it is told of a station.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;

void RAInit(VSMP_ADAPTER *, MAC_TABLE_ENTRY *); // starts it for a station that is connected
