// Waits: completions, semaphores, wait queues and the network configuration lock.
#include "platform/kernel/sched_cpu.h"

#include <algorithm>

namespace kern {
using namespace detail;

static std::vector<Wait *> waits; // all current waits. The first wait for an object is the first to be woken

static u64 deadline_after_ticks(u64 ticks) { return (ticks_now() + ticks) * TICK_US; }

// --- functions for all kinds of waits -----------------------------------------------------------------

static void suspend_current_thread(Wait &wait, u64 until_us)
{
    Thread &self = *cpu.current;
    Wait *outer = std::exchange(self.wait, &wait);
    wait.since_us = now_us();
    wait.until_us = until_us;
    if (wait.keeper)
        check_for_deadlock(self);

    self.state = Thread::Asleep;
    if (until_us != NEVER)
        schedule_event_at(self.alarm, until_us);
    schedule();
    event_cancel(self.alarm);
    self.wait = outer;
}

bool detail::sleep_until_woken_or_timeout(Wait &wait, u64 until_us)
{
    wait.thread = cpu.current;
    waits.push_back(&wait);
    do
        suspend_current_thread(wait, until_us);
    while (!wait.woken && now_us() < until_us);
    std::erase(waits, &wait);
    return wait.woken;
}

Thread *detail::wake_first_waiter(const void *object)
{
    for (Wait *wait : waits) {
        if (wait->object != object || wait->woken)
            continue;
        wait->woken = true;
        wake_thread(*wait->thread);
        return wait->thread;
    }
    return nullptr;
}

static const Wait *find_waiter_in_memory(uptr start, uptr end)
{
    for (const Wait *wait : waits)
        if (const uptr address = reinterpret_cast<uptr>(wait->object); address >= start && address < end)
            return wait;
    return nullptr;
}

void detail::check_waits_in_freed_memory(uptr start, uptr end)
{
    if (const Wait *wait = find_waiter_in_memory(start, end))
        panic("memory ends while a thread waits for something in it: %s", describe_wait(*wait).c_str());
}

static void check_no_waiter(const void *object)
{
    const uptr start = reinterpret_cast<uptr>(object);
    if (const Wait *wait = find_waiter_in_memory(start, start + 1))
        panic("initialised while a thread waits for it: %s", describe_wait(*wait).c_str());
}

// --- completions --------------------------------------------------------------------------------------

void completion_init(Completion &completion)
{
    check_no_waiter(&completion);
    completion.done = 0;
}

void complete(Completion &completion)
{
    if (!wake_first_waiter(&completion))
        completion.done++;
}

static bool wait_for_completion_until(Completion &completion, u64 until_us, const void *caller)
{
    might_sleep("wait_for_completion");
    if (completion.done > 0) {
        completion.done--;
        return true;
    }
    Wait wait{.object = &completion, .what = "a completion", .caller = caller};
    return sleep_until_woken_or_timeout(wait, until_us);
}

void wait_for_completion(Completion &completion)
{
    wait_for_completion_until(completion, NEVER, __builtin_return_address(0));
}

u32 wait_for_completion_timeout(Completion &completion, u32 ticks)
{
    const u64 end = ticks_now() + ticks;
    if (!wait_for_completion_until(completion, end * TICK_US, __builtin_return_address(0)))
        return 0;
    return end > ticks_now() ? u32(end - ticks_now()) : 1;
}

// --- semaphores ---------------------------------------------------------------------------------------

void semaphore_init(Semaphore &semaphore, u32 count)
{
    check_no_waiter(&semaphore);
    semaphore.count = count;
}

void down(Semaphore &semaphore)
{
    might_sleep("down");
    if (down_trylock(semaphore))
        return;
    Wait wait{.object = &semaphore, .what = "a semaphore", .caller = __builtin_return_address(0)};
    sleep_until_woken_or_timeout(wait, NEVER);
}

bool down_trylock(Semaphore &semaphore)
{
    if (semaphore.count == 0)
        return false;
    semaphore.count--;
    return true;
}

void up(Semaphore &semaphore)
{
    if (!wake_first_waiter(&semaphore))
        semaphore.count++;
}

// --- wait queues --------------------------------------------------------------------------------------

void waitqueue_init(WaitQueue &queue) { check_no_waiter(&queue); }
void wake_up(WaitQueue &queue) { wake_first_waiter(&queue); }

void wait_prepare(WaitQueue &queue)
{
    might_sleep("wait_prepare");
    Wait &wait = cpu.current->queue;
    if (wait.object)
        panic("a thread prepares to wait on two queues: %s", describe_wait(wait).c_str());
    wait = {.object = &queue, .what = "a wake-up", .caller = __builtin_return_address(0), .idle = true};
    wait.thread = cpu.current;
    waits.push_back(&wait);
}

void wait_sleep(WaitQueue &queue, u32 ticks)
{
    might_sleep("wait_sleep");
    Wait &wait = cpu.current->queue;
    if (wait.object != &queue)
        panic("wait_sleep without wait_prepare on the same queue");

    const u64 until = ticks ? deadline_after_ticks(ticks) : NEVER;
    while (!wait.woken && !signal_pending() && !thread_should_stop() && now_us() < until)
        suspend_current_thread(wait, until);

    // After a wake-up, this thread moves to the end of the queue, so that the next wake-up reaches another thread.
    if (std::exchange(wait.woken, false))
        std::rotate(std::ranges::find(waits, &wait), std::ranges::find(waits, &wait) + 1, waits.end());
}

void wait_finish(WaitQueue &queue)
{
    Wait &wait = cpu.current->queue;
    if (wait.object != &queue)
        panic("wait_finish without wait_prepare on the same queue");
    std::erase(waits, &wait);
    wait = {};
}

// --- the network configuration lock -------------------------------------------------------------------

static Thread *rtnl_owner;
static const void *rtnl_caller;

void rtnl_lock()
{
    might_sleep("rtnl_lock");
    if (rtnl_owner == cpu.current)
        panic("the network lock is taken twice: %s, while it is held, taken %s",
              describe_caller(__builtin_return_address(0)).c_str(), describe_caller(rtnl_caller).c_str());
    if (rtnl_owner) {
        Wait wait{.object = &rtnl_owner, .what = "the network lock held by", .caller = __builtin_return_address(0)};
        wait.keeper = &rtnl_owner;
        sleep_until_woken_or_timeout(wait, NEVER);
    }
    rtnl_owner = cpu.current;
    rtnl_caller = __builtin_return_address(0);
}

void rtnl_unlock()
{
    if (!rtnl_held())
        panic("the network lock is released %s by \"%s\", who does not hold it",
              describe_caller(__builtin_return_address(0)).c_str(), cpu.current->name.c_str());
    rtnl_owner = wake_first_waiter(&rtnl_owner);
}

bool rtnl_held() { return rtnl_owner == cpu.current; }

void detail::clear_waits()
{
    waits.clear();
    rtnl_owner = nullptr;
}

} // namespace kern
