// Driver timers: a kernel timer with validity, cancel and repeat of its own, on the adapter's list.
#pragma once

#include "ql_wifi/records/task.h"

void VSMP_OS_Init_Timer(VSMP_ADAPTER *, kern::Timer *, void (*callback)(uptr), uptr data);
void VSMP_OS_Add_Timer(kern::Timer *, u32 ms); // a pending one keeps its expiry
void VSMP_SetPeriodicTimer(kern::Timer *, u32 ms);
void VSMP_OS_Mod_Timer(kern::Timer *, u32 ms);
void VSMP_OS_Del_Timer(kern::Timer *, u8 *cancelled);
void VSMP_OS_Release_Timer(kern::Timer *);

// A handler gets two arguments that are null, its context and the timer.
using TimerHandler = void (*)(void *, void *context, void *, void *timer);

// Calls the handler and re-arms a periodic timer. Each handler has its own: vsmp_timer_callback<MyHandler>.
void run_timer_handler_and_rearm(uptr timer, TimerHandler);
template <TimerHandler Handler>
void vsmp_timer_callback(uptr timer)
{
    run_timer_handler_and_rearm(timer, Handler);
}

void VSMPInitTimer(VSMP_ADAPTER *, VSMP_TIMER *, void (*trampoline)(uptr), void *cookie, u8 periodic);
void VSMPSetTimer(VSMP_TIMER *, u32 ms);
void VSMPCancelTimer(VSMP_TIMER *, u8 *cancelled); // may be null
void VSMPModTimer(VSMP_TIMER *, u32 ms);
void VSMPReleaseTimer(VSMP_TIMER *, u8 *cancelled); // may be null
void VSMP_AllTimerListRelease(VSMP_ADAPTER *);
void VSMPShowTimerList(VSMP_ADAPTER *);
