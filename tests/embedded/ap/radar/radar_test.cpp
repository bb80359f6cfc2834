// Radar on 5 GHz: the access point leaves its channel. If the new channel needs radar detection, the access point does
// a CAC before it sends there. It returns to the old channel after the non-occupancy period of half an hour at the
// earliest.
#include "tests/fixtures/radar_testbed.h"

#include "ql_wifi/embedded/ap/radar/ap_dfs.h"
#include "ql_wifi/embedded/ap/radar/dfs_choice.h"
#include "ql_wifi/embedded/ap/radar/non_occupancy.h"
#include "ql_wifi/embedded/common/tasks/mlme.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/mcu/fw_ids.h"

#include "platform/air/passphrase.h"
#include "platform/chip/data_path.h"
#include "platform/chip/firmware.h"
#include "platform/chip/recovery.h"

#include <gtest/gtest.h>

#include <set>

namespace {

// Of the 80 MHz channels in region 7, the skip list and the rules of the FCC leave two to select from: 52 to 64, and
// 100 to 112.
const std::string k5G = "WirelessMode=14\nChannel=52\nIEEE80211H=1\nDfsEnable=1\nHT_BW=1\nVHT_BW=1\nRDRegion=FCC\n"
                        "CountryRegionABand=7\nAutoChannelSkipList=36;40;44;48;149;153;157;161;144\n";

struct TwoBandRadarTestbed : RadarTestbed {
    explicit TwoBandRadarTestbed(const std::string &more = "")
        : RadarTestbed("BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;52\nIEEE80211H=1\nDfsEnable=1\nHT_BW=1\n"
                       "VHT_BW=1\nRDRegion=FCC\nCountryRegionABand=7\nSSID1=two\nSSID2=five\n" +
                           more,
                       1)
    {
        for (const char *device : {"vn0", "vn1"})
            EXPECT_EQ(0, open(device));
    }
};

// Expects that a station can join and receives data. After radar, the firmware sends no data until the driver allows it
// again.
void expectStationJoinsAndReceivesData(Testbed &testbed, const char *device, const char *ssid)
{
    Station &phone = testbed.station("phone");
    EXPECT_TRUE(phone.join(ssid));
    testbed.stack(device).send(phone.address(), "hello");
    testbed.wait(100);
    EXPECT_EQ(Texts{"hello"}, phone.receivedMessages());
}

void setNonOccupancyOfAllChannels(VSMP_ADAPTER *pAd, u16 seconds)
{
    for (u32 i = 0; i < pAd->ChannelListNum; i++)
        pAd->ChannelList[i].NonOccupancy = seconds;
}

} // namespace

TEST(Radar, DetectionSwitchesChannelOrSilencesBand)
{
    RadarTestbed testbed(k5G);
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.waitSeconds(50);
    EXPECT_FALSE(testbed.beaconsAfterOneSecond()) << "in its first check";
    testbed.radar(); // during the CAC, there are no beacons that could announce the switch
    testbed.waitSeconds(2);
    EXPECT_EQ(106, DfsGetCentCh(testbed.pAd, testbed.channel(), BW_80));
    testbed.waitSeconds(70);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
    testbed.radar();
    testbed.waitSeconds(3);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond()) << "skipped channels are better than none";
    EXPECT_FALSE(is_5g_dfs_channel(testbed.channel()));

    // If all channels are in their non-occupancy period, the band is silent until the first period ends.
    testbed.set("vn0", "DfsNOPClean=0");
    testbed.clearNonOccupancy();
    testbed.set("vn0", "Channel=52");
    testbed.waitSeconds(70);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
    testbed.set("vn0", "DfsNOPClean=600");
    Station &phone = testbed.station("phone");
    EXPECT_TRUE(phone.join("ci"));
    testbed.radar();
    testbed.kernel.send("vn0", air::buildEthernetFrame(phone.address(), testbed.stack("vn0").address(), "late"));
    testbed.waitSeconds(10);
    const char *const restarts[] = {"SSID=ci", "HtTxStream=1", "RadioOn=2", "WirelessMode=8"};
    for (u32 i = 0; i < 9; i++, testbed.waitSeconds(60)) {
        EXPECT_FALSE(testbed.beaconsAfterOneSecond());
        testbed.set("vn0", restarts[i % std::size(restarts)]); // these commands must not end the silence early
    }
    testbed.waitSeconds(120);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
    EXPECT_EQ("", testbed.wrong);
}

// The firmware reports radar only once. Here, the report is in a ring that the next chip recovery clears before the
// driver reads it.
TEST(Radar, RadarReportClearedByChipRecoveryStillTakesEffect)
{
    RadarTestbed testbed(k5G);
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.waitSeconds(75);
    ASSERT_TRUE(testbed.beaconsAfterOneSecond());
    testbed.qchip.recovery->start();
    testbed.kernel.run(110 * MS + 50);
    testbed.radar();
    testbed.kernel.run(100);
    testbed.qchip.recovery->start();
    testbed.waitSeconds(15);
    EXPECT_EQ("", testbed.wrong);
}

TEST(Radar, NonOccupancyOn5GHzLeaves2GHzUsable)
{
    RadarTestbed testbed(k5G);
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.waitSeconds(75);
    testbed.set("vn0", "DfsNOPClean=600");
    testbed.radar();
    testbed.waitSeconds(10);
    ASSERT_FALSE(testbed.beaconsAfterOneSecond());
    EXPECT_EQ(0, testbed.set("vn0", "WirelessMode=9"));
    EXPECT_TRUE(testbed.station("phone").join("ci"));
}

// After radar, the access point sends data for at most 200 ms, and its beacons announce the new channel.
TEST(Radar, ChannelSwitchIsAnnouncedToStations)
{
    constexpr u8 channel_switch = 37;
    RadarTestbed testbed(k5G);
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.waitSeconds(75);
    Station &phone = testbed.station("phone");
    ASSERT_TRUE(phone.join("ci"));
    std::set<u8> announced;
    phone.onFrame = [&](const air::Frame &frame) {
        for (std::size_t at = 36; frame.kind() == 0x80 && at + 4 < frame.bytes.size(); at += 2u + frame.bytes[at + 1])
            if (frame.bytes[at] == channel_switch)
                announced.insert(frame.bytes[at + 3]);
    };
    EXPECT_TRUE(testbed.stack("vn0").send(phone.address(), "before"));
    EXPECT_EQ(Texts{"before"}, phone.receivedMessages());
    testbed.radar();
    for (u32 i = 0; i < 200; i++) {
        testbed.stack("vn0").send(phone.address(), "after");
        testbed.kernel.run(10 * MS);
    }
    testbed.waitSeconds(5);
    EXPECT_EQ(std::set<u8>{testbed.channel()}, announced);
    EXPECT_EQ("", testbed.wrong);
}

// The chip still has data for the channel with radar. After radar, the driver checks once a second whether the band may
// send data again. The test triggers this check in each millisecond of the channel switch.
TEST(Radar, PendingDataDoesNotDelayChannelSwitch)
{
    for (const int zero_wait : {0, 1}) {
        SCOPED_TRACE(zero_wait);
        RadarTestbed testbed(
            "BssidNum=2\nSSID1=ours\nSSID2=guests\nWirelessMode=14\nChannel=52\nIEEE80211H=1\nDfsEnable=1\n"
            "RDRegion=FCC\nCountryRegionABand=7\nDfsZeroWait=" +
            std::to_string(zero_wait) + "\n");
        for (const char *device : {"vn0", "vn1"})
            ASSERT_EQ(0, testbed.open(device));
        testbed.waitSeconds(100);
        ASSERT_EQ(52, testbed.channel());
        Station &phone = testbed.station("phone");
        ASSERT_TRUE(phone.join("ours"));
        testbed.radar();
        testbed.kernel.send("vn0", air::buildEthernetFrame(phone.address(), testbed.stack("vn0").address(), "late"));
        u32 ms = 0;
        for (; testbed.channel() == 52 && ms < 5000; ms++) {
            MlmeEnqueue(testbed.pAd, DFS_STATE_MACHINE, DFS_MSG_START_AGAIN, 0, nullptr, 0);
            MlmeWakeUp(testbed.pAd);
            testbed.kernel.run(MS);
        }
        EXPECT_GT(1500u, ms) << "it waited for data that can't leave";
        testbed.waitSeconds(70);
        expectStationJoinsAndReceivesData(testbed, "vn0", "ours");
        EXPECT_EQ("", testbed.wrong);
    }
}

// A broadcast reaches the chip after radar, and waits there until the band has switched its channel. The BSSs restart
// meanwhile, and one of the networks is unencrypted. In the last case, the firmware does not respond to 16 commands, so
// the keys of the BSSs are installed more than 30 s after the restart.
TEST(Radar, PendingGroupFramesStayEncryptedAfterChannelSwitch)
{
    const struct {
        const char *sender, *closes_before, *closes_after;
        u32 lost_responses = 0;
    } cases[] = {{"vn3", "", ""}, {"vn3", "vn1", ""}, {"vn3", "", "vn3"}, {"vn0", "", "vn0"}, {"vn3", "", "", 16}};
    for (const auto &c : cases) {
        SCOPED_TRACE(&c - cases);
        RadarTestbed testbed(
            "BssidNum=4\nSSID=home;guests;children;things\nAuthMode=WPA2PSK;OPEN;WPA2PSK;WPA2PSK\n"
            "EncrypType=AES;NONE;AES;AES\nWPAPSK1=open sesame\nWPAPSK3=open sesame\nWPAPSK4=open sesame\n"
            "WirelessMode=14\nChannel=52\nIEEE80211H=1\nDfsEnable=1\nHT_BW=1\nVHT_BW=1\nRDRegion=FCC\n"
            "CountryRegionABand=2\n");
        for (const char *device : {"vn0", "vn1", "vn2", "vn3"})
            ASSERT_EQ(0, testbed.open(device));
        testbed.close(c.closes_before);
        testbed.waitSeconds(70);
        Station &phone = testbed.station("phone");
        phone.supplicant = std::make_unique<air::Passphrase>("open sesame");
        ASSERT_TRUE(phone.join(c.sender == std::string("vn0") ? "home" : "things"));
        testbed.wait(200);
        Texts sent;
        testbed.air.tap = [&](const air::Frame &frame) {
            if (frame.carriesData() && frame.address(1) == air::BROADCAST_ADDRESS)
                sent.push_back(frame.key ? "encrypted" : "in clear");
        };
        testbed.radar();
        if (c.lost_responses)
            testbed.qchip.firmware->setReplyQuirk(EXT_CMD_ID_BSSINFO_UPDATE, {.times = c.lost_responses, .mute = true});
        const air::Address own = testbed.stack(c.sender).address();
        testbed.kernel.send(c.sender, air::buildEthernetFrame(air::BROADCAST_ADDRESS, own, "secret"));
        testbed.wait(50);
        testbed.close(c.closes_after);
        testbed.waitSeconds(c.lost_responses ? 100 : 5);
        testbed.air.tap = nullptr;
        EXPECT_GT(52, testbed.channel());
        EXPECT_EQ(Texts{"encrypted"}, sent);
        if (c.lost_responses) // on the new channel, beacons named the old channel until the firmware responded
            testbed.air.watcher.violations.clear();
    }
}

// Data for a station reaches the chip after a radar report. The firmware refuses the channel switch of the first BSS
// (two attempts), or of both BSSs (four attempts).
TEST(Radar, PendingDataStaysEncryptedAfterRefusedChannelSwitches)
{
    for (const u32 refused : {2, 4}) {
        RadarTestbed testbed("BssidNum=2\nSSID=home;guests\nAuthMode=WPA2PSK;WPA2PSK\nEncrypType=AES;AES\n"
                             "WPAPSK1=open sesame\nWPAPSK2=open sesame\nWirelessMode=14\nChannel=52\nIEEE80211H=1\n"
                             "DfsEnable=1\nHT_BW=1\nVHT_BW=1\nRDRegion=FCC\nCountryRegionABand=2\n");
        // Interrupts arrive late, so the data below reaches the chip before the driver learns of the radar.
        testbed.qchip.settings.extra_delay_us = 5000;
        ASSERT_EQ(0, testbed.open("vn0") | testbed.open("vn1"));
        testbed.waitSeconds(70);
        Station &phone = testbed.station("phone");
        phone.supplicant = std::make_unique<air::Passphrase>("open sesame");
        ASSERT_TRUE(phone.join("home"));
        testbed.wait(200);
        Texts sent;
        testbed.air.tap = [&](const air::Frame &frame) {
            if (frame.carriesData() && frame.address(1) == phone.address())
                sent.push_back(frame.key ? "encrypted" : "in clear");
        };
        testbed.qchip.firmware->setReplyQuirk(EXT_CMD_ID_CHANNEL_SWITCH, {.times = refused, .status = 1});
        testbed.radar();
        const air::Address own = testbed.stack("vn0").address();
        testbed.kernel.send("vn0", air::buildEthernetFrame(air::BROADCAST_ADDRESS, own, "for all"));
        testbed.kernel.send("vn0", air::buildEthernetFrame(phone.address(), own, "secret"));
        testbed.waitSeconds(12);
        testbed.air.tap = nullptr;
        EXPECT_EQ(Texts{"encrypted"}, sent) << refused;
        EXPECT_TRUE(testbed.kernel.logged("the firmware did not switch to channel"));
        testbed.air.watcher.violations.clear(); // beacons named the new channel too early, before the radio was tuned
    }
}

// The firmware refuses to leave the channel on which radar was detected.
TEST(Radar, NoBeaconsOnClosedChannelWhileFirmwareRefusesSwitch)
{
    for (const char *radios : {"WirelessMode=14\nChannel=52\n", "DBDC_MODE=1\nWirelessMode=9;14\nChannel=6;52\n"}) {
        RadarTestbed testbed(std::string(radios) + "BssidNum=2\nSSID=home;guests\nIEEE80211H=1\nDfsEnable=1\nHT_BW=1\n"
                                                   "VHT_BW=1\nRDRegion=FCC\nCountryRegionABand=2\n");
        ASSERT_EQ(0, testbed.open("vn0") | testbed.open("vn1"));
        testbed.waitSeconds(70);
        testbed.qchip.firmware->setReplyQuirk(EXT_CMD_ID_CHANNEL_SWITCH, {.times = 1000, .status = 1});
        testbed.radar(52);
        testbed.waitSeconds(80); // longer than a CAC
        EXPECT_EQ("", testbed.wrong) << radios;
        testbed.qchip.firmware->setReplyQuirk(EXT_CMD_ID_CHANNEL_SWITCH, {});
        testbed.waitSeconds(75);
        EXPECT_TRUE(testbed.station("phone").join("guests")) << radios;
        testbed.air.watcher.violations.clear(); // beacons named the new channel too early, before the radio was tuned
    }
}

// The firmware refuses a channel switch, so the radio stays on channel 36 or 52. The BSS may continue on channel 36.
// Channel 52 would need a new CAC, because the radar detectors stopped together with the band.
TEST(Radar, RefusedChannelSwitchSilencesBandOnlyOnRadarChannel)
{
    const struct {
        const char *old_channel;
        u64 seconds_in_use;
        const char *command;
        bool may_send;
    } cases[] = {
        {"36", 3, "SSID=home", true},
        {"52", 20, "Channel=36", false}, // during the CAC
        {"52", 100, "Channel=36", false},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(&c - cases);
        RadarTestbed testbed("SSID=home\nWirelessMode=14\nIEEE80211H=1\nDfsEnable=1\nRDRegion=FCC\n"
                             "CountryRegionABand=7\nChannel=" +
                             std::string(c.old_channel) + "\n");
        ASSERT_EQ(0, testbed.open("vn0"));
        testbed.waitSeconds(c.seconds_in_use);
        testbed.qchip.firmware->setReplyQuirk(EXT_CMD_ID_CHANNEL_SWITCH, {.times = 10'000, .status = 1});
        testbed.set("vn0", c.command);
        testbed.waitSeconds(5);
        EXPECT_EQ(c.may_send, testbed.station("phone").join("home"));
        EXPECT_EQ("", testbed.wrong);
    }
}

// Radar closes the second segment of an 80+80 MHz channel. The user limits the band to the first segment, which needs
// no radar detection, but the firmware refuses to narrow the radio. The band must then stay silent. A client link keeps
// the radio on the right primary channel, so the driver must also check the radio's width.
TEST(Radar, RadioIsSilentWhileItCoversClosedSecondSegment)
{
    RadarTestbed testbed(
        "BssidNum=2\nSSID1=home\nSSID2=guests\nWirelessMode=14\nIEEE80211H=1\nDfsEnable=1\nRDRegion=FCC\n"
        "CountryRegionABand=7\nChannel=149\nHT_BW=1\nVHT_BW=3\nVHT_Sec80_Channel=106\nApCliEnable=1\n"
        "ApCliSsid=nowhere\n");
    ASSERT_EQ(0, testbed.open("vn0") | testbed.open("apcli0"));
    testbed.waitSeconds(100);
    ASSERT_TRUE(testbed.beaconsAfterOneSecond());
    testbed.qchip.firmware->setReplyQuirk(EXT_CMD_ID_CHANNEL_SWITCH, {.times = 10'000, .status = 1});
    testbed.radar(100);
    testbed.waitSeconds(5);
    EXPECT_EQ(0, testbed.set("vn1", "VhtBw=1"));
    testbed.waitSeconds(80); // longer than a CAC
    EXPECT_FALSE(testbed.beaconsAfterOneSecond());
    testbed.qchip.firmware->setReplyQuirk(EXT_CMD_ID_CHANNEL_SWITCH, {});
    testbed.waitSeconds(5);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
    EXPECT_EQ("", testbed.wrong);
}

// During a scan, the firmware begins to refuse channels. The radio stays on a radar channel, where neither the scan nor
// a client link may send probe requests.
TEST(Radar, NoProbeRequestsIfFirmwareRefusesChannelsDuringScan)
{
    RadarTestbed testbed("SSID=home\nWirelessMode=14\nIEEE80211H=1\nDfsEnable=1\nRDRegion=FCC\nCountryRegionABand=7\n"
                         "Channel=36\nApCliEnable=1\nApCliSsid=nowhere\n");
    ASSERT_EQ(0, testbed.open("vn0") | testbed.open("apcli0"));
    testbed.set("vn0", "AutoChannelSel=1");
    for (u32 i = 0; i < 1000 && testbed.channel() != 100; i++)
        testbed.wait(10);
    ASSERT_EQ(100, testbed.channel());
    testbed.qchip.firmware->setReplyQuirk(EXT_CMD_ID_CHANNEL_SWITCH, {.times = 10'000, .status = 1});
    testbed.waitSeconds(20);
    EXPECT_EQ("", testbed.wrong);
}

// After radar, the chip keeps the frames that it still has for the silent 5 GHz band. They must leave room for the
// frames of the 2.4 GHz band.
TEST(Radar, InterruptedStreamDoesNotBlockOtherBand)
{
    for (const std::size_t length : {100u, 1000u}) { // the longer messages are fragmented
        TwoBandRadarTestbed testbed("FragThreshold=600;600\n");
        testbed.waitSeconds(75);
        Station &tv = testbed.station("tv"), &phone = testbed.station("phone");
        ASSERT_TRUE(tv.join("five") && phone.join("two"));
        testbed.qchip.data->air_us = 400'000; // slow, so that frames queue up
        for (u32 i = 0; i < 5000; i++) {
            testbed.kernel.send("vn1", air::buildEthernetFrame(tv.address(), testbed.stack("vn1").address(), "a film"));
            if (i % 64 == 0)
                testbed.kernel.run(20);
        }
        testbed.radar();
        testbed.qchip.data->air_us = 20;
        testbed.waitSeconds(5);
        EXPECT_LT(1000u, testbed.qchip.data->countHeldFrames());
        const std::string text(length, 'x');
        testbed.stack("vn0").send(phone.address(), text);
        EXPECT_EQ(Texts{text}, phone.receivedMessages());
        EXPECT_TRUE(testbed.station("laptop").join("two"));
        testbed.waitSeconds(65);
        EXPECT_EQ(0u, testbed.qchip.data->countHeldFrames());
        EXPECT_EQ("", testbed.wrong);
    }
}

TEST(Radar, WpaHandshakeSendsNothingDuringChannelSwitch)
{
    RadarTestbed testbed(k5G + "AuthMode=WPA2PSK\nEncrypType=AES\nWPAPSK=open sesame\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.waitSeconds(75);
    Station &phone = testbed.station("phone");
    phone.supplicant = std::make_unique<air::Passphrase>("open sesame");
    testbed.air.fate = [](const air::Frame &frame) { return frame.isData() ? air::Fate::IsLost : air::Fate::Arrives; };
    EXPECT_FALSE(phone.join("ci", 500));
    ASSERT_EQ(Station::State::Associated, phone.state());
    testbed.radar();
    testbed.waitSeconds(5);
    EXPECT_EQ("", testbed.wrong);
}

// Radar on 5 GHz must not interrupt 2.4 GHz.
TEST(Radar, OtherBandKeepsSending)
{
    TwoBandRadarTestbed testbed;
    testbed.waitSeconds(70);
    testbed.longest_gap_on_2g = 0;
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
    Station &phone = testbed.station("phone"), &foreign_sta = testbed.station("stranger");
    ASSERT_TRUE(phone.join("two"));
    const air::Address five = testbed.stack("vn1").address(), its = foreign_sta.address();
    air::Bytes data = air::header(air::DATA, air::TO_DS, {five, its, five});
    data.insert(data.end(), {0xAA, 0xAA, 3, 0, 0, 0, 0x88, 0xB5});
    for (u32 i = 0; i < 3; i++) {
        testbed.radar();
        testbed.waitSeconds(5);
        foreign_sta.tuneTo(testbed.channel());
        // outside a CAC, the access point answers each of these frames with a deauthentication
        for (u32 frames = 0; frames < 5000; frames++) {
            foreign_sta.sendRawFrame(data);
            testbed.kernel.run(MS / 10);
        }
        testbed.stack("vn0").send(phone.address(), "still here");
        testbed.waitSeconds(1);
        EXPECT_EQ(Texts{"still here"}, phone.receivedMessages());
        for (u32 minutes = 0; minutes < 10 && !testbed.beaconsAfterOneSecond();
             minutes++) { // the CAC of a weather radar channel takes ten minutes
            testbed.waitSeconds(60);
            phone.sendMessage(air::BROADCAST_ADDRESS, "here"); // otherwise the idle station would be deauthenticated
        }
        EXPECT_TRUE(testbed.beaconsAfterOneSecond());
        testbed.set("vn1", "Channel=100");
        testbed.waitSeconds(75);
    }
    EXPECT_EQ(6, testbed.qchip.state.bands[0].control_channel);
    EXPECT_GT(SECOND / 4, testbed.longest_gap_on_2g);
    EXPECT_EQ("", testbed.wrong);
}

// The driver counts the CAC in seconds. Each command restarts the 2.4 GHz band. This must not restart the current
// second: with several commands in a row, the CAC on 5 GHz would never end.
TEST(Radar, CacCompletesWhileOtherBandRestarts)
{
    TwoBandRadarTestbed testbed;
    for (u32 i = 0; i < 100; i++) {
        testbed.set("vn0", "SSID=two");
        testbed.wait(700);
        testbed.updateListeningTimes();
    }
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
    EXPECT_EQ("", testbed.wrong);
}

// The firmware reports the last beacon before the switch for each BSS, but the band restarts only once.
TEST(Radar, AllBssesSwitchChannelTogether)
{
    RadarTestbed testbed(k5G + "BssidNum=3\nSSID1=one\nSSID2=two\nSSID3=three\n");
    for (const char *device : {"vn0", "vn1", "vn2"})
        ASSERT_EQ(0, testbed.open(device));
    testbed.waitSeconds(75);
    u32 restarts = 0;
    testbed.qchip.firmware->watcher = [&](const chip::Command &command) {
        restarts += command.ext == 0x46 && command.byte(0) == 2; // the command that allows the band to send again
    };
    testbed.radar();
    testbed.waitSeconds(75);
    EXPECT_EQ(1u, restarts);
    for (u32 idx = 0; idx < 3; idx++)
        EXPECT_EQ(testbed.channel(), testbed.pAd->ApCfg.MBSSID[idx].wdev.channel);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
    EXPECT_EQ("", testbed.wrong);
}

// A BSS opens while another BSS announces a channel switch. The radio then switches at once, so the announcement must
// end.
TEST(Radar, StartingBssCompletesAnnouncedChannelSwitch)
{
    RadarTestbed testbed("Channel=36\nBssidNum=2\nSSID1=one\nSSID2=two\n" + k5G);
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.waitSeconds(1);
    EXPECT_EQ(0, testbed.set("vn0", "Channel=52"));
    testbed.wait(3);
    ASSERT_EQ(0, testbed.open("vn1"));
    testbed.waitSeconds(20);
    EXPECT_EQ(RD_SILENCE_MODE, testbed.pAd->Dot11_H.RDMode);
    testbed.radar();
    testbed.waitSeconds(75);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
    for (const char *network : {"one", "two"})
        EXPECT_TRUE(testbed.station(network).join(network));
    EXPECT_EQ("", testbed.wrong);
}

// There is radar while a BSS opens, and the firmware's reply to one command is lost. The BSSs must not send on the new
// channel before its CAC has ended.
TEST(Radar, CacRunsOnNewChannelIfRadarIsDetectedWhileBssOpens)
{
    RadarTestbed testbed("BssidNum=2\nSSID1=one\nSSID2=two\n" + k5G);
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.waitSeconds(75);
    testbed.qchip.firmware->watcher = [&testbed, is_heard = false](const chip::Command &) mutable {
        if (!std::exchange(is_heard, true))
            testbed.radar();
    };
    testbed.qchip.firmware->dropNthReply(10);
    EXPECT_EQ(0, testbed.open("vn1"));
    testbed.waitSeconds(75);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
    EXPECT_EQ("", testbed.wrong);
}

TEST(Radar, OpeningBssWaitsUntilChannelIsAvailable)
{
    RadarTestbed testbed("BssidNum=2\nSSID1=one\nSSID2=two\n" + k5G);
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.waitSeconds(75);
    testbed.set("vn0", "DfsNOPClean=600");
    testbed.radar();
    testbed.waitSeconds(10);
    for (u32 again = 0; again < 2; again++) { // the BSS may also close before it has started
        EXPECT_EQ(0, testbed.open("vn1"));
        testbed.waitSeconds(50);
        EXPECT_FALSE(testbed.beaconsAfterOneSecond());
        if (!again) {
            EXPECT_EQ(0, testbed.close("vn1"));
        }
    }
    testbed.waitSeconds(600);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
    EXPECT_TRUE(testbed.station("phone").join("two"));
    EXPECT_EQ("", testbed.wrong);
}

// The other band keeps the card up, so the radar detector stays on.
TEST(Radar, DetectionStartsNonOccupancyWhileAllBssesOf5GHzAreDown)
{
    for (const u64 seconds : {20, 70}) { // during the CAC, and after it
        TwoBandRadarTestbed testbed;
        testbed.waitSeconds(seconds);
        testbed.close("vn1");
        testbed.radar();
        testbed.waitSeconds(3);
        for (u32 closed = 52; closed <= 64; closed += 4) // all channels that the radio covered
            EXPECT_FALSE(CheckNonOccupancyChannel(testbed.pAd, u8(closed))) << closed;
        ASSERT_EQ(0, testbed.open("vn1"));
        testbed.waitSeconds(610); // the new channel may be a weather radar channel, whose CAC takes ten minutes
        EXPECT_TRUE(testbed.beaconsAfterOneSecond());
        expectStationJoinsAndReceivesData(testbed, "vn1", "five");
        EXPECT_EQ("", testbed.wrong);
    }
}

// The radio must leave the channel with radar, though the chip still has a frame of the closed 5 GHz BSS: a
// deauthentication for a sleeping station, or data.
TEST(Radar, RadioLeavesChannelWhileAllBssesOf5GHzAreDown)
{
    for (const bool during_cac : {true, false}) {
        SCOPED_TRACE(during_cac);
        TwoBandRadarTestbed testbed;
        testbed.waitSeconds(70);
        Station &phone = testbed.station("phone");
        ASSERT_TRUE(phone.join("five"));
        if (during_cac) {
            phone.doze();
            ASSERT_EQ(0, testbed.set("vn1", "Channel=100"));
            testbed.waitSeconds(10);
            testbed.close("vn1");
            testbed.radar();
        } else {
            testbed.radar();
            testbed.kernel.send("vn1",
                                air::buildEthernetFrame(phone.address(), testbed.stack("vn1").address(), "late"));
            testbed.close("vn1");
        }
        EXPECT_TRUE(phone.join("two"));
        testbed.waitSeconds(70);
        EXPECT_EQ("", testbed.wrong);
    }
}

// The profile still contains the channel that now has a non-occupancy period.
TEST(Radar, ReopenedCardServesOnOtherChannel)
{
    TwoBandRadarTestbed testbed;
    testbed.waitSeconds(70);
    testbed.radar();
    testbed.waitSeconds(5);
    for (const char *device : {"vn0", "vn1"})
        testbed.close(device);
    for (const char *device : {"vn0", "vn1"})
        ASSERT_EQ(0, testbed.open(device));
    testbed.waitSeconds(70);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
    EXPECT_EQ("", testbed.wrong);
}

// The firmware may lose a report, or refuse a command while it recovers.
TEST(Radar, BandRecoversFromLostReportsAndRefusedCommands)
{
    constexpr u8 detectors = 0x3A, mac_switch = 0x46;
    RadarTestbed testbed(k5G);
    testbed.qchip.firmware->setReplyQuirk(detectors, {.status = 1});
    ASSERT_EQ(0, testbed.open("vn0"));
    EXPECT_FALSE(testbed.qchip.firmware->asked.detectors[0]);
    testbed.qchip.firmware->setReplyQuirk(detectors, {.times = 0});
    testbed.waitSeconds(10);
    EXPECT_TRUE(testbed.qchip.firmware->asked.detectors[0]) << "it listens, though it refused at first";
    EXPECT_TRUE(testbed.qchip.firmware->beacons.isBandSilenced(0)) << "and is silent as long as it checks";
    testbed.waitSeconds(50);
    // two commands at the end of the CAC get no answer from the firmware
    testbed.qchip.firmware->setReplyQuirk(detectors, {.times = 2, .mute = true, .status = 1});
    testbed.waitSeconds(20);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());

    VSMP_ADAPTER *pAd = testbed.pAd;
    testbed.radar();
    for (auto &beacon : testbed.qchip.firmware->asked.beacons)
        beacon.csa_count = 0; // the firmware never reports the last beacon with the announcement
    testbed.kernel.run(100 * MS);
    for (auto &beacon : testbed.qchip.firmware->asked.beacons)
        beacon.csa_count = 0;
    EXPECT_EQ(RD_SWITCHING_MODE, pAd->Dot11_H.RDMode);
    testbed.qchip.firmware->setReplyQuirk(mac_switch, {.status = 1});
    testbed.waitSeconds(10);
    EXPECT_TRUE(testbed.qchip.firmware->asked.bands[0].silenced_by_radar) << "it did not hear that it may send again";
    testbed.qchip.firmware->setReplyQuirk(mac_switch, {.times = 0});
    testbed.waitSeconds(65);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
    EXPECT_FALSE(testbed.qchip.firmware->asked.bands[0].silenced_by_radar);
    EXPECT_EQ("", testbed.wrong);
}

// The firmware refuses the first channel switches after radar. The band must leave the closed channel nevertheless, and
// the chip must keep the waiting data until then. In this region, the new channel needs no CAC.
TEST(Radar, BandLeavesClosedChannelAfterRefusedChannelSwitches)
{
    constexpr u8 channel_switch = 0x08;
    RadarTestbed testbed("WirelessMode=14\nChannel=52\nIEEE80211H=1\nDfsEnable=1\nHT_BW=1\nVHT_BW=1\nRDRegion=FCC\n"
                         "CountryRegionABand=2\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.waitSeconds(70);
    Station &phone = testbed.station("phone");
    ASSERT_TRUE(phone.join("ci"));
    testbed.qchip.firmware->setReplyQuirk(channel_switch, {.times = 4, .status = 1});
    testbed.radar();
    testbed.kernel.send("vn0", air::buildEthernetFrame(phone.address(), testbed.stack("vn0").address(), "late"));
    testbed.waitSeconds(10);
    EXPECT_GT(52, testbed.channel());
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
    EXPECT_EQ("", testbed.wrong);
    testbed.air.watcher.violations.clear(); // beacons named the new channel too early, before the radio was tuned
}

// --- non-occupancy, channel selection and CAC time ------------------------------------------------------------------
namespace {

struct RadarRules : OneCard, testing::Test {
    RadarRules() : OneCard({.profile = k5G}) { open("vn0"); }
    void setOperatingChannelAndWidth(u8 channel, u8 bw)
    {
        WDEV *wdev = &pAd->ApCfg.MBSSID[0].wdev;
        HcUpdateChannel(pAd, channel);
        wlan_config_set_ht_bw(wdev, bw == BW_20 ? HT_BW_20M : HT_BW_40M);
        wlan_config_set_vht_bw(wdev, bw == BW_80 ? VHT_BW_80M : bw == BW_160 ? VHT_BW_160M : VHT_BW_20_40M);
        pAd->Operating[0] = {.ControlChannel = channel, .CentralChannel = channel, .Bw = bw};
    }
    std::string channelsWhere(const std::function<bool(u8)> &test)
    {
        std::string text;
        for (u32 i = 0; i < pAd->ChannelListNum; i++)
            if (test(pAd->ChannelList[i].Channel))
                text += std::to_string(pAd->ChannelList[i].Channel) + " ";
        return text;
    }
};

} // namespace

TEST_F(RadarRules, NonOccupancyCoversWholeOperatingBandwidth)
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
        setOperatingChannelAndWidth(c.channel, c.bw);
        setNonOccupancyOfAllChannels(pAd, 0);
        pAd->Dot11_H.RDMode = RD_SILENCE_MODE;
        pAd->DfsParameter.DfsChBand[0] = TRUE;
        WrapDfsSetNonOccupancy(pAd);
        EXPECT_EQ(c.closed, channelsWhere([this](u8 channel) { return !CheckNonOccupancyChannel(pAd, channel); }));
    }
}

TEST_F(RadarRules, OnlyChannelsSupportingTheBandwidthAreSelected)
{
    const struct {
        u8 bw, region, no_radar;
        const char *chosen;
    } cases[] = {
        {BW_20, RD_REGION_FCC, FALSE, "36 40 52 56 60 64 100 104 108 112 116 132 136 140 165 "},
        {BW_40, RD_REGION_FCC, FALSE, "36 40 52 56 60 64 100 104 108 112 132 136 "},
        {BW_80, RD_REGION_CE, FALSE, "36 40 52 56 60 64 100 104 108 112 "}, // no 116 to 128: channel 120 is missing
        {BW_160, RD_REGION_FCC, FALSE, "36 40 52 56 60 64 "},
        {BW_80, RD_REGION_FCC, TRUE, "36 40 "},
    };
    pAd->ApCfg.AutoChannelSkipListNum = 0;
    for (const u8 skipped : {44, 48, 149, 153, 157, 161})
        pAd->ApCfg.AutoChannelSkipList[pAd->ApCfg.AutoChannelSkipListNum++] = skipped;
    for (const auto &c : cases) {
        setOperatingChannelAndWidth(36, c.bw);
        pAd->CommonCfg.RDRegion = c.region;
        std::set<u8> seen;
        for (u32 draw = 0; draw < 400; draw++)
            seen.insert(WrapDfsRandomSelectChannel(pAd, c.no_radar));
        EXPECT_EQ(c.chosen, channelsWhere([&](u8 channel) { return seen.contains(channel); })) << +c.bw;
    }
    setNonOccupancyOfAllChannels(pAd, 100);
    pAd->ChannelList[5].NonOccupancy = 50;
    EXPECT_EQ(0, WrapDfsRandomSelectChannel(pAd, TRUE));
    EXPECT_FALSE(pAd->DfsParameter.DfsStopWifi);
    EXPECT_EQ(pAd->ChannelList[5].Channel, WrapDfsRandomSelectChannel(pAd, FALSE));
    EXPECT_TRUE(pAd->DfsParameter.DfsStopWifi);
    pAd->DfsParameter.DfsStopWifi = FALSE;
}

TEST_F(RadarRules, CacTimeFollowsRegionAndChannel)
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
        setOperatingChannelAndWidth(c.channel, c.bw);
        pAd->CommonCfg.RDRegion = c.region;
        std::copy_n(c.country, 3, pAd->CommonCfg.CountryCode);
        DfsCacNormalStart(pAd);
        EXPECT_EQ(c.seconds, pAd->Dot11_H.ChMovingTime) << c.country << " " << +c.channel << " " << +c.bw;
    }
}

// The detectors pause while a station has high throughput. The station may leave before they are switched on again.
TEST(Radar, DetectorsResumeWhenBusyStationLeaves)
{
    RadarTestbed testbed(k5G);
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.waitSeconds(75);
    Station &phone = testbed.station("phone");
    ASSERT_TRUE(phone.join("ci"));
    MacTableLookup(testbed.pAd, phone.address().data())->AvgTxBytes = 2000u << 17;
    testbed.waitSeconds(1);
    EXPECT_FALSE(testbed.pAd->DfsParameter.RddStarted);
    phone.leave();
    testbed.waitSeconds(3);
    testbed.radar();
    testbed.waitSeconds(20);
    EXPECT_EQ("", testbed.wrong);
}

// A CAC counts only the time in which the radio is on the channel. During a scan, the radio is on other channels.
TEST(Radar, CacRunsAfterUnfinishedScan)
{
    RadarTestbed testbed(k5G);
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.waitSeconds(75);
    testbed.set("vn0", "SiteSurvey=");
    testbed.wait(200);
    testbed.close("vn0");
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.waitSeconds(75);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
}

// During a scan, the stations stay on the operating channel. The beacons must announce the new channel there.
TEST(Radar, DetectionEndsScan)
{
    constexpr u8 channel_switch = 37;
    for (const char *survey : {"SiteSurvey=", "AutoChannelSel=3"}) {
        RadarTestbed testbed(k5G);
        ASSERT_EQ(0, testbed.open("vn0"));
        testbed.waitSeconds(75);
        Station &phone = testbed.station("phone");
        ASSERT_TRUE(phone.join("ci"));
        u32 announced = 0;
        phone.onFrame = [&](const air::Frame &frame) {
            announced += frame.kind() == air::BEACON && air::hasElement(frame.body().subspan(12), channel_switch);
        };
        EXPECT_EQ(0, testbed.set("vn0", survey));
        testbed.wait(300);
        ASSERT_NE(52, testbed.channel());
        testbed.qchip.firmware->radar(0); // radar was detected just before the scan left the channel
        testbed.waitSeconds(3);
        EXPECT_LE(5u, announced) << survey;
        EXPECT_NE(Station::State::Associated, phone.state()) << survey;
        testbed.waitSeconds(75);
        EXPECT_TRUE(testbed.beaconsAfterOneSecond()) << survey;
        EXPECT_EQ("", testbed.wrong) << survey;
    }
}

// A detector test causes the same report as radar, but the access point must keep its channel.
TEST(Radar, DetectorTestCausesNoChannelSwitch)
{
    RadarTestbed testbed(k5G);
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.waitSeconds(75);
    testbed.set("vn0", "RadarDetectStart=0");
    testbed.radar();
    testbed.waitSeconds(5);
    EXPECT_EQ(52, testbed.channel());
    EXPECT_EQ(RD_NORMAL_MODE, testbed.pAd->Dot11_H.RDMode);
    EXPECT_EQ(0, testbed.qchip.firmware->asked.beacons[0].csa_count);
    expectStationJoinsAndReceivesData(testbed, "vn0", "ci");
    testbed.set("vn0", "DfsNOPClean=0");
}
