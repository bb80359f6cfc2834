// Tests the removal of stations. The driver leaves a station's record and key in the chip until the chip has sent its
// frames for the station, or has sent none of them for five seconds. Without the key, the chip would send the frames
// unencrypted.
#include "tests/embedded/ap/client/root_ap_testbed.h"
#include "tests/fixtures/radar_testbed.h"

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

struct OpenAndWpa2Networks : Testbed {
    Station &phone = station("phone");

    explicit OpenAndWpa2Networks(const std::string &profile = kTwoNetworksProfile) : Testbed(profile)
    {
        EXPECT_EQ(0, open("vn0") | open("vn1"));
    }
    bool join(Station &who)
    {
        who.supplicant = std::make_unique<Passphrase>(kPassphrase);
        return who.join("ci");
    }
    // Makes the chip slow: it sends a frame only every 20 ms. Its probe responses come too late for a short scan, so
    // the phone listens on the channel until it receives a beacon.
    void slowDownTx()
    {
        qchip.data->air_us = 20'000;
        qchip.data->max_frames_at_once = 1;
        phone.behaviour.channels.assign(10, phone.channel());
    }
    bool joinAndSleep(Station &who)
    {
        const bool joined = join(who);
        who.doze();
        wait(5);
        return joined;
    }
    bool disconnectStation(const Station &who) { return set("vn0", "DisConnectSta=" + name(who.address())) == 0; }
    u32 countUsedTokens() const { return CT_TOKEN_NUM - pAd->PktTokenCtrl->TxTokenQue.list->FreeTokenNum; }
    u64 measureCloseMs(const char *device)
    {
        const u64 before = chip().now();
        close(device);
        return (chip().now() - before) / 1000;
    }
};

// Counts the texts that the card sends unencrypted. Frames without a text don't count.
struct PlaintextCounter {
    Testbed &testbed;
    u32 in_clear = 0;
    explicit PlaintextCounter(Testbed &its) : testbed(its)
    {
        testbed.air.tap = [this](const Frame &frame) {
            in_clear += frame.tuned && !frame.key && frame.carriesData() && frame.body().size() > 8 &&
                        getNet16(frame.body(), 6) == TEST_ETHERTYPE;
        };
    }
    ~PlaintextCounter()
    {
        testbed.air.tap = nullptr;
        // in_clear counts the unencrypted frames, so the air watcher need not report them, too
        testbed.air.watcher.violations.clear();
    }
};

// Sends a deauthentication from a device that is not associated, under the address "from".
void sendForgedDeauth(Testbed &testbed, const Address &to, const Address &from, const Address &bssid, u8 channel)
{
    Bytes deauth = header(DEAUTHENTICATION, 0, {to, from, bssid}, 0x7770);
    add16(deauth, 3);
    Station &foreign = testbed.station("stranger");
    foreign.tuneTo(channel);
    foreign.sendRawFrame(deauth);
}

} // namespace

// A station is removed while the chip still holds frames for it. An attacker can choose the moment, with a forged
// deauthentication.
TEST(StationRemoval, KeyStaysUntilTheLastFrameIsSent)
{
    const struct {
        const char *what;
        std::function<void(OpenAndWpa2Networks &)> happens;
        bool closes = false, to_all = false;
    } cases[] = {
        {"it says farewell", [](OpenAndWpa2Networks &testbed) { testbed.phone.deauthenticate(); }},
        {"it hears slowly, and comes back after the 256th key of its stay",
         [](OpenAndWpa2Networks &testbed) {
             Station &phone = testbed.phone;
             phone.deauthenticate();
             testbed.wait(2000);
             phone.startJoin("ci");
             testbed.kernel.runUntil([&] { return phone.state() == Station::State::Associated; }, 1'000'000);
             MacTableLookup(testbed.pAd, phone.address().data())->SecConfig.KeysSent = 255;
             testbed.wait(500);
             testbed.qchip.data->max_frames_at_once = 1;
             const Address own = testbed.stack("vn0").address();
             for (u32 i = 0; i < 100; i++)
                 testbed.kernel.send("vn0", buildEthernetFrame(phone.address(), own, "secret"));
             const Address ap = phone.accessPoint();
             const u8 channel = phone.channel();
             phone.deauthenticate();
             phone.startReassociation(ap, channel);
             testbed.wait(1500);
         },
         true},
        {"a stranger says so in its name",
         [](OpenAndWpa2Networks &testbed) {
             const Station &phone = testbed.phone;
             sendForgedDeauth(testbed, phone.accessPoint(), phone.address(), phone.accessPoint(), phone.channel());
         }},
        {"it is sent away", [](OpenAndWpa2Networks &testbed) { testbed.disconnectStation(testbed.phone); }},
        {"its band restarts", [](OpenAndWpa2Networks &testbed) { testbed.set("vn1", "SSID=visitors"); }},
        {"its network closes", [](OpenAndWpa2Networks &testbed) { testbed.close("vn0"); }, true},
        {"its network closes, and the frames are for all", [](OpenAndWpa2Networks &testbed) { testbed.close("vn0"); },
         true, true},
        {"its network closes, and the radio is elsewhere: the answer to a survey was lost",
         [](OpenAndWpa2Networks &testbed) {
             testbed.set("vn1", "SiteSurvey=");
             testbed.wait(60);
             testbed.qchip.firmware->setReplyQuirk(EXT_CMD_ID_CHANNEL_SWITCH, {.times = 1, .mute = true});
             testbed.wait(200);
             testbed.close("vn0");
             testbed.wait(6000);
         },
         true},
        {"it hears slowly, and its network closes as it comes back",
         [](OpenAndWpa2Networks &testbed) {
             testbed.qchip.data->max_frames_at_once = 1;
             testbed.phone.deauthenticate();
             testbed.phone.startJoin("ci");
             testbed.wait(40);
             testbed.close("vn0");
             testbed.wait(1500);
         },
         true},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.what);
        OpenAndWpa2Networks testbed;
        ASSERT_TRUE(testbed.join(testbed.phone));
        testbed.wait(500);
        const PlaintextCounter plaintext(testbed);
        testbed.qchip.data->air_us = 10'000; // each frame waits 10 ms, as on a busy channel
        const Address to = c.to_all ? BROADCAST_ADDRESS : testbed.phone.address(), own = testbed.stack("vn0").address();
        for (u32 i = 0; i < 100; i++)
            testbed.kernel.send("vn0", buildEthernetFrame(to, own, "secret"));
        c.happens(testbed);
        EXPECT_TRUE(c.closes || testbed.join(testbed.phone) || testbed.join(testbed.phone))
            << "it may come back at once";
        testbed.wait(100);
        EXPECT_EQ(0u, plaintext.in_clear);
    }
}

// A WPA2 network closes while a network without encryption stays up. Each frame takes 30 ms on the air, and the driver
// has given the chip as many frames of both networks as it may.
TEST(StationRemoval, GroupFramesStayEncryptedWhileTheirBssCloses)
{
    OpenAndWpa2Networks testbed;
    ASSERT_TRUE(testbed.join(testbed.phone));
    ASSERT_TRUE(testbed.station("tablet").join("guests"));
    testbed.wait(500);
    const Address own = testbed.stack("vn0").address();
    u32 in_clear = 0;
    testbed.air.tap = [&](const Frame &frame) {
        in_clear += frame.carriesData() && !frame.key && frame.address(2) == own;
    };
    testbed.qchip.data->air_us = 30'000;
    testbed.qchip.data->max_frames_at_once = 1;
    for (u32 i = 0; i < 1000; i++)
        for (const char *device : {"vn0", "vn1"})
            testbed.kernel.send(device,
                                buildEthernetFrame(BROADCAST_ADDRESS, testbed.stack(device).address(), "secret"));
    EXPECT_LT(140u, testbed.countUsedTokens());
    testbed.close("vn0");
    testbed.wait(5000);
    testbed.air.tap = nullptr;
    EXPECT_EQ(0u, in_clear);
}

TEST(StationRemoval, StationRecordEndsBeforeItsBss)
{
    OpenAndWpa2Networks testbed;
    const chip::State &state = testbed.qchip.state;
    u32 without_bss = 0;
    testbed.qchip.firmware->watcher = [&](const chip::Command &) {
        for (const chip::Station &record : state.stations)
            without_bss += record.known && record.address == testbed.phone.address() && !state.bsses[record.bss].active;
    };
    ASSERT_TRUE(testbed.join(testbed.phone));
    EXPECT_EQ(0, testbed.set("vn1", "SSID=visitors")); // restarts the band
    ASSERT_TRUE(testbed.join(testbed.phone));
    testbed.close("vn0");
    testbed.wait(1000);
    EXPECT_EQ(0u, without_bss);
}

// The station is far away, so that each frame takes long to send.
TEST(StationRemoval, SlowStationsRecordStaysUntilItsFramesAreSent)
{
    const std::function<void(OpenAndWpa2Networks &)> cases[] = {
        [](OpenAndWpa2Networks &testbed) { testbed.phone.deauthenticate(); },
        [](OpenAndWpa2Networks &testbed) { testbed.set("vn0", "SSID=visitors"); },
        [](OpenAndWpa2Networks &testbed) { testbed.close("vn1"); },
        [](OpenAndWpa2Networks &testbed) { testbed.set("vn0", "ATE=ATESTART"); },
    };
    for (const auto &ends : cases) {
        OpenAndWpa2Networks testbed(
            "BssidNum=2\nSSID1=ci\nSSID2=guests\nAuthMode=WPA2PSK\nEncrypType=AES\nWPAPSK1=open sesame\n"
            "WPAPSK2=open sesame\n");
        testbed.phone.supplicant = std::make_unique<Passphrase>(kPassphrase);
        ASSERT_TRUE(testbed.phone.join("guests"));
        testbed.wait(500);
        const PlaintextCounter plaintext(testbed);
        testbed.qchip.data->air_us = 12'000;
        testbed.qchip.data->max_frames_at_once = 1;
        for (u32 i = 0; i < 700; i++)
            testbed.kernel.send("vn1",
                                buildEthernetFrame(testbed.phone.address(), testbed.stack("vn1").address(), "secret"));
        SCOPED_TRACE(&ends - cases);
        const u64 before = testbed.chip().now();
        ends(testbed);
        EXPECT_GT(3'100'000u, testbed.chip().now() - before) << "while nobody else is served";
        testbed.wait(12'000);
        testbed.set("vn0", "ATE=ATESTOP"); // ends test mode in the case that has started it
        testbed.wait(200);
        EXPECT_EQ(0u, plaintext.in_clear);
        EXPECT_EQ(0u, testbed.pAd->WifiSysInfo.PeerRemovalNum);
    }
}

TEST(StationRemoval, RootApRecordStaysUntilItsFramesAreSent)
{
    for (const bool link_closes : {false, true}) {
        RootApTestbed testbed({.ssid = "next door", .passphrase = kPassphrase});
        ASSERT_TRUE(testbed.join());
        testbed.wait(1000);
        const PlaintextCounter plaintext(testbed);
        testbed.qchip.data->air_us = link_closes ? 10'000 : 60'000;
        testbed.qchip.data->max_frames_at_once = link_closes ? 1 : ~0u;
        for (u32 i = 0; i < (link_closes ? 500 : 20); i++)
            testbed.kernel.send("apcli0", buildEthernetFrame(RootApTestbed::ROOT, testbed.up.address(), "secret"));
        if (link_closes)
            testbed.close("apcli0");
        else
            sendForgedDeauth(testbed, testbed.up.address(), RootApTestbed::ROOT, RootApTestbed::ROOT, 36);
        testbed.wait(link_closes ? 7000 : 300);
        EXPECT_EQ(0u, plaintext.in_clear) << link_closes;
        EXPECT_EQ(0u, testbed.pAd->WifiSysInfo.PeerRemovalNum) << link_closes;
        EXPECT_TRUE(link_closes || testbed.waitUntilLinkUp()) << "and it joins again";
    }
}

// After radar, the chip sends no data until the CAC of the new channel ends, a minute later. The driver removes the
// stations before that.
TEST(StationRemoval, RecordStaysUntilTheCacAfterRadarEnds)
{
    RadarTestbed testbed("SSID=ci\nAuthMode=WPA2PSK\nEncrypType=AES\nWPAPSK=open sesame\nWirelessMode=14\n"
                         "IEEE80211H=1\nDfsEnable=1\nHT_BW=1\nVHT_BW=1\nHT_BSSCoexistence=0\nCountryRegionABand=7\n"
                         "RDRegion=FCC\nAutoChannelSkipList=36;40;44;48;149;153;157;161;165\nChannel=52\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.waitSeconds(70);
    Station &phone = testbed.station("phone");
    phone.supplicant = std::make_unique<Passphrase>(kPassphrase);
    ASSERT_TRUE(phone.join("ci"));
    testbed.wait(500);
    const PlaintextCounter plaintext(testbed);
    testbed.radar();
    for (u32 i = 0; i < 400; i++) {
        testbed.stack("vn0").send(phone.address(), "secret");
        testbed.wait(2);
    }
    testbed.waitSeconds(10);
    EXPECT_EQ(1u, testbed.pAd->WifiSysInfo.PeerRemovalNum);
    testbed.waitSeconds(60);
    EXPECT_EQ("", testbed.wrong);
    EXPECT_EQ(0u, testbed.pAd->WifiSysInfo.PeerRemovalNum);
    EXPECT_EQ(0u, plaintext.in_clear);
}

// A phone in power save wakes for beacons, and must then receive its deauthentication. Otherwise it would consider
// itself associated, and get no data before it sends a frame.
TEST(StationRemoval, SleepingStationReceivesItsDeauth)
{
    const struct {
        const char *what;
        std::function<void(OpenAndWpa2Networks &)> happens;
    } cases[] = {
        {"a command", [](OpenAndWpa2Networks &testbed) { testbed.disconnectStation(testbed.phone); }},
        {"a list",
         [](OpenAndWpa2Networks &testbed) {
             testbed.set("vn0", "ACLAddEntry=" + name(testbed.phone.address()));
             testbed.set("vn0", "AccessPolicy=2");
         }},
        {"eight silent minutes", [](OpenAndWpa2Networks &testbed) { testbed.wait(500'000); }},
        {"its band restarts", [](OpenAndWpa2Networks &testbed) { testbed.set("vn1", "SSID=visitors"); }},
        {"its band restarts, and somebody else is awake",
         [](OpenAndWpa2Networks &testbed) {
             testbed.join(testbed.station("tablet"));
             testbed.wait(40);
             testbed.set("vn1", "SSID=visitors");
         }},
        {"its band restarts while the chip recovers from an error",
         [](OpenAndWpa2Networks &testbed) {
             testbed.chip().recovery->start();
             testbed.wait(50);
             testbed.set("vn1", "SSID=visitors");
         }},
        {"its network closes", [](OpenAndWpa2Networks &testbed) { testbed.close("vn0"); }},
    };
    for (const auto &c : cases) {
        OpenAndWpa2Networks testbed;
        ASSERT_TRUE(testbed.joinAndSleep(testbed.phone));
        testbed.wait(200);
        c.happens(testbed);
        testbed.wait(2000);
        EXPECT_FALSE(testbed.phone.joined()) << c.what;
    }
}

// The station's battery is empty. After five seconds, its WCID and the tokens of its frames must be free again.
TEST(StationRemoval, StationThatNeverWakesIsRemovedAfterFiveSeconds)
{
    OpenAndWpa2Networks testbed;
    ASSERT_TRUE(testbed.joinAndSleep(testbed.phone));
    testbed.phone.leaveSilently();
    for (u32 i = 0; i < 10; i++)
        testbed.kernel.send("vn0",
                            buildEthernetFrame(testbed.phone.address(), testbed.stack("vn0").address(), "later"));
    testbed.wait(50);
    ASSERT_TRUE(testbed.disconnectStation(testbed.phone));
    const WTC_ENTRY &place = testbed.pAd->pHdevCfg->WcidCtrl.Entry[1];
    testbed.wait(4500);
    EXPECT_NE(WTC_STATE_FREE, place.State);
    EXPECT_EQ(11u, testbed.countUsedTokens()) << "with its farewell";
    testbed.wait(1000);
    EXPECT_EQ(WTC_STATE_FREE, place.State);
    EXPECT_EQ(0u, testbed.countUsedTokens());

    // The next station with this WCID receives frames, also while another station is associated.
    Station &tablet = testbed.station("tablet");
    ASSERT_TRUE(testbed.join(tablet) && testbed.join(testbed.station("laptop")));
    testbed.stack("vn0").send(tablet.address(), "welcome");
    testbed.wait(10);
    EXPECT_EQ(Texts{"welcome"}, tablet.receivedMessages());
}

TEST(StationRemoval, ThirtySleepingStationsDelayACloseByOneSecond)
{
    OpenAndWpa2Networks testbed("BssidNum=2\nSSID1=ci\nSSID2=guests\n");
    const u64 alone = testbed.measureCloseMs("vn1");
    for (u32 i = 0; i < 30; i++) {
        Station &who = testbed.station("sleeper " + std::to_string(i));
        ASSERT_TRUE(who.join("ci"));
        who.doze();
        testbed.wait(5);
        who.leaveSilently();
    }
    const u64 took = testbed.measureCloseMs("vn0"); // closing the last interface also stops the card
    EXPECT_LE(alone + 900, took);
    EXPECT_GE(alone + 2000, took);
}

// The user switches the phone's Wi-Fi off and on during a download. The chip still has to send frames for four seconds.
// The chip can't distinguish two records with the same address, so there must be only one.
TEST(StationRemoval, StationMayReassociateWhileOldFramesAreSent)
{
    OpenAndWpa2Networks testbed;
    ASSERT_TRUE(testbed.join(testbed.phone));
    testbed.wait(500);
    const PlaintextCounter plaintext(testbed);
    testbed.slowDownTx();
    for (u32 i = 0; i < 200; i++)
        testbed.kernel.send("vn0",
                            buildEthernetFrame(testbed.phone.address(), testbed.stack("vn0").address(), "secret"));
    testbed.phone.deauthenticate();
    testbed.phone.supplicant = std::make_unique<Passphrase>(kPassphrase);
    ASSERT_TRUE(testbed.phone.join("ci", 1000));
    EXPECT_LT(100u, testbed.countUsedTokens());
    EXPECT_EQ(1, std::ranges::count(testbed.qchip.state.stations, testbed.phone.address(), &chip::Station::address));
    testbed.wait(5000);
    EXPECT_EQ(0u, plaintext.in_clear);
    testbed.phone.receivedMessages();
    testbed.stack("vn0").send(testbed.phone.address(), "welcome");
    testbed.wait(50);
    EXPECT_EQ(Texts{"welcome"}, testbed.phone.receivedMessages());
}

// The user removes the encryption of the network during a download. The chip still has the old key, and would encrypt
// all further frames with it.
TEST(StationRemoval, UnencryptedReassociationWaitsForTheLastEncryptedFrame)
{
    OpenAndWpa2Networks testbed;
    ASSERT_TRUE(testbed.join(testbed.phone));
    testbed.wait(500);
    testbed.slowDownTx();
    for (u32 i = 0; i < 200; i++)
        testbed.kernel.send("vn0",
                            buildEthernetFrame(testbed.phone.address(), testbed.stack("vn0").address(), "secret"));
    ASSERT_EQ(0, testbed.set("vn0", "AuthMode=OPEN") | testbed.set("vn0", "EncrypType=NONE") |
                     testbed.set("vn0", "SSID=ci"));
    testbed.phone.leaveSilently();
    testbed.phone.supplicant = nullptr;
    EXPECT_FALSE(testbed.phone.join("ci"));
    testbed.wait(4000);
    ASSERT_TRUE(testbed.phone.join("ci"));
    testbed.stack("vn0").send(testbed.phone.address(), "welcome");
    testbed.wait(50);
    EXPECT_EQ(Texts{"welcome"}, testbed.phone.receivedMessages());
}

// The user switches the phone's Wi-Fi off and on while the chip still holds a frame for the phone.
TEST(StationRemoval, StationWithoutAKeyReassociatesAtOnce)
{
    OpenAndWpa2Networks testbed(kTwoNetworksProfile + "DBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nIEEE80211H=0\n");
    ASSERT_TRUE(testbed.phone.join("guests"));
    bool &is_held = testbed.qchip.firmware->asked.bands[1].silenced_by_radar;
    is_held = true;
    testbed.stack("vn1").send(testbed.phone.address(), "film");
    testbed.phone.deauthenticate();
    EXPECT_TRUE(testbed.phone.join("guests"));
    Station &tablet = testbed.station("tablet"); // gets the phone's former WCID
    ASSERT_TRUE(testbed.join(tablet));
    tablet.deauthenticate();
    EXPECT_TRUE(tablet.join("ci", 1000));
    is_held = false;
    testbed.qchip.data->scheduleSending();
}

// Stations are removed while the chip recovers from an error, which takes longer than the 3 s that the driver waits. If
// the chip kept a station's old record beside a new one, the station would receive nothing after it has joined again.
TEST(StationRemoval, StationsRejoinAfterRemovalDuringRecovery)
{
    for (const bool restarts : {false, true}) {
        OpenAndWpa2Networks testbed;
        Station &tablet = testbed.station("tablet");
        ASSERT_TRUE(testbed.join(testbed.phone) && testbed.join(tablet));
        chip::Recovery &recovery = *testbed.chip().recovery;
        recovery.silent_after = chip::Recovery::Stop;
        recovery.start();
        testbed.wait(500);
        restarts ? void(testbed.set("vn1", "SSID=visitors"))
                 : void(testbed.disconnectStation(testbed.phone) && testbed.disconnectStation(tablet));
        testbed.wait(4000);
        recovery.silent_after = chip::Recovery::None;
        recovery.start();
        testbed.wait(5000);
        for (Station *who : {&tablet, &testbed.phone}) { // each station gets the WCID that the other station had
            who->leaveSilently();
            ASSERT_TRUE(testbed.join(*who));
            testbed.wait(100); // The driver opens the port after message 4 of the handshake, once the chip has the key.
            testbed.stack("vn0").send(who->address(), "welcome");
            testbed.wait(10);
            EXPECT_EQ(Texts{"welcome"}, who->receivedMessages()) << restarts;
        }
    }
}

// The chip still holds a frame for a disconnected station, so the driver has not yet removed the station's record from
// the chip. When both interfaces have closed and one opens again, this removal must be over, and the station must be
// able to join. If the card itself is gone, closing must not wait for the frame.
TEST(StationRemoval, CloseOrCardRemovalEndsPendingRemovals)
{
    for (const bool vanishes : {false, true}) {
        OpenAndWpa2Networks testbed;
        ASSERT_TRUE(testbed.joinAndSleep(testbed.phone));
        testbed.phone.leaveSilently();
        ASSERT_TRUE(testbed.disconnectStation(testbed.phone));
        testbed.wait(200);
        if (vanishes) {
            testbed.chip().vanish();
            testbed.wait(5000); // the driver notices the card's removal when a command times out, after 3 s
        }
        testbed.close("vn1");
        const u64 took = testbed.measureCloseMs("vn0");
        if (vanishes) {
            EXPECT_GT(500u, took);
            continue;
        }
        ASSERT_EQ(0, testbed.open("vn0"));
        EXPECT_TRUE(testbed.join(testbed.phone));
        EXPECT_EQ(0u, testbed.pAd->WifiSysInfo.PeerRemovalNum);
    }
}
