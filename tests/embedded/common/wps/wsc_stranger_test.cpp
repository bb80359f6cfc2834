// An attacker without PIN and passphrase sends WPS messages in any order. The attacker must neither learn a PIN or the
// network's key, nor change anything for the user.
#include "tests/fixtures/wps_daemon.h"
#include "tests/fixtures/wps_testbed.h"
#include "tests/sweep/sweep.h"

#include <random>
#include <sstream>

namespace {

using air::WpsPeer;

// What the attacker sends. A message type without a flag is a short message, with only the type and nonces of zeros.
enum Step : u32 {
    M1 = 4,
    M2,
    M2D,
    M3,
    M4,
    M5,
    M6,
    M7,
    M8,
    ACK,
    NACK,
    DONE,
    REGISTRAR_IDENTITY = 0x22,
    ENROLLEE_IDENTITY,
    IDENTITY_REQUEST = 0x25,
    START,
    EAP_FAILURE,
    FRAGMENT_ACK,
    UNKNOWN = 0x77,
    WRONG_NONCE = 0x100,         // flag: nonces of WRONG_NONCE_BYTE instead of zeros
    FORGED = 0x200,              // flag: a complete message, with all keys that the attacker has learned
    WRONG_AUTHENTICATOR = 0x400, // flag, only with FORGED: the authenticator is wrong
    BEGIN = 0x800,               // EAPOL-Start
    AS_ENROLLEE,                 // EAP identities
    AS_REGISTRAR,
    ANSWER, // the right answer to the last message of the access point
    PAUSE,
};

struct Stranger final : air::Supplicant {
    explicit Stranger(const WSC_CTRL &its_wsc) : wsc(its_wsc) {}
    const WSC_CTRL &wsc;
    std::string proved_pin; // the PIN for which the access point has sent M4 or M6
    WpsPeer enrollee{WpsPeer::Role::Enrollee, WpsPeer::Place::Station, "00000000"},
        registrar{WpsPeer::Role::Registrar, WpsPeer::Place::Station, "00000000", {.ssid = "his", .key = "his own key"}};
    Bytes identity_request, last_frame; // EAPOL frames of the access point
    std::vector<u8> heard;              // types of the access point's messages M1 to M8, without retransmissions

    Bytes buildAssociationElements(const air::Station &) override
    {
        return parseHex("DD 0E 00 50 F2 04 10 4A 00 01 10 10 3A 00 01 01");
    }
    bool finished() const override { return false; }
    void handleEapol(air::Station &, std::span<const u8> ethernet) override
    {
        constexpr std::size_t eap_type_at = 8, op_code_at = 16;
        const Bytes frame(ethernet.begin() + 14, ethernet.end());
        const u8 type = typeOf(frame);
        if (frame.size() > eap_type_at && frame[eap_type_at] == 1)
            identity_request = frame;
        else if (frame.size() > op_code_at && frame[op_code_at] == 1) // WSC_START
            last_frame = frame;
        // Ignores retransmissions, and messages that the access point only relays: the test's daemon has sent them.
        if (type < M1 || type == M2D || type > M8 || messageOf(frame) == messageOf(last_frame) ||
            WpsTestbed::contains(frame, Bytes(16, WRONG_NONCE_BYTE)))
            return;
        last_frame = frame;
        heard.push_back(type);
        if (type == M4 || type == M6)
            proved_pin.assign(wsc.RegData.PIN, sizeof wsc.RegData.PIN);
    }
    static constexpr u8 WRONG_NONCE_BYTE = 0x11;
    static Bytes messageOf(const Bytes &frame)
    {
        return Bytes(frame.begin() + std::min<std::ptrdiff_t>(18, std::ssize(frame)), frame.end());
    }
    static u8 typeOf(const Bytes &frame) { return frame.size() > 27 ? frame[27] : u8{0}; }

    // Answers the frame, even if the peer has answered it before: a new EAP identifier makes it a new request.
    Bytes answerFrame(WpsPeer &peer, Bytes frame)
    {
        static u8 identifier;
        if (frame.size() > 5)
            frame[5] = ++identifier;
        return peer.answer(frame);
    }
    Bytes buildFrame(u32 step)
    {
        const u8 type = u8(step), last = typeOf(last_frame);
        const bool enrollee_speaks = last == M2 || last == M4 || last == M6 || last == M8 || !last;
        switch (step) {
        case BEGIN:
            return {1, 1, 0, 0};
        case AS_ENROLLEE:
            return answerFrame(enrollee, identity_request);
        case AS_REGISTRAR:
            return answerFrame(registrar, identity_request);
        case ANSWER:
            return answerFrame(enrollee_speaks ? enrollee : registrar, last_frame);
        }
        if (step & FORGED) {
            const bool by_enrollee = type == M1 || type == M3 || type == M5 || type == M7 || type == DONE;
            return (by_enrollee ? enrollee : registrar)
                .forgeMessage(type, step & WRONG_AUTHENTICATOR ? Bytes{} : messageOf(last_frame));
        }
        return parseHex("01 00 00 40 02 05 00 40 FE 00 37 2A 00 00 00 01 04 00") + buildShortMessage(step);
    }
    static Bytes buildShortMessage(u32 step)
    {
        const Bytes nonce(16, step & WRONG_NONCE ? WRONG_NONCE_BYTE : 0);
        return parseHex("10 4A 00 01 10 10 22 00 01") + Bytes{u8(step)} + parseHex("10 1A 00 10") + nonce +
               parseHex("10 39 00 10") + nonce;
    }
};

enum Window { NO_WINDOW, PIN_WINDOW, PBC_WINDOW };

struct StrangerTestbed : WpsTestbed {
    explicit StrangerTestbed(Window its_window, u32 its_roles = 7, bool is_open = false)
        : WpsTestbed((is_open ? "SSID=ci\n" : wpsProfile("")) + "WscConfMode=" + std::to_string(its_roles) +
                     "\nWscConfStatus=2\n"),
          window(its_window), roles(its_roles)
    {
        auto owned = std::make_unique<Stranger>(wsc);
        mind = owned.get();
        mind->enrollee.own = sta.address();
        sta.supplicant = std::move(owned);
    }
    const Window window;
    const u32 roles;
    air::Station &sta = station("stranger");
    Stranger *mind;

    void openWindow()
    {
        if (window != NO_WINDOW)
            window == PIN_WINDOW ? startWpsPin() : startPushButton();
    }
    void takeStep(u32 step)
    {
        if (sta.state() == air::Station::State::Away) {
            sta.startJoin("ci");
            wait(300);
            takeStep(BEGIN);
        }
        if (step == PAUSE)
            return wait(6000);
        if (const Bytes frame = mind->buildFrame(step); !frame.empty())
            sta.send(air::buildEthernetFrame(sta.accessPoint(), sta.address(), air::EAPOL, frame));
        wait(15);
    }

    // Returns the damage that the attacker has done, or an empty text. Once the access point has sent M4, it may close
    // the WPS window: the attacker may have tried to guess the PIN.
    std::string findDamage(bool is_window_open) const
    {
        static constexpr std::array<u8, 13> predecessors{0, 0, 0, 0, 0, 0, 0, M1, M2, M3, M4, M5, M6};
        const std::vector<u8> &heard = mind->heard;
        const u8 last = heard.empty() ? u8{0} : heard.back(),
                 before = heard.size() < 2 ? u8{0} : heard[heard.size() - 2];
        if (predecessors[last] && predecessors[last] != before)
            return "a message of another exchange";
        if (const std::string &pin = mind->proved_pin;
            !pin.empty() && (!is_window_open || pin != (window == PIN_WINDOW ? WpsTestbed::PIN : "00000000")))
            return "M4 with another PIN than that of the window";
        if (last == M7 || (last == M8 && window != PBC_WINDOW))
            return "settings of the network";
        if (wsc.WscConfMode != roles || wsc.WscConfStatus != WSC_CONF_STATUS_CONFIGURED ||
            wsc.WscUpdatePortCfgTimerRunning)
            return "other settings";
        if (std::ranges::count(heard, M4))
            return "";
        if (wsc.WscStatus == WSC_STATUS_CONFIGURED)
            return "success is reported to the user";
        const u32 mode = window == PBC_WINDOW ? WSC_PBC_MODE : WSC_PIN_MODE;
        const bool is_as_before = wsc.bWscTrigger && !wsc.bConfWithoutTrigger && wsc.WscMode == mode;
        return is_window_open && !is_as_before ? "the user's window is closed" : "";
    }
};

} // namespace

TEST(WpsStranger, AttackReachesNothing)
{
    const struct {
        const char *what;
        Window window;
        std::vector<u32> steps;
        u8 last_heard;        // type of the last message from the access point, which shows how far the attack came
        bool is_open = false; // the network has no encryption
    } attacks[] = {
        {"own M2 before M3 replaces the PIN", PIN_WINDOW, {AS_ENROLLEE, ANSWER, M2, ANSWER}, M4},
        {"the same with a push button", PBC_WINDOW, {AS_ENROLLEE, ANSWER, M2, ANSWER}, M4},
        {"M3 without a new M1, after nonces in M4",
         NO_WINDOW,
         {AS_ENROLLEE, ANSWER, ACK, BEGIN, AS_REGISTRAR, ANSWER, ANSWER, ACK, M1, FORGED | M2},
         M3},
        {"DONE without an exchange", PIN_WINDOW, {WRONG_NONCE | DONE}, 0},
        {"NACK after a refused M2", PIN_WINDOW, {AS_REGISTRAR, FORGED | M2, M1, NACK}, M1},
        {"EAP-Failure as WPS message", PIN_WINDOW, {AS_ENROLLEE, EAP_FAILURE}, 0},
        {"identity request as WPS message", PIN_WINDOW, {IDENTITY_REQUEST}, 0},
        {"NACK after a refused M3",
         PIN_WINDOW,
         {AS_ENROLLEE, ANSWER, FORGED | WRONG_AUTHENTICATOR | M3, NACK},
         M2,
         true},
    };
    for (const auto &attack : attacks) {
        SCOPED_TRACE(attack.what);
        StrangerTestbed testbed(attack.window, 7, attack.is_open);
        testbed.openWindow();
        for (const u32 step : attack.steps) {
            testbed.takeStep(step);
            EXPECT_EQ("", testbed.findDamage(attack.window != NO_WINDOW)) << "after step " << std::hex << step;
        }
        EXPECT_EQ(attack.last_heard, testbed.mind->heard.empty() ? 0 : testbed.mind->heard.back());
    }
}

// The user pushes the access point's button, and then the phone's. In between, an attacker joins by push button, but
// claims in M1 to use a PIN. The attacker must still count as a second station. The phone is then refused, so that the
// user notices the attack.
TEST(WpsStranger, StationThatClaimsPinCountsForPbcOverlap)
{
    StrangerTestbed testbed(PBC_WINDOW);
    testbed.openWindow();
    for (const u32 step : {AS_ENROLLEE, ANSWER, ANSWER, ANSWER, ANSWER, NACK})
        testbed.takeStep(step);
    EXPECT_EQ(M8, testbed.mind->heard.back());
    EXPECT_FALSE(testbed.runWpsEnrollee("phone", "").learned);
}

// The user opens a push button window with two commands. Between them, an attacker sends M2 as a registrar.
TEST(WpsStranger, PushButtonWindowOpensDespiteM2BetweenCommands)
{
    StrangerTestbed testbed(NO_WINDOW);
    testbed.takeStep(AS_REGISTRAR);
    testbed.runSetCommands({"WscMode=2"});
    testbed.takeStep(FORGED | M2);
    testbed.runSetCommands({"WscGetConf=1"});
    EXPECT_TRUE(testbed.runWpsEnrollee("phone", "").learned);
}

// An attacker has received M4 when the user replaces the PIN, or changes to the push button. The attacker must not
// learn the rest of the old PIN, and the new window must open.
TEST(WpsStranger, ExchangeEndsWhenUserChangesPinOrMethod)
{
    const struct {
        const char *command, *pin;
    } cases[] = {{"WscMode=2", ""}, {"WscPinCode=22222220", "22222220"}};
    for (const auto &c : cases) {
        SCOPED_TRACE(c.command);
        StrangerTestbed testbed(PIN_WINDOW);
        testbed.mind->enrollee.pin = WpsTestbed::PIN; // an earlier M4 has disclosed the first half of this PIN
        testbed.openWindow();
        for (const u32 step : {AS_ENROLLEE, ANSWER, ANSWER})
            testbed.takeStep(step);
        EXPECT_EQ(M4, testbed.mind->heard.back());
        testbed.runSetCommands({c.command});
        testbed.takeStep(ANSWER);
        EXPECT_EQ(M4, testbed.mind->heard.back());
        testbed.runSetCommands({"WscGetConf=1"});
        EXPECT_TRUE(testbed.runWpsEnrollee("phone", c.pin).learned);
    }
}

// An attacker has learned the PIN of a printer from M4 and M6. The driver must refuse this PIN even after the user's
// laptop has read the settings of the network.
TEST(WpsStranger, DisclosedPinIsRefusedAfterRegistrarHasReadSettings)
{
    WpsTestbed testbed;
    testbed.startWpsPin();
    testbed.runWpsEnrollee("stranger", WpsTestbed::PIN, 7, 130'000); // the WPS window ends
    EXPECT_TRUE(testbed.runWpsRegistrar(testbed.accessPointPin(), {}).learned);
    EXPECT_NE(0, testbed.set("vn0", std::string("WscPinCode=") + WpsTestbed::PIN));
}

// An external registrar sends M8 for a phone, but an attacker has already begun the next exchange. When the attacker
// sends DONE, the driver must not report success, and beacons must still announce the registrar.
TEST(WpsStranger, LateM8OfExternalRegistrarIsNotRelayed)
{
    StrangerTestbed testbed(NO_WINDOW);
    WpsDaemon daemon(testbed, "vn0");
    daemon.set(WpsDaemon::SELECTED_REGISTRAR, parseHex("10 4A 00 01 10 10 41 00 01 01 10 12 00 02 00 00"));
    testbed.takeStep(AS_ENROLLEE);
    testbed.takeStep(ANSWER);
    EXPECT_EQ(0, daemon.sendMessage(Stranger::buildShortMessage(WRONG_NONCE | M8)));
    testbed.wait(15);
    testbed.takeStep(DONE);
    EXPECT_NE(WSC_STATUS_CONFIGURED, testbed.wsc.WscStatus);
    EXPECT_TRUE(announcesRegistrar(testbed.wsc));
}

static void runRandomAttack(u64 seed)
{
    std::mt19937 dice{u32(seed)};
    const auto choose = [&](std::initializer_list<u32> from) { return from.begin()[dice() % from.size()]; };
    const Window window = Window(seed % 3);
    const u32 opens_at = dice() % 10;
    StrangerTestbed testbed(window, choose({7, 7, 3, 5}));
    WpsDaemon daemon(testbed, "vn0");
    std::ostringstream trace;
    trace << std::hex;
    for (u32 i = 0; i < 40 && !testing::Test::HasFailure(); i++) {
        if (i == opens_at && window != NO_WINDOW) {
            testbed.openWindow();
            testbed.mind->heard.clear();
        }
        const u32 type = choose({M1, M2, M2D, M3, M4, M5, M6, M7, M8, ACK, NACK, DONE, REGISTRAR_IDENTITY,
                                 ENROLLEE_IDENTITY, IDENTITY_REQUEST, START, EAP_FAILURE, FRAGMENT_ACK, UNKNOWN}),
                  step = choose({BEGIN, AS_ENROLLEE, AS_ENROLLEE, AS_REGISTRAR, AS_REGISTRAR, ANSWER, ANSWER, ANSWER,
                                 ANSWER, ANSWER, ANSWER, M1, ACK, type, WRONG_NONCE | type,
                                 FORGED | choose({M1, M2, M3, M4, M5, M6, M7, M8, ACK, NACK, DONE}),
                                 FORGED | WRONG_AUTHENTICATOR | choose({M2, M3}), PAUSE});
        testbed.takeStep(step);
        trace << " " << step;
        // A registrar on the network, which knows no PIN, also sends messages, but not M8: M8 would admit the attacker.
        if (dice() % 8 == 0 && type != M8) {
            const bool begins = dice() % 3 == 0;
            const u32 message = type | (dice() % 2 ? u32(WRONG_NONCE) : 0);
            begins ? daemon.sendRegistrarIdentity() : daemon.sendMessage(Stranger::buildShortMessage(message));
            testbed.wait(15);
            trace << " daemon:" << (begins ? 0 : message);
        }
        EXPECT_EQ("", testbed.findDamage(window != NO_WINDOW && i >= opens_at)) << trace.str();
    }
}
TEST(WpsStranger, RandomMessagesReachNothing) { runScenarioSweep(3000, 20, runRandomAttack); }
