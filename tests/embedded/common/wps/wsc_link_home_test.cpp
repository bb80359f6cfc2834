// A client link that has a home is set up by somebody else's access point. Whatever comes of it, the link, its band and
// the house behind them are their owner's.
#include "tests/embedded/ap/client/next_door.h"
#include "tests/fixtures/bytes.h"

#include "platform/air/protected_setup.h"
#include "ql_wifi/embedded/common/wps/wsc_config.h"

#include <algorithm>

namespace {

using air::SetupPartner;

struct OtherRouter {
    OtherRouter(House &house, u8 channel, const std::string &ssid, const std::string &pin = "")
        : partner(SetupPartner::Role::Registrar, SetupPartner::Place::AccessPoint, pin,
                  {.ssid = ssid, .key = "another key"}),
          root(house.air, {2, 0, 0, 0, 7, channel}, channel,
               {.ssid = ssid, .passphrase = "another key", .more_elements = setupAnnouncement(partner)})
    {
        root.answer = [this](auto eapol) { return partner.answer(eapol); };
    }
    SetupPartner partner;
    air::RootAp root;
};

struct LinkAtHome : NextDoor {
    explicit LinkAtHome(const std::string &pin = "", u8 others_channel = 36, u8 channel = 36)
        : NextDoor({.ssid = "home", .passphrase = "open sesame"}, channel), other(*this, others_channel, "other", pin)
    {
        EXPECT_TRUE(join());
    }
    OtherRouter other;

    void type(std::initializer_list<const char *> commands)
    {
        for (const char *command : commands)
            EXPECT_EQ(0, set("apcli0", command)) << command;
    }
    void pushButton() { type({"WscMode=2", "WscConfMode=1", "WscGetConf=1"}); }
    void usePin(const char *name)
    {
        type({"WscVendorPinCode=12345670", name, "WscMode=1", "WscConfMode=1", "WscGetConf=1"});
    }
};

} // namespace

TEST(SetupOfALinkAtHome, ThatFailsBringsItsBandBack)
{
    const struct {
        const char *what, *pin;
        u8 others_channel, channel, silent_from, wrong_in;
        const char *end = nullptr;
    } cases[] = {
        {"a button, then silence", "", 44, 36, 4, 0},
        {"a button on 2.4 GHz, then silence", "", 11, 1, 4, 0},
        {"a PIN, then silence", "12345670", 36, 36, 4, 0},
        {"a PIN on another channel, then silence", "12345670", 44, 36, 4, 0},
        {"message 4 is forged", "", 44, 36, 99, 4},
        {"it is stopped", "", 44, 36, 4, 0, "WscStop"},
        {"it is switched off", "12345670", 44, 36, 4, 0, "WscConfMode=0"},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.what);
        LinkAtHome house(c.pin, c.others_channel, c.channel);
        house.other.partner.manners.silent_from = c.silent_from;
        house.other.partner.manners.wrong_in = c.wrong_in;
        if (*c.pin)
            house.usePin("ApCliWscSsid=other");
        else
            house.pushButton();
        house.wait(c.end ? 20'000 : 130'000);
        EXPECT_FALSE(house.other.partner.heard.empty());
        if (c.end)
            house.type({c.end});
        EXPECT_FALSE(house.link.WscControl.bWscTrigger);
        EXPECT_TRUE(house.isUp(30'000));
        EXPECT_STREQ("home", house.link.Ssid);
        house.talk();
    }
}

// Its owner has changed his mind, before the other network was found or after it.
TEST(SetupOfALinkAtHome, EndsWhenItIsClosed)
{
    for (const u32 ms : {1000, 20'000}) {
        SCOPED_TRACE(ms);
        LinkAtHome house("", 44);
        house.other.partner.manners.silent_from = 4;
        house.pushButton();
        house.wait(ms);
        EXPECT_EQ(0, house.close("apcli0"));
        house.wait(30'000);
        EXPECT_EQ(36, house.pAd->ApCfg.MBSSID[0].wdev.channel) << "the house's own network went along";
        EXPECT_EQ(0, house.open("apcli0"));
        EXPECT_TRUE(house.isUp(20'000));
    }
}

// One button of a repeater for both bands, and the router has one on each.
TEST(SetupOfALinkAtHome, OnEachBandFindsItsNetwork)
{
    for (const char *mode : {"ApCliWscScanMode=0", "ApCliWscScanMode=1"}) {
        SCOPED_TRACE(mode);
        House house("BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nSSID1=a\nSSID2=b\nApCliNum=2\n"
                    "ApCliEnable=1;1\nApCliSsid1=home\nApCliSsid2=home\n");
        OtherRouter two(house, 11, "two"), five(house, 44, "five");
        for (const char *device : {"vn0", "vn1", "apcli0", "apcli1"})
            EXPECT_EQ(0, house.open(device));
        for (const char *device : {"apcli0", "apcli1"})
            for (const char *command : {mode, "WscMode=2", "WscConfMode=1", "WscGetConf=1"})
                EXPECT_EQ(0, house.set(device, command));
        house.wait(110'000);
        EXPECT_TRUE(two.partner.finished);
        EXPECT_TRUE(five.partner.finished);
    }
}

// Until the other end has proved that it knows the PIN, anybody may be behind its name.
TEST(SetupOfALinkAtHome, LetsNobodyIntoTheHouse)
{
    LinkAtHome house;
    house.other.partner.manners.silent_from = 4;
    house.pushButton();
    house.kernel.runUntil([&] { return !house.other.partner.heard.empty(); }, 30'000'000);
    house.wait(100);
    house.up.heard();
    const air::Address own = house.up.address(), stranger{2, 0, 0, 0, 7, 7};
    u32 in_clear = 0;
    house.air.tap = [&](const air::Frame &frame) { in_clear += frame.carriesData() && frame.address(2) == own; };
    house.up.send(air::EVERYONE, "for the house alone");
    house.wait(20);
    house.air.tap = nullptr;
    EXPECT_EQ(0u, in_clear);

    for (const air::Address &to : {own, air::EVERYONE}) {
        air::Frame frame{.bytes = {air::DATA, air::FROM_DS, 0, 0}, .channel = 36};
        for (const air::Address &address : {to, house.other.root.address(), stranger})
            air::add(frame.bytes, address);
        air::add16(frame.bytes, 0x7770);
        air::add(frame.bytes, air::bodyOf(air::ethernet(to, stranger, "open the door")));
        house.other.root.tell(to, frame);
        house.wait(20);
    }
    EXPECT_EQ(Texts{}, house.up.heard());
}

// A program that asks for the status ends the run when it reads success. The other end's last word got lost.
TEST(SetupOfALinkAtHome, ThatIsStoppedAfterItsSuccessIsInItsNewNetwork)
{
    for (const char *deed : {"WscStop", "WscConfMode=0"}) {
        SCOPED_TRACE(deed);
        LinkAtHome house("", 44);
        house.air.fate = [](const air::Frame &frame) {
            static const Bytes failure = hex("88 8E 01 00 00 04 04");
            const auto last_word = std::search(frame.bytes.begin(), frame.bytes.end(), failure.begin(), failure.end());
            return last_word != frame.bytes.end() ? air::Fate::IsLost : air::Fate::Arrives;
        };
        house.pushButton();
        house.kernel.runUntil([&] { return house.link.WscControl.WscStatus == WSC_STATUS_CONFIGURED; }, 30'000'000);
        house.type({deed});
        house.wait(30'000);
        house.other.root.heard();
        house.up.send(house.other.root.address(), "hello");
        house.wait(10);
        EXPECT_EQ((Texts{"hello"}), house.other.root.heard());
    }
}

// The network that a search found belongs to that run. The next one is for whom its owner names, in either way.
TEST(SetupOfALinkAtHome, ByPinAfterAButtonGoesToTheNamedNetwork)
{
    for (const char *name : {"ApCliWscSsid=third", "ApCliSsid=third"}) {
        SCOPED_TRACE(name);
        LinkAtHome house;
        house.pushButton();
        house.wait(60'000);
        EXPECT_TRUE(house.other.partner.finished);
        OtherRouter third(house, 36, "third", "12345670");
        house.usePin(name);
        house.wait(60'000);
        EXPECT_TRUE(third.partner.finished);
    }
}

// Two networks were handed over, and neither is there. Then the link's owner names his own.
TEST(SetupOfALinkAtHome, WithNetworksThatAreNotThereLeavesTheChoiceToItsOwner)
{
    LinkAtHome house;
    WSC_CTRL &wsc = house.link.WscControl;
    wsc.WscProfile = {.ProfileCnt = 2, .Profile = {{3, "one", 1, 1}, {5, "other", 1, 1}}};
    WscWriteConfToApCliCfg(house.pAd, &wsc, &wsc.WscProfile.Profile[0]);
    house.root.farewell(air::EVERYONE);
    house.wait(5000);
    house.type({"ApCliSsid=home"});
    house.wait(25'000);
    EXPECT_STREQ("home", house.link.WantedSsid);
}
