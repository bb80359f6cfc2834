// Tests which root access point a client link finds and joins, and which frames the link trusts.
#include "tests/embedded/ap/client/root_ap_testbed.h"
#include "tests/fixtures/bytes.h"

#include "platform/air/cipher.h"
#include "platform/chip/firmware.h"
#include "ql_wifi/embedded/ap/radar/non_occupancy.h"

#include <algorithm>
#include <map>

using namespace air;
using Pmf = Network::Pmf;

namespace {

constexpr Address ROOT = RootApTestbed::ROOT, OTHER{2, 0, 0, 0, 0, 8};
const std::string SECRET = "open sesame";
const Network KNOWN{.ssid = "next door", .passphrase = SECRET};

Station &prepareFrameForger(Testbed &testbed, u8 channel)
{
    Station &foreign_sta = testbed.station("stranger");
    foreign_sta.tuneTo(channel);
    testbed.air.watcher.watches = false; // the card responds to forged senders, which the air watcher would report
    return foreign_sta;
}

void openInterfaces(Testbed &testbed, std::initializer_list<const char *> devices)
{
    for (const char *device : devices)
        EXPECT_EQ(0, testbed.open(device)) << device;
}

} // namespace

// --- automatic connect -----------------------------------------------------------------------------------------------
// The wanted SSID exists on both bands, but its access point on 2.4 GHz is off. The 2.4 GHz link must not join on 5 GHz
// instead, and the BSS of its band must keep its channel.
TEST(LinkScan, StaysOnItsOwnBand)
{
    Testbed testbed("BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nSSID1=a\nSSID2=b\nApCliEnable=1;1\n"
                    "ApCliSsid=home;home\nApCliWirelessMode=9;14\n");
    const RootAp high(testbed.air, ROOT, 36, {.ssid = "home"});
    openInterfaces(testbed, {"vn0", "vn1", "apcli0", "apcli1"});
    testbed.wait(3000);
    testbed.set("apcli0", "ApCliAutoConnect=3");
    for (u32 s = 0; s < 60; s++) {
        testbed.wait(1000);
        ASSERT_EQ(6, testbed.pAd->ApCfg.MBSSID[0].wdev.channel) << s << " s";
    }
}

// The BSSs of the router and its root access point have the same SSID. A second card of the router has a much stronger
// signal than the root access point.
TEST(LinkScan, RootApIsJoinedInsteadOfOwnBss)
{
    for (const char *search : {"0", "3"}) {
        Testbed testbed("SSID=home\nChannel=36\nWirelessMode=14\nApCliEnable=1\nApCliSsid=home\n", {.cards = 2});
        testbed.chip(1).attachToMedium(testbed.air);
        const RootAp root(testbed.air, ROOT, 36, {.ssid = "home"});
        openInterfaces(testbed, {"vn0", "vni0", "apcli0"});
        testbed.set("apcli0", std::string("ApCliAutoConnect=") + search);
        testbed.wait(20'000);
        EXPECT_TRUE(root.client(testbed.stack("apcli0").address())) << search;
    }
}

// A hidden access point answers only a probe request that contains its SSID.
TEST(LinkScan, FindsHiddenNetwork)
{
    for (const char *search : {"1", "2", "3"}) {
        RootApTestbed testbed(KNOWN, 6);
        testbed.root.is_hidden = true;
        testbed.root.scheduleChannelSwitch(11, 0, false);
        openInterfaces(testbed, {"vn0", "apcli0"});
        ASSERT_EQ(0, testbed.set("apcli0", std::string("ApCliAutoConnect=") + search));
        EXPECT_TRUE(testbed.waitUntilLinkUp(30'000)) << search;
    }
}

// The user has configured a BSSID. Another access point with the same SSID has a stronger signal, and is on another
// channel.
TEST(LinkScan, OnlyTheConfiguredBssidIsJoined)
{
    for (const char *more : {"", "MACRepeaterEn=1\nMACRepeaterOuiMode=2\n"}) {
        RootApTestbed testbed(KNOWN, 6, std::string("ApCliBssid=02:00:00:00:00:09\n") + more);
        ASSERT_TRUE(testbed.join());
        const RootAp loud(testbed.air, OTHER, 1, KNOWN, -30);
        testbed.set("apcli0", "ApCliAutoConnect=1");
        testbed.wait(3000);
        ASSERT_TRUE(testbed.waitUntilLinkUp(20'000));
        EXPECT_FALSE(loud.client(testbed.up.address()));
        testbed.root.silent = true;
        testbed.wait(60'000);
        EXPECT_FALSE(loud.client(testbed.up.address())) << more;
        testbed.root.silent = false;
    }
}

// The root access point has moved from channel 6 to channel 7, and its responses are received on both channels.
TEST(LinkScan, FindsConfiguredBssidOnTheNextChannel)
{
    RootApTestbed testbed(KNOWN, 6, "ApCliBssid=02:00:00:00:00:09\n");
    ASSERT_TRUE(testbed.join());
    ASSERT_EQ(0, testbed.set("apcli0", "ApCliAutoConnect=3"));
    ASSERT_TRUE(testbed.waitUntilLinkUp(20'000));
    testbed.air.watcher.watches = false;
    const std::map<u8, Station *> receives_on{{6, &testbed.station("copy 7")}, {7, &testbed.station("copy 6")}};
    receives_on.at(6)->tuneTo(7), receives_on.at(7)->tuneTo(6);
    testbed.air.tap = [&](const Frame &frame) {
        const bool is_copied = frame.channel == 6 ? frame.kind() == PROBE_REQUEST
                                                  : frame.channel == 7 && frame.address(2) == ROOT &&
                                                        (frame.kind() == BEACON || frame.kind() == PROBE_RESPONSE);
        if (is_copied)
            testbed.air.scheduleAction(&testbed, 20, [copy = receives_on.at(frame.channel), bytes = frame.bytes] {
                copy->sendRawFrame(bytes);
            });
    };
    testbed.root.scheduleChannelSwitch(7, 0, false);
    testbed.root.removeAllClients();
    testbed.wait(10'000);
    EXPECT_TRUE(testbed.waitUntilLinkUp(120'000));
    testbed.air.tap = nullptr;
    testbed.air.cancelActions(&testbed);
}

// The 2.4 GHz link scans its channels one by one, with pauses (partial scan). Meanwhile, commands for 5 GHz are refused
// or wait.
TEST(LinkScan, ContinuesDuringCommandsForTheOtherRadio)
{
    const struct {
        const char *device, *command;
        u64 after_ms;
    } cases[] = {{"apcli1", "ApCliAutoConnect=1", 0},
                 {"apcli1", "ApCliAutoConnect=2", 700},
                 {"apcli1", "ApCliAutoConnect=0", 0},
                 {"vn1", "SiteSurvey=1", 50}};
    for (const auto &c : cases) {
        Testbed testbed("DBDC_MODE=1\nBssidNum=2\nWirelessMode=9;14\nChannel=6;36\nSSID1=a\nSSID2=b\nApCliEnable=1;1\n"
                        "ApCliSsid=low;high\nApCliWirelessMode=9;14\n");
        const RootAp low(testbed.air, ROOT, 11, {.ssid = "low"}), high(testbed.air, OTHER, 36, {.ssid = "high"});
        openInterfaces(testbed, {"vn0", "vn1", "apcli0", "apcli1"});
        testbed.wait(5000);
        ASSERT_EQ(0, testbed.set("apcli0", "ApCliAutoConnect=2"));
        testbed.wait(c.after_ms);
        testbed.set(c.device, c.command);
        testbed.wait(40'000);
        EXPECT_TRUE(low.client(testbed.stack("apcli0").address())) << c.device << " " << c.command;
    }
}

// If a link that is down could request a scan, this scan would never end, and no other link could scan.
TEST(LinkScan, IsRefusedWhileTheLinkInterfaceIsDown)
{
    Testbed testbed("DBDC_MODE=1\nBssidNum=2\nWirelessMode=9;14\nChannel=6;36\nSSID1=a\nSSID2=b\nApCliEnable=1;1\n"
                    "ApCliSsid=low;high\nApCliWirelessMode=9;14\n");
    const RootAp low(testbed.air, ROOT, 11, {.ssid = "low"});
    openInterfaces(testbed, {"vn0", "vn1", "apcli0"});
    for (const char *kind : {"1", "3", "2"})
        EXPECT_NE(0, testbed.set("apcli1", std::string("ApCliAutoConnect=") + kind)) << kind;
    testbed.set("apcli0", "ApCliAutoConnect=1");
    testbed.wait(20'000);
    EXPECT_TRUE(low.client(testbed.stack("apcli0").address()));
}

// A scan that is refused because the radio is off must not keep the other interfaces from scanning.
TEST(LinkScan, IsRefusedWhileTheRadioIsOff)
{
    Testbed testbed("DBDC_MODE=1\nBssidNum=2\nWirelessMode=9;14\nChannel=6;36\nSSID1=low\nSSID2=high\nApCliEnable=1;1\n"
                    "ApCliWirelessMode=9;14\nHT_BSSCoexistence=0\nApCliSsid=low;high\n");
    openInterfaces(testbed, {"vn0", "vn1", "apcli0", "apcli1"});
    testbed.wait(3000);
    ASSERT_EQ(0, testbed.set("vn1", "RadioOn=0"));
    testbed.wait(1000);
    for (const char *search : {"ApCliAutoConnect=1", "ApCliAutoConnect=2", "ApCliAutoConnect=3", "PartialScan=1"}) {
        EXPECT_NE(0, testbed.set("apcli1", search)) << search;
        testbed.wait(2000);
        EXPECT_EQ(0, testbed.set("vn0", "SiteSurvey=")) << "after " << search;
        testbed.wait(10'000);
    }
    // WPS is not refused: it waits until the radio is on.
    for (const char *command : {"ApCliWscScanMode=1", "WscConfMode=1", "WscMode=2", "WscGetConf=1"})
        EXPECT_EQ(0, testbed.set("apcli1", command)) << command;
    testbed.wait(2000);
    EXPECT_EQ(0, testbed.set("vn0", "SiteSurvey=")) << "during WPS";
}

// After a power cut, the router and its root access point start together, and the root access point takes longer. The
// link must scan again soon: "never scanned" must not count as "scanned just now".
TEST(LinkScan, FirstScanBeginsSoonAfterBoot)
{
    RootApTestbed testbed({.ssid = "next door"}, 6, "MACRepeaterEn=1\nMACRepeaterOuiMode=2\n");
    testbed.root.silent = true;
    openInterfaces(testbed, {"vn0", "apcli0"});
    ASSERT_EQ(0, testbed.set("apcli0", "ApCliAutoConnect=1"));
    testbed.wait(2000);
    testbed.root.scheduleChannelSwitch(11, 0, false);
    testbed.root.silent = false;
    EXPECT_TRUE(testbed.waitUntilLinkUp(10'000));
}

// A joined link doesn't scan. When a repeater has lost its root access point, it scans at most ten times a minute,
// since the stations of its band have to wait meanwhile.
TEST(LinkScan, JoinedLinkDoesNotScanAndLostLinkScansSeldom)
{
    RootApTestbed testbed({.ssid = "next door"}, 6, "MACRepeaterEn=1\nMACRepeaterOuiMode=2\n");
    openInterfaces(testbed, {"vn0", "apcli0"});
    ASSERT_EQ(0, testbed.set("apcli0", "ApCliAutoConnect=1"));
    ASSERT_TRUE(testbed.waitUntilLinkUp(10'000));
    u32 scans = 0;
    testbed.qchip.firmware->watcher = [&](const chip::Command &command) {
        constexpr u8 channel_switch = 0x08, scan_visit = 9;
        scans +=
            command.ext == channel_switch && command.byte(5) == scan_visit && !testbed.qchip.state.bands[0].scanning;
    };
    testbed.wait(120'000);
    EXPECT_EQ(0u, scans) << "after the link has joined";
    testbed.root.silent = true;
    testbed.wait(120'000);
    testbed.qchip.firmware->watcher = nullptr;
    EXPECT_TRUE(scans > 0 && scans < 20) << scans << " scans in two minutes";
}

// A script saves the settings of the link, and directly afterwards those of the BSS. The second command restarts the
// band during the link's scan.
TEST(LinkScan, RestartsAfterARestartOfItsBand)
{
    for (const char *kind : {"ApCliAutoConnect=1", "ApCliAutoConnect=2"}) {
        RootApTestbed testbed({.ssid = "next door"}, 6);
        testbed.root.scheduleChannelSwitch(11, 0, false);
        openInterfaces(testbed, {"vn0", "apcli0"});
        ASSERT_EQ(0, testbed.set("apcli0", kind));
        testbed.wait(500);
        ASSERT_EQ(0, testbed.set("vn0", "SSID=ci"));
        EXPECT_TRUE(testbed.waitUntilLinkUp(30'000)) << kind;
    }
}

// The root access point uses 20 MHz, and now has another key. The repeater scans again and again, but the band must not
// restart each time, because it already uses 20 MHz.
TEST(LinkScan, StationsStayConnectedWhileANarrowerRootApRefusesTheLink)
{
    RootApTestbed testbed(KNOWN, 36, "HT_BW=1\nVHT_BW=1\nMACRepeaterEn=1\nMACRepeaterOuiMode=2\n");
    ASSERT_TRUE(testbed.join());
    ASSERT_EQ(0, testbed.set("apcli0", "ApCliAutoConnect=1"));
    testbed.wait(10'000);
    ASSERT_TRUE(testbed.waitUntilLinkUp());
    Station &phone = testbed.station("phone");
    ASSERT_TRUE(phone.join("ci"));
    testbed.root.changeNetwork({.ssid = "next door", .passphrase = "another key"});
    testbed.root.removeAllClients();
    testbed.wait(90'000);
    EXPECT_TRUE(phone.joined());
}

// The link can't join the strongest access point with the wanted SSID: radar has closed its channel, or it begins no
// handshake. The link must then try the other access point.
TEST(LinkScan, TriesTheNextRootApIfTheStrongestCannotBeJoined)
{
    for (const bool has_radar : {true, false}) {
        RootApTestbed testbed(KNOWN, 36, "IEEE80211H=1\nDfsEnable=1\nHT_BW=0\nVHT_BW=0\nCountryRegionABand=7\n");
        testbed.root.scheduleChannelSwitch(48, 0, false);
        RootAp stronger(testbed.air, OTHER, has_radar ? 100 : 44, KNOWN, -30);
        stronger.quirks.silent_from = has_radar ? 0xFF : 1;
        testbed.air.fate = [](const Frame &frame) {
            return frame.kind() == DEAUTHENTICATION && frame.address(2) == OTHER ? Fate::IsLost : Fate::Arrives;
        };
        openInterfaces(testbed, {"vn0", "apcli0"});
        if (has_radar)
            start_non_occupancy(testbed.pAd, 100, BW_20);
        ASSERT_EQ(0, testbed.set("apcli0", "ApCliAutoConnect=3"));
        EXPECT_TRUE(testbed.waitUntilLinkUp(60'000)) << has_radar;
        testbed.air.fate = nullptr;
    }
}

// The root access point uses a narrower channel than our BSS. The band must not restart again and again because of this
// difference: on a channel with radar detection, each restart costs a CAC.
TEST(LinkScan, NarrowerRootApIsJoinedAfterOneCac)
{
    const air::Network networks[] = {{.ssid = "next door", .bandwidth = 1},
                                     {.ssid = "next door",
                                      .passphrase = "open sesame",
                                      .wpa = true,
                                      .wpa2 = false,
                                      .ciphers = {air::Cipher::Tkip},
                                      .group = air::Cipher::Tkip}}; // with TKIP, the link uses no HT
    for (const air::Network &network : networks) {
        RootApTestbed testbed(network, 36,
                              "HT_BW=1\nVHT_BW=1\nIEEE80211H=1\nDfsEnable=1\nRDRegion=FCC\nCountryRegionABand=7\n");
        testbed.root.scheduleChannelSwitch(52, 0, false);
        openInterfaces(testbed, {"vn0", "apcli0"});
        testbed.wait(3000);
        ASSERT_EQ(0, testbed.set("apcli0", "ApCliAutoConnect=1"));
        EXPECT_TRUE(testbed.waitUntilLinkUp(90'000)) << network.passphrase;
    }
}

TEST(LinkScan, EndsWhenTheCardCloses)
{
    RootApTestbed testbed({.ssid = "next door"}, 6);
    testbed.root.silent = true;
    openInterfaces(testbed, {"vn0", "apcli0"});
    testbed.wait(1000);
    ASSERT_EQ(0, testbed.set("apcli0", "ApCliAutoConnect=3"));
    testbed.wait(10'000);
    testbed.close("apcli0"), testbed.close("vn0");
    testbed.root.scheduleChannelSwitch(11, 0, false);
    testbed.root.silent = false;
    openInterfaces(testbed, {"vn0", "apcli0"});
    testbed.wait(60'000);
    EXPECT_EQ(6, testbed.link.wdev.channel) << "of its profile";
}

// --- join and handshake ----------------------------------------------------------------------------------------------
// The root access point sends the first message of the handshake together with the association response.
TEST(LinkJoin, FirstHandshakeMessageIsNotLost)
{
    RootApTestbed testbed(KNOWN);
    u32 messages = 0;
    testbed.air.tap = [&](const Frame &frame) {
        messages += frame.carriesData() && frame.address(1) == testbed.up.address() && frame.address(2) == ROOT;
    };
    ASSERT_TRUE(testbed.join());
    testbed.air.tap = nullptr;
    EXPECT_EQ(2u, messages) << "1 and 3";
}

// The link requests only ciphers, AKMs and protected management frames (PMF) that the root access point supports, too.
// If the link requires PMF, it must not join a root access point without PMF.
TEST(LinkJoin, RequestsSecurityThatBothSidesSupport)
{
    {
        RootApTestbed testbed({.ssid = "next door"});
        openInterfaces(testbed, {"vn0", "apcli0"});
        testbed.root.changeNetwork(KNOWN);
        for (const char *command : {"ApCliEnable=0", "ApCliPMFMFPC=1", "ApCliPMFMFPR=1", "ApCliAuthMode=WPA2PSK",
                                    "ApCliEncrypType=AES", "ApCliWPAPSK=open sesame", "ApCliEnable=1"})
            ASSERT_EQ(0, testbed.set("apcli0", command)) << command;
        EXPECT_FALSE(testbed.waitUntilLinkUp(5000)) << "it demands them";
    }
    {
        const Network mixed{.ssid = "next door",
                            .passphrase = SECRET,
                            .wpa = true,
                            .ciphers = {Cipher::Tkip, Cipher::Ccmp},
                            .group = Cipher::Tkip,
                            .pmf_mode = Pmf::Offered,
                            .sha256 = true};
        RootApTestbed testbed({.ssid = "next door", .passphrase = SECRET, .pmf_mode = Pmf::Offered});
        ASSERT_TRUE(testbed.join());
        testbed.root.changeNetwork(mixed);
        testbed.root.removeAllClients();
        for (const char *command : {"ApCliEnable=0", "ApCliAuthMode=WPAPSK", "ApCliEncrypType=TKIP", "ApCliEnable=1"})
            ASSERT_EQ(0, testbed.set("apcli0", command)) << command;
        EXPECT_TRUE(testbed.waitUntilLinkUp()) << "with TKIP";
    }
    // This root access point requires PMF, but supports only PSK without SHA-256.
    RootApTestbed testbed({.ssid = "next door", .passphrase = SECRET, .pmf_mode = Pmf::Offered});
    testbed.air.fate = [](const Frame &frame) {
        constexpr u8 RSN = 48, DEMANDS = 0x40;
        auto &bytes = const_cast<Frame &>(frame).bytes;
        for (std::size_t at = 36; at + 2 < bytes.size() && frame.address(2) == ROOT &&
                                  (frame.kind() == BEACON || frame.kind() == PROBE_RESPONSE);
             at += 2u + bytes[at + 1])
            bytes[at + bytes[at + 1]] |= bytes[at] == RSN ? DEMANDS : 0;
        return Fate::Arrives;
    };
    openInterfaces(testbed, {"vn0", "apcli0"});
    testbed.wait(3000);
    testbed.air.fate = nullptr;
    EXPECT_TRUE(std::ranges::any_of(testbed.root.managementFrames, [](const Frame &frame) {
        const Bytes usual = parseHex("0100 000FAC02");
        return frame.kind() == ASSOCIATION_REQUEST && !std::ranges::search(frame.bytes, usual).empty();
    }));
}

// Two root access points have the wanted SSID. "louder" has the stronger signal, but another key. "root" has the right
// key, but the first handshake with it fails, too. After each failure, the link tries the other access point. So the
// link soon returns to "root".
TEST(LinkJoin, RootApThatFailedIsTriedLast)
{
    RootApTestbed testbed(KNOWN);
    const RootAp louder(testbed.air, OTHER, 36, {.ssid = "next door", .passphrase = "another key"}, -30);
    testbed.root.quirks.silent_from = 1;
    openInterfaces(testbed, {"vn0", "apcli0"});
    for (u32 s = 0; s < 120 && !testbed.root.client(testbed.up.address()); s++)
        testbed.wait(1000);
    ASSERT_TRUE(testbed.root.client(testbed.up.address()));
    testbed.root.deauth(testbed.up.address(), DEAUTHENTICATION, 15);
    testbed.wait(100);
    testbed.root.removeAllClients();
    testbed.root.quirks.silent_from = 0xFF;
    EXPECT_TRUE(testbed.waitUntilLinkUp(120'000));

    std::vector<Address> tried;
    testbed.air.tap = [&, own = testbed.up.address()](const Frame &frame) {
        if (frame.kind() == AUTHENTICATION && frame.address(2) == own)
            tried.push_back(frame.address(1));
    };
    // An access point that the link has joined and then lost does not count as failed. The link tries it first.
    testbed.root.deauth(testbed.up.address());
    testbed.wait(100);
    EXPECT_TRUE(testbed.waitUntilLinkUp(120'000));
    testbed.air.tap = nullptr;
    EXPECT_EQ(std::vector{ROOT}, tried);
}

// A power cut has restarted the repeater. Its root access point still has the old association, and answers "try later"
// until its SA queries have failed. The link must not join the access point that is farther away.
TEST(LinkJoin, RootApThatAnswersTryLaterIsTriedAgain)
{
    constexpr u16 TRY_LATER = 30;
    RootApTestbed testbed(KNOWN);
    const RootAp far(testbed.air, OTHER, 36, KNOWN, -85);
    testbed.root.quirks.refuses_association = TRY_LATER;
    openInterfaces(testbed, {"vn0", "apcli0"});
    testbed.wait(6000);
    testbed.root.quirks.refuses_association = 0;
    EXPECT_TRUE(testbed.waitUntilLinkUp());
    EXPECT_TRUE(testbed.root.client(testbed.up.address()));
}

// --- other devices: wrong root access points and forged frames -------------------------------------------------------
// Our own BSS is open. A station may join it with an address that resembles the root access point's.
TEST(LinkSecurity, StationWithASimilarAddressDoesNotEndTheLink)
{
    Testbed testbed(RootApTestbed::profileFor(KNOWN, 36));
    RootAp root(testbed.air, {2, 0x60, 0, 0, 0, 9}, 36, KNOWN);
    Station attacker(testbed.air, "villain", {6, 0x60, 0, 0, 0, 9});
    openInterfaces(testbed, {"vn0", "apcli0"});
    testbed.wait(5000);
    ASSERT_TRUE(attacker.join("ci"));
    testbed.wait(5000);
    const Address own = testbed.stack("apcli0").address();
    EXPECT_TRUE(root.client(own));
    root.deauth(own);
    testbed.wait(5000);
    EXPECT_TRUE(root.client(own)) << "it returns";
}

// The user has set no passphrase, or a passphrase that is too short. The link must not use a key of zeros instead: it
// would send its traffic to any access point with this key.
TEST(LinkSecurity, RootApWithAnAllZeroKeyIsNotTrusted)
{
    for (const char *key : {"", "ApCliWPAPSK=short\n"}) {
        Testbed testbed(std::string("SSID=ci\nChannel=36\nWirelessMode=14\nApCliEnable=1\nApCliSsid=next door\n"
                                    "ApCliAuthMode=WPA2PSK\nApCliEncrypType=AES\n") +
                        key);
        RootAp attacker(testbed.air, ROOT, 36, {.ssid = "next door", .passphrase = std::string(64, '0')});
        openInterfaces(testbed, {"vn0", "apcli0"});
        testbed.wait(10'000);
        testbed.stack("apcli0").send(ROOT, "a secret");
        testbed.wait(50);
        EXPECT_EQ(Texts{}, attacker.receivedMessages()) << key;
    }
}

// The link requests shared-key authentication. A forged response accepts "open system" instead, and contains no
// challenge text. The link must not send a challenge response, which would contain 128 bytes of the kernel's stack.
TEST(LinkSecurity, ResponseWithoutChallengeGetsNoChallengeResponse)
{
    RootApTestbed testbed({.ssid = "next door", .wep_key = {1, 2, 3, 4, 5}, .wep_shared = true}, 6);
    testbed.air.watcher.watches = false;
    u32 answers = 0;
    testbed.air.fate = [&answers](const Frame &frame) {
        auto &bytes = const_cast<Frame &>(frame).bytes;
        if (frame.kind() == AUTHENTICATION && frame.address(2) == ROOT)
            bytes.resize(30), bytes[24] = 0;
        answers += frame.kind() == AUTHENTICATION && frame.flags() & PROTECTED;
        return Fate::Arrives;
    };
    ASSERT_EQ(0, testbed.open("vn0") | testbed.open("apcli0"));
    testbed.wait(10'000);
    EXPECT_EQ(0u, answers);
    testbed.air.fate = nullptr;
}

// A link with a passphrase never joins an open access point, even if its other security settings are missing or wrong.
TEST(LinkSecurity, LinkWithAPassphraseJoinsNoOpenRootAp)
{
    for (const char *lines : {"ApCliAuthMode=WPA2-PSK\nApCliEncrypType=CCMP\n", // AuthMode and EncrypType are misspelt
                              "ApCliAuthMode=OPEN\nApCliEncrypType=CCMP\n", "",
                              "ApCliAuthMode=WEPAUTO\nApCliKey1Type=1\nApCliKey1Str=abcde\n"}) {
        Testbed testbed(std::string("SSID=ci\nChannel=36\nWirelessMode=14\nApCliEnable=1\nApCliSsid=next door\n") +
                        lines + "ApCliWPAPSK=" + SECRET + "\n");
        RootAp foreign_sta(testbed.air, OTHER, 36, {.ssid = "next door"});
        openInterfaces(testbed, {"vn0", "apcli0"});
        testbed.wait(10'000);
        EXPECT_FALSE(foreign_sta.client(testbed.stack("apcli0").address())) << lines;
    }
}

// The user configures a key after the link has chosen an open access point, and before it joins.
TEST(LinkSecurity, KeyConfiguredDuringTheSearchPreventsJoiningAnOpenRootAp)
{
    RootApTestbed testbed({.ssid = "next door"});
    openInterfaces(testbed, {"vn0", "apcli0"});
    for (u32 ms = 0; ms < 5000 && !testbed.link.MlmeAux.AKMMap; ms++)
        testbed.wait(1);
    ASSERT_EQ(u32(AKM_OPEN), testbed.link.MlmeAux.AKMMap) << "the link has chosen the access point";
    for (const char *command : {"ApCliAuthMode=WPA2PSK", "ApCliEncrypType=AES", "ApCliWPAPSK=open sesame"})
        EXPECT_EQ(0, testbed.set("apcli0", command));
    testbed.wait(5000);
    EXPECT_FALSE(testbed.root.client(testbed.up.address()));
}

// Two links search for the same SSID. If a security setting has only one value, the value applies to the first link
// only.
TEST(LinkSecurity, SecondLinkUsesItsOwnSecuritySettings)
{
    for (const bool is_closed : {false, true}) {
        Testbed testbed(std::string("DBDC_MODE=1\nBssidNum=2\nSSID1=a\nSSID2=b\nWirelessMode=9;14\nChannel=6;36\n"
                                    "ApCliEnable=1;1\nApCliSsid=next door;next door\nApCliWPAPSK=open sesame\n") +
                        (is_closed
                             ? "ApCliAuthMode=WPA2PSK;WPA2PSK\nApCliEncrypType=AES;AES\nApCliWPAPSK1=open sesame\n"
                             : "ApCliAuthMode=WPA2PSK\nApCliEncrypType=AES\n"));
        RootAp root(testbed.air, OTHER, 36, {.ssid = "next door"});
        openInterfaces(testbed, {"vn0", "vn1", "apcli1"});
        testbed.wait(5000);
        EXPECT_EQ(!is_closed, root.client(testbed.stack("apcli1").address()) != nullptr);
    }
}

// A protected broadcast deauthentication ends with a MIC, which the link can check.
TEST(LinkSecurity, ForgedBroadcastDeauthIsIgnored)
{
    RootApTestbed testbed({.ssid = "next door", .passphrase = SECRET, .pmf_mode = Pmf::Demanded});
    ASSERT_TRUE(testbed.join());
    Station &foreign_sta = prepareFrameForger(testbed, 36);
    const auto deauth = [](const char *number) {
        return header(DEAUTHENTICATION, 0, {BROADCAST_ADDRESS, ROOT, ROOT}, 0x7770) + parseHex("0300 4C10 0400") +
               parseHex(number) + parseHex("0102030405060708");
    };
    foreign_sta.sendRawFrame(deauth("FF0000000000"));
    testbed.wait(50);
    EXPECT_TRUE(testbed.waitUntilLinkUp(0)) << "forged";

    const PMF_CONFIG &pmf = testbed.pAd->MacTab.Content[testbed.link.RootWcid].SecConfig.PmfCfg;
    Frame real{.bytes = deauth("FF0000000000"),
               .key = {.cipher = Cipher::Bip, .id = 4, .bytes = {pmf.IGTK[0], pmf.IGTK[0] + 16}}};
    real.bytes = FrameEncryptor().protectFrame(real);
    foreign_sta.sendRawFrame(real.bytes);
    testbed.wait(50);
    EXPECT_FALSE(testbed.waitUntilLinkUp(0)) << "a real one";
}

// While the link is down, an attacker sends two forged frames with the root access point's address, and so registers
// this address as a station of our BSS. The link must still receive the handshake messages from this address.
TEST(LinkSecurity, StationUnderTheRootApsAddressDoesNotPreventJoining)
{
    RootApTestbed testbed(KNOWN);
    testbed.root.silent = true;
    openInterfaces(testbed, {"vn0", "apcli0"});
    testbed.wait(500);
    Station &foreign_sta = prepareFrameForger(testbed, 36);
    const Address own = testbed.stack("vn0").address();
    for (const auto &[kind, body] : {std::pair{AUTHENTICATION, "000001000000"},
                                     {ASSOCIATION_REQUEST, "21040A00 0002 6369 01088C129824B048606C"}}) {
        foreign_sta.sendRawFrame(header(kind, 0, {own, ROOT, own}, 0x7770) + parseHex(body));
        testbed.wait(20);
    }
    testbed.root.silent = false;
    EXPECT_TRUE(testbed.waitUntilLinkUp(30'000));
}

// 2,000 forged beacons with the wanted SSID and different BSSIDs fill the scan table.
TEST(LinkSecurity, FloodOfForgedBeaconsDoesNotPreventJoining)
{
    RootApTestbed testbed(KNOWN);
    testbed.root.silent = true;
    openInterfaces(testbed, {"vn0", "apcli0"});
    Station &foreign_sta = prepareFrameForger(testbed, 36);
    for (u32 i = 0; i < 2000; i++) {
        Bytes beacon = testbed.root.beacon;
        beacon[14] = beacon[20] = u8(i >> 8), beacon[15] = beacon[21] = u8(i);
        foreign_sta.sendRawFrame(beacon);
        testbed.wait(5);
    }
    testbed.wait(10'000);
    testbed.root.silent = false;
    EXPECT_TRUE(testbed.waitUntilLinkUp(30'000));
}

// An access point with a stronger signal has the same SSID. It has another key, or refuses authentication or
// association, for example because it is full.
TEST(LinkSecurity, StrongerRootApThatRefusesDoesNotPreventJoining)
{
    const struct {
        std::string key;
        // status code with which the stronger access point refuses the link; 0: it accepts
        u16 authentication, association;
    } cases[] = {{"another key", 0, 0}, {SECRET, 17, 0}, {SECRET, 0, 17}, {SECRET, 0, 30}};
    for (const auto &c : cases) {
        RootApTestbed testbed(KNOWN);
        RootAp louder(testbed.air, OTHER, 36, {.ssid = "next door", .passphrase = c.key}, -30);
        louder.quirks.refuses_authentication = c.authentication;
        louder.quirks.refuses_association = c.association;
        openInterfaces(testbed, {"vn0", "apcli0"});
        EXPECT_TRUE(testbed.waitUntilLinkUp(120'000)) << c.key << " " << c.authentication;
    }
}
