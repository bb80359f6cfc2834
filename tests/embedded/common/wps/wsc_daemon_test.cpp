// A registrar on the network, by way of the daemon: it sets a BSS up, or a station that joins one.
#include "tests/fixtures/setup_daemon.h"

#include "platform/air/passphrase.h"

#include <gtest/gtest.h>

using air::SetupPartner;
using Role = SetupPartner::Role;
using Place = SetupPartner::Place;

static std::string pin_of(const House &house, u32 bss)
{
    char text[9];
    std::snprintf(text, sizeof text, "%08u", house.pAd->ApCfg.MBSSID[bss].WscControl.WscEnrolleePinCode);
    return text;
}

TEST(SetupByDaemon, ARegistrarGivesANewBssItsNetworkAndItStays)
{
    House house("BssidNum=2\nSSID=ci;fresh\nAuthMode=WPA2PSK;OPEN\nEncrypType=AES;NONE\nWPAPSK1=open sesame\n"
                "WscConfMode=7;7\nWscConfStatus=2;1\n");
    house.open("vn0");
    house.open("vn1");
    Station &phone = house.station("phone"), &laptop = house.station("laptop");
    phone.supplicant = std::make_unique<air::Passphrase>("open sesame");
    ASSERT_TRUE(phone.join("ci"));

    SetupDaemon daemon(house, "vn1");
    SetupPartner registrar(Role::Registrar, Place::Station, pin_of(house, 1), {.ssid = "new", .key = "a new key"});
    daemon.heard();
    EXPECT_EQ(0, daemon.begin());
    daemon.serve(registrar, 1);
    EXPECT_TRUE(registrar.refused.empty());
    EXPECT_EQ("fresh", registrar.learned.value_or(air::Credential{}).ssid);
    house.wait(3000);

    laptop.supplicant = std::make_unique<air::Passphrase>("a new key");
    EXPECT_TRUE(laptop.join("new"));
    EXPECT_TRUE(phone.joined() || phone.join("ci"));
    house.close("vn1");
    house.close("vn0");
    house.open("vn0");
    house.open("vn1");
    EXPECT_TRUE(laptop.join("new")) << "after the next open";
    EXPECT_TRUE(phone.join("ci"));
}

TEST(SetupByDaemon, ARegistrarLetsAStationIn)
{
    House house("SSID=ci\nAuthMode=WPA2PSK\nEncrypType=AES\nWPAPSK=open sesame\nWscConfMode=2\nWscConfStatus=2\n");
    house.open("vn0");
    SetupDaemon daemon(house, "vn0");
    SetupPartner registrar(Role::Registrar, Place::Station, "12345670", {.ssid = "ci", .key = "open sesame"});
    Station &phone = house.station("phone");
    phone.supplicant = std::make_unique<air::ProtectedSetup>("12345670");
    const SetupPartner &setup = static_cast<air::ProtectedSetup &>(*phone.supplicant).partner;
    phone.seek("ci");
    for (u32 i = 0; i < 50 && !setup.finished; i++)
        daemon.serve(registrar);
    ASSERT_TRUE(setup.learned);
    EXPECT_EQ("open sesame", setup.learned->key);
    phone.supplicant = std::make_unique<air::Passphrase>(setup.learned->key);
    EXPECT_TRUE(phone.join("ci"));
}

// The same by a button: the access point makes the network's key, and whoever gets it is back with it a second later.
TEST(SetupByButton, AFreshNetworkIsMadeAndTheOtherBandDoesNotNotice)
{
    House house("BssidNum=4\nDBDC_MODE=1\nWirelessMode=9;9;14;14\nChannel=6;6;36;36\nSSID=a;b;c;fresh\n"
                "WscConfMode=7;7;7;7\nWscConfStatus=2;2;2;1\nWscSecurityMode=0;0;0;0\n");
    for (const char *device : {"vn0", "vn1", "vn2", "vn3"})
        ASSERT_EQ(0, house.open(device));
    Station &tv = house.station("tv"), &lamp = house.station("lamp"), &phone = house.station("phone");
    ASSERT_TRUE(tv.join("a"));
    ASSERT_TRUE(lamp.join("c"));
    EXPECT_EQ(0, house.set("vn0", "WscMode=2"));
    EXPECT_EQ(0, house.set("vn3", "WscMode=2"));
    EXPECT_EQ(0, house.set("vn3", "WscGetConf=1"));
    EXPECT_TRUE(air::setUp(phone, "fresh"));
    EXPECT_TRUE(tv.joined());
    EXPECT_EQ(0, tv.farewell);
    EXPECT_TRUE(lamp.joined() || lamp.join("c"));
    EXPECT_EQ(0u, house.pAd->ApCfg.MBSSID[0].wdev.SecConfig.NextAuthMode);

    for (const char *device : {"vn3", "vn2", "vn1", "vn0"})
        house.close(device);
    for (const char *device : {"vn0", "vn1", "vn2", "vn3"})
        ASSERT_EQ(0, house.open(device));
    EXPECT_TRUE(phone.join("fresh")) << "with the same key";
    EXPECT_TRUE(tv.join("a"));
}
