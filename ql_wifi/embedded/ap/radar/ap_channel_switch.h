// Whether a channel needs a look for radar before a BSS uses it, and the end of a move that beacons announced.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WDEV;

int RadarChannelCheck(VSMP_ADAPTER *, u8 channel);  // TRUE: it does
void RadarStateCheck(VSMP_ADAPTER *, const WDEV *); // decides whether a BSS starts with a radar check, or sends at once
// Of the 5 GHz band. Mode 1: the channel that radar closes for the shortest time; else the first one. 0: none.
u8 get_channel_by_reference(const VSMP_ADAPTER *, u8 mode);

bool is_channel_switch_announced(
    const VSMP_ADAPTER *); // true: beacons announce a move, and the band is still on its old channel
// True: the interface's band announces a channel switch. The end of the switch starts the interface on the new channel.
bool is_about_to_switch_channel(const VSMP_ADAPTER *, const WDEV *);
void remove_channel_switch_announcement(VSMP_ADAPTER *); // removes the announcement from the 5 GHz BSSs' beacons
