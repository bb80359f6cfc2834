// WPS gives the settings of a network to the station that the user admits by push button or PIN, and to no other
// station. Registrars, which can read and change the settings, need the access point's own PIN. Only in an unconfigured
// network, the push button is enough for them.
#include "tests/fixtures/wps_daemon.h"
#include "tests/fixtures/wps_testbed.h"

#include <linux/wireless.h>

#include <set>

using air::WpsPeer;

static const Bytes WPS_REQUEST_ELEMENT = parseHex("DD 0E 00 50 F2 04 10 4A 00 01 10 10 3A 00 01 01");

struct TwoBandWpsTestbed : WpsTestbed {
    TwoBandWpsTestbed()
        : WpsTestbed(
              "BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nSSID=ci;five\nAuthMode=WPA2PSK;WPA2PSK\n"
              "EncrypType=AES;AES\nWPAPSK1=open sesame\nWPAPSK2=open sesame\nWscConfMode=7;7\nWscConfStatus=2;2\n",
              {"vn0", "vn1"})
    {
    }
};

struct TwoCardWpsTestbed : WpsTestbed {
    TwoCardWpsTestbed() : WpsTestbed(wpsProfile("WscConfMode=7\nWscConfStatus=2\n"), {"vn0"}, {.cards = 2})
    {
        chip(1).attachToMedium(air);
        EXPECT_EQ(0, open("vni0") | set("vn0", "Channel=44") | set("vni0", "SSID=five"));
    }
};

// --- stations that join by WPS ---------------------------------------------------------------------------------------
// A router has one push button for both bands. A push opens a WPS window on each of them, but admits only one station.
// The next push admits the next station, on either band.
TEST(WpsEnrollee, PushButtonAdmitsOneStation)
{
    TwoBandWpsTestbed testbed;
    testbed.startPushButton("vn0"), testbed.startPushButton("vn1");
    EXPECT_TRUE(air::joinByWps(testbed.station("guest"), "ci"));
    testbed.wait(60'000);
    // This opens a WPS window for a PIN, not for the push button.
    testbed.runSetCommands({std::string("WscPinCode=") + WpsTestbed::PIN, "WscGetConf=1"}, "vn1");
    EXPECT_FALSE(air::joinByWps(testbed.station("neighbour"), "five"));
    testbed.wait(121'000);
    testbed.startPushButton("vn0"), testbed.startPushButton("vn1");
    EXPECT_TRUE(air::joinByWps(testbed.station("guest"), "five"));
}

// Both bands must announce the same UUID. Otherwise a laptop would detect two devices with a pushed button, and join
// neither.
TEST(WpsEnrollee, BothBandsAnnounceOneUuid)
{
    TwoBandWpsTestbed testbed;
    testbed.startPushButton("vn1"), testbed.startPushButton("vn0");
    std::set<Bytes> uuids;
    for (const char *network : {"ci", "five"}) {
        testbed.station("ear").join(network, 500);
        const Bytes &offer = testbed.station("ear").apElements(), head = parseHex("10 47 00 10");
        const auto at = std::search(offer.begin(), offer.end(), head.begin(), head.end());
        ASSERT_GT(offer.end() - at, 20);
        uuids.insert(Bytes(at, at + 20));
    }
    EXPECT_EQ(1u, uuids.size());
}

// The user has set a PIN for both bands. An attacker on one band learns the PIN from M4 and M6. The PIN must then be
// refused on the other band, too, even if the attacker has begun an exchange there before and only has to send M3.
static void expect_disclosed_pin_refused(WpsTestbed &&testbed, const char *second, bool has_begun)
{
    for (const char *device : {"vn0", second})
        testbed.runSetCommands({"WscMode=1", std::string("WscPinCode=") + WpsTestbed::PIN, "WscGetConf=1"}, device);
    bool waits = true;
    testbed.air.fate = [&](const air::Frame &frame) {
        const bool is_message_3 = WpsTestbed::contains(frame.bytes, parseHex("10 22 00 01 07"));
        return waits && frame.channel == 36 && is_message_3 ? air::Fate::IsLost : air::Fate::Arrives;
    };
    auto setup = std::make_unique<air::WpsSupplicant>(WpsTestbed::PIN);
    const WpsPeer &thief = setup->partner;
    testbed.station("thief").supplicant = std::move(setup);
    if (has_begun)
        testbed.station("thief").startJoin("five");
    testbed.wait(1000);
    testbed.runWpsEnrollee("his friend", WpsTestbed::PIN, 7, 1000);
    waits = false;
    if (!has_begun)
        testbed.station("thief").startJoin("five");
    testbed.wait(15'000);
    EXPECT_FALSE(thief.learned);
    EXPECT_NE(0, testbed.set(second, std::string("WscPinCode=") + WpsTestbed::PIN)) << "nor later";
    EXPECT_EQ(0, testbed.close(second) | testbed.close("vn0"));
    EXPECT_EQ(0, testbed.open("vn0") | testbed.open(second));
    EXPECT_NE(0, testbed.set(second, std::string("WscPinCode=") + WpsTestbed::PIN)) << "nor after a restart";
    // The user sets a new PIN, but only on the first band.
    testbed.runSetCommands({"WscPinCode=22222220"});
    EXPECT_FALSE(air::joinByWps(testbed.station("thief"), "five", WpsTestbed::PIN));
    testbed.runSetCommands({"WscPinCode=22222220"}, second);
    EXPECT_NE(0, testbed.set(second, std::string("WscPinCode=") + WpsTestbed::PIN)) << "nor after another PIN";
}
TEST(WpsEnrollee, PinDisclosedOnOneBandIsRefusedOnBoth)
{
    for (const bool has_begun : {false, true}) {
        SCOPED_TRACE(has_begun);
        expect_disclosed_pin_refused(TwoBandWpsTestbed(), "vn1", has_begun);
        expect_disclosed_pin_refused(TwoCardWpsTestbed(), "vni0", has_begun);
    }
}

// The user has pressed the push button for a phone. A neighbour's station must not join in its place, even if this
// station claims to use a PIN.
TEST(WpsEnrollee, SecondStationCausesPbcOverlap)
{
    for (const char *pin : {"", "00000000"}) {
        SCOPED_TRACE(pin);
        WpsTestbed testbed;
        testbed.startPushButton();
        testbed.station("phone").supplicant = std::make_unique<air::WpsSupplicant>();
        testbed.station("phone").join("nowhere", 500);
        EXPECT_FALSE(testbed.runWpsEnrollee("neighbour", pin).learned);
        EXPECT_EQ(WSC_STATUS_PBC_SESSION_OVERLAP, testbed.wsc.WscStatus);
        EXPECT_TRUE(announcesRegistrar(testbed.wsc));
    }
}

// The push button was pushed, but a printer comes with a PIN. It is refused, and the WPS window stays open for the next
// station.
TEST(WpsEnrollee, PinStationDoesNotEndPbcWindow)
{
    for (const u8 kind : {0, 5}) {
        WpsTestbed testbed;
        testbed.startPushButton();
        auto setup = std::make_unique<air::WpsSupplicant>(WpsTestbed::PIN);
        setup->partner.quirks.pin_device_password_id = kind;
        testbed.runWpsPeer("printer", std::move(setup));
        EXPECT_TRUE(testbed.runWpsEnrollee("guest", "").finished) << u32(kind);
    }
}

// The user has set a PIN, but a television comes by push button. It must not get M4, which would disclose half of the
// PIN, and the WPS window stays open.
TEST(WpsEnrollee, PbcStationDoesNotEndPinWindow)
{
    WpsTestbed testbed;
    testbed.startWpsPin();
    EXPECT_EQ(0, std::ranges::count(testbed.runWpsEnrollee("tv", "", 99, 6000).receivedMessages, 4));
    EXPECT_TRUE(testbed.runWpsEnrollee("printer", WpsTestbed::PIN).finished);
}

// A registrar guesses the access point's PIN, by Wi-Fi or over the wired network. Or it knows the PIN, reads the
// settings and falls silent. The WPS window must stay open for a station.
TEST(WpsEnrollee, FailedRegistrarDoesNotEndWindow)
{
    for (const char *status : {"2", "1"})
        for (const std::string pin : {"", WpsTestbed::PIN})
            for (const auto &[on_wire, guesses] :
                 {std::pair{false, true}, {false, false}, {true, true}, {true, false}}) {
                SCOPED_TRACE(pin + " " + status + (on_wire ? " wire" : " air") + (guesses ? " guess" : ""));
                WpsTestbed testbed(
                    WpsTestbed::wpsProfile(std::string("WscConfMode=7\nWscConfStatus=") + status + "\n"));
                pin.empty() ? testbed.startPushButton() : testbed.startWpsPin();
                auto setup = std::make_unique<air::WpsSupplicant>(guesses ? "99999999" : testbed.accessPointPin(),
                                                                  air::Credential{});
                if (on_wire) {
                    WpsDaemon daemon(testbed, "vn0");
                    EXPECT_EQ(0, daemon.sendRegistrarIdentity());
                    daemon.relayWpsMessages(setup->partner, 1);
                } else {
                    setup->partner.quirks.silent_from = guesses ? 99 : 8;
                    testbed.runWpsPeer("laptop", std::move(setup), guesses ? 2000 : 20'000);
                }
                EXPECT_TRUE(!guesses || testbed.wsc.WscStatus == WSC_STATUS_TRIGGERED);
                EXPECT_TRUE(testbed.runWpsEnrollee("guest", pin).finished);
            }
}

// M3 of the station "guest" is lost once, so its WPS exchange is still running when the television leaves.
TEST(WpsEnrollee, ExchangeContinuesWhenAnotherStationLeaves)
{
    WpsTestbed testbed;
    ASSERT_TRUE(testbed.joinNetworkWithKey("tv", "ci", "open sesame"));
    testbed.startPushButton();
    testbed.loseFrameOnce(parseHex("10 22 00 01 07"));
    const WpsPeer &sta = testbed.runWpsEnrollee("guest", "");
    EXPECT_FALSE(sta.finished);
    testbed.station("tv").leave();
    testbed.wait(10'000);
    EXPECT_TRUE(sta.finished);
}

// The push button opens the WPS window for two minutes. Messages of an external registrar do not extend this time.
TEST(WpsEnrollee, RegistrarDoesNotExtendPbcWindow)
{
    for (const char *said : {"10 41 00 01 01 10 12 00 02 00 00", "10 41 00 01 00"}) {
        WpsTestbed testbed;
        testbed.startPushButton();
        testbed.wait(100'000);
        EXPECT_EQ(
            0,
            WpsDaemon(testbed, "vn0").set(WpsDaemon::SELECTED_REGISTRAR, parseHex("10 4A 00 01 10") + parseHex(said)));
        testbed.wait(100'000);
        EXPECT_FALSE(air::joinByWps(testbed.station("neighbour"), "ci")) << said;
    }
}

// A new WPAPSK takes effect when the BSS restarts. Until then, stations get the old passphrase by WPS.
TEST(WpsEnrollee, ChangedPassphraseIsHandedOutAfterRestart)
{
    WpsTestbed testbed;
    testbed.runSetCommands({"WPAPSK=a new passphrase"});
    for (const char *key : {"open sesame", "a new passphrase"}) {
        testbed.startPushButton();
        const auto learned = air::joinByWps(testbed.station("guest"), "ci");
        EXPECT_EQ(key, learned ? learned->key : "none");
        testbed.runSetCommands({"SSID=ci"});
    }
}

// A printer always uses the PIN on its label. It may use this PIN again in a later WPS window, also if another station
// has failed in a push-button window meanwhile.
TEST(WpsEnrollee, SamePinIsAcceptedInNextWindow)
{
    WpsTestbed testbed;
    testbed.startWpsPin();
    EXPECT_TRUE(testbed.runWpsEnrollee("printer", WpsTestbed::PIN, 99, 3000).finished);
    testbed.startPushButton();
    testbed.runWpsEnrollee("tv", "11111112", 99, 5000);
    testbed.startWpsPin();
}

// The ioctl "set_wsc_oob" restores the factory settings. The network is then unconfigured, and WPS must work.
TEST(WpsEnrollee, PushButtonAdmitsStationAfterFactoryReset)
{
    WpsTestbed testbed(WpsTestbed::wpsProfile("WscConfMode=7\nWscConfStatus=2\nWscOobPassphrase=FreshFromTheBox\n"));
    u8 *user = testbed.kernel.mapUserMemory(4096, 4096, 4096);
    iwreq request = {};
    request.u.data = {.pointer = user, .length = 1, .flags = 0};
    EXPECT_EQ(0, testbed.kernel.ioctl("vn0", 0x8BF9, request));
    testbed.kernel.unmapUserMemory(user);
    testbed.wait(2000);
    testbed.startPushButton();
    EXPECT_TRUE(air::joinByWps(testbed.station("guest"), testbed.pAd->ApCfg.MBSSID[0].Ssid));
}

// --- stations with a WPS element in their association request --------------------------------------------------------
// A station that is not on the access list may associate for WPS, but must not exchange data.
TEST(WpsEnrollee, AccessListAdmitsUnlistedStationForWpsOnly)
{
    WpsTestbed testbed(
        "SSID=ci\nWscConfMode=7\nWscConfStatus=2\nAccessPolicy0=1\nAccessControlList0=02:11:11:11:11:11\n");
    Station &foreign_sta = testbed.station("stranger");
    EXPECT_FALSE(foreign_sta.join("ci"));
    foreign_sta.behaviour.more_elements = WPS_REQUEST_ELEMENT;
    foreign_sta.join("ci");
    foreign_sta.sendMessage(testbed.stack("vn0").address(), "let me in");
    testbed.stack("vn0").send(foreign_sta.address(), "hello");
    EXPECT_EQ(Texts{}, testbed.stack("vn0").receivedMessages());
    EXPECT_EQ(Texts{}, foreign_sta.receivedMessages());
    foreign_sta.leave();
    foreign_sta.behaviour.more_elements = {};
    testbed.startWpsPin();
    EXPECT_TRUE(testbed.runWpsEnrollee("stranger", WpsTestbed::PIN).learned);
    foreign_sta.supplicant = nullptr;
    EXPECT_TRUE(foreign_sta.join("ci"));
    foreign_sta.sendMessage(testbed.stack("vn0").address(), "hello");
    EXPECT_EQ(Texts{"hello"}, testbed.stack("vn0").receivedMessages()) << "now he is on the list";
}

// A station may send both a WPS element and an RSN element. If it has the passphrase, it gets the 4-way handshake. If
// it begins a WPS exchange, it gets this exchange.
TEST(WpsEnrollee, StationWithWpsElementAndKeyGetsHandshake)
{
    WpsTestbed testbed;
    testbed.station("tv").behaviour.more_elements = WPS_REQUEST_ELEMENT;
    EXPECT_TRUE(testbed.joinNetworkWithKey("tv", "ci", "open sesame"));
    testbed.station("phone").behaviour.more_elements =
        parseHex("30 14 01 00 00 0F AC 04 01 00 00 0F AC 04 01 00 00 0F AC 02 00 00");
    testbed.startPushButton();
    EXPECT_TRUE(testbed.runWpsEnrollee("phone", "").learned) << "and one that comes for a setup still gets that";
}

// Lets the station send an EAPOL-Start directly after each association, as devices with 802.1X software do.
static void send_eapol_start_after_association(WpsTestbed &testbed, Station &station)
{
    testbed.air.tap = [&](const air::Frame &frame) {
        if (frame.kind() == air::ASSOCIATION_RESPONSE)
            testbed.air.scheduleAction(&testbed, 100, [&station] {
                station.send(air::buildEthernetFrame(station.accessPoint(), station.address(), air::EAPOL,
                                                     parseHex("01 01 00 00")));
            });
    };
}

// Devices with 802.1X software send EAPOL-Start in any network, and don't answer the access point's request for their
// identity. They must stay connected, also if they send a WPS element.
TEST(WpsEnrollee, EapolStartOfStationWithoutWpsDoesNotDisconnectIt)
{
    for (const char *key : {"", "open sesame"})
        for (const Bytes &elements : {Bytes{}, WPS_REQUEST_ELEMENT}) {
            WpsTestbed testbed(*key ? WpsTestbed::wpsProfile("WscConfMode=7\nWscConfStatus=2\n")
                                    : "SSID=ci\nWscConfMode=7\nWscConfStatus=2\n");
            Station &laptop = testbed.station("laptop");
            laptop.behaviour.more_elements = elements;
            if (*key)
                laptop.supplicant = std::make_unique<air::Passphrase>(key);
            send_eapol_start_after_association(testbed, laptop);
            EXPECT_TRUE(laptop.join("ci"));
            testbed.wait(10'000);
            EXPECT_TRUE(laptop.joined()) << key << ", bytes of elements: " << elements.size();
            testbed.air.tap = nullptr;
        }
}

// Printers always send a WPS element. In a network without encryption, a printer must get group frames even if it is
// the only station. Otherwise it would get no address by DHCP.
TEST(WpsEnrollee, StationWithWpsElementGetsGroupFramesInOpenNetwork)
{
    WpsTestbed testbed("SSID=ci\nWscConfMode=7\nWscConfStatus=2\n");
    Station &printer = testbed.station("printer");
    printer.behaviour.more_elements = WPS_REQUEST_ELEMENT;
    ASSERT_TRUE(printer.join("ci"));
    testbed.stack("vn0").send(air::BROADCAST_ADDRESS, "who is there?");
    EXPECT_EQ(Texts{"who is there?"}, printer.receivedMessages());
}

// WPS version 1 allows WEP. A station that sends a WPS element can associate without the WEP key, but gets only WPS
// messages.
TEST(WpsEnrollee, StationWithoutWepKeyGetsNoDataDespiteWpsElement)
{
    WpsTestbed testbed("SSID=ci\nAuthMode=OPEN\nEncrypType=WEP\nDefaultKeyID=1\nKey1Type=1\nKey1Str=abcde\n"
                       "WscConfMode=7\nWscConfStatus=2\nWscV2Support=0\n");
    testbed.startPushButton();
    EXPECT_TRUE(testbed.runWpsEnrollee("guest", "").finished);
    Station &thief = testbed.station("thief");
    thief.behaviour.more_elements = WPS_REQUEST_ELEMENT;
    ASSERT_TRUE(thief.join("ci"));
    Stack lan = testbed.stack("vn0");
    thief.sendMessage(lan.address(), "let me in");
    lan.send(thief.address(), "secret");
    EXPECT_EQ(Texts{}, lan.receivedMessages());
    EXPECT_EQ(Texts{}, thief.receivedMessages());

    Station &printer = testbed.station("printer"); // a printer always sends a WPS element
    printer.behaviour = {.more_elements = WPS_REQUEST_ELEMENT, .wep_key = {'a', 'b', 'c', 'd', 'e'}};
    ASSERT_TRUE(printer.join("ci"));
    lan.send(printer.address(), "a page");
    EXPECT_EQ(Texts{"a page"}, printer.receivedMessages());
    // with WEP, packets to each station are numbered from 0, which the watcher reports as reused packet numbers
    testbed.air.watcher.violations.clear();
}

// --- registrars ------------------------------------------------------------------------------------------------------
// On the air, the push button is only for stations that join. A registrar can read and change all settings, so it must
// prove that it knows the access point's own PIN. The network may be unconfigured (1) or configured (2).
TEST(WpsRegistrar, RegistrarWithoutPinIsRefusedDespitePushButton)
{
    for (const char *status : {"1", "2"}) {
        SCOPED_TRACE(status);
        WpsTestbed testbed(WpsTestbed::wpsProfile("WscConfMode=7\nWscConfStatus=" + std::string(status) + "\n"));
        // zeros are the device password of the push button
        for (const char *refused : {"00000000", "0000", "5555-1007"})
            EXPECT_NE(0, testbed.set("vn0", std::string("WscVendorPinCode=") + refused));
        testbed.startPushButton();
        EXPECT_FALSE(testbed.runWpsRegistrar("", {.ssid = "mine", .key = "and mine alone"}).learned);
        testbed.wait(3000);
        EXPECT_TRUE(testbed.joinNetworkWithKey("tv", "ci", "open sesame"));
    }
}

// A hidden network has no WPS, neither on the air nor for a registrar on the LAN that knows the PIN.
TEST(WpsRegistrar, LanRegistrarGetsNoSettingsOfHiddenNetwork)
{
    WpsTestbed testbed;
    testbed.runSetCommands({"HideSSID=1", "WscConfMode=7"});
    WpsDaemon daemon(testbed, "vn0");
    WpsPeer laptop(WpsPeer::Role::Registrar, WpsPeer::Place::Station, testbed.accessPointPin());
    EXPECT_EQ(0, daemon.sendRegistrarIdentity());
    daemon.relayWpsMessages(laptop, 1);
    EXPECT_FALSE(laptop.learned);
}

// M1 tells a registrar that it needs the access point's PIN. M1 must say so even during a push-button window, and after
// a station has tried to join by push button.
TEST(WpsRegistrar, M1RequestsPinDespitePushButton)
{
    for (const bool is_pushed : {true, false}) {
        SCOPED_TRACE(is_pushed);
        WpsTestbed testbed;
        if (is_pushed)
            testbed.startPushButton();
        else
            testbed.runWpsEnrollee("tv", "", 99, 60'000);
        u32 asks_for_pin = 0;
        testbed.air.tap = [&](const air::Frame &frame) {
            asks_for_pin += WpsTestbed::contains(frame.bytes, parseHex("10 22 00 01 04")) &&
                            WpsTestbed::contains(frame.bytes, parseHex("10 12 00 02 00 00"));
        };
        EXPECT_TRUE(
            testbed.runWpsRegistrar(testbed.accessPointPin(), {.ssid = "new", .key = "a new passphrase"}).learned);
        testbed.air.tap = nullptr;
        EXPECT_EQ(1u, asks_for_pin);
    }
}

// With WPS version 1, a configured network keeps its settings. With version 2, it refuses an SSID whose key is too
// short to join with.
TEST(WpsRegistrar, ShortKeyAndVersion1ReconfigurationAreRefused)
{
    const struct {
        const char *setup, *name, *key;
    } cases[] = {{"0", "new", "a new passphrase"}, {"1", "new", "2short"}};
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name + std::string(c.key));
        WpsTestbed testbed(
            WpsTestbed::wpsProfile(std::string("WscConfMode=7\nWscConfStatus=2\nWscV2Support=") + c.setup));
        EXPECT_FALSE(testbed.runWpsRegistrar(testbed.accessPointPin(), {.ssid = c.name, .key = c.key}).finished);
        testbed.wait(5000);
        EXPECT_TRUE(testbed.joinNetworkWithKey("tv", "ci", "open sesame"));
    }
}

TEST(WpsRegistrar, CredentialWithoutEncryptionMakesNetworkOpen)
{
    constexpr u16 open = 1, none = 1;
    WpsTestbed testbed;
    EXPECT_TRUE(
        testbed.runWpsRegistrar(testbed.accessPointPin(), {.ssid = "new", .authentication = open, .encryption = none})
            .finished);
    testbed.wait(3000);
    Station &tv = testbed.station("tv");
    EXPECT_TRUE(tv.join("new"));
    tv.sendMessage(testbed.stack("vn0").address(), "hello");
    testbed.wait(10);
    EXPECT_EQ(Texts{"hello"}, testbed.stack("vn0").receivedMessages());
}

// An unconfigured network has no settings to protect yet. There an external registrar needs no PIN after a push of the
// button, unless a phone has announced that its own button was pushed.
TEST(WpsRegistrar, ExternalRegistrarWithoutPinNeedsPushButton)
{
    const struct {
        bool is_pushed, phone_waits, succeeds;
    } cases[] = {{true, false, true}, {false, false, false}, {true, true, false}};
    for (const auto &c : cases) {
        SCOPED_TRACE(&c - cases);
        WpsTestbed testbed(WpsTestbed::wpsProfile("WscConfMode=7\nWscConfStatus=1\n"));
        WpsDaemon daemon(testbed, "vn0");
        WpsPeer laptop(WpsPeer::Role::Registrar, WpsPeer::Place::Station, "",
                       {.ssid = "new", .key = "a new passphrase"});
        testbed.startPushButton();
        if (!c.is_pushed)
            testbed.runSetCommands({"WscStop"});
        if (c.phone_waits) {
            testbed.station("phone").supplicant = std::make_unique<air::WpsSupplicant>("");
            testbed.station("phone").startJoin("nowhere"); // sends probe requests with a WPS element
            testbed.wait(1000);
        }
        EXPECT_EQ(0, daemon.sendRegistrarIdentity());
        daemon.relayWpsMessages(laptop, 1);
        EXPECT_EQ(c.succeeds, laptop.learned.has_value());
    }
}

// An external registrar reads the settings, aborts an exchange, and returns. It must also be able to read them after a
// station has tried WPS in vain.
TEST(WpsRegistrar, ExternalRegistrarReadsSettingsAfterAbortedExchange)
{
    WpsTestbed testbed;
    WpsDaemon daemon(testbed, "vn0");
    constexpr u8 never = 0xFF;
    const struct {
        const char *what;
        bool after_tv;
        u8 silent_from;
    } visits[] = {
        {"looks", false, never}, {"breaks off", false, 6}, {"comes back", false, never}, {"looks again", true, never}};
    for (const auto &visit : visits) {
        if (visit.after_tv)
            testbed.runWpsEnrollee("tv", WpsTestbed::PIN, 99, 20'000);
        daemon.receivedMessages();
        WpsPeer laptop(WpsPeer::Role::Registrar, WpsPeer::Place::Station, testbed.accessPointPin());
        laptop.quirks.silent_from = visit.silent_from;
        EXPECT_EQ(0, daemon.sendRegistrarIdentity());
        daemon.relayWpsMessages(laptop, 1);
        EXPECT_EQ(visit.silent_from == never, laptop.learned.has_value()) << visit.what;
    }
}

// The network still has its factory settings, which nobody has confirmed. Its WscConfStatus is "unconfigured".
TEST(WpsRegistrar, ExternalRegistrarAdmitsStationToUnconfiguredNetwork)
{
    WpsTestbed testbed(WpsTestbed::wpsProfile("WscConfMode=7\nWscConfStatus=1\n"));
    WpsDaemon daemon(testbed, "vn0");
    WpsPeer laptop(WpsPeer::Role::Registrar, WpsPeer::Place::Station, WpsTestbed::PIN,
                   {.ssid = "ci", .key = "open sesame"});
    const WpsPeer &sta = testbed.runWpsEnrollee("guest", WpsTestbed::PIN, 99, 1000);
    daemon.relayWpsMessages(laptop);
    EXPECT_TRUE(sta.finished);
}

// The external registrar knows the access point's PIN, and the user has pushed no button.
TEST(WpsRegistrar, ExternalRegistrarConfiguresNewAccessPoint)
{
    WpsTestbed testbed(WpsTestbed::wpsProfile("WscConfMode=7\nWscConfStatus=1\n"));
    WpsDaemon daemon(testbed, "vn0");
    WpsPeer laptop(WpsPeer::Role::Registrar, WpsPeer::Place::Station, testbed.accessPointPin(),
                   {.ssid = "new", .key = "a new passphrase"});
    EXPECT_EQ(0, daemon.sendRegistrarIdentity());
    daemon.relayWpsMessages(laptop, 1);
    EXPECT_TRUE(laptop.learned.has_value());
}

// While an external registrar reads the settings, a television with 802.1X software joins with the passphrase.
TEST(WpsRegistrar, ExternalRegistrarContinuesWhenAStationJoins)
{
    WpsTestbed testbed;
    WpsDaemon daemon(testbed, "vn0");
    Station &tv = testbed.station("tv");
    tv.behaviour.more_elements = WPS_REQUEST_ELEMENT;
    tv.supplicant = std::make_unique<air::Passphrase>("open sesame");
    send_eapol_start_after_association(testbed, tv);
    WpsPeer laptop(WpsPeer::Role::Registrar, WpsPeer::Place::Station, testbed.accessPointPin());
    EXPECT_EQ(0, daemon.sendRegistrarIdentity());
    daemon.reply_delay_ms = 300;
    testbed.air.scheduleAction(&testbed, 400'000, [&tv] { tv.startJoin("ci"); });
    daemon.relayWpsMessages(laptop, 1);
    EXPECT_TRUE(tv.joined());
    EXPECT_TRUE(laptop.learned);
    testbed.air.tap = nullptr;
}

// An external registrar has received M1, but its user types the access point's PIN only after a while. The registrar
// must then be able to continue, even after one of the events below.
TEST(WpsRegistrar, ExternalRegistrarContinuesAfterPause)
{
    const struct {
        const char *what;
        void (*happens)(WpsTestbed &, WpsDaemon &);
    } cases[] = {
        {"a window ends", [](WpsTestbed &testbed, WpsDaemon &) { testbed.wait(121'000); }},
        {"restart", [](WpsTestbed &testbed, WpsDaemon &) { testbed.runSetCommands({"Channel=6"}); }},
        // another registrar begins an exchange and falls silent, and a phone waits for a registrar
        {"another registrar",
         [](WpsTestbed &testbed, WpsDaemon &daemon) {
             WpsPeer silent(WpsPeer::Role::Registrar, WpsPeer::Place::Station, testbed.accessPointPin());
             silent.quirks.silent_from = 4;
             daemon.relayWpsMessages(silent, 1);
             testbed.runWpsEnrollee("phone", "", 99, 300);
             EXPECT_EQ(0, daemon.sendRegistrarIdentity());
         }},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.what);
        WpsTestbed testbed;
        WpsDaemon daemon(testbed, "vn0");
        testbed.startPushButton();
        EXPECT_EQ(0, daemon.sendRegistrarIdentity());
        testbed.wait(100);
        c.happens(testbed, daemon);
        WpsPeer laptop(WpsPeer::Role::Registrar, WpsPeer::Place::Station, testbed.accessPointPin());
        daemon.relayWpsMessages(laptop, 1);
        EXPECT_TRUE(laptop.learned);
    }
}
