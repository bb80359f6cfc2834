// The state of the simulated CPU, and the functions that the sched*.cpp files call in each other. Only these files
// include this header.
#pragma once

#include "platform/kernel/internal.h"

#include <pthread.h>
#include <semaphore.h>
#include <utility>

namespace kern {

// One wait of a thread. The function that ends the wait passes the object, such as a semaphore's count, directly to
// this thread. So no other thread can take the object first.
struct Wait {
    const void *object; // null: the thread only waits for time to pass
    const char *what;   // name of the object in reports, such as "a completion"
    const void *caller;
    Thread *const *keeper; // thread that has to act before the wait can end; null: unknown
    bool idle;             // true: a kernel thread may wait for ever, because it waits for work
    bool woken;
    Thread *thread;
    u64 since_us, until_us;
};

struct Thread {
    enum State : u8 { Running, Ready, Asleep, Ended };

    std::string name;
    int (*body)(void *); // null: the thread of a user process
    void *argument;
    const void *caller; // function that started the thread
    State state;
    bool stop, signal;
    int result;

    pthread_t os;
    sem_t turn_semaphore; // posted when the thread may run

    Event alarm;
    Wait *wait; // the wait in which the thread sleeps now, or null
    Wait queue; // the thread's entry in a wait queue, from wait_prepare() to wait_finish()
};

namespace detail {

constexpr u64 NEVER = ~u64(0);
constexpr u64 TICK_US = 1'000'000 / HZ;
constexpr u32 PASS_NS = 1000; // ns that pass between two passes of softirqs, so that the chip can work
constexpr u32 HARD = 0x10000;
constexpr u32 MAX_HELD = 16;

// The handler that runs on top of a thread: an interrupt handler, a softirq or an event.
struct Activity {
    const char *kind; // null: no handler, the thread itself runs
    const void *function;
};

struct Held {
    const SpinLock *lock;
    const void *caller;
    const Thread *thread;
    Activity activity;
};

struct Cpu {
    u64 now_ns;
    u64 next_event_ns = NEVER;

    // Above 0: no softirq may start, and no thread may sleep. Contains 1 for each section with disabled bottom halves
    // and for the running softirqs, and HARD for each running hard interrupt.
    u32 busy;
    bool irq_off;
    bool in_event;
    bool shuffle;
    Activity activity;

    u32 tasklets;     // number of queued tasklets
    bool timers_due;  // true: the time of the next timer has come
    u64 lines_raised; // raised interrupt lines, one bit for each line. The three fields below have the same format
    u64 lines_fired;
    u64 lines_taken; // lines that have a handler
    u64 lines_running;

    u32 held_count;
    Held held[MAX_HELD];

    Thread *current;
};
extern Cpu cpu;

inline u64 ticks_now() { return now_us() / TICK_US; }

inline u64 pending_interrupts() { return (cpu.lines_raised | cpu.lines_fired) & cpu.lines_taken & ~cpu.lines_running; }
inline bool softirqs_due() { return cpu.tasklets > 0 || cpu.timers_due || netdev_softirq_pending(); }

// Runs the pending interrupts and softirqs, as far as the current context allows them.
void serve_irqs_and_softirqs();
inline void serve_irqs_and_softirqs_if_due()
{
    if (!cpu.irq_off && (pending_interrupts() || (cpu.busy == 0 && softirqs_due())))
        serve_irqs_and_softirqs();
}
void serve_interrupts();
void serve_softirqs();

// allow_random_interrupt() marks a place where a real CPU could be interrupted. With Options::shuffle, pending
// interrupts and softirqs sometimes run there.
void serve_interrupts_at_random();
inline void allow_random_interrupt()
{
    if (cpu.shuffle) [[unlikely]]
        serve_interrupts_at_random();
}
u32 random_below(u32 below); // returns a random number from 0 to below - 1; the seed is Options::seed

// advance_to_next_event() advances the clock to the next event, or only by PASS_NS if pending softirqs may run now. It
// stops at "until_ns" at the latest. Then it serves interrupts and softirqs. advance_clock_and_run_events() advances
// the clock to "until_ns" and runs all events up to then, but serves no interrupts.
void advance_to_next_event(u64 until_ns);
void advance_clock_and_run_events(u64 until_ns);
void schedule_event_at(Event &, u64 at_us);

// run_handler() runs a handler on top of the current code. Afterwards, check_locks_and_irqs_restored() panics if locks,
// interrupts or bottom halves are in another state than before.
void check_locks_and_irqs_restored(u32 busy, u32 held, bool irq_off);
template <class Handler>
void run_handler(Activity activity, Handler handler)
{
    const Activity below = std::exchange(cpu.activity, activity);
    const u32 busy = cpu.busy, held = cpu.held_count;
    const bool irq_off = cpu.irq_off;
    handler();
    if (cpu.busy != busy || cpu.held_count != held || cpu.irq_off != irq_off) [[unlikely]]
        check_locks_and_irqs_restored(busy, held, irq_off);
    cpu.activity = below;
}

// Puts the current thread to sleep. True: another thread or a handler has ended the wait. False: the time "until_us"
// has come first.
bool sleep_until_woken_or_timeout(Wait &, u64 until_us);
// Wakes the thread that was first to wait for the object. Null: no thread waits.
Thread *wake_first_waiter(const void *object);
void wake_thread(Thread &); // marks the thread as runnable; the thread then tests its condition again
void schedule();            // runs the next runnable thread, which may be the same thread again

std::string describe_wait(const Wait &);
std::string describe_caller(const void *caller); // returns "in function+0x12"
void check_for_deadlock(const Thread &); // panics if the thread waits for itself, directly or through other threads
[[noreturn]] void report_endless_wait();
const std::vector<Thread *> &all_threads();

void clear_events();
void clear_irq_handlers();
void clear_softirqs();
void clear_waits();
void create_main_thread();
void delete_or_abandon_threads();

void count_irq_handlers(Ledger &);
void count_tasklets_and_timers(Ledger &);
void count_threads(Ledger &);
void describe_irq_handlers(std::string &);
void describe_tasklets_and_timers(std::string &);
void describe_threads(std::string &);
void check_softirqs_in_freed_memory(uptr start, uptr end);
void check_waits_in_freed_memory(uptr start, uptr end);
void check_locks_in_freed_memory(uptr start, uptr end);

} // namespace detail
} // namespace kern
