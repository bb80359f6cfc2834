#include "tests/fixtures/bare_adapter.h"

#include "ql_wifi/mcu/fw_open.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/os/linux/timer.h"

#include <gtest/gtest.h>

struct DriverTimer : testing::Test {
    ~DriverTimer() override { VSMP_AllTimerListRelease(pAd); }
    void init(VSMP_TIMER &timer, u8 periodic)
    {
        VSMPInitTimer(pAd, &timer, vsmp_timer_callback<recordExpiry>, this, periodic);
    }
    static void recordExpiry(void *, void *self, void *, void *timer)
    {
        auto *test = static_cast<DriverTimer *>(self);
        test->ticks.push_back(VSMP_GetCurrentSystemTime(nullptr) - test->start);
        if (test->in_handler)
            test->in_handler(static_cast<VSMP_TIMER *>(timer));
    }
    std::vector<u32> run(u32 ms)
    {
        ticks.clear();
        start = VSMP_GetCurrentSystemTime(nullptr);
        board.kernel.run(u64(ms) * 1000);
        return ticks;
    }

    BareAdapter board;
    VSMP_ADAPTER *pAd = board.pAd;
    VSMP_TIMER timer{}, other{};
    std::vector<u32> ticks;
    u32 start;
    void (*in_handler)(VSMP_TIMER *) = nullptr;
    u8 cancelled = 9;
};

TEST_F(DriverTimer, PeriodicTimerSurvivesTheWrapOfTheTickCounter)
{
    while (VSMP_GetCurrentSystemTime(nullptr) < 0u - 5)
        board.kernel.run(10'000);
    init(timer, TRUE);
    VSMPSetTimer(&timer, 29); // 29 ms are rounded down to two ticks
    EXPECT_EQ((std::vector<u32>{2, 4, 6, 8, 10}), run(105));
    EXPECT_LT(VSMP_GetCurrentSystemTime(nullptr), 100u);
}

TEST_F(DriverTimer, SetTimerKeepsAnEarlierExpiryAndModTimerReplacesIt)
{
    init(timer, FALSE);
    VSMPSetTimer(&timer, 50);
    VSMPSetTimer(&timer, 500);
    EXPECT_EQ(std::vector<u32>{5}, run(1000));
    VSMPSetTimer(&timer, 50);
    VSMPModTimer(&timer, 500);
    EXPECT_EQ(std::vector<u32>{50}, run(1000));
    VSMPSetTimer(&timer, 9); // 9 ms are less than a tick: the timer runs at the next tick
    EXPECT_EQ(std::vector<u32>{1}, run(50));
}

TEST_F(DriverTimer, HaltRefusesNewTimersAndKeepsRunningOnes)
{
    init(timer, TRUE);
    init(other, FALSE);
    VSMPSetTimer(&timer, 100);
    pAd->Flags = fVSMP_ADAPTER_HALT_IN_PROGRESS;
    VSMPSetTimer(&other, 10);
    EXPECT_TRUE(board.kernel.logged("VSMPSetTimer failed, Halt in Progress!"));
    EXPECT_EQ((std::vector<u32>{10, 20}), run(250));

    VSMPCancelTimer(&timer, &cancelled);
    VSMPModTimer(&other, 10); // VSMPModTimer() arms a one-shot timer even while the card closes
    EXPECT_EQ(std::vector<u32>{1}, run(250));
}

TEST_F(DriverTimer, PeriodicTimerCancelledInItsHandlerStops)
{
    in_handler = [](VSMP_TIMER *own) {
        u8 cancelled = 9;
        VSMPCancelTimer(own, &cancelled);
        EXPECT_EQ(1, cancelled); // 1: the timer was cancelled, although it isn't pending in its own handler
    };
    init(timer, TRUE);
    VSMPSetTimer(&timer, 10);
    EXPECT_EQ(std::vector<u32>{1}, run(100));
    EXPECT_EQ(1, timer.State);

    VSMPSetTimer(&timer, 10);
    EXPECT_EQ(std::vector<u32>{1}, run(100));
}

// The handler of a one-shot timer may free the record that contains the timer.
TEST_F(DriverTimer, TimerFreedInItsHandlerLeavesTheTimerList)
{
    in_handler = [](VSMP_TIMER *own) {
        u8 cancelled;
        VSMPReleaseTimer(own, &cancelled);
        os_free_mem(own);
    };
    VSMP_TIMER *owned = os_alloc_zeroed<VSMP_TIMER>(pAd);
    init(*owned, FALSE);
    VSMPSetTimer(owned, 10);
    EXPECT_EQ(std::vector<u32>{1}, run(100));
    EXPECT_EQ(0u, pAd->TimerList.count);
}

TEST_F(DriverTimer, UninitialisedOrReleasedTimerDoesNotFire)
{
    VSMPSetTimer(&timer, 10); // this timer was never initialised
    VSMPCancelTimer(&timer, &cancelled);
    EXPECT_EQ(9, cancelled);

    // There is no memory to add the timer to the adapter's list. Such a timer must not run, because nothing would stop
    // it when the adapter closes.
    board.kernel.faults = {.allocation = 1, .consecutive_failures = 3};
    {
        const FwOpenWatch open(pAd);
        init(timer, FALSE);
        EXPECT_FALSE(fw_open_succeeded(pAd)) << "up, and nothing periodic would ever happen";
    }
    VSMPSetTimer(&timer, 10);
    VSMPModTimer(&timer, 10);
    EXPECT_EQ(std::vector<u32>{}, run(100));
    // There is memory again, so the timer must run: otherwise, a running network would never renew its keys.
    VSMPSetTimer(&timer, 10);
    EXPECT_EQ(std::vector<u32>{1}, run(100));
    VSMPReleaseTimer(&timer, &cancelled);

    VSMP_TIMER many[300] = {};
    for (VSMP_TIMER &one : many) {
        init(one, TRUE);
        init(one, TRUE); // the second call must not add the timer to the list again
        VSMPSetTimer(&one, 100);
    }
    EXPECT_EQ(300u, pAd->TimerList.count);
    VSMPReleaseTimer(&many[299], &cancelled); // these two timers are at the ends of the list
    VSMPReleaseTimer(&many[0], &cancelled);
    VSMPCancelTimer(&many[7], &cancelled);
    many[7] = {}; // the record that contains this timer was cleared
    VSMPShowTimerList(pAd);
    EXPECT_EQ(298u, board.kernel.countLogged("timer_lock:"));

    VSMP_AllTimerListRelease(pAd);
    EXPECT_EQ(0u, pAd->TimerList.count);
    VSMPSetTimer(&many[1], 10);
    EXPECT_EQ(std::vector<u32>{}, run(1000));
    EXPECT_TRUE(board.kernel.logged("VSMPSetTimer failed, Timer hasn't been initialize!"));
}
