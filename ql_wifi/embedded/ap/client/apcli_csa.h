// When the root access point of a link announces a move, our band goes with it, and comes back if the access point
// isn't there. Radar may separate the two.
#pragma once

#include "ql_wifi/records/apcli.h"

// True: the access point moves within 10 beacons, or its stations may not send any more (mode 1). An earlier
// announcement can wait: each beacon repeats it, and the access point still serves its old channel.
inline bool is_csa_due_soon(u8 mode, u8 beacons) { return mode == 1 || beacons <= 10; }

void ApCliPeerCsaAction(VSMP_ADAPTER *, WDEV *, const BCN_IE_LIST *);     // a beacon announces a move
void switch_to_root_ap_channel(VSMP_ADAPTER *, const WDEV *, u8 channel); // an action frame announces one
void record_radar_channel_switch(VSMP_ADAPTER *, u8 from, u8 to); // radar moves the band; root access points may stay
void confirm_switch_if_root_ap_heard(APCLI_ENTRY &, const BCN_IE_LIST &); // each beacon
void revert_failed_channel_switch(VSMP_ADAPTER *, APCLI_ENTRY &);         // every other second
