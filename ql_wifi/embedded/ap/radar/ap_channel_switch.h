// Channel availability checks (CAC) and channel switches of the 5 GHz band: which channels need a CAC before a BSS may
// send, and what happens at the end of a channel switch that beacons have announced (CSA).
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WDEV;

bool RadarChannelCheck(VSMP_ADAPTER *, u8 channel); // True: the channel needs a CAC before a BSS may send on it
// Sets RDMode when an interface starts. RD_SILENCE_MODE: the band begins with a CAC. RD_NORMAL_MODE: the band may send
// at once. RDMode keeps its value during an announced channel switch, and if a 2.4 GHz interface starts while the 5 GHz
// band is running.
void RadarStateCheck(VSMP_ADAPTER *, const WDEV *);
// Returns a 5 GHz channel, or 0 if the channel list has none. Mode 1: the channel with the shortest remaining
// non-occupancy period, which is 0 for a channel that may be used. Any other mode: the first 5 GHz channel of the list.
u8 get_channel_by_reference(const VSMP_ADAPTER *, u8 mode);

// True: beacons announce a channel switch, and the band is still on its old channel.
bool is_channel_switch_announced(const VSMP_ADAPTER *);
// True: the interface's band announces a channel switch. The end of the switch starts the interface on the new channel.
bool is_about_to_switch_channel(const VSMP_ADAPTER *, const WDEV *);
void remove_channel_switch_announcement(VSMP_ADAPTER *); // removes the announcement from the 5 GHz BSSs' beacons
