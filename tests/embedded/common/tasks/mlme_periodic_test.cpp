#include "tests/fixtures/bare_adapter.h"
#include "tests/fixtures/one_card.h"

#include "ql_wifi/embedded/common/tasks/mlme_periodic.h"
#include "ql_wifi/embedded/common/tasks/state_machine.h"

#include <gtest/gtest.h>

static u32 cac_end_messages;

// On a free channel the CAC takes its full time. During the channel's non-occupancy period, the CAC does not advance.
// The end of the CAC queues a message without waking the management task, so the periodic timer must wake it.
TEST(MlmePeriodic, CacTakesItsFullTimeAndNeverEndsInNonOccupancy)
{
    OneCard card{{.profile = "Channel=52\nWirelessMode=14\nIEEE80211H=1\n"}};
    VSMP_ADAPTER *pAd = card.pAd;
    ASSERT_EQ(0, card.open("vn0"));
    StateMachineInit(
        &pAd->Mlme.DfsMachine, pAd->Mlme.ActFunc, DFS_ST_NUM, DFS_MSG_NUM,
        [](VSMP_ADAPTER *, MLME_QUEUE_ELEM *elem) { cac_end_messages += elem->MsgType == DFS_MSG_CAC_END_UPDATE; }, 0,
        0);
    pAd->RateAdaptInterval = 50; // ms; a value below the periodic timer's 100 ms must not cause a division by 0
    CHANNEL_ENTRY *channel = pAd->ChannelList;
    while (channel->Channel != 52)
        ASSERT_LT(++channel, pAd->ChannelList + pAd->ChannelListNum);

    pAd->Dot11_H = {.RDMode = RD_SILENCE_MODE, .ChMovingTime = 60};
    channel->NonOccupancy = 1800;
    card.kernel.run(100'000'000);
    EXPECT_EQ(0, pAd->Dot11_H.RDCount);

    channel->NonOccupancy = 0;
    card.kernel.run(60'500'000);
    EXPECT_EQ(RD_SILENCE_MODE, pAd->Dot11_H.RDMode);
    EXPECT_EQ(0u, cac_end_messages);
    card.kernel.run(2'000'000);
    EXPECT_EQ(RD_NORMAL_MODE, pAd->Dot11_H.RDMode);
    EXPECT_EQ(1u, cac_end_messages);
}

TEST(MlmePeriodic, ChannelQualityComesFromRssiAndErrors)
{
    BareAdapter board;
    VSMP_ADAPTER *pAd = board.pAd;
    pAd->OpMode = OPMODE_AP;
    pAd->Antenna = 0x22;
    const struct {
        s8 rssi[2];
        u32 sent, retried, failed, broken;
        u8 quality;
    } cases[] = {
        {{-60, -39}, 0, 0, 0, 0, 100},
        {{-91, -95}, 0, 50, 50, 9, 0},
        {{-91, -95}, 4, 0, 0, 0, 50},
        {{-65, -70}, 75, 20, 5, 0, 67},
        // the second receive path has no RSSI (0)
        {{-60, 0}, 9, 0, 0, 0, 100},
    };
    for (const auto &c : cases) {
        MAC_TABLE_ENTRY entry{.wdev = &pAd->ApCfg.MBSSID[0].wdev,
                              .OneSecTxNoRetryOkCount = c.sent,
                              .OneSecTxRetryOkCount = c.retried,
                              .OneSecTxFailCount = c.failed,
                              .LastRssi = {c.rssi[0], c.rssi[1]}};
        pAd->OneSecRxFcsErrCnt = c.broken;
        MlmeCalculateChannelQuality(pAd, &entry);
        EXPECT_EQ(c.quality, entry.ChannelQuality) << int(c.rssi[0]) << " dBm";
    }
}
