// Packets that are held for stations which sleep.
#pragma once

#include "ql_wifi/records/lists.h"

struct VSMP_ADAPTER;

void APCleanupPsQueue(VSMP_ADAPTER *, PacketList *); // frees them
