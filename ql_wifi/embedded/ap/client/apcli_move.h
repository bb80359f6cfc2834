// The root access point of a link announces that it moves: our band goes with it, and comes back if it was not there.
// Radar may part the two.
#pragma once

#include "ql_wifi/records/apcli.h"

// It serves where it is until then, and each of its beacons says so again. With a mode of 1 nobody may send any more.
inline bool moves_soon(u8 mode, u8 beacons) { return mode == 1 || beacons <= 10; }

void ApCliPeerCsaAction(VSMP_ADAPTER *, WDEV *, const BCN_IE_LIST *); // by a beacon
void follow_root(VSMP_ADAPTER *, const WDEV *, u8 channel);           // by an action frame
void part_for_radar(VSMP_ADAPTER *, u8 from, u8 to);                  // root access points may stay
void hear_after_move(APCLI_ENTRY &, const BCN_IE_LIST &);             // each beacon
void watch_move_of(VSMP_ADAPTER *, APCLI_ENTRY &);                    // every other second
