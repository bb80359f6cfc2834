// An interface takes up a wireless mode.
#pragma once

#include "ql_wifi/records/adapter.h"

void VSMPSetPhyMode(VSMP_ADAPTER *, WDEV *, u8 phy_mode);  // its band, a channel that the band has, and its settings
void SetCommonHtVht(VSMP_ADAPTER *, WDEV *);               // HT and VHT as its mode has them
int set_extcha_for_wdev(VSMP_ADAPTER *, WDEV *, u8 above); // TRUE: the other half of its 40 MHz is on that side
void VSMPUpdateRateInfo(u8 phy_mode, WDEV *);              // its rate lists, and the rate of its management frames

int VSMPCheckStrPrintAble(const char *text, u32 length); // TRUE: nothing but visible characters and blanks
