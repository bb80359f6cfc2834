#include "platform/kernel/internal.h"

#include <gtest/gtest.h>

using namespace kern;

// The events of a test, in the order in which they happened.
using EventLog = std::vector<std::string>;
static EventLog event_log;

static void record_event(const char *what) { event_log.push_back(what); }
static void record_softirq_event(uptr what) { record_event(reinterpret_cast<const char *>(what)); }
static uptr softirq_data(const char *what) { return reinterpret_cast<uptr>(what); }

class Sched : public testing::Test {
  protected:
    Sched() { event_log.clear(); }
    Kernel kernel;
};

// A function that runs as a thread, an event or a handler.
struct Body {
    std::function<void()> run;
    Event event{[](void *self) { static_cast<Body *>(self)->run(); }, this};
    static int thread(void *self)
    {
        static_cast<Body *>(self)->run();
        return 7;
    }
    static void softirq(uptr self) { reinterpret_cast<Body *>(self)->run(); }
    static int irq(int, void *self)
    {
        static_cast<Body *>(self)->run();
        return 1;
    }
};

// --- time ---------------------------------------------------------------------------------------------

TEST_F(Sched, TimePassesInDelaysSleepsAndRegisterAccesses)
{
    const u64 start = now_us();
    msleep(1); // ends at the second tick
    EXPECT_EQ(start + 20'000, now_us());
    udelay(120);
    EXPECT_EQ(start + 20'120, now_us());
    for (int i = 0; i < 10; i++)
        advance_time_ns(100);
    EXPECT_EQ(start + 20'121, now_us());

    const u32 tick = jiffies();
    kernel.run(60'000'000);
    EXPECT_EQ(tick + 6000, jiffies());
    EXPECT_LT(jiffies(), tick); // the counter wrapped
}

TEST_F(Sched, EventsRunInOrderOfTimeThenOfQueueing)
{
    Event events[20];
    static u64 times[20];
    for (u32 i = 0; i < 20; i++) {
        times[i] = 0;
        events[i] = {[](void *at) {
                         *static_cast<u64 *>(at) = now_us() * 100 + event_log.size();
                         record_event("x");
                     },
                     &times[i]};
        schedule_event_in(events[i], 10 + (i * 7) % 5);
    }
    event_cancel(events[3]);
    schedule_event_in(events[4], 20);
    kernel.run(30);

    EXPECT_EQ(19u, event_log.size());
    EXPECT_EQ(0u, times[3]);
    EXPECT_EQ(2000u + 18, times[4]);
    for (u32 i = 0, last = 0; i < 20; i += 5, last = u32(times[i - 5]))
        EXPECT_GT(times[i], last); // these events are all due at 10 µs, and run in the order in which they were queued
    for (u32 i = 0; i < 20; i++)
        EXPECT_FALSE(event_pending(events[i]));
}

// A loop that polls a register without a delay must end. Each register access therefore takes a little time, in which
// the chip works.
TEST_F(Sched, ChipRunsDuringRegisterAccessAndWithInterruptsOff)
{
    bool ready = false;
    Body chip{[&] {
        ready = true;
        set_irq_line(1, true);
    }};
    Body handler{[&] {
        record_event("interrupt");
        set_irq_line(1, false);
    }};
    ASSERT_EQ(0, request_irq(1, Body::irq, false, "chip", &handler));

    local_irq_disable();
    schedule_event_in(chip.event, 5);
    while (!ready)
        advance_time_ns(100);
    udelay(50);
    EXPECT_EQ(EventLog{}, event_log);
    local_irq_enable();
    EXPECT_EQ(EventLog{"interrupt"}, event_log);
    free_irq(1, &handler);
}

// --- interrupts and softirqs --------------------------------------------------------------------------

TEST_F(Sched, InterruptsRunBeforeTaskletsBeforeTimers)
{
    Tasklet first, second;
    Timer timer;
    tasklet_init(first, record_softirq_event, softirq_data("tasklet 1"));
    tasklet_init(second, record_softirq_event, softirq_data("tasklet 2"));
    timer_init(timer, record_softirq_event, softirq_data("timer"));
    Body handler{[&] {
        record_event("interrupt");
        EXPECT_TRUE(in_interrupt() && irqs_disabled());
        set_irq_line(2, false);
        EXPECT_TRUE(tasklet_schedule(second));
        EXPECT_TRUE(tasklet_schedule(first));
        EXPECT_FALSE(tasklet_schedule(second));
    }};
    ASSERT_EQ(0, request_irq(2, Body::irq, false, "chip", &handler));

    local_bh_disable();
    EXPECT_TRUE(in_interrupt());
    timer_add(timer, jiffies() + 1);
    udelay(10'000);
    set_irq_line(2, true);
    udelay(1);
    EXPECT_EQ(EventLog{"interrupt"}, event_log);
    local_bh_enable();
    EXPECT_EQ((EventLog{"interrupt", "tasklet 2", "tasklet 1", "timer"}), event_log);
    EXPECT_FALSE(in_interrupt());
    free_irq(2, &handler);
}

// Interrupt lines are level-triggered: the handlers run until the line is lowered. On a shared line, the handlers of
// all devices run.
TEST_F(Sched, SharedInterruptLineIsServedUntilLowered)
{
    int sources = 3, asked = 0;
    Body chip{[&] { set_irq_line(5, --sources > 0); }};
    Body neighbour{[&] { asked++; }};
    set_irq_line(5, true); // the line is raised before a driver has requested it
    ASSERT_EQ(0, request_irq(5, Body::irq, true, "chip", &chip));
    EXPECT_EQ(0, sources);
    ASSERT_EQ(0, request_irq(5, Body::irq, true, "neighbour", &neighbour));
    EXPECT_EQ(-T_EBUSY, request_irq(5, Body::irq, false, "alone", &neighbour));

    sources = 1;
    kernel.fireIrq(5);
    EXPECT_EQ(1, asked);
    EXPECT_EQ(2u, kernel.ledger().irqs);
    free_irq(5, &chip);
    kernel.fireIrq(5);
    EXPECT_EQ(2, asked);
    EXPECT_EQ(0, sources);
    free_irq(5, &neighbour);
}

// A tasklet that schedules itself runs again after all other tasklets. After ten passes, the thread continues.
TEST_F(Sched, SelfSchedulingTaskletLetsOthersRun)
{
    Tasklet busy, other;
    int runs = 0;
    u64 started = now_us();
    Body body{[&] {
        if (++runs < 25)
            tasklet_schedule(busy);
        if (runs <= 2)
            record_event("busy");
    }};
    tasklet_init(busy, Body::softirq, reinterpret_cast<uptr>(&body));
    tasklet_init(other, record_softirq_event, softirq_data("other"));
    local_bh_disable();
    tasklet_schedule(busy);
    tasklet_schedule(other);
    local_bh_enable();
    EXPECT_EQ((EventLog{"busy", "other", "busy"}), event_log);
    EXPECT_EQ(10, runs);
    EXPECT_GT(now_us(), started); // time passes between two runs of the tasklet, so that the chip can work

    tasklet_kill(busy);
    EXPECT_EQ(25, runs);
    tasklet_kill(other); // this tasklet is neither queued nor running
    EXPECT_EQ(0u, kernel.ledger().tasklets);
}

TEST_F(Sched, TimersExpireAtTheirTickInOrderOfArming)
{
    Timer a, b, late, past;
    Body body{[&] {
        record_event("a");
        EXPECT_FALSE(timer_pending(a));
        if (event_log.size() < 4)
            timer_add(a, jiffies()); // the time has come already, so the timer runs at the next tick
    }};
    timer_init(a, Body::softirq, reinterpret_cast<uptr>(&body));
    timer_init(b, record_softirq_event, softirq_data("b"));
    timer_init(late, record_softirq_event, softirq_data("late"));
    timer_init(past, record_softirq_event, softirq_data("past"));
    timer_add(late, jiffies() + 2);
    timer_add(b, jiffies() + 1);
    timer_add(a, jiffies() + 1);
    timer_add(past, jiffies() - 5);
    EXPECT_TRUE(timer_mod(late, jiffies() + 3));

    kernel.run(9'999);
    EXPECT_EQ(EventLog{}, event_log);
    kernel.run(1);
    EXPECT_EQ((EventLog{"b", "a", "past"}), event_log);
    kernel.run(10'000);
    EXPECT_EQ((EventLog{"b", "a", "past", "a"}), event_log);
    EXPECT_TRUE(timer_del(late));
    EXPECT_FALSE(timer_del(late));
    kernel.run(50'000);
    EXPECT_EQ(4u, event_log.size());
    EXPECT_EQ(0u, kernel.ledger().timers);
}

// --- threads and waits --------------------------------------------------------------------------------

TEST_F(Sched, ThreadStoppedBeforeFirstRunKeepsStartOrder)
{
    Body one{[] { record_event(thread_name(current())); }};
    Body two{[] { record_event(thread_should_stop() ? "asked to stop" : "goes on"); }};
    Thread *first = thread_run(Body::thread, &one, "one");
    Thread *second = thread_run(Body::thread, &two, "two");
    EXPECT_EQ(2u, kernel.ledger().threads);
    EXPECT_EQ(EventLog{}, event_log);
    EXPECT_EQ(7, thread_stop(second));
    EXPECT_EQ((EventLog{"one", "asked to stop"}), event_log);
    EXPECT_EQ(7, thread_stop(first));
    EXPECT_STREQ("main", thread_name(current()));

    kernel.faults.thread = 1;
    EXPECT_EQ(nullptr, thread_run(Body::thread, &one, "refused"));
    EXPECT_EQ(0u, kernel.ledger().threads);
}

// A worker thread of the driver sleeps on a wait queue. A wake-up only marks the thread as runnable.
TEST_F(Sched, WakeUpIsNotLostAndSwitchesNoThread)
{
    WaitQueue queue{};
    int work = 0;
    Body body{[&] {
        while (wait_event_interruptible(queue, [&] { return work > 0; })) {
            work--;
            record_event("worked");
        }
        record_event("stopped");
    }};
    Thread *worker = thread_run(Body::thread, &body, "worker");
    work = 1;
    wake_up(queue); // the wake-up comes before the worker's first turn
    yield();
    EXPECT_EQ(EventLog{"worked"}, event_log);
    work = 2;
    wake_up(queue);
    EXPECT_EQ(1u, event_log.size());
    msleep(1);
    EXPECT_EQ(3u, event_log.size());
    thread_stop(worker);
    EXPECT_EQ("stopped", event_log.back());

    wait_prepare(queue);
    wake_up(queue);
    wait_sleep(queue, 0); // returns at once, because the queue was woken before
    const u64 start = now_us();
    wait_sleep(queue, 2);
    EXPECT_GT(now_us(), start + 10'000);
    wait_finish(queue);
    thread_signal(current(), true);
    EXPECT_FALSE(wait_event_interruptible(queue, [] { return false; }));
}

// A driver thread that waits for a reply of the firmware uses a completion. The interrupt and the tasklet that signal
// the completion run while this thread waits, and need no other thread.
TEST_F(Sched, CompletionCountsSignalsAndTimesOut)
{
    Completion reply;
    completion_init(reply);
    complete(reply);
    complete(reply);
    wait_for_completion(reply);
    EXPECT_EQ(1u, wait_for_completion_timeout(reply, 0));
    EXPECT_EQ(0u, wait_for_completion_timeout(reply, 3));
    EXPECT_EQ(30'000u, now_us());

    Tasklet done;
    Body event{[&] { complete(reply); }};
    tasklet_init(done, Body::softirq, reinterpret_cast<uptr>(&event));
    Body handler{[&] {
        set_irq_line(1, false);
        tasklet_schedule(done);
    }};
    Body chip{[] { set_irq_line(1, true); }};
    request_irq(1, Body::irq, false, "chip", &handler);
    schedule_event_in(chip.event, 15'000);
    EXPECT_EQ(9u, wait_for_completion_timeout(reply, 10)); // the reply comes in the second of ten ticks
    EXPECT_EQ(45'000u, now_us());
    free_irq(1, &handler);
}

TEST_F(Sched, SemaphoreAndRtnlLockAreGrantedInOrder)
{
    Semaphore slots;
    semaphore_init(slots, 1);
    Body body{[&] {
        down(slots);
        rtnl_lock();
        record_event(thread_name(current()));
        msleep(1);
        rtnl_unlock();
        up(slots);
    }};
    down(slots);
    EXPECT_FALSE(down_trylock(slots));
    Thread *a = thread_run(Body::thread, &body, "a"), *b = thread_run(Body::thread, &body, "b");
    rtnl_lock();
    msleep(1);
    up(slots);
    EXPECT_FALSE(down_trylock(slots)); // up() has passed the semaphore directly to thread "a"
    msleep(1);
    EXPECT_EQ(EventLog{}, event_log);
    rtnl_unlock();
    EXPECT_FALSE(rtnl_held());
    thread_stop(a);
    thread_stop(b);
    EXPECT_EQ((EventLog{"a", "b"}), event_log);
    EXPECT_TRUE(down_trylock(slots));
}

// The same seed gives the same run; other seeds interrupt the driver elsewhere.
TEST(SchedShuffle, SeedDecidesWhenInterruptsCome)
{
    const auto run = [](u64 seed) {
        Kernel kernel({.seed = seed, .shuffle = true});
        std::vector<int> interrupted_at;
        int step = 0;
        Body handler{[&] {
            set_irq_line(1, false);
            interrupted_at.push_back(step);
        }};
        Body chip{[&] {
            set_irq_line(1, true);
            schedule_event_in(chip.event, 20);
        }};
        request_irq(1, Body::irq, false, "chip", &handler);
        schedule_event_in(chip.event, 20);
        SpinLock lock{};
        for (; step < 1000; step++) {
            spin_unlock_irqrestore(lock, spin_lock_irqsave(lock));
            advance_time_ns(50);
        }
        free_irq(1, &handler);
        event_cancel(chip.event);
        return interrupted_at;
    };
    EXPECT_EQ(run(1), run(1));
    EXPECT_NE(run(1), run(2));
    EXPECT_GT(run(3).size(), 5u);
}
