// Whoever leaves keeps its record and key in the chip until the last frame for it has come back.
#include "tests/embedded/ap/client/next_door.h"
#include "tests/fixtures/radar_house.h"

#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/mcu/fw_ids.h"

#include "platform/air/passphrase.h"
#include "platform/chip/data_path.h"
#include "platform/chip/firmware.h"
#include "platform/chip/recovery.h"

using namespace air;

namespace {

constexpr const char *kPassphrase = "open sesame";
const std::string kTwoNetworksProfile =
    "BssidNum=2\nSSID1=ci\nSSID2=guests\nAuthMode=WPA2PSK;OPEN\nEncrypType=AES;NONE\n"
    "WPAPSK1=open sesame\n";

struct OpenAndWpa2Networks : House {
    Station &phone = station("phone");

    explicit OpenAndWpa2Networks(const std::string &profile = kTwoNetworksProfile) : House(profile)
    {
        EXPECT_EQ(0, open("vn0") | open("vn1"));
    }
    bool join(Station &who)
    {
        who.supplicant = std::make_unique<Passphrase>(kPassphrase);
        return who.join("ci");
    }
    bool joinAndSleep(Station &who)
    {
        const bool joined = join(who);
        who.doze();
        wait(5);
        return joined;
    }
    bool disconnectStation(const Station &who) { return set("vn0", "DisConnectSta=" + name(who.address())) == 0; }
    u32 tokens() const { return CT_TOKEN_NUM - pAd->PktTokenCtrl->TxTokenQue.list->FreeTokenNum; }
    u64 closes(const char *device) // how long it takes, in ms
    {
        const u64 before = chip().now();
        close(device);
        return (chip().now() - before) / 1000;
    }
};

// Counts what leaves in clear, of the texts that the card sends. A frame without one tells nothing.
struct PlaintextCounter {
    House &house;
    u32 in_clear = 0;
    explicit PlaintextCounter(House &its) : house(its)
    {
        house.air.tap = [this](const Frame &frame) {
            in_clear += frame.tuned && !frame.key && frame.carriesData() && frame.body().size() > 8 &&
                        getNet16(frame.body(), 6) == PLAIN_TEXT;
        };
    }
    ~PlaintextCounter()
    {
        house.air.tap = nullptr;
        house.air.watcher.complaints.clear(); // of the same
    }
};

// By a stranger, in somebody's name.
void sendForgedDeauth(House &house, const Address &to, const Address &from, const Address &bssid, u8 channel)
{
    Bytes farewell = header(DEAUTHENTICATION, 0, {to, from, bssid}, 0x7770);
    add16(farewell, 3);
    Station &stranger = house.station("stranger");
    stranger.follow(channel);
    stranger.raw(farewell);
}

} // namespace

// The chip still has the end of a download when its receiver goes. Somebody else may choose that moment.
TEST(StationRemoval, KeyStaysUntilTheLastFrameIsSent)
{
    const struct {
        const char *what;
        std::function<void(OpenAndWpa2Networks &)> happens;
        bool closes = false, to_all = false;
    } cases[] = {
        {"it says farewell", [](OpenAndWpa2Networks &house) { house.phone.quit(); }},
        {"it hears slowly, and comes back after the 256th key of its stay",
         [](OpenAndWpa2Networks &house) {
             Station &phone = house.phone;
             phone.quit();
             house.wait(2000);
             phone.seek("ci");
             house.kernel.runUntil([&] { return phone.state() == Station::State::Associated; }, 1'000'000);
             MacTableLookup(house.pAd, phone.address().data())->SecConfig.KeysSent = 255;
             house.wait(500);
             house.qchip.data->at_once = 1;
             const Address own = house.stack("vn0").address();
             for (u32 i = 0; i < 100; i++)
                 house.kernel.send("vn0", ethernet(phone.address(), own, "secret"));
             const Address ap = phone.accessPoint();
             const u8 channel = phone.channel();
             phone.quit();
             phone.rejoin(ap, channel);
             house.wait(1500);
         },
         true},
        {"a stranger says so in its name",
         [](OpenAndWpa2Networks &house) {
             const Station &phone = house.phone;
             sendForgedDeauth(house, phone.accessPoint(), phone.address(), phone.accessPoint(), phone.channel());
         }},
        {"it is sent away", [](OpenAndWpa2Networks &house) { house.disconnectStation(house.phone); }},
        {"its band restarts", [](OpenAndWpa2Networks &house) { house.set("vn1", "SSID=visitors"); }},
        {"its network closes", [](OpenAndWpa2Networks &house) { house.close("vn0"); }, true},
        {"its network closes, and the frames are for all", [](OpenAndWpa2Networks &house) { house.close("vn0"); }, true,
         true},
        {"its network closes, and the radio is elsewhere: the answer to a survey was lost",
         [](OpenAndWpa2Networks &house) {
             house.set("vn1", "SiteSurvey=");
             house.wait(60);
             house.qchip.firmware->treat(EXT_CMD_ID_CHANNEL_SWITCH, {.times = 1, .mute = true});
             house.wait(200);
             house.close("vn0");
             house.wait(6000);
         },
         true},
        {"it hears slowly, and its network closes as it comes back",
         [](OpenAndWpa2Networks &house) {
             house.qchip.data->at_once = 1;
             house.phone.quit();
             house.phone.seek("ci");
             house.wait(40);
             house.close("vn0");
             house.wait(1500);
         },
         true},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.what);
        OpenAndWpa2Networks house;
        ASSERT_TRUE(house.join(house.phone));
        house.wait(500);
        const PlaintextCounter stranger(house);
        house.qchip.data->air_us = 10'000; // others use the air
        const Address to = c.to_all ? EVERYONE : house.phone.address(), own = house.stack("vn0").address();
        for (u32 i = 0; i < 100; i++)
            house.kernel.send("vn0", ethernet(to, own, "secret"));
        c.happens(house);
        EXPECT_TRUE(c.closes || house.join(house.phone) || house.join(house.phone)) << "it may come back at once";
        house.wait(100);
        EXPECT_EQ(0u, stranger.in_clear);
    }
}

// A WPA2 network closes beside an open one. Each frame takes 30 ms on the air, and the chip has as many frames of both
// networks as it may get.
TEST(StationRemoval, GroupFramesStayEncryptedWhileTheirNetworkCloses)
{
    OpenAndWpa2Networks house;
    ASSERT_TRUE(house.join(house.phone));
    ASSERT_TRUE(house.station("tablet").join("guests"));
    house.wait(500);
    const Address own = house.stack("vn0").address();
    u32 in_clear = 0;
    house.air.tap = [&](const Frame &frame) {
        in_clear += frame.carriesData() && !frame.key && frame.address(2) == own;
    };
    house.qchip.data->air_us = 30'000;
    house.qchip.data->at_once = 1;
    for (u32 i = 0; i < 1000; i++)
        for (const char *device : {"vn0", "vn1"})
            house.kernel.send(device, ethernet(EVERYONE, house.stack(device).address(), "secret"));
    EXPECT_LT(140u, house.tokens());
    house.close("vn0");
    house.wait(5000);
    house.air.tap = nullptr;
    EXPECT_EQ(0u, in_clear);
}

// Far away, where each frame takes long.
TEST(StationRemoval, SlowStationsRecordStaysUntilItsFramesAreSent)
{
    const std::function<void(OpenAndWpa2Networks &)> cases[] = {
        [](OpenAndWpa2Networks &house) { house.phone.quit(); },
        [](OpenAndWpa2Networks &house) { house.set("vn0", "SSID=visitors"); },
        [](OpenAndWpa2Networks &house) { house.close("vn1"); },
        [](OpenAndWpa2Networks &house) { house.set("vn0", "ATE=ATESTART"); },
    };
    for (const auto &ends : cases) {
        OpenAndWpa2Networks house(
            "BssidNum=2\nSSID1=ci\nSSID2=guests\nAuthMode=WPA2PSK\nEncrypType=AES\nWPAPSK1=open sesame\n"
            "WPAPSK2=open sesame\n");
        house.phone.supplicant = std::make_unique<Passphrase>(kPassphrase);
        ASSERT_TRUE(house.phone.join("guests"));
        house.wait(500);
        const PlaintextCounter stranger(house);
        house.qchip.data->air_us = 12'000;
        house.qchip.data->at_once = 1;
        for (u32 i = 0; i < 700; i++)
            house.kernel.send("vn1", ethernet(house.phone.address(), house.stack("vn1").address(), "secret"));
        SCOPED_TRACE(&ends - cases);
        const u64 before = house.chip().now();
        ends(house);
        EXPECT_GT(3'100'000u, house.chip().now() - before) << "while nobody else is served";
        house.wait(12'000);
        house.set("vn0", "ATE=ATESTOP"); // where there is a test
        house.wait(200);
        EXPECT_EQ(0u, stranger.in_clear);
        EXPECT_EQ(0u, house.pAd->WifiSysInfo.PeerRemovalNum);
    }
}

TEST(StationRemoval, RootApRecordStaysUntilItsFramesAreSent)
{
    for (const bool link_closes : {false, true}) {
        RootApTestbed house({.ssid = "next door", .passphrase = kPassphrase});
        ASSERT_TRUE(house.join());
        house.wait(1000);
        const PlaintextCounter stranger(house);
        house.qchip.data->air_us = link_closes ? 10'000 : 60'000;
        house.qchip.data->at_once = link_closes ? 1 : ~0u;
        for (u32 i = 0; i < (link_closes ? 500 : 20); i++)
            house.kernel.send("apcli0", ethernet(RootApTestbed::ROOT, house.up.address(), "secret"));
        if (link_closes)
            house.close("apcli0");
        else
            sendForgedDeauth(house, house.up.address(), RootApTestbed::ROOT, RootApTestbed::ROOT, 36);
        house.wait(link_closes ? 7000 : 300);
        EXPECT_EQ(0u, stranger.in_clear) << link_closes;
        EXPECT_EQ(0u, house.pAd->WifiSysInfo.PeerRemovalNum) << link_closes;
        EXPECT_TRUE(link_closes || house.waitUntilUp()) << "and it joins again";
    }
}

// After radar the chip keeps data back until the new channel is checked: a minute after its stations are forgotten.
TEST(StationRemoval, RecordStaysUntilTheCacAfterRadarEnds)
{
    RadarHouse house("SSID=ci\nAuthMode=WPA2PSK\nEncrypType=AES\nWPAPSK=open sesame\nWirelessMode=14\n"
                     "IEEE80211H=1\nDfsEnable=1\nHT_BW=1\nVHT_BW=1\nHT_BSSCoexistence=0\nCountryRegionABand=7\n"
                     "RDRegion=FCC\nAutoChannelSkipList=36;40;44;48;149;153;157;161;165\nChannel=52\n");
    ASSERT_EQ(0, house.open("vn0"));
    house.pass(70);
    Station &phone = house.station("phone");
    phone.supplicant = std::make_unique<Passphrase>(kPassphrase);
    ASSERT_TRUE(phone.join("ci"));
    house.wait(500);
    const PlaintextCounter stranger(house);
    house.radar();
    for (u32 i = 0; i < 400; i++) {
        house.stack("vn0").send(phone.address(), "secret");
        house.wait(2);
    }
    house.pass(10);
    EXPECT_EQ(1u, house.pAd->WifiSysInfo.PeerRemovalNum);
    house.pass(60);
    EXPECT_EQ("", house.wrong);
    EXPECT_EQ(0u, house.pAd->WifiSysInfo.PeerRemovalNum);
    EXPECT_EQ(0u, stranger.in_clear);
}

// A phone sleeps on the table. It wakes for beacons, and hears there that it was sent away. Else it believes to be in,
// and no call reaches it until it speaks itself.
TEST(StationRemoval, SleepingStationReceivesItsDeauth)
{
    const struct {
        const char *what;
        std::function<void(OpenAndWpa2Networks &)> happens;
    } cases[] = {
        {"a command", [](OpenAndWpa2Networks &house) { house.disconnectStation(house.phone); }},
        {"a list",
         [](OpenAndWpa2Networks &house) {
             house.set("vn0", "ACLAddEntry=" + name(house.phone.address()));
             house.set("vn0", "AccessPolicy=2");
         }},
        {"eight silent minutes", [](OpenAndWpa2Networks &house) { house.wait(500'000); }},
        {"its band restarts", [](OpenAndWpa2Networks &house) { house.set("vn1", "SSID=visitors"); }},
        {"its band restarts, and somebody else is awake",
         [](OpenAndWpa2Networks &house) {
             house.join(house.station("tablet"));
             house.wait(40);
             house.set("vn1", "SSID=visitors");
         }},
        {"its band restarts while the chip recovers from an error",
         [](OpenAndWpa2Networks &house) {
             house.chip().recovery->start();
             house.wait(50);
             house.set("vn1", "SSID=visitors");
         }},
        {"its network closes", [](OpenAndWpa2Networks &house) { house.close("vn0"); }},
    };
    for (const auto &c : cases) {
        OpenAndWpa2Networks house;
        ASSERT_TRUE(house.joinAndSleep(house.phone));
        house.wait(200);
        c.happens(house);
        house.wait(2000);
        EXPECT_FALSE(house.phone.joined()) << c.what;
    }
}

// Its battery is empty, and nothing of it may stay for good: neither the WCID nor the tokens of its frames.
TEST(StationRemoval, StationThatNeverWakesIsRemovedAfterFiveSeconds)
{
    OpenAndWpa2Networks house;
    ASSERT_TRUE(house.joinAndSleep(house.phone));
    house.phone.vanish();
    for (u32 i = 0; i < 10; i++)
        house.kernel.send("vn0", ethernet(house.phone.address(), house.stack("vn0").address(), "later"));
    house.wait(50);
    ASSERT_TRUE(house.disconnectStation(house.phone));
    const WTC_ENTRY &place = house.pAd->pHdevCfg->WcidCtrl.Entry[1];
    house.wait(4500);
    EXPECT_NE(WTC_STATE_FREE, place.State);
    EXPECT_EQ(11u, house.tokens()) << "with its farewell";
    house.wait(1000);
    EXPECT_EQ(WTC_STATE_FREE, place.State);
    EXPECT_EQ(0u, house.tokens());

    // The next station with this WCID gets its frames, also while another station is associated.
    Station &tablet = house.station("tablet");
    ASSERT_TRUE(house.join(tablet) && house.join(house.station("laptop")));
    house.stack("vn0").send(tablet.address(), "welcome");
    house.wait(10);
    EXPECT_EQ(Texts{"welcome"}, tablet.heard());
}

TEST(StationRemoval, ThirtySleepingStationsDelayACloseByOneSecond)
{
    OpenAndWpa2Networks house("BssidNum=2\nSSID1=ci\nSSID2=guests\n");
    const u64 alone = house.closes("vn1");
    for (u32 i = 0; i < 30; i++) {
        Station &who = house.station("sleeper " + std::to_string(i));
        ASSERT_TRUE(who.join("ci"));
        who.doze();
        house.wait(5);
        who.vanish();
    }
    const u64 took = house.closes("vn0"); // the card goes with it
    EXPECT_LE(alone + 900, took);
    EXPECT_GE(alone + 2000, took);
}

// Wi-Fi off and on again, in the middle of a download that takes four more seconds. The chip would mistake two records
// of one address for each other: there is one.
TEST(StationRemoval, StationMayReassociateWhileOldFramesAreSent)
{
    OpenAndWpa2Networks house;
    ASSERT_TRUE(house.join(house.phone));
    house.wait(500);
    const PlaintextCounter stranger(house);
    house.qchip.data->air_us = 20'000;
    house.qchip.data->at_once = 1;
    for (u32 i = 0; i < 200; i++)
        house.kernel.send("vn0", ethernet(house.phone.address(), house.stack("vn0").address(), "secret"));
    house.phone.quit();
    house.phone.supplicant = std::make_unique<Passphrase>(kPassphrase);
    ASSERT_TRUE(house.phone.join("ci", 1000));
    EXPECT_LT(100u, house.tokens());
    EXPECT_EQ(1, std::ranges::count(house.qchip.state.stations, house.phone.address(), &chip::Station::address));
    house.wait(5000);
    EXPECT_EQ(0u, stranger.in_clear);
    house.phone.heard();
    house.stack("vn0").send(house.phone.address(), "welcome");
    house.wait(50);
    EXPECT_EQ(Texts{"welcome"}, house.phone.heard());
}

// The owner opens the network during a download: the chip still has the old key, and would encrypt what comes next.
TEST(StationRemoval, OpenReassociationWaitsForTheLastEncryptedFrame)
{
    OpenAndWpa2Networks house;
    ASSERT_TRUE(house.join(house.phone));
    house.wait(500);
    house.qchip.data->air_us = 20'000;
    house.qchip.data->at_once = 1;
    for (u32 i = 0; i < 200; i++)
        house.kernel.send("vn0", ethernet(house.phone.address(), house.stack("vn0").address(), "secret"));
    ASSERT_EQ(0, house.set("vn0", "AuthMode=OPEN") | house.set("vn0", "EncrypType=NONE") | house.set("vn0", "SSID=ci"));
    house.phone.vanish();
    house.phone.supplicant = nullptr;
    EXPECT_FALSE(house.phone.join("ci"));
    house.wait(4000);
    ASSERT_TRUE(house.phone.join("ci"));
    house.stack("vn0").send(house.phone.address(), "welcome");
    house.wait(50);
    EXPECT_EQ(Texts{"welcome"}, house.phone.heard());
}

// Wi-Fi off and on again, in the middle of a download over a long way.
TEST(StationRemoval, StationWithoutAKeyReassociatesAtOnce)
{
    OpenAndWpa2Networks house(kTwoNetworksProfile + "DBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nIEEE80211H=0\n");
    ASSERT_TRUE(house.phone.join("guests"));
    bool &is_held = house.qchip.firmware->asked.bands[1].hushed;
    is_held = true;
    house.stack("vn1").send(house.phone.address(), "film");
    house.phone.quit();
    EXPECT_TRUE(house.phone.join("guests"));
    Station &tablet = house.station("tablet"); // has his place next
    ASSERT_TRUE(house.join(tablet));
    tablet.quit();
    EXPECT_TRUE(tablet.join("ci", 1000));
    is_held = false;
    house.qchip.data->wake();
}

// Its recovery takes longer than anybody waits. Who returned to a record beside his old one heard nothing.
TEST(StationRemoval, RemovalDuringRecoveryEndsAfterIt)
{
    for (const bool restarts : {false, true}) {
        OpenAndWpa2Networks house;
        Station &tablet = house.station("tablet");
        ASSERT_TRUE(house.join(house.phone) && house.join(tablet));
        chip::Recovery &recovery = *house.chip().recovery;
        recovery.silent_after = chip::Recovery::Stop;
        recovery.start();
        house.wait(500);
        restarts ? void(house.set("vn1", "SSID=visitors"))
                 : void(house.disconnectStation(house.phone) && house.disconnectStation(tablet));
        house.wait(4000);
        recovery.silent_after = chip::Recovery::None;
        recovery.start();
        house.wait(5000);
        for (Station *who : {&tablet, &house.phone}) { // each gets the other one's place
            who->vanish();
            ASSERT_TRUE(house.join(*who));
            house.stack("vn0").send(who->address(), "welcome");
            house.wait(10);
            EXPECT_EQ(Texts{"welcome"}, who->heard()) << restarts;
        }
    }
}

// Nobody waits for frames that a card took along, and the next one begins without them.
TEST(StationRemoval, CloseOrCardRemovalEndsPendingRemovals)
{
    for (const bool vanishes : {false, true}) {
        OpenAndWpa2Networks house;
        ASSERT_TRUE(house.joinAndSleep(house.phone));
        house.phone.vanish();
        ASSERT_TRUE(house.disconnectStation(house.phone));
        house.wait(200);
        if (vanishes)
            house.chip().vanish();
        house.close("vn1");
        house.close("vn0");
        if (vanishes)
            continue;
        ASSERT_EQ(0, house.open("vn0"));
        EXPECT_TRUE(house.join(house.phone));
        EXPECT_EQ(0u, house.pAd->WifiSysInfo.PeerRemovalNum);
    }
}
