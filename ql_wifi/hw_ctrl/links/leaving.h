// Who has left a network while the chip still has frames for him. Nobody sends to him any more, and what he says is a
// stranger's; but his record and key stay in the chip until it has returned the last of these frames. Else the end of a
// download would leave in clear, and whoever sleeps never hear that he was sent away.
#pragma once

#include "ql_wifi/records/adapter.h"

// For every context. The request ends the record of a peer whose entry goes: now, or once nothing is for it any more.
void end_record_of(VSMP_ADAPTER *, const MAC_TABLE_ENTRY *, const WIFISYS_REQ &end);
void look_after_leaving(VSMP_ADAPTER *); // each tick

// Interfaces, a bit each.
constexpr u32 ALL_INTERFACES = ~0u;
inline u32 interface_bit(const WDEV *wdev) { return u32(wdev->wdev_idx) < WDEV_NUM_MAX ? 1u << wdev->wdev_idx : 0; }

// For threads: networks close, or restart. Waits until their stations have heard the farewell, and groups all that was
// for them: three seconds at most for all together, and one in which nothing leaves, since some sleep for long. Who is
// left then ends, but for those with a key who hear slowly: their records outlive the network. So they do after radar,
// when nobody waits and their frames leave on the new channel.
void see_off(VSMP_ADAPTER *, u32 interfaces);

// For threads: somebody comes back. The chip finds a record by its address, so the old one ends first. False: it still
// has frames, since he sleeps or somebody else speaks in his name. He may ask again.
bool end_last_stay(VSMP_ADAPTER *, const u8 *addr, const WDEV *, u8 cli_idx);

bool end_longest_leaving(VSMP_ADAPTER *); // for its WCID, which is free a little later. False: nobody can be hurried
