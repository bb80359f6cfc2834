// WPS for a client link: the link gets the settings of a root access point by push button, or by the link's own PIN.
#include "tests/embedded/ap/client/root_ap_testbed.h"

#include "platform/air/wps_peer.h"
#include "platform/chip/firmware.h"
#include "ql_wifi/embedded/common/wps/wsc_config.h"
#include "ql_wifi/entry/pci.h"
#include "ql_wifi/mcu/fw_ids.h"
#include "tests/fixtures/bytes.h"

#include <filesystem>
#include <fstream>
#include <map>
#include <set>

using air::WpsPeer;

struct WithPartner {
    WpsPeer partner;
};

struct WpsLinkTestbed : WithPartner, RootApTestbed {
    explicit WpsLinkTestbed(const std::string &pin, const std::string &name = "next door", u8 channel = 36,
                            const std::string &more = "")
        : WithPartner{{WpsPeer::Role::Registrar,
                       WpsPeer::Place::AccessPoint,
                       pin,
                       {.ssid = name, .key = "open sesame"}}},
          RootApTestbed({.ssid = name,
                         .passphrase = "open sesame",
                         .bandwidth = channel > 14 ? u8(0) : u8(1),
                         .more_elements = buildWpsBeaconElement(partner)},
                        channel, more)
    {
        root.answer = [this](auto eapol) { return partner.answer(eapol); };
        EXPECT_EQ(0, open("vn0"));
        EXPECT_EQ(0, open("apcli0"));
        EXPECT_EQ(0, set("apcli0", "ApCliAuthMode=OPEN"));
        EXPECT_EQ(0, set("apcli0", "ApCliEncrypType=NONE"));
        EXPECT_EQ(0, set("apcli0", "ApCliSsid=somewhere else"));
        EXPECT_EQ(0, set("apcli0", "WscConfMode=1"));
    }
    // Waits until the registrar has sent its settings, and expects that the link joins with them.
    void expectLinkJoinsByWps()
    {
        for (u32 s = 0; s < 90 && !partner.finished; s++)
            wait(1000);
        EXPECT_TRUE(partner.finished);
        ASSERT_TRUE(waitUntilLinkUp());
        expectTrafficBothWays();
    }
};

// The link may still have the WEP key of an earlier access point.
TEST(WpsLink, PushButtonFindsAndJoinsNetwork)
{
    for (const char *before : {"ApCliEncrypType=NONE", "ApCliEncrypType=WEP"}) {
        SCOPED_TRACE(before);
        WpsLinkTestbed testbed("", "caf\xC3\xA9");
        for (const char *command : {before, "ApCliKey1=0102030405", "WscMode=2", "WscGetConf=1"})
            EXPECT_EQ(0, testbed.set("apcli0", command));
        testbed.expectLinkJoinsByWps();
        EXPECT_EQ(0, testbed.link.Holds);
        EXPECT_EQ(0u, testbed.link.WscControl.WscConfMode);
    }
}

// Automatic connect searches for the old access points, whose key has changed. The user replaces them by a new router,
// and the first attempt to join it fails. The link must not leave the channel of the new router for the old ones.
TEST(WpsLink, PushButtonWorksWhileAutomaticConnectRuns)
{
    const struct {
        const char *what;
        u64 search_ms; // time from the start of automatic connect to the push of the button
        u16 refuses_association;
        u8 silent_from;
    } cases[] = {{"the router refuses the association", 1500, 17, 99}, {"the router falls silent", 30'000, 0, 4}};
    for (const auto &c : cases) {
        SCOPED_TRACE(c.what);
        WpsLinkTestbed testbed("", "next door", 36, "MACRepeaterEn=1\nMACRepeaterOuiMode=2\n");
        const air::Network old{.ssid = "somewhere else", .passphrase = "a new key"};
        const air::RootAp near(testbed.air, {2, 0, 0, 0, 0, 7}, 40, old, -40),
            far(testbed.air, {2, 0, 0, 0, 0, 8}, 44, old);
        testbed.root.quirks.refuses_association = c.refuses_association;
        testbed.partner.quirks.silent_from = c.silent_from;
        for (const char *command :
             {"ApCliAuthMode=WPA2PSK", "ApCliEncrypType=AES", "ApCliWPAPSK=the old key", "ApCliAutoConnect=1"})
            EXPECT_EQ(0, testbed.set("apcli0", command));
        testbed.wait(c.search_ms);
        EXPECT_EQ(0, testbed.set("apcli0", "WscMode=2") | testbed.set("apcli0", "WscGetConf=1"));
        testbed.wait(40'000);
        testbed.root.quirks.refuses_association = 0;
        testbed.partner.quirks.silent_from = 99;
        testbed.expectLinkJoinsByWps();
    }
}

// Two access points have the configured SSID, and only the weaker has the right key. While automatic connect tries the
// stronger access point, the user starts WPS and stops it again. The link must then still try the weaker access point.
TEST(WpsLink, AutomaticConnectContinuesAfterWps)
{
    WpsLinkTestbed testbed("");
    const air::RootAp wrong(testbed.air, {2, 0, 0, 0, 0, 7}, 40,
                            {.ssid = "somewhere else", .passphrase = "another key"}, -40),
        right(testbed.air, {2, 0, 0, 0, 0, 8}, 44, {.ssid = "somewhere else", .passphrase = "open sesame"});
    testbed.partner.quirks.silent_from = 4;
    for (const char *command :
         {"ApCliAuthMode=WPA2PSK", "ApCliEncrypType=AES", "ApCliWPAPSK=open sesame", "ApCliAutoConnect=1"})
        EXPECT_EQ(0, testbed.set("apcli0", command));
    testbed.wait(3000);
    EXPECT_EQ(0, testbed.set("apcli0", "WscMode=2") | testbed.set("apcli0", "WscGetConf=1"));
    testbed.wait(15'000);
    EXPECT_EQ(0, testbed.set("apcli0", "WscStop=1"));
    EXPECT_TRUE(testbed.waitUntilLinkUp(60'000));
    EXPECT_TRUE(right.client(testbed.up.address()));
}

// The first attempt fails. After the second one, the link joins the router that has sent the settings, and not a weaker
// access point of the same network.
TEST(WpsLink, LinkJoinsStrongestAccessPointAfterFailedAttempt)
{
    WpsLinkTestbed testbed("");
    air::RootAp far(testbed.air, {2, 0, 0, 0, 0, 7}, 36, {.ssid = "next door", .passphrase = "open sesame"}, -85);
    testbed.partner.quirks.silent_from = 4;
    for (const char *command : {"WscMode=2", "WscGetConf=1"})
        EXPECT_EQ(0, testbed.set("apcli0", command));
    testbed.wait(25'000);
    testbed.partner.quirks.silent_from = 99;
    testbed.expectLinkJoinsByWps();
}

TEST(WpsLink, LinkReturnsToStrongestAccessPointAfterFailedWindow)
{
    WpsLinkTestbed testbed("");
    air::RootAp far(testbed.air, {2, 0, 0, 0, 0, 7}, 36, {.ssid = "next door", .passphrase = "open sesame"}, -85);
    for (const char *command : {"ApCliAuthMode=WPA2PSK", "ApCliEncrypType=AES", "ApCliWPAPSK=open sesame",
                                "ApCliSsid=next door", "WscMode=2", "WscGetConf=1"})
        EXPECT_EQ(0, testbed.set("apcli0", command));
    testbed.partner.quirks.silent_from = 4;
    testbed.wait(130'000);
    EXPECT_FALSE(testbed.partner.finished);
    ASSERT_TRUE(testbed.waitUntilLinkUp());
    testbed.expectTrafficBothWays();
}

// The BSS has its secondary channel below the primary channel, the root access point above. With the link, the whole
// band changes to the secondary channel above, and beacons of the BSS must announce this.
TEST(WpsLink, BandAdoptsSecondaryChannelOfRootAp)
{
    WpsLinkTestbed testbed("", "next door", 5, "HT_BW=1\nHT_EXTCHA=0\nHT_BSSCoexistence=0\n");
    EXPECT_EQ(3, testbed.qchip.state.bands[0].central_channel);
    EXPECT_EQ(0, testbed.set("apcli0", "WscMode=2") | testbed.set("apcli0", "WscGetConf=1"));
    testbed.expectLinkJoinsByWps();
    testbed.wait(1000);
    EXPECT_EQ(7, testbed.qchip.state.bands[0].central_channel);
}

// One push button starts WPS on both cards: the link of the first card looks for a registrar, while the BSS of the
// second card waits for a station. The link must not take the second card for another registrar, and the second card
// must not take the link for another station.
TEST(WpsLink, PushOnBothCardsCausesNoPbcOverlap)
{
    Testbed testbed("SSID=ci\nAuthMode=WPA2PSK\nEncrypType=AES\nWPAPSK=open barley\nWscConfMode=7\nWscConfStatus=2\n",
                    {.cards = 2});
    testbed.chip(1).attachToMedium(testbed.air);
    WpsPeer partner{
        WpsPeer::Role::Registrar, WpsPeer::Place::AccessPoint, "", {.ssid = "next door", .key = "open sesame"}};
    air::RootAp root(
        testbed.air, RootApTestbed::ROOT, 36,
        {.ssid = "next door", .passphrase = "open sesame", .more_elements = buildWpsBeaconElement(partner)});
    root.answer = [&](auto eapol) { return partner.answer(eapol); };
    for (const char *device : {"vn0", "vni0", "apcli0"})
        ASSERT_EQ(0, testbed.open(device));
    EXPECT_EQ(0, testbed.set("apcli0", "WscConfMode=1") | testbed.set("vni0", "SSID=guests"));
    for (const char *device : {"vni0", "apcli0"})
        EXPECT_EQ(0, testbed.set(device, "WscMode=2") | testbed.set(device, "WscGetConf=1")) << device;
    for (u32 s = 0; s < 60 && !partner.finished; s++)
        testbed.wait(1000);
    EXPECT_TRUE(partner.finished);
    EXPECT_TRUE(air::joinByWps(testbed.station("guest"), "guests"));
}

// A repeater has one card for each band, but only one push button. Both links must send the same UUID: a router that
// detects two devices with a pushed button admits neither.
TEST(WpsLink, LinksOfBothCardsShareOneUuid)
{
    Testbed testbed("SSID=ci\nApCliEnable=1\nApCliSsid=home\n", {.cards = 2});
    testbed.chip(1).attachToMedium(testbed.air);
    for (const char *device : {"vn0", "vni0", "apcli0", "apclii0"})
        ASSERT_EQ(0, testbed.open(device));
    std::set<air::Address> links;
    std::set<Bytes> devices;
    testbed.air.tap = [&](const air::Frame &frame) {
        const Bytes button = parseHex("10 12 00 02 00 04"), uuid = parseHex("10 47 00 10"), &all = frame.bytes;
        const auto at = std::search(all.begin(), all.end(), uuid.begin(), uuid.end());
        if (frame.kind() != air::PROBE_REQUEST || all.end() - at < 20 ||
            std::search(all.begin(), all.end(), button.begin(), button.end()) == all.end())
            return;
        links.insert(frame.address(2));
        devices.insert(Bytes(at, at + 20));
    };
    for (const char *device : {"apcli0", "apclii0"})
        for (const char *command : {"WscMode=2", "WscConfMode=1", "WscGetConf=1"})
            EXPECT_EQ(0, testbed.set(device, command));
    testbed.wait(10'000);
    EXPECT_EQ((std::pair{2, 1}), (std::pair{int(links.size()), int(devices.size())}));
}

TEST(WpsLink, PinExchangeJoinsConfiguredSsid)
{
    WpsLinkTestbed testbed("12345670");
    EXPECT_EQ(0, testbed.set("apcli0", "WscVendorPinCode=12345670"));
    EXPECT_EQ(0, testbed.set("apcli0", "ApCliWscSsid=next door"));
    EXPECT_EQ(0, testbed.set("apcli0", "WscMode=1"));
    EXPECT_EQ(0, testbed.set("apcli0", "WscGetConf=1"));
    testbed.expectLinkJoinsByWps();
}

// Another access point has the same name and a stronger signal, but not the PIN. The link must still find the registrar
// that has the PIN.
TEST(WpsLink, LinkFindsRegistrarDespiteAccessPointWithWrongPin)
{
    WpsLinkTestbed testbed("12345670", "home");
    WpsPeer wrong(WpsPeer::Role::Registrar, WpsPeer::Place::AccessPoint, "99999995",
                  {.ssid = "home", .key = "his own key"});
    air::RootAp other(testbed.air, {2, 0, 0, 0, 0, 1}, 36,
                      {.ssid = "home", .passphrase = "his own key", .more_elements = buildWpsBeaconElement(wrong)},
                      -30);
    other.answer = [&](auto eapol) { return wrong.answer(eapol); };
    for (const char *command : {"WscVendorPinCode=12345670", "ApCliWscSsid=home", "WscMode=1", "WscGetConf=1"})
        EXPECT_EQ(0, testbed.set("apcli0", command));
    testbed.wait(60'000);
    EXPECT_FALSE(wrong.receivedMessages.empty());
    EXPECT_TRUE(testbed.partner.finished);
}

TEST(WpsLink, LinkJoinsThoughEachMessageIsLostOnce)
{
    WpsLinkTestbed testbed("12345670");
    // lengths of the messages that were lost; three messages have the same length
    std::set<std::size_t> lost;
    testbed.air.fate = [&](const air::Frame &frame) {
        static const Bytes eap = parseHex("88 8E 01 00");
        constexpr std::size_t shortest = 60;
        const bool is_message =
            frame.bytes.size() > shortest &&
            std::search(frame.bytes.begin(), frame.bytes.end(), eap.begin(), eap.end()) != frame.bytes.end();
        return is_message && lost.insert(frame.bytes.size()).second ? air::Fate::IsLost : air::Fate::Arrives;
    };
    for (const char *command : {"WscVendorPinCode=12345670", "ApCliWscSsid=next door", "WscMode=1", "WscGetConf=1"})
        EXPECT_EQ(0, testbed.set("apcli0", command));
    testbed.wait(60'000);
    EXPECT_EQ(8u, lost.size());
    testbed.air.fate = nullptr;
    ASSERT_TRUE(testbed.waitUntilLinkUp(60'000));
    EXPECT_EQ(0u, testbed.link.WscControl.WscConfMode);
}

// If WPS fails or is stopped, the link joins its previous network again.
TEST(WpsLink, LinkRejoinsPreviousNetworkAfterFailedWps)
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
        WpsLinkTestbed testbed(c.pin);
        testbed.partner.quirks.silent_from = c.silent_from;
        testbed.partner.quirks.wrong_in = c.wrong_in;
        for (const char *command : {"ApCliAuthMode=WPA2PSK", "ApCliEncrypType=AES", "ApCliWPAPSK=open sesame",
                                    "ApCliSsid=next door", "ApCliEnable=1"})
            EXPECT_EQ(0, testbed.set("apcli0", command));
        EXPECT_TRUE(testbed.waitUntilLinkUp(30'000));
        EXPECT_EQ(0, testbed.set("apcli0", "WscMode=2"));
        EXPECT_EQ(0, testbed.set("apcli0", "WscGetConf=1"));
        testbed.wait(c.end ? 15'000 : 121'000);
        if (c.end) {
            EXPECT_EQ(0, testbed.set("apcli0", c.end));
        }
        EXPECT_EQ(0, testbed.link.Holds);
        EXPECT_FALSE(testbed.link.WscControl.bWscTrigger);
        testbed.wait(1000);
        EXPECT_TRUE(testbed.waitUntilLinkUp(30'000));
        testbed.expectTrafficBothWays();
    }
}

// The link's band also serves stations. The band must not change its channel for a network on the other band, which the
// link can't join, nor for a network on the channel that the band already uses.
TEST(WpsLink, StationsOnBothBandsStayConnectedDuringWps)
{
    const struct {
        u8 channel;
        const char *pin, *mode;
    } cases[] = {{6, "", "WscMode=2"}, {36, "", "WscMode=2"}, {36, "12345670", "WscMode=1"}};
    for (const auto &[channel, pin, mode] : cases) {
        SCOPED_TRACE(std::to_string(channel) + mode);
        Testbed testbed(
            "BssidNum=4\nDBDC_MODE=1\nWirelessMode=9;14;9;14\nChannel=6;36;6;36\nSSID=a;b;c;d\nApCliEnable=1;1\n"
            "ApCliSsid=home;next door\nApCliWirelessMode=9;14\n");
        WpsPeer partner(WpsPeer::Role::Registrar, WpsPeer::Place::AccessPoint, pin,
                        {.ssid = "new", .key = "open sesame"});
        air::RootAp root(testbed.air, {2, 0, 0, 0, 0, 6}, channel,
                         {.ssid = "new", .passphrase = "open sesame", .more_elements = buildWpsBeaconElement(partner)}),
            next_door(testbed.air, {2, 0, 0, 0, 0, 7}, 36, {.ssid = "next door"});
        root.answer = [&](auto eapol) { return partner.answer(eapol); };
        for (const char *device : {"vn0", "vn1", "vn2", "vn3", "apcli0", "apcli1"})
            ASSERT_EQ(0, testbed.open(device));
        for (const char *ssid : {"a", "b", "c", "d"})
            EXPECT_TRUE(testbed.station(ssid).join(ssid));
        for (const char *command :
             {"WscConfMode=1", "WscVendorPinCode=12345670", "ApCliWscSsid=new", mode, "WscGetConf=1"})
            EXPECT_EQ(0, testbed.set("apcli0", command));
        testbed.wait(30'000);
        EXPECT_EQ(channel == 6, partner.finished);
        EXPECT_TRUE(testbed.pAd->ApCfg.ApCliTab[1].bValid);
        for (const char *ssid : {"a", "b", "c", "d"})
            EXPECT_TRUE(testbed.station(ssid).joined() && !testbed.station(ssid).deauth) << ssid;
    }
}

// A site survey runs on 5 GHz when the 5 GHz link begins WPS with ApCliWscScanMode=1, which scans in steps with pauses.
// The survey must not become such a partial scan: 2.4 GHz would then never return to its own channel.
TEST(WpsLink, ScanDoesNotDisturbOtherBand)
{
    Testbed testbed("BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nSSID1=a\nSSID2=b\nApCliEnable=1;1\n");
    for (const char *device : {"vn0", "vn1", "apcli0", "apcli1"})
        ASSERT_EQ(0, testbed.open(device));
    Station &phone = testbed.station("phone");
    ASSERT_TRUE(phone.join("a"));
    EXPECT_EQ(0, testbed.set("vn1", "SiteSurvey=1"));
    testbed.wait(200);
    for (const char *command : {"ApCliWscScanMode=1", "WscMode=2", "WscConfMode=1", "WscGetConf=1"})
        EXPECT_EQ(0, testbed.set("apcli1", command));
    testbed.wait(10'000);
    testbed.stack("vn0").send(phone.address(), "hello");
    testbed.wait(10);
    EXPECT_EQ(Texts{"hello"}, phone.receivedMessages());
}

// No other device's button is pushed, so the link scans until the WPS window closes. Between its scans the band must
// return to its own channel: stations need it there for seconds, for their own WPS exchange or for a call.
TEST(WpsLink, ScanLeavesBandMostlyOnItsChannel)
{
    RootApTestbed testbed({.ssid = "home", .passphrase = "open sesame"});
    ASSERT_TRUE(testbed.join());
    for (const char *command : {"WscMode=2", "WscConfMode=1", "WscGetConf=1"})
        EXPECT_EQ(0, testbed.set("apcli0", command));
    u32 at_home = 0;
    for (u32 i = 0; i < 300; i++) {
        testbed.wait(100);
        at_home += testbed.qchip.state.bands[0].control_channel == 36;
    }
    EXPECT_LT(150u, at_home);
}

// --- WPS with another access point than the link's root access point -------------------------------------------------
constexpr air::Address OTHER{2, 0, 0, 0, 0, 7};

// The link is associated with the root access point "home". The access point "other" offers WPS.
struct SecondRootApTestbed : RootApTestbed {
    explicit SecondRootApTestbed(const std::string &pin = "", u8 channel = 36)
        : RootApTestbed({.ssid = "home", .passphrase = "open sesame"}),
          partner(WpsPeer::Role::Registrar, WpsPeer::Place::AccessPoint, pin, {.ssid = "other", .key = "another key"}),
          other(air, OTHER, channel,
                {.ssid = "other", .passphrase = "another key", .more_elements = buildWpsBeaconElement(partner)})
    {
        other.answer = [this](auto eapol) { return partner.answer(eapol); };
        EXPECT_TRUE(join());
    }
    WpsPeer partner;
    air::RootAp other;

    void runApcliCommands(std::initializer_list<const char *> commands)
    {
        for (const char *command : commands)
            EXPECT_EQ(0, set("apcli0", command)) << command;
    }
    void startPushButton() { runApcliCommands({"WscMode=2", "WscConfMode=1", "WscGetConf=1"}); }
    void startPinExchange(const char *name)
    {
        runApcliCommands({"WscVendorPinCode=12345670", name, "WscMode=1", "WscConfMode=1", "WscGetConf=1"});
    }
};

static air::Fate loseEapFailure(const air::Frame &frame)
{
    static const Bytes failure = parseHex("88 8E 01 00 00 04 04");
    const auto at = std::search(frame.bytes.begin(), frame.bytes.end(), failure.begin(), failure.end());
    return at != frame.bytes.end() ? air::Fate::IsLost : air::Fate::Arrives;
}

// If WPS fails or is stopped, the link returns to its own network, and the band to the channel that it had before.
TEST(WpsLink, BandReturnsToOwnChannelAfterFailedWps)
{
    const struct {
        const char *what, *pin;
        u8 channel, silent_from, wrong_in;
        const char *end = nullptr;
    } cases[] = {
        {"a button, then silence", "", 44, 4, 0},
        {"a PIN, then silence", "12345670", 36, 4, 0},
        {"a PIN on another channel, then silence", "12345670", 44, 4, 0},
        {"message 4 is forged", "", 44, 99, 4},
        {"it is stopped", "", 44, 4, 0, "WscStop"},
        {"it is switched off", "12345670", 44, 4, 0, "WscConfMode=0"},
        {"it begins anew, and is stopped", "", 44, 4, 0, "WscGetConf=1"},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.what);
        SecondRootApTestbed testbed(c.pin, c.channel);
        testbed.partner.quirks.silent_from = c.silent_from;
        testbed.partner.quirks.wrong_in = c.wrong_in;
        if (*c.pin)
            testbed.startPinExchange("ApCliWscSsid=other");
        else
            testbed.startPushButton();
        testbed.wait(c.end ? 20'000 : 130'000);
        EXPECT_FALSE(testbed.partner.receivedMessages.empty());
        if (c.end)
            testbed.runApcliCommands({c.end, "WscStop"});
        EXPECT_FALSE(testbed.link.WscControl.bWscTrigger);
        EXPECT_TRUE(testbed.waitUntilLinkUp(30'000));
        EXPECT_STREQ("home", testbed.link.Ssid);
        testbed.expectTrafficBothWays();
    }
}

// The access point refuses M5, which ends WPS at once. The access point's EAP-Failure is lost.
TEST(WpsLink, BandReturnsToOwnChannelAfterRefusedM5)
{
    SecondRootApTestbed testbed("", 44);
    testbed.other.answer = [&](std::span<const u8> eapol) {
        Bytes message(eapol.begin(), eapol.end());
        message.back() ^= u8(!testbed.partner.receivedMessages.empty() && testbed.partner.receivedMessages.back() == 3);
        return testbed.partner.answer(message);
    };
    testbed.air.fate = loseEapFailure;
    testbed.startPushButton();
    testbed.wait(130'000);
    EXPECT_FALSE(testbed.partner.refused.empty());
    EXPECT_TRUE(testbed.waitUntilLinkUp(30'000));
    EXPECT_STREQ("home", testbed.link.Ssid);
}

// The user sets the link down during WPS, before or after the link has found the other network.
TEST(WpsLink, ClosingLinkDuringWpsReturnsBandToOwnChannel)
{
    for (const u32 ms : {1000, 20'000}) {
        SCOPED_TRACE(ms);
        SecondRootApTestbed testbed("", 44);
        testbed.partner.quirks.silent_from = 4;
        testbed.startPushButton();
        testbed.wait(ms);
        EXPECT_EQ(0, testbed.close("apcli0"));
        testbed.wait(30'000);
        EXPECT_EQ(36, testbed.pAd->ApCfg.MBSSID[0].wdev.channel) << "the house's own network went along";
        EXPECT_EQ(0, testbed.open("apcli0"));
        EXPECT_TRUE(testbed.waitUntilLinkUp(20'000));
    }
}

// The link closes during WPS, while its band is on the channel of the access point "other". A factory test begins
// before the band has returned to its own channel. ATESTART takes seconds, because the firmware leaves one command
// unanswered.
TEST(WpsLink, BandReturnsToOwnChannelAfterFactoryTest)
{
    SecondRootApTestbed testbed("", 44);
    testbed.partner.quirks.silent_from = 4;
    testbed.startPushButton();
    testbed.wait(20'000);
    EXPECT_EQ(44, testbed.pAd->ApCfg.MBSSID[0].wdev.channel);
    EXPECT_EQ(0, testbed.close("apcli0"));
    testbed.qchip.firmware->setReplyQuirk(EXT_CMD_ID_STAREC_UPDATE, {.times = 1, .mute = true});
    EXPECT_EQ(0, testbed.set("vn0", "ATE=ATESTART"));
    EXPECT_EQ(0, testbed.set("vn0", "ATE=ATESTOP"));
    testbed.wait(5000);
    EXPECT_EQ(0, testbed.open("apcli0"));
    EXPECT_TRUE(testbed.waitUntilLinkUp(20'000));
}

// Before the registrar has proved that it knows the PIN, any device may pretend to be the registrar. The link must not
// exchange data with it.
TEST(WpsLink, NoDataPassesBeforeRegistrarIsVerified)
{
    SecondRootApTestbed testbed;
    testbed.partner.quirks.silent_from = 4;
    testbed.startPushButton();
    ASSERT_TRUE(testbed.kernel.runUntil([&] { return !testbed.partner.receivedMessages.empty(); }, 30'000'000));
    testbed.wait(100);
    testbed.up.receivedMessages();
    const air::Address own = testbed.up.address(), foreign_sta{2, 0, 0, 0, 7, 7};
    u32 in_clear = 0;
    testbed.air.tap = [&](const air::Frame &frame) { in_clear += frame.carriesData() && frame.address(2) == own; };
    testbed.up.send(air::BROADCAST_ADDRESS, "for the house alone");
    testbed.wait(20);
    testbed.air.tap = nullptr;
    EXPECT_EQ(0u, in_clear);

    air::Frame frame{.bytes = {air::DATA, air::FROM_DS, 0, 0}, .channel = 36};
    for (const air::Address &address : {own, OTHER, foreign_sta})
        air::add(frame.bytes, address);
    air::add16(frame.bytes, 0x7770);
    air::add(frame.bytes, air::toSnapBody(air::buildEthernetFrame(own, foreign_sta, "open the door")));
    testbed.other.sendCraftedFrame(own, frame);
    testbed.wait(20);
    EXPECT_EQ(Texts{}, testbed.up.receivedMessages());
}

// After the link has received its settings, a stranger begins another exchange in the name of the root access point,
// and falls silent. The link must join its new network at once.
TEST(WpsLink, StartAfterSuccessDoesNotDelayNewNetwork)
{
    WpsLinkTestbed testbed("");
    testbed.root.answer = [&, forged = 0](auto eapol) mutable {
        const Bytes answer = testbed.partner.answer(eapol);
        if (!testbed.partner.finished)
            return answer;
        return ++forged == 1 ? parseHex("01 00 00 0E 01 77 00 0E FE 00 37 2A 00 00 00 01 01 00") // Start
               : forged == 2 ? answer                                                            // M2
                             : Bytes{};
    };
    for (const char *command : {"WscMode=2", "WscGetConf=1"})
        EXPECT_EQ(0, testbed.set("apcli0", command));
    ASSERT_TRUE(testbed.kernel.runUntil([&] { return testbed.partner.finished; }, 60'000'000));
    testbed.wait(10'000);
    EXPECT_TRUE(testbed.waitUntilLinkUp());
    EXPECT_EQ(0u, testbed.link.WscControl.WscConfMode);
}

// A program polls the WPS status and stops WPS when it reads success. The link must keep its new network, even if the
// last EAP-Failure was lost.
TEST(WpsLink, StopAfterSuccessKeepsNewNetwork)
{
    for (const char *deed : {"WscStop", "WscConfMode=0"}) {
        SCOPED_TRACE(deed);
        SecondRootApTestbed testbed;
        testbed.air.fate = loseEapFailure;
        testbed.startPushButton();
        testbed.kernel.runUntil([&] { return testbed.link.WscControl.WscStatus == WSC_STATUS_CONFIGURED; }, 30'000'000);
        testbed.runApcliCommands({deed});
        testbed.wait(30'000);
        testbed.other.receivedMessages();
        testbed.up.send(OTHER, "hello");
        testbed.wait(10);
        EXPECT_EQ((Texts{"hello"}), testbed.other.receivedMessages());
    }
}

// The network that a push-button scan found is valid only for that WPS window. For the next exchange, by PIN, the user
// sets an SSID with ApCliWscSsid or ApCliSsid.
TEST(WpsLink, PinExchangeAfterPushButtonUsesNewSsid)
{
    for (const char *name : {"ApCliWscSsid=third", "ApCliSsid=third"}) {
        SCOPED_TRACE(name);
        SecondRootApTestbed testbed;
        testbed.startPushButton();
        testbed.wait(60'000);
        EXPECT_TRUE(testbed.partner.finished);
        WpsPeer partner(WpsPeer::Role::Registrar, WpsPeer::Place::AccessPoint, "12345670",
                        {.ssid = "third", .key = "a third key"});
        air::RootAp third(
            testbed.air, {2, 0, 0, 0, 0, 5}, 36,
            {.ssid = "third", .passphrase = "a third key", .more_elements = buildWpsBeaconElement(partner)});
        third.answer = [&](auto eapol) { return partner.answer(eapol); };
        testbed.startPinExchange(name);
        testbed.wait(60'000);
        EXPECT_TRUE(partner.finished);
    }
}

// The link has received credentials for two networks, and tries them in turn, because it finds neither. A command with
// a new SSID must end these attempts.
TEST(WpsLink, NewSsidEndsCredentialRetries)
{
    RootApTestbed testbed({.ssid = "home", .passphrase = "open sesame"});
    WSC_CTRL &wsc = testbed.link.WscControl;
    ASSERT_TRUE(testbed.join());
    wsc.WscProfile = {.ProfileCnt = 2, .Profile = {{3, "one", 1, 1}, {5, "other", 1, 1}}};
    WscWriteConfToApCliCfg(testbed.pAd, &wsc, &wsc.WscProfile.Profile[0]);
    testbed.root.deauth(air::BROADCAST_ADDRESS);
    testbed.wait(5000);
    EXPECT_EQ(0, testbed.set("apcli0", "ApCliSsid=home"));
    testbed.wait(25'000);
    EXPECT_STREQ("home", testbed.link.WantedSsid);
}

// The link has received credentials for two networks, and the first network is gone. When the second one's turn comes,
// automatic connect is scanning for the first one, and has disabled the link for the time of the scan.
TEST(WpsLink, NextCredentialIsTriedIfItsTurnComesDuringAScan)
{
    RootApTestbed testbed({.ssid = "home"});
    WSC_CTRL &wsc = testbed.link.WscControl;
    ASSERT_TRUE(testbed.join());
    wsc.WscProfile = {.ProfileCnt = 2, .Profile = {{4, "gone", 1, 1}, {4, "home", 1, 1}}};
    WscWriteConfToApCliCfg(testbed.pAd, &wsc, &wsc.WscProfile.Profile[0]);
    testbed.root.scheduleChannelSwitch(44, 0, false);
    testbed.root.removeAllClients();
    testbed.wait(9500);
    ASSERT_EQ(0, testbed.set("apcli0", "ApCliAutoConnect=1"));
    testbed.wait(1000);
    EXPECT_STREQ("home", testbed.link.WantedSsid);
    EXPECT_TRUE(testbed.waitUntilLinkUp(60'000));
}

// --- WPS on a card with two bands ------------------------------------------------------------------------------------
static const std::string kTwoBands = "BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nSSID1=a\nSSID2=b\n"
                                     "ApCliNum=2\nApCliEnable=1;1\nApCliSsid1=home\nApCliSsid2=home\n";

struct PushButtonRouter {
    PushButtonRouter(Testbed &testbed, u8 channel, const char *ssid)
        : partner(WpsPeer::Role::Registrar, WpsPeer::Place::AccessPoint, "", {.ssid = ssid, .key = "open sesame"}),
          root(testbed.air, {2, 0, 0, 0, 0, channel}, channel,
               {.ssid = ssid, .passphrase = "open sesame", .more_elements = buildWpsBeaconElement(partner)})
    {
        root.answer = [this](auto eapol) { return partner.answer(eapol); };
    }
    WpsPeer partner;
    air::RootAp root;
};

// The WPS attempt has failed when the link closes. The firmware then does not answer a command, so the band's last BSS
// takes 2 s to close. During these 2 s, the driver once queued the switch back to the band's own channel, and the
// switch was lost.
TEST(WpsLink, BandClosedAfterFailedWpsReopensOnOwnChannel)
{
    for (const u64 ms : {0, 700, 1400}) {
        Testbed testbed(kTwoBands);
        PushButtonRouter router(testbed, 44, "five");
        router.partner.quirks.silent_from = 4;
        for (const char *device : {"vn0", "vn1", "apcli1"})
            EXPECT_EQ(0, testbed.open(device));
        for (const char *command : {"WscMode=2", "WscConfMode=1", "WscGetConf=1"})
            EXPECT_EQ(0, testbed.set("apcli1", command));
        testbed.wait(20'000 + ms);
        EXPECT_EQ(44, testbed.qchip.state.bands[1].control_channel);
        testbed.qchip.firmware->setReplyQuirk(EXT_CMD_ID_STAREC_UPDATE, {.times = 1, .mute = true});
        EXPECT_EQ(0, testbed.close("apcli1"));
        EXPECT_EQ(0, testbed.close("vn1"));
        testbed.wait(3000);
        EXPECT_EQ(0, testbed.open("vn1"));
        testbed.wait(5000);
        EXPECT_EQ(36, testbed.qchip.state.bands[1].control_channel) << ms;
    }
}

// A repeater has one push button for both bands. The router has a BSS on each band, and both offer WPS.
TEST(WpsLink, PushButtonCompletesWpsOnBothBands)
{
    for (const char *mode : {"ApCliWscScanMode=0", "ApCliWscScanMode=1"}) {
        SCOPED_TRACE(mode);
        Testbed testbed(kTwoBands);
        const PushButtonRouter two(testbed, 11, "two"), five(testbed, 44, "five");
        for (const char *device : {"vn0", "vn1", "apcli0", "apcli1"})
            EXPECT_EQ(0, testbed.open(device));
        for (const char *device : {"apcli0", "apcli1"})
            for (const char *command : {mode, "WscMode=2", "WscConfMode=1", "WscGetConf=1"})
                EXPECT_EQ(0, testbed.set(device, command));
        testbed.wait(110'000);
        EXPECT_TRUE(two.partner.finished);
        EXPECT_TRUE(five.partner.finished);
    }
}

// --- after a restart -------------------------------------------------------------------------------------------------
struct PbcRouter {
    PbcRouter(air::Medium &air, u8 channel, const std::string &name, const std::string &key)
        : partner(WpsPeer::Role::Registrar, WpsPeer::Place::AccessPoint, "",
                  {.ssid = name,
                   .key = key,
                   .authentication = u16(key.empty() ? 1 : 0x20),
                   .encryption = u16(key.empty() ? 1 : 8)}),
          root(air, {2, 0, 0, 0, 0, channel}, channel,
               {.ssid = name, .passphrase = key, .more_elements = buildWpsBeaconElement(partner)})
    {
        root.answer = [this](auto eapol) { return partner.answer(eapol); };
    }
    WpsPeer partner;
    air::RootAp root;
};

struct TestbedWithFiles : Testbed {
    using Devices = std::vector<const char *>;
    using Files = std::map<std::string, std::string>;
    explicit TestbedWithFiles(const Files &files) : Testbed("")
    {
        for (const auto &[name, text] : files) {
            std::filesystem::create_directories(path(name).parent_path());
            std::ofstream(path(name)) << text;
        }
    }
    std::filesystem::path path(const std::string &name) const { return std::filesystem::path(root) / name; }
    std::string readTextFile(const std::string &name) const
    {
        std::ifstream stream(path(name));
        return {std::istreambuf_iterator(stream), {}};
    }
    void reloadDriver(const Devices &devices)
    {
        for (const char *device : devices)
            close(device);
        EXPECT_EQ(0, kernel.unloadModule());
        EXPECT_EQ(0, kernel.loadModule(ql5290_module));
        for (const char *device : devices)
            EXPECT_EQ(0, open(device)) << device;
    }
    void runPushButtonExchange(const std::string &device, const PbcRouter &router)
    {
        for (const char *command : {"WscMode=2", "WscConfMode=1", "WscGetConf=1"})
            EXPECT_EQ(0, set(device, command));
        kernel.runUntil([&] { return router.partner.finished; }, 60'000'000);
    }
    bool waitForLinkTraffic(air::RootAp &router, const std::string &device)
    {
        Stack link = stack(device);
        const auto talks = [&] {
            const air::RootAp::Client *client = router.client(link.address());
            return client && client->talks;
        };
        for (u32 s = 0; s < 60 && !talks(); s++)
            wait(1000);
        wait(3000);
        router.receivedMessages();
        link.send(router.address(), "up");
        return router.receivedMessages() == Texts{"up"};
    }
};

// The new credential is written to the profile, unless it can't be stored there: the SSID of a client link must not
// contain a ";". All other settings in the profile stay.
TEST(WpsLink, NewCredentialSurvivesModuleReload)
{
    const std::string file = "etc/wireless/VS5460/VS5460.dat";
    const std::string network = "# Default\nSSID=ci\nWirelessMode=14\nChannel=36\n# by hand\nAuthMode=WPA2PSK\n"
                                "EncrypType=AES\nWPAPSK=open barley\n";
    const struct {
        std::string before, name, key, after;
    } cases[] = {
        {network, " Tom & \"Ann\"=# ", " open;sesame=1 ",
         network + "ApCliEnable=1\nApCliSsid= Tom & \"Ann\"=# \nApCliBssid=00:00:00:00:00:00\nApCliAuthMode=WPA2PSK\n"
                   "ApCliEncrypType=AES\nApCliWPAPSK= open;sesame=1 \n"},
        {network + "ApCliEnable=0;0\nApCliSsid=old;second\nApCliBssid=02:00:00:00:00:77\nApCliAuthMode=WPAPSK;OPEN\n"
                   "ApCliEncrypType=TKIP;NONE\nApCliWPAPSK=old passphrase\nApCliWPAPSK1=second one\n",
         "new", "new passphrase",
         network + "ApCliEnable=1;0\nApCliSsid=new;second\nApCliBssid=00:00:00:00:00:00\nApCliAuthMode=WPA2PSK;OPEN\n"
                   "ApCliEncrypType=AES;NONE\nApCliWPAPSK=new passphrase\nApCliWPAPSK1=second one\n"},
        {network + "ApCliSsid=old\nApCliWPAPSK=old passphrase\n", "new", "",
         network + "ApCliSsid=new\nApCliWPAPSK=old passphrase\nApCliEnable=1\nApCliBssid=00:00:00:00:00:00\n"
                   "ApCliAuthMode=OPEN\nApCliEncrypType=NONE\n"},
        {"", "new", "new passphrase",
         "Default\nChannel=1\nApCliEnable=1\nApCliSsid=new\nApCliBssid=00:00:00:00:00:00\nApCliAuthMode=WPA2PSK\n"
         "ApCliEncrypType=AES\nApCliWPAPSK=new passphrase\n"},
        {network, "a;b", "new passphrase", network},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.before);
        TestbedWithFiles testbed(TestbedWithFiles::Files{{file, c.before}});
        PbcRouter router(testbed.air, c.before.empty() ? 1 : 36, c.name, c.key);
        testbed.reloadDriver({"vn0", "apcli0"});
        testbed.runPushButtonExchange("apcli0", router);
        ASSERT_TRUE(testbed.waitForLinkTraffic(router.root, "apcli0"));
        EXPECT_EQ(c.after, testbed.readTextFile(file));
        testbed.reloadDriver({"vn0", "apcli0"});
        EXPECT_EQ(c.after != c.before, testbed.waitForLinkTraffic(router.root, "apcli0"));
    }
}

// WPS configures the link of one band. The link of the other band must stay in its network, and on its channel.
TEST(WpsLink, OtherBandsLinkKeepsItsNetwork)
{
    const std::string home = "ApCliEnable=1\nApCliSsid=home\nApCliAuthMode=WPA2PSK\nApCliEncrypType=AES\n"
                             "ApCliWPAPSK=home, sweet home\n";
    const std::string of_5g = "etc/wireless/ql5290/ql5290.1.5G.dat", of_2g = "etc/wireless/ql5290/ql5290.1.2G.dat";
    const struct {
        TestbedWithFiles::Files files;
        TestbedWithFiles::Devices devices; // WPS runs on the last device
        // home: channel of the other link's network, or 0 without one; channel: that of the new network
        u8 home, channel;
    } cases[] = {
        {{{"etc/wireless/VS5460/VS5460.dat",
           "Default\nBssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nSSID1=a\nSSID2=b\n" + home}},
         {"vn0", "vn1", "apcli0", "apcli1"},
         6,
         44},
        {{{"etc/wireless/VS5460/VS5460.dat",
           "Default\nBssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nSSID1=a\nSSID2=b\n"}},
         {"vn0", "vn1", "apcli0", "apcli1"},
         0,
         44},
        // channel 149 allows only 80 MHz, but 160 MHz are configured
        {{{"etc/wireless/VS5460/VS5460.dat",
           "Default\nWirelessMode=14\nChannel=36\nCountryRegionABand=7\nHT_BW=1\nVHT_BW=2\nSSID=a\n"}},
         {"vn0", "apcli0"},
         0,
         149},
        {{{of_5g, "Default\nDBDC_MODE=1\nWirelessMode=14\nChannel=36\nSSID=a\n" + home},
          {of_2g, "Default\nDBDC_MODE=1\nWirelessMode=9\nChannel=6\nSSID=b\n"}},
         {"vn0", "vnx0", "apcli0", "apclix0"},
         36,
         11},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.devices.back());
        TestbedWithFiles testbed(c.files);
        air::RootAp old(testbed.air, RootApTestbed::ROOT, c.home ? c.home : u8(6),
                        {.ssid = "home", .passphrase = "home, sweet home"});
        PbcRouter router(testbed.air, c.channel, "new", "new passphrase");
        testbed.reloadDriver(c.devices);
        testbed.runPushButtonExchange(c.devices.back(), router);
        for (u32 times = 0; times < 2; times++) {
            EXPECT_TRUE(testbed.waitForLinkTraffic(router.root, c.devices.back()));
            EXPECT_EQ(c.home != 0, testbed.waitForLinkTraffic(old, c.devices.end()[-2]));
            testbed.reloadDriver(c.devices);
        }
    }
}
