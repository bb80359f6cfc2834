// Complete WPS exchanges over the air. The simulated stations and registrars have their own cryptography.
#include "tests/fixtures/wps_daemon.h"
#include "tests/fixtures/wps_testbed.h"

#include <set>

namespace {

using air::Fate;
using air::WpsPeer;
using Role = WpsPeer::Role;

// Returns the EAP packet of an EAPOL frame. Empty: the frame has none.
std::span<const u8> eapPacketOf(const air::Frame &frame)
{
    constexpr std::size_t ETHER_TYPE = 6, PACKET_TYPE = 9, EAP = 12; // offsets behind the 802.11 header
    constexpr u8 EAP_PACKET = 0;
    const std::span<const u8> body = frame.body();
    if (!frame.isData() || air::getNet16(body, ETHER_TYPE) != air::EAPOL || body.size() <= EAP)
        return {};
    return body[PACKET_TYPE] == EAP_PACKET ? body.subspan(EAP) : std::span<const u8>{};
}

// Returns the name of a WPS message: "M1" to "DONE". Empty: the EAP packet contains no WPS message.
std::string wpsMessageName(std::span<const u8> eap)
{
    static const char *names[] = {"M1", "M2", "M2D", "M3", "M4", "M5", "M6", "M7", "M8", "ACK", "NACK", "DONE"};
    const auto type = std::ranges::search(eap, parseHex("10 22 00 01")); // the attribute "Message Type"
    const u32 number = type.end() == eap.end() ? 0 : *type.end();
    return number >= 4 && number < 4 + std::size(names) ? names[number - 4] : "";
}

// Returns the name of an EAP packet in a WPS exchange: "M4" from the access point, "its M5" from a station. Empty: the
// frame has no EAP packet.
std::string frameMessageName(const air::Frame &frame)
{
    enum : u8 { FAILURE = 4, IDENTITY = 1, START = 1, FRAGMENT_ACK = 6 };
    const std::span<const u8> eap = eapPacketOf(frame);
    if (eap.empty())
        return {};
    const auto byte = [eap](std::size_t at) { return at < eap.size() ? eap[at] : u8{0}; };
    const u8 code = byte(0), type = byte(4), op_code = byte(12);
    const std::string sender = frame.flags() & air::FROM_DS ? "" : "its ", message = wpsMessageName(eap);
    if (code == FAILURE)
        return sender + "FAILURE";
    if (type == IDENTITY)
        return sender + "IDENTITY";
    if (!message.empty())
        return sender + message;
    return sender + (op_code == START ? "START" : op_code == FRAGMENT_ACK ? "FRAGMENT_ACK" : "REST");
}

struct Result {
    std::optional<air::Credential> learned;
    bool finished;
    u16 error;
};

// Two BSSs are on 2.4 GHz, and a third one is on 5 GHz.
struct WpsExchange : testing::Test, WpsTestbed {
    WpsExchange()
        : WpsTestbed(
              "BssidNum=3\nSSID=ci;guests;upstairs\nDBDC_MODE=1\nWirelessMode=9;9;14\nChannel=1;1;36\n"
              "AuthMode=WPA2PSK;WPA2PSK;WPA2PSK\n"
              "EncrypType=AES;AES;AES\nWPAPSK1=open sesame\nWPAPSK2=other key\nWPAPSK3=third key\nWscConfMode=7;7;7\n"
              "WscConfStatus=2;2;2\n",
              {"vn0", "vn1", "vn2"})
    {
    }
    // Lets the station run a WPS exchange until it ends, and disconnects the station.
    Result runWpsExchange(const std::string &name, std::unique_ptr<air::WpsSupplicant> setup,
                          const std::string &ssid = "ci")
    {
        Station &who = station(name);
        const WpsPeer &partner = setup->partner;
        who.supplicant = std::move(setup);
        who.join(ssid, 90'000);
        const Result result{partner.learned, partner.finished, partner.error};
        if (who.state() != Station::State::Away)
            who.leave();
        return result;
    }
    Result runWpsExchange(const std::string &name, const std::string &pin)
    {
        return runWpsExchange(name, std::make_unique<air::WpsSupplicant>(pin));
    }
    void loseEachMessageOnce()
    {
        air.fate = [this](const air::Frame &frame) {
            const std::string name = frameMessageName(frame);
            const bool is_exchanged = !name.empty() && !name.ends_with("IDENTITY") && name != "its REST";
            return is_exchanged && lost.insert(name).second ? Fate::IsLost : Fate::Arrives;
        };
    }
    std::set<std::string> lost;
};

} // namespace

TEST_F(WpsExchange, EnrolleeGetsKeyThoughEachMessageIsLostOnce)
{
    startWpsPin();
    loseEachMessageOnce();
    const Result phone = runWpsExchange("phone", PIN);
    ASSERT_TRUE(phone.learned);
    EXPECT_EQ("open sesame", phone.learned->key);
    EXPECT_EQ((std::set<std::string>{"START", "M2", "M4", "M6", "M8", "FAILURE", "its M1", "its M3", "its M5", "its M7",
                                     "its DONE"}),
              lost);
    EXPECT_EQ(WSC_STATUS_CONFIGURED, wsc.WscStatus);
    EXPECT_FALSE(wsc.bWscTrigger || announcesRegistrar(wsc) || wsc.WscPinCode);
    EXPECT_TRUE(joinNetworkWithKey("phone", phone.learned->ssid, phone.learned->key));
}

TEST_F(WpsExchange, ExchangeFinishesThoughFragmentsAreLostOrDuplicated)
{
    EXPECT_EQ(0, set("vn0", "WscFragment=1"));
    // true: every tenth fragment is lost; false: each frame arrives twice
    for (const bool are_lost : {false, true}) {
        startPushButton();
        auto setup = std::make_unique<air::WpsSupplicant>();
        setup->partner.quirks.fragment_above = 100;
        air.fate = [are_lost, pieces = 0u](const air::Frame &frame) mutable {
            const bool is_piece = contains(frame.bytes, parseHex("88 8E 01 00"));
            pieces += is_piece;
            return !are_lost ? Fate::IsDuplicated : is_piece && pieces % 10 == 0 ? Fate::IsLost : Fate::Arrives;
        };
        const Result phone = runWpsExchange("phone", std::move(setup));
        EXPECT_TRUE(phone.finished);
        ASSERT_TRUE(phone.learned);
        EXPECT_EQ("open sesame", phone.learned->key);
    }
}

// A registrar gives the BSS a new SSID and key, which are saved in the profile. Stations of the other BSSs stay
// associated.
TEST_F(WpsExchange, RegistrarConfiguresBssThoughEachMessageIsLostOnce)
{
    ASSERT_TRUE(joinNetworkWithKey("tv", "upstairs", "third key"));
    const u64 tv_since = station("tv").aid;
    loseEachMessageOnce();
    const air::Credential fresh{.ssid = "new home", .key = "a new passphrase"};
    const Result laptop = runWpsExchange("laptop", std::make_unique<air::WpsSupplicant>(accessPointPin(), fresh));
    ASSERT_TRUE(laptop.learned);
    EXPECT_EQ("open sesame", laptop.learned->key) << "as it was before";
    for (const char *name : {"M1", "M3", "M5", "M7", "DONE", "its M2", "its M4", "its M6", "its M8"})
        EXPECT_TRUE(lost.count(name)) << name;
    air.fate = nullptr;
    wait(5000);
    EXPECT_TRUE(joinNetworkWithKey("phone", "new home", "a new passphrase"));
    EXPECT_TRUE(joinNetworkWithKey("laptop", "guests", "other key"));
    EXPECT_TRUE(station("tv").joined() && station("tv").aid == tv_since);

    EXPECT_EQ(0, close("vn0"));
    EXPECT_EQ(0, open("vn0"));
    EXPECT_TRUE(joinNetworkWithKey("phone", "new home", "a new passphrase"));
}

// New settings take effect one second after the exchange, so that the registrar can disconnect first. They must not be
// lost if WPS starts again or the interface closes within this second.
TEST_F(WpsExchange, NewSettingsApplyDespiteNewWindowOrClosedInterface)
{
    EXPECT_EQ(0u, pAd->WriteWscCfgToDatFile);
    const auto reconfigure_bss = [&](const std::string &old_ssid, const std::string &ssid) {
        const air::Credential fresh{.ssid = ssid, .key = "a new passphrase"};
        EXPECT_TRUE(
            runWpsExchange("laptop", std::make_unique<air::WpsSupplicant>(accessPointPin(), fresh), old_ssid).finished);
    };
    reconfigure_bss("ci", "first");
    startWpsPin();
    wait(5000);
    EXPECT_TRUE(joinNetworkWithKey("phone", "first", "a new passphrase"));

    reconfigure_bss("first", "next");
    WpsDaemon daemon(*this, "vn0");
    EXPECT_EQ(0, daemon.set(WpsDaemon::WRITE_FILE, "/p.xml"));
    wait(5000);
    EXPECT_TRUE(joinNetworkWithKey("phone", "next", "a new passphrase"));

    reconfigure_bss("next", "second");
    for (const char *device : {"vn2", "vn1", "vn0"})
        EXPECT_EQ(0, close(device));
    EXPECT_EQ(0, open("vn0"));
    EXPECT_TRUE(joinNetworkWithKey("phone", "second", "a new passphrase"));
}

// A station whose exchange fails gets an EAP-Failure and is disconnected. The WPS window stays open for the next
// station, unless the failed one may have guessed at the PIN.
TEST_F(WpsExchange, FailedExchangeClosesPinWindowOnlyAfterPossibleGuess)
{
    const struct {
        const char *what, *pin, *its_pin;
        u8 wrong_in, silent_from;
        u16 error;
        u32 status;
        bool ends_window;
    } cases[] = {
        {"message 3 is forged", PIN, PIN, 3, 99, 2, WSC_STATUS_ERR_AUTHENTICATOR, false},
        {"silent after Start", PIN, PIN, 0, 1, 0, WSC_STATUS_TRIGGERED, false},
        {"silent from message 5 on", PIN, PIN, 0, 5, 0, WSC_STATUS_SENT_M4, false},
        {"message 7 is forged", PIN, PIN, 7, 99, 2, WSC_STATUS_ERR_AUTHENTICATOR, true},
        {"a wrong first half", "22222220", "99992220", 0, 99, 18, WSC_STATUS_FAIL, true},
        {"a wrong second half", "33333335", "33339999", 0, 99, 18, WSC_STATUS_FAIL, true},
    };
    u32 eap_failures = 0;
    air.fate = [&](const air::Frame &frame) {
        eap_failures += frameMessageName(frame) == "FAILURE";
        return Fate::Arrives;
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.what);
        startWpsPin(c.pin);
        auto setup = std::make_unique<air::WpsSupplicant>(c.its_pin);
        setup->partner.quirks.silent_from = c.silent_from;
        setup->partner.quirks.wrong_in = c.wrong_in;
        const Result thief = runWpsExchange("thief", std::move(setup));
        EXPECT_FALSE(thief.learned);
        EXPECT_EQ(c.error, thief.error);
        EXPECT_EQ(c.status, wsc.WscStatus);
        EXPECT_EQ(c.ends_window, !wsc.WscPinCode);
        // the peer list keeps the first station for 30 s
        wait(31'000);
        EXPECT_EQ(1u, std::exchange(eap_failures, 0));
        EXPECT_EQ(!c.ends_window, runWpsExchange("phone", c.pin).finished);
        wait(31'000);
        eap_failures = 0;
    }
}

// Other associated stations can neither end a WPS exchange nor take part in it.
TEST_F(WpsExchange, MessagesOfOtherStationsAreIgnored)
{
    const auto lurk = [&](const std::string &name, const std::string &ssid) -> Station & {
        Station &lurker = station(name);
        lurker.behaviour.more_elements = parseHex("DD 0E 00 50 F2 04 10 4A 00 01 10 10 3A 00 01 01"); // a WPS element
        EXPECT_TRUE(lurker.join(ssid));
        return lurker;
    };
    Station &here = lurk("here", "ci"), &next_door = lurk("next door", "guests");
    const std::string identity = "WFA-SimpleConfig-Enrollee-1-0";
    const Bytes noise[] = {
        parseHex("01 01 00 00"),                                                          // EAPOL-Start
        parseHex("01 00 00 04 04 05 00 04"),                                              // EAP-Failure
        parseHex("01 00 00 05 01 05 00 05 01"),                                           // EAP identity request
        parseHex("01 00 00 22 02 05 00 22 01") + Bytes(identity.begin(), identity.end()), // EAP identity of an enrollee
        // WPS message DONE
        parseHex("01 00 00 18 02 05 00 18 FE 00 37 2A 00 00 00 01 05 00 10 4A 00 01 10 10 22 00 01 0F"),
        // WPS message NACK
        parseHex("01 00 00 18 02 05 00 18 FE 00 37 2A 00 00 00 01 03 00 10 4A 00 01 10 10 22 00 01 0E"),
        parseHex("01 00 00 0E 02 05 00 0E FE 00 37 2A 00 00 00 01 06 00"), // WPS acknowledgement of a fragment
    };
    startWpsPin();
    air.fate = [&](const air::Frame &frame) {
        if (const std::string name = frameMessageName(frame); name.starts_with("M"))
            for (Station *lurker : {&here, &next_door})
                for (const Bytes &packet : noise)
                    lurker->send(air::buildEthernetFrame(lurker->accessPoint(), lurker->address(), air::EAPOL, packet));
        return Fate::Arrives;
    };
    const Result phone = runWpsExchange("phone", PIN);
    EXPECT_TRUE(phone.finished);
    EXPECT_EQ(WSC_STATUS_CONFIGURED, wsc.WscStatus);
}

// An enrollee sends a registrar's message in front of its own one, with an enrollee nonce of zeros. The access point's
// own PIN must stay secret, and a wrong guess at the PIN must still close the WPS window.
TEST_F(WpsExchange, RegistrarMessagesFromEnrolleeAreIgnored)
{
    const struct {
        const char *in_front_of, *type, *pin; // type: "05" is M2, "06" is M2D
        bool finishes;
    } cases[] = {{"its M3", "05", PIN, true}, {"its NACK", "06", "99995670", false}};
    Station &phone = station("phone");
    for (const auto &c : cases) {
        bool is_sent = false;
        air.fate = [&](const air::Frame &frame) {
            if (is_sent || frameMessageName(frame) != c.in_front_of)
                return Fate::Arrives;
            is_sent = true;
            const Bytes packet =
                parseHex("01 00 00 2C 02 05 00 2C FE 00 37 2A 00 00 00 01 04 00 10 4A 00 01 10 10 22 00 01 " +
                         std::string(c.type) + " 10 1A 00 10 00000000000000000000000000000000");
            phone.send(air::buildEthernetFrame(phone.accessPoint(), phone.address(), air::EAPOL, packet));
            return Fate::IsLost; // the phone repeats its own message
        };
        startWpsPin();
        EXPECT_EQ(c.finishes, runWpsExchange("phone", c.pin).finished) << c.in_front_of;
        EXPECT_TRUE(is_sent);
        EXPECT_EQ(0u, wsc.WscPinCode) << c.in_front_of;
        wait(31'000); // the peer list keeps the station for 30 s
    }
}

// During a WPS exchange, the command WscV2Support=0 calls WscInit() for the BSS. A successful exchange on the other
// band may do so, too. M5 is lost, and the access point must still send M4 again.
TEST_F(WpsExchange, SettingChangeDoesNotStopRetransmission)
{
    startWpsPin();
    loseFrameOnce(parseHex("10 22 00 01 09"));
    const WpsPeer &phone = runWpsEnrollee("phone", PIN, 99, 1000);
    runSetCommands({"WscV2Support=0"});
    wait(10'000);
    EXPECT_TRUE(phone.finished);
}

// The access point waits for a registrar's last message when the daemon sends a message of an unknown type. The
// registrar may still finish. If it stays silent, the next station can begin an exchange.
TEST_F(WpsExchange, UnknownDaemonMessageDoesNotBlockExchange)
{
    for (const bool is_silent : {false, true}) {
        SCOPED_TRACE(is_silent);
        Bytes last_message;
        air.fate = [&](const air::Frame &frame) {
            if (frameMessageName(frame) != "its ACK")
                return Fate::Arrives;
            last_message = frame.bytes;
            return Fate::IsLost;
        };
        const WpsPeer &laptop = runWpsRegistrar(accessPointPin(), {.ssid = "ci", .key = "open sesame"});
        air.fate = nullptr;
        ASSERT_FALSE(last_message.empty());
        WpsDaemon(*this, "vn0").sendMessage(parseHex("10 4A 00 01 10 10 22 00 01 77"));
        wait(100);
        EXPECT_FALSE(laptop.finished);
        if (!is_silent)
            station("laptop").sendRawFrame(last_message);
        wait(is_silent ? 10'000 : 100);
        EXPECT_TRUE(laptop.finished) << "it got the access point's EAP-Failure, which ends each exchange";
        wait(5000);
        startWpsPin();
        EXPECT_TRUE(runWpsExchange("phone", PIN).finished);
    }
}

TEST_F(WpsExchange, FirstEnrolleeSecuresUnconfiguredNetwork)
{
    EXPECT_EQ(0, set("vn0", "WscConfStatus=1"));
    startPushButton();
    EXPECT_TRUE(air::joinByWps(station("phone"), "ci"));
    EXPECT_EQ(64u, wsc.WpaPskLen);
    EXPECT_EQ(WSC_CONF_STATUS_CONFIGURED, wsc.WscConfStatus);
    EXPECT_FALSE(joinNetworkWithKey("tv", "ci", "open sesame"));
    EXPECT_TRUE(joinNetworkWithKey("tv", "guests", "other key"));
}

TEST_F(WpsExchange, PbcOverlapAdmitsNoStation)
{
    startPushButton();
    station("tv").supplicant = std::make_unique<air::WpsSupplicant>();
    // The television's probe requests announce a pushed button to all BSSs.
    station("tv").join("guests", 500);
    EXPECT_FALSE(runWpsExchange("phone", "").learned);
    EXPECT_EQ(WSC_STATUS_PBC_SESSION_OVERLAP, wsc.WscStatus);
    wait(125'000);
    EXPECT_EQ(WSC_STATUS_IDLE, wsc.WscStatus);
    EXPECT_FALSE(wsc.bWscTrigger || announcesRegistrar(wsc));
    startPushButton();
    EXPECT_TRUE(runWpsExchange("phone", "").finished);
}

TEST_F(WpsExchange, WrongAccessPointPinsLockWps)
{
    const air::Credential own{.ssid = "mine", .key = "and mine alone"};
    const auto guess = [&](const std::string &pin) {
        const Result result = runWpsExchange("thief", std::make_unique<air::WpsSupplicant>(pin, own));
        EXPECT_FALSE(result.learned);
        return result.error;
    };
    EXPECT_EQ(18, guess("99990000"));
    EXPECT_EQ(18, guess(accessPointPin().substr(0, 4) + "xxxx"));
    EXPECT_EQ(15, guess("99990000"));
    EXPECT_TRUE(wsc.bSetupLock);
    EXPECT_EQ(15, guess(accessPointPin())) << "nobody may now";
    EXPECT_EQ(0, set("vn0", "WscSetupLock=1"));
    wait(3'600'000);
    EXPECT_EQ(15, guess(accessPointPin())) << "its owner has locked it for good";
    EXPECT_EQ(0, set("vn0", "WscSetupLock=0"));
    for (const u16 error : {18, 18, 15}) // the count of wrong PINs starts again
        EXPECT_EQ(error, guess("99990000"));
    wait(3'600'000);
    EXPECT_TRUE(runWpsExchange("laptop", std::make_unique<air::WpsSupplicant>(accessPointPin(), own)).learned);
}

TEST_F(WpsExchange, ExternalRegistrarConfiguresNetwork)
{
    WpsDaemon daemon(*this, "vn0");
    WpsPeer laptop(Role::Registrar, WpsPeer::Place::Station, accessPointPin(),
                   {.ssid = "from afar", .key = "a key from afar"});
    EXPECT_EQ(0, daemon.sendRegistrarIdentity());
    daemon.relayWpsMessages(laptop, 1);
    ASSERT_TRUE(laptop.learned);
    EXPECT_EQ("open sesame", laptop.learned->key);
    wait(5000);
    EXPECT_TRUE(joinNetworkWithKey("phone", "from afar", "a key from afar"));
}

// An external registrar admits a station. The access point either relays all messages (WscConfMode=2), or first sends
// M2D, because it does not know the PIN itself. The registrar may need 12 s for each answer. Another registrar
// announces itself meanwhile.
TEST_F(WpsExchange, ExternalRegistrarAdmitsEnrollee)
{
    const struct {
        const char *roles;
        u64 reply_delay_ms;
    } cases[] = {{"WscConfMode=2", 100}, {"WscConfMode=7", 100}, {"WscConfMode=2", 12'000}};
    for (const auto &c : cases) {
        SCOPED_TRACE(c.roles + std::string(", ms: ") + std::to_string(c.reply_delay_ms));
        EXPECT_EQ(0, set("vn0", c.roles));
        WpsDaemon daemon(*this, "vn0");
        daemon.reply_delay_ms = c.reply_delay_ms;
        WpsPeer laptop(Role::Registrar, WpsPeer::Place::Station, PIN, {.ssid = "ci", .key = "open sesame"});
        auto setup = std::make_unique<air::WpsSupplicant>(PIN);
        const WpsPeer &phone = setup->partner;
        station("phone").supplicant = std::move(setup);
        station("phone").startJoin("ci");
        wait(1000);
        EXPECT_EQ(0, daemon.sendRegistrarIdentity());
        daemon.relayWpsMessages(laptop);
        EXPECT_TRUE(phone.finished);
        ASSERT_TRUE(phone.learned);
        EXPECT_EQ("open sesame", phone.learned->key);
        station("phone").leave();
    }
}

// Two registrars on the LAN receive M1 of the phone. The second one refuses it only after the first one has sent M6.
// The phone must still get M8.
TEST_F(WpsExchange, LateRefusalOfSecondRegistrarDoesNotEndExchange)
{
    Bytes m7;
    air.tap = [&m7](const air::Frame &frame) {
        const Bytes head = parseHex("10 4A 00 01 10 10 22 00 01 0B");
        if (const auto found = std::ranges::search(frame.bytes, head); !found.empty())
            m7.assign(found.begin(), frame.bytes.end());
    };
    WpsDaemon daemon(*this, "vn0");
    WpsPeer laptop(Role::Registrar, WpsPeer::Place::Station, PIN, {.ssid = "ci", .key = "open sesame"});
    laptop.quirks.silent_from = 8;
    auto setup = std::make_unique<air::WpsSupplicant>(PIN);
    const WpsPeer &phone = setup->partner;
    station("phone").supplicant = std::move(setup);
    station("phone").startJoin("ci");
    wait(1000);
    daemon.relayWpsMessages(laptop);
    ASSERT_FALSE(m7.empty());
    const Bytes m2d = parseHex("10 4A 00 01 10 10 22 00 01 06 10 1A 00 10") + Bytes(16, 0x11) +
                      parseHex("10 39 00 10") + Bytes(16, 0x22);
    EXPECT_EQ(0, daemon.sendMessage(m2d, 0, 2));
    wait(100);
    laptop.quirks.silent_from = 99;
    const Bytes m8 = laptop.forgeMessage(12, m7);
    EXPECT_EQ(0, daemon.sendMessage(Bytes(m8.begin() + 18, m8.end())));
    wait(200);
    EXPECT_TRUE(phone.finished);
    air.tap = nullptr;
}
