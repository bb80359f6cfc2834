// Stations that have left a network while the chip still has frames for them. They have no entry in the station table
// any more, but their record and key stay in the chip until it has returned the last of these frames. Else the end of a
// download would leave unencrypted, and a station that sleeps would never hear that it was sent away.
#pragma once

#include "ql_wifi/records/adapter.h"

// For every context. The request ends the record of a peer whose entry goes: now, or when the chip has no more frames
// for it.
void end_record_of(VSMP_ADAPTER *, const MAC_TABLE_ENTRY *, const WIFISYS_REQ &end);
void look_after_leaving(VSMP_ADAPTER *); // each tick

// Interfaces, a bit each.
constexpr u32 ALL_INTERFACES = ~0u;
inline u32 interface_bit(const WDEV *wdev) { return u32(wdev->wdev_idx) < WDEV_NUM_MAX ? 1u << wdev->wdev_idx : 0; }

// For threads: networks close, or restart. Waits until the chip has returned the frames for their stations, 1 s at most
// for all together, and those for their groups, 3 s at most: the groups' keys end with their networks. The records of
// stations that still have frames outlive the network. A band that radar or a survey interrupts is not waited for.
void see_off(VSMP_ADAPTER *, u32 interfaces);

// A peer comes back to its network while the chip still has frames for it: "wcid" is the one that it had, and its
// record and key stay. WCID_NONE: there is no such record. False: it has to ask again, since its network has no key any
// more, and the old one would encrypt the new frames, too.
bool resume_stay(VSMP_ADAPTER *, const u8 *addr, const WDEV *, u8 cli_idx, u8 *wcid);

// Ends the record that has waited longest, among those without a key, so that its WCID becomes free. False: there is
// none.
bool end_longest_leaving(VSMP_ADAPTER *);
