// Sets the wireless mode of an interface, and the channel, rates, HT and VHT settings that depend on the mode.
#pragma once

#include "ql_wifi/records/adapter.h"

// Sets the mode of the interface's band, with all settings that depend on it, and another channel if necessary.
void VSMPSetPhyMode(VSMP_ADAPTER *, WDEV *, u8 phy_mode);
void SetCommonHtVht(VSMP_ADAPTER *, WDEV *); // applies the HT and VHT settings of the interface's mode
// above: 1 for a secondary channel above the primary channel, 0 for one below.
void set_extcha_for_wdev(VSMP_ADAPTER *, WDEV *, u8 above);
void VSMPUpdateRateInfo(u8 phy_mode, WDEV *); // sets the interface's rate lists and the rate of its management frames

bool VSMPCheckStrPrintAble(const char *text, u32 length); // True: the text contains only printable ASCII characters
