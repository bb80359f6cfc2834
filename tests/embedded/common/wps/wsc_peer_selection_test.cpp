// Which station or registrar may begin a WPS exchange, and how an exchange ends. However it ends, the next station can
// begin.
#include "tests/fixtures/wps_daemon.h"
#include "tests/fixtures/wps_testbed.h"

using air::WpsPeer;

// Messages of an external registrar. It is ready for any station with a PIN, ready for only one station, or no longer
// ready.
static const Bytes READY = parseHex("10 4A 00 01 10 10 41 00 01 01 10 12 00 02 00 00 10 53 00 02 00 08"),
                   READY_FOR_ONE = READY + parseHex("10 49 00 0E 00 37 2A 00 01 20 01 06 02 DD 00 00 00 09"),
                   NOT_READY = parseHex("10 41 00 01 00");

static WpsPeer make_external_registrar()
{
    return {WpsPeer::Role::Registrar, WpsPeer::Place::Station, WpsTestbed::PIN, {.ssid = "ci", .key = "open sesame"}};
}

// --- which peer may begin --------------------------------------------------------------------------------------------
// A television on the same channel sends probe requests with a WPS element from time to time. They must not block
// another station.
TEST(WpsPeerSelection, ProbingStationDoesNotBlockEnrollee)
{
    WpsTestbed testbed;
    Station &tv = testbed.station("tv");
    tv.tuneTo(testbed.qchip.state.bands[0].control_channel);
    const air::Address bssid = testbed.stack("vn0").address();
    const Bytes probe = air::header(air::PROBE_REQUEST, 0, {bssid, tv.address(), bssid}) +
                        parseHex("00 02 63 69 01 04 82 84 8B 96 DD 14 00 50 F2 04 10 4A 00 01 10 10 3A 00 01 01"
                                 "10 12 00 02 00 00");
    tv.sendRawFrame(probe);
    testbed.wait(1000);
    testbed.startWpsPin();
    const WpsPeer &sta = testbed.runWpsEnrollee("guest", WpsTestbed::PIN, 99, 0);
    for (u32 i = 0; i < 5; i++) {
        tv.sendRawFrame(probe);
        testbed.wait(2000);
    }
    EXPECT_TRUE(sta.finished);
}

// While a station is in its WPS exchange, no other station can begin one. M5 is lost once, so that the exchange lasts
// long enough.
TEST(WpsPeerSelection, SecondStationDoesNotInterruptExchange)
{
    WpsTestbed testbed;
    testbed.startWpsPin();
    testbed.loseFrameOnce(parseHex("10 22 00 01 09"));
    const WpsPeer &sta = testbed.runWpsEnrollee("guest", WpsTestbed::PIN, 99, 1000);
    EXPECT_FALSE(sta.finished);
    EXPECT_TRUE(testbed.runWpsEnrollee("tv", "22222220", 99, 10'000).receivedMessages.empty());
    EXPECT_TRUE(sta.finished);
}

// An external registrar announces that it waits for one particular station, but this station never comes. Another
// station can begin at once.
TEST(WpsPeerSelection, AbsentAuthorizedStationDoesNotBlockOthers)
{
    WpsTestbed testbed;
    WpsDaemon daemon(testbed, "vn0");
    WpsPeer laptop = make_external_registrar();
    EXPECT_EQ(0, daemon.set(WpsDaemon::SELECTED_REGISTRAR, READY_FOR_ONE));
    const WpsPeer &sta = testbed.runWpsEnrollee("guest", WpsTestbed::PIN, 99, 1000);
    daemon.relayWpsMessages(laptop);
    EXPECT_TRUE(sta.finished);
}

// A station joins by push button. Before or during its WPS exchange, an external registrar announces that it waits for
// another station. The exchange must continue. M3 is lost once, so that the exchange lasts long enough.
TEST(WpsPeerSelection, ExternalRegistrarDoesNotInterruptPbcExchange)
{
    for (const bool has_begun : {false, true}) {
        SCOPED_TRACE(has_begun);
        WpsTestbed testbed;
        WpsDaemon daemon(testbed, "vn0");
        testbed.startPushButton();
        if (!has_begun)
            daemon.set(WpsDaemon::SELECTED_REGISTRAR, READY_FOR_ONE);
        testbed.loseFrameOnce(parseHex("10 22 00 01 07"));
        const WpsPeer &sta = testbed.runWpsEnrollee("guest", "");
        EXPECT_FALSE(sta.finished);
        EXPECT_EQ(0, daemon.set(WpsDaemon::SELECTED_REGISTRAR, READY_FOR_ONE));
        testbed.wait(10'000);
        EXPECT_TRUE(sta.finished);
    }
}

// During a WPS exchange, an external registrar sends its identity, or a message for a station that has left. The
// exchange must continue. M5 is lost once, so that the exchange lasts long enough.
TEST(WpsPeerSelection, UnrelatedDaemonMessagesDoNotDisturbExchange)
{
    const Bytes nonces = parseHex("10 1A 00 10") + Bytes(16, 0x77) + parseHex("10 39 00 10") + Bytes(16, 0x78);
    for (const u8 message : {0, 5, 8, 14}) { // 0: the registrar sends its identity
        SCOPED_TRACE(u32(message));
        WpsTestbed testbed;
        WpsDaemon daemon(testbed, "vn0");
        testbed.startPushButton();
        daemon.sendRegistrarIdentity();
        testbed.wait(100);
        EXPECT_EQ(WSC_STATUS_TRIGGERED, testbed.wsc.WscStatus) << "it still waits for its guest";
        testbed.loseFrameOnce(parseHex("10 22 00 01 09"));
        const WpsPeer &sta = testbed.runWpsEnrollee("guest", "");
        EXPECT_FALSE(sta.finished);
        EXPECT_EQ(0, message ? daemon.sendMessage(parseHex("10 4A 00 01 10 10 22 00 01") + Bytes{message} + nonces)
                             : daemon.sendRegistrarIdentity());
        testbed.wait(5000);
        EXPECT_TRUE(sta.finished);
    }
}

// The access point has sent its own M1 to an external registrar. The registrar answers this M1 late: a station has
// begun an exchange, which the access point relays to the registrar. The relayed exchange must continue.
TEST(WpsPeerSelection, LateAnswerToOwnM1DoesNotEndRelayedExchange)
{
    for (const u8 message : {5, 6}) { // M2, M2D
        SCOPED_TRACE(u32(message));
        WpsTestbed testbed(WpsTestbed::wpsProfile("WscConfMode=3\nWscConfStatus=2\n"));
        WpsDaemon daemon(testbed, "vn0");
        EXPECT_EQ(0, daemon.sendRegistrarIdentity());
        testbed.wait(100);
        const Bytes m1 = daemon.receivedMessages().back().data, nonce_type = parseHex("10 1A 00 10");
        const auto nonce = std::ranges::search(m1, nonce_type).begin();
        ASSERT_NE(m1.end(), nonce);
        const WpsPeer &sta = testbed.runWpsEnrollee("guest", WpsTestbed::PIN, 99, 1000);
        EXPECT_EQ(0, daemon.sendMessage(parseHex("10 4A 00 01 10 10 22 00 01") + Bytes{message} +
                                        Bytes(nonce, nonce + 20) + parseHex("10 39 00 10") + Bytes(16, 0x78)));
        testbed.wait(100);
        WpsPeer laptop = make_external_registrar();
        daemon.relayWpsMessages(laptop);
        EXPECT_TRUE(sta.finished);
    }
}

// An external registrar begins an exchange and falls silent. The status must then be "triggered" again: a program that
// reads another status would push the button again, or end WPS.
TEST(WpsPeerSelection, SilentExternalRegistrarLeavesWindowOpen)
{
    WpsTestbed testbed;
    WpsDaemon daemon(testbed, "vn0");
    WpsPeer laptop(WpsPeer::Role::Registrar, WpsPeer::Place::Station, testbed.accessPointPin());
    laptop.quirks.silent_from = 4;
    testbed.startPushButton();
    EXPECT_EQ(0, daemon.sendRegistrarIdentity());
    daemon.relayWpsMessages(laptop, 1);
    testbed.wait(20'000);
    EXPECT_EQ(WSC_STATUS_TRIGGERED, testbed.wsc.WscStatus);
    EXPECT_TRUE(testbed.runWpsEnrollee("guest", "").finished);
}

// A station or another registrar comes during the exchange of an external registrar, and must not interrupt it. The
// access point disconnects them, and they can try again later.
TEST(WpsPeerSelection, StationDoesNotInterruptExternalRegistrar)
{
    for (const bool is_guest : {true, false}) {
        SCOPED_TRACE(is_guest);
        WpsTestbed testbed;
        WpsDaemon daemon(testbed, "vn0");
        daemon.reply_delay_ms = 1000;
        WpsPeer laptop(WpsPeer::Role::Registrar, WpsPeer::Place::Station, testbed.accessPointPin());
        Station &sta = testbed.station("phone");
        sta.supplicant = is_guest ? std::make_unique<air::WpsSupplicant>()
                                  : std::make_unique<air::WpsSupplicant>("99999999", air::Credential{.ssid = "mine"});
        testbed.air.fate = [&, has_come = false](const air::Frame &) mutable {
            if (testbed.wsc.bUPnPExchangeActive && !std::exchange(has_come, true))
                sta.startJoin("ci");
            return air::Fate::Arrives;
        };
        EXPECT_EQ(0, daemon.sendRegistrarIdentity());
        daemon.relayWpsMessages(laptop, 1);
        EXPECT_TRUE(laptop.learned);
        testbed.wait(7000);
        EXPECT_EQ(Station::State::Away, sta.state());
    }
}

// A phone has requested a registrar, and has left. The next peer must get the full timeout, so that M1 may be lost
// once.
TEST(WpsPeerSelection, NextPeerGetsFullMessageTimeout)
{
    WpsTestbed testbed;
    testbed.runWpsEnrollee("phone", WpsTestbed::PIN, 99, 1000);
    testbed.station("phone").deauthenticate();
    testbed.wait(12'000);
    testbed.loseFrameOnce(parseHex("10 22 00 01 04"));
    EXPECT_TRUE(
        testbed.runWpsRegistrar(testbed.accessPointPin(), {.ssid = "new", .key = "a new passphrase"}, 10'000).finished);
}

// --- how an exchange ends --------------------------------------------------------------------------------------------
// An exchange may end in many ways, after M4, M6 or M8. The station is then disconnected, and the next one can begin.
// M4 and M6 each disclose half of the PIN. If the exchange ends after M6, before M7 proves that the station knew the
// PIN, the PIN is refused from then on. After M8, the network keeps the key that was sent to the station, unless the
// station answers with a NACK.
struct End {
    const char *name;
    void (*happens)(WpsTestbed &, Station &sta);
    u32 begins_at = 0; // ms after the PIN was set
};
static void PrintTo(const End &end, std::ostream *out) { *out << end.name; }

struct WpsExchangeEnd : testing::TestWithParam<End> {};

// Sends a NACK with the error "setup locked" and nonces of zeros.
static void send_forged_nack(WpsTestbed &, Station &sta)
{
    const Bytes zeros(16), packet = parseHex("01 00 00 40 02 05 00 40 FE 00 37 2A 00 00 00 01 03 00 10 4A 00 01 10"
                                             "10 22 00 01 0E 10 1A 00 10") +
                                    zeros + parseHex("10 39 00 10") + zeros + parseHex("10 09 00 02 00 0F");
    sta.send(air::buildEthernetFrame(sta.accessPoint(), sta.address(), air::EAPOL, packet));
}

// Sends a DONE with the nonces of another exchange, and then nothing for 20 s.
static void send_done_with_wrong_nonces(WpsTestbed &testbed, Station &sta)
{
    const Bytes nonce(16, 0x77),
        packet = parseHex("01 00 00 40 02 05 00 40 FE 00 37 2A 00 00 00 01 05 00 10 4A 00 01 10"
                          "10 22 00 01 0F 10 1A 00 10") +
                 nonce + parseHex("10 39 00 10") + nonce;
    sta.send(air::buildEthernetFrame(sta.accessPoint(), sta.address(), air::EAPOL, packet));
    testbed.wait(20'000);
}

static const End ends[] = {
    {"Silence", [](WpsTestbed &testbed, Station &) { testbed.wait(20'000); }},
    {"SilenceBehindAnothersEnd", send_done_with_wrong_nonces},
    {"Farewell", [](WpsTestbed &, Station &sta) { sta.deauthenticate(); }},
    {"NewAssociation",
     [](WpsTestbed &, Station &sta) {
         sta.supplicant = nullptr;
         sta.join("ci");
         sta.leave();
     }},
    {"Refusal", send_forged_nack},
    {"Stop", [](WpsTestbed &testbed, Station &) { testbed.runSetCommands({"WscStop"}); }},
    {"Off",
     [](WpsTestbed &testbed, Station &) {
         testbed.runSetCommands({"WscConfMode=0", "WscConfMode=7"});
     }},
    {"Hidden",
     [](WpsTestbed &testbed, Station &) {
         testbed.runSetCommands({"HideSSID=1"});
         testbed.wait(1000);
         testbed.runSetCommands({"HideSSID=0", "WscConfMode=7"});
     }},
    {"NewRun", [](WpsTestbed &testbed, Station &) { testbed.startPushButton(); }},
    {"TwoMinutes", [](WpsTestbed &testbed, Station &) { testbed.wait(3000); }, 117'000},
    {"RestartOfTheBand", [](WpsTestbed &testbed, Station &) { testbed.runSetCommands({"SSID=other"}, "vn1"); }},
    {"Closed",
     [](WpsTestbed &testbed, Station &) {
         testbed.close("vn0");
         EXPECT_EQ(0, testbed.open("vn0"));
     }},
    {"CardOff",
     [](WpsTestbed &testbed, Station &) {
         testbed.close("vn1"), testbed.close("vn0");
         EXPECT_EQ(0, testbed.open("vn0") | testbed.open("vn1"));
     }},
};

TEST_P(WpsExchangeEnd, NextStationCanEnroll)
{
    for (const u8 last : {4, 6, 8}) {
        SCOPED_TRACE("after message " + std::to_string(last));
        WpsTestbed testbed(
            "BssidNum=2\nSSID=ci;other\nAuthMode=WPA2PSK;WPA2PSK\nEncrypType=AES;AES\nWPAPSK1=from the box\n"
            "WPAPSK2=other key\nWscConfMode=7;0\nWscConfStatus=1;2\n",
            {"vn0", "vn1"});
        testbed.startWpsPin();
        testbed.wait(GetParam().begins_at);
        const u8 done = 11, silent_from = last == 8 ? done : u8(last + 1);
        const WpsPeer &partner = testbed.runWpsEnrollee("guest", WpsTestbed::PIN, silent_from, 1000);
        const auto learned = partner.learned;
        EXPECT_EQ(last, partner.receivedMessages.back());
        Station &sta = testbed.station("guest");
        GetParam().happens(testbed, sta);
        testbed.wait(2000);
        EXPECT_EQ(Station::State::Away, sta.state());

        testbed.wait(5000);
        const bool is_pushed = testbed.wsc.bWscTrigger && testbed.wsc.WscMode == WSC_PBC_MODE;
        if (last == 6 && !is_pushed) {
            EXPECT_FALSE(testbed.runWpsEnrollee("guest", WpsTestbed::PIN).learned);
            sta.deauthenticate();
        }
        const bool has_received_settings = last == 8 && GetParam().happens != send_forged_nack;
        EXPECT_FALSE(has_received_settings && testbed.wsc.WscStatus == WSC_STATUS_SENT_M8) << "it is over";
        if (!is_pushed)
            testbed.startPushButton();
        const auto next = air::joinByWps(testbed.station("tv"), "ci");
        ASSERT_TRUE(next);
        EXPECT_EQ(has_received_settings, learned && learned->key == next->key);
    }
}
INSTANTIATE_TEST_SUITE_P(By, WpsExchangeEnd, testing::ValuesIn(ends), [](const auto &info) { return info.param.name; });

// A phone begins WPS before the user has entered the phone's PIN. When the PIN is set, the access point disconnects the
// phone, so that it begins again.
TEST(WpsPeerSelection, EarlyStationIsDisconnectedOncePinIsSet)
{
    WpsTestbed testbed;
    testbed.runWpsEnrollee("phone", WpsTestbed::PIN);
    testbed.startWpsPin();
    testbed.wait(2000);
    EXPECT_EQ(Station::State::Away, testbed.station("phone").state());
    EXPECT_TRUE(testbed.runWpsEnrollee("phone", WpsTestbed::PIN).finished);
}

// An external registrar is in an exchange with a station, which falls silent. The next station must be able to begin.
TEST(WpsPeerSelection, SilentStationDoesNotBlockExternalRegistrar)
{
    WpsTestbed testbed;
    bool falls_silent = true;
    testbed.air.fate = [&](const air::Frame &frame) {
        const bool is_message_5 = WpsTestbed::contains(frame.bytes, parseHex("10 22 00 01 09"));
        return falls_silent && is_message_5 ? air::Fate::IsLost : air::Fate::Arrives;
    };
    for (const char *name : {"phone", "tv"}) {
        WpsDaemon daemon(testbed, "vn0");
        WpsPeer laptop = make_external_registrar();
        daemon.receivedMessages();
        const WpsPeer &sta = testbed.runWpsEnrollee(name, WpsTestbed::PIN, 99, 1000);
        daemon.relayWpsMessages(laptop);
        testbed.wait(60'000);
        EXPECT_EQ(!std::exchange(falls_silent, false), sta.finished);
    }
}

// A phone's search by push button keeps external registrars from using the push button, but only for two minutes.
TEST(WpsPeerSelection, ExternalRegistrarMayUsePushButtonTwoMinutesAfterPhone)
{
    WpsTestbed testbed(WpsTestbed::wpsProfile("WscConfMode=7\nWscConfStatus=1\n"));
    Station &phone = testbed.station("phone");
    phone.supplicant = std::make_unique<air::WpsSupplicant>("");
    phone.startJoin("nowhere");
    testbed.wait(3000);
    phone.tuneTo(0);
    testbed.wait(180'000);
    WpsDaemon daemon(testbed, "vn0");
    WpsPeer laptop(WpsPeer::Role::Registrar, WpsPeer::Place::Station, "", {.ssid = "new", .key = "a new passphrase"});
    testbed.startPushButton();
    EXPECT_EQ(0, daemon.sendRegistrarIdentity());
    daemon.relayWpsMessages(laptop, 1);
    EXPECT_TRUE(laptop.learned);
}

// --- what beacons announce during a WPS window -----------------------------------------------------------------------
// Stations look for a beacon that announces an active registrar, by push button or PIN. The beacon must do so until the
// WPS window closes, whatever other devices do.
TEST(WpsPeerSelection, BeaconAnnouncesWindowDespiteLockOrSilentStation)
{
    enum { FALLS_SILENT, IS_LOCKED, GIVES_UP, IS_READY_TOO };
    for (const auto &[is_button, deed] : std::vector<std::pair<bool, int>>{{true, FALLS_SILENT},
                                                                           {true, IS_LOCKED},
                                                                           {true, GIVES_UP},
                                                                           {true, IS_READY_TOO},
                                                                           {false, FALLS_SILENT},
                                                                           {false, IS_LOCKED}}) {
        SCOPED_TRACE(std::to_string(is_button) + " " + std::to_string(deed));
        WpsTestbed testbed;
        WpsDaemon daemon(testbed, "vn0");
        if (is_button)
            testbed.startPushButton();
        else
            EXPECT_EQ(0, daemon.set(WpsDaemon::SELECTED_REGISTRAR, READY));
        if (deed == FALLS_SILENT)
            testbed.runWpsEnrollee("stranger", "", 1, 20'000);
        else if (deed == IS_LOCKED)
            testbed.runSetCommands({"WscSetupLock=1"});
        else
            EXPECT_EQ(0, daemon.set(WpsDaemon::SELECTED_REGISTRAR, deed == GIVES_UP ? NOT_READY : READY));
        Station &ear = testbed.station("ear");
        ear.tuneTo(testbed.qchip.state.bands[0].control_channel);
        testbed.wait(250);
        EXPECT_TRUE(WpsTestbed::contains(ear.beacons[testbed.stack("vn0").address()].bytes,
                                         parseHex("10 41 00 01 01 10 12 00 02 00") + Bytes{u8(is_button ? 4 : 0)}));
    }
}

// While an external registrar waits for a station with a pushed button, the beacon must announce the registrar. Another
// registrar, which begins an exchange and falls silent, must not end this announcement.
TEST(WpsPeerSelection, ExternalRegistrarStaysAnnouncedWhenAnotherFallsSilent)
{
    // In the first three cases, the other registrar is a station, and the external registrar begins to wait before,
    // during or after the station's WPS exchange. With BESIDE_ANOTHER, both are external registrars.
    enum { BEFORE_HIM, MEANWHILE, AFTER_HIM, BESIDE_ANOTHER };
    for (const int when : {BEFORE_HIM, MEANWHILE, AFTER_HIM, BESIDE_ANOTHER}) {
        SCOPED_TRACE(when);
        WpsTestbed testbed;
        WpsDaemon daemon(testbed, "vn0");
        const Bytes by_button = parseHex("10 41 00 01 01 10 12 00 02 00 04");
        const auto select = [&] {
            EXPECT_EQ(0, daemon.set(WpsDaemon::SELECTED_REGISTRAR, parseHex("10 4A 00 01 10") + by_button));
        };
        if (when == BEFORE_HIM)
            select();
        auto foreign_sta = std::make_unique<air::WpsSupplicant>("99999999", air::Credential{.ssid = "mine"});
        foreign_sta->partner.quirks.silent_from = 4;
        if (when == BESIDE_ANOTHER) {
            EXPECT_EQ(0, daemon.sendRegistrarIdentity());
            daemon.relayWpsMessages(foreign_sta->partner, 1);
        } else {
            testbed.runWpsPeer("stranger", std::move(foreign_sta));
        }
        if (when == AFTER_HIM) {
            testbed.station("stranger").deauthenticate();
            testbed.wait(20'000);
        }
        if (when != BEFORE_HIM)
            select();
        if (when == MEANWHILE || when == BESIDE_ANOTHER)
            testbed.wait(20'000);
        Station &ear = testbed.station("ear");
        ear.tuneTo(testbed.qchip.state.bands[0].control_channel);
        testbed.wait(250);
        EXPECT_TRUE(WpsTestbed::contains(ear.beacons[testbed.stack("vn0").address()].bytes, by_button));
        EXPECT_EQ(0, daemon.set(WpsDaemon::SELECTED_REGISTRAR, NOT_READY));
        testbed.wait(121'000);
        EXPECT_FALSE(announcesRegistrar(testbed.wsc)) << "the stranger's run is over, too";
    }
}

// An external registrar has admitted a station by push button. The next push must admit the next station.
TEST(WpsPeerSelection, PushButtonAfterExternalRegistrarAdmitsNextStation)
{
    WpsTestbed testbed;
    WpsDaemon daemon(testbed, "vn0");
    WpsPeer laptop = make_external_registrar();
    laptop.pin = "";
    const WpsPeer &sta = testbed.runWpsEnrollee("guest", "", 99, 1000);
    daemon.relayWpsMessages(laptop);
    EXPECT_TRUE(sta.finished);
    EXPECT_EQ(WSC_STATUS_CONFIGURED, testbed.wsc.WscStatus);
    testbed.startPushButton();
    EXPECT_TRUE(testbed.runWpsEnrollee("next", "").finished);
}
