// Whether a channel needs a look for radar before a BSS uses it.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WDEV;

int RadarChannelCheck(VSMP_ADAPTER *, u8 channel);  // TRUE: it does
void RadarStateCheck(VSMP_ADAPTER *, const WDEV *); // a BSS starts: in silence, or at once
