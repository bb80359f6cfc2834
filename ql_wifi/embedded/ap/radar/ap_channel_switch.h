// Whether a channel needs a look for radar before a BSS uses it, and the end of a move that beacons announced.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WDEV;

int RadarChannelCheck(VSMP_ADAPTER *, u8 channel);  // TRUE: it does
void RadarStateCheck(VSMP_ADAPTER *, const WDEV *); // a BSS starts: in silence, or at once
// Of the 5 GHz band. Mode 1: the channel that radar closes for the shortest time; else the first one. 0: none.
u8 get_channel_by_reference(const VSMP_ADAPTER *, u8 mode);

bool is_announcing(const VSMP_ADAPTER *); // a move, whose end has not come yet
void take_back_move(VSMP_ADAPTER *);      // beacons of the 5 GHz BSSs announce nothing any more
