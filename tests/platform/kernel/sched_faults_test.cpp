// Mistakes of a driver that the scheduler reports. Each case contains one mistake, and the report that the developer of
// the driver gets.
#include "platform/kernel/internal.h"

#include <gtest/gtest.h>

using namespace kern;

static SpinLock lock;
static WaitQueue queue;
static Completion completion;
static Timer timer;
static Tasklet tasklet;

static void nothing(uptr) {}
static int wait_for_rtnl(void *)
{
    rtnl_lock();
    rtnl_unlock();
    return 0;
}
static int wait_for_work(void *)
{
    wait_event_interruptible(queue, [] { return false; });
    return 0;
}
static void take_the_lock(uptr) { spin_lock(lock); }

struct Case {
    const char *name;
    const char *report; // the expected report, as a regular expression
    void (*mistake)();
};
static void PrintTo(const Case &c, std::ostream *out) { *out << c.name; }

static const Case cases[] = {
    {"SleepInTasklet", "msleep may sleep, but is called in tasklet .*SleepingTasklet",
     [] {
         struct SleepingTasklet {
             static void run(uptr) { msleep(1); }
         };
         tasklet_init(tasklet, SleepingTasklet::run, 0);
         tasklet_schedule(tasklet);
         yield();
     }},
    {"SleepWithLock", "down may sleep, but a lock is held, taken in .*by \"main\"",
     [] {
         Semaphore semaphore{1};
         spin_lock_bh(lock);
         down(semaphore);
     }},
    {"SleepWithInterruptsOff", "yield may sleep, but interrupts are disabled", [] { local_irq_disable(), yield(); }},
    {"LockTwice", "is taken twice: .*while it is held, taken in .*by \"main\"",
     [] { spin_lock(lock), spin_lock_bh(lock); }},
    {"LockTwiceInTasklet", "is taken twice: in take_the_lock.*taken in .*by \"main\"",
     [] {
         tasklet_init(tasklet, take_the_lock, 0);
         tasklet_schedule(tasklet);
         spin_lock(lock); // this lock does not disable bottom halves, so the tasklet can run
         udelay(1);
     }},
    {"LockLeftHeld", "still held at the end of its context, taken in take_the_lock.*, tasklet take_the_lock",
     [] {
         tasklet_init(tasklet, take_the_lock, 0);
         tasklet_schedule(tasklet);
         udelay(1);
     }},
    {"UnlockFree", "nobody holds it", [] { spin_unlock(lock); }},
    {"NothingLeftToHappen",
     "can never end.*\"main\" waits for a completion.*\"idle\" waits for a wake-up(.|\n)*wait_for_work",
     [] {
         thread_run(wait_for_work, nullptr, "idle");
         wait_for_completion(completion);
     }},
    {"Cycle",
     "can never end: \"worker\" waits for the network lock held by \"main\" .*\"main\" waits for the end of \"worker\"",
     [] {
         rtnl_lock();
         thread_stop(thread_run(wait_for_rtnl, nullptr, "worker"));
     }},
    {"HungWhileTheClockGoesOn", "hangs for 10 minutes: \"main\" waits for a completion",
     [] {
         static Event beacon{[](void *) { schedule_event_in(beacon, 100'000); }, nullptr};
         schedule_event_in(beacon, 100'000);
         wait_for_completion(completion);
     }},
    {"RtnlTwice", "network lock is taken twice", [] { rtnl_lock(), rtnl_lock(); }},
    {"TimerTwice", "timer nothing.*, armed in .* is armed again",
     [] {
         timer_init(timer, nothing, 0);
         timer_add(timer, jiffies() + 5);
         timer_add(timer, jiffies() + 6);
     }},
    {"TimerCleared", "timer nothing.*cleared while it was pending",
     [] {
         timer_init(timer, nothing, 0);
         timer_add(timer, jiffies() + 5);
         timer = {};
         msleep(100);
     }},
    {"TimerFreed", "memory ends with a pending timer in it: timer nothing",
     [] {
         timer_init(timer, nothing, 0);
         timer_add(timer, jiffies() + 5);
         detail::check_freed_memory(reinterpret_cast<char *>(&timer) - 100, 200);
     }},
    {"TaskletFreed", "memory ends with a queued tasklet in it: nothing",
     [] {
         tasklet_init(tasklet, nothing, 0);
         tasklet_schedule(tasklet);
         detail::check_freed_memory(&tasklet, sizeof tasklet);
     }},
    {"WaiterFreed", "memory ends while a thread waits for something in it: \"idle\"",
     [] {
         thread_run(wait_for_work, nullptr, "idle");
         yield();
         detail::check_freed_memory(&queue, sizeof queue);
     }},
    {"Storm", "interrupt storm: line 3 stays raised.*\"deaf\"",
     [] {
         request_irq(
             3, [](int, void *) { return 0; }, true, "deaf", &lock);
         set_irq_line(3, true);
         yield();
     }},
    {"WrongCookie", "nobody requested line 3",
     [] {
         request_irq(
             3, [](int, void *) { return 1; }, true, "chip", &lock);
         free_irq(3, &queue);
     }},
    {"EventAsDriver", "event of the outside world reads a register",
     [] {
         Event event{[](void *) { advance_time_ns(100); }, nullptr};
         schedule_event_in(event, 1);
         udelay(10);
     }},
};

class SchedFault : public testing::TestWithParam<Case> {};

TEST_P(SchedFault, SchedulerMisuseEndsTheProcess)
{
    EXPECT_DEATH(
        {
            Kernel kernel;
            GetParam().mistake();
        },
        GetParam().report);
}

INSTANTIATE_TEST_SUITE_P(Each, SchedFault, testing::ValuesIn(cases), [](const auto &info) { return info.param.name; });
