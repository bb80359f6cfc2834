// Radios that several networks share: on and off, their widths, their channels.
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/mcu/fw_ids.h"
#include "tests/embedded/ap/client/next_door.h"
#include "tests/fixtures/bytes.h"
#include "tests/fixtures/radar_house.h"

#include "platform/air/access_point.h"
#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

namespace {

const std::string kTwoOn2G =
    "BssidNum=2\nSSID1=ci\nSSID2=guests\nWirelessMode=9\nChannel=6\nHT_BW=1\nHT_EXTCHA=1\nHT_BSSCoexistence=0\n";
const std::string kRadar = "WirelessMode=14\nChannel=52\nCountryRegionABand=7\nIEEE80211H=1\nDfsEnable=1\nRDRegion=CE\n"
                           "HT_BW=1\n";

struct SharedRadio : testing::Test {
    House house{kTwoOn2G};
    Station &phone = house.station("phone");

    void SetUp() override
    {
        ASSERT_EQ(0, house.open("vn0"));
        ASSERT_EQ(0, house.open("vn1"));
    }
};

} // namespace

TEST_F(SharedRadio, RadioOnFromOneBssRestoresAll)
{
    ASSERT_EQ(0, house.set("vn1", "RadioOn=0"));
    ASSERT_EQ(0, house.set("vn0", "RadioOn=1"));
    ASSERT_EQ(0, house.set("vn1", "RadioOn=1"));
    house.wait(3000);
    ASSERT_TRUE(phone.join("guests"));
    house.stack("vn1").send(phone.address(), "hello");
    EXPECT_EQ(Texts{"hello"}, phone.heard());
}

TEST_F(SharedRadio, RadioOnWorksAfterBssOpenedMeanwhile)
{
    ASSERT_EQ(0, house.set("vn0", "RadioOn=0"));
    house.close("vn1");
    house.open("vn1");
    ASSERT_EQ(0, house.set("vn0", "RadioOn=1"));
    house.wait(3000);
    EXPECT_TRUE(phone.join("ci"));
}

TEST_F(SharedRadio, SecondaryChannelMatchesAllBeacons)
{
    constexpr u8 ht_operation = 61, above = 1, below = 3;
    constexpr std::size_t elements_at = 32 + 24 + 12; // behind descriptor, header and fixed fields
    ASSERT_EQ(0, house.set("vn1", "HtExtcha=0"));
    ASSERT_EQ(0, house.close("vn0"));
    ASSERT_EQ(0, house.open("vn0"));
    house.wait(3000);
    const u8 side = house.qchip.state.bands[0].central_channel == 8 ? above : below;
    for (const MBSS_ENTRY &bss : std::span(house.pAd->ApCfg.MBSSID).first(2)) {
        const std::span<const u8> beacon = house.qchip.firmware->asked.beacons[bss.wdev.OmacIdx].frame;
        ASSERT_LT(elements_at, beacon.size());
        const auto operation = air::element(beacon.subspan(elements_at), ht_operation);
        ASSERT_LT(1u, operation.size());
        EXPECT_EQ(side, operation[1] & 3) << bss.Ssid;
    }
    house.air.watcher.complaints.clear(); // of the same
}

TEST_F(SharedRadio, NewCentreChannelReachesFirmwareForAllBsses)
{
    ASSERT_EQ(0, house.close("vn0"));
    ASSERT_EQ(0, house.set("vn0", "HtExtcha=0"));
    ASSERT_EQ(0, house.open("vn0"));
    house.wait(3000);
    ASSERT_EQ(4, house.qchip.state.bands[0].central_channel);
    for (const MBSS_ENTRY &bss : std::span(house.pAd->ApCfg.MBSSID).first(2))
        EXPECT_EQ(4, house.qchip.firmware->asked.bsses[bss.wdev.bss_info_argument.BssIndex].centre) << bss.Ssid;
}

// --- what one interface was told, or brings along, holds for all -----------------------------------------------------
namespace {

const std::string kTwoRadios = "BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nSSID1=two\nSSID2=five\n"
                               "HT_BW=1\nHT_BSSCoexistence=0\nApCliWirelessMode=9;14\n",
                  kOneRadio = "BssidNum=2\nSSID1=one\nSSID2=two\nWirelessMode=9;9\nChannel=6\nHT_BW=1\n"
                              "HT_BSSCoexistence=0\n";

struct TwoNetworks : House {
    explicit TwoNetworks(const std::string &profile = kOneRadio) : House(profile)
    {
        EXPECT_EQ(0, open("vn0") | open("vn1"));
        wait(1000);
    }
    void type(const char *device, const char *command)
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
    u32 rtsBytes(u32 band) const
    {
        const auto &rts = qchip.firmware->asked.bands[band].rts;
        return rts[4] | u32(rts[5]) << 8;
    }
    // The centre of its 40 MHz, as its beacons promise it and as the first radio has it.
    std::pair<int, int> centres(const char *device)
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

TEST(SharedSettings, SecondaryChannelIsSameForAllNetworks)
{
    constexpr std::pair below{4, 4}, above{8, 8};
    {
        TwoNetworks house(kTwoRadios);
        house.type("vn0", "HtExtcha=0");
        ASSERT_EQ(below, house.centres("vn0"));
        house.reopenDevice("apcli0");
        EXPECT_EQ(below, house.centres("vn0")) << "a link opened";
    }
    {
        TwoNetworks house;
        house.type("vn0", "HtExtcha=0");
        house.reopenDevice("vn1");
        EXPECT_EQ(below, house.centres("vn0")) << "a neighbour opened";
    }
    TwoNetworks house;
    house.type("vn0", "WirelessMode=4");
    ASSERT_EQ(above, house.centres("vn1"));
    house.type("vn0", "HtBw=1");
    EXPECT_EQ(above, house.centres("vn1")) << "a neighbour that can't be wide was told to be";
}

TEST(SharedSettings, RtsThresholdSurvivesOpeningOfClientLink)
{
    constexpr std::pair of_profile{500u, 600u}, typed{700u, 600u};
    TwoNetworks house(kTwoRadios + "RTSThreshold=500;600\n");
    house.reopenDevice("apcli0");
    house.reopenDevice("apcli1");
    EXPECT_EQ(of_profile, std::pair(house.rtsBytes(0), house.rtsBytes(1)));
    house.type("vn0", "RTSThreshold=700");
    house.reopenDevice("apcli0");
    EXPECT_EQ(typed, std::pair(house.rtsBytes(0), house.rtsBytes(1)));
}

// Else the access point next door sends 40 MHz to a radio that listens to 20.
TEST(SharedSettings, BandwidthIsLimitedToOpenNetworks)
{
    TwoNetworks house;
    house.type("vn0", "HtBw=0");
    house.close("vn1");
    house.type("vn0", "SSID=one"); // restarts the band
    EXPECT_EQ(0, house.qchip.state.bands[0].bandwidth);
    ASSERT_EQ(0, house.open("vn1"));
    house.wait(2500);
    EXPECT_EQ(1, house.qchip.state.bands[0].bandwidth);
}

// Whoever opens beside a closed channel narrows it, also for the network that serves already: its beacons went on
// promising 80 MHz, and the house complains.
TEST(SharedSettings, BandwidthExcludesChannelInNonOccupancy)
{
    TwoNetworks house("BssidNum=2\nSSID1=one\nSSID2=two\nWirelessMode=14\nChannel=36\nHT_BW=1\nVHT_BW=1\n"
                      "IEEE80211H=1\n");
    house.type("vn0", "DfsNOPClean=5");
    house.reopenDevice("vn1");
    house.wait(1000);
    EXPECT_EQ(0, house.qchip.state.bands[0].bandwidth);
    EXPECT_EQ(Texts{}, std::exchange(house.air.watcher.complaints, {}));

    house.qchip.firmware->treat(EXT_CMD_ID_CHANNEL_SWITCH, {.times = 4, .status = 1}); // and nobody tuned it again
    house.set("vn0", "SSID=one");
    house.wait(15'000);
    EXPECT_EQ(2, house.qchip.state.bands[0].bandwidth);
    house.qchip.firmware->refusals.clear();
    house.air.watcher.complaints.clear(); // of those seconds
}

// The chip takes twice 80 MHz side by side for 160. The band started again and again, since nobody expected that.
TEST(SharedSettings, StationStaysOnTwoAdjacentSegments)
{
    House house("SSID=wide\nWirelessMode=14\nChannel=36\nHT_BW=1\nVHT_BW=3\nVHT_Sec80_Channel=58\n");
    ASSERT_EQ(0, house.open("vn0"));
    ASSERT_TRUE(house.station("phone").join("wide"));
    house.wait(10'000);
    EXPECT_TRUE(house.station("phone").joined());
}

TEST(SharedSettings, BandwidthMatchesCapabilitiesOfClientLink)
{
    const std::string alone = "HT_BW=1\nHT_BSSCoexistence=0\n", considerate = "HT_BW=1\nHT_BSSCoexistence=1\n";
    const struct {
        const char *what;
        std::string profile;
        std::function<void(RootApTestbed &)> before, after; // the link joins
        bool promises;
        u8 channel = 6;
    } cases[] = {
        {"its owner wants 20 MHz", alone, [](RootApTestbed &house) { house.set("vn0", "HtBw=0"); }, {}, false},
        {"the networks gave up 40 MHz for a neighbour", considerate, {}, {}, true},
        {"a guest can't bear 40 MHz",
         alone,
         {},
         [](RootApTestbed &house) {
             house.set("vn0", "HtBssCoex=1");
             ASSERT_TRUE(house.station("phone").join("ci"));
             ASSERT_TRUE(house.station("phone").action({4, 0, 72, 1, 2}));
             house.wait(1000);
             house.set("vn0", "HtExtcha=1"); // the radio is tuned anew
         },
         true},
        {"its owner wants 20 MHz from now on",
         alone,
         {},
         [](RootApTestbed &house) {
             house.set("apcli0", "HtBw=0");
             house.set("vn0", "HtBw=0");
             house.wait(5000);
         },
         false},
        {"nobody listened for radar beside a narrow channel",
         alone + "IEEE80211H=1\nDfsEnable=1\nRDRegion=FCC\nCountryRegionABand=7\n",
         [](RootApTestbed &house) { house.wait(65'000); },
         [](RootApTestbed &house) {
             house.close("vn0");
             HcUpdateRadio(house.pAd, BW_20, 52, 0);
             house.qchip.state.bands[0].bandwidth = BW_20;
             house.root.forget();
             house.up.send(RootApTestbed::ROOT, "who are you");
             house.wait(10'000);
         },
         false, 52},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.what);
        RootApTestbed house({.ssid = "next door", .bandwidth = 1}, c.channel, c.profile);
        const air::AccessPoint neighbour(house.air, 8, air::beaconOf({2, 0, 0, 0, 0, 8}, "neighbour", 8));
        ASSERT_EQ(0, house.open("vn0"));
        if (c.before)
            c.before(house);
        ASSERT_TRUE(house.open("apcli0") == 0 && house.waitUntilUp());
        if (c.after)
            c.after(house);
        const air::RootAp::Client *link = house.root.client(house.up.address());
        ASSERT_TRUE(link);
        const bool hears_40 = air::element(link->elements, 45)[0] & 0x02;
        EXPECT_EQ(c.promises, hears_40);
        EXPECT_EQ(hears_40, house.qchip.state.bands[0].bandwidth > 0);
    }
}

// The firmware went on with the centre and the width that each had when it came up.
TEST(SharedSettings, FirmwareKnowsCentreAndWidthOfEachInterface)
{
    using Places = std::vector<std::pair<int, int>>; // centre and width of two networks and a link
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
        RootApTestbed house({.ssid = "next door", .bandwidth = 2}, c.channel,
                            "BssidNum=2\nSSID2=guests\nHT_BW=1\nVHT_BW=1\nHT_EXTCHA=1\nHT_BSSCoexistence=0\n");
        ASSERT_TRUE(house.join() && house.open("vn1") == 0);
        const auto told = [&] {
            Places all;
            for (const WDEV *wdev :
                 {&house.pAd->ApCfg.MBSSID[0].wdev, &house.pAd->ApCfg.MBSSID[1].wdev, &house.link.wdev}) {
                const auto &bss = house.qchip.firmware->asked.bsses[wdev->bss_info_argument.BssIndex];
                all.emplace_back(bss.centre, bss.width);
            }
            return all;
        };
        house.wait(2500);
        EXPECT_EQ(c.before, told());
        house.qchip.firmware->treat(EXT_CMD_ID_BSSINFO_UPDATE, {.times = 1, .status = 1});
        for (const auto &[device, command] : c.commands)
            ASSERT_EQ(0, house.set(device, command));
        house.wait(2500);
        EXPECT_EQ(c.after, told()) << "one was refused at first";
        house.qchip.firmware->refusals.clear();
    }
}

TEST(SharedSettings, GroupFrameRateSurvivesRestartOfOtherBss)
{
    TwoNetworks house;
    const u16 usual = house.broadcastRate(0);
    house.type("vn0", "McastPhyMode=2");
    const u16 typed = house.broadcastRate(0);
    ASSERT_NE(usual, typed);
    house.type("vn1", "SSID=new");
    EXPECT_EQ(typed, house.broadcastRate(0));
    house.close("vn1");
    house.reopenDevice("vn0");
    EXPECT_EQ(usual, house.broadcastRate(0)) << "the card opened anew";
}

// --- channels -------------------------------------------------------------------------------------------------------
// Each half of 160 MHz has a detector of its own.
TEST(RadarDetectors, DetectRadarAfterBandwidthChange)
{
    const struct {
        const char *before, *command;
    } cases[] = {{"VHT_BW=1\n", "VhtBw=2"}, {"VHT_BW=2\n", "VhtBw=1"}, {"VHT_BW=2\n", "HtBw=0"}};
    for (const auto &c : cases) {
        RadarHouse house(kRadar + c.before);
        ASSERT_EQ(0, house.open("vn0"));
        house.pass(75);
        house.set("vn0", c.command); // whether it is taken or not
        house.pass(75);
        house.air.radar(52);
        house.pass(10);
        EXPECT_NE(52, house.channel()) << c.before << c.command;
    }
}

// A wider channel has a part that nobody has listened to.
TEST(Cac, RunsBeforeRadioGetsWider)
{
    RadarHouse house(kRadar + "VHT_BW=0\n");
    ASSERT_EQ(0, house.open("vn0"));
    house.pass(75);
    ASSERT_TRUE(house.serves());
    const std::span<CHANNEL_ENTRY> channels = std::span(house.pAd->ChannelList).first(house.pAd->ChannelListNum);
    const auto further = std::ranges::find(channels, 60, &CHANNEL_ENTRY::Channel);
    ASSERT_NE(channels.end(), further);
    further->NonOccupancy = 20;
    EXPECT_EQ(0, house.set("vn0", "VhtBw=1"));
    EXPECT_TRUE(house.serves());
    EXPECT_EQ(1, house.qchip.state.bands[0].bandwidth) << "radar was there";
    house.pass(20);
    EXPECT_EQ(0, house.set("vn0", "VhtBw=1"));
    EXPECT_FALSE(house.serves());
    house.pass(75);
    EXPECT_TRUE(house.serves());
    EXPECT_EQ(std::pair(u8(52), u8(58)), std::pair(house.channel(), house.qchip.state.bands[0].central_channel));
}

TEST(AutoChannel, ChoiceAppliesToAllNetworksOfBand)
{
    House house("BssidNum=2\nSSID1=ci\nSSID2=guests\nWirelessMode=9\nChannel=11\nHT_BW=0\nHT_BSSCoexistence=0\n");
    std::vector<std::unique_ptr<air::AccessPoint>> strangers;
    for (u8 channel = 2; channel <= 11; channel++) {
        strangers.push_back(std::make_unique<air::AccessPoint>(
            house.air, channel, air::beaconOf({2, 0xAA, 0, 0, 0, channel}, "stranger", channel)));
        house.air.busy[channel] = 70;
    }
    ASSERT_EQ(0, house.open("vn0"));
    ASSERT_EQ(0, house.open("vn1"));
    ASSERT_EQ(0, house.set("vn0", "AutoChannelSel=2"));
    house.wait(20'000);
    EXPECT_EQ(1, house.qchip.state.bands[0].control_channel);
}

TEST(PartialScan, EndsAtChannelSwitch)
{
    RadarHouse house(kRadar + "VHT_BW=1\n");
    ASSERT_EQ(0, house.open("vn0"));
    house.pass(75);
    ASSERT_EQ(0, house.set("vn0", "PartialScan=1"));
    house.pass(1);
    ASSERT_EQ(0, house.set("vn0", "Channel=100"));
    house.pass(30);
    EXPECT_EQ("", house.wrong);
}

// Eight networks start as fast as one: they listen for neighbours once. The other band answers meanwhile.
TEST(CoexistenceScan, RunsOnceForNetworksStartedTogether)
{
    const auto start_ms = [](u32 networks) {
        House house("BssidNum=" + std::to_string(networks) + "\nWirelessMode=9\nChannel=6\nHT_BW=1\nHT_EXTCHA=1\n");
        const u64 begin = house.qchip.now();
        for (u32 i = 0; i < networks; i++)
            EXPECT_EQ(0, house.open("vn" + std::to_string(i)));
        EXPECT_EQ(0, house.set("vn0", "SSID=ci")); // all of them once more
        return (house.qchip.now() - begin) / 1000;
    };
    const u64 one = start_ms(1);
    EXPECT_GT(one, 2000u);
    EXPECT_LT(start_ms(8), one + 2000);
}

TEST(SiteSurvey, OtherBandAnswersProbeRequestsMeanwhile)
{
    House house("BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nSSID1=two\nSSID2=five\nIEEE80211H=0\n");
    ASSERT_EQ((std::pair{0, 0}), (std::pair{house.open("vn0"), house.open("vn1")}));
    house.wait(1000);
    u32 answers = 0;
    house.air.tap = [&](const air::Frame &frame) {
        answers += frame.kind() == air::PROBE_RESPONSE && frame.channel == 36;
    };
    ASSERT_EQ(0, house.set("vn0", "SiteSurvey="));
    house.wait(200);
    ASSERT_TRUE(house.pAd->ApScanRunning);
    Station &phone = house.station("phone");
    phone.habits.channels = {36};
    phone.seek("five");
    house.wait(300);
    EXPECT_TRUE(house.pAd->ApScanRunning);
    EXPECT_LT(0u, answers);
    house.air.tap = nullptr;
}

// Whoever types while the card is too hot still reaches his own network.
TEST(Overheating, AllRadiosAreSwitchedOffAndCommandsKeepTheirBss)
{
    House house("BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nSSID1=two\nSSID2=five\nIEEE80211H=0\n");
    ASSERT_EQ((std::pair{0, 0}), (std::pair{house.open("vn0"), house.open("vn1")}));
    ASSERT_EQ(0, house.set("vn0", "tpc=h_en-1:h_th-90:l_en-0:l_th-0:REC_T-60:RFOFF_en-1:RFOFF_th-110:Type-0"));
    for (const u64 ms : {0, 1, 2, 5, 10}) {
        house.qchip.later(ms * MS, [&] { house.qchip.firmware->warmTo(120); });
        for (u32 i = 0; i < 20; i++) {
            ASSERT_EQ(0, house.set("vn1", "HideSSID=1"));
            ASSERT_TRUE(house.pAd->ApCfg.MBSSID[1].HideSSID && !house.pAd->ApCfg.MBSSID[0].HideSSID);
            ASSERT_EQ(0, house.set("vn1", "HideSSID=0"));
            house.wait(1);
        }
        house.wait(1000);
        for (const chip::Band &radio : house.qchip.state.bands)
            EXPECT_FALSE(radio.on) << ms;
        house.qchip.firmware->warmTo(40);
        EXPECT_EQ(0, house.set("vn0", "RadioOn=1"));
        EXPECT_EQ(0, house.set("vn1", "RadioOn=1"));
    }
    EXPECT_TRUE(house.station("phone").join("two"));
    EXPECT_TRUE(house.station("laptop").join("five"));
}
