// TXOP bursts of the best-effort queue: the driver stops them while other queues are busy, and requests them when other
// devices occupy much of the channel's time.
#include "ql_wifi/embedded/common/transmit/wmm_tuning.h"

#include "ql_wifi/embedded/common/hw_requests/request_thread.h"
#include "tests/fixtures/one_card.h"

#include <gtest/gtest.h>

struct TxBurst : testing::Test {
    OneCard card;
    VSMP_ADAPTER *pAd = card.pAd;
    WDEV &wdev = pAd->ApCfg.MBSSID[0].wdev;

    void SetUp() override { ASSERT_EQ(0, card.open("vn0")); }
    void TearDown() override { EXPECT_EQ(0, card.close("vn0")); }
    u32 requestedTxBurstPrios()
    {
        card.kernel.run(20'000);
        return wdev.asked.TxBurstPrios;
    }
};

TEST_F(TxBurst, BestEffortBurstsStopWhileOtherQueuesAreBusy)
{
    constexpr u32 threshold = 50, prio = 1 << 8;
    const struct {
        u32 packets;
        bool forbidden;
    } seconds[] = {{50, false}, {51, true}, {51, true}, {50, false}, {0, false}, {1000, true}};
    for (const auto &second : seconds) {
        pAd->WmmTrafficCount = second.packets;
        ql_dynamic_wmm_be_tx_op(pAd, threshold);
        EXPECT_EQ(second.forbidden ? prio : 0u, requestedTxBurstPrios() & prio) << second.packets;
        EXPECT_EQ(0u, pAd->WmmTrafficCount);
    }
    EXPECT_EQ(8, query_tx_burst_prio(pAd, &wdev));
    wdev.asked.TxBurstPrios = 0xC;
    EXPECT_EQ(3, query_tx_burst_prio(pAd, &wdev));
}

TEST_F(TxBurst, InterferenceRequestsBestEffortBursts)
{
    constexpr u32 prio = 1 << 7;
    const struct {
        // Airtime in percent of a second. others: frames of other BSSs; tx, rx: own frames; energy: signals above the
        // energy detection threshold.
        u32 others, tx, rx, energy;
        bool disturbed;
    } seconds[] = {
        {40, 57, 3, 0, false}, {41, 48, 2, 0, true},  {41, 40, 10, 0, false},
        {0, 48, 2, 41, true},  {85, 15, 0, 0, false},
    };
    for (const auto &second : seconds) {
        MIB_SECOND_BUCKET &seen = pAd->OneSecMibBucket;
        seen.OBSSAirtime[0] = 10000 * second.others;
        seen.MyTxAirtime[0] = 10000 * second.tx;
        seen.MyRxAirtime[0] = 10000 * second.rx;
        seen.EDCCAtime[0] = 10000 * second.energy;
        CCI_ACI_scenario_maintain(pAd);
        EXPECT_EQ(second.disturbed ? prio : 0u, requestedTxBurstPrios() & prio) << second.others << ' ' << second.tx;
    }
}
