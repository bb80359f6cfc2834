// Tests which stations may use a protected BSS, with 802.1X authentication by a daemon, WEP or WPA. Forged frames must
// neither disconnect a station nor reveal its data, and no data may be sent unencrypted before a key is installed.
#include "ql_wifi/mcu/fw_ids.h"
#include "tests/fixtures/bytes.h"
#include "tests/fixtures/testbed.h"

#include "platform/air/handshake.h"
#include "platform/air/passphrase.h"
#include "platform/chip/data_path.h"
#include "platform/chip/firmware.h"

#include <gtest/gtest.h>
#include <linux/wireless.h>

#include <filesystem>
#include <fstream>

namespace {

using air::Address;
using air::Passphrase;

const Bytes kMasterKey(32, 0x5A);

// Plays the 802.1X daemon of one BSS: sends EAPOL frames, keys and settings to the driver by private ioctls.
struct Dot1xDaemon {
    Testbed &testbed;
    const char *device;

    void sendIdentityRequest(const Station &who) { sendEapolAsDaemon(who, "01000005 0107000501"); }
    void sendEapFailure(const Station &who) { sendEapolAsDaemon(who, "01000004 04070004"); }
    // sends a frame that is not EAPOL: the driver then deauthenticates the station
    void sendNonEapolFrame(const Station &who)
    {
        sendPrivateIoctl(0x8542, air::buildEthernetFrame(who.address(), testbed.stack(device).address(), "go"));
    }
    void setIdleTimeout(const Station &of, u8 seconds)
    {
        Bytes record(of.address().begin(), of.address().end());
        sendPrivateIoctl(0x8545, record + Bytes{seconds, 0, 0, 0});
    }
    void sendEapSuccess(const Station &who) { sendEapolAsDaemon(who, "01000004 03070004"); }
    void sendEapolAsDaemon(const Station &to, const Bytes &eapol, std::size_t declares = 0)
    {
        Bytes frame = air::buildEthernetFrame(to.address(), testbed.stack(device).address(), air::EAPOL, eapol);
        frame.resize(std::max(declares, frame.size()), 'x');
        sendPrivateIoctl(0x8542, frame);
    }
    void setStationKey(const Station &to, const Bytes &key, u8 index = 0)
    {
        Bytes record(4);
        air::add(record, to.address());
        record.resize(16);
        record[12] = index;
        sendPrivateIoctl(0x8543, record + Bytes{u8(key.size()), 0, 0, 0} + key);
    }
    bool authenticateStation(Station &who, const char *ssid)
    {
        who.supplicant = std::make_unique<Passphrase>(kMasterKey);
        who.startJoin(ssid);
        testbed.wait(500);
        sendIdentityRequest(who);
        testbed.wait(20);
        setStationKey(who, kMasterKey);
        sendEapSuccess(who);
        testbed.wait(500);
        return who.joined();
    }

  private:
    void sendEapolAsDaemon(const Station &to, const char *eapol) { sendEapolAsDaemon(to, parseHex(eapol)); }
    void sendPrivateIoctl(u16 code, const Bytes &payload)
    {
        u8 *user = testbed.kernel.mapUserMemory(payload.size(), payload.size(), payload.size());
        std::copy(payload.begin(), payload.end(), user);
        iwreq req = {};
        req.u.data = {.pointer = user, .length = u16(payload.size()), .flags = code};
        EXPECT_EQ(0, testbed.kernel.ioctl(device, 0x8BE1, req));
        testbed.kernel.unmapUserMemory(user);
    }
};

// Supplicant that performs no WPA handshake. The station counts as joined when the test has set "in".
struct Dot1xKeySupplicant final : air::Supplicant {
    bool in = false;
    Bytes told; // last EAPOL packet that the station received, without the Ethernet header
    bool finished() const override { return in; }
    void handleEapol(Station &, std::span<const u8> ethernet) override
    {
        told.assign(ethernet.begin() + 14, ethernet.end());
    }
};

// A BSS with 802.1X, and a station that the daemon has authenticated.
struct Dot1xTestbed : Testbed {
    Station &phone = station("phone");
    Stack lan = stack("vn0");
    Dot1xDaemon daemon{*this, "vn0"};

    explicit Dot1xTestbed(const std::string &more = "") : Testbed("SSID=ci\nAuthMode=WPA2\nEncrypType=AES\n" + more)
    {
        EXPECT_EQ(0, open("vn0"));
        EXPECT_TRUE(daemon.authenticateStation(phone, "ci"));
    }
    void sendIdentityRequest()
    {
        daemon.sendIdentityRequest(phone);
        wait(20);
    }
    void completeAuthentication()
    {
        daemon.setStationKey(phone, kMasterKey);
        daemon.sendEapSuccess(phone);
        wait(500);
    }
    // True: the station joined again. Its association request contains the PMKID of the earlier authentication.
    bool rejoinWithCachedPmk(const char *ssid = "ci")
    {
        auto supplicant = std::make_unique<Passphrase>(kMasterKey);
        const Bytes remembered = air::derivePmkid(kMasterKey, lan.address(), phone.address(), false);
        supplicant->quirks.element = supplicant->quirks.element_later = air::buildSecurityElement(
            {.group = air::Cipher::Ccmp, .ciphers = {u8(air::Cipher::Ccmp)}, .akms = {1}}, true, remembered);
        phone.supplicant = std::move(supplicant);
        return phone.join(ssid, 3000);
    }
    Texts sendAndReceive(const Address &to)
    {
        phone.receivedMessages();
        lan.send(to, "hello");
        return phone.receivedMessages();
    }
};

} // namespace

TEST(Dot1x, ForgedEapolOfSecuredStationDoesNotReachDaemon)
{
    Dot1xTestbed testbed;
    Station &attacker = testbed.station("villain");
    attacker.tuneTo(testbed.phone.channel());
    u8 number = 0;
    const auto arrives = [&](const char *eapol) {
        testbed.lan.takeReceivedFrames();
        const Bytes header =
            air::header(air::DATA, air::TO_DS, {testbed.lan.address(), testbed.phone.address(), testbed.lan.address()},
                        u16(++number << 8 | 0x10));
        attacker.sendRawFrame(header + parseHex("AAAA03000000888E") + parseHex(eapol));
        testbed.wait(3);
        return testbed.lan.takeReceivedFrames().size();
    };
    EXPECT_EQ(0u, arrives("01020000 00000000"));
    testbed.sendIdentityRequest();
    EXPECT_EQ(0u, arrives("01020000 00000000"));
    EXPECT_EQ(0u, arrives("01000006 020700060178"));
}

// The printer's association request contains a WPS element. In a BSS with 802.1X, this element must not start WPS.
TEST(Dot1x, StationWithWpsElementAuthenticatesAndReusesPmk)
{
    Dot1xTestbed testbed("WscConfMode=7\n");
    Station &printer = testbed.station("printer");
    printer.behaviour.more_elements = parseHex("DD 0E 00 50 F2 04 10 4A 00 01 10 10 3A 00 01 01");
    EXPECT_TRUE(testbed.daemon.authenticateStation(printer, "ci"));
    printer.leave();
    EXPECT_TRUE(printer.join("ci")) << "both sides remember the key";
}

// A device without the passphrase associates under the address of a printer on the wire. If the bridge learned this
// address, the device would receive the printer's frames.
TEST(StationAccess, BridgeLearnsNoAddressBeforeHandshake)
{
    Testbed testbed("SSID=ci\nAuthMode=WPA2PSK\nEncrypType=AES\nWPAPSK=open sesame\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    const Address printer{0x00, 0x0C, 1, 2, 3, 4};
    Station attacker{testbed.air, "villain", printer};
    attacker.supplicant = std::make_unique<Passphrase>("no idea");
    attacker.startJoin("ci");
    testbed.wait(1000);
    for (const Bytes &frame : testbed.stack("vn0").takeReceivedFrames())
        EXPECT_FALSE(std::equal(printer.begin(), printer.end(), &frame[6]));
}

// After a forged association request, the access point starts a new 802.1X authentication. The real station still has
// its old key, and can neither answer nor receive data. When it sends data, it is deauthenticated and can join again.
TEST(Dot1x, StationIsDeauthenticatedAfterForgedAssociation)
{
    Dot1xTestbed testbed;
    Bytes request;
    testbed.air.tap = [&](const air::Frame &frame) {
        if (frame.kind() == air::ASSOCIATION_REQUEST)
            request = frame.bytes;
    };
    ASSERT_TRUE(testbed.daemon.authenticateStation(testbed.phone, "ci"));
    testbed.air.tap = nullptr;
    Station &attacker = testbed.station("villain");
    attacker.tuneTo(testbed.phone.channel());
    attacker.sendRawFrame(request);
    testbed.wait(500);
    const Bytes header =
        air::header(air::DATA, air::TO_DS, {testbed.lan.address(), testbed.phone.address(), testbed.lan.address()});
    attacker.sendRawFrame(header + parseHex("AAAA03000000888E 01010000"));
    testbed.wait(10);
    testbed.phone.sendMessage(testbed.lan.address(), "hello?");
    testbed.wait(50);
    EXPECT_FALSE(testbed.phone.joined());
}

// Many RADIUS servers request a new authentication about once an hour.
TEST(Dot1x, ReauthenticationKeepsStationConnected)
{
    for (const bool is_new : {false, true}) { // newer stations set the Secure bit in message 2 of a later handshake
        Dot1xTestbed testbed;
        static_cast<Passphrase &>(*testbed.phone.supplicant).quirks.secure_in_2 = is_new;
        EXPECT_EQ(Texts{"hello"}, testbed.sendAndReceive(testbed.phone.address()));
        testbed.sendIdentityRequest();
        testbed.completeAuthentication();
        testbed.wait(4000);
        EXPECT_EQ(0, testbed.phone.deauth) << is_new;
        EXPECT_TRUE(testbed.phone.joined());
        EXPECT_EQ(Texts{"hello"}, testbed.sendAndReceive(testbed.phone.address()));
    }
}

// An attacker may keep a fragment that was sent under the old key, and send it again before a fragment under the new
// key.
TEST(Dot1x, FragmentsUnderDifferentKeysAreNotReassembled)
{
    Dot1xTestbed testbed;
    const auto receiveFrame = [&](u8 flags, u8 part, const Bytes &body) {
        const Bytes header =
            air::header(air::DATA, flags, {testbed.phone.accessPoint(), testbed.phone.address(), testbed.lan.address()},
                        u16(0x500 | part));
        testbed.qchip.data->receiveFromAir(1, header + body, {.key = &testbed.phone.pairwise});
        testbed.wait(1);
    };
    testbed.lan.takeReceivedFrames();
    for (const bool another_key : {false, true}) {
        receiveFrame(air::TO_DS | air::MORE_FRAGMENTS | air::PROTECTED, 0,
                     parseHex("AAAA03000000 88B5") + Bytes(100, 'a'));
        if (another_key) {
            testbed.sendIdentityRequest();
            testbed.completeAuthentication();
        }
        receiveFrame(air::TO_DS | air::PROTECTED, 1, Bytes(100, 'b'));
        EXPECT_EQ(another_key ? 0u : 1u, testbed.lan.receivedMessages().size());
    }
}

// The RADIUS server may take long to answer. Meanwhile the station must receive a renewed group key.
TEST(Dot1x, StationGetsNewGroupKeyDuringReauthentication)
{
    Dot1xTestbed testbed("RekeyMethod=TIME\nRekeyInterval=10\n");
    testbed.sendIdentityRequest();
    EXPECT_EQ(Texts{"hello"}, testbed.sendAndReceive(air::BROADCAST_ADDRESS));
    testbed.wait(14'000);
    EXPECT_EQ(Texts{"hello"}, testbed.sendAndReceive(testbed.phone.address()));
    EXPECT_EQ(Texts{"hello"}, testbed.sendAndReceive(air::BROADCAST_ADDRESS));
}

TEST(StationAccess, MicFailureReportWithoutTkipIsIgnored)
{
    Testbed testbed("SSID1=ci\nSSID2=guests\nBssidNum=2\nWPAPSK1=open sesame\nWPAPSK2=for guests\n"
                    "AuthMode=WPA2PSK;WPA2PSK\nEncrypType=AES;AES\n");
    Station &phone = testbed.station("phone"), &sta = testbed.station("guest");
    phone.supplicant = std::make_unique<Passphrase>("open sesame");
    sta.supplicant = std::make_unique<Passphrase>("for guests");
    ASSERT_EQ(0, testbed.open("vn0") | testbed.open("vn1"));
    ASSERT_TRUE(phone.join("ci") && sta.join("guests"));
    for (u32 i = 0; i < 2; i++) {
        static_cast<Passphrase &>(*sta.supplicant).reportMicFailure(sta);
        testbed.wait(20);
    }
    EXPECT_TRUE(phone.joined());
    EXPECT_EQ(0, phone.deauth);
}

// The station joins again while the driver still removes its old entry, and the firmware refuses a command of this
// removal.
TEST(StationAccess, StationRejoinsThoughFirmwareRefusedItsRemoval)
{
    for (const u64 seed : {4, 14, 24}) {
        Testbed testbed("SSID=ci\nWPAPSK=open sesame\nAuthMode=WPA2PSK\nEncrypType=AES\nPMFMFPC=1\nChannel=36\n"
                        "CountryRegionABand=7\n",
                        {.seed = seed, .shuffle = true});
        ASSERT_EQ(0, testbed.open("vn0"));
        Station &phone = testbed.station("phone");
        phone.supplicant = std::make_unique<Passphrase>("open sesame");
        phone.startJoin("ci");
        testbed.kernel.runUntil([&] { return phone.state() == Station::State::Associating; }, 1'000'000);
        testbed.kernel.run(39);
        testbed.qchip.firmware->setReplyQuirk(EXT_CMD_ID_WTBL_UPDATE, {.times = 1, .status = 1});
        phone.leave();
        phone.startJoin("ci");
        testbed.wait(10'000);
        testbed.qchip.firmware->refusals.clear();
        EXPECT_TRUE(phone.joined() || phone.join("ci"));
        testbed.stack("vn0").send(phone.address(), "hello");
        EXPECT_EQ(Texts{"hello"}, phone.receivedMessages()) << "seed " << seed;
    }
}

// The firmware leaves a command unanswered just when another station disconnects. This delays the command that installs
// the new station's key.
TEST(StationAccess, NoDataIsSentUnencryptedBeforeKeyIsInstalled)
{
    constexpr u8 any_data = 0x08;
    constexpr const char *kWpa = "SSID=ci\nAuthMode=WPA2PSK\nEncrypType=AES\nWPAPSK=open sesame\n";
    const struct {
        std::string profile;
        bool wpa;
        u8 with; // the phone disconnects when the access point sends a frame of this kind to the laptop
    } cases[] = {{kWpa, true, any_data},
                 {"SSID=ci\nAuthMode=OPEN\nEncrypType=WEP\nDefaultKeyID=1\nKey1Type=1\nKey1Str=abcde\n", false,
                  air::AUTHENTICATION}};
    for (const auto &c : cases) {
        Testbed testbed(c.profile);
        ASSERT_EQ(0, testbed.open("vn0"));
        Station &phone = testbed.station("phone"), &laptop = testbed.station("laptop");
        for (Station *sta : {&phone, &laptop}) {
            if (c.wpa)
                sta->supplicant = std::make_unique<Passphrase>("open sesame");
            else
                sta->behaviour.wep_key = {'a', 'b', 'c', 'd', 'e'};
        }
        ASSERT_TRUE(phone.join("ci"));
        bool has_left = false;
        u32 in_clear = 0;
        testbed.air.tap = [&](const air::Frame &frame) {
            if (frame.address(1) != laptop.address())
                return;
            in_clear += frame.carriesData() && !frame.key && air::getNet16(frame.body(), 6) != air::EAPOL;
            if (frame.kind() == c.with && !std::exchange(has_left, true)) {
                testbed.qchip.firmware->dropNthReply(1);
                phone.deauthenticate();
            }
        };
        laptop.startJoin("ci");
        for (u32 i = 0; i < 5000; i++) {
            testbed.kernel.send("vn0",
                                air::buildEthernetFrame(laptop.address(), testbed.stack("vn0").address(), "secret"));
            testbed.wait(1);
        }
        testbed.air.tap = nullptr;
        // in_clear counts the unencrypted frames, so the air watcher need not report them, too
        testbed.air.watcher.violations.clear();
        EXPECT_TRUE(has_left);
        EXPECT_EQ(0u, in_clear) << c.profile;
        EXPECT_TRUE(laptop.joined() || laptop.join("ci")) << c.profile; // the laptop may have been deauthenticated
        laptop.receivedMessages();
        testbed.stack("vn0").send(laptop.address(), "hello");
        EXPECT_EQ(Texts{"hello"}, laptop.receivedMessages()) << c.profile;
    }
}

// Many phones put a WPS element into their association request, even if the network does not offer WPS.
TEST(StationAccess, StationWithWpsElementJoinsThoughWpsIsOff)
{
    for (const char *setup : {"", "WscV2Support=0\n"}) {
        Testbed testbed(std::string("SSID=ci\nAuthMode=WPA2PSK\nEncrypType=AES\nWPAPSK=open sesame\n") + setup);
        ASSERT_EQ(0, testbed.open("vn0"));
        Station &phone = testbed.station("phone");
        phone.supplicant = std::make_unique<Passphrase>("open sesame");
        phone.behaviour.more_elements = parseHex("DD09 0050F204 104A000110");
        EXPECT_TRUE(phone.join("ci")) << setup;
    }
}

// Many stations authenticate in the morning, and the answers of the RADIUS server arrive together.
TEST(Dot1x, ConcurrentStationsGetTheirOwnKeys)
{
    Testbed testbed("SSID=ci\nAuthMode=WPA2\nEncrypType=AES\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    Dot1xDaemon daemon{testbed, "vn0"};
    Station &phone = testbed.station("phone"), &laptop = testbed.station("laptop");
    const Bytes laptop_key(32, 0x33);
    phone.supplicant = std::make_unique<Passphrase>(kMasterKey);
    laptop.supplicant = std::make_unique<Passphrase>(laptop_key);
    phone.startJoin("ci"), laptop.startJoin("ci");
    testbed.wait(500);
    daemon.setStationKey(phone, kMasterKey);
    daemon.setStationKey(laptop, laptop_key);
    daemon.sendEapSuccess(phone), daemon.sendEapSuccess(laptop);
    testbed.wait(500);
    EXPECT_TRUE(phone.joined());
    EXPECT_TRUE(laptop.joined());
}

// A station changes to another BSS during its 802.1X authentication. After that, the daemon of the old BSS receives the
// server's late answer. This answer must not affect the station.
TEST(Dot1x, DaemonControlsOnlyStationsOfItsBss)
{
    Testbed testbed("BssidNum=2\nSSID1=a\nSSID2=b\nAuthMode=WPA2;WPA2\nEncrypType=AES;AES\n");
    ASSERT_EQ(0, testbed.open("vn0") | testbed.open("vn1"));
    Dot1xDaemon old{testbed, "vn0"}, now{testbed, "vn1"};
    Station &phone = testbed.station("phone");
    phone.supplicant = std::make_unique<Passphrase>(kMasterKey);
    phone.startJoin("a");
    testbed.wait(500);
    old.sendIdentityRequest(phone);
    phone.leaveSilently();
    ASSERT_TRUE(now.authenticateStation(phone, "b"));
    now.setStationKey(phone, Bytes(32, 0x77)); // the phone does not have this key: a second handshake would fail
    old.sendEapSuccess(phone);
    testbed.wait(5000);
    EXPECT_TRUE(phone.joined());
    EXPECT_EQ(0, phone.deauth);
}

// A guest has authenticated at the RADIUS server. Then the user sets another RADIUS server, or a new SSID because the
// BSS is now for other people. The guest must not join with the cached PMK.
TEST(Dot1x, CachedPmkIsDroppedWhenSsidOrServerChanges)
{
    {
        Dot1xTestbed testbed;
        ASSERT_EQ(0, testbed.set("vn0", "SSID=ci"));
        testbed.wait(500);
        EXPECT_TRUE(testbed.rejoinWithCachedPmk("ci")) << "the same name once more forgets nobody";
    }
    for (const std::string change : {"RADIUS_Server=10.0.0.2", "SSID=management", "profile"}) {
        Dot1xTestbed testbed;
        if (change == "profile") {
            ASSERT_EQ(0, testbed.close("vn0"));
            std::ofstream(std::filesystem::path(testbed.root) / "etc/wireless/VS5460/VS5460.dat")
                << "Default\nSSID=management\nAuthMode=WPA2\nEncrypType=AES\n";
            ASSERT_EQ(0, testbed.open("vn0"));
        } else {
            ASSERT_EQ(0, testbed.set("vn0", change));
        }
        testbed.wait(500);
        testbed.phone.leaveSilently();
        EXPECT_FALSE(testbed.rejoinWithCachedPmk(change.starts_with("RADIUS") ? "ci" : "management")) << change;
    }
}

// A user's account has ended. The RADIUS server rejects the next authentication, or the daemon disconnects the station
// when its session ends. After that, the station must not join with the cached PMK. A cached PMK also expires ten
// minutes after the authentication.
TEST(Dot1x, CachedPmkIsDroppedAfterRejectionOrTimeout)
{
    for (const bool is_refused : {true, false}) {
        Dot1xTestbed testbed;
        is_refused ? testbed.daemon.sendEapFailure(testbed.phone) : testbed.daemon.sendNonEapolFrame(testbed.phone);
        testbed.wait(50);
        testbed.phone.leaveSilently();
        EXPECT_FALSE(testbed.rejoinWithCachedPmk()) << is_refused;
    }
    Dot1xTestbed testbed;
    for (u32 minute = 0; minute < 12; minute += 4) {
        testbed.wait(240'000);
        testbed.phone.leaveSilently();
        EXPECT_EQ(minute < 8, testbed.rejoinWithCachedPmk()) << "ten minutes count from the log-in";
    }
}

TEST(Dot1x, IdleTimeoutDisconnectsStationUnlessZero)
{
    Dot1xTestbed testbed;
    testbed.daemon.setIdleTimeout(testbed.phone, 0);
    testbed.wait(3000);
    EXPECT_TRUE(testbed.phone.joined());
    testbed.daemon.setIdleTimeout(testbed.phone, 20);
    testbed.wait(25'000);
    EXPECT_FALSE(testbed.phone.joined());
}

// With WEP, some daemons send EAP-Success first and the key afterwards.
TEST(Dot1x, NoDataIsSentUnencryptedBeforeWepKey)
{
    Testbed testbed("SSID=ci\nAuthMode=OPEN\nEncrypType=WEP\nIEEE8021X=1\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    Dot1xDaemon daemon{testbed, "vn0"};
    const Bytes key(13, 0x11);
    Station &scanner = testbed.station("scanner");
    auto supplicant = std::make_unique<Dot1xKeySupplicant>();
    bool &in = supplicant->in;
    scanner.supplicant = std::move(supplicant);
    Bytes request;
    testbed.air.tap = [&](const air::Frame &frame) {
        if (frame.kind() == air::ASSOCIATION_REQUEST)
            request = frame.bytes;
    };
    scanner.startJoin("ci");
    testbed.wait(500);
    const std::vector<Bytes> for_daemon = testbed.stack("vn0").takeReceivedFrames();
    ASSERT_FALSE(for_daemon.empty());
    EXPECT_EQ(air::buildEthernetFrame(scanner.accessPoint(), scanner.address(), air::EAPOL, parseHex("01010000")),
              for_daemon.back())
        << "not every device asks for itself";
    u32 in_clear = 0;
    const auto count = [&](const air::Frame &frame) {
        in_clear += frame.carriesData() && frame.address(1) == scanner.address() && !frame.key &&
                    air::getNet16(frame.body(), 6) != air::EAPOL;
    };
    testbed.air.tap = count;
    daemon.sendIdentityRequest(scanner);
    daemon.sendEapSuccess(scanner);
    testbed.stack("vn0").send(scanner.address(), "price list");
    daemon.setStationKey(scanner, key, 1);
    testbed.wait(5);
    testbed.air.tap = nullptr;
    // in_clear counts the unencrypted frames, so the air watcher need not report them, too
    testbed.air.watcher.violations.clear();
    EXPECT_EQ(0u, in_clear);
    scanner.pairwise = {air::Cipher::Wep104, 1, key};
    in = true;
    scanner.receivedMessages();
    testbed.stack("vn0").send(scanner.address(), "price list");
    testbed.wait(5);
    EXPECT_EQ(Texts{"price list"}, scanner.receivedMessages());

    // Any device can send an association request with the address of the station "scanner". The station then needs a
    // new key, and queued data must not be sent without this key.
    testbed.air.tap = count;
    testbed.qchip.data->air_us = 10'000;
    for (u32 i = 0; i < 50; i++)
        testbed.kernel.send("vn0",
                            air::buildEthernetFrame(scanner.address(), testbed.stack("vn0").address(), "price list"));
    scanner.sendRawFrame(request);
    testbed.wait(1000);
    testbed.air.tap = nullptr;
    testbed.air.watcher.violations.clear();
    EXPECT_EQ(0u, in_clear);
}

// The certificate of a RADIUS server needs EAPOL packets of up to 2304 bytes, the limit of a Wi-Fi frame. Some daemons
// declare the length of their whole buffer instead of the packet's length.
TEST(Dot1x, EapolPacketsUpTo2304BytesReachStation)
{
    constexpr std::size_t longest = 2304, whole_buffer = 4096;
    for (const char *cut : {"", "FragThreshold=256;256\n"}) {
        Testbed testbed(std::string("SSID=ci\nAuthMode=WPA2\nEncrypType=AES\n") + cut);
        ASSERT_EQ(0, testbed.open("vn0"));
        Dot1xDaemon daemon{testbed, "vn0"};
        Station &phone = testbed.station("phone");
        phone.supplicant = std::make_unique<Dot1xKeySupplicant>();
        phone.behaviour.more_elements =
            air::buildSecurityElement({.group = air::Cipher::Ccmp, .ciphers = {4}, .akms = {1}}, true);
        phone.startJoin("ci");
        testbed.wait(500);
        Bytes &told = static_cast<Dot1xKeySupplicant &>(*phone.supplicant).told;
        for (const std::size_t declares : {std::size_t{0}, whole_buffer})
            for (const std::size_t len : {std::size_t{9}, std::size_t{1497}, longest, longest + 1}) {
                Bytes packet = parseHex("0100 0000 0107 0000 0D");
                packet[2] = packet[6] = u8((len - 4) >> 8), packet[3] = packet[7] = u8(len - 4);
                packet.resize(len, 'c');
                told.clear();
                daemon.sendEapolAsDaemon(phone, packet, declares);
                testbed.wait(50);
                EXPECT_TRUE(told == (len > longest ? Bytes{} : packet))
                    << told.size() << " of " << cut << len << ", declares " << declares;
            }
    }
}

// After a power failure, all devices join at the same time.
TEST(StationAccess, SharedKeyStationsJoinConcurrently)
{
    Testbed testbed("SSID=ci\nAuthMode=SHARED\nEncrypType=WEP\nDefaultKeyID=1\nKey1Type=1\nKey1Str=abcde\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    const char *const names[] = {"printer", "scanner", "radio", "clock"};
    for (const char *name : names) {
        Station &device = testbed.station(name);
        device.behaviour.wep_key = {'a', 'b', 'c', 'd', 'e'};
        device.behaviour.wep_shared = true;
        device.startJoin("ci");
    }
    testbed.wait(5000);
    for (const char *name : names)
        EXPECT_TRUE(testbed.station(name).joined()) << name;
}

// Every device that associates receives message 1. If it contained a PMKID made from the passphrase, the device could
// try passphrases offline.
TEST(StationAccess, Message1HasNoPmkidOfThePassphrase)
{
    Testbed testbed("SSID=ci\nAuthMode=WPA2PSK\nEncrypType=AES\nWPAPSK=open sesame\nPMFMFPC=1\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    Station &attacker = testbed.station("villain");
    auto clueless = std::make_unique<Passphrase>("no idea");
    clueless->quirks.silent_from = 2;
    const Passphrase &his = *clueless;
    attacker.supplicant = std::move(clueless);
    attacker.startJoin("ci");
    testbed.wait(1500);
    ASSERT_FALSE(his.receivedMessages.empty());
    EXPECT_NE(air::derivePmkid(air::derivePmk("open sesame", "ci"), testbed.stack("vn0").address(), attacker.address(),
                               false),
              his.pmkid);
}
