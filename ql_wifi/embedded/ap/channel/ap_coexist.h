// On 2.4 GHz the BSSs use 40 MHz only where this disturbs no other network.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WDEV;

void APOverlappingBSSScan(VSMP_ADAPTER *, WDEV *); // listens for up to 3.3 s, then may fall back to 20 MHz; may sleep

struct COEX_RANGE { // indexes into the channel list
    u8 control, secondary, first, last;
};
int GetBssCoexEffectedChRange(VSMP_ADAPTER *, WDEV *, COEX_RANGE *, u8 channel); // FALSE: not in the list
