// A client link and its radio's channel: what holds for the networks of a band holds for the link, too.
#include "tests/embedded/ap/client/next_door.h"
#include "tests/fixtures/radar_house.h"

#include "platform/chip/firmware.h"

namespace {

const std::string kTwoRadios = "DBDC_MODE=1\nBssidNum=2\nWirelessMode=9;14\nChannel=6;36\nSSID1=low\nSSID2=high\n"
                               "ApCliEnable=1;1\nApCliSsid=down;up\nApCliWirelessMode=9;14\nHT_BSSCoexistence=0\n";

bool joins(House &house, const char *device, const air::RootAp &root, u32 seconds = 10)
{
    const air::Address own = house.stack(device).address();
    for (u32 ms = 0; ms < 1000 * seconds && !(root.client(own) && root.client(own)->talks); ms += 100)
        house.wait(100);
    return root.client(own) && root.client(own)->talks;
}

} // namespace

// The way up is on 5 GHz, where the house has no network of its own. Its radio comes back from a pause, too.
TEST(LinkAlone, StartsItsRadio)
{
    for (const char *more : {"", "IEEE80211H=1\n"}) {
        House house(kTwoRadios + more);
        const air::RootAp up(house.air, NextDoor::ROOT, 36, {.ssid = "up"});
        ASSERT_EQ((std::pair{0, 0}), (std::pair{house.open("vn0"), house.open("apcli1")}));
        EXPECT_TRUE(joins(house, "apcli1", up)) << more;
        ASSERT_EQ((std::pair{0, 0}), (std::pair{house.set("vn0", "ATE=ATESTART"), house.set("vn0", "ATE=ATESTOP")}));
        house.wait(1000);
        EXPECT_TRUE(joins(house, "apcli1", up)) << more;
    }
}

// A link that opened in low power failed, and all radios stayed off until the card was closed.
TEST(Link, ComesBackFromLowPower)
{
    for (const bool opens : {true, false}) {
        NextDoor house({.ssid = "next door"}, 6);
        ASSERT_EQ(0, house.open("vn0"));
        if (!opens) {
            ASSERT_EQ(0, house.open("apcli0"));
        }
        ASSERT_EQ(0, house.set("vn0", "Lp=1"));
        EXPECT_EQ(0, opens ? house.open("apcli0") : house.close("apcli0"));
        house.wait(3000);
        EXPECT_TRUE(house.station("phone").join("ci")) << (opens ? "opened" : "closed");
    }
}

// An access point that was heard on channel 36 ended the wait for radar on channel 100.
TEST(Link, HearsWhetherItsChannelIsFreeOnThatChannelAlone)
{
    for (const u64 ms : {800, 1200, 1600}) { // of the link's attempts
        RadarHouse house("SSID=ci\nChannel=36\nWirelessMode=14\nIEEE80211H=1\nDfsEnable=1\nHT_BW=1\nVHT_BW=1\n"
                         "RDRegion=FCC\nCountryRegionABand=7\nApCliEnable=1\nApCliSsid=next door\n"
                         "ApCliAuthMode=WPA2PSK\nApCliEncrypType=AES\nApCliWPAPSK=another key\n");
        const air::RootAp root(house.air, NextDoor::ROOT, 36, {.ssid = "next door", .passphrase = "open sesame"});
        ASSERT_EQ((std::pair{0, 0}), (std::pair{house.open("vn0"), house.open("apcli0")}));
        house.pass(5);
        house.wait(ms);
        ASSERT_EQ(0, house.set("vn0", "Channel=100"));
        house.pass(50);
        EXPECT_EQ(100, house.channel());
        EXPECT_EQ("", house.wrong.substr(0, 60)) << ms;
    }
}
