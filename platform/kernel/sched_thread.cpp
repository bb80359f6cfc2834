// Kernel threads. Each is an operating-system thread, but only one of them runs at any time. The running thread passes
// the simulated CPU to the next thread by its turn_semaphore.
#include "platform/kernel/sched_cpu.h"

#include <algorithm>
#include <cerrno>
#include <deque>
#include <thread>

namespace kern {
using namespace detail;

Cpu detail::cpu;

constexpr u64 HUNG_US = 600'000'000;
constexpr u32 SETTLE_TURNS = 100;

static std::vector<Thread *> threads; // the first entry is the thread of the user process
static std::deque<Thread *> ready;
static u64 next_hang_check_us; // time of the next check for threads that have waited for more than HUNG_US

const std::vector<Thread *> &detail::all_threads() { return threads; }

// --- passing the CPU to another thread ----------------------------------------------------------------

// Waits until another thread passes the CPU to this one. On a host machine with several processors, first polls the
// semaphore: the CPU often comes back within microseconds, sooner than the host machine could put the thread to sleep
// and wake it.
static void wait_for_cpu(Thread &self)
{
    static const int looks = std::thread::hardware_concurrency() > 1 ? 3000 : 0;
    for (int i = 0; i < looks; i++)
        if (sem_trywait(&self.turn_semaphore) == 0)
            return;
    while (sem_wait(&self.turn_semaphore) != 0 && errno == EINTR) {}
}

static void check_for_hung_threads()
{
    next_hang_check_us = now_us() + HUNG_US / 10;
    for (const Thread *thread : threads) {
        const Wait *wait = thread->wait;
        const bool has_reason = !wait || wait->until_us != NEVER || (wait->idle && thread->body);
        if (!has_reason && now_us() - wait->since_us > HUNG_US)
            panic("a thread hangs for %d minutes: %s", int(HUNG_US / 60'000'000), describe_wait(*wait).c_str());
    }
}

// Returns the next runnable thread. If no thread is runnable, advances the clock and serves interrupts and softirqs
// until a thread is runnable.
static Thread &wait_for_runnable_thread()
{
    serve_irqs_and_softirqs_if_due();
    while (ready.empty()) {
        if (cpu.next_event_ns == NEVER && !softirqs_due())
            report_endless_wait();
        advance_to_next_event(NEVER);
        if (now_us() >= next_hang_check_us)
            check_for_hung_threads();
    }
    Thread &next = *ready.front();
    ready.pop_front();
    next.state = Thread::Running;
    return next;
}

static void pass_cpu_to(Thread &next)
{
    cpu.current = &next;
    sem_post(&next.turn_semaphore);
}

void detail::schedule()
{
    Thread &self = *cpu.current;
    if (!pthread_equal(self.os, pthread_self()))
        panic("the kernel is called by a thread that it doesn't know, while \"%s\" runs", self.name.c_str());
    Thread &next = wait_for_runnable_thread();
    if (&next == &self)
        return;
    pass_cpu_to(next);
    wait_for_cpu(self);
}

void detail::wake_thread(Thread &thread)
{
    if (thread.state != Thread::Asleep)
        return;
    thread.state = Thread::Ready;
    ready.push_back(&thread);
}

// --- start and end of a thread ------------------------------------------------------------------------

static Thread *allocate_thread(const char *name, int (*body)(void *), void *argument, const void *caller)
{
    Thread *thread = new Thread{.name = name, .body = body, .argument = argument, .caller = caller};
    thread->alarm = {[](void *sleeper) { wake_thread(*static_cast<Thread *>(sleeper)); }, thread};
    sem_init(&thread->turn_semaphore, 0, 0);
    return thread;
}

static void delete_thread(Thread *thread)
{
    std::erase(threads, thread);
    sem_destroy(&thread->turn_semaphore);
    delete thread;
}

static void *run_thread(void *argument)
{
    Thread &self = *static_cast<Thread *>(argument);
    wait_for_cpu(self);
    self.result = self.body(self.argument);

    might_sleep("the end of a thread");
    if (rtnl_held())
        panic("thread \"%s\" ends with the network lock held", self.name.c_str());
    self.state = Thread::Ended;
    wake_first_waiter(&self);
    pass_cpu_to(wait_for_runnable_thread());
    return nullptr;
}

Thread *thread_run(int (*body)(void *), void *argument, const char *name)
{
    might_sleep("thread_run");
    if (should_fail(&Faults::thread))
        return nullptr;

    Thread *thread = allocate_thread(name, body, argument, __builtin_return_address(0));
    if (pthread_create(&thread->os, nullptr, run_thread, thread) != 0) {
        delete_thread(thread);
        return nullptr;
    }
    pthread_setname_np(thread->os, thread->name.substr(0, 15).c_str());
    threads.push_back(thread);
    thread->state = Thread::Asleep;
    wake_thread(*thread);
    return thread;
}

int thread_stop(Thread *thread)
{
    might_sleep("thread_stop");
    if (std::ranges::find(threads, thread) == threads.end() || !thread->body)
        panic("thread_stop: there is no such thread, or it was stopped before");

    thread->stop = true;
    wake_thread(*thread);
    if (thread->state != Thread::Ended) {
        Wait wait{.object = thread, .what = "the end of", .caller = __builtin_return_address(0), .keeper = &thread};
        sleep_until_woken_or_timeout(wait, NEVER);
    }
    pthread_join(thread->os, nullptr);
    const int result = thread->result;
    delete_thread(thread);
    return result;
}

bool thread_should_stop() { return cpu.current->stop; }
Thread *current() { return cpu.current; }
const char *thread_name(const Thread *thread) { return thread->name.c_str(); }
bool signal_pending() { return cpu.current->signal; }

void thread_signal(Thread *thread, bool pending)
{
    thread->signal = pending;
    if (pending)
        wake_thread(*thread);
}

// --- yielding and sleeping ----------------------------------------------------------------------------

void yield()
{
    might_sleep("yield");
    if (ready.empty())
        advance_to_next_event(cpu.now_ns + 1000);
    cpu.current->state = Thread::Asleep;
    wake_thread(*cpu.current);
    schedule();
}

static void sleep_us(u64 us, const void *caller)
{
    Wait wait{.what = "time", .caller = caller};
    sleep_until_woken_or_timeout(wait, now_us() + us);
}

// Sleeps for the rest of the current tick, and then for as many whole ticks as "ms" needs, as Linux does.
void msleep(u32 ms)
{
    might_sleep("msleep");
    const u64 end_tick = ticks_now() + 1 + msecs_to_ticks(ms);
    sleep_us(end_tick * TICK_US - now_us(), __builtin_return_address(0));
}

// Sleeps for "us" microseconds. Events at the end of this time may wake other threads. These threads run before the
// function returns, in at most SETTLE_TURNS turns.
void detail::run_for(u64 us)
{
    might_sleep("run_for");
    sleep_us(us, __builtin_return_address(0));
    for (u32 turns = 0; !ready.empty() && turns < SETTLE_TURNS; turns++)
        yield();
}

// --- boot and shutdown --------------------------------------------------------------------------------

void detail::create_main_thread()
{
    Thread *process = allocate_thread("main", nullptr, nullptr, nullptr);
    process->os = pthread_self();
    process->state = Thread::Running;
    threads.push_back(process);
    cpu.current = process;
    next_hang_check_us = HUNG_US;
}

// Deletes the thread of the user process and the threads that have ended. A thread that is still alive can't be ended
// from outside. It is abandoned: it never gets the CPU again.
void detail::delete_or_abandon_threads()
{
    static std::vector<Thread *> abandoned;
    while (!threads.empty()) {
        Thread *thread = threads.back();
        if (thread->body && thread->state != Thread::Ended) {
            pthread_detach(thread->os);
            abandoned.push_back(thread);
            threads.pop_back();
            continue;
        }
        if (thread->body)
            pthread_join(thread->os, nullptr);
        delete_thread(thread);
    }
    ready.clear();
}

void detail::count_threads(Ledger &ledger)
{
    ledger.threads += std::size_t(std::ranges::count_if(
        threads, [](const Thread *thread) { return thread->body && thread->state != Thread::Ended; }));
}

void detail::describe_threads(std::string &text)
{
    for (const Thread *thread : threads)
        if (thread->body && thread->state != Thread::Ended)
            text += "thread \"" + thread->name + "\", started " + describe_caller(thread->caller) + "\n";
}

} // namespace kern
