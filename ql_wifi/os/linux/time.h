// The kernel's clock, and ways to wait.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include "platform/kernel/sched.h"

constexpr u32 OS_HZ = 100; // ticks per second

u32 VSMP_GetCurrentSystemTime(u32 *time); // ticks; stored too unless null
u32 VSMP_GetCurrentSystemTick(u32 *now);
u32 VSMPMsecsToJiffies(u32 ms); // rounded up
void VsmpusecDelay(u32 us);     // busy
void VsmpOsMsDelay(u32 ms);     // busy
using kern::msleep;             // others run meanwhile
using kern::yield;              // for long work: lets other threads run first
inline void os_usec_delay(u32 us) { VsmpusecDelay(us); }
inline void os_msec_delay(u32 ms) { VsmpOsMsDelay(ms); }
u32 QlRandom32();
