// Timers of WPS. arm_timer() and stop_timer() also set the flag that tells whether the timer is running. The timeouts
// here are those that several files use.
#pragma once

#include "ql_wifi/os/linux/timer.h"

constexpr u32 WPS_WINDOW_MS = 120'000;        // ms; a WPS window closes after this time
constexpr u32 WPS_RESPONSE_TIMEOUT_MS = 5000; // ms; how long a WPS exchange waits for the next message of the peer
constexpr u32 WPS_DAEMON_TIMEOUT_MS = 15000;  // ms; how long a WPS exchange waits for the daemon's registrar
constexpr u32 WPS_FINAL_TIMEOUT_MS = 1000;    // ms; how long a WPS exchange waits for a last message, such as EAP-Fail

inline void arm_timer(VSMP_TIMER &timer, u8 *running, u32 ms) // starts or restarts the timer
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
