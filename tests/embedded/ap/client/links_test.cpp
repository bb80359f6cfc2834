#include "tests/embedded/ap/client/next_door.h"

#include "ql_wifi/embedded/common/tasks/mlme.h"
#include "ql_wifi/hw_ctrl/links/wlan_config.h"

#include "platform/chip/firmware.h"

using air::Cipher;
using Guard = air::Network::Guard;

static const std::string SECRET = "open sesame";

TEST(ClientLink, EachSecurityModeWorksOnBothBands)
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
        {.ssid = "next door", .passphrase = SECRET, .guard = Guard::Offered},
        {.ssid = "next door", .passphrase = SECRET, .guard = Guard::Demanded},
    };
    for (const air::Network &network : cases)
        for (const u8 channel : {u8{36}, u8{6}}) {
            SCOPED_TRACE(std::to_string(&network - cases) + " on channel " + std::to_string(channel));
            RootApTestbed house(network, channel);
            ASSERT_TRUE(house.join()) << house.link.CtrlState;
            house.expectTrafficBothWays();
            EXPECT_EQ(Texts{}, house.root.refused);
            const auto *client = house.root.client(house.up.address());
            ASSERT_TRUE(client);
            EXPECT_EQ(network.guard != Guard::Never, client->guards);
        }
}

TEST(ClientLink, WepAutoJoinsOpenAndSharedKeyNetworks)
{
    for (const bool shared : {false, true}) {
        SCOPED_TRACE(shared);
        RootApTestbed house({.ssid = "next door", .wep_key = {1, 2, 3, 4, 5}, .wep_shared = shared}, 6,
                            "ApCliEnable=0\n");
        ASSERT_EQ(0, house.open("vn0") | house.open("apcli0"));
        for (const char *command : {"ApCliAuthMode=WEPAUTO", "ApCliEncrypType=WEP", "ApCliEnable=1"})
            EXPECT_EQ(0, house.set("apcli0", command));
        ASSERT_TRUE(house.waitUntilUp()) << house.link.CtrlState;
        house.expectTrafficBothWays();
    }
}

// A bridge goes on sending while the link joins. What came before the chip had the key left in clear.
TEST(ClientLink, NoFrameIsSentBeforeTheKeyIsInstalled)
{
    RootApTestbed house({.ssid = "next door", .wep_key = {1, 2, 3, 4, 5}}, 6);
    ASSERT_EQ(0, house.open("vn0") | house.open("apcli0"));
    for (u32 i = 0; i < 30'000 && house.root.heard().empty(); i++) {
        house.kernel.send("apcli0", air::ethernet(RootApTestbed::ROOT, house.up.address(), "hello"));
        house.kernel.run(100);
    }
    house.expectTrafficBothWays();
    EXPECT_EQ(Texts{}, house.root.refused);
}

// No frame is wider than either side, and automatic connect makes the band's BSSs as narrow as the new access point.
TEST(ClientLink, ChannelWidthIsTheNarrowerOfBothSides)
{
    const struct {
        u8 channel;
        const char *own;
        u8 theirs, widest; // 0 to 2: 20 to 80 MHz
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
        RootApTestbed house({.ssid = "next door", .passphrase = SECRET, .bandwidth = c.theirs}, c.channel,
                            std::string("HT_EXTCHA=1\n") + c.own);
        ASSERT_TRUE(house.join());
        u8 widest = 0;
        house.air.tap = [&](const air::Frame &frame) {
            if (frame.address(1) == RootApTestbed::ROOT)
                widest = std::max(widest, frame.rate.bandwidth);
        };
        house.expectTrafficBothWays();
        house.air.tap = nullptr;
        EXPECT_EQ(c.widest, widest);

        house.root.become({.ssid = "next door", .passphrase = SECRET});
        ASSERT_EQ(0, house.set("apcli0", "ApCliAutoConnect=1"));
        house.wait(6000);
        ASSERT_TRUE(house.waitUntilUp());
        house.expectTrafficBothWays();
        EXPECT_EQ(HT_BW_20M, wlan_operate_get_ht_bw(&house.pAd->ApCfg.MBSSID[0].wdev));
    }
}

// The link speaks both ciphers, or is set to the old one: there is no HT under it, but 54 Mbit/s.
TEST(ClientLink, TkipLinkUsesNoHtRates)
{
    for (const char *ciphers : {"ApCliEncrypType=TKIPAES", "ApCliEncrypType=TKIP"}) {
        SCOPED_TRACE(ciphers);
        RootApTestbed house({.ssid = "next door"}, 6, "ApCliEnable=0\n");
        house.root.become({.ssid = "next door",
                           .passphrase = SECRET,
                           .wpa = true,
                           .wpa2 = false,
                           .ciphers = {Cipher::Tkip},
                           .group = Cipher::Tkip});
        ASSERT_EQ(0, house.open("vn0") | house.open("apcli0"));
        for (const char *command : {"ApCliAuthMode=WPAPSKWPA2PSK", ciphers, "ApCliWPAPSK=open sesame", "ApCliEnable=1"})
            EXPECT_EQ(0, house.set("apcli0", command)) << command;
        ASSERT_TRUE(house.waitUntilUp()) << house.link.CtrlState;
        house.expectTrafficBothWays();
        const chip::Block &told = house.qchip.firmware->asked.stations[house.link.RootWcid].rates;
        ASSERT_EQ(52u, told.size());
        EXPECT_EQ((std::array{int(MODE_OFDM), 7}), (std::array{int(told[44]), int(told[50])})) << "its highest rate";

        // A link that is set to both WPA and WPA2 joins again when its root access point changes to WPA2.
        if (ciphers != std::string("ApCliEncrypType=TKIPAES"))
            continue;
        house.root.farewell(house.up.address());
        house.root.forget();
        house.root.become({.ssid = "next door", .passphrase = SECRET});
        house.wait(6000);
        EXPECT_TRUE(house.waitUntilUp());
        house.expectTrafficBothWays();
    }
}

// Whatever the access point next door does, data passes again soon, and the house's own stations go on.
TEST(ClientLink, LinkRecoversFromEveryEventOfTheRootAp)
{
    const struct {
        const char *what;
        void (*happens)(RootApTestbed &);
        u64 patience_ms;
    } cases[] = {
        {"changes its group key", [](RootApTestbed &h) { h.root.changeGroupKey(); }, 100},
        {"logs it in anew", [](RootApTestbed &h) { h.root.logInAnew(h.up.address()); }, 100},
        {"asks whether it is there", [](RootApTestbed &h) { h.root.query(h.up.address()); }, 100},
        {"says goodbye", [](RootApTestbed &h) { h.root.farewell(h.up.address()); }, 4000},
        {"forgets all",
         [](RootApTestbed &h) {
             h.root.forget();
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
             h.root.forget();
         },
         12000},
        {"refuses it for a while",
         [](RootApTestbed &h) {
             h.root.manners.refuses_association = 17;
             h.root.farewell(h.up.address());
             h.wait(5000);
             EXPECT_FALSE(h.link.bValid);
             h.root.manners.refuses_association = 0;
         },
         6000},
        {"moves",
         [](RootApTestbed &h) {
             h.root.move(h.root.channel > 14 ? 44 : 11);
             h.wait(2000);
             EXPECT_EQ(h.root.channel, h.link.wdev.channel);
         },
         9000},
    };
    for (const Guard guard : {Guard::Never, Guard::Offered})
        for (const u8 channel : {u8{36}, u8{6}}) {
            SCOPED_TRACE((guard == Guard::Never ? "without PMF on " : "with PMF on ") + std::to_string(channel));
            RootApTestbed house({.ssid = "next door", .passphrase = SECRET, .guard = guard}, channel, "IEEE80211H=1\n");
            Station &phone = house.station("phone");
            phone.habits.follows = true;
            ASSERT_TRUE(house.join() && phone.join("ci"));
            for (const auto &c : cases) {
                SCOPED_TRACE(c.what);
                c.happens(house);
                house.wait(20);
                ASSERT_TRUE(house.waitUntilUp(c.patience_ms)) << house.link.CtrlState;
                house.expectTrafficBothWays();
                if (!phone.joined())
                    phone.join("ci");
                house.stack("vn0").heard();
                phone.say(phone.accessPoint(), "still here");
                house.wait(5);
                EXPECT_EQ(Texts{"still here"}, house.stack("vn0").heard());
            }
        }
}

// Two radios, each with two networks and a link; whatever restarts, all others go on.
TEST(ClientLink, RestartOfOneInterfaceKeepsTheOthersConnected)
{
    House house("BssidNum=4\nDBDC_MODE=1\nWirelessMode=9;14;9;14\nChannel=6;36;6;36\nSSID1=a\nSSID2=b\nSSID3=c\n"
                "SSID4=d\nApCliEnable=1;1\nApCliSsid=low;high\nApCliWirelessMode=9;14\nApCliAuthMode=OPEN;WPA2PSK\n"
                "ApCliEncrypType=NONE;AES\nApCliWPAPSK1=open sesame\n");
    air::RootAp low(house.air, {2, 0, 0, 0, 0, 6}, 6, {.ssid = "low"}),
        high(house.air, {2, 0, 0, 0, 0, 0x36}, 36, {.ssid = "high", .passphrase = SECRET});
    for (const char *device : {"vn0", "vn1", "vn2", "vn3", "apcli0", "apcli1"})
        ASSERT_EQ(0, house.open(device)) << device;
    const auto expectTrafficBothWays = [&](const std::string &after) {
        house.wait(6000);
        for (u32 i = 0; i < 2; i++) {
            air::RootAp &root = i ? high : low;
            Stack link = house.stack(i ? "apcli1" : "apcli0");
            root.heard(), link.heard();
            link.send(root.address(), "up");
            root.say(link.address(), "down");
            house.wait(5);
            EXPECT_EQ(Texts{"up"}, root.heard()) << i << after;
            EXPECT_EQ(Texts{"down"}, link.heard()) << i << after;
        }
        for (const char *ssid : {"a", "b", "c", "d"})
            EXPECT_TRUE(house.station(ssid).joined() || house.station(ssid).join(ssid)) << ssid << after;
    };
    expectTrafficBothWays("");
    for (const char *device : {"vn0", "vn3", "apcli0", "apcli1", "vn1"}) {
        house.close(device);
        house.wait(300);
        ASSERT_EQ(0, house.open(device)) << device;
        expectTrafficBothWays(std::string(" after ") + device);
    }
    EXPECT_EQ(0, house.set("vn1", "Channel=40")); // the root access point stays
    high.move(40, 0, false);
    expectTrafficBothWays(" after a move of 5 GHz");
}

// A root access point goes to a channel of the other radio: nobody can follow, and both radios stay where they are.
TEST(LinkCsa, SwitchToTheOtherBandIsIgnored)
{
    House house("BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nSSID1=a\nSSID2=b\nIEEE80211H=1\n"
                "ApCliEnable=1;1\nApCliSsid=low;high\nApCliWirelessMode=9;14\n");
    air::RootAp low(house.air, {2, 0, 0, 0, 0, 6}, 6, {.ssid = "low"}),
        high(house.air, {2, 0, 0, 0, 0, 0x36}, 36, {.ssid = "high"});
    for (const char *device : {"vn0", "vn1", "apcli0", "apcli1"})
        ASSERT_EQ(0, house.open(device)) << device;
    house.wait(6000);
    for (air::RootAp *root : {&low, &high}) {
        const bool is_low = root == &low;
        SCOPED_TRACE(is_low);
        const air::Bytes announcement = {37, 3, 0, u8(is_low ? 36 : 11), 1};
        air::Bytes action = {0, 4};
        air::add(action, announcement);
        Stack link = house.stack(is_low ? "apcli0" : "apcli1");
        ASSERT_TRUE(root->client(link.address()));
        root->manage(link.address(), air::ACTION, action);
        house.wait(500);
        root->become({.ssid = root->network().ssid, .more_elements = announcement}); // in its beacons
        house.wait(500);
        for (const u32 i : {0, 1}) {
            EXPECT_EQ(i ? 36 : 6, house.pAd->ApCfg.ApCliTab[i].wdev.channel);
            EXPECT_EQ(i ? 36 : 6, house.pAd->ApCfg.MBSSID[i].wdev.channel);
        }
        link.send(root->address(), "up");
        EXPECT_EQ(Texts{"up"}, root->heard());
    }
}

// The band goes where the loudest of them is. It takes nobody, so it goes on to the next one.
TEST(LinkScan, AutoConnectFindsTheNetworkOnAnyChannel)
{
    for (const char *kind : {"1", "2", "3"}) {
        SCOPED_TRACE(kind);
        RootApTestbed house({.ssid = "next door", .passphrase = SECRET}, 6);
        house.root.move(11, 0, false);
        air::RootAp loud(house.air, {2, 0, 0, 0, 0, 8}, 1, {.ssid = "next door", .passphrase = SECRET}, -40);
        loud.manners.refuses_authentication = 1;
        air::RootAp other(house.air, {2, 0, 0, 0, 0, 7}, 1, {.ssid = "next door"}, -30);
        ASSERT_EQ(0, house.open("vn0") | house.open("apcli0"));
        house.wait(3000);
        EXPECT_FALSE(house.link.bValid);
        ASSERT_EQ(0, house.set("apcli0", "ApCliAuthMode=OPEN")); // beside AES that means a log-in
        ASSERT_EQ(0, house.set("apcli0", std::string("ApCliAutoConnect=") + kind));
        ASSERT_TRUE(house.waitUntilUp(60'000)) << house.link.CtrlState;
        EXPECT_EQ(11, house.link.wdev.channel);
        EXPECT_FALSE(house.link.ApCliAutoConnectRunning);
        house.expectTrafficBothWays();
        EXPECT_TRUE(house.station("phone").join("ci")) << "its BSS came along";
        EXPECT_EQ(0u, other.counted.strangers);
    }
}

TEST(LinkJoin, RootApIsChosenBySsidBssidAndSecurity)
{
    RootApTestbed house({.ssid = "next door", .passphrase = SECRET}, 36, "ApCliEnable=0\n");
    air::RootAp louder(house.air, {2, 0, 0, 0, 0, 8}, 36, {.ssid = "next door", .passphrase = SECRET}, -40),
        loudest(house.air, {2, 0, 0, 0, 0, 7}, 36, {.ssid = "next door"}, -30),
        elsewhere(house.air, {2, 0, 0, 0, 0, 6}, 40, {.ssid = "next door", .passphrase = SECRET}, -20),
        strict(house.air, {2, 0, 0, 0, 0, 5}, 36, {.ssid = "strict", .passphrase = SECRET, .guard = Guard::Demanded});
    ASSERT_EQ(0, house.open("vn0") | house.open("apcli0"));
    const struct {
        std::vector<const char *> commands;
        bool accepted;
        air::RootAp *joins; // null: nobody
    } cases[] = {
        {{"ApCliEnable=1"}, true, &louder},
        {{"ApCliBssid=02:00:00:00:00:09"}, true, &house.root},
        {{"ApCliBssid=02:00:00:00:00:0g"}, false, &house.root},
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
            EXPECT_EQ(c.accepted, house.set("apcli0", command) == 0) << command;
        EXPECT_NE(0, house.set("vn0", c.commands.back())) << "no link";
        const bool in = house.waitUntilUp(8000);
        EXPECT_EQ(c.joins != nullptr, in) << house.link.CtrlState;
        if (in && c.joins) {
            EXPECT_EQ(air::name(c.joins->address()), air::name(std::to_array(house.link.wdev.bssid)));
            c.joins->heard();
            house.up.send(c.joins->address(), "up");
            EXPECT_EQ(Texts{"up"}, c.joins->heard());
        }
    }
}

// Beacons go on, but nobody answers whether the link still exists.
TEST(LinkSecurity, UnprotectedDeauthEndsTheLinkOnlyIfSaQueryFails)
{
    RootApTestbed house({.ssid = "next door", .passphrase = SECRET, .guard = Guard::Offered});
    ASSERT_TRUE(house.join());
    const auto farewell = [&](const air::Address &from) {
        air::Bytes frame = air::header(air::DEAUTHENTICATION, 0, {house.up.address(), from, from});
        air::add16(frame, 7);
        house.station("stranger").follow(36);
        house.station("stranger").raw(frame);
        house.wait(50);
    };
    farewell(RootApTestbed::ROOT); // forged: the real one says that all is well
    farewell({2, 0, 0, 0, 0, 1});
    house.wait(1500);
    EXPECT_TRUE(house.link.bValid);
    house.expectTrafficBothWays();

    house.root.manners.answers_queries = false;
    farewell(RootApTestbed::ROOT);
    house.wait(1100);
    EXPECT_FALSE(house.link.bValid);
    house.root.manners.answers_queries = true;
    house.root.forget();
    ASSERT_TRUE(house.waitUntilUp());
    house.expectTrafficBothWays();

    // Our own goodbye comes under the key: the access point believes it.
    EXPECT_EQ(0, house.close("apcli0"));
    EXPECT_EQ(nullptr, house.root.client(house.up.address()));
    EXPECT_EQ(Texts{}, house.root.refused);
}

// Closed in the middle of it, at any moment; the next open begins anew.
TEST(ClientLink, LinkClosedWhileJoiningLeavesNoState)
{
    RootApTestbed house({.ssid = "next door", .passphrase = SECRET, .guard = Guard::Offered});
    for (u64 ms = 0; ms < 3000; ms += 130) {
        SCOPED_TRACE(ms);
        ASSERT_EQ(0, house.open("vn0") | house.open("apcli0"));
        house.wait(ms);
        house.close(ms % 260 ? "vn0" : "apcli0");
        house.close(ms % 260 ? "apcli0" : "vn0");
        EXPECT_EQ(u32(APCLI_LINK_IDLE), house.link.CtrlState);
        EXPECT_FALSE(house.link.bValid || house.link.pre_entry_alloc || house.pAd->ApCfg.ApCliUpCount);
        EXPECT_EQ(0, house.pAd->MacTab.Size);
    }
    ASSERT_TRUE(house.join());
    house.expectTrafficBothWays();
}

// Each search for a pushed button begins with a survey, and so do others.
TEST(ClientLink, LinkClosedDuringAScanConnectsAgain)
{
    RootApTestbed house({.ssid = "home"});
    ASSERT_TRUE(house.join());
    EXPECT_EQ(0, house.set("vn0", "SiteSurvey=1"));
    house.wait(600);
    house.close("apcli0");
    house.wait(3000);
    EXPECT_EQ(0, house.open("apcli0"));
    ASSERT_TRUE(house.waitUntilUp());
    house.up.send(RootApTestbed::ROOT, "hello");
    EXPECT_EQ((Texts{"hello"}), house.root.heard());
}

// A channel with radar: the card listens for a minute before it sends, or until somebody whom it looks for is there.
TEST(LinkChannel, CacEndsWhenTheRootApIsHeard)
{
    for (const bool is_there : {false, true}) {
        RootApTestbed house({.ssid = "next door"}, 52, "IEEE80211H=1\nDfsEnable=1\nCountryRegionABand=7\n");
        if (!is_there)
            house.root.become({.ssid = "somebody else"});
        u32 sent = 0;
        house.air.tap = [&](const air::Frame &frame) { sent += frame.address(2) == house.up.address(); };
        ASSERT_EQ(0, house.open("vn0") | house.open("apcli0"));
        house.wait(20'000);
        EXPECT_EQ(is_there, house.link.CtrlState == APCLI_LINK_CONNECTED);
        EXPECT_EQ(is_there, sent != 0);
        house.air.tap = nullptr;
    }
}

TEST(ClientLink, MicFailureIsReportedToTheRootAp)
{
    RootApTestbed house({.ssid = "next door",
                         .passphrase = SECRET,
                         .wpa = true,
                         .wpa2 = false,
                         .ciphers = {Cipher::Tkip},
                         .group = Cipher::Tkip},
                        6);
    ASSERT_TRUE(house.join());
    for (u8 unicast = 0; unicast < 2; unicast++)
        MlmeEnqueue(house.pAd, APCLI_CTRL_STATE_MACHINE, APCLI_CTRL_MSG_MIC_FAILURE_REPORT, 1, &unicast, 0);
    MlmeWakeUp(house.pAd);
    house.wait(20);
    EXPECT_EQ(2u, house.root.counted.mic_reports);
    EXPECT_EQ(Texts{}, house.root.refused);
}

// The firmware refuses what it is told during a join, and once more, one thing after the other: the link is not deaf,
// but joins anew.
TEST(ClientLink, LinkJoinsAgainAfterAFailedFirmwareCommand)
{
    u32 downs = 0;
    for (u32 refused = 1, told = refused; told >= refused; refused++) {
        SCOPED_TRACE(refused);
        RootApTestbed house({.ssid = "next door", .passphrase = SECRET});
        ASSERT_EQ(0, house.open("vn0") | house.open("apcli0"));
        chip::Firmware &firmware = *house.qchip.firmware;
        told = 0;
        firmware.watcher = [&](const chip::Command &command) {
            if (++told == refused)
                firmware.treat(command.cid, command.ext, {.times = 2, .status = 1});
        };
        ASSERT_TRUE(house.waitUntilUp());
        firmware.watcher = nullptr;
        house.wait(3000);
        ASSERT_TRUE(house.waitUntilUp());
        house.expectTrafficBothWays();
        downs += house.kernel.logged("APCLI LINK DOWN");
        EXPECT_EQ(0, house.show("apcli0", "connStatus"));
        EXPECT_TRUE(house.kernel.logged("Connected AP : 02:00:00:00:00:09   SSID:next door"));
        firmware.refusals.clear(); // without its BSS, the firmware refuses the link's peer, too
    }
    EXPECT_LE(5u, downs);
}

TEST(ClientLink, OpenFailsWithoutAModuleReference)
{
    RootApTestbed house({.ssid = "next door"});
    ASSERT_EQ(0, house.open("vn0"));
    house.kernel.faults.module_reference = true;
    EXPECT_NE(0, house.open("apcli0"));
    house.kernel.faults = {};
    EXPECT_EQ(0, house.show("apcli0", "connStatus"));
    EXPECT_TRUE(house.kernel.logged("ApCli0 Connected AP : Disconnect"));
    ASSERT_TRUE(house.join());
    house.expectTrafficBothWays();
    EXPECT_EQ(0, house.close("apcli0") | house.close("vn0"));
    EXPECT_EQ(0, house.kernel.unload()) << "no reference is left";
}

// The air fails for a moment, from each frame of the join on; all that does arrive comes twice.
TEST(ClientLink, LinkJoinsDespiteLostAndDuplicateFrames)
{
    constexpr u64 gap_us = 60'000;
    for (u32 lost = 1, sent = lost; sent >= lost; lost++) {
        SCOPED_TRACE(lost);
        RootApTestbed house({.ssid = "next door", .passphrase = SECRET, .guard = Guard::Demanded}, 6);
        ASSERT_EQ(0, house.open("vn0") | house.open("apcli0"));
        u64 from = ~0ull;
        sent = 0;
        house.air.fate = [&](const air::Frame &frame) {
            const bool ours = frame.address(1) == house.up.address() || frame.address(2) == house.up.address();
            if (ours && ++sent == lost)
                from = kern::now_us();
            return kern::now_us() - from < gap_us ? air::Fate::IsLost : air::Fate::ComesTwice;
        };
        ASSERT_TRUE(house.waitUntilUp(5000)) << house.link.CtrlState;
        house.wait(1500);
        ASSERT_TRUE(house.waitUntilUp()) << house.link.CtrlState;
        house.air.fate = nullptr;
        house.expectTrafficBothWays();
    }
}

// While a search for it runs, its device closes, or the whole card, or its band changes the channel: it still joins.
TEST(LinkScan, LinkJoinsAfterAnInterruptedScan)
{
    const auto channel = [](RootApTestbed &house) {
        for (const char *command : {"Channel=11", "Channel=6"})
            EXPECT_EQ(0, house.set("vn0", command));
    };
    const auto device = [](RootApTestbed &house) { house.close("apcli0"); };
    const auto card = [](RootApTestbed &house) { house.close("apcli0"), house.close("vn0"); };
    void (*const deeds[])(RootApTestbed &) = {channel, device, card};
    for (const char *kind : {"ApCliAutoConnect=2", "ApCliAutoConnect=3"})
        for (const auto &deed : deeds) {
            SCOPED_TRACE(std::string(kind) + " " + std::to_string(&deed - deeds));
            RootApTestbed house({.ssid = "next door", .passphrase = SECRET}, 6);
            for (u64 ms = 0; ms < 4000; ms += 900) {
                SCOPED_TRACE(ms);
                ASSERT_TRUE(house.join());
                ASSERT_EQ(0, house.set("apcli0", kind));
                house.wait(ms);
                deed(house);
            }
            ASSERT_TRUE(house.join());
            house.expectTrafficBothWays();
            EXPECT_EQ(0, house.set("apcli0", kind) | house.set("apcli0", "ApCliEnable=0"));
            house.wait(5000);
            EXPECT_FALSE(house.link.Enable) << "whoever disables it means it";
        }
}
