// The management core: its periodic work.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct MLME_STRUCT {
    u32 PeriodicRound;       // ticks of 100 ms that ran
    u32 OneSecPeriodicRound; // and seconds
    u32 Now32;
    u8 RxAntEvalEnable;
};

struct ManagementCore {
    MLME_STRUCT Mlme;
};
