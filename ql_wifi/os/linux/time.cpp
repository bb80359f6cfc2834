#include "ql_wifi/os/linux/time.h"

#include "platform/kernel/log.h"
#include "platform/kernel/sched.h"

u32 VSMP_GetCurrentSystemTime(u32 *time)
{
    const u32 now = kern::jiffies();
    if (time)
        *time = now;
    return now;
}

u32 VSMP_GetCurrentSystemTick(u32 *now) { return VSMP_GetCurrentSystemTime(now); }

u32 VSMPMsecsToJiffies(u32 ms) { return kern::msecs_to_ticks(ms); }

void VsmpusecDelay(u32 us)
{
    constexpr u32 step = 50;
    for (; us > step; us -= step)
        kern::udelay(step);
    if (us)
        kern::udelay(us);
}

void VsmpOsMsDelay(u32 ms)
{
    for (; ms; ms--)
        VsmpusecDelay(1000);
}

u32 QlRandom32() { return kern::prandom_u32(); }
