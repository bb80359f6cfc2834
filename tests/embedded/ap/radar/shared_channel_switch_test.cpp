// BSSs of one band open, close or change their settings while the band switches its channel.
#include "tests/fixtures/bytes.h"
#include "tests/fixtures/radar_testbed.h"

#include "ql_wifi/mcu/fw_ids.h"
#include "ql_wifi/os/linux/time.h"

#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

namespace {

enum : u8 { ON_CHANNEL = 3, CHANNEL_SWITCH = 37, ERP = 42, HT = 61, WRAPPER = 196 }; // element IDs

// Returns the body of an element in the beacon that the firmware sends for a BSS. Empty: the beacon lacks the element.
Bytes beaconElement(OneCard &card, u32 bss, u8 id)
{
    constexpr std::size_t in_front = 32 + 24 + 12; // length of the descriptor, the 802.11 header and the fixed fields
    const std::span<const u8> frame =
        card.qchip.firmware->asked.beacons[card.pAd->ApCfg.MBSSID[bss].wdev.OmacIdx].frame;
    const auto found = air::element(frame.subspan(std::min(in_front, frame.size())), id);
    return {found.begin(), found.end()};
}

const std::string kTwoOn5G = "BssidNum=2\nSSID1=a\nSSID2=b\nWirelessMode=14\nIEEE80211H=1\nDfsEnable=1\nHT_BW=1\n"
                             "VHT_BW=1\nRDRegion=FCC\nCountryRegionABand=7\n";

struct SharedChannelSwitch : testing::Test {
    RadarTestbed testbed{"Channel=36\n" + kTwoOn5G};

    void SetUp() override
    {
        ASSERT_EQ(0, testbed.open("vn0"));
        ASSERT_EQ(0, testbed.open("vn1"));
        testbed.waitSeconds(1);
    }
    void TearDown() override { testbed.air.watcher.violations.clear(); } // the tests check the beacons themselves
};

} // namespace

TEST_F(SharedChannelSwitch, StartingMainBssCompletesAnnouncedSwitch)
{
    testbed.close("vn0");
    ASSERT_EQ(0, testbed.set("vn1", "Channel=149"));
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.waitSeconds(30);
    EXPECT_EQ(Bytes{149}, beaconElement(testbed, 1, ON_CHANNEL));
    EXPECT_EQ(Bytes{}, beaconElement(testbed, 1, CHANNEL_SWITCH));
}

// The firmware refuses the new channel for the first BSS, and accepts it for the second. The radio is then on the new
// channel, so the band must not restart once more: this would disconnect all stations again.
TEST_F(SharedChannelSwitch, ChannelRefusedForFirstBssDisconnectsStationsOnlyOnce)
{
    Station &phone = testbed.station("phone");
    phone.behaviour.channels = {149};
    for (const char *command : {"Channel=149", "SSID=a"}) {
        testbed.kernel.log.clear();
        testbed.qchip.firmware->setReplyQuirk(EXT_CMD_ID_CHANNEL_SWITCH, {.times = 2, .status = 1});
        ASSERT_EQ(0, testbed.set("vn0", command));
        for (u32 i = 0; i < 30 && !phone.join("a"); i++)
            testbed.wait(100);
        ASSERT_TRUE(phone.joined()) << command;
        ASSERT_TRUE(testbed.kernel.logged("the firmware did not switch to channel")) << command;
        testbed.waitSeconds(3);
        EXPECT_TRUE(phone.joined()) << command;
    }
}

TEST_F(SharedChannelSwitch, CacRunsThoughMainBssReopens)
{
    ASSERT_EQ(0, testbed.set("vn0", "Channel=100"));
    testbed.wait(50);
    testbed.close("vn0");
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.waitSeconds(10);
    EXPECT_EQ("", testbed.wrong);
}

TEST_F(SharedChannelSwitch, AnnouncesBandwidthOfEachNetwork)
{
    ASSERT_EQ(0, testbed.set("vn1", "VhtBw=0"));
    ASSERT_EQ(0, testbed.set("vn0", "Channel=149"));
    for (const u32 bss : {0u, 1u}) {
        const Bytes wrapper = beaconElement(testbed, bss, WRAPPER);
        ASSERT_LT(4u, wrapper.size());
        EXPECT_EQ((Bytes{194, 3, u8(bss == 0), u8(bss == 0 ? 155 : 0)}), Bytes(wrapper.begin(), wrapper.begin() + 4));
    }
}

TEST_F(SharedChannelSwitch, CoexistenceRescanDoesNotSkipCac)
{
    ASSERT_EQ(0, testbed.set("vn0", "Channel=52"));
    testbed.wait(20);
    testbed.set("vn0", "AP2040Rescan=1");
    testbed.waitSeconds(10);
    EXPECT_EQ("", testbed.wrong);
}

TEST_F(SharedChannelSwitch, CountdownRunsOnOldChannel)
{
    for (u8 channel = 36; channel <= 165; channel++)
        testbed.air.busy[channel] = channel < 149 ? 50 : 5;
    ASSERT_EQ(0, testbed.set("vn0", "AutoChannelSel=3"));
    testbed.waitSeconds(8);
    EXPECT_EQ(149, testbed.channel());
    EXPECT_EQ(std::vector<std::string>{}, std::exchange(testbed.qchip.violations, {}));
}

// The BSS that starts is configured for 80 MHz. The channel of the BSS that is already up has no room for this width.
TEST_F(SharedChannelSwitch, StartingWideBssKeepsChannelOfOtherBsses)
{
    testbed.close("vn1"); // this BSS has 80 MHz
    ASSERT_EQ(0, testbed.set("vn0", "HtBw=0"));
    ASSERT_EQ(0, testbed.set("vn0", "Channel=165"));
    testbed.waitSeconds(3);
    ASSERT_EQ(0, testbed.open("vn1"));
    testbed.waitSeconds(1);
    EXPECT_EQ(165, testbed.channel());
    EXPECT_TRUE(testbed.station("phone").join("b"));

    ASSERT_EQ(0, testbed.set("vn1", "VhtBw=2")); // 160 MHz
    ASSERT_EQ(0, testbed.set("vn0", "Channel=149"));
    testbed.waitSeconds(3);
    EXPECT_EQ(149, testbed.channel());
}

// A BSS changes from 2.4 GHz to 5 GHz while the 5 GHz band announces a switch to channel 149. No beacon may name
// channel 149 as the BSS's own channel before the radio is there.
TEST(WirelessModeChange, CompletesAnnouncedSwitchOfJoinedBand)
{
    Testbed testbed("BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nSSID=two;five\nCountryRegionABand=7\n"
                    "IEEE80211H=1\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    ASSERT_EQ(0, testbed.open("vn1"));
    ASSERT_EQ(0, testbed.set("vn1", "Channel=149"));
    testbed.wait(100);
    ASSERT_EQ(0, testbed.set("vn0", "WirelessMode=14"));
    EXPECT_TRUE(testbed.station("phone").join("two"));
    EXPECT_EQ(149, testbed.station("phone").channel());
}

TEST(ZeroWait, StartingMainBssDoesNotStopCac)
{
    RadarTestbed testbed("DfsZeroWait=1\nChannel=52\n" + kTwoOn5G);
    ASSERT_EQ(0, testbed.open("vn0")); // also creates the device vn1
    testbed.close("vn0");
    ASSERT_EQ(0, testbed.open("vn1"));
    testbed.waitSeconds(20);
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.waitSeconds(120);
    EXPECT_EQ(0, testbed.qchip.firmware->asked.background.channel);
    EXPECT_EQ(52, testbed.channel());
}

// Ticks wrap after 497 days.
TEST(Protection, EndsAfterNeighbourApLeftThoughTicksWrap)
{
    Testbed testbed("SSID=ci\nWirelessMode=9\nChannel=6\nHT_BSSCoexistence=0\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.wait(2000);
    constexpr u32 days_250 = 250u * 24 * 3600 * OS_HZ;
    testbed.pAd->ApCfg.LegacyBssSeenTime = testbed.pAd->ApCfg.NonHtBssSeenTime[0] = testbed.pAd->Mlme.Now32 - days_250;
    testbed.wait(2000);
    EXPECT_EQ(Bytes{0}, beaconElement(testbed, 0, ERP));
    const Bytes operation = beaconElement(testbed, 0, HT);
    ASSERT_LT(2u, operation.size());
    EXPECT_EQ(0, operation[2] & 3) << "HT protection";
}

// A command restarts the band while radar is reported. The card must not send on the channel with radar, nor on a new
// channel without a CAC.
TEST(SharedRadar, BandLeavesRadarChannelDespiteBandRestart)
{
    for (const char *command : {"SSID=ci", "Channel=60", "HtBw=0"})
        for (const u64 ms : {0, 1, 3, 8, 20, 50, 120, 300}) {
            RadarTestbed testbed("Channel=52\n" + kTwoOn5G);
            ASSERT_EQ((std::pair{0, 0}), (std::pair{testbed.open("vn0"), testbed.open("vn1")}));
            testbed.waitSeconds(70);
            ASSERT_TRUE(testbed.beaconsAfterOneSecond());
            testbed.qchip.scheduleAction(ms * MS, [&] { testbed.radar(); });
            testbed.set("vn0", command);
            testbed.waitSeconds(75);
            EXPECT_EQ("", testbed.wrong) << command << " " << ms << " ms";
            EXPECT_TRUE(testbed.beaconsAfterOneSecond()) << command << " " << ms << " ms";
            testbed.air.watcher.violations.clear();
        }
}
