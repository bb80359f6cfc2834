// Several interfaces share one radio, and so its power state, channel width, channel and scans.
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/mcu/fw_ids.h"
#include "tests/embedded/ap/client/root_ap_testbed.h"
#include "tests/fixtures/bytes.h"
#include "tests/fixtures/radar_testbed.h"

#include "platform/air/access_point.h"
#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

namespace {

const std::string kTwoOn2G =
    "BssidNum=2\nSSID1=ci\nSSID2=guests\nWirelessMode=9\nChannel=6\nHT_BW=1\nHT_EXTCHA=1\nHT_BSSCoexistence=0\n";
const std::string kRadar = "WirelessMode=14\nChannel=52\nCountryRegionABand=7\nIEEE80211H=1\nDfsEnable=1\nRDRegion=CE\n"
                           "HT_BW=1\n";

struct SharedRadio : testing::Test {
    Testbed testbed{kTwoOn2G};
    Station &phone = testbed.station("phone");

    void SetUp() override
    {
        ASSERT_EQ(0, testbed.open("vn0"));
        ASSERT_EQ(0, testbed.open("vn1"));
    }
};

} // namespace

TEST_F(SharedRadio, BssServesStationAfterRadioWasOff)
{
    ASSERT_EQ(0, testbed.set("vn1", "RadioOn=0"));
    ASSERT_EQ(0, testbed.set("vn0", "RadioOn=1"));
    ASSERT_EQ(0, testbed.set("vn1", "RadioOn=1"));
    testbed.wait(3000);
    ASSERT_TRUE(phone.join("guests"));
    testbed.stack("vn1").send(phone.address(), "hello");
    EXPECT_EQ(Texts{"hello"}, phone.receivedMessages());
}

TEST_F(SharedRadio, StationJoinsAfterBssReopenedWhileRadioWasOff)
{
    ASSERT_EQ(0, testbed.set("vn0", "RadioOn=0"));
    testbed.close("vn1");
    testbed.open("vn1");
    ASSERT_EQ(0, testbed.set("vn0", "RadioOn=1"));
    testbed.wait(3000);
    EXPECT_TRUE(phone.join("ci"));
}

// The card has one radio, so the second BSS can't change to 5 GHz, whether the main BSS is open or closed.
TEST_F(SharedRadio, RefusedModeOfOtherBandDisconnectsNobody)
{
    Station &visitor = testbed.station("visitor");
    ASSERT_TRUE(phone.join("ci") && visitor.join("guests"));
    EXPECT_NE(0, testbed.set("vn1", "WirelessMode=14"));
    testbed.wait(1000);
    EXPECT_TRUE(phone.joined() && visitor.joined());
    testbed.close("vn0");
    EXPECT_NE(0, testbed.set("vn1", "WirelessMode=14"));
    testbed.wait(1000);
    EXPECT_TRUE(visitor.joined());
}

TEST_F(SharedRadio, ModeOfClosedBssDisconnectsNobody)
{
    testbed.close("vn1");
    ASSERT_TRUE(phone.join("ci"));
    EXPECT_EQ(0, testbed.set("vn1", "WirelessMode=0")); // 802.11b/g
    testbed.wait(1000);
    EXPECT_TRUE(phone.joined());
    ASSERT_EQ(0, testbed.open("vn1"));
    EXPECT_TRUE(testbed.station("visitor").join("guests"));
}

// The second BSS joins the other band together with the main BSS, even if the main BSS is closed.
TEST_F(SharedRadio, AllBssesFollowTheMainBssToOtherBand)
{
    testbed.close("vn0");
    ASSERT_EQ(0, testbed.set("vn0", "WirelessMode=14"));
    ASSERT_TRUE(phone.join("guests"));
    EXPECT_EQ(36, phone.channel());
    ASSERT_EQ(0, testbed.open("vn0"));
    EXPECT_TRUE(testbed.station("visitor").join("ci"));
}

TEST_F(SharedRadio, AllBeaconsAnnounceSecondaryChannelOfRadio)
{
    constexpr u8 ht_operation = 61, above = 1, below = 3;
    // elements follow the descriptor, the 802.11 header and the fixed fields
    constexpr std::size_t elements_at = 32 + 24 + 12;
    ASSERT_EQ(0, testbed.set("vn1", "HtExtcha=0"));
    ASSERT_EQ(0, testbed.close("vn0"));
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.wait(3000);
    const u8 side = testbed.qchip.state.bands[0].central_channel == 8 ? above : below;
    for (const MBSS_ENTRY &bss : std::span(testbed.pAd->ApCfg.MBSSID).first(2)) {
        const std::span<const u8> beacon = testbed.qchip.firmware->asked.beacons[bss.wdev.OmacIdx].frame;
        ASSERT_LT(elements_at, beacon.size());
        const auto operation = air::element(beacon.subspan(elements_at), ht_operation);
        ASSERT_LT(1u, operation.size());
        EXPECT_EQ(side, operation[1] & 3) << bss.Ssid;
    }
    // the loop above reports beacons with a wrong secondary channel, so the air watcher need not report them, too
    testbed.air.watcher.violations.clear();
}

TEST_F(SharedRadio, NewCentreChannelReachesFirmwareForAllBsses)
{
    ASSERT_EQ(0, testbed.close("vn0"));
    ASSERT_EQ(0, testbed.set("vn0", "HtExtcha=0"));
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.wait(3000);
    ASSERT_EQ(4, testbed.qchip.state.bands[0].central_channel);
    for (const MBSS_ENTRY &bss : std::span(testbed.pAd->ApCfg.MBSSID).first(2))
        EXPECT_EQ(4, testbed.qchip.firmware->asked.bsses[bss.wdev.bss_info_argument.BssIndex].centre) << bss.Ssid;
}

// --- settings of one interface that apply to its whole band ----------------------------------------------------------
namespace {

const std::string kTwoRadios = "BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nSSID1=two\nSSID2=five\n"
                               "HT_BW=1\nHT_BSSCoexistence=0\nApCliWirelessMode=9;14\n",
                  kOneRadio = "BssidNum=2\nSSID1=one\nSSID2=two\nWirelessMode=9;9\nChannel=6\nHT_BW=1\n"
                              "HT_BSSCoexistence=0\n";

struct TwoNetworks : Testbed {
    explicit TwoNetworks(const std::string &profile = kOneRadio) : Testbed(profile)
    {
        EXPECT_EQ(0, open("vn0") | open("vn1"));
        wait(1000);
    }
    void setAndWait(const char *device, const char *command)
    {
        EXPECT_EQ(0, set(device, command)) << command;
        wait(2500);
    }
    void reopenDevice(const char *device)
    {
        close(device);
        EXPECT_EQ(0, open(device));
        wait(2500);
    }
    u32 requestedRtsThreshold(u32 band) const
    {
        const auto &rts = qchip.firmware->asked.bands[band].rts;
        return rts[4] | u32(rts[5]) << 8;
    }
    // Returns two centres of the 40 MHz channel: the centre that the device's beacons announce, and the centre to which
    // the first radio is tuned.
    std::pair<int, int> beaconAndRadioCentre(const char *device)
    {
        int promised = 0;
        const air::Address bssid = stack(device).address();
        air.tap = [&](const air::Frame &frame) {
            if (frame.kind() != air::BEACON || frame.address(2) != bssid)
                return;
            const auto operation = air::element(std::span(frame.bytes).subspan(36), 61);
            promised = operation[0] + ((operation[1] & 3) == 1 ? 2 : -2);
        };
        wait(300);
        air.tap = nullptr;
        return {promised, qchip.state.bands[0].central_channel};
    }
    u16 broadcastRate(u32 bss) const
    {
        return qchip.firmware->asked.bsses[pAd->ApCfg.MBSSID[bss].wdev.bss_info_argument.BssIndex].broadcast_rate;
    }
};

} // namespace

TEST(SharedRadioSettings, SecondaryChannelIsSameForAllNetworks)
{
    constexpr std::pair below{4, 4}, above{8, 8};
    {
        TwoNetworks testbed(kTwoRadios);
        testbed.setAndWait("vn0", "HtExtcha=0");
        ASSERT_EQ(below, testbed.beaconAndRadioCentre("vn0"));
        testbed.reopenDevice("apcli0");
        EXPECT_EQ(below, testbed.beaconAndRadioCentre("vn0")) << "a link opened";
    }
    {
        TwoNetworks testbed;
        testbed.setAndWait("vn0", "HtExtcha=0");
        testbed.reopenDevice("vn1");
        EXPECT_EQ(below, testbed.beaconAndRadioCentre("vn0")) << "a neighbour opened";
    }
    TwoNetworks testbed;
    testbed.setAndWait("vn0", "WirelessMode=4");
    ASSERT_EQ(above, testbed.beaconAndRadioCentre("vn1"));
    testbed.setAndWait("vn0", "HtBw=1");
    EXPECT_EQ(above, testbed.beaconAndRadioCentre("vn1")) << "a neighbour that can't be wide was told to be";
}

TEST(SharedRadioSettings, RtsThresholdSurvivesStartOfClientLink)
{
    constexpr std::pair of_profile{500u, 600u}, typed{700u, 600u};
    TwoNetworks testbed(kTwoRadios + "RTSThreshold=500;600\n");
    testbed.reopenDevice("apcli0");
    testbed.reopenDevice("apcli1");
    EXPECT_EQ(of_profile, std::pair(testbed.requestedRtsThreshold(0), testbed.requestedRtsThreshold(1)));
    testbed.setAndWait("vn0", "RTSThreshold=700");
    testbed.reopenDevice("apcli0");
    EXPECT_EQ(typed, std::pair(testbed.requestedRtsThreshold(0), testbed.requestedRtsThreshold(1)));
}

// A closed BSS must not count for the channel width of the radio.
TEST(SharedRadioSettings, BandwidthOfInactiveBssIsIgnored)
{
    TwoNetworks testbed;
    testbed.setAndWait("vn0", "HtBw=0");
    testbed.close("vn1");
    testbed.setAndWait("vn0", "SSID=one"); // restarts the band
    EXPECT_EQ(0, testbed.qchip.state.bands[0].bandwidth);
    ASSERT_EQ(0, testbed.open("vn1"));
    testbed.wait(2500);
    EXPECT_EQ(1, testbed.qchip.state.bands[0].bandwidth);
}

// A BSS opens while the neighbouring channels are in their non-occupancy period, so the radio becomes narrower. The
// beacons of the BSS that was already up must then announce the new width. They once continued to announce 80 MHz.
TEST(SharedRadioSettings, ChannelWidthShrinksBesideChannelInNonOccupancyPeriod)
{
    TwoNetworks testbed("BssidNum=2\nSSID1=one\nSSID2=two\nWirelessMode=14\nChannel=36\nHT_BW=1\nVHT_BW=1\n"
                        "IEEE80211H=1\n");
    testbed.setAndWait("vn0", "DfsNOPClean=5");
    testbed.reopenDevice("vn1");
    testbed.wait(1000);
    EXPECT_EQ(0, testbed.qchip.state.bands[0].bandwidth);
}

TEST(SharedRadioSettings, ClientLinkAnnounces40MHzOnlyIfRadioUsesIt)
{
    const std::string alone = "HT_BW=1\nHT_BSSCoexistence=0\n", considerate = "HT_BW=1\nHT_BSSCoexistence=1\n";
    const struct {
        const char *what;
        std::string profile;
        std::function<void(RootApTestbed &)> before, after; // called before and after the link joins
        bool promises;
        u8 channel = 6;
    } cases[] = {
        {"its owner wants 20 MHz", alone, [](RootApTestbed &testbed) { testbed.set("vn0", "HtBw=0"); }, {}, false},
        {"the networks gave up 40 MHz for a neighbour", considerate, {}, {}, true},
        {"a guest can't bear 40 MHz",
         alone,
         {},
         [](RootApTestbed &testbed) {
             testbed.set("vn0", "HtBssCoex=1");
             ASSERT_TRUE(testbed.station("phone").join("ci"));
             ASSERT_TRUE(testbed.station("phone").action({4, 0, 72, 1, 2}));
             testbed.wait(1000);
             testbed.set("vn0", "HtExtcha=1"); // tunes the radio again
         },
         true},
        {"its owner wants 20 MHz from now on",
         alone,
         {},
         [](RootApTestbed &testbed) {
             testbed.set("apcli0", "HtBw=0");
             testbed.set("vn0", "HtBw=0");
             testbed.wait(5000);
         },
         false},
        {"nobody listened for radar beside a narrow channel",
         alone + "IEEE80211H=1\nDfsEnable=1\nRDRegion=FCC\nCountryRegionABand=7\n",
         [](RootApTestbed &testbed) { testbed.wait(65'000); },
         [](RootApTestbed &testbed) {
             testbed.close("vn0");
             HcUpdateRadio(testbed.pAd, BW_20, 52, 0);
             testbed.qchip.state.bands[0].bandwidth = BW_20;
             testbed.root.removeAllClients();
             testbed.up.send(RootApTestbed::ROOT, "who are you");
             testbed.wait(10'000);
         },
         false, 52},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.what);
        RootApTestbed testbed({.ssid = "next door", .bandwidth = 1}, c.channel, c.profile);
        const air::AccessPoint neighbour(testbed.air, 8, air::makeBeacon({2, 0, 0, 0, 0, 8}, "neighbour", 8));
        ASSERT_EQ(0, testbed.open("vn0"));
        if (c.before)
            c.before(testbed);
        ASSERT_TRUE(testbed.open("apcli0") == 0 && testbed.waitUntilLinkUp());
        if (c.after)
            c.after(testbed);
        const air::RootAp::Client *link = testbed.root.client(testbed.up.address());
        ASSERT_TRUE(link);
        const bool supports_40_mhz = air::element(link->elements, 45)[0] & 0x02;
        EXPECT_EQ(c.promises, supports_40_mhz);
        EXPECT_EQ(supports_40_mhz, testbed.qchip.state.bands[0].bandwidth > 0);
    }
}

// When the centre channel or the width changes, the driver must send the new values to the firmware for each BSS and
// each client link. The firmware once kept the values with which each interface had started.
TEST(SharedRadioSettings, NewCentreAndWidthAreSentToFirmwareForEachInterface)
{
    using Places = std::vector<std::pair<int, int>>; // centre channel and width of two BSSs and a client link
    const struct {
        u8 channel;
        std::vector<std::pair<const char *, const char *>> commands;
        Places before, after;
    } cases[] = {
        {6, {{"vn0", "HtExtcha=0"}}, {{8, 1}, {8, 1}, {8, 1}}, {{4, 1}, {4, 1}, {4, 1}}},
        {36, {{"vn0", "VhtBw=0"}}, {{42, 2}, {42, 2}, {42, 2}}, {{42, 1}, {42, 2}, {42, 2}}},
        {36, {{"vn0", "HtBw=0"}, {"vn1", "HtBw=0"}}, {{42, 2}, {42, 2}, {42, 2}}, {{42, 0}, {42, 0}, {42, 2}}},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.commands[0].second);
        RootApTestbed testbed({.ssid = "next door", .bandwidth = 2}, c.channel,
                              "BssidNum=2\nSSID2=guests\nHT_BW=1\nVHT_BW=1\nHT_EXTCHA=1\nHT_BSSCoexistence=0\n");
        ASSERT_TRUE(testbed.join() && testbed.open("vn1") == 0);
        const auto told = [&] {
            Places all;
            for (const WDEV *wdev :
                 {&testbed.pAd->ApCfg.MBSSID[0].wdev, &testbed.pAd->ApCfg.MBSSID[1].wdev, &testbed.link.wdev}) {
                const auto &bss = testbed.qchip.firmware->asked.bsses[wdev->bss_info_argument.BssIndex];
                all.emplace_back(bss.centre, bss.width);
            }
            return all;
        };
        testbed.wait(2500);
        EXPECT_EQ(c.before, told());
        testbed.qchip.firmware->setReplyQuirk(EXT_CMD_ID_BSSINFO_UPDATE, {.times = 1, .status = 1});
        for (const auto &[device, command] : c.commands)
            ASSERT_EQ(0, testbed.set(device, command));
        testbed.wait(2500);
        EXPECT_EQ(c.after, told()) << "one was refused at first";
        testbed.qchip.firmware->refusals.clear();
    }
}

TEST(SharedRadioSettings, GroupFrameRateSurvivesRestartOfOtherBss)
{
    TwoNetworks testbed;
    const u16 usual = testbed.broadcastRate(0);
    testbed.setAndWait("vn0", "McastPhyMode=2");
    const u16 typed = testbed.broadcastRate(0);
    ASSERT_NE(usual, typed);
    testbed.setAndWait("vn1", "SSID=new");
    EXPECT_EQ(typed, testbed.broadcastRate(0));
    testbed.close("vn1");
    testbed.reopenDevice("vn0");
    EXPECT_EQ(usual, testbed.broadcastRate(0)) << "the card opened anew";
}

// --- channels, CAC and scans ----------------------------------------------------------------------------------------
// Each 80 MHz half of a 160 MHz channel has a radar detector of its own.
TEST(RadarDetectors, DetectRadarAfterBandwidthChange)
{
    const struct {
        const char *before, *command;
    } cases[] = {{"VHT_BW=1\n", "VhtBw=2"}, {"VHT_BW=2\n", "VhtBw=1"}, {"VHT_BW=2\n", "HtBw=0"}};
    for (const auto &c : cases) {
        RadarTestbed testbed(kRadar + c.before);
        ASSERT_EQ(0, testbed.open("vn0"));
        testbed.waitSeconds(75);
        testbed.set("vn0", c.command); // the command may also be refused
        testbed.waitSeconds(75);
        testbed.air.radar(52);
        testbed.waitSeconds(10);
        EXPECT_NE(52, testbed.channel()) << c.before << c.command;
    }
}

// A wider channel contains subchannels that had no CAC yet.
TEST(Cac, RunsBeforeRadioGetsWider)
{
    RadarTestbed testbed(kRadar + "VHT_BW=0\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.waitSeconds(75);
    ASSERT_TRUE(testbed.beaconsAfterOneSecond());
    const std::span<CHANNEL_ENTRY> channels = std::span(testbed.pAd->ChannelList).first(testbed.pAd->ChannelListNum);
    const auto further = std::ranges::find(channels, 60, &CHANNEL_ENTRY::Channel);
    ASSERT_NE(channels.end(), further);
    further->NonOccupancy = 20;
    EXPECT_EQ(0, testbed.set("vn0", "VhtBw=1"));
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
    EXPECT_EQ(1, testbed.qchip.state.bands[0].bandwidth) << "radar was there";
    testbed.waitSeconds(20);
    EXPECT_EQ(0, testbed.set("vn0", "VhtBw=1"));
    EXPECT_FALSE(testbed.beaconsAfterOneSecond());
    testbed.waitSeconds(75);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
    EXPECT_EQ(std::pair(u8(52), u8(58)), std::pair(testbed.channel(), testbed.qchip.state.bands[0].central_channel));
}

TEST(AutoChannel, SelectedChannelAppliesToAllNetworksOfBand)
{
    Testbed testbed("BssidNum=2\nSSID1=ci\nSSID2=guests\nWirelessMode=9\nChannel=11\nHT_BW=0\nHT_BSSCoexistence=0\n");
    std::vector<std::unique_ptr<air::AccessPoint>> unassociated_senders;
    for (u8 channel = 2; channel <= 11; channel++) {
        unassociated_senders.push_back(std::make_unique<air::AccessPoint>(
            testbed.air, channel, air::makeBeacon({2, 0xAA, 0, 0, 0, channel}, "stranger", channel)));
        testbed.air.busy[channel] = 70;
    }
    ASSERT_EQ(0, testbed.open("vn0"));
    ASSERT_EQ(0, testbed.open("vn1"));
    ASSERT_EQ(0, testbed.set("vn0", "AutoChannelSel=2"));
    testbed.wait(20'000);
    EXPECT_EQ(1, testbed.qchip.state.bands[0].control_channel);
}

TEST(PartialScan, EndsAtChannelSwitch)
{
    RadarTestbed testbed(kRadar + "VHT_BW=1\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.waitSeconds(75);
    ASSERT_EQ(0, testbed.set("vn0", "PartialScan=1"));
    testbed.waitSeconds(1);
    ASSERT_EQ(0, testbed.set("vn0", "Channel=100"));
    testbed.waitSeconds(30);
    EXPECT_EQ("", testbed.wrong);
}

// BSSs that start together share one scan, so eight BSSs start about as fast as one.
TEST(CoexistenceScan, RunsOnceForNetworksStartedTogether)
{
    const auto start_ms = [](u32 networks) {
        Testbed testbed("BssidNum=" + std::to_string(networks) + "\nWirelessMode=9\nChannel=6\nHT_BW=1\nHT_EXTCHA=1\n");
        const u64 begin = testbed.qchip.now();
        for (u32 i = 0; i < networks; i++)
            EXPECT_EQ(0, testbed.open("vn" + std::to_string(i)));
        EXPECT_EQ(0, testbed.set("vn0", "SSID=ci")); // restarts all BSSs of the band
        return (testbed.qchip.now() - begin) / 1000;
    };
    const u64 one = start_ms(1);
    EXPECT_GT(one, 2000u);
    EXPECT_LT(start_ms(8), one + 2000);
}

// A second BSS starts on a channel where the first one already serves. It uses the present width of the first BSS: a
// scan would silence both, and the result of the last scan may be outdated.
TEST(CoexistenceScan, SecondNetworkUsesWidthOfRunningNetworkWithoutScan)
{
    Testbed testbed("BssidNum=2\nSSID1=ci\nSSID2=guests\nWirelessMode=9\nChannel=6\nHT_BW=1\nHT_BSSCoexistence=1\n");
    const air::AccessPoint neighbour(testbed.air, 8, air::makeBeacon({2, 0, 0, 0, 0, 8}, "neighbour", 8));
    ASSERT_EQ(0, testbed.open("vn0"));
    for (const u8 width : {0, 1}) {
        // In the second round, HtBssCoex=0 returns "vn0" to 40 MHz, although the neighbour is still there.
        for (const char *command : {"HtBssCoex=0", "HtBssCoex=1"})
            ASSERT_TRUE(width == 0 || testbed.set("vn0", command) == 0);
        testbed.wait(10'000);
        const u64 begin = testbed.qchip.now();
        ASSERT_EQ(0, testbed.open("vn1"));
        EXPECT_GT(1000u, (testbed.qchip.now() - begin) / 1000);
        testbed.wait(1000); // the air watcher checks that the radio covers the channel and width in the beacons
        EXPECT_EQ(width, testbed.qchip.state.bands[0].bandwidth);
        testbed.close("vn1");
    }
}

// The user enters a command while the card is too hot. The command must change the BSS of its own device.
TEST(Overheating, CommandChangesItsOwnBssWhileRadiosAreSwitchedOff)
{
    Testbed testbed("BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nSSID1=two\nSSID2=five\nIEEE80211H=0\n");
    ASSERT_EQ((std::pair{0, 0}), (std::pair{testbed.open("vn0"), testbed.open("vn1")}));
    ASSERT_EQ(0, testbed.set("vn0", "tpc=h_en-1:h_th-90:l_en-0:l_th-0:REC_T-60:RFOFF_en-1:RFOFF_th-110:Type-0"));
    for (const u64 ms : {0, 1, 2, 5, 10}) {
        testbed.qchip.scheduleAction(ms * MS, [&] { testbed.qchip.firmware->changeTemperature(120); });
        for (u32 i = 0; i < 20; i++) {
            ASSERT_EQ(0, testbed.set("vn1", "HideSSID=1"));
            ASSERT_TRUE(testbed.pAd->ApCfg.MBSSID[1].HideSSID && !testbed.pAd->ApCfg.MBSSID[0].HideSSID);
            ASSERT_EQ(0, testbed.set("vn1", "HideSSID=0"));
            testbed.wait(1);
        }
        testbed.wait(1000);
        for (const chip::Band &radio : testbed.qchip.state.bands)
            EXPECT_FALSE(radio.on) << ms;
        testbed.qchip.firmware->changeTemperature(40);
        EXPECT_EQ(0, testbed.set("vn0", "RadioOn=1"));
        EXPECT_EQ(0, testbed.set("vn1", "RadioOn=1"));
    }
    EXPECT_TRUE(testbed.station("phone").join("two"));
    EXPECT_TRUE(testbed.station("laptop").join("five"));
}
