// Softirqs. Tasklets run first, in the order in which they were scheduled, then timers, then the work of the network
// stack.
#include "platform/kernel/sched_cpu.h"

#include <array>
#include <map>
#include <set>

namespace kern {
using namespace detail;

constexpr u32 MAX_PASSES = 10;
constexpr u32 MAX_TASKLETS = 256; // limit of tasklets that are queued at once
constexpr u32 KILL_PASSES = 10'000;

static const void *function_address(void (*function)(uptr)) { return reinterpret_cast<const void *>(function); }

// --- tasklets -----------------------------------------------------------------------------------------

struct Queued {
    Tasklet *tasklet;
    void (*function)(uptr);
    const void *caller;
};
// A ring buffer with cpu.tasklets entries, beginning at "first_tasklet".
static std::array<Queued, MAX_TASKLETS> tasklets;
static u32 first_tasklet;

static Queued &queued_tasklet(u32 n) { return tasklets[(first_tasklet + n) % MAX_TASKLETS]; }

static const Queued *find_queued_tasklet(const Tasklet &tasklet)
{
    for (u32 n = 0; n < cpu.tasklets; n++)
        if (queued_tasklet(n).tasklet == &tasklet)
            return &queued_tasklet(n);
    return nullptr;
}

void tasklet_init(Tasklet &tasklet, void (*function)(uptr), uptr data)
{
    if (const Queued *q = find_queued_tasklet(tasklet))
        panic("tasklet %s is initialised while it is queued, scheduled %s",
              format_symbol(function_address(q->function)).c_str(), describe_caller(q->caller).c_str());
    tasklet = {function, data};
}

bool tasklet_schedule(Tasklet &tasklet)
{
    if (find_queued_tasklet(tasklet))
        return false;
    if (!tasklet.function || cpu.tasklets == MAX_TASKLETS) [[unlikely]]
        panic("a tasklet is scheduled %s, but %s", describe_caller(__builtin_return_address(0)).c_str(),
              tasklet.function ? "too many are queued" : "was never initialised");
    queued_tasklet(cpu.tasklets) = {&tasklet, tasklet.function, __builtin_return_address(0)};
    cpu.tasklets++;
    return true;
}

void tasklet_kill(Tasklet &tasklet)
{
    might_sleep("tasklet_kill");
    for (u32 passes = 0; find_queued_tasklet(tasklet); passes++) {
        if (passes == KILL_PASSES)
            panic("tasklet %s is killed, but schedules itself again and again",
                  format_symbol(function_address(tasklet.function)).c_str());
        yield();
    }
}

// Runs the tasklets that are queued now. Tasklets that are scheduled meanwhile run in the next pass.
static void run_tasklets()
{
    for (u32 left = cpu.tasklets; left > 0; left--) {
        const Queued next = queued_tasklet(0);
        first_tasklet = (first_tasklet + 1) % MAX_TASKLETS;
        cpu.tasklets--;
        if (next.tasklet->function != next.function)
            panic("tasklet %s was cleared while it was queued, scheduled %s",
                  format_symbol(function_address(next.function)).c_str(), describe_caller(next.caller).c_str());
        run_handler({"tasklet", function_address(next.function)}, [&] { next.function(next.tasklet->data); });
        serve_irqs_and_softirqs_if_due();
    }
}

// --- timers -------------------------------------------------------------------------------------------

struct Place {
    u64 tick, sequence;
    auto operator<=>(const Place &) const = default;
};
struct Armed {
    Place place;
    void (*function)(uptr);
    const void *caller;
};
static std::map<const Timer *, Armed> armed;
static std::map<Place, Timer *> due; // the same timers as in "armed", sorted by their time
static u64 timers_armed;
static Event clock_tick{[](void *) { cpu.timers_due = true; }, nullptr};

static void update_timer_clock()
{
    if (due.empty())
        event_cancel(clock_tick);
    else if (const u64 at = due.begin()->first.tick * TICK_US; !event_pending(clock_tick) || clock_tick.at_us != at)
        schedule_event_at(clock_tick, at);
}

static void disarm_timer(std::map<const Timer *, Armed>::iterator timer)
{
    due.erase(timer->second.place);
    armed.erase(timer);
}

// Arms a timer, or moves a pending one. If its time has already passed, the timer runs at the next tick. Returns true
// if the timer was pending.
static bool arm_or_move_timer(Timer &timer, u32 expires, const void *caller)
{
    if (!timer.function)
        panic("a timer is armed %s, but was never initialised", describe_caller(caller).c_str());
    const auto old = armed.find(&timer);
    const bool was_pending = old != armed.end();
    if (was_pending)
        disarm_timer(old);

    timer.expires = expires;
    const s32 ticks = s32(expires - jiffies());
    const Place place{ticks_now() + u64(ticks > 0 ? ticks : 1), timers_armed++};
    armed[&timer] = {place, timer.function, caller};
    due[place] = &timer;
    update_timer_clock();
    return was_pending;
}

static std::string describe_timer(const Armed &timer)
{
    return "timer " + format_symbol(function_address(timer.function)) + ", armed " + describe_caller(timer.caller);
}

void timer_init(Timer &timer, void (*function)(uptr), uptr data)
{
    if (const auto old = armed.find(&timer); old != armed.end())
        panic("%s, is initialised while it is pending", describe_timer(old->second).c_str());
    // Each member is assigned on its own, so that the padding stays unchanged: tests compare records that contain
    // timers byte by byte.
    timer.expires = 0;
    timer.function = function;
    timer.data = data;
}

bool timer_pending(const Timer &timer) { return armed.contains(&timer); }

void timer_add(Timer &timer, u32 expires)
{
    if (const auto old = armed.find(&timer); old != armed.end())
        panic("%s, is armed again %s while it is pending", describe_timer(old->second).c_str(),
              describe_caller(__builtin_return_address(0)).c_str());
    arm_or_move_timer(timer, expires, __builtin_return_address(0));
}

bool timer_mod(Timer &timer, u32 expires) { return arm_or_move_timer(timer, expires, __builtin_return_address(0)); }

bool timer_del(Timer &timer)
{
    const auto found = armed.find(&timer);
    if (found == armed.end())
        return false;
    disarm_timer(found);
    update_timer_clock();
    return true;
}

static void run_timers()
{
    cpu.timers_due = false;
    const u64 now = ticks_now();
    while (!due.empty() && due.begin()->first.tick <= now) {
        Timer &timer = *due.begin()->second;
        const auto found = armed.find(&timer);
        const Armed was = found->second;
        disarm_timer(found);
        if (!timer.function)
            panic("%s, was cleared while it was pending", describe_timer(was).c_str());
        run_handler({"timer", function_address(timer.function)}, [&] { timer.function(timer.data); });
        serve_irqs_and_softirqs_if_due();
    }
    update_timer_clock();
}

// --- passes -------------------------------------------------------------------------------------------

// Runs softirqs in at most ten passes. Then the interrupted code continues, and the remaining softirqs run at the next
// opportunity.
void detail::serve_softirqs()
{
    for (u32 pass = 0; pass < MAX_PASSES && softirqs_due(); pass++) {
        cpu.busy++;
        if (pass > 0) {
            advance_clock_and_run_events(cpu.now_ns + PASS_NS);
            serve_irqs_and_softirqs_if_due();
        }
        run_tasklets();
        if (cpu.timers_due)
            run_timers();
        if (netdev_softirq_pending())
            run_handler({"network softirq", reinterpret_cast<const void *>(run_netdev_softirq)}, run_netdev_softirq);
        cpu.busy--;
        serve_interrupts();
    }
}

void detail::check_softirqs_in_freed_memory(uptr start, uptr end)
{
    for (u32 n = 0; n < cpu.tasklets; n++)
        if (const uptr address = reinterpret_cast<uptr>(queued_tasklet(n).tasklet); address >= start && address < end)
            panic("memory ends with a queued tasklet in it: %s, scheduled %s",
                  format_symbol(function_address(queued_tasklet(n).function)).c_str(),
                  describe_caller(queued_tasklet(n).caller).c_str());

    const auto timer = armed.lower_bound(reinterpret_cast<const Timer *>(start));
    if (timer != armed.end() && reinterpret_cast<uptr>(timer->first) < end)
        panic("memory ends with a pending timer in it: %s", describe_timer(timer->second).c_str());
}

void detail::clear_softirqs()
{
    first_tasklet = 0;
    armed.clear();
    due.clear();
    timers_armed = 0;
}

void detail::count_tasklets_and_timers(Ledger &ledger)
{
    ledger.tasklets += cpu.tasklets;
    ledger.timers += armed.size();
}

void detail::describe_tasklets_and_timers(std::string &text)
{
    for (u32 n = 0; n < cpu.tasklets; n++)
        text += "tasklet " + format_symbol(function_address(queued_tasklet(n).function)) + ", scheduled " +
                describe_caller(queued_tasklet(n).caller) + "\n";
    for (const auto &[place, timer] : due)
        text += describe_timer(armed.at(timer)) + "\n";
}

} // namespace kern
