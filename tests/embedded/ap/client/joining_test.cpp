// Whom a client link finds and believes.
#include "tests/embedded/ap/client/next_door.h"
#include "tests/fixtures/bytes.h"

#include "platform/air/cipher.h"

#include <algorithm>

using namespace air;
using Guard = Network::Guard;

namespace {

constexpr Address ROOT = RootApTestbed::ROOT, OTHER{2, 0, 0, 0, 0, 8};
const std::string SECRET = "open sesame";
const Network KNOWN{.ssid = "next door", .passphrase = SECRET};

Station &unassociatedStationOn(House &house, u8 channel)
{
    Station &stranger = house.station("stranger");
    stranger.follow(channel);
    house.air.watcher.watches = false; // the card answers whoever is forged
    return stranger;
}

void openAll(House &house, std::initializer_list<const char *> devices)
{
    for (const char *device : devices)
        EXPECT_EQ(0, house.open(device)) << device;
}

} // namespace

// --- automatic connect -----------------------------------------------------------------------------------------------
// The access point next door has one name on both bands. On 2.4 GHz it is off: nothing on 5 GHz replaces it, and the
// house's own phones stay where they are.
TEST(LinkScan, StaysOnItsOwnBand)
{
    House house("BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nSSID1=a\nSSID2=b\nApCliEnable=1;1\n"
                "ApCliSsid=home;home\nApCliWirelessMode=9;14\n");
    const RootAp high(house.air, ROOT, 36, {.ssid = "home"});
    openAll(house, {"vn0", "vn1", "apcli0", "apcli1"});
    house.wait(3000);
    house.set("apcli0", "ApCliAutoConnect=3");
    for (u32 s = 0; s < 60; s++) {
        house.wait(1000);
        ASSERT_EQ(6, house.pAd->ApCfg.MBSSID[0].wdev.channel) << s << " s";
    }
}

// The house has one name for all its networks, and so has the access point next door. Another card is much louder.
TEST(LinkScan, NetworksOfTheSameRouterAreNotJoined)
{
    for (const char *search : {"0", "3"}) {
        House house("SSID=home\nChannel=36\nWirelessMode=14\nApCliEnable=1\nApCliSsid=home\n", {.cards = 2});
        house.chip(1).listenTo(house.air);
        const RootAp root(house.air, ROOT, 36, {.ssid = "home"});
        openAll(house, {"vn0", "vni0", "apcli0"});
        house.set("apcli0", std::string("ApCliAutoConnect=") + search);
        house.wait(20'000);
        EXPECT_TRUE(root.client(house.stack("apcli0").address())) << search;
    }
}

// A hidden access point answers only a probe request that contains its SSID.
TEST(LinkScan, FindsHiddenNetwork)
{
    for (const char *search : {"1", "2", "3"}) {
        RootApTestbed house(KNOWN, 6);
        house.root.is_hidden = true;
        house.root.move(11, 0, false);
        openAll(house, {"vn0", "apcli0"});
        ASSERT_EQ(0, house.set("apcli0", std::string("ApCliAutoConnect=") + search));
        EXPECT_TRUE(house.waitUntilUp(30'000)) << search;
    }
}

// Its owner has named an address. Others of the same name are louder, and elsewhere.
TEST(LinkScan, OnlyTheConfiguredBssidIsJoined)
{
    for (const char *more : {"", "MACRepeaterEn=1\nMACRepeaterOuiMode=2\n"}) {
        RootApTestbed house(KNOWN, 6, std::string("ApCliBssid=02:00:00:00:00:09\n") + more);
        ASSERT_TRUE(house.join());
        const RootAp loud(house.air, OTHER, 1, KNOWN, -30);
        house.set("apcli0", "ApCliAutoConnect=1");
        house.wait(3000);
        ASSERT_TRUE(house.waitUntilUp(20'000));
        EXPECT_FALSE(loud.client(house.up.address()));
        house.root.silent = true;
        house.wait(60'000);
        EXPECT_FALSE(loud.client(house.up.address())) << more;
        house.root.silent = false;
    }
}

// A link on 2.4 GHz looks for its network piece by piece. What happens on 5 GHz meanwhile is refused, or waits.
TEST(LinkScan, ContinuesWhileTheOtherRadioScans)
{
    const struct {
        const char *device, *command;
        u64 after_ms;
    } cases[] = {{"apcli1", "ApCliAutoConnect=1", 0},
                 {"apcli1", "ApCliAutoConnect=2", 700},
                 {"apcli1", "ApCliAutoConnect=0", 0},
                 {"vn1", "SiteSurvey=1", 50}};
    for (const auto &c : cases) {
        House house("DBDC_MODE=1\nBssidNum=2\nWirelessMode=9;14\nChannel=6;36\nSSID1=a\nSSID2=b\nApCliEnable=1;1\n"
                    "ApCliSsid=low;high\nApCliWirelessMode=9;14\n");
        const RootAp low(house.air, ROOT, 11, {.ssid = "low"}), high(house.air, OTHER, 36, {.ssid = "high"});
        openAll(house, {"vn0", "vn1", "apcli0", "apcli1"});
        house.wait(5000);
        ASSERT_EQ(0, house.set("apcli0", "ApCliAutoConnect=2"));
        house.wait(c.after_ms);
        house.set(c.device, c.command);
        house.wait(40'000);
        EXPECT_TRUE(low.client(house.stack("apcli0").address())) << c.device << " " << c.command;
    }
}

// A closed link's search piece by piece never began and never ended: no other link could search.
TEST(LinkScan, IsRefusedOnAClosedLink)
{
    House house("DBDC_MODE=1\nBssidNum=2\nWirelessMode=9;14\nChannel=6;36\nSSID1=a\nSSID2=b\nApCliEnable=1;1\n"
                "ApCliSsid=low;high\nApCliWirelessMode=9;14\n");
    const RootAp low(house.air, ROOT, 11, {.ssid = "low"});
    openAll(house, {"vn0", "vn1", "apcli0"});
    for (const char *kind : {"1", "3", "2"})
        EXPECT_NE(0, house.set("apcli1", std::string("ApCliAutoConnect=") + kind)) << kind;
    house.set("apcli0", "ApCliAutoConnect=1");
    house.wait(20'000);
    EXPECT_TRUE(low.client(house.stack("apcli0").address()));
}

// The refused scan must not keep the other interfaces from scanning.
TEST(LinkScan, IsRefusedWhileTheRadioIsOff)
{
    House house("DBDC_MODE=1\nBssidNum=2\nWirelessMode=9;14\nChannel=6;36\nSSID1=low\nSSID2=high\nApCliEnable=1;1\n"
                "ApCliWirelessMode=9;14\nHT_BSSCoexistence=0\nApCliSsid=low;high\n");
    openAll(house, {"vn0", "vn1", "apcli0", "apcli1"});
    house.wait(3000);
    ASSERT_EQ(0, house.set("vn1", "RadioOn=0"));
    house.wait(1000);
    for (const char *search : {"ApCliAutoConnect=1", "ApCliAutoConnect=2", "ApCliAutoConnect=3", "PartialScan=1"}) {
        EXPECT_NE(0, house.set("apcli1", search)) << search;
        house.wait(2000);
        EXPECT_EQ(0, house.set("vn0", "SiteSurvey=")) << "after " << search;
        house.wait(10'000);
    }
    // WPS waits for the radio instead.
    for (const char *command : {"ApCliWscScanMode=1", "WscConfMode=1", "WscMode=2", "WscGetConf=1"})
        EXPECT_EQ(0, house.set("apcli1", command)) << command;
    house.wait(2000);
    EXPECT_EQ(0, house.set("vn0", "SiteSurvey=")) << "during WPS";
}

// Both begin after a power cut, and the network is the slower one. "Never looked for" was taken for "just now".
TEST(LinkScan, FirstScanBeginsSoonAfterBoot)
{
    RootApTestbed house({.ssid = "next door"}, 6, "MACRepeaterEn=1\nMACRepeaterOuiMode=2\n");
    house.root.silent = true;
    openAll(house, {"vn0", "apcli0"});
    ASSERT_EQ(0, house.set("apcli0", "ApCliAutoConnect=1"));
    house.wait(2000);
    house.root.move(11, 0, false);
    house.root.silent = false;
    EXPECT_TRUE(house.waitUntilUp(10'000));
}

// A script saves the page of the network right behind that of the uplink.
TEST(LinkScan, RestartsAfterARestartOfItsBand)
{
    for (const char *kind : {"ApCliAutoConnect=1", "ApCliAutoConnect=2"}) {
        RootApTestbed house({.ssid = "next door"}, 6);
        house.root.move(11, 0, false);
        openAll(house, {"vn0", "apcli0"});
        ASSERT_EQ(0, house.set("apcli0", kind));
        house.wait(500);
        ASSERT_EQ(0, house.set("vn0", "SSID=ci"));
        EXPECT_TRUE(house.waitUntilUp(30'000)) << kind;
    }
}

// The band started anew for it, again and again: where there may be radar each start costs a check.
TEST(LinkScan, NarrowerRootApIsJoinedAfterOneCac)
{
    const air::Network networks[] = {{.ssid = "next door", .bandwidth = 1},
                                     {.ssid = "next door",
                                      .passphrase = "open sesame",
                                      .wpa = true,
                                      .wpa2 = false,
                                      .ciphers = {air::Cipher::Tkip},
                                      .group = air::Cipher::Tkip}}; // a link to this one speaks no HT
    for (const air::Network &network : networks) {
        RootApTestbed house(network, 36,
                            "HT_BW=1\nVHT_BW=1\nIEEE80211H=1\nDfsEnable=1\nRDRegion=FCC\nCountryRegionABand=7\n");
        house.root.move(52, 0, false);
        openAll(house, {"vn0", "apcli0"});
        house.wait(3000);
        ASSERT_EQ(0, house.set("apcli0", "ApCliAutoConnect=1"));
        EXPECT_TRUE(house.waitUntilUp(90'000)) << network.passphrase;
    }
}

TEST(LinkScan, EndsWhenTheCardCloses)
{
    RootApTestbed house({.ssid = "next door"}, 6);
    house.root.silent = true;
    openAll(house, {"vn0", "apcli0"});
    house.wait(1000);
    ASSERT_EQ(0, house.set("apcli0", "ApCliAutoConnect=3"));
    house.wait(10'000);
    house.close("apcli0"), house.close("vn0");
    house.root.move(11, 0, false);
    house.root.silent = false;
    openAll(house, {"vn0", "apcli0"});
    house.wait(60'000);
    EXPECT_EQ(6, house.link.wdev.channel) << "of its profile";
}

// --- joining ---------------------------------------------------------------------------------------------------------
// The first message of the handshake comes with the association response.
TEST(LinkJoin, FirstHandshakeMessageIsNotLost)
{
    RootApTestbed house(KNOWN);
    u32 messages = 0;
    house.air.tap = [&](const Frame &frame) {
        messages += frame.carriesData() && frame.address(1) == house.up.address() && frame.address(2) == ROOT;
    };
    ASSERT_TRUE(house.join());
    house.air.tap = nullptr;
    EXPECT_EQ(2u, messages) << "1 and 3";
}

// Protected management frames, by commands in any order, and what is left of them for a network without.
TEST(LinkJoin, RequestsSecurityThatBothSidesSupport)
{
    {
        RootApTestbed house({.ssid = "next door"});
        openAll(house, {"vn0", "apcli0"});
        house.root.become(KNOWN);
        for (const char *command : {"ApCliEnable=0", "ApCliPMFMFPC=1", "ApCliPMFMFPR=1", "ApCliAuthMode=WPA2PSK",
                                    "ApCliEncrypType=AES", "ApCliWPAPSK=open sesame", "ApCliEnable=1"})
            ASSERT_EQ(0, house.set("apcli0", command)) << command;
        EXPECT_FALSE(house.waitUntilUp(5000)) << "it demands them";
    }
    {
        const Network mixed{.ssid = "next door",
                            .passphrase = SECRET,
                            .wpa = true,
                            .ciphers = {Cipher::Tkip, Cipher::Ccmp},
                            .group = Cipher::Tkip,
                            .guard = Guard::Offered,
                            .sha256 = true};
        RootApTestbed house({.ssid = "next door", .passphrase = SECRET, .guard = Guard::Offered});
        ASSERT_TRUE(house.join());
        house.root.become(mixed);
        house.root.forget();
        for (const char *command : {"ApCliEnable=0", "ApCliAuthMode=WPAPSK", "ApCliEncrypType=TKIP", "ApCliEnable=1"})
            ASSERT_EQ(0, house.set("apcli0", command)) << command;
        EXPECT_TRUE(house.waitUntilUp()) << "with TKIP";
    }
    // It demands them, and has the usual log-in only: no SHA-256.
    RootApTestbed house({.ssid = "next door", .passphrase = SECRET, .guard = Guard::Offered});
    house.air.fate = [](const Frame &frame) {
        constexpr u8 RSN = 48, DEMANDS = 0x40;
        auto &bytes = const_cast<Frame &>(frame).bytes;
        for (std::size_t at = 36; at + 2 < bytes.size() && frame.address(2) == ROOT &&
                                  (frame.kind() == BEACON || frame.kind() == PROBE_RESPONSE);
             at += 2u + bytes[at + 1])
            bytes[at + bytes[at + 1]] |= bytes[at] == RSN ? DEMANDS : 0;
        return Fate::Arrives;
    };
    openAll(house, {"vn0", "apcli0"});
    house.wait(3000);
    house.air.fate = nullptr;
    EXPECT_TRUE(std::ranges::any_of(house.root.managed, [](const Frame &frame) {
        const Bytes usual = hex("0100 000FAC02");
        return frame.kind() == ASSOCIATION_REQUEST && !std::ranges::search(frame.bytes, usual).empty();
    }));
}

// The louder one of the name has another key, and the right one failed once, too. Whoever failed last waits.
TEST(LinkJoin, RootApThatFailedIsTriedLast)
{
    RootApTestbed house(KNOWN);
    const RootAp louder(house.air, OTHER, 36, {.ssid = "next door", .passphrase = "another key"}, -30);
    house.root.manners.silent_from = 1;
    openAll(house, {"vn0", "apcli0"});
    for (u32 s = 0; s < 120 && !house.root.client(house.up.address()); s++)
        house.wait(1000);
    ASSERT_TRUE(house.root.client(house.up.address()));
    house.root.farewell(house.up.address(), DEAUTHENTICATION, 15);
    house.wait(100);
    house.root.forget();
    house.root.manners.silent_from = 0xFF;
    EXPECT_TRUE(house.waitUntilUp(120'000));
}

// --- strangers -------------------------------------------------------------------------------------------------------
// Our own network is open, and anybody may come in under an address like that of the router's card.
TEST(LinkSecurity, StationWithASimilarAddressDoesNotEndTheLink)
{
    House house(RootApTestbed::profileFor(KNOWN, 36));
    RootAp root(house.air, {2, 0x60, 0, 0, 0, 9}, 36, KNOWN);
    Station villain(house.air, "villain", {6, 0x60, 0, 0, 0, 9});
    openAll(house, {"vn0", "apcli0"});
    house.wait(5000);
    ASSERT_TRUE(villain.join("ci"));
    house.wait(5000);
    const Address own = house.stack("apcli0").address();
    EXPECT_TRUE(root.client(own));
    root.farewell(own);
    house.wait(5000);
    EXPECT_TRUE(root.client(own)) << "it returns";
}

// The owner forgot the passphrase, or it is too short. Whoever used a key of zeros got the house's traffic.
TEST(LinkSecurity, RootApWithAnAllZeroKeyIsNotTrusted)
{
    for (const char *key : {"", "ApCliWPAPSK=short\n"}) {
        House house(std::string("SSID=ci\nChannel=36\nWirelessMode=14\nApCliEnable=1\nApCliSsid=next door\n"
                                "ApCliAuthMode=WPA2PSK\nApCliEncrypType=AES\n") +
                    key);
        RootAp villain(house.air, ROOT, 36, {.ssid = "next door", .passphrase = std::string(64, '0')});
        openAll(house, {"vn0", "apcli0"});
        house.wait(10'000);
        house.stack("apcli0").send(ROOT, "a secret");
        house.wait(50);
        EXPECT_EQ(Texts{}, villain.heard()) << key;
    }
}

// A farewell to all ends with a proof. The link has the key for it.
TEST(LinkSecurity, LinkWithAPassphraseJoinsNoOpenRootAp)
{
    for (const char *lines : {"ApCliAuthMode=WPA2-PSK\nApCliEncrypType=CCMP\n", // misspelt
                              "ApCliAuthMode=OPEN\nApCliEncrypType=CCMP\n", "",
                              "ApCliAuthMode=WEPAUTO\nApCliKey1Type=1\nApCliKey1Str=abcde\n"}) {
        House house(std::string("SSID=ci\nChannel=36\nWirelessMode=14\nApCliEnable=1\nApCliSsid=next door\n") + lines +
                    "ApCliWPAPSK=" + SECRET + "\n");
        RootAp stranger(house.air, OTHER, 36, {.ssid = "next door"});
        openAll(house, {"vn0", "apcli0"});
        house.wait(10'000);
        EXPECT_FALSE(stranger.client(house.stack("apcli0").address())) << lines;
    }
}

// Two links look for one router. A list with one value is about the first link alone.
TEST(LinkSecurity, SecondLinkUsesItsOwnSecuritySettings)
{
    for (const bool is_closed : {false, true}) {
        House house(std::string("DBDC_MODE=1\nBssidNum=2\nSSID1=a\nSSID2=b\nWirelessMode=9;14\nChannel=6;36\n"
                                "ApCliEnable=1;1\nApCliSsid=next door;next door\nApCliWPAPSK=open sesame\n") +
                    (is_closed ? "ApCliAuthMode=WPA2PSK;WPA2PSK\nApCliEncrypType=AES;AES\nApCliWPAPSK1=open sesame\n"
                               : "ApCliAuthMode=WPA2PSK\nApCliEncrypType=AES\n"));
        RootAp root(house.air, OTHER, 36, {.ssid = "next door"});
        openAll(house, {"vn0", "vn1", "apcli1"});
        house.wait(5000);
        EXPECT_EQ(!is_closed, root.client(house.stack("apcli1").address()) != nullptr);
    }
}

TEST(LinkSecurity, ForgedBroadcastDeauthIsIgnored)
{
    RootApTestbed house({.ssid = "next door", .passphrase = SECRET, .guard = Guard::Demanded});
    ASSERT_TRUE(house.join());
    Station &stranger = unassociatedStationOn(house, 36);
    const auto farewell = [](const char *number) {
        return header(DEAUTHENTICATION, 0, {EVERYONE, ROOT, ROOT}, 0x7770) + hex("0300 4C10 0400") + hex(number) +
               hex("0102030405060708");
    };
    stranger.raw(farewell("FF0000000000"));
    house.wait(50);
    EXPECT_TRUE(house.waitUntilUp(0)) << "forged";

    const PMF_CONFIG &pmf = house.pAd->MacTab.Content[house.link.RootWcid].SecConfig.PmfCfg;
    Frame real{.bytes = farewell("FF0000000000"),
               .key = {.cipher = Cipher::Bip, .id = 4, .bytes = {pmf.IGTK[0], pmf.IGTK[0] + 16}}};
    real.bytes = Sealer().seal(real);
    stranger.raw(real.bytes);
    house.wait(50);
    EXPECT_FALSE(house.waitUntilUp(0)) << "a real one";
}

// While a link is away, two forged frames made its access point a station of ours, and the handshake went there.
TEST(LinkSecurity, StationUnderTheRootApsAddressDoesNotPreventJoining)
{
    RootApTestbed house(KNOWN);
    house.root.silent = true;
    openAll(house, {"vn0", "apcli0"});
    house.wait(500);
    Station &stranger = unassociatedStationOn(house, 36);
    const Address own = house.stack("vn0").address();
    for (const auto &[kind, body] : {std::pair{AUTHENTICATION, "000001000000"},
                                     {ASSOCIATION_REQUEST, "21040A00 0002 6369 01088C129824B048606C"}}) {
        stranger.raw(header(kind, 0, {own, ROOT, own}, 0x7770) + hex(body));
        house.wait(20);
    }
    house.root.silent = false;
    EXPECT_TRUE(house.waitUntilUp(30'000));
}

// 2,000 invented networks of the wanted name, heard once, fill the table of what was heard.
TEST(LinkSecurity, FloodOfForgedBeaconsDoesNotPreventJoining)
{
    RootApTestbed house(KNOWN);
    house.root.silent = true;
    openAll(house, {"vn0", "apcli0"});
    Station &stranger = unassociatedStationOn(house, 36);
    for (u32 i = 0; i < 2000; i++) {
        Bytes beacon = house.root.beacon;
        beacon[14] = beacon[20] = u8(i >> 8), beacon[15] = beacon[21] = u8(i);
        stranger.raw(beacon);
        house.wait(5);
    }
    house.wait(10'000);
    house.root.silent = false;
    EXPECT_TRUE(house.waitUntilUp(30'000));
}

// Somebody louder has the same name. He has another key, or is full, or sends his guests to the other one.
TEST(LinkSecurity, StrongerRootApThatRefusesDoesNotPreventJoining)
{
    const struct {
        std::string key;
        u16 authentication, association; // why he refuses them
    } cases[] = {{"another key", 0, 0}, {SECRET, 17, 0}, {SECRET, 0, 17}};
    for (const auto &c : cases) {
        RootApTestbed house(KNOWN);
        RootAp louder(house.air, OTHER, 36, {.ssid = "next door", .passphrase = c.key}, -30);
        louder.manners.refuses_authentication = c.authentication;
        louder.manners.refuses_association = c.association;
        openAll(house, {"vn0", "apcli0"});
        EXPECT_TRUE(house.waitUntilUp(120'000)) << c.key << " " << c.authentication;
    }
}
