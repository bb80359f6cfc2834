// Commands that act on stations.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;

MAC_TABLE_ENTRY *find_station(VSMP_ADAPTER *, const u8 *addr); // of a BSS; null: there is none
// Sends the station a deauthentication and deletes its entry. Nothing happens for any other peer, such as a root access
// point.
void disconnect_station(VSMP_ADAPTER *, const u8 *addr, u16 reason);
