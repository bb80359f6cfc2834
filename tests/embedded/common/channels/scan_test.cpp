// Scans for other access points must not disturb the BSS: neither its channel nor its CAC.
#include "tests/fixtures/radar_testbed.h"

#include "ql_wifi/embedded/common/tasks/cmd_queue.h"
#include "ql_wifi/mcu/fw_ids.h"

#include "platform/air/access_point.h"
#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

#include <set>

TEST(Scan, StationJoinsDfsBssReopenedDuringScan)
{
    Testbed testbed("SSID=ci\nWirelessMode=14\nChannel=52\nCountryRegionABand=7\nIEEE80211H=1\nDfsEnable=1\nHT_BW=0\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.wait(80'000);
    ASSERT_TRUE(testbed.station("phone").join("ci"));
    ASSERT_EQ(0, testbed.set("vn0", "SiteSurvey="));
    testbed.wait(300);
    ASSERT_TRUE(testbed.pAd->ApScanRunning);
    testbed.close("vn0");

    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.wait(80'000); // the CAC takes a minute
    EXPECT_EQ(RD_NORMAL_MODE, testbed.pAd->Dot11_H.RDMode);
    EXPECT_TRUE(testbed.station("tablet").join("ci"));
}

// A channel command aborts a running scan, and also a scan that is only queued.
TEST(Scan, ChannelSwitchAbortsTheScan)
{
    const struct {
        const char *command;
        u64 ms;
    } cases[] = {{"SiteSurvey=", 300}, {"SiteSurvey=", 0}, {"AutoChannelSel=3", 300}, {"AutoChannelSel=1", 0}};
    for (const auto &c : cases) {
        Testbed testbed("SSID=ci\nWirelessMode=9\nChannel=1\nHT_BW=0\n");
        ASSERT_EQ(0, testbed.open("vn0"));
        Station &phone = testbed.station("phone");
        ASSERT_TRUE(phone.join("ci"));
        ASSERT_EQ(0, testbed.set("vn0", c.command));
        EXPECT_NE(0, testbed.set("vn0", "SiteSurvey=")) << "one at a time";
        testbed.wait(c.ms);
        ASSERT_TRUE(testbed.pAd->ApScanRunning);
        EXPECT_EQ(0, testbed.set("vn0", "Channel=11"));
        EXPECT_NE(Station::State::Associated, phone.state()) << "it was told that the access point leaves";
        testbed.wait(5000);
        EXPECT_FALSE(testbed.pAd->ApScanRunning);
        EXPECT_TRUE(phone.join("ci"));
        EXPECT_EQ(11, phone.channel()) << c.command;
    }
}

// A restart interrupts the channel selection. The channels that were not measured yet must not count as free.
TEST(Scan, InterruptedAutoChannelSelectionKeepsChannel)
{
    for (const char *command : {"AutoChannelSel=1", "AutoChannelSel=3"}) {
        Testbed testbed("SSID=ci\nWirelessMode=9\nChannel=1\nHT_BW=0\nHT_BSSCoexistence=0\n");
        air::AccessPoint here{testbed.air, 1, air::makeBeacon({0x02, 0xAA, 0, 0, 0, 1}, "next door", 1)};
        testbed.air.busy[1] = 50;
        ASSERT_EQ(0, testbed.open("vn0"));
        ASSERT_EQ(0, testbed.set("vn0", command));
        testbed.wait(300);
        constexpr u8 rf = RF_CAP_2G;
        ignore_failure(VSEnqueueInternalCmd(testbed.pAd, CMDTHREAD_AP_SOFT_RESTART, &rf, sizeof rf));
        testbed.wait(15'000);
        EXPECT_EQ(1, testbed.pAd->ApCfg.MBSSID[0].wdev.channel) << command;
        EXPECT_TRUE(testbed.station("phone").join("ci"));
    }
}

// The second BSS opens while the radio visits other channels. Its start returns the radio to the operating channel, and
// the scan continues a few milliseconds later.
TEST(Scan, BssOpenedDuringScanBeaconsOnlyOnItsChannel)
{
    for (u64 ms = 240; ms < 260; ms += 2) {
        Testbed testbed("BssidNum=2\nSSID1=home\nSSID2=guests\nWirelessMode=14\nChannel=36\nIEEE80211H=0\n");
        testbed.qchip.settings.extra_delay_us = 3000;
        ASSERT_EQ(0, testbed.open("vn0"));
        testbed.wait(500 + ms);
        std::set<u8> channels;
        testbed.air.tap = [&](const air::Frame &frame) {
            if (frame.kind() == air::BEACON)
                channels.insert(frame.channel);
        };
        ASSERT_EQ(0, testbed.set("vn0", "SiteSurvey="));
        testbed.wait(ms);
        ASSERT_EQ(0, testbed.open("vn1"));
        testbed.wait(8000);
        testbed.air.tap = nullptr;
        EXPECT_EQ(std::set<u8>{36}, channels) << ms;
        EXPECT_TRUE(testbed.station("phone").join("guests"));
    }
}

// The firmware does not confirm that the BSS's station has left. The request that stops the beacons has to wait for
// this confirmation, and the client link of the band scans meanwhile.
TEST(Scan, BssClosedBeforeScanBeaconsOnlyOnItsChannel)
{
    Testbed testbed("SSID=ci\nWirelessMode=9\nChannel=6\nApCliEnable=0\n");
    ASSERT_EQ(0, testbed.open("vn0") | testbed.open("apcli0"));
    ASSERT_TRUE(testbed.station("phone").join("ci"));
    std::set<u8> beacons, probe_requests; // channels
    testbed.air.tap = [&](const air::Frame &frame) {
        if (frame.kind() == air::BEACON)
            beacons.insert(frame.channel);
        else if (frame.kind() == air::PROBE_REQUEST)
            probe_requests.insert(frame.channel);
    };
    testbed.qchip.firmware->setReplyQuirk(EXT_CMD_ID_STAREC_UPDATE, {.times = 1, .mute = true});
    testbed.kernel.ifDown("vn0");
    ASSERT_EQ(0, testbed.set("apcli0", "SiteSurvey=next door"));
    testbed.wait(8000);
    EXPECT_LT(1u, probe_requests.size());
    EXPECT_EQ(std::set<u8>{6}, beacons);
}

// During the CAC the chip sends nothing, so it would keep probe requests. A factory test ends this silence, and the
// chip would then send the probe requests on a channel whose CAC has not ended.
TEST(Scan, SendsNoProbeRequestsDuringCac)
{
    RadarTestbed testbed("SSID=ci\nWirelessMode=14\nChannel=52\nCountryRegionABand=7\nIEEE80211H=1\nDfsEnable=1\n"
                         "RDRegion=FCC\nHT_BW=1\nVHT_BW=1\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.waitSeconds(10);
    ASSERT_EQ(0, testbed.set("vn0", "SiteSurvey=1"));
    testbed.waitSeconds(10);
    ASSERT_EQ(0, testbed.set("vn0", "ATE=ATESTART"));
    testbed.waitSeconds(5);
    EXPECT_EQ("", testbed.wrong);
}
