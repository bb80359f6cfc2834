// The simulated CPU, between the sched files. Nobody else includes it.
#pragma once

#include "platform/kernel/internal.h"

#include <pthread.h>
#include <semaphore.h>
#include <utility>

namespace kern {

// What a thread sleeps for. Whoever ends the wait hands over what it was for, so nobody else can snatch it.
struct Wait {
    const void *object; // null: only time
    const char *what;   // "a completion"
    const void *caller;
    Thread *const *keeper; // who has to act for the wait to end, where that is known
    bool idle;             // may last for ever: a thread that waits for work
    bool woken;
    Thread *thread;
    u64 since_us, until_us;
};

struct Thread {
    enum State : u8 { Running, Ready, Asleep, Ended };

    std::string name;
    int (*body)(void *); // null: a user's process
    void *argument;
    const void *caller; // who started it
    State state;
    bool stop, signal;
    int result;

    pthread_t os;
    sem_t turn_semaphore; // given to the thread that runs next

    Event alarm;
    Wait *wait; // what it sleeps for now
    Wait queue; // its place on a wait queue, from wait_prepare to wait_finish
};

namespace detail {

constexpr u64 NEVER = ~u64(0);
constexpr u64 TICK_US = 1'000'000 / HZ;
constexpr u32 PASS_NS = 1000; // the chip's time between two passes of softirqs
constexpr u32 HARD = 0x10000;
constexpr u32 MAX_HELD = 16;

// What runs on top of the thread.
struct Activity {
    const char *kind; // null: the thread itself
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

    u32 busy; // disabled bottom halves and running softirqs; hard interrupts count HARD
    bool irq_off;
    bool in_event;
    bool shuffle;
    Activity activity;

    u32 tasklets;     // queued
    bool timers_due;  // the clock says so
    u64 lines_raised; // a bit for each interrupt line
    u64 lines_fired;
    u64 lines_taken; // somebody requested it
    u64 lines_running;

    u32 held_count;
    Held held[MAX_HELD];

    Thread *current;
};
extern Cpu cpu;

inline u64 ticks_now() { return now_us() / TICK_US; }

inline u64 pending_interrupts() { return (cpu.lines_raised | cpu.lines_fired) & cpu.lines_taken & ~cpu.lines_running; }
inline bool softirqs_due() { return cpu.tasklets > 0 || cpu.timers_due || netdev_softirq_pending(); }

// Interrupts and softirqs that may come here and now, do.
void serve_irqs_and_softirqs();
inline void serve_irqs_and_softirqs_if_due()
{
    if (!cpu.irq_off && (pending_interrupts() || (cpu.busy == 0 && softirqs_due())))
        serve_irqs_and_softirqs();
}
void serve_interrupts();
void serve_softirqs();

// With Options::shuffle: a moment where an interrupt may come, and sometimes does.
void serve_interrupts_at_random();
inline void allow_random_interrupt()
{
    if (cpu.shuffle) [[unlikely]]
        serve_interrupts_at_random();
}
u32 random_below(u32 below); // by the seed

// Time passes up to the next thing that happens, at most until then, and what comes of it is served.
void advance_to_next_event(u64 until_ns);
void advance_clock_and_run_events(u64 until_ns);
void schedule_event_at(Event &, u64 at_us);

// Runs a handler on top of whatever runs, and checks that it leaves the CPU as it found it.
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

// The current thread sleeps until somebody wakes the wait: true. False when the time came first.
bool sleep_until_woken_or_timeout(Wait &, u64 until_us);
Thread *wake_first_waiter(const void *object); // of those who wait for it, in order of their coming
void wake_thread(Thread &);                    // marks it runnable; it looks at its condition again
void schedule();                               // another thread's turn, or the same one's again

std::string describe_wait(const Wait &);
std::string describe_caller(const void *caller); // "in function+0x12"
void check_for_deadlock(const Thread &);         // when the thread waits for itself in the end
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
