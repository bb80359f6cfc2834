// Radar on 5 GHz: the access point leaves its channel, listens before it sends elsewhere, and comes back after half an
// hour at the earliest.
#include "tests/fixtures/radar_house.h"

#include "ql_wifi/embedded/ap/radar/ap_channel_switch.h"
#include "ql_wifi/embedded/ap/radar/ap_dfs.h"
#include "ql_wifi/embedded/ap/radar/dfs_choice.h"
#include "ql_wifi/embedded/ap/radar/non_occupancy.h"
#include "ql_wifi/embedded/common/tasks/mlme.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/hw_ctrl/links/wlan_config.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"

#include "platform/air/passphrase.h"
#include "platform/chip/data_path.h"
#include "platform/chip/firmware.h"
#include "platform/chip/recovery.h"

#include <gtest/gtest.h>

#include <set>

namespace {

// All of region 7; at 80 MHz only the blocks of 52 and 100 are left to choose from.
const std::string k5G = "WirelessMode=14\nChannel=52\nIEEE80211H=1\nDfsEnable=1\nHT_BW=1\nVHT_BW=1\nRDRegion=FCC\n"
                        "CountryRegionABand=7\nAutoChannelSkipList=36;40;44;48;149;153;157;161;144\n";

struct TwoBandRadarTestbed : RadarHouse {
    explicit TwoBandRadarTestbed(const std::string &more = "")
        : RadarHouse("BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;52\nIEEE80211H=1\nDfsEnable=1\nHT_BW=1\n"
                     "VHT_BW=1\nRDRegion=FCC\nCountryRegionABand=7\nSSID1=two\nSSID2=five\n" +
                         more,
                     1)
    {
        for (const char *device : {"vn0", "vn1"})
            EXPECT_EQ(0, open(device));
    }
};

// The firmware holds data back since it heard radar.
void expect_data(House &house, const char *device, const char *ssid)
{
    Station &phone = house.station("phone");
    EXPECT_TRUE(phone.join(ssid));
    house.stack(device).send(phone.address(), "hello");
    house.wait(100);
    EXPECT_EQ(Texts{"hello"}, phone.heard());
}

void setNonOccupancyOfAll(VSMP_ADAPTER *pAd, u16 seconds)
{
    for (u32 i = 0; i < pAd->ChannelListNum; i++)
        pAd->ChannelList[i].NonOccupancy = seconds;
}

} // namespace

TEST(Radar, AccessPointSwitchesChannelAndRunsCac)
{
    RadarHouse house(k5G);
    ASSERT_EQ(0, house.open("vn0"));
    house.pass(50);
    EXPECT_FALSE(house.serves()) << "in its first check";
    house.radar(); // no beacon has to announce anything
    house.pass(2);
    EXPECT_EQ(106, DfsGetCentCh(house.pAd, house.channel(), BW_80));
    house.pass(70);
    EXPECT_TRUE(house.serves());
    house.radar();
    house.pass(3);
    EXPECT_TRUE(house.serves()) << "skipped channels are better than none";
    EXPECT_FALSE(may_have_radar(house.channel()));

    // Where every channel is closed the band is silent until one opens.
    house.set("vn0", "DfsNOPClean=0");
    house.reopen();
    house.set("vn0", "Channel=52");
    house.pass(70);
    EXPECT_TRUE(house.serves());
    house.set("vn0", "DfsNOPClean=600");
    Station &phone = house.station("phone");
    EXPECT_TRUE(phone.join("ql5290"));
    house.radar();
    house.kernel.send("vn0", air::ethernet(phone.address(), house.stack("vn0").address(), "late"));
    house.pass(10);
    const char *const restarts[] = {"SSID=ci", "HtTxStream=1", "RadioOn=2", "WirelessMode=8"};
    for (u32 i = 0; i < 9; i++, house.pass(60)) {
        EXPECT_FALSE(house.serves());
        house.set("vn0", restarts[i % std::size(restarts)]); // and no command begins before
    }
    house.pass(120);
    EXPECT_TRUE(house.serves());
    EXPECT_EQ("", house.wrong);
}

// The firmware says it once, here into rings that the chip's next error takes down unread.
TEST(Radar, DetectionSurvivesRepeatedChipRecovery)
{
    RadarHouse house(k5G);
    ASSERT_EQ(0, house.open("vn0"));
    house.pass(75);
    ASSERT_TRUE(house.serves());
    house.qchip.recovery->start();
    house.kernel.run(110 * MS + 50);
    house.radar();
    house.kernel.run(100);
    house.qchip.recovery->start();
    house.pass(15);
    EXPECT_EQ("", house.wrong);
}

TEST(Radar, ClosedChannelsOf5GHzLeave2GHzUsable)
{
    RadarHouse house(k5G);
    ASSERT_EQ(0, house.open("vn0"));
    house.pass(75);
    house.set("vn0", "DfsNOPClean=600");
    house.radar();
    house.pass(10);
    ASSERT_FALSE(house.serves());
    EXPECT_EQ(0, house.set("vn0", "WirelessMode=9"));
    EXPECT_TRUE(house.station("phone").join("ql5290"));
}

// No data after 200 ms, and beacons that say where to go.
TEST(Radar, ChannelSwitchIsAnnouncedToStations)
{
    constexpr u8 channel_switch = 37;
    RadarHouse house(k5G);
    ASSERT_EQ(0, house.open("vn0"));
    house.pass(75);
    Station &phone = house.station("phone");
    ASSERT_TRUE(phone.join("ql5290"));
    std::set<u8> announced;
    phone.onFrame = [&](const air::Frame &frame) {
        for (std::size_t at = 36; frame.kind() == 0x80 && at + 4 < frame.bytes.size(); at += 2u + frame.bytes[at + 1])
            if (frame.bytes[at] == channel_switch)
                announced.insert(frame.bytes[at + 3]);
    };
    EXPECT_TRUE(house.stack("vn0").send(phone.address(), "before"));
    EXPECT_EQ(Texts{"before"}, phone.heard());
    house.radar();
    for (u32 i = 0; i < 200; i++) {
        house.stack("vn0").send(phone.address(), "after");
        house.kernel.run(10 * MS);
    }
    house.pass(5);
    EXPECT_EQ(std::set<u8>{house.channel()}, announced);
    EXPECT_EQ("", house.wrong);
}

// The chip still has data for the closed channel. Once a second the driver lets it send if the band may: here in each
// millisecond of the move.
TEST(Radar, DataWaitsInChipUntilChannelSwitchEnds)
{
    for (const int zero_wait : {0, 1}) {
        SCOPED_TRACE(zero_wait);
        RadarHouse house(
            "BssidNum=2\nSSID1=ours\nSSID2=guests\nWirelessMode=14\nChannel=52\nIEEE80211H=1\nDfsEnable=1\n"
            "RDRegion=FCC\nCountryRegionABand=7\nDfsZeroWait=" +
            std::to_string(zero_wait) + "\n");
        for (const char *device : {"vn0", "vn1"})
            ASSERT_EQ(0, house.open(device));
        house.pass(100);
        ASSERT_EQ(52, house.channel());
        Station &phone = house.station("phone");
        ASSERT_TRUE(phone.join("ours"));
        house.radar();
        house.kernel.send("vn0", air::ethernet(phone.address(), house.stack("vn0").address(), "late"));
        u32 ms = 0;
        for (; house.channel() == 52 && ms < 5000; ms++) {
            MlmeEnqueue(house.pAd, DFS_STATE_MACHINE, DFS_MSG_START_AGAIN, 0, nullptr, 0);
            MlmeWakeUp(house.pAd);
            house.kernel.run(MS);
        }
        EXPECT_GT(1500u, ms) << "it waited for data that can't leave";
        house.pass(70);
        expect_data(house, "vn0", "ours");
        EXPECT_EQ("", house.wrong);
    }
}

// The chip keeps what it still had for the silent band, and could not keep more than that.
TEST(Radar, InterruptedStreamDoesNotBlockOtherBand)
{
    for (const std::size_t length : {100u, 1000u}) { // the longer texts leave in parts
        TwoBandRadarTestbed house("FragThreshold=600;600\n");
        house.pass(75);
        Station &tv = house.station("tv"), &phone = house.station("phone");
        ASSERT_TRUE(tv.join("five") && phone.join("two"));
        house.qchip.data->air_us = 400'000; // slow, so that frames queue up
        for (u32 i = 0; i < 5000; i++) {
            house.kernel.send("vn1", air::ethernet(tv.address(), house.stack("vn1").address(), "a film"));
            if (i % 64 == 0)
                house.kernel.run(20);
        }
        house.radar();
        house.qchip.data->air_us = 20;
        house.pass(5);
        EXPECT_LT(1000u, house.qchip.data->inside());
        const std::string text(length, 'x');
        house.stack("vn0").send(phone.address(), text);
        EXPECT_EQ(Texts{text}, phone.heard());
        EXPECT_TRUE(house.station("laptop").join("two"));
        house.pass(65);
        EXPECT_EQ(0u, house.qchip.data->inside());
        EXPECT_EQ("", house.wrong);
    }
}

TEST(Radar, WpaHandshakeWaitsUntilChannelSwitchEnds)
{
    RadarHouse house(k5G + "AuthMode=WPA2PSK\nEncrypType=AES\nWPAPSK=open sesame\n");
    ASSERT_EQ(0, house.open("vn0"));
    house.pass(75);
    Station &phone = house.station("phone");
    phone.supplicant = std::make_unique<air::Passphrase>("open sesame");
    house.air.fate = [](const air::Frame &frame) { return frame.data() ? air::Fate::IsLost : air::Fate::Arrives; };
    EXPECT_FALSE(phone.join("ql5290", 500));
    ASSERT_EQ(Station::State::Associated, phone.state());
    house.radar();
    house.pass(5);
    EXPECT_EQ("", house.wrong);
}

// With two bands the other one never notices.
TEST(Radar, OtherBandKeepsSending)
{
    TwoBandRadarTestbed house;
    house.pass(70);
    house.longest_gap_on_2g = 0;
    EXPECT_TRUE(house.serves());
    Station &phone = house.station("phone"), &stranger = house.station("stranger");
    ASSERT_TRUE(phone.join("two"));
    const air::Address five = house.stack("vn1").address(), its = stranger.address();
    air::Bytes data = air::header(air::DATA, air::TO_DS, {five, its, five});
    data.insert(data.end(), {0xAA, 0xAA, 3, 0, 0, 0, 0x88, 0xB5});
    for (u32 i = 0; i < 3; i++) {
        house.radar();
        house.pass(5);
        stranger.follow(house.channel());
        for (u32 frames = 0; frames < 5000; frames++) { // each would be answered with a farewell
            stranger.raw(data);
            house.kernel.run(MS / 10);
        }
        house.stack("vn0").send(phone.address(), "still here");
        house.pass(1);
        EXPECT_EQ(Texts{"still here"}, phone.heard());
        for (u32 minutes = 0; minutes < 10 && !house.serves(); minutes++) { // those of the weather take as long
            house.pass(60);
            phone.say(air::EVERYONE, "here"); // or it is sent away
        }
        EXPECT_TRUE(house.serves());
        house.set("vn1", "Channel=100");
        house.pass(75);
    }
    EXPECT_EQ(6, house.qchip.state.bands[0].control_channel);
    EXPECT_GT(SECOND / 4, house.longest_gap_on_2g);
    EXPECT_EQ("", house.wrong);
}

// Its owner types one setting after the other. No second ever ended, and 5 GHz stayed mute.
TEST(Radar, CacCompletesWhileOtherBandRestarts)
{
    TwoBandRadarTestbed house;
    for (u32 i = 0; i < 100; i++) {
        house.set("vn0", "SSID=two");
        house.wait(700);
        house.look();
    }
    EXPECT_TRUE(house.serves());
    EXPECT_EQ("", house.wrong);
}

// Each BSS reports its last beacon: one restart is enough for all.
TEST(Radar, AllBssesSwitchChannelTogether)
{
    RadarHouse house(k5G + "BssidNum=3\nSSID1=one\nSSID2=two\nSSID3=three\n");
    for (const char *device : {"vn0", "vn1", "vn2"})
        ASSERT_EQ(0, house.open(device));
    house.pass(75);
    u32 restarts = 0;
    house.qchip.firmware->watcher = [&](const chip::Command &command) {
        restarts += command.ext == 0x46 && command.byte(0) == 2; // may send again
    };
    house.radar();
    house.pass(75);
    EXPECT_EQ(1u, restarts);
    for (u32 idx = 0; idx < 3; idx++)
        EXPECT_EQ(house.channel(), house.pAd->ApCfg.MBSSID[idx].wdev.channel);
    EXPECT_TRUE(house.serves());
    EXPECT_EQ("", house.wrong);
}

// Its radio goes to the new channel, and the other BSSs can't go on saying that they will.
TEST(Radar, OpeningBssEndsAnnouncedChannelSwitch)
{
    RadarHouse house("Channel=36\nBssidNum=2\nSSID1=one\nSSID2=two\n" + k5G);
    ASSERT_EQ(0, house.open("vn0"));
    house.pass(1);
    EXPECT_EQ(0, house.set("vn0", "Channel=52"));
    house.wait(3);
    ASSERT_EQ(0, house.open("vn1"));
    house.pass(20);
    EXPECT_EQ(RD_SILENCE_MODE, house.pAd->Dot11_H.RDMode);
    house.radar();
    house.pass(75);
    EXPECT_TRUE(house.serves());
    for (const char *network : {"one", "two"})
        EXPECT_TRUE(house.station(network).join(network));
    EXPECT_EQ("", house.wrong);
}

// The firmware's answer to one of the commands is lost: for three seconds nobody checked the new channel.
TEST(Radar, OpeningBssDoesNotSkipCac)
{
    RadarHouse house("BssidNum=2\nSSID1=one\nSSID2=two\n" + k5G);
    ASSERT_EQ(0, house.open("vn0"));
    house.pass(75);
    house.qchip.firmware->watcher = [&house, is_heard = false](const chip::Command &) mutable {
        if (!std::exchange(is_heard, true))
            house.radar();
    };
    house.qchip.firmware->muteNth(10);
    EXPECT_EQ(0, house.open("vn1"));
    house.pass(75);
    EXPECT_TRUE(house.serves());
    EXPECT_EQ("", house.wrong);
}

TEST(Radar, OpeningBssWaitsUntilChannelIsAvailable)
{
    RadarHouse house("BssidNum=2\nSSID1=one\nSSID2=two\n" + k5G);
    ASSERT_EQ(0, house.open("vn0"));
    house.pass(75);
    house.set("vn0", "DfsNOPClean=600");
    house.radar();
    house.pass(10);
    for (u32 again = 0; again < 2; again++) { // it may also close before it has begun
        EXPECT_EQ(0, house.open("vn1"));
        house.pass(50);
        EXPECT_FALSE(house.serves());
        if (!again) {
            EXPECT_EQ(0, house.close("vn1"));
        }
    }
    house.pass(600);
    EXPECT_TRUE(house.serves());
    EXPECT_TRUE(house.station("phone").join("two"));
    EXPECT_EQ("", house.wrong);
}

// With two bands the other one keeps the card up, and the detector listens on.
TEST(Radar, DetectionCountsWhileAllNetworksAreClosed)
{
    for (const u64 seconds : {20, 70}) { // during the check, and in service
        TwoBandRadarTestbed house;
        house.pass(seconds);
        house.close("vn1");
        house.radar();
        house.pass(3);
        for (u32 closed = 52; closed <= 64; closed += 4) // as wide as the radio listened
            EXPECT_FALSE(CheckNonOccupancyChannel(house.pAd, u8(closed))) << closed;
        ASSERT_EQ(0, house.open("vn1"));
        house.pass(610); // it may have found a channel that the weather's radar uses
        EXPECT_TRUE(house.serves());
        expect_data(house, "vn1", "five");
        EXPECT_EQ("", house.wrong);
    }
}

// The chip still has a frame of the closed network: a farewell for a phone that dozes, or data.
TEST(Radar, RadioLeavesChannelWhileAllNetworksAreClosed)
{
    for (const bool in_check : {true, false}) {
        SCOPED_TRACE(in_check);
        TwoBandRadarTestbed house;
        house.pass(70);
        Station &phone = house.station("phone");
        ASSERT_TRUE(phone.join("five"));
        if (in_check) {
            phone.doze();
            ASSERT_EQ(0, house.set("vn1", "Channel=100"));
            house.pass(10);
            house.close("vn1");
            house.radar();
        } else {
            house.radar();
            house.kernel.send("vn1", air::ethernet(phone.address(), house.stack("vn1").address(), "late"));
            house.close("vn1");
        }
        EXPECT_TRUE(phone.join("two"));
        house.pass(70);
        EXPECT_EQ("", house.wrong);
    }
}

// The profile names the closed channel again.
TEST(Radar, ReopenedCardServesOnOtherChannel)
{
    TwoBandRadarTestbed house;
    house.pass(70);
    house.radar();
    house.pass(5);
    for (const char *device : {"vn0", "vn1"})
        house.close(device);
    for (const char *device : {"vn0", "vn1"})
        ASSERT_EQ(0, house.open(device));
    house.pass(70);
    EXPECT_TRUE(house.serves());
    EXPECT_EQ("", house.wrong);
}

// The firmware may lose a report, or refuse a command while it recovers.
TEST(Radar, LostReportsAndRefusedCommandsAreRepeated)
{
    constexpr u8 detectors = 0x3A, mac_switch = 0x46;
    RadarHouse house(k5G);
    house.qchip.firmware->treat(detectors, {.status = 1});
    ASSERT_EQ(0, house.open("vn0"));
    EXPECT_FALSE(house.qchip.firmware->asked.detectors[0]);
    house.qchip.firmware->treat(detectors, {.times = 0});
    house.pass(10);
    EXPECT_TRUE(house.qchip.firmware->asked.detectors[0]) << "it listens, though it refused at first";
    EXPECT_TRUE(house.qchip.firmware->beacons.holds(0)) << "and is silent as long as it checks";
    house.pass(50);
    house.qchip.firmware->treat(detectors, {.times = 2, .mute = true, .status = 1}); // the end of the check
    house.pass(20);
    EXPECT_TRUE(house.serves());

    VSMP_ADAPTER *pAd = house.pAd;
    house.radar();
    for (auto &beacon : house.qchip.firmware->asked.beacons)
        beacon.csa_count = 0; // the last beacon with an announcement never comes
    house.kernel.run(100 * MS);
    for (auto &beacon : house.qchip.firmware->asked.beacons)
        beacon.csa_count = 0;
    EXPECT_EQ(RD_SWITCHING_MODE, pAd->Dot11_H.RDMode);
    house.qchip.firmware->treat(mac_switch, {.status = 1});
    house.pass(10);
    EXPECT_TRUE(house.qchip.firmware->asked.bands[0].hushed) << "it did not hear that it may send again";
    house.qchip.firmware->treat(mac_switch, {.times = 0});
    house.pass(65);
    EXPECT_TRUE(house.serves());
    EXPECT_FALSE(house.qchip.firmware->asked.bands[0].hushed);
    EXPECT_EQ("", house.wrong);
}

// --- rules ----------------------------------------------------------------------------------------------------------
namespace {

struct RadarRules : OneCard, testing::Test {
    RadarRules() : OneCard({.profile = k5G}) { open("vn0"); }
    void operate(u8 channel, u8 bw)
    {
        WDEV *wdev = &pAd->ApCfg.MBSSID[0].wdev;
        HcUpdateChannel(pAd, channel);
        wlan_config_set_ht_bw(wdev, bw == BW_20 ? HT_BW_20M : HT_BW_40M);
        wlan_config_set_vht_bw(wdev, bw == BW_80 ? VHT_BW_80M : bw == BW_160 ? VHT_BW_160M : VHT_BW_20_40M);
        pAd->Operating[0] = {.ControlChannel = channel, .CentralChannel = channel, .Bw = bw};
    }
    std::string channels_that(const std::function<bool(u8)> &test)
    {
        std::string text;
        for (u32 i = 0; i < pAd->ChannelListNum; i++)
            if (test(pAd->ChannelList[i].Channel))
                text += std::to_string(pAd->ChannelList[i].Channel) + " ";
        return text;
    }
};

} // namespace

TEST_F(RadarRules, RadarClosesTheWholeWidthInUse)
{
    const struct {
        u8 channel, bw;
        const char *closed;
    } cases[] = {
        {56, BW_20, "56 "},
        {56, BW_40, "52 56 "},
        {100, BW_80, "100 104 108 112 "},
        {60, BW_160, "36 40 44 48 52 56 60 64 "},
        {140, BW_160, "132 136 140 "},
    };
    for (const auto &c : cases) {
        operate(c.channel, c.bw);
        setNonOccupancyOfAll(pAd, 0);
        pAd->Dot11_H.RDMode = RD_SILENCE_MODE;
        pAd->DfsParameter.DfsChBand[0] = TRUE;
        WrapDfsSetNonOccupancy(pAd);
        EXPECT_EQ(c.closed, channels_that([this](u8 channel) { return !CheckNonOccupancyChannel(pAd, channel); }));
    }
}

TEST_F(RadarRules, OnlyChannelsThatCarryTheWidthAreChosen)
{
    const struct {
        u8 bw, region, no_radar;
        const char *chosen;
    } cases[] = {
        {BW_20, RD_REGION_FCC, FALSE, "36 40 52 56 60 64 100 104 108 112 116 132 136 140 165 "},
        {BW_40, RD_REGION_FCC, FALSE, "36 40 52 56 60 64 100 104 108 112 132 136 "},
        {BW_80, RD_REGION_CE, FALSE, "36 40 52 56 60 64 100 104 108 112 "}, // there is no 120
        {BW_160, RD_REGION_FCC, FALSE, "36 40 52 56 60 64 "},
        {BW_80, RD_REGION_FCC, TRUE, "36 40 "},
    };
    pAd->ApCfg.AutoChannelSkipListNum = 0;
    for (const u8 skipped : {44, 48, 149, 153, 157, 161})
        pAd->ApCfg.AutoChannelSkipList[pAd->ApCfg.AutoChannelSkipListNum++] = skipped;
    for (const auto &c : cases) {
        operate(36, c.bw);
        pAd->CommonCfg.RDRegion = c.region;
        std::set<u8> seen;
        for (u32 draw = 0; draw < 400; draw++)
            seen.insert(WrapDfsRandomSelectChannel(pAd, c.no_radar));
        EXPECT_EQ(c.chosen, channels_that([&](u8 channel) { return seen.contains(channel); })) << +c.bw;
    }
    setNonOccupancyOfAll(pAd, 100);
    pAd->ChannelList[5].NonOccupancy = 50;
    EXPECT_EQ(0, WrapDfsRandomSelectChannel(pAd, TRUE));
    EXPECT_FALSE(pAd->DfsParameter.DfsStopWifi);
    EXPECT_EQ(pAd->ChannelList[5].Channel, WrapDfsRandomSelectChannel(pAd, FALSE));
    EXPECT_TRUE(pAd->DfsParameter.DfsStopWifi);
    pAd->DfsParameter.DfsStopWifi = FALSE;
}

TEST_F(RadarRules, WeatherRadarChannelsNeedCacOfTenMinutes)
{
    const struct {
        u8 region;
        const char *country;
        u8 channel, bw;
        u16 seconds;
    } cases[] = {
        {RD_REGION_CE, "DE", 120, BW_20, 605},  {RD_REGION_CE, "DE", 116, BW_20, 65},
        {RD_REGION_CE, "DE", 116, BW_40, 605},  {RD_REGION_FCC, "DE", 120, BW_80, 65},
        {RD_REGION_CE, "KR", 124, BW_20, 65},   {RD_REGION_CE, "KR", 128, BW_20, 605},
        {RD_REGION_CE, "KR", 120, BW_40, 65},   {RD_REGION_CE, "KR", 120, BW_80, 605},
        {RD_REGION_CE, "DE", 100, BW_160, 605}, {RD_REGION_CE, "DE", 52, BW_160, 65},
    };
    for (const auto &c : cases) {
        operate(c.channel, c.bw);
        pAd->CommonCfg.RDRegion = c.region;
        std::copy_n(c.country, 3, pAd->CommonCfg.CountryCode);
        DfsCacNormalStart(pAd);
        EXPECT_EQ(c.seconds, pAd->Dot11_H.ChMovingTime) << c.country << " " << +c.channel << " " << +c.bw;
    }
}

// Detectors rest while a station is busy. It may leave before they are told to go on.
TEST(Radar, DetectorsResumeWhenBusyStationLeaves)
{
    RadarHouse house(k5G);
    ASSERT_EQ(0, house.open("vn0"));
    house.pass(75);
    Station &phone = house.station("phone");
    ASSERT_TRUE(phone.join("ql5290"));
    MacTableLookup(house.pAd, phone.address().data())->AvgTxBytes = 2000u << 17;
    house.pass(1);
    EXPECT_FALSE(house.pAd->DfsParameter.RddStarted);
    phone.leave();
    house.pass(3);
    house.radar();
    house.pass(20);
    EXPECT_EQ("", house.wrong);
}

// A check counts only the time that the radio listened, and a survey takes it elsewhere.
TEST(Radar, CacRunsAfterUnfinishedScan)
{
    RadarHouse house(k5G);
    ASSERT_EQ(0, house.open("vn0"));
    house.pass(75);
    house.set("vn0", "SiteSurvey=");
    house.wait(200);
    house.close("vn0");
    ASSERT_EQ(0, house.open("vn0"));
    house.pass(75);
    EXPECT_TRUE(house.serves());
}

// Its stations listen where it was, and beacons have to tell them where it goes.
TEST(Radar, DetectionEndsScan)
{
    constexpr u8 channel_switch = 37;
    for (const char *survey : {"SiteSurvey=", "AutoChannelSel=3"}) {
        RadarHouse house(k5G);
        ASSERT_EQ(0, house.open("vn0"));
        house.pass(75);
        Station &phone = house.station("phone");
        ASSERT_TRUE(phone.join("ql5290"));
        u32 announced = 0;
        phone.onFrame = [&](const air::Frame &frame) {
            announced += frame.kind() == air::BEACON && air::hasElement(frame.body().subspan(12), channel_switch);
        };
        EXPECT_EQ(0, house.set("vn0", survey));
        house.wait(300);
        ASSERT_NE(52, house.channel());
        house.qchip.firmware->radar(0); // it was heard just before
        house.pass(3);
        EXPECT_LE(5u, announced) << survey;
        EXPECT_NE(Station::State::Associated, phone.state()) << survey;
        house.pass(75);
        EXPECT_TRUE(house.serves()) << survey;
        EXPECT_EQ("", house.wrong) << survey;
    }
}

// A detector's test makes the same report, and the access point stays where it is.
TEST(Radar, DetectorTestCausesNoChannelSwitch)
{
    RadarHouse house(k5G);
    ASSERT_EQ(0, house.open("vn0"));
    house.pass(75);
    house.set("vn0", "RadarDetectStart=0");
    house.radar();
    house.pass(5);
    EXPECT_EQ(52, house.channel());
    EXPECT_EQ(RD_NORMAL_MODE, house.pAd->Dot11_H.RDMode);
    EXPECT_EQ(0, house.qchip.firmware->asked.beacons[0].csa_count);
    expect_data(house, "vn0", "ql5290");
    house.set("vn0", "DfsNOPClean=0");
}
