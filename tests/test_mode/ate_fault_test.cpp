// One fault while a test in test mode runs. If the stop of the test reports success, the access point must work.
// Nothing of the test may stay allocated, and the interface must come up again.
#include "tests/sweep/sweep.h"

#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/test_mode/ate.h"
#include "ql_wifi/test_mode/ate_log.h"
#include "ql_wifi/test_mode/ate_radio.h"
#include "ql_wifi/test_mode/ate_rx.h"
#include "ql_wifi/test_mode/ate_tx.h"

#include <gtest/gtest.h>

namespace {

struct AteScenario : CardScenario {
    VSMP_ADAPTER *adapter() { return VsmpOsGetNetDevPriv(kernel.device("vn0")); }

    // Brings the interface up, then resets kernel.faults. So a test that lets the n-th allocation or mapping fail
    // counts from here on.
    bool openAndResetFaultCounters()
    {
        if (!loadDriver() || !open())
            return false;
        kernel.faults = {};
        return true;
    }

    // True: the test has started, and its stop reports success. If the test doesn't start, the access point must go on
    // working.
    bool runTest()
    {
        VSMP_ADAPTER *pAd = adapter();
        pAd->OS_Handle->ioctl_if_type = IOCTL_IF_TYPE_MAIN;
        const u32 lengths[] = {100, 200}, counts[] = {3, 3};
        const bool started = QL_ATEStart(pAd) == 0;
        EXPECT_TRUE(started || testBssUnlessCardGone()) << "a test that did not begin";
        if (started) { // the fault may make any of these steps fail
            pAd->ATECtrl.Band[0].TxCount = 50;
            ignore_failure(QL_ATESetChannel(pAd, 0, 0, 0));
            QL_ATELogOnOff(pAd, ATE_LOG_TYPE_RXV, ATE_LOG_ON, 10);
            ignore_failure(QL_ATEStartTx(pAd, 0));
            kernel.run(20'000);
            ignore_failure(QL_ATEStopTx(pAd, 0));
            ignore_failure(QL_ATEStartRx(pAd, 0));
            ignore_failure(QL_MPSSetParm(pAd, ATE_MPS_PARAM_PAYLOAD_LEN, 0, lengths));
            ignore_failure(QL_MPSSetParm(pAd, ATE_MPS_PARAM_PKT_CNT, 0, counts));
            ignore_failure(QL_MPSTxStart(pAd, 0));
            kernel.run(1'000);
        }
        return QL_ATEStop(pAd) == 0 && started;
    }
};

Counts count_test_operations()
{
    return countOperationsInChild([] {
        AteScenario life;
        EXPECT_TRUE(life.openAndResetFaultCounters());
        const u64 commands = life.chip().firmware->commands_with_reply, accesses = life.chip().accesses();
        EXPECT_TRUE(life.runTest());
        EXPECT_TRUE(life.testBssUnlessCardGone());
        const kern::Faults seen = life.kernel.faults;
        const u64 commands_with_reply = life.chip().firmware->commands_with_reply - commands,
                  accessed = life.chip().accesses() - accesses;
        life.close();
        return Counts{seen.allocations, seen.mappings, commands_with_reply, accessed, life.kernel.ledger()};
    });
}

void expect_recovery_from_fault(const kern::Ledger &closed, const std::function<void(CardScenario &)> &harm)
{
    AteScenario life;
    ASSERT_TRUE(life.openAndResetFaultCounters());
    harm(life);
    if (life.runTest()) {
        EXPECT_TRUE(life.testBssUnlessCardGone()) << "a stop that reports success";
    }
    if (!life.chip().gone()) {
        life.kernel.faults = {};
        life.chip().firmware->watcher = nullptr;
        EXPECT_TRUE(life.runTest()) << "the next one, without a fault";
        EXPECT_TRUE(life.testBssUnlessCardGone());
    }
    life.close();
    life.chip().violations.clear(); // violations that followed from the fault
    if (!life.chip().gone())
        life.expectOpenAndCloseWithoutFault(closed);
    life.unloadDriverAndExpectNoLeaks();
}

} // namespace

TEST(AteFaults, ApRunsAgainAfterFailedAllocationOrMapping)
{
    const Counts counts = count_test_operations();
    runScenarioSweep(counts.allocations, 20, [&](u64 n) {
        expect_recovery_from_fault(counts.closed, [&](CardScenario &life) { life.kernel.faults.allocation = n; });
    });
    runScenarioSweep(counts.mappings, 10, [&](u64 n) {
        expect_recovery_from_fault(counts.closed, [&](CardScenario &life) { life.kernel.faults.mapping = n; });
    });
}

TEST(AteFaults, ApRunsAgainAfterLateWrongOrMissingCommandResponse)
{
    const Counts counts = count_test_operations();
    const u64 kinds = quirks.size();
    runScenarioSweep(counts.commands * kinds, 30, [&](u64 n) {
        expect_recovery_from_fault(counts.closed, [&](CardScenario &life) {
            set_nth_reply_quirk(*life.chip().firmware, (n + kinds - 1) / kinds, quirks[n % kinds]);
        });
    });
}

TEST(AteFaults, CardRemovalDuringTestLeaksNothing)
{
    const Counts counts = count_test_operations();
    runScenarioSweep(counts.accesses, 20, [&](u64 n) {
        expect_recovery_from_fault(counts.closed, [&](CardScenario &life) { life.chip().vanishAfterAccesses(n); });
    });
}
