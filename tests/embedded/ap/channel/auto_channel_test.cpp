// Automatic channel selection: when the access point starts, by command, and by timer.
#include "tests/embedded/ap/client/root_ap_testbed.h"
#include "tests/fixtures/testbed.h"

#include "ql_wifi/embedded/ap/channel/auto_channel_rules.h"

#include "platform/air/access_point.h"
#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

namespace {

std::vector<CHANNELINFO> measuredChannels(std::initializer_list<u8> numbers)
{
    std::vector<CHANNELINFO> channels;
    for (u8 number : numbers)
        channels.push_back({.PrimChannel = number, .CenChannel = number, .BwCap = 1, .Measured = 1});
    return channels;
}
std::vector<CHANNELINFO> measured2GChannels() { return measuredChannels({1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13}); }

const air::Address NEIGHBOUR{0x02, 0xAA, 0, 0, 0, 1}, OTHER{0x02, 0xAA, 0, 0, 0, 2};

// Makes the channel `quiet` 5 % busy, and each other channel of its band 50 %.
void setQuietChannel(Testbed &testbed, u8 quiet)
{
    constexpr u8 last_2g = 14;
    for (u8 channel = 1; channel <= 165; channel++)
        if ((channel > last_2g) == (quiet > last_2g))
            testbed.air.busy[channel] = channel == quiet ? 5 : 50;
}

} // namespace

TEST(ChannelChoice, ChannelWithFewestAccessPointsWins)
{
    std::vector<CHANNELINFO> one = measured2GChannels();
    one[5].ApCnt = 1;
    EXPECT_EQ(1, choose_channel_by_ap_count({.channels = one}));
    std::vector<u32> dirt;
    for (const CHANNELINFO &info : one)
        dirt.push_back(info.Dirty);
    EXPECT_EQ((std::vector<u32>{0, 1, 1, 1, 1, 30, 1, 1, 1, 1, 0, 0, 0}), dirt);

    std::vector<CHANNELINFO> full = measuredChannels({36, 40, 44});
    full[0].ApCnt = 3;
    full[1].ApCnt = full[2].ApCnt = 1;
    EXPECT_EQ(40, choose_channel_by_ap_count({.channels = full, .is_5g = 1}));

    std::vector<CHANNELINFO> barred = measured2GChannels();
    for (CHANNELINFO &info : barred)
        info.SkipList = 1;
    EXPECT_EQ(13, choose_channel_by_ap_count({.channels = barred}));
    EXPECT_EQ(0, choose_channel_by_ap_count({}));
}

TEST(ChannelChoice, NeighbourApsAndFalseCcaAreAvoided)
{
    std::vector<CHANNELINFO> channels = measured2GChannels();
    const BSSINFO wide{.Channel = 1, .ExtChOffset = 1, .Rssi = -50};
    EXPECT_EQ(10, choose_channel_by_false_cca({.channels = channels, .heard = {&wide, 1}}));
    EXPECT_EQ(70, channels[0].Dirty);
    EXPECT_EQ(32, channels[1].Dirty);
    EXPECT_EQ(4, channels[8].Dirty);

    std::vector<CHANNELINFO> fooled = measuredChannels({36, 40, 44, 48, 165});
    for (CHANNELINFO &info : fooled)
        info.FalseCCA = info.PrimChannel == 44 ? 200 : 300;
    EXPECT_EQ(44, choose_channel_by_false_cca({.channels = fooled, .is_5g = 1, .is_40mhz_configured = 1}));
}

TEST(ChannelChoice, WideChannelIsRatedByItsBusiestSubchannel)
{
    std::vector<CHANNELINFO> channels = measuredChannels({36, 40, 44, 48, 149, 153});
    const u32 busy[] = {10, 900, 300, 200, 400, 350};
    for (u32 i = 0; i < channels.size(); i++) {
        channels[i].CenChannel = u8(channels[i & ~1u].PrimChannel + 2);
        channels[i].chanbusytime = busy[i];
    }
    EXPECT_EQ(48, choose_channel_by_busy_time({.channels = channels, .is_5g = 1}, false).channel);
    const BUSY_TIME_CHOICE split = choose_channel_by_busy_time({.channels = channels, .is_5g = 1}, true);
    EXPECT_EQ(48, split.channel);
    EXPECT_EQ(155, split.second_centre);
    channels[3].SkipChannel = channels[2].SkipChannel = 1;
    EXPECT_EQ(153, choose_channel_by_busy_time({.channels = channels, .is_5g = 1}, false).channel);
    channels[0].Measured = channels[1].Measured = 0;
    channels[0].chanbusytime = channels[1].chanbusytime = 0;
    EXPECT_EQ(153, choose_channel_by_busy_time({.channels = channels, .is_5g = 1}, false).channel)
        << "channels that were not measured only seem quiet";
}

TEST(AutoChannel, StartsOnChannelWithoutNeighbourAps)
{
    Testbed testbed("SSID=ci\nWirelessMode=9\nChannel=0\nAutoChannelSelect=1\nHT_BW=0\nHT_BSSCoexistence=0\n");
    air::AccessPoint first{testbed.air, 1, air::makeBeacon(NEIGHBOUR, "next door", 1)};
    air::AccessPoint second{testbed.air, 6, air::makeBeacon(OTHER, "upstairs", 6)};
    ASSERT_EQ(0, testbed.open("vn0"));
    EXPECT_EQ(11, testbed.pAd->ApCfg.MBSSID[0].wdev.channel);
    EXPECT_EQ(2, testbed.pAd->AutoChCtrl.BssNr);
    EXPECT_TRUE(testbed.station("phone").join("ci"));
}

TEST(AutoChannel, EachBandGetsItsOwnChannel)
{
    for (const char *channels : {"Channel=0;0\n", "Channel=0\n"}) {
        Testbed testbed("BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nAutoChannelSelect=3\nHT_BW=1\nVHT_BW=1\n"
                        "CountryRegionABand=7\nAutoChannelSkipList=36\nHT_BSSCoexistence=0\n" +
                        std::string(channels));
        setQuietChannel(testbed, 8);
        setQuietChannel(testbed, 153);
        for (const u8 channel : {36, 40, 44, 48})
            testbed.air.busy[channel] = 20;
        for (const u8 channel : {52, 56, 60, 64})
            testbed.air.busy[channel] = 40;
        ASSERT_EQ(0, testbed.open("vn0"));
        EXPECT_EQ(8, testbed.pAd->ApCfg.MBSSID[0].wdev.channel) << channels;
        // The driver rates an 80 MHz channel by its busiest 20 MHz, and skips it if it includes an excluded channel,
        // here 36. Channel 153 is the quietest, but its neighbours are busier than channels 52 to 64.
        EXPECT_EQ(52, testbed.pAd->ApCfg.MBSSID[1].wdev.channel) << channels;
    }
}

TEST(AutoChannel, SwitchesToQuietestChannelByCommandAndTimer)
{
    Testbed testbed("SSID=ci\nWirelessMode=9\nChannel=1\nHT_BW=0\nHT_BSSCoexistence=0\nAutoChannelSkipList=3\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    const u8 &channel = testbed.pAd->ApCfg.MBSSID[0].wdev.channel;
    setQuietChannel(testbed, 9);
    EXPECT_NE(0, testbed.set("vn0", "AutoChannelSel=4"));
    EXPECT_EQ(0, testbed.set("vn0", "AutoChannelSel=3"));
    EXPECT_NE(0, testbed.set("vn0", "AutoChannelSel=1")) << "one is on its way";
    EXPECT_EQ(3u, testbed.pAd->ApCfg.AutoChannelAlg) << "and goes on by its own rules";
    testbed.wait(5000);
    EXPECT_EQ(9, channel);
    EXPECT_FALSE(testbed.pAd->ApScanRunning);
    Station &phone = testbed.station("phone");
    EXPECT_TRUE(phone.join("ci"));

    // The timer doesn't switch the channel while a station is associated. When the timer expires after the station has
    // left, the channel is switched.
    setQuietChannel(testbed, 3);
    testbed.set("vn0", "ACSCheckTime=1");
    testbed.pAd->ApCfg.ACSCheckTime[0] = 10;
    testbed.wait(15000);
    EXPECT_EQ(9, channel);
    phone.leave();
    setQuietChannel(testbed, 4);
    testbed.wait(15000);
    EXPECT_EQ(4, channel);

    // AutoChannelSel=1 selects a channel by the number of access points.
    air::AccessPoint here{testbed.air, 1, air::makeBeacon(NEIGHBOUR, "next door", 1)};
    testbed.set("vn0", "ACSCheckTime=0");
    testbed.set("vn0", "AutoChannelSel=1");
    testbed.wait(10000);
    EXPECT_EQ(6, channel);
    EXPECT_TRUE(phone.join("ci"));
}

// A repeater must stay on the channel of its root access point, also while the root access point restarts. On another
// channel, the repeater would have no connection to the internet.
TEST(AutoChannel, RepeaterStaysOnChannelOfRootAp)
{
    for (const bool is_away : {false, true})
        for (const char *command : {"AutoChannelSel=1", "AutoChannelSel=3", "bgndscan=3"}) {
            RootApTestbed testbed({.ssid = "next door"}, 149);
            ASSERT_TRUE(testbed.join());
            testbed.root.silent = is_away;
            testbed.wait(30'000);
            EXPECT_EQ(0, testbed.set("vn0", command));
            testbed.wait(15'000);
            if (std::exchange(testbed.root.silent, false))
                testbed.root.removeAllClients();
            EXPECT_TRUE(testbed.waitUntilLinkUp()) << command << (is_away ? " while it starts anew" : "");
            EXPECT_TRUE(testbed.station("phone").join("ci")) << command;
        }
}

// The root access point has been silent for more than ten minutes, so the band may leave its channel. The scan for a
// better channel must not count as a beacon of the root access point. Otherwise the band would never switch.
TEST(AutoChannel, RepeaterSwitchesChannelAfterRootApVanished)
{
    RootApTestbed testbed({.ssid = "next door"}, 36);
    ASSERT_TRUE(testbed.join());
    testbed.root.silent = true;
    testbed.air.busy[36] = 90;
    testbed.wait(11 * 60'000);
    const u8 &channel = testbed.pAd->ApCfg.MBSSID[0].wdev.channel;
    EXPECT_EQ(0, testbed.set("apcli0", "AutoChannelSel=3"));
    testbed.wait(15'000);
    EXPECT_EQ(36, channel) << "a link only stores it";
    EXPECT_EQ(0, testbed.set("vn0", "AutoChannelSel=3"));
    testbed.wait(15'000);
    EXPECT_NE(36, channel);
}

TEST(AutoChannel, InvalidObssScanParametersAreNotStored)
{
    Testbed testbed;
    ASSERT_EQ(0, testbed.open("vn0"));
    const COMMON_CONFIG &cfg = testbed.pAd->CommonCfg;
    testbed.set("vn0", "OBSSScanParam=30-20-400-300-40-6-26");
    testbed.set("vn0", "OBSSScanParam=4-10-200-200-20-5-25");
    EXPECT_EQ(30, cfg.Dot11OBssScanPassiveDwell);
    EXPECT_EQ(10, cfg.Dot11OBssScanActiveDwell);
    EXPECT_EQ(1000, cfg.Dot11BssWidthChanTranDelay);
    testbed.set("vn0", "OBSSScanParam=30-20-400-300-40-6");
    EXPECT_EQ(20, cfg.Dot11OBssScanPassiveDwell);
    EXPECT_EQ(1500, cfg.Dot11BssWidthChanTranDelay);
}

TEST(AutoChannel, PartialScanReturnsToOperatingChannel)
{
    Testbed testbed("SSID=ci\nWirelessMode=9\nChannel=3\nHT_BW=1\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    const u8 centre = testbed.pAd->TunedChannel[0];
    EXPECT_EQ(0, testbed.set("vn0", "AP2040Rescan=1"));
    EXPECT_EQ(centre, testbed.pAd->TunedChannel[0]);
    testbed.wait(100);
    EXPECT_TRUE(testbed.qchip.firmware->asked.beacons[0].enabled);
    testbed.set("vn0", "PartialScan=1");
    testbed.wait(20000);
    testbed.set("vn0", "PartialScan=0");
    testbed.wait(2000);
    EXPECT_EQ(centre, testbed.pAd->TunedChannel[0]);
    EXPECT_TRUE(testbed.station("phone").join("ci"));
}
