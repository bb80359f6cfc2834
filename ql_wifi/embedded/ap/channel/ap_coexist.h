// 20/40 MHz coexistence on 2.4 GHz: a scan for other networks decides whether the BSSs may use 40 MHz, or have to fall
// back to 20 MHz.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WDEV;

// Scans for up to 3.3 s. Falls back to 20 MHz if 40 MHz would disturb other networks, and more than BssCoexApCntThr
// access points were found. Uses the result of the last scan again for 5 s. Does not scan while another BSS configured
// for 40 MHz is up on the channel of the last scan, but uses the present width of this BSS. May sleep.
void APOverlappingBSSScan(VSMP_ADAPTER *, WDEV *);

struct COEX_RANGE { // indexes into the channel list
    u8 control, secondary, first, last;
};
// Returns in COEX_RANGE which channels a BSS with 40 MHz on "channel" affects. False: the channel is not in the channel
// list.
bool GetBssCoexEffectedChRange(VSMP_ADAPTER *, WDEV *, COEX_RANGE *, u8 channel);
