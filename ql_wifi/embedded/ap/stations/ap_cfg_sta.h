// Commands that act on stations.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;

MAC_TABLE_ENTRY *find_station(VSMP_ADAPTER *, const u8 *addr); // of a BSS; null: there is none
// Sends a deauthentication and deletes the station's entry. Does nothing for an address that is no station of a BSS,
// such as that of a root access point.
void disconnect_station(VSMP_ADAPTER *, const u8 *addr, u16 reason);

constexpr bool is_rssi_floor(s32 dbm) { return dbm >= -100 && dbm <= 0; } // a BSS's least level. 0: any
