// A timer of protected setup, with the flag that says whether it runs.
#pragma once

#include "ql_wifi/os/linux/timer.h"

inline void arm_timer(VSMP_TIMER &timer, u8 *running, u32 ms) // anew, when it runs already
{
    VSMPModTimer(&timer, ms);
    *running = 1;
}

inline void stop_timer(VSMP_TIMER &timer, u8 *running)
{
    if (*running)
        VSMPCancelTimer(&timer, nullptr);
    *running = 0;
}
