// 20/40 MHz coexistence on 2.4 GHz: BSSs use 40 MHz only if a scan finds no other network that this would disturb.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WDEV;

// Scans for up to 3.3 s, and falls back to 20 MHz if 40 MHz would disturb other networks. May sleep.
void APOverlappingBSSScan(VSMP_ADAPTER *, WDEV *);

struct COEX_RANGE { // indexes into the channel list
    u8 control, secondary, first, last;
};
// Returns FALSE if the channel is not in the channel list.
int GetBssCoexEffectedChRange(VSMP_ADAPTER *, WDEV *, COEX_RANGE *, u8 channel);
