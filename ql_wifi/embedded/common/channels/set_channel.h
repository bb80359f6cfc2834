// An interface's band moves to another channel.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WDEV;

// At once, or as soon as its beacons have announced it. A channel that the band lacks gives way to its first one.
// FALSE: refused, and nothing has changed. Not for the management task, which stops client links.
int vsmp_set_channel(VSMP_ADAPTER *, WDEV *, u8 channel);
// The same, but queued, and for any context. Channel 0: the band starts again on the channel that it then has. Result
// 0: queued.
int queue_channel_switch(VSMP_ADAPTER *, const WDEV *, u8 channel);
int is_channel_allowed(VSMP_ADAPTER *, const WDEV *, u8 channel); // the interface's band
// Notes the channel in all interfaces of its band, closed ones too. An interface that opens moves the band to the
// channel that it has noted.
void store_band_channel(VSMP_ADAPTER *, u8 channel);
