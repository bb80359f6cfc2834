// Stations that have left a network while the chip still has frames for them. They have no entry in the station table
// any more, but their record and key stay in the chip until it has returned the last of these frames. Else the end of a
// download would leave unencrypted, and a station that sleeps would never hear that it was sent away.
#pragma once

#include "ql_wifi/records/adapter.h"

// Ends the record of a peer whose station entry is deleted, by sending `end`: at once, or when the chip has no more
// frames for the peer. Doesn't sleep.
void end_or_delay_station_record(VSMP_ADAPTER *, const MAC_TABLE_ENTRY *, const WIFISYS_REQ &end);
void finish_due_peer_removals(VSMP_ADAPTER *); // once a tick: ends the records that have waited long enough

// A set of interfaces: a bit for each.
constexpr u32 ALL_INTERFACES = ~0u;
inline u32 interface_bit(const WDEV *wdev) { return u32(wdev->wdev_idx) < WDEV_NUM_MAX ? 1u << wdev->wdev_idx : 0; }

// Called before networks close or restart; sleeps. Waits until the chip has returned the frames for their stations, for
// 1 s at most. Also waits until it has returned their group frames, unless none leaves for 3 s: the group key ends with
// the network. The record of a station that still has frames outlives the network. Doesn't wait for a band that radar
// or a scan interrupts.
void wait_for_tx_of_closing_wdevs(VSMP_ADAPTER *, u32 interfaces);

// For a peer that joins its network again. If the chip still has frames for it, it keeps its record and key, and "wcid"
// is the one that it had. WCID_NONE: it has no such record. False: the peer has to ask again. Its network has no key
// any more, and the old one would encrypt the new frames, too.
bool cancel_peer_removal(VSMP_ADAPTER *, const u8 *addr, const WDEV *, u8 cli_idx, u8 *wcid);

// Ends the record that has waited longest, among those without a key, so that its WCID becomes free. False: there is
// none.
bool finish_oldest_keyless_removal(VSMP_ADAPTER *);
