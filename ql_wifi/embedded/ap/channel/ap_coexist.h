// 20/40 coexistence: BSSs that 40 MHz would disturb.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WDEV;

void APOverlappingBSSScan(VSMP_ADAPTER *); // leaves the radio on the last channel that it looked at

struct COEX_RANGE { // indexes into the channel list
    u8 control, secondary, first, last;
};
int GetBssCoexEffectedChRange(VSMP_ADAPTER *, WDEV *, COEX_RANGE *, u8 channel); // FALSE: not in the list
