// Channel switches of a link's root access point. When the access point announces a switch (CSA), our band switches,
// too. The band returns to its old channel if the link does not find the access point on the new channel. After radar
// on our band, the access point may have stayed on the old channel: the band then returns when the non-occupancy period
// of that channel ends.
#pragma once

#include "ql_wifi/records/apcli.h"

// True: the band has to follow an announced switch now, because it is at most 10 beacons away, or because stations may
// not send until then (mode 1). Earlier announcements can be ignored, since each beacon repeats them.
inline bool is_csa_due_soon(u8 mode, u8 beacons) { return mode == 1 || beacons <= 10; }

// Switches the band if the beacon announces a channel switch.
void ApCliPeerCsaAction(VSMP_ADAPTER *, WDEV *, const BCN_IE_LIST *);
void switch_to_root_ap_channel(VSMP_ADAPTER *, const WDEV *, u8 channel); // queues a channel switch of the link's band
// Stores the channel that our band has left because of radar. The band returns there if a link does not find its root
// access point on the new channel.
void store_return_channel_after_radar(VSMP_ADAPTER *, u8 old_channel);
void restore_channel_if_link_stays_down(VSMP_ADAPTER *, APCLI_ENTRY &); // called every 2 s
