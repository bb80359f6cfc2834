// The timers of protected setup, each with the flag that says whether it runs, and the times that several files use.
#pragma once

#include "ql_wifi/os/linux/timer.h"

constexpr u32 WPS_WINDOW_MS = 120'000;        // ms: a run ends after it
constexpr u32 WPS_RESPONSE_TIMEOUT_MS = 5000; // ms: how long each side of an exchange waits for the next message
constexpr u32 WPS_DAEMON_TIMEOUT_MS = 15000;  // ms: the same for the daemon's registrar
constexpr u32 WPS_FINAL_TIMEOUT_MS = 1000;    // ms: the same for a message that only ends the exchange

inline void arm_timer(VSMP_TIMER &timer, u8 *running, u32 ms) // restarts one that runs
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
