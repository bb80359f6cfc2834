// What a search for other networks leaves behind.
#include "tests/fixtures/house.h"

#include <gtest/gtest.h>

TEST(Scan, ACloseInTheMiddleOfItKeepsNoRadarChannelSilent)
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

TEST(Scan, AMoveInTheMiddleOfItEndsIt)
{
    House house("SSID=ci\nWirelessMode=9\nChannel=1\nHT_BW=0\n");
    ASSERT_EQ(0, house.open("vn0"));
    Station &phone = house.station("phone");
    ASSERT_TRUE(phone.join("ci"));
    ASSERT_EQ(0, house.set("vn0", "SiteSurvey="));
    house.wait(300);
    ASSERT_TRUE(house.pAd->ApScanRunning);
    EXPECT_EQ(0, house.set("vn0", "Channel=11"));
    EXPECT_NE(Station::State::Associated, phone.state()) << "it was told that the access point leaves";
    house.wait(300);
    EXPECT_FALSE(house.pAd->ApScanRunning);
    EXPECT_TRUE(phone.join("ci"));
    EXPECT_EQ(11, phone.channel());
}
