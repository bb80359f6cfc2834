// Injects one or two faults at any moment, from loading the driver until the interface is down again. If bringing the
// interface up reports success, the interface must work. Nothing may leak, and the interface must come up again.
#include "tests/sweep/sweep.h"

#include "tests/fixtures/child_process.h"

#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

#include <random>

namespace {

void expectCardRecoversFromFault(const kern::Ledger &closed, const std::function<void(CardScenario &)> &harm)
{
    CardScenario scenario;
    harm(scenario);
    scenario.runCardLifecycle();
    scenario.chip().violations.clear(); // violations that followed from the fault
    scenario.expectOpenAndCloseWithoutFault(closed);
    scenario.unloadDriverAndExpectNoLeaks();
}

} // namespace

// Interface up takes less than 2 s. A longer time would show that the driver waits for replies that never come.
TEST(InterfaceUp, LogsItsStagesInOrder)
{
    Board board({.debug = 3});
    ASSERT_EQ(0, board.open("vn0"));
    board.kernel.run(20'000);
    std::size_t at = 0;
    const std::vector<kern::LogLine> &log = board.kernel.log;
    for (const char *stage :
         {"Success to clear FW Own", "Top Init Done!", "Hif Init Done!", "load Rom Patch SUCCESS", "load fw SUCCESS",
          "MCU Init Done!", "E2PROM MAC: =00:51:4c:52:90:10", "EEPROM Init Done!", "MAC Init Done!", "PHY Init Done!",
          "AsicDevInfoUpdate(): Set OwnMac=00:51:4c:52:90:10", "<==== ql_wifi_init, Status=0"}) {
        while (at < log.size() && log[at].text.find(stage) == std::string::npos)
            at++;
        EXPECT_LT(at, log.size()) << stage << " is missing, or comes too early";
    }
    EXPECT_LT(board.chip().now(), 2'000'000u);
    EXPECT_EQ(std::vector<std::string>{}, board.chip().firmware->refusals);
    EXPECT_EQ(0, board.close("vn0"));
}

TEST(InterfaceUp, RepeatedUpAndDownLeaksNothing)
{
    CardScenario scenario;
    ASSERT_TRUE(scenario.loadDriver());
    const auto once = [&] {
        // Each round begins at a full second, so that periodic work occurs at the same points of each round.
        scenario.kernel.run(1'000'000 - scenario.chip().now() % 1'000'000);
        const u64 commands = scenario.chip().firmware->commands_with_reply, start = scenario.chip().now();
        scenario.kernel.faults = {};
        EXPECT_TRUE(scenario.open());
        EXPECT_TRUE(scenario.testBssUnlessCardGone());
        const kern::Ledger open = scenario.kernel.ledger();
        scenario.exchangeFramesAndShowEeprom();
        scenario.close();
        return std::tuple{open,
                          scenario.kernel.ledger(),
                          scenario.kernel.faults.allocations,
                          scenario.kernel.faults.mappings,
                          scenario.chip().firmware->commands_with_reply - commands,
                          (scenario.chip().now() - start) / 100'000};
    };
    once(); // the first round also allocates what stays until the driver is unloaded
    const auto second = once();
    for (int n = 3; n <= 10; n++)
        EXPECT_EQ(second, once()) << n;
    scenario.unloadDriverAndExpectNoLeaks();
}

TEST(Sweep, InterfaceComesUpAfterAFailedAllocation)
{
    const Counts counts = countOperationsWithoutFault();
    runScenarioSweep(counts.allocations, 30, [&](u64 n) {
        expectCardRecoversFromFault(counts.closed,
                                    [&](CardScenario &scenario) { scenario.kernel.faults.allocation = n; });
    });
}

TEST(Sweep, InterfaceComesUpAfterAFailedDmaMapping)
{
    const Counts counts = countOperationsWithoutFault();
    runScenarioSweep(counts.mappings, 20, [&](u64 n) {
        expectCardRecoversFromFault(counts.closed, [&](CardScenario &scenario) { scenario.kernel.faults.mapping = n; });
    });
}

TEST(Sweep, InterfaceComesUpAfterALateWrongOrMissingReply)
{
    const Counts counts = countOperationsWithoutFault();
    const u64 kinds = quirks.size();
    runScenarioSweep(counts.commands * kinds, 35, [&](u64 n) {
        expectCardRecoversFromFault(counts.closed, [&](CardScenario &scenario) {
            set_nth_reply_quirk(*scenario.chip().firmware, (n + kinds - 1) / kinds, quirks[n % kinds]);
        });
    });
}

// Two faults together may show errors that a single fault doesn't. The random seed chooses both faults. It is also the
// number that a failed scenario prints.
TEST(Sweep, InterfaceComesUpAfterTwoFaults)
{
    const Counts counts = countOperationsWithoutFault();
    runScenarioSweep(10'000, 40, [&](u64 seed) {
        std::mt19937_64 random(seed);
        const auto moment = [&](u64 last) { return 1 + random() % last; };
        std::string what = "seed " + std::to_string(seed);
        const auto harm = [&](CardScenario &scenario, u64 kind) {
            const u64 n = moment(kind == 0 ? counts.allocations : kind == 1 ? counts.mappings : counts.commands);
            const u64 manner = random() % quirks.size();
            what += kind == 0 ? ", allocation " : kind == 1 ? ", mapping " : ", command ";
            what += std::to_string(n) + (kind > 1 ? " in manner " + std::to_string(manner) : "");
            if (kind == 0)
                scenario.kernel.faults.allocation = n;
            else if (kind == 1)
                scenario.kernel.faults.mapping = n;
            else
                set_nth_reply_quirk(*scenario.chip().firmware, n, quirks[manner]);
        };
        const u64 first = random() % 4;
        expectCardRecoversFromFault(counts.closed, [&](CardScenario &scenario) {
            harm(scenario, first);
            // kernel.faults holds only one failing allocation and one failing mapping. So after such a fault, the
            // second fault is of another kind.
            harm(scenario, first < 2 ? first + 1 : random() % 4);
        });
        if (failed_since_fork())
            ADD_FAILURE() << what;
    });
}

TEST(Sweep, CardRemovalAtAnyMomentLeaksNothing)
{
    // number of register accesses while the driver is being loaded. The first sweep removes the card at each of them
    constexpr u64 probe = 12;
    const auto gone = [](u64 n) {
        CardScenario scenario;
        scenario.chip().vanishAfterAccesses(n);
        scenario.runCardLifecycle();
        scenario.chip().violations.clear();
        scenario.unloadDriverAndExpectNoLeaks();
    };
    runScenarioSweep(probe, probe, gone);
    runScenarioSweep(countOperationsWithoutFault().accesses, 40, gone);
}

TEST(Sweep, FramesPassWithInterruptsAtRandomMoments)
{
    const Counts counts = countOperationsWithoutFault();
    runScenarioSweep(100, 20, [&](u64 seed) {
        CardScenario scenario(true, seed);
        ASSERT_TRUE(scenario.loadDriver());
        ASSERT_TRUE(scenario.open());
        EXPECT_TRUE(scenario.testBssUnlessCardGone());
        scenario.exchangeFramesAndShowEeprom();
        EXPECT_EQ(std::vector<std::string>{}, scenario.chip().firmware->refusals);
        scenario.close();
        scenario.expectOpenAndCloseWithoutFault(counts.closed);
        scenario.unloadDriverAndExpectNoLeaks();
    });
}
