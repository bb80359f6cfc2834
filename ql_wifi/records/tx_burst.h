// What makes the driver ask for bursts of the best-effort queue, or forbid them.
#pragma once

#include "ql_wifi/records/hdev.h"

struct WDEV;

struct BurstTuning {
    u16 InterferenceTxop[HDEV_BAND_NUM];   // filed while a band is disturbed; 0: not
    WDEV *InterferenceWdev[HDEV_BAND_NUM]; // for whom
    u16 MuMimoTxop;                        // filed while stations can share a transmission; 0: not
};
