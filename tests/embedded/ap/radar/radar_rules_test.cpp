// The rules for radar hold whatever else happens: a network that opens, an access point next door that moves, a
// command, a firmware that refuses.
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
    ~DfsTestbed() { EXPECT_EQ("", wrong.substr(0, 60)); } // the first one that it broke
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
        testbed.air.watcher.violations.clear(); // they say the same
    }
}

// They count from their start when they are composed anew.
TEST(Radar, ChannelIsLeftInTenSecondsAtLongBeaconPeriod)
{
    DfsTestbed testbed(kWide + "BeaconPeriod=1000\nChannel=52\n");
    testbed.waitSeconds(75);
    testbed.radar();
    testbed.waitSeconds(5);
    testbed.expectSetSucceeds("DtimPeriod=2");
    testbed.waitSeconds(15);
    EXPECT_NE(52, testbed.channel());
}

// The last beacon has announced the move, and its networks stop for it. The new channel was closed in its place, or
// none where only the upper half of 160 MHz has radar.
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
    DfsTestbed testbed(kWide + "WirelessMode=8\nChannel=52\n"); // 40 MHz at most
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
    ASSERT_EQ(0, testbed.open("vn1")); // 80 MHz would reach channel 60
    testbed.waitSeconds(75);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
    EXPECT_EQ(0, testbed.set("vn1", "VhtBw=1"));
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
    testbed.waitSeconds(1); // its beacons don't promise them either, or the house complains
    EXPECT_EQ(1, testbed.qchip.state.bands[0].bandwidth);

    testbed.expectSetSucceeds("DfsNOPClean=0"); // half an hour later nobody has listened there yet
    testbed.clearNonOccupancy();
    testbed.expectSetSucceeds("AP2040Rescan=1");
    EXPECT_EQ(1, testbed.qchip.state.bands[0].bandwidth);
    testbed.expectSetSucceeds("HtExtcha=0");
    EXPECT_FALSE(testbed.beaconsAfterOneSecond());
}

// A guest there had asked for 20 MHz. When that was over all networks promised 40 MHz again, and stations of 5 GHz
// would have sent where radar was.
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
    ASSERT_EQ(0, testbed.open("vn2")); // 40 MHz would reach channel 60
    testbed.pAd->CommonCfg.Dot11BssWidthChanTranDelay = 1;
    Station &guest = testbed.station("guest");
    ASSERT_TRUE(guest.join("a"));
    guest.action({4, 0, 72, 1, 4});
    testbed.waitSeconds(10); // its beacons are watched
    EXPECT_EQ(64, testbed.channel());
    EXPECT_EQ("", testbed.wrong);
}

// 160 MHz are left nowhere. What remains needs no check, but the band stayed mute for half an hour, or did so behind
// the next command, if somebody had started anything in the second before it came back.
TEST(Radar, NetworkOf160MHzFallsBackToNarrowChannel)
{
    for (const char *meanwhile : {"nothing", "a factory test", "another network"}) {
        SCOPED_TRACE(meanwhile);
        DfsTestbed testbed(kWide + "BssidNum=3\nSSID1=a\nSSID2=b\nSSID3=c\nChannel=52\n");
        ASSERT_EQ(0, testbed.open("vn1"));
        testbed.expectSetSucceeds("VhtBw=2");
        for (u32 i = 0; i < 2; i++) {
            testbed.waitSeconds(75);
            testbed.radar();
        }
        testbed.wait(200);
        if (meanwhile[2] == 'f') {
            testbed.expectSetSucceeds("ATE=ATESTART");
            testbed.expectSetSucceeds("ATE=ATESTOP");
        } else if (*meanwhile == 'a') {
            EXPECT_EQ(0, testbed.open("vn2"));
        }
        testbed.waitSeconds(75);
        EXPECT_TRUE(testbed.station("guest").join("b"));
        testbed.expectSetSucceeds("SSID=a");
        testbed.waitSeconds(75);
        EXPECT_TRUE(testbed.beaconsAfterOneSecond());
    }
}

// Where they have 160 MHz there was radar. They went back to the first channel: mute for half an hour, or with 20 MHz.
TEST(Radar, NetworkOf160MHzSwitchesToAvailable160MHzChannel)
{
    for (const char *region : {"0", "3"}) { // the first channel is 36, or 52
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

// The network that used it is closed. The other one's channel was closed for it, and the band mute for half an hour.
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

// The second half that somebody asks for lies in the first. A link that opened beside it claimed both, the wrong one
// was closed, and the band stayed mute where radar was.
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

// The band was about to leave one half, and went on in the other.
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

// No channel was left for 160 MHz. The one that was to do instead went with the old region.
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

// Also for a card that serves 2.4 GHz meanwhile, and opens anew.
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

// It was the region's first one. Who had tried 2.4 GHz came back there, and was mute for half an hour.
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

// It has no beacons to announce the move, and its owner overtakes that: it searched where nobody had listened.
TEST(Radar, ClientLinkAloneNeedsCacOnNewChannel)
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

// The network with 160 MHz closes and opens during the check. In between, a router with 80 MHz is as wide as what is
// open.
TEST(Radar, CacCoversWholeRadioThoughRootApIsNarrower)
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

// It stayed on a channel that the new region lacks, which counted as free of radar.
TEST(Radar, ClientLinkAloneNeedsCacInNewRegion)
{
    DfsTestbed testbed(kWide + "Channel=100\nApCliEnable=1\nApCliSsid=up\n");
    ASSERT_EQ(0, testbed.open("apcli0"));
    testbed.waitSeconds(75);
    testbed.close("vn0");
    for (const char *command : {"CountryRegionABand=0", "Lp=1", "Lp=0"})
        EXPECT_EQ(0, testbed.set("apcli0", command));
    testbed.waitSeconds(15);
}

// The closed network's mode took the band's channel away from the link: radar there went unheeded.
TEST(Radar, ClientLinkLeavesChannelThoughModeOfClosedBssChanged)
{
    DfsTestbed testbed(kWide + "Channel=100\nApCliEnable=1\nApCliSsid=up\n");
    ASSERT_EQ(0, testbed.open("apcli0"));
    testbed.close("vn0");
    for (const char *command : {"CountryRegionABand=0", "WirelessMode=8"})
        testbed.expectSetSucceeds(command);
    testbed.radar();
    testbed.waitSeconds(75);
}

// Both hear the same radar, and it says where it goes a moment later than we do.
TEST(Radar, RepeaterFollowsChannelSwitchOfRootAp)
{
    DfsTestbed testbed(kWide + "Channel=52\nApCliEnable=1\nApCliSsid=up\n");
    air::RootAp root(testbed.air, {2, 0, 0, 0, 0, 9}, 52, {.ssid = "up"});
    ASSERT_EQ(0, testbed.open("apcli0"));
    testbed.waitSeconds(90);
    const APCLI_ENTRY &link = testbed.pAd->ApCfg.ApCliTab[0];
    ASSERT_EQ(APCLI_LINK_CONNECTED, link.CtrlState);
    testbed.wrong.clear(); // its access point was heard there, and ended the check
    testbed.radar();
    testbed.wait(50);
    root.scheduleChannelSwitch(149, 10);
    testbed.waitSeconds(100);
    EXPECT_EQ(149, testbed.channel());
    EXPECT_EQ(APCLI_LINK_CONNECTED, link.CtrlState);
}

// Its access point heard nothing, and stayed. The house had no internet until somebody restarted the repeater. After
// a power cut it started late. And whoever restarted the repeater within the half hour had to do so again.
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
        testbed.expectSetSucceeds("DfsNOPClean=1"); // the half hour is over
        testbed.waitSeconds(100);                   // the channel where it went may still be checked
        EXPECT_TRUE(testbed.beaconsAfterOneSecond() && testbed.channel() == 52);
        EXPECT_EQ(APCLI_LINK_CONNECTED, testbed.pAd->ApCfg.ApCliTab[0].CtrlState);
        testbed.wrong.clear(); // its access point was heard there, and ended the checks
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
    testbed.wrong.clear(); // nobody asked for silence
    testbed.expectSetSucceeds("IEEE80211H=1");
    testbed.waitSeconds(3);
    EXPECT_FALSE(testbed.beaconsAfterOneSecond());
    testbed.radar();
    testbed.waitSeconds(75);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond() && testbed.channel() != 52);
}

// It listened to 20 MHz there, or its second half is elsewhere: the rest had nobody's word.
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

// It has left while the radio was off, maybe because of radar.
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

// A link's width starts the detectors anew. While the radio was elsewhere they stayed off, and radar went unheard.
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

// The network that wanted 160 MHz is closed, and the radio still has them. A command ended the listening.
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

// Who opens beside others needs no silence, unless the radio gets wider: then all of it is listened to.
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

// The region has changed, and there are 160 MHz where the channels are now: half of them may have radar.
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

// The card chooses two quiet segments. Until it moves, its radio stays where it has listened.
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

// Another network has twice 80 MHz. Beacons that promise what the radio lacks are watched.
TEST(Cac, BandwidthSetInOtherModeDoesNotSkipCac)
{
    DfsTestbed testbed("HT_BW=1\nVHT_BW=3\nVHT_Sec80_Channel=106\nBssidNum=2\nSSID1=a\nSSID2=b\nChannel=36\n");
    ASSERT_EQ(0, testbed.open("vn1"));
    for (const char *command : {"WirelessMode=8", "VhtBw=2", "WirelessMode=14"})
        EXPECT_EQ(0, testbed.set("vn1", command));
    testbed.waitSeconds(75);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
}

// The survey's end brought the beacons back, with the new width.
TEST(Cac, WideningRadioDuringScanStillNeedsCac)
{
    DfsTestbed testbed(kWide + "Channel=36\n");
    testbed.waitSeconds(3);
    testbed.expectSetSucceeds("AutoChannelSel=1");
    testbed.waitSeconds(2);
    u32 wide = 0;
    testbed.air.tap = [&](const air::Frame &frame) { wide += frame.tuned.bandwidth == 3; };
    testbed.expectSetSucceeds("VhtBw=2");
    testbed.waitSeconds(10);
    EXPECT_EQ(0u, wide);
    EXPECT_EQ(3, testbed.qchip.state.bands[0].bandwidth);
}

// The firmware refuses twice to let the band talk again.
TEST(Cac, BssBeaconsAfterChannelCommandCancelsCac)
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

// Behind a test that is refused, and behind one of both where the width has one.
TEST(RadarDetectors, ResumeAfterDetectorTest)
{
    for (const bool is_refused : {true, false}) {
        DfsTestbed testbed(kWide + "Channel=52\n");
        testbed.waitSeconds(75);
        chip::Firmware &firmware = *testbed.qchip.firmware;
        if (is_refused) {
            firmware.watcher = [&, commands = 0](const chip::Command &command) mutable {
                if (command.ext == EXT_CMD_ID_RDD_CTRL && ++commands == 2) // behind the stop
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

// 2.4 GHz looks for neighbours for three seconds when it starts. A link of 5 GHz searched meanwhile.
TEST(RadarDetectors, StartBeforeScanOfOtherBand)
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

// The widest network has closed, and the radio stays as it was, with radar in its upper half. Detectors begin anew with
// another power, and after each fast download. Or somebody opens, which makes the radio narrow: of 160 MHz there only
// the upper half was listened to, by a detector that 80 MHz don't have.
TEST(RadarDetectors, CoverWholeBandwidthOfRadio)
{
    for (const bool opens_again : {false, true}) {
        DfsTestbed testbed("HT_BW=1\nVHT_BW=2\nBssidNum=2\nSSID1=a\nSSID2=b\nChannel=52\n");
        ASSERT_EQ(0, testbed.open("vn1"));
        testbed.expectSetSucceeds("VhtBw=1");
        testbed.waitSeconds(75);
        testbed.close("vn1");
        if (opens_again)
            EXPECT_EQ(0, testbed.set("vn1", "VhtBw=1") | testbed.open("vn1"));
        else
            testbed.expectSetSucceeds("TxPower=50");
        testbed.radar();
        testbed.waitSeconds(15);
        EXPECT_NE(52, testbed.channel()) << opens_again;
    }
}

// The radio hears 36 to 48 and 100 to 112. 160 MHz reach 52 to 64, though they are no wider.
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

// The quietest channel is 132, which may not be 80 MHz wide: the band stays. A second segment was chosen along with it.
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
    EXPECT_EQ(0, testbed.set("vn0", "DtimPeriod=2"));
    testbed.waitSeconds(1); // its beacons name the old one, or the house complains
    EXPECT_EQ(0, testbed.set("vn0", "HtExtcha=1"));
    testbed.waitSeconds(75);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
    EXPECT_EQ("", testbed.wrong.substr(0, 60));
}

// The band stays on a channel that its new region lacks, as wide as it is until somebody types a width.
TEST(RadarDetectors, ContinueAfterRegionChange)
{
    const std::tuple<std::string, u8, const char *, const char *, const char *> cases[] = {
        {kWide, 52, "CountryRegionABand=4", "VhtBw=0", "Channel=52"},
        {kWide, 52, "CountryRegionABand=4", "DtimPeriod=2", "Channel=56"},
        {"HT_BW=1\nVHT_BW=3\nVHT_Sec80_Channel=36\n", 100, "CountryRegionABand=0", "VhtBw=3", "Channel=100"},
    };
    for (const auto &[widths, channel, region, typed, receivedMessages] : cases) {
        DfsTestbed testbed(widths + "Channel=" + std::to_string(channel) + "\n");
        testbed.waitSeconds(75);
        testbed.expectSetSucceeds(region);
        testbed.expectSetSucceeds(typed);
        testbed.radar();
        testbed.waitSeconds(15);
        EXPECT_NE(channel, testbed.channel()) << typed;
        testbed.expectSetSucceeds("CountryRegionABand=7");
        testbed.expectSetSucceeds("HtBw=0");
        EXPECT_NE(0, testbed.set("vn0", receivedMessages)) << typed;
    }
}

// There is no radar for those who are left, but the radio is as wide as before. Who widens again needs no silence.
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

// The test took back the move that it found.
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

// They were interrupted by a survey, or rested while somebody was busy. A false alarm elsewhere would stop all data.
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
    testbed.set("vn1", "HtExtcha=0"); // it is closed
    testbed.waitSeconds(10);
    EXPECT_GT(52, testbed.channel());
    EXPECT_FALSE(testbed.qchip.firmware->asked.detectors[0]);
}
