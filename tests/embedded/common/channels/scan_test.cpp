// What a search for other networks leaves behind.
#include "tests/fixtures/radar_house.h"

#include "ql_wifi/embedded/common/tasks/cmd_queue.h"

#include "platform/air/access_point.h"

#include <gtest/gtest.h>

TEST(Scan, CloseDuringScanDoesNotSilenceRadarChannel)
{
    House house("SSID=ci\nWirelessMode=14\nChannel=52\nCountryRegionABand=7\nIEEE80211H=1\nDfsEnable=1\nHT_BW=0\n");
    ASSERT_EQ(0, house.open("vn0"));
    house.wait(80'000);
    ASSERT_TRUE(house.station("phone").join("ci"));
    ASSERT_EQ(0, house.set("vn0", "SiteSurvey="));
    house.wait(300);
    ASSERT_TRUE(house.pAd->ApScanRunning);
    house.close("vn0");

    ASSERT_EQ(0, house.open("vn0"));
    house.wait(80'000); // the channel is listened to for a minute
    EXPECT_EQ(RD_NORMAL_MODE, house.pAd->Dot11_H.RDMode);
    EXPECT_TRUE(house.station("tablet").join("ci"));
}

// Whether it is on its way or has only been asked for.
TEST(Scan, ChannelSwitchAbortsTheScan)
{
    const struct {
        const char *command;
        u64 ms;
    } cases[] = {{"SiteSurvey=", 300}, {"SiteSurvey=", 0}, {"AutoChannelSel=3", 300}, {"AutoChannelSel=1", 0}};
    for (const auto &c : cases) {
        House house("SSID=ci\nWirelessMode=9\nChannel=1\nHT_BW=0\n");
        ASSERT_EQ(0, house.open("vn0"));
        Station &phone = house.station("phone");
        ASSERT_TRUE(phone.join("ci"));
        ASSERT_EQ(0, house.set("vn0", c.command));
        EXPECT_NE(0, house.set("vn0", "SiteSurvey=")) << "one at a time";
        house.wait(c.ms);
        ASSERT_TRUE(house.pAd->ApScanRunning);
        EXPECT_EQ(0, house.set("vn0", "Channel=11"));
        EXPECT_NE(Station::State::Associated, phone.state()) << "it was told that the access point leaves";
        house.wait(5000);
        EXPECT_FALSE(house.pAd->ApScanRunning);
        EXPECT_TRUE(phone.join("ci"));
        EXPECT_EQ(11, phone.channel()) << c.command;
    }
}

// Its result is what somebody waits for.
TEST(Scan, AutoChannelSelectionSurvivesSoftRestart)
{
    for (const char *command : {"AutoChannelSel=1", "AutoChannelSel=3"}) {
        House house("SSID=ci\nWirelessMode=9\nChannel=1\nHT_BW=0\nHT_BSSCoexistence=0\n");
        air::AccessPoint here{house.air, 1, air::beaconOf({0x02, 0xAA, 0, 0, 0, 1}, "next door", 1)};
        house.air.busy[1] = 50;
        ASSERT_EQ(0, house.open("vn0"));
        ASSERT_EQ(0, house.set("vn0", command));
        house.wait(300);
        constexpr u8 rf = RF_CAP_2G;
        VSEnqueueInternalCmd(house.pAd, CMDTHREAD_AP_SOFT_RESTART, &rf, sizeof rf);
        house.wait(15'000);
        EXPECT_NE(1, house.pAd->ApCfg.MBSSID[0].wdev.channel) << command;
        EXPECT_TRUE(house.station("phone").join("ci"));
    }
}

// Its questions would wait in the silent chip, and a factory test lets it speak.
TEST(Scan, SendsNoProbeRequestsDuringCac)
{
    RadarHouse house("SSID=ci\nWirelessMode=14\nChannel=52\nCountryRegionABand=7\nIEEE80211H=1\nDfsEnable=1\n"
                     "RDRegion=FCC\nHT_BW=1\nVHT_BW=1\n");
    ASSERT_EQ(0, house.open("vn0"));
    house.pass(10);
    ASSERT_EQ(0, house.set("vn0", "SiteSurvey=1"));
    house.pass(10);
    ASSERT_EQ(0, house.set("vn0", "ATE=ATESTART"));
    house.pass(5);
    EXPECT_EQ("", house.wrong);
}
