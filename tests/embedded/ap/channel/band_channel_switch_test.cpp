// Channel switches of a band with two BSSs, by command, automatic selection and radar, and the CACs that they need.
#include "tests/fixtures/radar_testbed.h"

#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/mcu/fw_ids.h"

#include "platform/air/access_point.h"
#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

#include <optional>

namespace {

const std::string kTwo = "BssidNum=2\nSSID1=a\nSSID2=b\nCountryRegion=1\nCountryRegionABand=1\n",
                  kRadar = kTwo + "IEEE80211H=1\nDfsEnable=1\nRDRegion=CE\n",
                  kZeroWait = kRadar + "WirelessMode=14\nDfsZeroWait=1\nChannel=36\n";

struct ZeroWaitSwitch : testing::Test {
    std::optional<RadarTestbed> testbed{kZeroWait};
    void SetUp() override
    {
        ASSERT_EQ(0, testbed->open("vn0"));
        ASSERT_EQ(0, testbed->open("vn1"));
        testbed->waitSeconds(5);
    }
    void TearDown() override { EXPECT_EQ("", testbed->wrong); }
};

} // namespace

TEST(ChannelSwitch, EachNetworkKeepsItsWirelessMode)
{
    const std::string two = kTwo + "WirelessMode=9;0\n", five = kRadar + "WirelessMode=14;2\n";
    const struct {
        std::string profile;
        const char *command;
        u32 seconds;
        u8 own; // PhyMode that the second BSS must keep: WMODE_*
    } cases[] = {
        {two + "Channel=6\n", "Channel=11", 2, 0x06},
        {two + "Channel=6\n", "AutoChannelSel=3", 20, 0x06},
        {five + "Channel=100\n", "RDDReport=0", 5, 0x01},
        // the second receive path does the CAC while the BSSs transmit
        {five + "Channel=36\nDfsZeroWait=1\n", "Channel=100", 90, 0x01},
    };
    for (const auto &c : cases) {
        OneCard card({.profile = c.profile});
        ASSERT_EQ(0, card.open("vn0"));
        ASSERT_EQ(0, card.open("vn1"));
        card.kernel.run(80 * SECOND);
        EXPECT_EQ(0, card.set("vn0", c.command));
        card.kernel.run(c.seconds * SECOND);
        EXPECT_EQ(c.own, card.pAd->ApCfg.MBSSID[1].wdev.PhyMode) << c.profile << c.command;
    }
}

TEST_F(ZeroWaitSwitch, NewTargetChannelNeedsItsOwnCac)
{
    ASSERT_EQ(0, testbed->set("vn0", "Channel=100"));
    const u8 &state = testbed->pAd->DfsParameter.ZeroWaitState;
    for (u32 i = 0; i < 2000 && state != DFS_OFF_CHNL_CAC_TIMEOUT; i++) {
        testbed->wait(50);
        testbed->updateListeningTimes();
    }
    ASSERT_EQ(DFS_OFF_CHNL_CAC_TIMEOUT, state); // the CAC has ended, and the channel switch follows
    testbed->set("vn0", "Channel=108");
    testbed->waitSeconds(90);
    EXPECT_EQ(108, testbed->channel());
}

TEST_F(ZeroWaitSwitch, CompletesThoughMainBssIsClosed)
{
    ASSERT_EQ(0, testbed->set("vn1", "Channel=100"));
    testbed->waitSeconds(5);
    testbed->close("vn0");
    testbed->waitSeconds(90);
    ASSERT_EQ(100, testbed->channel());
    u32 may_send = 0;
    testbed->qchip.firmware->watcher = [&](const chip::Command &command) {
        may_send += command.ext == EXT_CMD_ID_MAC_ENABLE_CTRL && command.byte(0) == 2;
    };
    testbed->radar();
    testbed->waitSeconds(30);
    testbed->qchip.firmware->watcher = nullptr;
    EXPECT_NE(100, testbed->channel());
    EXPECT_NE(0u, may_send);
}

TEST(BackgroundScan, SwitchesChannelThoughMainBssIsClosed)
{
    Testbed testbed{kTwo + "WirelessMode=14\nChannel=36\n"};
    ASSERT_EQ(0, testbed.open("vn0"));
    ASSERT_EQ(0, testbed.open("vn1"));
    testbed.close("vn0");
    testbed.wait(2000);
    ASSERT_EQ(0, testbed.set("vn1", "bgndscan=3"));
    testbed.wait(60'000);
    EXPECT_EQ(testbed.pAd->BgndScanCtrl.BestChannel, testbed.qchip.state.bands[0].control_channel);
}

TEST(PartialScan, NeedsInterfaceUpAndEndsWhenItGoesDown)
{
    for (const bool runs : {true, false}) {
        Testbed testbed{kTwo + "WirelessMode=9\nChannel=6\n"};
        air::AccessPoint next_door(testbed.air, 11, air::makeBeacon({2, 0, 0, 0, 0, 9}, "next door", 11));
        ASSERT_EQ(0, testbed.open("vn0"));
        if (runs) {
            ASSERT_EQ(0, testbed.open("vn1"));
        }
        EXPECT_EQ(runs, testbed.set("vn1", "PartialScan=1") == 0);
        testbed.wait(1000);
        if (runs)
            testbed.close("vn1");
        EXPECT_EQ(0, testbed.set("vn1", "PartialScan=0")) << "always works";
        testbed.wait(60'000);
        std::set<air::Address> asked;
        testbed.air.tap = [&](const air::Frame &frame) {
            if (frame.tuned && frame.kind() == air::PROBE_REQUEST)
                asked.insert(frame.address(2));
        };
        EXPECT_EQ(0, testbed.set("vn1", "SiteSurvey=next door"));
        testbed.wait(10'000);
        testbed.air.tap = nullptr;
        EXPECT_EQ(1, testbed.pAd->ScanTab.BssNr) << runs;
        EXPECT_EQ(std::set{testbed.stack("vn0").address()}, asked) << "in the name of the first network that is open";
    }
}

TEST(AutoChannel, SelectionCompletesAnnouncedChannelSwitchFirst)
{
    RadarTestbed testbed{kRadar + "WirelessMode=14\nChannel=36\n"};
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.waitSeconds(1);
    constexpr u8 moves = 37; // element ID of the channel switch announcement
    const u64 begin = kern::now_us();
    u32 late = 0;
    testbed.air.tap = [&](const air::Frame &frame) {
        late += frame.tuned && frame.kind() == air::BEACON && kern::now_us() - begin > 2 * SECOND &&
                !air::element(frame.body().subspan(12), moves).empty();
    };
    ASSERT_EQ(0, testbed.set("vn0", "Channel=100")); // the switch is announced for a second
    testbed.wait(20);
    testbed.set("vn0", "AutoChannelSel=3");
    testbed.waitSeconds(10);
    EXPECT_EQ(0u, late);
}

// --- radar detectors -------------------------------------------------------------------------------------------------
TEST(RadarDetectors, StayOnDuringScanOfOtherBand)
{
    RadarTestbed testbed("BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nSSID1=two\nSSID2=five\nCountryRegionABand=7\n"
                         "HT_BW=1\nVHT_BW=1\nHT_BSSCoexistence=0\nChannel=6;52\nIEEE80211H=1\nDfsEnable=1\n",
                         1);
    ASSERT_EQ(0, testbed.open("vn0"));
    ASSERT_EQ(0, testbed.open("vn1"));
    testbed.waitSeconds(75);
    Station &phone = testbed.station("phone");
    ASSERT_TRUE(phone.join("five"));
    const auto survey = [&](u32 tenths) {
        for (u32 i = 0; i < tenths; i++) {
            testbed.set("vn0", "SiteSurvey="); // starts the next scan as soon as the previous one has ended
            testbed.kernel.run(100 * MS);
            testbed.updateListeningTimes();
        }
    };
    // The detectors are off while the driver sends more than 600 Mbit/s to a station.
    MacTableLookup(testbed.pAd, phone.address().data())->AvgTxBytes = 2000u << 17;
    survey(100);
    testbed.radar();
    survey(150);
    EXPECT_NE(52, testbed.channel());
    EXPECT_EQ("", testbed.wrong);
}

TEST(RadarDetectors, DetectorTestDoesNotStopCac)
{
    RadarTestbed testbed{kRadar + "WirelessMode=14\nChannel=52\n"};
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.waitSeconds(10);
    ASSERT_EQ(0, testbed.set("vn0", "RadarDetectStart=0"));
    // during a detector test, a radar report starts no non-occupancy period
    ASSERT_EQ(0, testbed.set("vn0", "RDDReport=0"));
    testbed.waitSeconds(90);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
    ASSERT_EQ(52, testbed.channel());
    ASSERT_EQ(0, testbed.set("vn0", "RadarDetectStop=0"));
    testbed.waitSeconds(1);
    testbed.radar();
    testbed.waitSeconds(10);
    EXPECT_NE(52, testbed.channel());
    EXPECT_EQ("", testbed.wrong);
}
