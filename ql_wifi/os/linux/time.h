// Reads the kernel's clock, and delays or suspends the caller.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include "platform/kernel/sched.h"

constexpr u32 OS_HZ = 100; // ticks per second

u32 VSMP_GetCurrentSystemTime(u32 *time); // returns the time in ticks, and stores it in *time unless time is null
u32 VSMP_GetCurrentSystemTick(u32 *now);
u32 VSMPMsecsToJiffies(u32 ms); // rounds up to whole ticks
void VsmpusecDelay(u32 us);     // busy wait: no other thread runs
void VsmpOsMsDelay(u32 ms);     // busy wait: no other thread runs
using kern::msleep;             // sleeps: other threads run meanwhile. Ends at a tick, up to 20 ms later than requested
using kern::yield;              // lets other threads run, in the middle of long work
inline void os_usec_delay(u32 us) { VsmpusecDelay(us); }
inline void os_msec_delay(u32 ms) { VsmpOsMsDelay(ms); }
u32 QlRandom32();

// Sleeps until is_done() returns true, but for at most longest_ms. Returns the last result of is_done(), which is
// called about every 20 ms. Reads the clock, because a sleep may take up to 20 times longer than requested.
template <class IsDone>
bool poll_until(u32 longest_ms, IsDone is_done)
{
    const u32 begin = VSMP_GetCurrentSystemTick(nullptr), longest = VSMPMsecsToJiffies(longest_ms);
    while (!is_done()) {
        if (VSMP_GetCurrentSystemTick(nullptr) - begin >= longest)
            return false;
        msleep(1);
    }
    return true;
}
