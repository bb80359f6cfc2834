// The scheduler of the hosted kernel, with one simulated CPU: time, contexts, interrupts, locks, bottom halves, threads
// and waits.
//
// Only one activity runs at any time. Hard interrupts run before softirqs, and softirqs before threads. Softirqs are
// high-priority tasklets in the order in which they were scheduled, then timers, then the work of the network stack.
// The clock advances while code waits or accesses a register, and by 1 µs between two passes of softirqs. The same seed
// gives the same run, except seed 0.
//
// Pending interrupts and softirqs run where a real CPU would run them: when the outermost section with disabled
// interrupts or bottom halves ends, at the end of a hard interrupt, in busy delays and in sleeps.
#pragma once

#include "platform/kernel/objects.h"

namespace kern {

struct Thread; // a kernel thread, or the thread of a user process that calls into the kernel

// --- time ---------------------------------------------------------------------------------------------
constexpr u32 HZ = 100;

u32 jiffies(); // ticks. The counter starts 5 s before it wraps
u64 now_us();  // microseconds since boot
// Rounds up to whole ticks. A wait of n ticks may still end up to one tick early, because it begins in the middle of a
// tick.
constexpr u32 msecs_to_ticks(u32 ms) { return (ms + 9) / 10; }

void udelay(u32 us); // busy wait: the chip, enabled interrupts and softirqs run meanwhile, but no other thread
void msleep(u32 ms); // sleeps until a tick, as Linux does, and so up to 20 ms longer than "ms"

// Advances the clock by the duration of a register access, and runs the events that are due. Their interrupts are
// served later or, with Options::shuffle, sometimes before this function returns. For each register access, pci.cpp
// calls first this function, and then Card::read() or Card::write().
void advance_time_ns(u32 ns);

// --- events outside the CPU: chip, air, tests ----------------------------------------------------------
// An event of the chip, the air or a test. It runs while driver code waits, or just before driver code reads or writes
// a register. It may only change the world outside the CPU, and raise interrupt lines. The scheduler also uses events,
// for timers and time-outs. The event stores its own position in the queue, so that event_cancel() finds it without a
// search.
struct Event {
    void (*run)(void *owner);
    void *owner;
    u64 at_us;    // set by the scheduler: the time at which the event runs
    u64 sequence; // set by the scheduler: the order of events with the same time
    s32 slot;     // set by the scheduler: index in the event queue plus 1, or 0 if the event is not queued
};
void schedule_event_in(Event &, u64 us); // an event that is already queued moves to the new time
void event_cancel(Event &);
bool event_pending(const Event &);

// --- contexts -----------------------------------------------------------------------------------------
// True: in a hard interrupt or softirq, or with bottom halves disabled. Disabled interrupts alone do not count.
bool in_interrupt();
bool irqs_disabled();
void might_sleep(const char *what); // panics if the caller may not sleep. what: the name of the calling function

void local_irq_disable();
void local_irq_enable();           // enables interrupts, also if they were disabled several times
u32 local_irq_save();              // disables interrupts, and returns the state before
void local_irq_restore(u32 state); // restores the state that local_irq_save() has returned. These pairs can be nested
void local_bh_disable();
void local_bh_enable(); // calls are counted: only the last call enables bottom halves

// --- locks --------------------------------------------------------------------------------------------
// The kernel layer panics if a lock is taken twice, or if code sleeps while it holds a lock. The report names the
// function that took the lock.
void spin_lock(SpinLock &);
void spin_unlock(SpinLock &);
void spin_lock_bh(SpinLock &);
void spin_unlock_bh(SpinLock &);
u32 spin_lock_irqsave(SpinLock &);
void spin_unlock_irqrestore(SpinLock &, u32 state);

// The network configuration lock. A thread that waits for this lock sleeps. The lock belongs to one thread, which must
// not take it twice.
void rtnl_lock();
void rtnl_unlock();
bool rtnl_held(); // true: the calling thread holds the lock

// --- interrupt lines ----------------------------------------------------------------------------------
using IrqHandler = int (*)(int line, void *cookie);
int request_irq(int line, IrqHandler, bool shared, const char *name, void *cookie); // returns 0, -T_EINVAL or -T_EBUSY
void free_irq(int line, void *cookie); // cookie: as in request_irq(). No handler of this request runs after the call
void synchronize_irq(int line);

// set_irq_line() sets the level of a line for the card that is connected to it. A raised line stays raised until it is
// lowered. A driver that requests a raised line is interrupted at once.
constexpr int IRQ_LINES = 64; // lines have the numbers 0 to 63
void set_irq_line(int line, bool raised);
// Raises an interrupt once, as another device on a shared line would. If a thread calls this with interrupts enabled,
// the handlers run before the call returns.
void fire_irq(int line);

// --- high-priority tasklets ---------------------------------------------------------------------------
// Panics if the tasklet is queued. A killed tasklet may be initialised again.
void tasklet_init(Tasklet &, void (*function)(uptr), uptr data);
bool tasklet_schedule(Tasklet &); // false: the tasklet is queued already
// Waits until the tasklet is neither queued nor running. Returns at once for a tasklet that was never scheduled.
void tasklet_kill(Tasklet &);

// --- timers -------------------------------------------------------------------------------------------
void timer_init(Timer &, void (*function)(uptr), uptr data);
bool timer_pending(const Timer &);    // false in the timer's own callback, until the callback arms the timer again
void timer_add(Timer &, u32 expires); // the timer must not be pending. expires: a value of jiffies()
bool timer_mod(Timer &, u32 expires); // arms the timer, or moves a pending timer. True: the timer was pending
bool timer_del(Timer &);              // true: the timer was pending

// --- threads ------------------------------------------------------------------------------------------
// Threads run in the order in which they were started or woken. A started thread always enters its function, even if it
// is stopped before its first turn. A wake-up only marks a thread as runnable: the running thread continues until it
// sleeps.
Thread *thread_run(int (*body)(void *), void *argument, const char *name); // null: the thread could not be created
// Requests the end of the thread, waits until the thread has ended, and returns its result. The pointer is then
// invalid.
int thread_stop(Thread *);
bool thread_should_stop();
Thread *current();
const char *thread_name(const Thread *);
void yield(); // lets the other runnable threads run. If there are none, up to a microsecond passes
// Sets or clears a signal, such as that of Ctrl-C. A signal ends interruptible sleeps.
void thread_signal(Thread *, bool pending);

// --- waits --------------------------------------------------------------------------------------------
void completion_init(Completion &); // may be called again, but not while a thread waits
void complete(Completion &);        // wakes one thread. If no thread waits, the next wait returns at once
void wait_for_completion(Completion &);
// Returns 0 after a time-out, else the number of ticks that were left, at least 1.
u32 wait_for_completion_timeout(Completion &, u32 ticks);

void semaphore_init(Semaphore &, u32 count);
void down(Semaphore &);
bool down_trylock(Semaphore &);
void up(Semaphore &);

void waitqueue_init(WaitQueue &);
void wake_up(WaitQueue &); // wakes one thread

// A thread calls wait_prepare(), tests its condition, and calls wait_sleep(). wait_sleep() sleeps until a wake-up, a
// stop request, a signal or the time-out (0: no time-out). It returns at once if a stop request or a signal is pending,
// or if a wake-up has come since wait_prepare(). So a wake-up between the test and the sleep is not lost.
void wait_prepare(WaitQueue &);
void wait_sleep(WaitQueue &, u32 ticks);
void wait_finish(WaitQueue &);
bool signal_pending(); // true: the current thread has a pending signal

// Sleeps until the condition is true, and tests it before the first sleep. False: a signal or a stop request has ended
// the wait.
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
