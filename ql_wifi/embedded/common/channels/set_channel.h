// An interface's band moves to another channel.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WDEV;

// At once, or as soon as its beacons have announced it. A channel that the band lacks gives way to its first one.
// FALSE: refused, and nothing has changed. Not for the management task, which stops client links.
int vsmp_set_channel(VSMP_ADAPTER *, WDEV *, u8 channel);
// The same, soon and from any context. Channel 0: where the band is by then, which starts anew. Result 0: queued.
int queue_channel(VSMP_ADAPTER *, const WDEV *, u8 channel);
int has_channel(VSMP_ADAPTER *, const WDEV *, u8 channel); // the interface's band
// By all interfaces of its band, closed ones too: whoever opens brings the band to the channel that he remembers.
void remember_channel(VSMP_ADAPTER *, u8 channel);
