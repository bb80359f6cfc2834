// 20/40 MHz coexistence on 2.4 GHz: a scan for other networks decides whether the BSSs may use 40 MHz, or have to fall
// back to 20 MHz.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WDEV;

// Falls back to 20 MHz if 40 MHz would disturb other networks, and more than BssCoexApCntThr access points were found.
// Scans for up to 3.3 s, unless the last scan is less than 5 s old. If another BSS configured for 40 MHz is already up
// on the scanned channel, takes the present width of that BSS, and does not scan. May sleep.
void APOverlappingBSSScan(VSMP_ADAPTER *, WDEV *);

struct COEX_RANGE { // indexes into the channel list
    u8 control, secondary, first, last;
};
// Returns in COEX_RANGE which channels a BSS with 40 MHz on "channel" affects. False: the channel is not in the channel
// list.
bool GetBssCoexEffectedChRange(VSMP_ADAPTER *, WDEV *, COEX_RANGE *, u8 channel);
