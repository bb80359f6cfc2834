// Commands that act on stations.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;

MAC_TABLE_ENTRY *find_station(VSMP_ADAPTER *, const u8 *addr); // of a BSS; null: there is none
// Tells the station and forgets it. Who is none of the BSSs' stations, a root access point too, stays.
void disconnect_station(VSMP_ADAPTER *, const u8 *addr, u16 reason);
