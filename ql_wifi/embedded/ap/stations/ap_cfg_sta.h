// Private commands that disconnect stations, or decide when a station is disconnected.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;

MAC_TABLE_ENTRY *find_station(VSMP_ADAPTER *, const u8 *addr); // null: no station of a BSS has this address
// Sends a deauthentication and deletes the station's entry. Does nothing for an address that is no station of a BSS,
// such as that of a root access point.
void disconnect_station(VSMP_ADAPTER *, const u8 *addr, u16 reason);

// True: valid as the minimum RSSI of a BSS; 0 means no minimum
constexpr bool is_rssi_floor(s32 dbm) { return dbm >= -100 && dbm <= 0; }
