// A client link gets the settings of the access point next door by a button, or by its own PIN.
#include "tests/embedded/ap/client/next_door.h"

#include "platform/air/protected_setup.h"
#include "tests/fixtures/bytes.h"

#include <set>

using air::SetupPartner;

struct WithPartner {
    SetupPartner partner;
};

struct SetUpNextDoor : WithPartner, NextDoor {
    explicit SetUpNextDoor(const std::string &pin)
        : WithPartner{{SetupPartner::Role::Registrar,
                       SetupPartner::Place::AccessPoint,
                       pin,
                       {.ssid = "next door", .key = "open sesame"}}},
          NextDoor({.ssid = "next door", .passphrase = "open sesame", .more_elements = setupAnnouncement(partner)})
    {
        root.answer = [this](auto eapol) { return partner.answer(eapol); };
        EXPECT_EQ(0, open("vn0"));
        EXPECT_EQ(0, open("apcli0"));
        EXPECT_EQ(0, set("apcli0", "ApCliAuthMode=OPEN"));
        EXPECT_EQ(0, set("apcli0", "ApCliEncrypType=NONE"));
        EXPECT_EQ(0, set("apcli0", "ApCliSsid=somewhere else"));
        EXPECT_EQ(0, set("apcli0", "WscConfMode=1"));
    }
};

TEST(SetupOfALink, ByAButtonItFindsTheOneNetwork)
{
    SetUpNextDoor house("");
    EXPECT_EQ(0, house.set("apcli0", "WscMode=2"));
    EXPECT_EQ(0, house.set("apcli0", "WscGetConf=1"));
    for (u32 s = 0; s < 60 && !house.partner.finished; s++)
        house.wait(1000);
    EXPECT_TRUE(house.partner.finished);
    ASSERT_TRUE(house.isUp());
    house.talk();
    EXPECT_EQ(0, house.link.Holds);
    EXPECT_EQ(0u, house.link.WscControl.WscConfMode);
}

TEST(SetupOfALink, ByItsPinItJoinsTheNetworkThatItWasTold)
{
    SetUpNextDoor house("12345670");
    EXPECT_EQ(0, house.set("apcli0", "WscVendorPinCode=12345670"));
    EXPECT_EQ(0, house.set("apcli0", "ApCliWscSsid=next door"));
    EXPECT_EQ(0, house.set("apcli0", "WscMode=1"));
    EXPECT_EQ(0, house.set("apcli0", "WscGetConf=1"));
    for (u32 s = 0; s < 60 && !house.partner.finished; s++)
        house.wait(1000);
    EXPECT_TRUE(house.partner.finished);
    ASSERT_TRUE(house.isUp());
    house.talk();
}

TEST(SetupOfALink, EachMessageMayGetLostOnce)
{
    SetUpNextDoor house("12345670");
    std::set<std::size_t> lost; // by their lengths, which three of them share
    house.air.fate = [&](const air::Frame &frame) {
        static const Bytes eap = hex("88 8E 01 00");
        constexpr std::size_t shortest = 60;
        const bool is_message =
            frame.bytes.size() > shortest &&
            std::search(frame.bytes.begin(), frame.bytes.end(), eap.begin(), eap.end()) != frame.bytes.end();
        return is_message && lost.insert(frame.bytes.size()).second ? air::Fate::IsLost : air::Fate::Arrives;
    };
    for (const char *command : {"WscVendorPinCode=12345670", "ApCliWscSsid=next door", "WscMode=1", "WscGetConf=1"})
        EXPECT_EQ(0, house.set("apcli0", command));
    house.wait(60'000);
    EXPECT_EQ(8u, lost.size());
    house.air.fate = nullptr;
    ASSERT_TRUE(house.isUp(60'000));
    EXPECT_EQ(0u, house.link.WscControl.WscConfMode);
}

// Whatever goes wrong, the link is its owner's again, and back in the network that it was in.
TEST(SetupOfALink, ThatFailsLeavesTheLinkToItsOwner)
{
    const struct {
        const char *what;
        u8 silent_from, wrong_in;
        const char *pin, *end = nullptr;
    } cases[] = {
        {"nobody's button was pushed", 99, 0, "12345670"},
        {"it falls silent", 4, 0, ""},
        {"message 4 is forged", 99, 4, ""},
        {"the last word gets lost", 11, 0, ""},
        {"it is stopped", 4, 0, "", "WscStop"},
        {"it is switched off", 4, 0, "", "WscConfMode=0"},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.what);
        SetUpNextDoor house(c.pin);
        house.partner.manners.silent_from = c.silent_from;
        house.partner.manners.wrong_in = c.wrong_in;
        for (const char *command : {"ApCliAuthMode=WPA2PSK", "ApCliEncrypType=AES", "ApCliWPAPSK=open sesame",
                                    "ApCliSsid=next door", "ApCliEnable=1"})
            EXPECT_EQ(0, house.set("apcli0", command));
        EXPECT_TRUE(house.isUp(30'000));
        EXPECT_EQ(0, house.set("apcli0", "WscMode=2"));
        EXPECT_EQ(0, house.set("apcli0", "WscGetConf=1"));
        house.wait(c.end ? 15'000 : 121'000);
        if (c.end) {
            EXPECT_EQ(0, house.set("apcli0", c.end));
        }
        EXPECT_EQ(0, house.link.Holds);
        EXPECT_FALSE(house.link.WscControl.bWscTrigger);
        house.wait(1000);
        EXPECT_TRUE(house.isUp(30'000));
        house.talk();
    }
}

// The link's band has stations of its own: it goes nowhere for a network that it can't reach, nor for one that is
// there.
TEST(SetupOfALink, LeavesTheStationsOfItsBandAlone)
{
    const struct {
        u8 channel;
        const char *pin, *mode;
    } cases[] = {{6, "", "WscMode=2"}, {36, "", "WscMode=2"}, {36, "12345670", "WscMode=1"}};
    for (const auto &[channel, pin, mode] : cases) {
        SCOPED_TRACE(std::to_string(channel) + mode);
        House house(
            "BssidNum=4\nDBDC_MODE=1\nWirelessMode=9;14;9;14\nChannel=6;36;6;36\nSSID=a;b;c;d\nApCliEnable=1;1\n"
            "ApCliSsid=home;next door\nApCliWirelessMode=9;14\n");
        SetupPartner partner(SetupPartner::Role::Registrar, SetupPartner::Place::AccessPoint, pin,
                             {.ssid = "new", .key = "open sesame"});
        air::RootAp root(house.air, {2, 0, 0, 0, 0, 6}, channel,
                         {.ssid = "new", .passphrase = "open sesame", .more_elements = setupAnnouncement(partner)}),
            next_door(house.air, {2, 0, 0, 0, 0, 7}, 36, {.ssid = "next door"});
        root.answer = [&](auto eapol) { return partner.answer(eapol); };
        for (const char *device : {"vn0", "vn1", "vn2", "vn3", "apcli0", "apcli1"})
            ASSERT_EQ(0, house.open(device));
        for (const char *ssid : {"a", "b", "c", "d"})
            EXPECT_TRUE(house.station(ssid).join(ssid));
        for (const char *command :
             {"WscConfMode=1", "WscVendorPinCode=12345670", "ApCliWscSsid=new", mode, "WscGetConf=1"})
            EXPECT_EQ(0, house.set("apcli0", command));
        house.wait(30'000);
        EXPECT_EQ(channel == 6, partner.finished);
        EXPECT_TRUE(house.pAd->ApCfg.ApCliTab[1].bValid);
        for (const char *ssid : {"a", "b", "c", "d"})
            EXPECT_TRUE(house.station(ssid).joined() && !house.station(ssid).farewell) << ssid;
    }
}
