// Driver timers (VSMP_TIMER): kernel timers that may be periodic. The adapter has a list of its timers, through which
// the driver releases them when the card closes.
#pragma once

#include "ql_wifi/records/task.h"

void VSMP_OS_Init_Timer(VSMP_ADAPTER *, kern::Timer *, void (*callback)(uptr), uptr data);
void VSMP_OS_Add_Timer(kern::Timer *, u32 ms); // has no effect on a pending timer
void VSMP_SetPeriodicTimer(kern::Timer *, u32 ms);
void VSMP_OS_Mod_Timer(kern::Timer *, u32 ms);
void VSMP_OS_Del_Timer(kern::Timer *, u8 *cancelled);
void VSMP_OS_Release_Timer(kern::Timer *);

// Handler of a timer. Its first and third arguments are null.
using TimerHandler = void (*)(void *, void *context, void *, void *timer);

// Calls the handler of a timer. Then arms the timer again if it is periodic and was not cancelled. The callback of a
// timer is vsmp_timer_callback<MyHandler>, which calls this function.
void run_timer_handler_and_rearm(uptr timer, TimerHandler);
template <TimerHandler Handler>
void vsmp_timer_callback(uptr timer)
{
    run_timer_handler_and_rearm(timer, Handler);
}

void VSMPInitTimer(VSMP_ADAPTER *, VSMP_TIMER *, void (*trampoline)(uptr), void *cookie, u8 periodic);
void VSMPSetTimer(VSMP_TIMER *, u32 ms);
void VSMPCancelTimer(VSMP_TIMER *, u8 *cancelled); // cancelled: may be null
void VSMPModTimer(VSMP_TIMER *, u32 ms);
void VSMPReleaseTimer(VSMP_TIMER *, u8 *cancelled); // cancelled: may be null
void VSMP_AllTimerListRelease(VSMP_ADAPTER *);
void VSMPShowTimerList(VSMP_ADAPTER *);
