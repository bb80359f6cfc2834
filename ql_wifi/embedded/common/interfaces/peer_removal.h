// Delayed removal of stations from the chip. When a station leaves a network, its entry in the driver's station table
// is deleted at once. If the chip still has frames for the station, the chip keeps the station's record and key until
// it has returned the last of these frames, or has returned none for 5 s. Otherwise these frames would be sent
// unencrypted, and a sleeping station would never receive its deauthentication.
#pragma once

#include "ql_wifi/records/adapter.h"

// Sends the request `end`, which deletes the chip's record of a peer. Called when the peer's station entry is deleted.
// If the chip has no frames for the peer, the request is sent at once. Otherwise it is sent when the chip has returned
// all these frames, or has returned none for 5 s. Doesn't sleep.
void delete_station_record_after_tx(VSMP_ADAPTER *, const MAC_TABLE_ENTRY *, const WIFISYS_REQ &end);
// Deletes the chip's records of peers that have left, if the chip has returned their last frame, or has returned none
// for 5 s. Called every 100 ms, and before BSSs end.
void finish_due_peer_removals(VSMP_ADAPTER *);

// A set of interfaces has one bit for each interface, by its index in wdev_list.
constexpr u32 ALL_INTERFACES = ~0u;
inline u32 interface_bit(const WDEV *wdev) { return u32(wdev->wdev_idx) < WDEV_NUM_MAX ? 1u << wdev->wdev_idx : 0; }

// Called before interfaces close or restart. Sleeps until the chip has returned these frames:
// - frames for peers that have left the interfaces. After 1 s, gives up: the peers' records then outlive the interface.
// - group frames, whose key is deleted with the BSS. Gives up if none was returned for 3 s.
// Doesn't wait while a channel switch or a scan interrupts the band. Finally calls finish_due_peer_removals(), because
// the records of peers must be deleted before the record of their BSS.
void wait_for_tx_and_finish_removals(VSMP_ADAPTER *, u32 interfaces);

// Called when a peer joins its network again. If the chip still has frames for the peer, the peer keeps its key and its
// old WCID, which "wcid" returns. Otherwise "wcid" returns WCID_NONE. False: the old record still exists, but can't be
// used again, and the peer has to repeat its request later. For example, the network no longer uses encryption, and the
// old key would encrypt the new frames.
bool cancel_peer_removal(VSMP_ADAPTER *, const u8 *addr, const WDEV *, u8 cli_idx, u8 *wcid);

// Deletes the chip's record of a peer that has left, so that its WCID becomes free. Among the peers without a key,
// chooses the one for which the chip has returned no frame for the longest time. False: there is no such peer.
bool finish_oldest_keyless_removal(VSMP_ADAPTER *);
