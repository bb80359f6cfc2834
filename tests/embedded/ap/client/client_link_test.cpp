#include "tests/embedded/ap/client/root_ap_testbed.h"

#include "ql_wifi/embedded/common/tasks/mlme.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/mcu/fw_ids.h"

#include "platform/chip/data_path.h"
#include "platform/chip/firmware.h"

using air::Cipher;
using Pmf = air::Network::Pmf;

static const std::string SECRET = "open sesame";

TEST(ClientLink, LinkConnectsInEachSecurityModeOnBothBands)
{
    const air::Network cases[] = {
        {.ssid = "next door"},
        {.ssid = "next door", .wep_key = {1, 2, 3, 4, 5}},
        {.ssid = "next door", .wep_key = {1, 2, 3, 4, 5}, .wep_shared = true},
        {.ssid = "next door", .passphrase = SECRET},
        {.ssid = "next door",
         .passphrase = SECRET,
         .wpa = true,
         .wpa2 = false,
         .ciphers = {Cipher::Tkip},
         .group = Cipher::Tkip},
        {.ssid = "next door",
         .passphrase = SECRET,
         .wpa = true,
         .ciphers = {Cipher::Ccmp, Cipher::Tkip},
         .group = Cipher::Tkip},
        {.ssid = "next door", .passphrase = SECRET, .pmf_mode = Pmf::Offered},
        {.ssid = "next door", .passphrase = SECRET, .pmf_mode = Pmf::Demanded},
    };
    for (const air::Network &network : cases)
        for (const u8 channel : {u8{36}, u8{6}}) {
            SCOPED_TRACE(std::to_string(&network - cases) + " on channel " + std::to_string(channel));
            RootApTestbed testbed(network, channel);
            ASSERT_TRUE(testbed.join()) << testbed.link.CtrlState;
            testbed.expectTrafficBothWays();
            EXPECT_EQ(Texts{}, testbed.root.refused);
            const auto *client = testbed.root.client(testbed.up.address());
            ASSERT_TRUE(client);
            EXPECT_EQ(network.pmf_mode != Pmf::Never, client->guards);
        }
}

// The link has a WEP key. It then joins a WEP network even if no cipher is configured.
TEST(ClientLink, WepAutoJoinsOpenAndSharedKeyNetworks)
{
    for (const char *cipher : {"ApCliEncrypType=WEP", "ApCliEncrypType=NONE"})
        for (const bool shared : {false, true}) {
            SCOPED_TRACE(cipher + std::to_string(shared));
            RootApTestbed testbed({.ssid = "next door", .wep_key = {1, 2, 3, 4, 5}, .wep_shared = shared}, 6,
                                  "ApCliEnable=0\n");
            ASSERT_EQ(0, testbed.open("vn0") | testbed.open("apcli0"));
            for (const char *command : {"ApCliAuthMode=WEPAUTO", cipher, "ApCliEnable=1"})
                EXPECT_EQ(0, testbed.set("apcli0", command));
            ASSERT_TRUE(testbed.waitUntilLinkUp()) << testbed.link.CtrlState;
            testbed.expectTrafficBothWays();
        }
}

// The root access point refuses the link, because the link has encrypted the challenge with another key. The link
// repeats an authentication only if it gets no response within 300 ms.
TEST(ClientLink, AuthenticationRefusedForWrongWepKeyIsNotRepeated)
{
    RootApTestbed testbed({.ssid = "next door", .wep_key = {1, 2, 3, 4, 5}, .wep_shared = true}, 6);
    testbed.root.changeNetwork({.ssid = "next door", .wep_key = {5, 4, 3, 2, 1}, .wep_shared = true});
    ASSERT_EQ(0, testbed.open("vn0") | testbed.open("apcli0"));
    const std::vector<air::Frame> &received = testbed.root.managementFrames;
    ASSERT_TRUE(testbed.kernel.runUntil([&] { return !received.empty(); }, 10'000'000));
    testbed.wait(800);
    EXPECT_EQ(2u, received.size()) << "the request, and the encrypted challenge";
}

// A bridge continues to send while the link joins. Frames that come before the chip has the key must not be sent
// unencrypted.
TEST(ClientLink, NoFrameIsSentBeforeTheKeyIsInstalled)
{
    RootApTestbed testbed({.ssid = "next door", .wep_key = {1, 2, 3, 4, 5}}, 6);
    ASSERT_EQ(0, testbed.open("vn0") | testbed.open("apcli0"));
    for (u32 i = 0; i < 30'000 && testbed.root.receivedMessages().empty(); i++) {
        testbed.kernel.send("apcli0", air::buildEthernetFrame(RootApTestbed::ROOT, testbed.up.address(), "hello"));
        testbed.kernel.run(100);
    }
    testbed.expectTrafficBothWays();
    EXPECT_EQ(Texts{}, testbed.root.refused);
}

// The link sends no frame that is wider than the BSS's channel or the root access point's channel. Automatic connect
// also narrows the band's BSSs to the width of the new root access point.
TEST(ClientLink, ChannelWidthIsTheNarrowerOfBothSides)
{
    const struct {
        u8 channel;
        const char *own;
        // channel width of the root access point, and of the widest frame to it; 0 to 2: 20 to 80 MHz
        u8 theirs, widest;
    } cases[] = {
        {36, "HT_BW=0\n", 2, 0},
        {36, "HT_BW=1\nVHT_BW=0\n", 2, 1},
        {40, "HT_BW=1\nVHT_BW=1\n", 2, 2},
        {36, "HT_BW=1\nVHT_BW=1\n", 0, 0},
        {6, "HT_BW=1\n", 1, 1},
        {6, "HT_BW=1\n", 0, 0},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(&c - cases);
        RootApTestbed testbed({.ssid = "next door", .passphrase = SECRET, .bandwidth = c.theirs}, c.channel,
                              std::string("HT_EXTCHA=1\n") + c.own);
        ASSERT_TRUE(testbed.join());
        u8 widest = 0;
        testbed.air.tap = [&](const air::Frame &frame) {
            if (frame.address(1) == RootApTestbed::ROOT)
                widest = std::max(widest, frame.rate.bandwidth);
        };
        testbed.expectTrafficBothWays();
        testbed.air.tap = nullptr;
        EXPECT_EQ(c.widest, widest);

        testbed.root.changeNetwork({.ssid = "next door", .passphrase = SECRET});
        ASSERT_EQ(0, testbed.set("apcli0", "ApCliAutoConnect=1"));
        testbed.wait(6000);
        ASSERT_TRUE(testbed.waitUntilLinkUp());
        testbed.expectTrafficBothWays();
        EXPECT_EQ(HT_BW_20M, wlan_operate_get_ht_bw(&testbed.pAd->ApCfg.MBSSID[0].wdev));
    }
}

// The link supports TKIP and CCMP, or only TKIP. The root access point supports only TKIP. HT rates are not allowed
// with TKIP, so the highest rate is 54 Mbit/s.
TEST(ClientLink, TkipLinkUsesNoHtRates)
{
    for (const char *ciphers : {"ApCliEncrypType=TKIPAES", "ApCliEncrypType=TKIP"}) {
        SCOPED_TRACE(ciphers);
        RootApTestbed testbed({.ssid = "next door"}, 6, "ApCliEnable=0\n");
        testbed.root.changeNetwork({.ssid = "next door",
                                    .passphrase = SECRET,
                                    .wpa = true,
                                    .wpa2 = false,
                                    .ciphers = {Cipher::Tkip},
                                    .group = Cipher::Tkip});
        ASSERT_EQ(0, testbed.open("vn0") | testbed.open("apcli0"));
        for (const char *command : {"ApCliAuthMode=WPAPSKWPA2PSK", ciphers, "ApCliWPAPSK=open sesame", "ApCliEnable=1"})
            EXPECT_EQ(0, testbed.set("apcli0", command)) << command;
        ASSERT_TRUE(testbed.waitUntilLinkUp()) << testbed.link.CtrlState;
        testbed.expectTrafficBothWays();
        const chip::Block &told = testbed.qchip.firmware->asked.stations[testbed.link.RootWcid].rates;
        ASSERT_EQ(52u, told.size());
        EXPECT_EQ((std::array{int(MODE_OFDM), 7}), (std::array{int(told[44]), int(told[50])})) << "its highest rate";

        // A link that is set to both WPA and WPA2 joins again when its root access point changes to WPA2.
        if (ciphers != std::string("ApCliEncrypType=TKIPAES"))
            continue;
        testbed.root.deauth(testbed.up.address());
        testbed.root.removeAllClients();
        testbed.root.changeNetwork({.ssid = "next door", .passphrase = SECRET});
        testbed.wait(6000);
        EXPECT_TRUE(testbed.waitUntilLinkUp());
        testbed.expectTrafficBothWays();
    }
}

// After each of these events at the root access point, the link soon carries data again. The BSS must also still serve
// its own stations.
TEST(ClientLink, TrafficResumesAfterRootApRekeyDeauthOrSwitch)
{
    const struct {
        const char *what;
        void (*happens)(RootApTestbed &);
        u64 patience_ms;
    } cases[] = {
        {"changes its group key", [](RootApTestbed &h) { h.root.changeGroupKey(); }, 100},
        {"logs it in anew", [](RootApTestbed &h) { h.root.restartFourWayHandshake(h.up.address()); }, 100},
        {"asks whether it is there", [](RootApTestbed &h) { h.root.startSaQuery(h.up.address()); }, 100},
        {"says goodbye", [](RootApTestbed &h) { h.root.deauth(h.up.address()); }, 4000},
        {"forgets all",
         [](RootApTestbed &h) {
             h.root.removeAllClients();
             h.up.send(RootApTestbed::ROOT, "hello?");
             h.wait(1100);
         },
         8000},
        {"falls silent, and returns",
         [](RootApTestbed &h) {
             h.root.silent = true;
             h.wait(9000);
             EXPECT_FALSE(h.link.bValid);
             h.root.silent = false;
             h.root.removeAllClients();
         },
         12000},
        {"refuses it for a while",
         [](RootApTestbed &h) {
             h.root.quirks.refuses_association = 17;
             h.root.deauth(h.up.address());
             h.wait(5000);
             EXPECT_FALSE(h.link.bValid);
             h.root.quirks.refuses_association = 0;
         },
         6000},
        {"moves",
         [](RootApTestbed &h) {
             h.root.scheduleChannelSwitch(h.root.channel > 14 ? 44 : 11);
             h.wait(2000);
             EXPECT_EQ(h.root.channel, h.link.wdev.channel);
         },
         9000},
    };
    for (const Pmf pmf_mode : {Pmf::Never, Pmf::Offered})
        for (const u8 channel : {u8{36}, u8{6}}) {
            SCOPED_TRACE((pmf_mode == Pmf::Never ? "without PMF on " : "with PMF on ") + std::to_string(channel));
            RootApTestbed testbed({.ssid = "next door", .passphrase = SECRET, .pmf_mode = pmf_mode}, channel,
                                  "IEEE80211H=1\n");
            Station &phone = testbed.station("phone");
            phone.behaviour.follows = true;
            ASSERT_TRUE(testbed.join() && phone.join("ci"));
            for (const auto &c : cases) {
                SCOPED_TRACE(c.what);
                c.happens(testbed);
                testbed.wait(20);
                ASSERT_TRUE(testbed.waitUntilLinkUp(c.patience_ms)) << testbed.link.CtrlState;
                testbed.expectTrafficBothWays();
                if (!phone.joined())
                    phone.join("ci");
                testbed.stack("vn0").receivedMessages();
                phone.sendMessage(phone.accessPoint(), "still here");
                testbed.wait(5);
                EXPECT_EQ(Texts{"still here"}, testbed.stack("vn0").receivedMessages());
            }
        }
}

// Two bands, each with two BSSs and a client link. When one interface restarts, all others continue to work.
TEST(ClientLink, AllInterfacesWorkAfterRestartOfOne)
{
    Testbed testbed("BssidNum=4\nDBDC_MODE=1\nWirelessMode=9;14;9;14\nChannel=6;36;6;36\nSSID1=a\nSSID2=b\nSSID3=c\n"
                    "SSID4=d\nApCliEnable=1;1\nApCliSsid=low;high\nApCliWirelessMode=9;14\nApCliAuthMode=OPEN;WPA2PSK\n"
                    "ApCliEncrypType=NONE;AES\nApCliWPAPSK1=open sesame\n");
    air::RootAp low(testbed.air, {2, 0, 0, 0, 0, 6}, 6, {.ssid = "low"}),
        high(testbed.air, {2, 0, 0, 0, 0, 0x36}, 36, {.ssid = "high", .passphrase = SECRET});
    for (const char *device : {"vn0", "vn1", "vn2", "vn3", "apcli0", "apcli1"})
        ASSERT_EQ(0, testbed.open(device)) << device;
    const auto expectTrafficBothWays = [&](const std::string &after) {
        testbed.wait(6000);
        for (u32 i = 0; i < 2; i++) {
            air::RootAp &root = i ? high : low;
            Stack link = testbed.stack(i ? "apcli1" : "apcli0");
            root.receivedMessages(), link.receivedMessages();
            link.send(root.address(), "up");
            root.sendMessage(link.address(), "down");
            testbed.wait(5);
            EXPECT_EQ(Texts{"up"}, root.receivedMessages()) << i << after;
            EXPECT_EQ(Texts{"down"}, link.receivedMessages()) << i << after;
        }
        for (const char *ssid : {"a", "b", "c", "d"})
            EXPECT_TRUE(testbed.station(ssid).joined() || testbed.station(ssid).join(ssid)) << ssid << after;
    };
    expectTrafficBothWays("");
    for (const char *device : {"vn0", "vn3", "apcli0", "apcli1", "vn1"}) {
        testbed.close(device);
        testbed.wait(300);
        ASSERT_EQ(0, testbed.open(device)) << device;
        expectTrafficBothWays(std::string(" after ") + device);
    }
    EXPECT_EQ(0, testbed.set("vn1", "Channel=40")); // the band switches first, and its root access point after it
    high.scheduleChannelSwitch(40, 0, false);
    expectTrafficBothWays(" after a move of 5 GHz");
}

// A root access point announces a switch to a channel of the other band. The client link can't leave its band, so both
// bands keep their channels.
TEST(LinkCsa, SwitchToTheOtherBandIsIgnored)
{
    Testbed testbed("BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nSSID1=a\nSSID2=b\nIEEE80211H=1\n"
                    "ApCliEnable=1;1\nApCliSsid=low;high\nApCliWirelessMode=9;14\n");
    air::RootAp low(testbed.air, {2, 0, 0, 0, 0, 6}, 6, {.ssid = "low"}),
        high(testbed.air, {2, 0, 0, 0, 0, 0x36}, 36, {.ssid = "high"});
    for (const char *device : {"vn0", "vn1", "apcli0", "apcli1"})
        ASSERT_EQ(0, testbed.open(device)) << device;
    testbed.wait(6000);
    for (air::RootAp *root : {&low, &high}) {
        const bool is_low = root == &low;
        SCOPED_TRACE(is_low);
        const air::Bytes announcement = {37, 3, 0, u8(is_low ? 36 : 11), 1};
        air::Bytes action = {0, 4};
        air::add(action, announcement);
        Stack link = testbed.stack(is_low ? "apcli0" : "apcli1");
        ASSERT_TRUE(root->client(link.address()));
        root->sendManagement(link.address(), air::ACTION, action);
        testbed.wait(500);
        // now the beacons of the root access point announce the switch, too
        root->changeNetwork({.ssid = root->network().ssid, .more_elements = announcement});
        testbed.wait(500);
        for (const u32 i : {0, 1}) {
            EXPECT_EQ(i ? 36 : 6, testbed.pAd->ApCfg.ApCliTab[i].wdev.channel);
            EXPECT_EQ(i ? 36 : 6, testbed.pAd->ApCfg.MBSSID[i].wdev.channel);
        }
        link.send(root->address(), "up");
        EXPECT_EQ(Texts{"up"}, root->receivedMessages());
    }
}

// The band first switches to the channel of the strongest matching root access point. This access point refuses the
// link, so the band switches to the channel of the next matching access point.
TEST(LinkScan, AutoConnectFindsTheNetworkOnAnyChannel)
{
    for (const char *kind : {"1", "2", "3"}) {
        SCOPED_TRACE(kind);
        RootApTestbed testbed({.ssid = "next door", .passphrase = SECRET}, 6);
        testbed.root.scheduleChannelSwitch(11, 0, false);
        air::RootAp loud(testbed.air, {2, 0, 0, 0, 0, 8}, 1, {.ssid = "next door", .passphrase = SECRET}, -40);
        loud.quirks.refuses_authentication = 1;
        air::RootAp other(testbed.air, {2, 0, 0, 0, 0, 7}, 1, {.ssid = "next door"}, -30);
        ASSERT_EQ(0, testbed.open("vn0") | testbed.open("apcli0"));
        testbed.wait(3000);
        EXPECT_FALSE(testbed.link.bValid);
        ASSERT_EQ(0, testbed.set("apcli0", "ApCliAuthMode=OPEN")); // with AES, the driver takes OPEN for WPA2PSK
        ASSERT_EQ(0, testbed.set("apcli0", std::string("ApCliAutoConnect=") + kind));
        ASSERT_TRUE(testbed.waitUntilLinkUp(60'000)) << testbed.link.CtrlState;
        EXPECT_EQ(11, testbed.link.wdev.channel);
        EXPECT_FALSE(testbed.link.ApCliAutoConnectRunning);
        testbed.expectTrafficBothWays();
        EXPECT_TRUE(testbed.station("phone").join("ci")) << "its BSS came along";
        EXPECT_EQ(0u, other.counted.unassociated_senders);
    }
}

TEST(LinkJoin, RootApIsChosenBySsidBssidAndSecurity)
{
    RootApTestbed testbed({.ssid = "next door", .passphrase = SECRET}, 36, "ApCliEnable=0\n");
    air::RootAp louder(testbed.air, {2, 0, 0, 0, 0, 8}, 36, {.ssid = "next door", .passphrase = SECRET}, -40),
        loudest(testbed.air, {2, 0, 0, 0, 0, 7}, 36, {.ssid = "next door"}, -30),
        elsewhere(testbed.air, {2, 0, 0, 0, 0, 6}, 40, {.ssid = "next door", .passphrase = SECRET}, -20),
        strict(testbed.air, {2, 0, 0, 0, 0, 5}, 36,
               {.ssid = "strict", .passphrase = SECRET, .pmf_mode = Pmf::Demanded});
    ASSERT_EQ(0, testbed.open("vn0") | testbed.open("apcli0"));
    const struct {
        std::vector<const char *> commands;
        bool accepted;
        air::RootAp *joins; // the root access point that the link joins; null: none
    } cases[] = {
        {{"ApCliEnable=1"}, true, &louder},
        {{"ApCliBssid=02:00:00:00:00:09"}, true, &testbed.root},
        {{"ApCliBssid=02:00:00:00:00:0g"}, false, &testbed.root},
        {{"ApCliBssid="}, true, &louder},
        {{"ApCliSsid=strict", "ApCliPMFMFPC=1"}, true, &strict},
        {{"ApCliPMFMFPR=1", "ApCliSsid=next door"}, true, nullptr},
        {{"ApCliPMFMFPC=0", "ApCliSsid=next door"}, true, &louder},
        {{"ApCliChannel=37"}, false, &louder},
        {{"ApCliChannel=40"}, true, &elsewhere},
        {{"ApCliChannel=36"}, true, &louder},
        {{"ApCliSsid=this name is longer than any can be"}, false, &louder},
        {{"ApCliAuthMode=OPEN", "ApCliEncrypType=NONE", "ApCliSsid=next door"}, true, &loudest},
        {{"ApCliWirelessMode=14"}, true, &loudest},
        {{"ApCliEnable=0"}, true, nullptr},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.commands[0]);
        for (const char *command : c.commands)
            EXPECT_EQ(c.accepted, testbed.set("apcli0", command) == 0) << command;
        EXPECT_NE(0, testbed.set("vn0", c.commands.back())) << "no link";
        const bool in = testbed.waitUntilLinkUp(8000);
        EXPECT_EQ(c.joins != nullptr, in) << testbed.link.CtrlState;
        if (in && c.joins) {
            EXPECT_EQ(air::name(c.joins->address()), air::name(std::to_array(testbed.link.wdev.bssid)));
            c.joins->receivedMessages();
            testbed.up.send(c.joins->address(), "up");
            EXPECT_EQ(Texts{"up"}, c.joins->receivedMessages());
        }
    }
}

// An unprotected deauthentication starts an SA Query. The link ends only if the root access point doesn't answer the
// query. Its beacons continue all the time.
TEST(LinkSecurity, UnprotectedDeauthEndsTheLinkOnlyIfSaQueryFails)
{
    RootApTestbed testbed({.ssid = "next door", .passphrase = SECRET, .pmf_mode = Pmf::Offered});
    ASSERT_TRUE(testbed.join());
    const auto deauth = [&](const air::Address &from) {
        air::Bytes frame = air::header(air::DEAUTHENTICATION, 0, {testbed.up.address(), from, from});
        air::add16(frame, 7);
        testbed.station("stranger").tuneTo(36);
        testbed.station("stranger").sendRawFrame(frame);
        testbed.wait(50);
    };
    deauth(RootApTestbed::ROOT); // forged: the real root access point answers the SA Query
    deauth({2, 0, 0, 0, 0, 1});
    testbed.wait(1500);
    EXPECT_TRUE(testbed.link.bValid);
    testbed.expectTrafficBothWays();

    testbed.root.quirks.answers_sa_queries = false;
    deauth(RootApTestbed::ROOT);
    testbed.wait(1100);
    EXPECT_FALSE(testbed.link.bValid);
    testbed.root.quirks.answers_sa_queries = true;
    testbed.root.removeAllClients();
    ASSERT_TRUE(testbed.waitUntilLinkUp());
    testbed.expectTrafficBothWays();

    // The link protects its own deauthentication with its key, so the root access point accepts it.
    EXPECT_EQ(0, testbed.close("apcli0"));
    EXPECT_EQ(nullptr, testbed.root.client(testbed.up.address()));
    EXPECT_EQ(Texts{}, testbed.root.refused);
}

// The interfaces close at different moments while the link joins. When they open again, the link must start a new join.
TEST(ClientLink, LinkClosedWhileJoiningLeavesNoState)
{
    RootApTestbed testbed({.ssid = "next door", .passphrase = SECRET, .pmf_mode = Pmf::Offered});
    for (u64 ms = 0; ms < 3000; ms += 130) {
        SCOPED_TRACE(ms);
        ASSERT_EQ(0, testbed.open("vn0") | testbed.open("apcli0"));
        testbed.wait(ms);
        testbed.close(ms % 260 ? "vn0" : "apcli0");
        testbed.close(ms % 260 ? "apcli0" : "vn0");
        EXPECT_EQ(u32(APCLI_LINK_IDLE), testbed.link.CtrlState);
        EXPECT_FALSE(testbed.link.bValid || testbed.link.pre_entry_alloc || testbed.pAd->ApCfg.ApCliUpCount);
        EXPECT_EQ(0, testbed.pAd->MacTab.Size);
    }
    ASSERT_TRUE(testbed.join());
    testbed.expectTrafficBothWays();
}

// The link's interface closes during a scan. Scans are frequent: for example, each search for a WPS push button begins
// with a scan. When the interface opens again, the link must connect.
TEST(ClientLink, ReopenedLinkConnectsThoughClosedDuringScan)
{
    RootApTestbed testbed({.ssid = "home"});
    ASSERT_TRUE(testbed.join());
    EXPECT_EQ(0, testbed.set("vn0", "SiteSurvey=1"));
    testbed.wait(600);
    testbed.close("apcli0");
    testbed.wait(3000);
    EXPECT_EQ(0, testbed.open("apcli0"));
    ASSERT_TRUE(testbed.waitUntilLinkUp());
    testbed.up.send(RootApTestbed::ROOT, "hello");
    EXPECT_EQ((Texts{"hello"}), testbed.root.receivedMessages());
}

// The chip still holds frames for the root access point when the link's device closes, and the driver waits for them.
// The link must not join again meanwhile: the connection would outlast the close.
TEST(ClientLink, LinkThatClosesDuringUploadDoesNotJoinAgain)
{
    const std::vector<std::string> cases[] = {
        {}, {"ApCliAutoConnect=1"}, {"WscMode=2", "WscConfMode=1", "WscGetConf=1"}};
    for (const auto &commands : cases)
        for (const u64 ms : {500, 1500}) { // the driver connects idle links every two seconds
            SCOPED_TRACE(std::to_string(&commands - cases) + " after ms: " + std::to_string(ms));
            RootApTestbed testbed({.ssid = "next door"});
            ASSERT_TRUE(testbed.join());
            testbed.wait(ms);
            bool &is_data_held = testbed.qchip.firmware->asked.bands[0].silenced_by_radar;
            is_data_held = true;
            testbed.up.send(RootApTestbed::ROOT, "upload");
            for (const std::string &command : commands)
                EXPECT_EQ(0, testbed.set("apcli0", command));
            testbed.close("apcli0");
            EXPECT_EQ(u32(APCLI_LINK_IDLE), testbed.link.CtrlState);
            EXPECT_EQ(nullptr, testbed.root.client(testbed.up.address()));
            is_data_held = false;
            testbed.qchip.data->scheduleSending();
            EXPECT_EQ(0, testbed.open("apcli0"));
            EXPECT_TRUE(testbed.waitUntilLinkUp());
        }
}

// On a channel with radar detection, the card sends nothing for a minute, the CAC. The CAC ends early when the card
// receives a beacon of the link's root access point.
TEST(LinkChannel, CacEndsWhenTheRootApIsHeard)
{
    for (const bool is_there : {false, true}) {
        RootApTestbed testbed({.ssid = "next door"}, 52, "IEEE80211H=1\nDfsEnable=1\nCountryRegionABand=7\n");
        if (!is_there)
            testbed.root.changeNetwork({.ssid = "somebody else"});
        u32 sent = 0;
        testbed.air.tap = [&](const air::Frame &frame) { sent += frame.address(2) == testbed.up.address(); };
        ASSERT_EQ(0, testbed.open("vn0") | testbed.open("apcli0"));
        testbed.wait(20'000);
        EXPECT_EQ(is_there, testbed.link.CtrlState == APCLI_LINK_CONNECTED);
        EXPECT_EQ(is_there, sent != 0);
        testbed.air.tap = nullptr;
    }
}

TEST(ClientLink, MicFailureIsReportedToTheRootAp)
{
    RootApTestbed testbed({.ssid = "next door",
                           .passphrase = SECRET,
                           .wpa = true,
                           .wpa2 = false,
                           .ciphers = {Cipher::Tkip},
                           .group = Cipher::Tkip},
                          6);
    ASSERT_TRUE(testbed.join());
    for (u8 unicast = 0; unicast < 2; unicast++)
        MlmeEnqueue(testbed.pAd, APCLI_CTRL_STATE_MACHINE, APCLI_CTRL_MSG_MIC_FAILURE_REPORT, 1, &unicast, 0);
    MlmeWakeUp(testbed.pAd);
    testbed.wait(20);
    EXPECT_EQ(2u, testbed.root.counted.mic_reports);
    EXPECT_EQ(Texts{}, testbed.root.refused);
}

// The firmware refuses one command of the join, and also the next attempt of this command. Each pass refuses a later
// command. The link must not stay up without receiving: it joins again.
TEST(ClientLink, LinkJoinsAgainAfterAFailedFirmwareCommand)
{
    u32 downs = 0;
    for (u32 refused = 1, told = refused; told >= refused; refused++) {
        SCOPED_TRACE(refused);
        RootApTestbed testbed({.ssid = "next door", .passphrase = SECRET});
        ASSERT_EQ(0, testbed.open("vn0") | testbed.open("apcli0"));
        chip::Firmware &firmware = *testbed.qchip.firmware;
        told = 0;
        firmware.watcher = [&](const chip::Command &command) {
            if (++told == refused)
                firmware.setReplyQuirk(command.cid, command.ext, {.times = 2, .status = 1});
        };
        ASSERT_TRUE(testbed.waitUntilLinkUp());
        firmware.watcher = nullptr;
        testbed.wait(3000);
        ASSERT_TRUE(testbed.waitUntilLinkUp());
        testbed.expectTrafficBothWays();
        downs += testbed.kernel.logged("APCLI LINK DOWN");
        EXPECT_EQ(0, testbed.show("apcli0", "connStatus"));
        EXPECT_TRUE(testbed.kernel.logged("Connected AP : 02:00:00:00:00:09   SSID:next door"));
        // after a refused command for the link's BSS, the firmware also refuses the root access point's station record
        firmware.refusals.clear();
    }
    EXPECT_LE(5u, downs);
}

// If the firmware kept the BSS, it would refuse the next one with the same MAC address.
TEST(ClientLink, BssRemovalIsRepeatedAfterAFailedCommand)
{
    RootApTestbed testbed({.ssid = "next door"});
    ASSERT_TRUE(testbed.join());
    testbed.qchip.firmware->setReplyQuirk(EXT_CMD_ID_BSSINFO_UPDATE, {.times = 1, .status = 1});
    testbed.kernel.ifDown("apcli0");
    EXPECT_EQ(Texts{}, testbed.qchip.firmware->refusals);
}

TEST(ClientLink, InterfaceOpenFailsWithoutAModuleReference)
{
    RootApTestbed testbed({.ssid = "next door"});
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.kernel.faults.module_reference = true;
    EXPECT_NE(0, testbed.open("apcli0"));
    testbed.kernel.faults = {};
    EXPECT_EQ(0, testbed.show("apcli0", "connStatus"));
    EXPECT_TRUE(testbed.kernel.logged("ApCli0 Connected AP : Disconnect"));
    ASSERT_TRUE(testbed.join());
    testbed.expectTrafficBothWays();
    EXPECT_EQ(0, testbed.close("apcli0") | testbed.close("vn0"));
    EXPECT_EQ(0, testbed.kernel.unloadModule()) << "no reference is left";
}

// For 60 ms, all frames are lost. All other frames arrive twice. In the n-th pass, this gap begins with the n-th frame
// to or from the link.
TEST(ClientLink, LinkJoinsDespiteLostAndDuplicateFrames)
{
    constexpr u64 gap_us = 60'000;
    for (u32 lost = 1, sent = lost; sent >= lost; lost++) {
        SCOPED_TRACE(lost);
        RootApTestbed testbed({.ssid = "next door", .passphrase = SECRET, .pmf_mode = Pmf::Demanded}, 6);
        ASSERT_EQ(0, testbed.open("vn0") | testbed.open("apcli0"));
        u64 from = ~0ull;
        sent = 0;
        testbed.air.fate = [&](const air::Frame &frame) {
            const bool ours = frame.address(1) == testbed.up.address() || frame.address(2) == testbed.up.address();
            if (ours && ++sent == lost)
                from = kern::now_us();
            return kern::now_us() - from < gap_us ? air::Fate::IsLost : air::Fate::IsDuplicated;
        };
        ASSERT_TRUE(testbed.waitUntilLinkUp(5000)) << testbed.link.CtrlState;
        testbed.wait(1500);
        ASSERT_TRUE(testbed.waitUntilLinkUp()) << testbed.link.CtrlState;
        testbed.air.fate = nullptr;
        testbed.expectTrafficBothWays();
    }
}

// While the link scans, its interface closes, the whole card closes, or the band switches its channel. The link must
// still join afterwards.
TEST(LinkScan, LinkJoinsAfterAnInterruptedScan)
{
    const auto channel = [](RootApTestbed &testbed) {
        for (const char *command : {"Channel=11", "Channel=6"})
            EXPECT_EQ(0, testbed.set("vn0", command));
    };
    const auto device = [](RootApTestbed &testbed) { testbed.close("apcli0"); };
    const auto card = [](RootApTestbed &testbed) { testbed.close("apcli0"), testbed.close("vn0"); };
    void (*const deeds[])(RootApTestbed &) = {channel, device, card};
    for (const char *kind : {"ApCliAutoConnect=2", "ApCliAutoConnect=3"})
        for (const auto &deed : deeds) {
            SCOPED_TRACE(std::string(kind) + " " + std::to_string(&deed - deeds));
            RootApTestbed testbed({.ssid = "next door", .passphrase = SECRET}, 6);
            for (u64 ms = 0; ms < 4000; ms += 900) {
                SCOPED_TRACE(ms);
                ASSERT_TRUE(testbed.join());
                ASSERT_EQ(0, testbed.set("apcli0", kind));
                testbed.wait(ms);
                deed(testbed);
            }
            ASSERT_TRUE(testbed.join());
            testbed.expectTrafficBothWays();
            EXPECT_EQ(0, testbed.set("apcli0", kind) | testbed.set("apcli0", "ApCliEnable=0"));
            testbed.wait(5000);
            EXPECT_FALSE(testbed.link.Enable) << "whoever disables it means it";
        }
}

// The firmware chooses the rate of each data frame from the receiver's station record.
TEST(ClientLink, FirmwareReceivesCommonRatesOfStationAndRootAp)
{
    using chip::Block;
    constexpr u32 rates = 1, configuration = 2, ht = 9, vht = 10; // tags of the record's elements
    const struct {
        u8 channel;
        Block common, highest; // expected bytes of the rates element, from byte 24 and from byte 44 on
    } cases[] = {
        {6, {0xFF, 0xFF, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}, {2, 0, 1, 1, 0, 0, 15, 0}},
        {36, {0xFF, 0xFF, 0, 0, 0xFF, 3, 0xFF, 3, 0, 0, 0, 0}, {4, 0, 1, 1, 0, 0, 8, 2}},
    };
    for (const auto &c : cases) {
        std::map<u8, std::map<u32, Block>> records; // elements of the station records, by WCID and tag
        RootApTestbed testbed({.ssid = "next door"}, c.channel, "HT_TxStream=3;3\nHT_RxStream=2;2\n");
        testbed.qchip.firmware->watcher = [&](const chip::Command &command) {
            if (command.ext != EXT_CMD_ID_STAREC_UPDATE)
                return;
            std::size_t at = 8;
            for (u32 left = command.half(2); left; left--) {
                const auto element = command.payload.from(at).first(command.half(at + 2));
                records[command.byte(1)][command.half(at)] = Block(element);
                at += element.size();
            }
        };
        ASSERT_TRUE(testbed.join());
        Station &phone = testbed.station("phone");
        ASSERT_TRUE(phone.join("ci"));

        const u8 phone_wcid = MacTableLookup(testbed.pAd, phone.address().data())->wcid;
        for (const u8 wcid : {testbed.link.RootWcid, phone_wcid}) {
            SCOPED_TRACE((wcid == phone_wcid ? "station on channel " : "root AP on channel ") +
                         std::to_string(c.channel));
            auto &record = records[wcid];
            EXPECT_EQ(1u, record.count(ht));
            EXPECT_EQ(c.channel > 14, record.count(vht) == 1);
            ASSERT_EQ(52u, record[rates].size());
            const u8 *const element = record[rates].data();
            EXPECT_EQ(c.common, Block(element + 24, element + 36));
            EXPECT_EQ(c.highest, Block(element + 44, element + 52));
        }
        const Block &own = records[testbed.link.RootWcid][configuration];
        ASSERT_EQ(44u, own.size());
        EXPECT_EQ((Block{3, 2}), Block(own.begin() + 7, own.begin() + 9)) << "configured transmit and receive streams";
    }
}

// A device sends forged beacons of the root access point, with a stronger signal. Their RSN elements offer no PMF. The
// link must not connect without PMF, and must connect after the last forged beacon at the latest.
TEST(ClientLink, ForgedRsnElementsDoNotSwitchOffPmf)
{
    constexpr u8 rsn = 48;
    constexpr u32 elements_at = 36;
    // The longest RSN element: it lists the AKM suite for PSK 59 times.
    air::Bytes longest{1, 0, 0, 0x0F, 0xAC, 4, 1, 0, 0, 0x0F, 0xAC, 4, 59, 0};
    for (u32 i = 0; i < 59; i++)
        longest.insert(longest.end(), {0, 0x0F, 0xAC, 2});
    longest.insert(longest.end(), {0, 0, 0, 0}); // RSN capabilities, and no PMKID
    for (const char *elements : {"real, forged", "real, longest", "longest", "forged"}) {
        SCOPED_TRACE(elements);
        RootApTestbed testbed({.ssid = "next door", .passphrase = SECRET, .pmf_mode = Pmf::Offered});
        const std::span<const u8> beacon = testbed.root.beacon, real = air::element(beacon.subspan(elements_at), rsn);
        air::Bytes without_pmf(real.begin(), real.end());
        without_pmf[18] = without_pmf[19] = 0; // RSN capabilities
        const std::string_view names = elements;
        air::Bytes forged(beacon.begin(), beacon.begin() + elements_at);
        for (std::size_t at = elements_at; at < beacon.size(); at += 2u + beacon[at + 1]) {
            if (beacon[at] != rsn) {
                air::add(forged, beacon.subspan(at, 2u + beacon[at + 1]));
                continue;
            }
            if (names.starts_with("real"))
                air::addElement(forged, rsn, real);
            air::addElement(forged, rsn, names.ends_with("forged") ? without_pmf : longest);
        }
        Station &foreign_sta = testbed.station("stranger");
        foreign_sta.behaviour.dbm = {-20, -20, -20, -20};
        foreign_sta.tuneTo(36);
        testbed.air.watcher.watches = false; // the watcher would report the forged beacons
        ASSERT_EQ(0, testbed.open("vn0") | testbed.open("apcli0"));
        for (u32 i = 0; i < 400 && !testbed.waitUntilLinkUp(0); i++, testbed.wait(25))
            foreign_sta.sendRawFrame(forged);
        ASSERT_TRUE(testbed.waitUntilLinkUp(30'000));

        air::Bytes deauth =
            air::header(air::DEAUTHENTICATION, 0, {testbed.up.address(), RootApTestbed::ROOT, RootApTestbed::ROOT});
        air::add16(deauth, 7);
        foreign_sta.sendRawFrame(deauth);
        testbed.wait(50);
        EXPECT_TRUE(testbed.link.bValid) << "without PMF, a forged deauthentication ends the link";
    }
}
