// Reports of kernel faults: endless waits, the stacks of all threads, and panic(). Also the random decisions, boot and
// shutdown of the scheduler.
#include "platform/kernel/log.h"
#include "platform/kernel/sched_cpu.h"

#include <cerrno>
#include <csignal>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <execinfo.h>

namespace kern {
using namespace detail;

constexpr int MAX_FRAMES = 64;

// --- deadlocks and endless waits ----------------------------------------------------------------------

std::string detail::describe_caller(const void *caller) { return "in " + format_symbol(caller); }

std::string detail::describe_wait(const Wait &wait)
{
    std::string text = "\"" + wait.thread->name + "\" waits for " + wait.what;
    if (const Thread *keeper = wait.keeper ? *wait.keeper : nullptr)
        text += " \"" + keeper->name + "\"";
    return text + " " + describe_caller(wait.caller);
}

static bool is_waiting_for_thread(const Thread &thread)
{
    return thread.wait && !thread.wait->woken && thread.wait->keeper;
}

// Follows the chain of threads that wait for each other. Panics with a description of the chain if it leads back to the
// first thread.
void detail::check_for_deadlock(const Thread &first)
{
    std::string chain;
    for (const Thread *thread = &first; thread && is_waiting_for_thread(*thread);) {
        chain += (chain.empty() ? "" : "; ") + describe_wait(*thread->wait);
        thread = *thread->wait->keeper;
        if (thread == &first)
            panic("a wait that can never end: %s", chain.c_str());
    }
}

void detail::report_endless_wait()
{
    std::string text;
    for (const Thread *thread : all_threads())
        if (thread->wait && thread->state == Thread::Asleep)
            text += (text.empty() ? "" : "; ") + describe_wait(*thread->wait);
    panic("a wait that can never end, nothing is left to happen: %s", text.c_str());
}

// --- stacks -------------------------------------------------------------------------------------------

// Prints the functions on the stack of the calling thread, without the first "skip" frames. Leaves out frames whose
// function has no known name, because they belong to the host machine's libraries.
static void print_stack(int skip)
{
    void *frames[MAX_FRAMES];
    const int count = backtrace(frames, MAX_FRAMES);
    for (int i = skip; i < count; i++)
        if (const std::string name = format_symbol(static_cast<const char *>(frames[i]) - 1); !name.starts_with("0x"))
            std::fprintf(stderr, "    %s\n", name.c_str());
}

static sem_t printed;

// Makes a thread print its stack, which only the thread itself can do. False: the thread does not respond, for example
// after a fork.
static bool print_thread_stack(const Thread &thread)
{
    if (pthread_kill(thread.os, SIGUSR2) != 0)
        return false;
    timespec limit;
    clock_gettime(CLOCK_REALTIME, &limit);
    limit.tv_sec += 2;
    while (sem_timedwait(&printed, &limit) != 0)
        if (errno != EINTR)
            return false;
    return true;
}

static void print_other_threads()
{
    sem_init(&printed, 0, 0);
    struct sigaction action = {};
    action.sa_handler = [](int) {
        print_stack(2);
        sem_post(&printed);
    };
    sigaction(SIGUSR2, &action, nullptr);

    for (const Thread *thread : all_threads()) {
        if (thread == cpu.current || thread->state == Thread::Ended)
            continue;
        const bool asleep = thread->state == Thread::Asleep && thread->wait;
        const std::string what = asleep ? describe_wait(*thread->wait) : "\"" + thread->name + "\" is runnable";
        std::fprintf(stderr, "  %s\n", what.c_str());
        if (!print_thread_stack(*thread))
            std::fprintf(stderr, "    (no stack: it does not answer)\n");
    }
}

void panic(const char *text, ...)
{
    static bool again;
    if (std::exchange(again, true))
        std::abort();

    std::fflush(stdout);
    std::fprintf(stderr, "\nkernel fault: ");
    va_list arguments;
    va_start(arguments, text);
    std::vfprintf(stderr, text, arguments);
    va_end(arguments);

    std::fprintf(stderr, "\n  %.6f s after boot, \"%s\" runs", double(now_us()) / 1e6,
                 cpu.current ? cpu.current->name.c_str() : "nobody");
    if (cpu.activity.kind)
        std::fprintf(stderr, ", and on top of it %s %s", cpu.activity.kind,
                     format_symbol(cpu.activity.function).c_str());
    std::fprintf(stderr, "\n");
    print_stack(2);
    print_other_threads();
    on_log_end(kernel().log, true);
    std::abort();
}

void dump_stack()
{
    void *frames[MAX_FRAMES];
    const int count = backtrace(frames, MAX_FRAMES);
    log_write(0, 0, "Call Trace:\n", {});
    for (int i = 1; i < count; i++) {
        const Arg frame[] = {static_cast<const void *>(frames[i])};
        log_write(0, 0, " %pS\n", frame);
    }
}

// --- random decisions, boot and shutdown --------------------------------------------------------------

static u64 random_state;

u32 detail::random_below(u32 below)
{
    random_state = random_state * 6364136223846793005u + 1442695040888963407u;
    return u32((random_state >> 33) % below);
}

void detail::serve_interrupts_at_random()
{
    if (cpu.in_event || random_below(8) != 0)
        return;
    advance_clock_and_run_events(cpu.now_ns + random_below(3000));
    serve_irqs_and_softirqs_if_due();
}

void detail::check_freed_memory(const void *start, std::size_t size)
{
    const uptr from = reinterpret_cast<uptr>(start);
    check_softirqs_in_freed_memory(from, from + size);
    check_locks_in_freed_memory(from, from + size);
    check_waits_in_freed_memory(from, from + size);
}

static void boot_scheduler(const Options &options)
{
    cpu.shuffle = options.shuffle;
    random_state = options.seed;
    create_main_thread();
}

static void stop_scheduler()
{
    clear_irq_handlers();
    clear_softirqs();
    clear_waits();
    delete_or_abandon_threads();
    clear_events();
    cpu = {};
}

static void count_scheduler_objects(Ledger &ledger)
{
    count_threads(ledger);
    count_tasklets_and_timers(ledger);
    count_irq_handlers(ledger);
}

static void describe_scheduler_objects(std::string &text)
{
    describe_threads(text);
    describe_tasklets_and_timers(text);
    describe_irq_handlers(text);
}

const Part detail::sched_part{boot_scheduler, stop_scheduler, count_scheduler_objects, describe_scheduler_objects};

} // namespace kern
