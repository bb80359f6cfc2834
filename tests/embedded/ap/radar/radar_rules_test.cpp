// The DFS rules hold whatever else happens: a BSS opens, the root access point switches its channel, a user enters a
// command, or the firmware refuses a command. RadarTestbed checks the rules for each frame that the card sends.
#include "tests/fixtures/radar_testbed.h"

#include "ql_wifi/mcu/fw_ids.h"

#include "platform/air/root_ap.h"
#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

#include <set>

namespace {

const std::string kNarrow = "HT_BW=0\nVHT_BW=0\n", kWide = "HT_BW=1\nVHT_BW=1\n";

struct DfsTestbed : RadarTestbed {
    explicit DfsTestbed(const std::string &profile)
        : RadarTestbed(profile + "SSID=a\nWirelessMode=14\nIEEE80211H=1\nDfsEnable=1\nRDRegion=FCC\nCountryRegion=1\n"
                                 "CountryRegionABand=7\n")
    {
        EXPECT_EQ(0, open("vn0"));
    }
    ~DfsTestbed() { EXPECT_EQ("", wrong.substr(0, 60)); } // prints only the beginning of `wrong`
    void expectSetSucceeds(const char *command) { EXPECT_EQ(0, set("vn0", command)) << command; }
};

} // namespace

TEST(Radar, BandLeavesChannelThoughBssStartsDuringDetection)
{
    for (const char *device : {"vn0", "vn1"}) {
        DfsTestbed testbed(kWide + "BssidNum=2\nSSID1=a\nSSID2=b\nChannel=52\n");
        ASSERT_EQ(0, testbed.open("vn1"));
        testbed.waitSeconds(70);
        ASSERT_TRUE(testbed.beaconsAfterOneSecond());
        testbed.close(device);
        testbed.qchip.scheduleAction(60, [&] { testbed.radar(); });
        testbed.open(device);
        testbed.waitSeconds(75);
        EXPECT_TRUE(testbed.beaconsAfterOneSecond());
        testbed.air.watcher.violations.clear(); // this test is only about DFS, and broken DFS rules are in `wrong`
    }
}

// A command rebuilds the beacons, and their countdown to the channel switch starts again. With a long beacon period,
// the band must still leave its channel within ten seconds.
TEST(Radar, BandLeavesChannelInTenSecondsAtLongBeaconPeriod)
{
    DfsTestbed testbed(kWide + "BeaconPeriod=1000\nChannel=52\n");
    testbed.waitSeconds(75);
    testbed.radar();
    testbed.waitSeconds(5);
    testbed.expectSetSucceeds("DtimPeriod=2");
    testbed.waitSeconds(15);
    EXPECT_NE(52, testbed.channel());
}

// Radar is detected in the middle of a channel switch, when the BSSs stop after the last beacon on the old channel. The
// non-occupancy period must start for the old channel, also if only the upper half of its 160 MHz had radar.
TEST(Radar, DetectionDuringSwitchStartsNonOccupancyOfOldChannel)
{
    for (const char *where : {"VHT_BW=1\nChannel=52\n", "VHT_BW=2\nChannel=36\n"}) {
        DfsTestbed testbed("HT_BW=1\n" + std::string(where));
        testbed.waitSeconds(75);
        testbed.expectSetSucceeds("Channel=100");
        testbed.qchip.firmware->watcher = [&, is_heard = false](const chip::Command &command) mutable {
            if (command.ext == EXT_CMD_ID_DEVINFO_UPDATE && !std::exchange(is_heard, true))
                testbed.radar(52);
        };
        testbed.waitSeconds(75);
        EXPECT_TRUE(testbed.beaconsAfterOneSecond());
        EXPECT_NE(0, testbed.set("vn0", "Channel=52")) << where;
    }
}

TEST(Radar, WideChannelWithNonOccupancyIsRefused)
{
    DfsTestbed testbed(kNarrow + "Channel=60\n");
    testbed.waitSeconds(75);
    testbed.radar();
    testbed.waitSeconds(75);
    for (const char *command : {"Channel=149", "HtBw=1", "VhtBw=1"}) {
        testbed.expectSetSucceeds(command);
        testbed.waitSeconds(3);
    }
    EXPECT_NE(0, testbed.set("vn0", "Channel=52"));
    testbed.waitSeconds(3);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond() && testbed.channel() == 149);
}

TEST(Radar, NonOccupancyCoversOnlyBandwidthOfWirelessMode)
{
    DfsTestbed testbed(kWide + "WirelessMode=8\nChannel=52\n"); // this mode has at most 40 MHz
    testbed.waitSeconds(75);
    testbed.expectSetSucceeds("VhtBw=2");
    testbed.radar();
    testbed.waitSeconds(75);
    EXPECT_EQ(0, testbed.set("vn0", "Channel=60"));
    testbed.waitSeconds(75);
}

TEST(Radar, BssBesideNonOccupancyChannelStaysNarrow)
{
    DfsTestbed testbed(kWide + "BssidNum=2\nSSID1=a\nSSID2=b\nChannel=60\n");
    ASSERT_EQ(0, testbed.open("vn1"));
    testbed.close("vn1");
    testbed.expectSetSucceeds("HtBw=0");
    testbed.waitSeconds(75);
    testbed.radar();
    testbed.waitSeconds(75);
    testbed.expectSetSucceeds("Channel=52");
    testbed.waitSeconds(75);
    ASSERT_EQ(0, testbed.open("vn1")); // its 80 MHz would include channel 60, which radar has closed
    testbed.waitSeconds(75);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
    EXPECT_EQ(0, testbed.set("vn1", "VhtBw=1"));
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
    testbed.waitSeconds(1); // the beacons must not announce 80 MHz either, which the air watcher checks
    EXPECT_EQ(1, testbed.qchip.state.bands[0].bandwidth);

    testbed.expectSetSucceeds("DfsNOPClean=0"); // the non-occupancy period is over, but channel 60 has had no CAC since
    testbed.clearNonOccupancy();
    testbed.expectSetSucceeds("AP2040Rescan=1");
    EXPECT_EQ(1, testbed.qchip.state.bands[0].bandwidth);
    testbed.expectSetSucceeds("HtExtcha=0");
    EXPECT_FALSE(testbed.beaconsAfterOneSecond());
}

// A station on 2.4 GHz requests 20 MHz. When its request expires, only the BSS on 2.4 GHz may announce 40 MHz again. If
// the BSSs on 5 GHz did so, too, their stations would send on a channel in its non-occupancy period.
TEST(Radar, CoexistenceOnOtherBandDoesNotEndNonOccupancy)
{
    RadarTestbed testbed(kWide + "BssidNum=3\nDBDC_MODE=1\nWirelessMode=9;14;14\nChannel=6;60;60\nSSID1=a\nSSID2=b\n"
                                 "SSID3=c\nIEEE80211H=1\nDfsEnable=1\nRDRegion=FCC\nCountryRegionABand=7\n",
                         1);
    ASSERT_EQ(0, testbed.open("vn0") | testbed.open("vn1") | testbed.set("vn1", "HtBw=0"));
    testbed.waitSeconds(75);
    testbed.radar();
    testbed.waitSeconds(75);
    ASSERT_EQ(0, testbed.set("vn1", "Channel=64"));
    testbed.waitSeconds(75);
    ASSERT_EQ(0, testbed.open("vn2")); // uses 20 MHz: 40 MHz would include channel 60, which radar has closed
    testbed.pAd->CommonCfg.Dot11BssWidthChanTranDelay = 1;
    Station &sta = testbed.station("guest");
    ASSERT_TRUE(sta.join("a"));
    sta.action({4, 0, 72, 1, 4});
    testbed.waitSeconds(10); // the air watcher checks the beacons meanwhile
    EXPECT_EQ(64, testbed.channel());
    EXPECT_EQ("", testbed.wrong);
}

// After radar, no 160 MHz channel is left. The band must switch to a narrower channel that needs no CAC, and not stay
// silent for half an hour. This also holds if a factory test or another BSS restarts the band during the switch. Later,
// the command SSID=... restarts the band once more, and must not silence it either.
TEST(Radar, NetworkOf160MHzFallsBackToNarrowChannel)
{
    const struct {
        const char *what;
        void (*happens)(DfsTestbed &);
    } cases[] = {
        {"nothing", [](DfsTestbed &) {}},
        {"a factory test",
         [](DfsTestbed &testbed) {
             testbed.expectSetSucceeds("ATE=ATESTART");
             testbed.expectSetSucceeds("ATE=ATESTOP");
         }},
        {"another BSS opens", [](DfsTestbed &testbed) { EXPECT_EQ(0, testbed.open("vn2")); }},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.what);
        DfsTestbed testbed(kWide + "BssidNum=3\nSSID1=a\nSSID2=b\nSSID3=c\nChannel=52\n");
        ASSERT_EQ(0, testbed.open("vn1"));
        testbed.expectSetSucceeds("VhtBw=2");
        for (u32 i = 0; i < 2; i++) {
            testbed.waitSeconds(75);
            testbed.radar();
        }
        testbed.wait(200);
        c.happens(testbed);
        testbed.waitSeconds(75);
        EXPECT_TRUE(testbed.station("guest").join("b"));
        testbed.expectSetSucceeds("SSID=a");
        testbed.waitSeconds(75);
        EXPECT_TRUE(testbed.beaconsAfterOneSecond());
    }
}

// After radar, a BSS that is configured for 160 MHz must switch to another channel with 80 MHz. If it returned to the
// first channel of the region, it would be silent for half an hour, or use only 20 MHz.
TEST(Radar, NetworkOf160MHzSwitchesToAvailable80MHzChannel)
{
    for (const char *region : {"0", "3"}) { // the first channel of the region is 36, or 52
        RadarTestbed testbed("HT_BW=1\nVHT_BW=2\nWirelessMode=14\nChannel=52\nIEEE80211H=1\nDfsEnable=1\nRDRegion=FCC\n"
                             "CountryRegionABand=" +
                             std::string(region) + '\n');
        ASSERT_EQ(0, testbed.open("vn0"));
        testbed.waitSeconds(75);
        testbed.radar();
        testbed.waitSeconds(10);
        EXPECT_TRUE(testbed.beaconsAfterOneSecond()) << region;
        EXPECT_EQ(2, testbed.qchip.state.bands[0].bandwidth) << region;
        EXPECT_EQ("", testbed.wrong);
    }
}

// Only a BSS that is now closed has used the second segment. After radar there, the non-occupancy period must start for
// this segment, and not for the channel of the open BSS. Otherwise the band would be silent for half an hour.
TEST(Radar, DetectionInSecondSegmentKeepsFirstSegmentAvailable)
{
    DfsTestbed testbed(kWide + "VHT_Sec80_Channel=106\nBssidNum=2\nSSID1=a\nSSID2=b\nChannel=52\n");
    ASSERT_EQ(0, testbed.open("vn1"));
    ASSERT_EQ(0, testbed.set("vn1", "VhtBw=3"));
    testbed.waitSeconds(70);
    testbed.close("vn1");
    testbed.radar(108);
    testbed.waitSeconds(70);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
}

// The configured second segment is the same as the first, so the radio uses only one. When a client link opens, the
// driver must not assume two segments. Otherwise, after radar, it would start the non-occupancy period for the wrong
// channel, and the band would stay, silent, on the channel with radar.
TEST(Radar, NonOccupancyCoversBandwidthOfRadioNotOfClientLink)
{
    DfsTestbed testbed("HT_BW=1\nVHT_BW=3\nVHT_Sec80_Channel=106\nChannel=112\nApCliEnable=1\nApCliSsid=up\n");
    testbed.waitSeconds(75);
    ASSERT_EQ(0, testbed.open("apcli0"));
    testbed.radar();
    testbed.waitSeconds(75);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
    EXPECT_NE(0, testbed.set("vn0", "Channel=112"));
}

// There is radar in one segment of 80+80 MHz, and soon afterwards in the other segment. The band must leave both.
TEST(Radar, BandLeavesBothSegmentsAfterDetectionInEach)
{
    for (const u64 ms : {0, 500, 1000})
        for (const bool own_first : {false, true}) {
            DfsTestbed testbed("HT_BW=1\nVHT_BW=3\nVHT_Sec80_Channel=106\nChannel=52\n");
            testbed.waitSeconds(75);
            testbed.radar(own_first ? 52 : 104);
            testbed.wait(ms);
            testbed.radar(own_first ? 104 : 52);
            testbed.waitSeconds(75);
            EXPECT_TRUE(testbed.beaconsAfterOneSecond()) << ms << own_first;
        }
}

// The band starts on its new channel, and there is radar in the second segment. The primary channel stays the same, but
// the band has to restart again.
TEST(Radar, BandLeavesSecondSegmentAfterRadarDuringBandStart)
{
    DfsTestbed testbed("HT_BW=1\nVHT_BW=3\nVHT_Sec80_Channel=106\nChannel=52\n");
    testbed.waitSeconds(75);
    testbed.qchip.firmware->watcher = [&, is_heard = false](const chip::Command &command) mutable {
        const bool starts = command.ext == EXT_CMD_ID_RDD_CTRL && command.byte(0) == RDD_CTRL_START;
        if (starts && !std::exchange(is_heard, true))
            testbed.qchip.scheduleAction(60, [&] { testbed.radar(108); });
    };
    testbed.expectSetSucceeds("Channel=36");
    testbed.waitSeconds(75);
    EXPECT_EQ(36, testbed.channel());
    EXPECT_NE(106, testbed.qchip.state.bands[0].central_channel2);
}

// After radar, no 160 MHz channel is left, so the band is about to switch to a narrower channel. Then the user selects
// a region that lacks this channel.
TEST(Radar, RegionChangeDuringSwitchFindsNewChannel)
{
    DfsTestbed testbed("HT_BW=1\nVHT_BW=2\nChannel=52\n");
    testbed.waitSeconds(75);
    testbed.radar();
    testbed.wait(1000);
    testbed.expectSetSucceeds("CountryRegionABand=0");
    testbed.waitSeconds(75);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
}

// The non-occupancy period also continues while the card serves 2.4 GHz, and after the card was closed and opened.
TEST(Radar, NonOccupancyPeriodSurvivesReopening)
{
    DfsTestbed testbed(kWide + "Channel=52\n");
    testbed.waitSeconds(75);
    testbed.radar();
    testbed.waitSeconds(5);
    testbed.expectSetSucceeds("WirelessMode=9");
    testbed.close("vn0");
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.expectSetSucceeds("WirelessMode=14");
    EXPECT_NE(0, testbed.set("vn0", "Channel=52"));
    testbed.waitSeconds(75);
}

// Radar has closed channel 52, the first channel of the region. A band that returns from 2.4 GHz must use another
// channel: on channel 52, it would be silent for half an hour.
TEST(Radar, ReturnTo5GHzAvoidsNonOccupancyChannel)
{
    DfsTestbed testbed(kWide + "Channel=52\n");
    testbed.expectSetSucceeds("CountryRegionABand=3");
    testbed.waitSeconds(75);
    testbed.radar();
    testbed.waitSeconds(5);
    testbed.expectSetSucceeds("WirelessMode=9");
    testbed.expectSetSucceeds("WirelessMode=14");
    testbed.waitSeconds(5);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
}

// Only a client link is open when radar is detected, so no beacon can announce a channel switch. Then the user selects
// channel 100. The link must not scan there without a CAC.
TEST(Radar, ClientLinkWithoutBssRunsCacOnNewChannel)
{
    DfsTestbed testbed(kWide + "Channel=52\nApCliEnable=1\nApCliSsid=up\n");
    ASSERT_EQ(0, testbed.open("apcli0"));
    testbed.waitSeconds(75);
    testbed.close("vn0");
    testbed.radar();
    testbed.waitSeconds(1);
    EXPECT_EQ(0, testbed.set("apcli0", "Channel=100"));
    testbed.waitSeconds(10);
    EXPECT_TRUE(testbed.qchip.firmware->asked.detectors[0]);
}

// The BSS with 160 MHz closes and opens during the CAC. In between, the open interfaces are only as wide as the root
// access point, which has 80 MHz.
TEST(Cac, CoversWholeChannelAfterWideBssReopens)
{
    DfsTestbed testbed(kWide + "BssidNum=2\nSSID2=b\nChannel=36\nApCliEnable=1\nApCliSsid=up\n");
    ASSERT_EQ(0, testbed.open("vn1") | testbed.open("apcli0"));
    testbed.expectSetSucceeds("VhtBw=2");
    testbed.waitSeconds(10);
    air::RootAp router{testbed.air, {2, 0, 0, 0, 0, 9}, 36, {.ssid = "up", .bandwidth = 2}};
    testbed.close("vn0");
    testbed.waitSeconds(1);
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.waitSeconds(75);
}

// The link stays on channel 100, although the user selects a region that lacks this channel. After the radio was
// switched off and on, the link must still not send there without radar detection.
TEST(Radar, ClientLinkWithoutBssRunsCacInNewRegion)
{
    DfsTestbed testbed(kWide + "Channel=100\nApCliEnable=1\nApCliSsid=up\n");
    ASSERT_EQ(0, testbed.open("apcli0"));
    testbed.waitSeconds(75);
    testbed.close("vn0");
    for (const char *command : {"CountryRegionABand=0", "Lp=1", "Lp=0"})
        EXPECT_EQ(0, testbed.set("apcli0", command));
    testbed.waitSeconds(15);
}

// The wireless mode of a closed BSS changes. The driver must still know the channel of the open link. Otherwise it
// would ignore radar there.
TEST(Radar, ClientLinkLeavesChannelAfterClosedBssChangesWirelessMode)
{
    DfsTestbed testbed(kWide + "Channel=100\nApCliEnable=1\nApCliSsid=up\n");
    ASSERT_EQ(0, testbed.open("apcli0"));
    testbed.close("vn0");
    for (const char *command : {"CountryRegionABand=0", "WirelessMode=8"})
        testbed.expectSetSucceeds(command);
    testbed.radar();
    testbed.waitSeconds(75);
}

// The card and the root access point detect the same radar. The root access point announces its new channel a moment
// after the card has selected a channel.
TEST(Radar, RepeaterFollowsChannelSwitchOfRootAp)
{
    DfsTestbed testbed(kWide + "Channel=52\nApCliEnable=1\nApCliSsid=up\n");
    air::RootAp root(testbed.air, {2, 0, 0, 0, 0, 9}, 52, {.ssid = "up"});
    ASSERT_EQ(0, testbed.open("apcli0"));
    testbed.waitSeconds(90);
    const APCLI_ENTRY &link = testbed.pAd->ApCfg.ApCliTab[0];
    ASSERT_EQ(APCLI_LINK_CONNECTED, link.CtrlState);
    testbed.wrong.clear(); // a CAC may end early if the link receives beacons of its root access point
    testbed.radar();
    testbed.wait(50);
    root.scheduleChannelSwitch(149, 10);
    testbed.waitSeconds(100);
    EXPECT_EQ(149, testbed.channel());
    EXPECT_EQ(APCLI_LINK_CONNECTED, link.CtrlState);
}

// Only the repeater has detected radar. When the non-occupancy period ends, the repeater must return by itself to
// channel 52, where the root access point has stayed. This also holds if the root access point starts late, after a
// power cut, and if the repeater restarts within the non-occupancy period.
TEST(Radar, RepeaterReturnsToRootApAfterNonOccupancyPeriod)
{
    for (const std::string what : {"", "it starts late", "all restarts"}) {
        SCOPED_TRACE(what);
        DfsTestbed testbed(kWide + "Channel=52\nApCliEnable=1\nApCliSsid=up\n");
        air::RootAp root(testbed.air, {2, 0, 0, 0, 0, 9}, 52, {.ssid = "up", .bandwidth = 2});
        root.silent = what == "it starts late";
        ASSERT_EQ(0, testbed.open("apcli0"));
        testbed.waitSeconds(10);
        testbed.radar();
        root.silent = false;
        testbed.waitSeconds(30);
        EXPECT_NE(52, testbed.channel());
        testbed.close("apcli0");
        if (what == "all restarts") {
            testbed.close("vn0");
            ASSERT_EQ(0, testbed.open("vn0"));
        }
        ASSERT_EQ(0, testbed.open("apcli0"));
        testbed.waitSeconds(10);
        testbed.expectSetSucceeds("DfsNOPClean=1"); // ends the non-occupancy period after a second
        testbed.waitSeconds(100);                   // the channel to which the band has switched may still have its CAC
        EXPECT_TRUE(testbed.beaconsAfterOneSecond() && testbed.channel() == 52);
        EXPECT_EQ(APCLI_LINK_CONNECTED, testbed.pAd->ApCfg.ApCliTab[0].CtrlState);
        testbed.wrong.clear(); // a CAC may end early if the link receives beacons of its root access point
    }
}

TEST(Cac, StartsAndEndsWithDfsSetting)
{
    DfsTestbed testbed(kWide + "BssidNum=2\nSSID1=a\nSSID2=b\nChannel=52\n");
    ASSERT_EQ(0, testbed.open("vn1"));
    testbed.waitSeconds(20);
    testbed.expectSetSucceeds("IEEE80211H=0");
    testbed.waitSeconds(3);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
    testbed.expectSetSucceeds("DfsPulseRead=1");
    testbed.close("vn1");
    ASSERT_EQ(0, testbed.open("vn1"));
    EXPECT_TRUE(testbed.beaconsAfterOneSecond()) << "a check that nobody would end";
    testbed.wrong.clear(); // with IEEE80211H=0, the BSSs need no CAC
    testbed.expectSetSucceeds("IEEE80211H=1");
    testbed.waitSeconds(3);
    EXPECT_FALSE(testbed.beaconsAfterOneSecond());
    testbed.radar();
    testbed.waitSeconds(75);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond() && testbed.channel() != 52);
}

// A root access point makes the CAC unnecessary only for the channels that it uses itself. The first root access point
// here uses only 20 MHz. The second has its second segment elsewhere.
TEST(Cac, NarrowerRootApDoesNotShortenCac)
{
    const std::pair<const char *, air::Network> cases[] = {
        {"VHT_BW=1\n", {.ssid = "up"}},
        {"VHT_BW=2\n", {.ssid = "up", .bandwidth = 1, .vht = false, .more_elements = {192, 5, 3, 58, 106, 0, 0}}},
    };
    for (const auto &[width, network] : cases) {
        DfsTestbed testbed("HT_BW=1\nChannel=52\nApCliEnable=1\nApCliSsid=up\n" + std::string(width));
        const air::RootAp root(testbed.air, {2, 0, 0, 0, 0, 9}, 52, network);
        ASSERT_EQ(0, testbed.open("apcli0"));
        testbed.waitSeconds(75);
        EXPECT_TRUE(testbed.beaconsAfterOneSecond()) << width;
    }
}

// The root access point has left while the radio was off, maybe because of radar.
TEST(Cac, VanishedRootApDoesNotShortenCac)
{
    DfsTestbed testbed(kWide + "Channel=52\nApCliEnable=1\nApCliSsid=up\n");
    air::RootAp root(testbed.air, {2, 0, 0, 0, 0, 9}, 52, {.ssid = "up", .bandwidth = 2});
    ASSERT_EQ(0, testbed.open("apcli0"));
    testbed.wait(300);
    testbed.expectSetSucceeds("RadioOn=0");
    root.silent = true;
    testbed.waitSeconds(15);
    testbed.expectSetSucceeds("RadioOn=1");
    testbed.waitSeconds(10);
}

// A command for the width of the link restarts the radar detectors. While the radio scans other channels, they can't
// start. They must start after the scan, or radar would not be detected.
TEST(Cac, RadarIsDetectedAfterBandwidthCommandDuringScan)
{
    DfsTestbed testbed(kWide + "Channel=52\nApCliEnable=1\nApCliSsid=up\n");
    ASSERT_EQ(0, testbed.open("apcli0"));
    testbed.waitSeconds(10);
    testbed.expectSetSucceeds("SiteSurvey=");
    testbed.wait(500);
    ASSERT_EQ(0, testbed.set("apcli0", "HtBw=1"));
    testbed.waitSeconds(10);
    testbed.radar();
    testbed.waitSeconds(75);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond() && testbed.channel() != 52);
}

// The BSS with 160 MHz is closed, but the radio still covers 160 MHz. A command must not stop the radar detection.
TEST(Cac, ContinuesWhileRadioCoversRadarChannel)
{
    for (const char *channel : {"36", "48"}) { // lowest and highest channel of the 80 MHz that need no CAC
        DfsTestbed testbed("HT_BW=1\nVHT_BW=2\nBssidNum=2\nSSID1=a\nSSID2=b\nChannel=" + std::string(channel) + '\n');
        ASSERT_EQ(0, testbed.open("vn1"));
        testbed.waitSeconds(75);
        EXPECT_EQ(0, testbed.set("vn1", "VhtBw=1"));
        testbed.close("vn0");
        testbed.expectSetSucceeds("VhtBw=1");
        testbed.waitSeconds(15);
    }
}

// A BSS that opens next to others needs no CAC, unless the radio becomes wider. Then the whole width needs a CAC.
TEST(Cac, BssStartedBesideOthersNeedsCacOnlyIfWider)
{
    DfsTestbed testbed(kWide + "RDRegion=JAP\nBssidNum=2\nSSID1=a\nSSID2=b\nChannel=100\n");
    ASSERT_EQ(0, testbed.open("vn1"));
    testbed.waitSeconds(70);
    for (const char *device : {"vn1", "vn0"}) {
        testbed.close(device);
        ASSERT_EQ(0, testbed.open(device));
        EXPECT_TRUE(testbed.beaconsAfterOneSecond()) << device;
    }
    testbed.close("vn1");
    testbed.set("vn1", "VhtBw=2"); // 160 MHz
    ASSERT_EQ(0, testbed.open("vn1"));
    EXPECT_FALSE(testbed.beaconsAfterOneSecond());
    EXPECT_TRUE(testbed.qchip.firmware->asked.detectors[0] && testbed.qchip.firmware->asked.detectors[1]);
    testbed.waitSeconds(70);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
}

// The new region lacks channel 149. The band switches to channel 36 with 160 MHz, and half of this width needs a CAC.
TEST(Cac, CoversWholeChannelAfterRegionChange)
{
    DfsTestbed testbed("HT_BW=1\nVHT_BW=2\nBssidNum=2\nSSID1=a\nSSID2=b\nChannel=149\n");
    testbed.waitSeconds(3);
    testbed.expectSetSucceeds("CountryRegionABand=1");
    ASSERT_EQ(0, testbed.open("vn1"));
    testbed.waitSeconds(3);
    EXPECT_EQ(std::pair(u8{36}, u8{3}), std::pair(testbed.channel(), testbed.qchip.state.bands[0].bandwidth));
    EXPECT_FALSE(testbed.beaconsAfterOneSecond());
    testbed.waitSeconds(65);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
}

// The driver selects two quiet segments for 80+80 MHz, and both need a CAC. The radio must switch to both at once.
// Until then, it must not combine its old channel 36 with one of the new segments.
TEST(Cac, CoversBothSegments)
{
    DfsTestbed testbed("HT_BW=1\nVHT_BW=3\nVHT_Sec80_Channel=155\nChannel=36\n");
    testbed.waitSeconds(3);
    for (u8 channel = 36; channel <= 165; channel++)
        testbed.air.busy[channel] = channel >= 52 && channel <= 112 ? 1 : 60;
    testbed.expectSetSucceeds("AutoChannelSel=3");
    const chip::Band &radio = testbed.qchip.state.bands[0];
    for (u32 i = 0; i < 80; i++, testbed.wait(100))
        EXPECT_FALSE(radio.control_channel == 36 && radio.central_channel2 == 106);
    EXPECT_EQ((std::set<u8>{58, 106}), (std::set<u8>{radio.central_channel, radio.central_channel2}));
}

// A BSS gets a width of 160 MHz while its wireless mode allows no VHT. When its mode allows VHT again, the BSS must
// neither use nor announce this width without a CAC. The radio has 80+80 MHz because of the other BSS.
TEST(Cac, BandwidthSetInOtherModeDoesNotSkipCac)
{
    DfsTestbed testbed("HT_BW=1\nVHT_BW=3\nVHT_Sec80_Channel=106\nBssidNum=2\nSSID1=a\nSSID2=b\nChannel=36\n");
    ASSERT_EQ(0, testbed.open("vn1"));
    for (const char *command : {"WirelessMode=8", "VhtBw=2", "WirelessMode=14"})
        EXPECT_EQ(0, testbed.set("vn1", command));
    testbed.waitSeconds(75);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
}

// The channel becomes wider during a scan. The end of the scan must not switch the beacons on before the CAC has ended.
TEST(Cac, WideningRadioDuringScanStillNeedsCac)
{
    DfsTestbed testbed(kWide + "Channel=36\n");
    testbed.waitSeconds(3);
    testbed.expectSetSucceeds("AutoChannelSel=1");
    testbed.waitSeconds(2);
    testbed.expectSetSucceeds("VhtBw=2");
    testbed.waitSeconds(10); // the testbed reports each frame that the card sends on 160 MHz before the CAC has ended
    EXPECT_EQ(3, testbed.qchip.state.bands[0].bandwidth);
}

// The firmware twice refuses the command that allows the band to send again.
TEST(Cac, BssBeaconsThoughFirmwareTwiceRefusesToEndCac)
{
    DfsTestbed testbed(kWide + "Channel=52\n");
    testbed.waitSeconds(5);
    chip::Firmware &firmware = *testbed.qchip.firmware;
    u32 refused = 0;
    firmware.watcher = [&](const chip::Command &command) {
        const bool lets_send = command.ext == EXT_CMD_ID_RDD_CTRL && command.byte(0) == RDD_CTRL_NORMAL_START;
        if (lets_send && refused < 2 && ++refused)
            firmware.setReplyQuirk(EXT_CMD_ID_RDD_CTRL, {.times = 1, .status = 1});
    };
    testbed.expectSetSucceeds("Channel=36");
    testbed.waitSeconds(10);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
    EXPECT_EQ(2u, refused);
    firmware.watcher = nullptr;
}

// The detectors must start again after a test that the firmware has refused. They must also start after a test of both
// detectors, although this channel width uses only one.
TEST(RadarDetectors, ResumeAfterDetectorTest)
{
    for (const bool is_refused : {true, false}) {
        DfsTestbed testbed(kWide + "Channel=52\n");
        testbed.waitSeconds(75);
        chip::Firmware &firmware = *testbed.qchip.firmware;
        if (is_refused) {
            firmware.watcher = [&, commands = 0](const chip::Command &command) mutable {
                if (command.ext == EXT_CMD_ID_RDD_CTRL && ++commands == 2) // the command after the stop command
                    firmware.setReplyQuirk(EXT_CMD_ID_RDD_CTRL, {.times = 1, .status = 1});
            };
            EXPECT_NE(0, testbed.set("vn0", "RadarDetectStart=0"));
            firmware.watcher = nullptr;
        } else {
            testbed.expectSetSucceeds("RadarDetectStart=2");
            testbed.expectSetSucceeds("RadarDetectStop=0");
            testbed.expectSetSucceeds("RadarDetectStop=0");
        }
        testbed.waitSeconds(10);
        testbed.radar();
        testbed.waitSeconds(15);
        EXPECT_NE(52, testbed.channel()) << is_refused;
    }
}

// The band restarts during a pulse measurement, so the detectors stay off. The measurement ends during a scan, when the
// detectors can't start yet.
TEST(RadarDetectors, StartAfterPulseMeasurementThatEndsDuringScan)
{
    DfsTestbed testbed(kWide + "Channel=52\n");
    for (const char *command : {"DfsPulseDBG=1", "SSID=a", "SiteSurvey="})
        testbed.expectSetSucceeds(command);
    testbed.wait(300);
    testbed.expectSetSucceeds("DfsPulseRead=1");
    testbed.waitSeconds(10);
    testbed.radar();
    testbed.waitSeconds(15);
    EXPECT_NE(52, testbed.channel());
}

// When 2.4 GHz starts, it scans for neighbouring access points for three seconds. Meanwhile, the client link on 5 GHz
// must not send probe requests before the radar detectors are on.
TEST(RadarDetectors, BandSendsNothingBeforeDetectorsStart)
{
    for (const std::vector<const char *> &commands : {std::vector{"Lp=1", "Lp=0"}, {"WirelessMode=9"}}) {
        RadarTestbed testbed(kWide +
                                 "BssidNum=3\nDBDC_MODE=1\nWirelessMode=9;14;14\nChannel=6;52;52\nSSID1=a\nSSID2=b\n"
                                 "SSID3=c\nIEEE80211H=1\nDfsEnable=1\nRDRegion=FCC\nCountryRegionABand=7\n"
                                 "ApCliEnable=1;1\nApCliWirelessMode=9;14\nApCliSsid=down;up\n",
                             1);
        for (const char *device : {"vn0", "vn1", "vn2", "apcli1"})
            ASSERT_EQ(0, testbed.open(device));
        testbed.waitSeconds(75);
        u32 unheard = 0;
        testbed.air.tap = [&](const air::Frame &frame) {
            unheard += frame.tuned && frame.channel == 52 && !testbed.qchip.firmware->hasDetectorOn(52);
        };
        for (const char *command : commands)
            EXPECT_EQ(0, testbed.set("vn1", command));
        testbed.waitSeconds(5);
        EXPECT_EQ(0u, unheard) << commands[0];
    }
}

// The widest BSS closes, but the radio still covers 160 MHz. When the radar detectors restart, for example after a time
// of high throughput, they must cover this whole width.
TEST(RadarDetectors, CoverWholeRadioAfterWidestBssCloses)
{
    for (const bool opens_again : {false, true}) {
        DfsTestbed testbed("HT_BW=1\nVHT_BW=2\nBssidNum=2\nSSID1=a\nSSID2=b\nChannel=52\n");
        ASSERT_EQ(0, testbed.open("vn1"));
        testbed.expectSetSucceeds("VhtBw=1");
        testbed.waitSeconds(75);
        testbed.close("vn1");
        if (opens_again)
            // The radio becomes 80 MHz wide. The detector for these 80 MHz must now cover channel 52, which was in the
            // upper half of the 160 MHz and had another detector.
            EXPECT_EQ(0, testbed.set("vn1", "VhtBw=1") | testbed.open("vn1"));
        else
            testbed.expectSetSucceeds("TxPower=50"); // restarts the radar detectors
        testbed.radar();
        testbed.waitSeconds(15);
        EXPECT_NE(52, testbed.channel()) << opens_again;
    }
}

// The radio covers 80+80 MHz: channels 36 to 48 and 100 to 112. Then the user selects 160 MHz. This is no wider, but it
// includes channels 52 to 64, which need a CAC.
TEST(RadarDetectors, Cover160MHzAfterTwoSegments)
{
    DfsTestbed testbed("HT_BW=1\nVHT_BW=3\nVHT_Sec80_Channel=106\nChannel=36\n");
    testbed.waitSeconds(75);
    ASSERT_TRUE(testbed.beaconsAfterOneSecond());
    testbed.expectSetSucceeds("VhtBw=2");
    EXPECT_FALSE(testbed.beaconsAfterOneSecond());
    testbed.waitSeconds(75);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
    EXPECT_EQ(50, testbed.qchip.state.bands[0].central_channel);
}

// The firmware tunes the radio to 160 MHz, but its answers to both attempts are lost. The driver then doesn't know the
// radio's width, and has to restart the band.
TEST(RadarDetectors, CoverWiderChannelAfterLostAnswers)
{
    DfsTestbed testbed(kWide + "Channel=52\n");
    testbed.waitSeconds(75);
    testbed.qchip.firmware->setReplyQuirk(EXT_CMD_ID_CHANNEL_SWITCH, {.times = 2, .mute = true});
    EXPECT_NE(0, testbed.set("vn0", "VhtBw=2"));
    testbed.waitSeconds(100);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
    EXPECT_TRUE(testbed.qchip.firmware->hasDetectorOn(52));
}

TEST(Radar, BssThatFailsToOpenDisconnectsNoStationOnItsChannel)
{
    DfsTestbed testbed(kWide + "BssidNum=2\nSSID1=a\nSSID2=b\nChannel=52\n");
    testbed.waitSeconds(75);
    Station &phone = testbed.station("phone");
    ASSERT_TRUE(phone.join("a"));
    testbed.qchip.firmware->setReplyQuirk(EXT_CMD_ID_CHANNEL_SWITCH, {.times = 2, .status = 1});
    EXPECT_NE(0, testbed.open("vn1"));
    testbed.waitSeconds(5);
    EXPECT_TRUE(phone.joined());
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
}

// The driver selects channel 132 and a new second segment. Channel 132 doesn't allow 80 MHz, so the band stays on
// channel 36. It must then also keep its old second segment, because the new one may need a CAC.
TEST(RadarDetectors, CoverAutomaticallyChosenSecondSegment)
{
    RadarTestbed testbed("HT_BW=1\nVHT_BW=3\nVHT_Sec80_Channel=106\nChannel=36\nSSID=a\nWirelessMode=14\nIEEE80211H=1\n"
                         "DfsEnable=1\nRDRegion=FCC\nCountryCode=US\nCountryRegionABand=14\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.waitSeconds(75);
    for (const u8 channel : {36, 40, 44, 48, 100, 104, 108, 112, 149, 153, 157, 161})
        testbed.air.busy[channel] = 80;
    for (const u8 channel : {52, 56, 60, 64})
        testbed.air.busy[channel] = 20;
    EXPECT_EQ(0, testbed.set("vn0", "AutoChannelSel=3"));
    testbed.waitSeconds(15);
    ASSERT_EQ(36, testbed.channel());
    // This command rebuilds the beacons. They must not announce the new second segment, because the radio doesn't use
    // it. The air watcher checks this.
    EXPECT_EQ(0, testbed.set("vn0", "DtimPeriod=2"));
    testbed.waitSeconds(1);
    EXPECT_EQ(0, testbed.set("vn0", "HtExtcha=1"));
    testbed.waitSeconds(75);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
    EXPECT_EQ("", testbed.wrong.substr(0, 60));
}

// After a change of the region, the band stays on a channel that the new region lacks. It also keeps its width until a
// command sets the width.
TEST(RadarDetectors, ContinueAfterRegionChange)
{
    const std::tuple<std::string, u8, const char *, const char *, const char *> cases[] = {
        {kWide, 52, "CountryRegionABand=4", "VhtBw=0", "Channel=52"},
        {kWide, 52, "CountryRegionABand=4", "DtimPeriod=2", "Channel=56"},
        {"HT_BW=1\nVHT_BW=3\nVHT_Sec80_Channel=36\n", 100, "CountryRegionABand=0", "VhtBw=3", "Channel=100"},
    };
    for (const auto &[widths, channel, region, typed, command] : cases) {
        DfsTestbed testbed(widths + "Channel=" + std::to_string(channel) + "\n");
        testbed.waitSeconds(75);
        testbed.expectSetSucceeds(region);
        testbed.expectSetSucceeds(typed);
        testbed.radar();
        testbed.waitSeconds(15);
        EXPECT_NE(channel, testbed.channel()) << typed;
        testbed.expectSetSucceeds("CountryRegionABand=7");
        testbed.expectSetSucceeds("HtBw=0");
        EXPECT_NE(0, testbed.set("vn0", command)) << typed;
    }
}

// The channels of the BSS that is still up need no radar detection, but the radio still covers 160 MHz, so the
// detectors stay on. The BSS can therefore become wider again without a CAC.
TEST(RadarDetectors, StayOnBesideNarrowerNetwork)
{
    DfsTestbed testbed("HT_BW=1\nVHT_BW=2\nBssidNum=2\nSSID1=a\nSSID2=b\nChannel=36\n");
    ASSERT_EQ(0, testbed.open("vn1"));
    testbed.expectSetSucceeds("VhtBw=1");
    testbed.waitSeconds(75);
    testbed.close("vn1");
    testbed.expectSetSucceeds("TxPower=50");
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
    testbed.expectSetSucceeds("VhtBw=2");
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
    testbed.waitSeconds(15);
}

// The detector test begins while the beacons announce the channel switch after radar.
TEST(RadarDetectors, DetectorTestDoesNotCancelChannelSwitch)
{
    DfsTestbed testbed(kWide + "Channel=52\n");
    testbed.waitSeconds(75);
    testbed.radar();
    testbed.wait(400);
    testbed.expectSetSucceeds("RadarDetectStart=0");
    testbed.waitSeconds(2);
    testbed.expectSetSucceeds("RadarDetectStop=0");
    testbed.waitSeconds(75);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond() && testbed.channel() != 52);
}

// A scan has interrupted the detectors, or high throughput has paused them. They must not start again on a channel
// without radar detection: a false alarm there would stop all data.
TEST(RadarDetectors, StayOffOnChannelWithoutRadar)
{
    DfsTestbed testbed(kWide + "BssidNum=2\nSSID1=a\nSSID2=b\nChannel=52\n");
    ASSERT_EQ(0, testbed.open("vn1"));
    testbed.close("vn1");
    testbed.waitSeconds(75);
    for (u8 channel = 52; channel <= 165; channel++)
        testbed.air.busy[channel] = 50;
    testbed.expectSetSucceeds("AutoChannelSel=3");
    testbed.wait(200);
    testbed.set("vn1", "HtExtcha=0"); // this BSS is closed
    testbed.waitSeconds(10);
    EXPECT_GT(52, testbed.channel());
    EXPECT_FALSE(testbed.qchip.firmware->asked.detectors[0]);
}
