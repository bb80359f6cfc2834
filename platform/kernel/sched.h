// One simulated CPU: time, contexts, interrupts, locks, bottom halves, threads and waits.
//
// Exactly one thing runs: a hard interrupt over softirqs (high-priority tasklets first in, first out, then
// timers) over threads and callers. Time moves only where something waits or touches a register, and the
// same seed gives the same run.
//
// Pending interrupts and softirqs are served where a real CPU would serve them: when interrupts or bottom
// halves come back on at the outermost level, at the end of a hard interrupt, in busy delays and in sleeps.
#pragma once

#include "platform/kernel/objects.h"

namespace kern {

struct Thread; // a kernel thread, or a user's process that has called into the kernel

// --- time ---------------------------------------------------------------------------------------------
constexpr u32 HZ = 100;

u32 jiffies();                                                 // starts shortly before its wrap
u64 now_us();                                                  // since boot
constexpr u32 msecs_to_ticks(u32 ms) { return (ms + 9) / 10; } // a wait is never shorter than asked

void udelay(u32 us); // busy: the clock, the chip and whatever is enabled go on, no other thread runs
void msleep(u32 ms); // sleeping 1 ms takes 1 ms

// What one register access costs. Called by the bus before or after the card's own read or write, never from
// inside it: the events that fall due meanwhile happen here. Interrupts wait for the next place that serves
// them.
void advance_time_ns(u32 ns);

// --- events of the world outside the CPU (chip, air, tests) --------------------------------------------
// Intrusive, so that scheduling allocates nothing. They run between two steps of the CPU, never inside a
// register access and never as driver code; all they may do is change the outside world and raise lines.
struct Event {
    void (*run)(void *owner);
    void *owner;
    u64 at_us;    // the kernel's
    u64 sequence; // the kernel's
    s32 slot;     // the kernel's: place in the queue plus 1, 0 when not queued
};
void schedule_event_in(Event &, u64 us); // queued already: moved
void event_cancel(Event &);
bool event_pending(const Event &);

// --- contexts -----------------------------------------------------------------------------------------
bool in_interrupt(); // hard interrupt, softirq, or bottom halves disabled; not merely interrupts off
bool irqs_disabled();
void might_sleep(const char *what); // reports a fault where sleeping is not allowed

void local_irq_disable();
void local_irq_enable();           // unconditional
u32 local_irq_save();              // the former state
void local_irq_restore(u32 state); // nests
void local_bh_disable();
void local_bh_enable(); // nests

// --- locks --------------------------------------------------------------------------------------------
// Taking one twice, or sleeping with one held, is reported with its owner.
void spin_lock(SpinLock &);
void spin_unlock(SpinLock &);
void spin_lock_bh(SpinLock &);
void spin_unlock_bh(SpinLock &);
u32 spin_lock_irqsave(SpinLock &);
void spin_unlock_irqrestore(SpinLock &, u32 state);

// The network configuration lock: sleeps, has an owner, is not recursive.
void rtnl_lock();
void rtnl_unlock();
bool rtnl_held(); // by the caller

// --- interrupt lines ----------------------------------------------------------------------------------
using IrqHandler = int (*)(int line, void *cookie);
int request_irq(int line, IrqHandler, bool shared, const char *name, void *cookie); // 0 or -T_...
void free_irq(int line, void *cookie); // waits for running handlers; needs the cookie of the request
void synchronize_irq(int line);

// The outside of a line, for the bus. A level stays until it is lowered, and also reaches whoever requests the
// line later.
constexpr int IRQ_LINES = 64; // numbers 0 to 63
void set_irq_line(int line, bool raised);
void fire_irq(int line); // once, for "another device"; from a thread it is served at once

// --- high-priority tasklets ---------------------------------------------------------------------------
void tasklet_init(Tasklet &, void (*function)(uptr), uptr data); // again after a kill
bool tasklet_schedule(Tasklet &);                                // test-and-set: false when it was scheduled already
void tasklet_kill(Tasklet &); // until neither queued nor running; one never scheduled is fine

// --- timers -------------------------------------------------------------------------------------------
void timer_init(Timer &, void (*function)(uptr), uptr data);
bool timer_pending(const Timer &);    // false inside its own callback
void timer_add(Timer &, u32 expires); // must not be pending
bool timer_mod(Timer &, u32 expires); // arms or moves; true when it was pending
bool timer_del(Timer &);              // true when it was pending

// --- threads ------------------------------------------------------------------------------------------
// Start order is run order. A started thread always enters its body, also when it is stopped before its
// first turn. A wake-up only marks runnable: the running thread goes on until it sleeps.
Thread *thread_run(int (*body)(void *), void *argument, const char *name); // null when refused
int thread_stop(Thread *); // asks, wakes, waits for the end, gives the result; the handle is gone
bool thread_should_stop();
Thread *current();
const char *thread_name(const Thread *);
void yield(); // lets the other runnable threads have their turn; alone, it lets a microsecond pass
void thread_signal(Thread *, bool pending); // as a user's ^C; ends interruptible sleeps

// --- waits --------------------------------------------------------------------------------------------
void completion_init(Completion &); // also again
void complete(Completion &);        // a signal before the wait is not lost
void wait_for_completion(Completion &);
u32 wait_for_completion_timeout(Completion &, u32 ticks); // 0: timed out, else the ticks left, at least 1

void semaphore_init(Semaphore &, u32 count);
void down(Semaphore &);
bool down_trylock(Semaphore &);
void up(Semaphore &);

void waitqueue_init(WaitQueue &);
void wake_up(WaitQueue &); // one sleeper

// Sleeps on the queue until a wake-up, a stop request, a pending signal or the time-out (0: none). Returns
// at once when one of them came since wait_prepare, so a wake-up set before the sleep is kept.
void wait_prepare(WaitQueue &);
void wait_sleep(WaitQueue &, u32 ticks);
void wait_finish(WaitQueue &);
bool signal_pending(); // of the current thread

// Tests the condition before it sleeps. False when a signal or a stop request ended the wait.
template <class Condition>
bool wait_event_interruptible(WaitQueue &queue, Condition condition)
{
    wait_prepare(queue);
    while (!condition() && !signal_pending() && !thread_should_stop())
        wait_sleep(queue, 0);
    wait_finish(queue);
    return condition();
}

} // namespace kern
