#include "ql_wifi/embedded/ap/stations/ap_security.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/embedded/security/dot1x.h"
#include "ql_wifi/os/linux/lock.h"
#include "tests/fixtures/key_command.h"
#include "tests/fixtures/testbed.h"

#include "platform/air/handshake.h"
#include "platform/air/passphrase.h"
#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <utility>

namespace {

using air::Bytes;
using air::Passphrase;
using Heard = std::vector<u8>;

const std::string kKey = "open sesame", kNetwork = "SSID=ci\nWPAPSK=" + kKey + "\n";
const std::string kWpa2 = kNetwork + "AuthMode=WPA2PSK\nEncrypType=AES\n";
const std::string kWpa = kNetwork + "AuthMode=WPAPSK\nEncrypType=TKIP\n";
const std::string kWpa2Pmf = kWpa2 + "PMFMFPC=1\n";

struct WpaTestbed : Testbed {
    explicit WpaTestbed(const std::string &profile) : Testbed(profile) { EXPECT_EQ(0, open("vn0")); }

    Passphrase &setPassphrase(Station &station, const std::string &key = kKey)
    {
        station.supplicant = std::make_unique<Passphrase>(key);
        return static_cast<Passphrase &>(*station.supplicant);
    }
    Passphrase &supplicantOf(Station &station) { return static_cast<Passphrase &>(*station.supplicant); }
    // Starts to join, and waits until the station is associated and for "ms" milliseconds after that. Returns the
    // station's entry, or null.
    MAC_TABLE_ENTRY *join(Station &station, u64 ms = 1000)
    {
        station.startJoin("ci");
        kernel.runUntil([&] { return station.state() == Station::State::Associated; }, 1'000'000);
        wait(ms);
        return MacTableLookup(pAd, station.address().data());
    }
    // Sends one text to the station, one to all stations, and one from the station to the stack. Returns the texts that
    // arrive: "one all up" if all do.
    std::string sendDataBothWays(Station &station)
    {
        Stack lan = stack("vn0");
        station.receivedMessages(); // discards group frames that were sent before
        lan.send(station.address(), "one ");
        lan.send(air::BROADCAST_ADDRESS, "all ");
        station.sendMessage(lan.address(), "up");
        std::string through;
        for (const std::string &text : station.receivedMessages())
            through += text;
        for (const std::string &text : lan.receivedMessages())
            through += text;
        return through;
    }
    u8 portState(const MAC_TABLE_ENTRY *entry) const { return pAd->MacTab.tr_entry[entry->wcid].PortSecured; }
};

bool isEapol(const air::Frame &frame) { return frame.carriesData() && air::getNet16(frame.body(), 6) == air::EAPOL; }

} // namespace

TEST(WpaHandshake, StationExchangesDataOnlyAfterHandshake)
{
    const struct {
        const char *name;
        std::string profile;
        bool wpa2, ccmp;
        air::Cipher pairwise, group;
        Heard messages;
    } cases[] = {
        {"WPA2", kWpa2, true, true, air::Cipher::Ccmp, air::Cipher::Ccmp, {1, 3}},
        {"WPA2 with TKIP",
         kNetwork + "AuthMode=WPA2PSK\nEncrypType=TKIP\n",
         true,
         false,
         air::Cipher::Tkip,
         air::Cipher::Tkip,
         {1, 3}},
        {"WPA", kWpa, false, false, air::Cipher::Tkip, air::Cipher::Tkip, {1, 3, 5}},
        {"both, the best of them",
         kNetwork + "AuthMode=WPAPSKWPA2PSK\nEncrypType=TKIPAES\n",
         true,
         true,
         air::Cipher::Ccmp,
         air::Cipher::Tkip,
         {1, 3}},
        {"both, the oldest",
         kNetwork + "AuthMode=WPAPSKWPA2PSK\nEncrypType=TKIPAES\n",
         false,
         false,
         air::Cipher::Tkip,
         air::Cipher::Tkip,
         {1, 3, 5}},
        {"with guarded management", kWpa2Pmf, true, true, air::Cipher::Ccmp, air::Cipher::Ccmp, {1, 3}},
        {"and SHA-256", kWpa2Pmf + "PMFMFPR=1\n", true, true, air::Cipher::Ccmp, air::Cipher::Ccmp, {1, 3}},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name);
        WpaTestbed home(c.profile);
        Station &phone = home.station("phone");
        Passphrase &wpa = home.setPassphrase(phone);
        wpa.quirks.wpa2 = c.wpa2, wpa.quirks.ccmp = c.ccmp;
        const MAC_TABLE_ENTRY *entry = home.join(phone, 0);
        phone.sendMessage(home.stack("vn0").address(), "before its time");
        EXPECT_EQ("", home.sendDataBothWays(phone));
        home.wait(1000);

        EXPECT_EQ(c.messages, wpa.receivedMessages);
        EXPECT_EQ(Texts{}, wpa.refused);
        EXPECT_EQ(PORT_SECURED, home.portState(entry));
        EXPECT_EQ("one all up", home.sendDataBothWays(phone));
        EXPECT_EQ(c.pairwise, phone.pairwise.cipher);
        EXPECT_EQ(c.group, phone.group[1].cipher);
        EXPECT_EQ(0u, phone.counted.unreadable);

        phone.leave();
        home.wait(20);
        const SEC_CONFIG &sec = entry->SecConfig;
        EXPECT_EQ(32, std::count(sec.PMK, sec.PMK + 32, 0)) << "its keys go with it";
        EXPECT_EQ(64, std::count(sec.PTK, sec.PTK + 64, 0));
    }
}

// The station uses a later EAPOL version than the driver. Its message 2 repeats the RSN element of the association
// request, but with a vendor element in front.
TEST(WpaHandshake, StationWithVendorElementAndLaterEapolVersionJoins)
{
    WpaTestbed home(kWpa2);
    Station &phone = home.station("phone");
    Passphrase &wpa = home.setPassphrase(phone);
    wpa.quirks.element = air::buildSecurityElement({.group = air::Cipher::Ccmp, .ciphers = {4}, .akms = {2}}, true);
    wpa.quirks.element_later = {air::VENDOR_ELEMENT, 4, 0, 1, 2, 3};
    air::add(wpa.quirks.element_later, wpa.quirks.element);
    Bytes anonce, snonce;
    home.air.fate = [&](const air::Frame &frame) {
        constexpr std::size_t llc_len = 8;
        if (!isEapol(frame))
            return air::Fate::Arrives;
        Bytes said = frame.bytes;
        const std::span<u8> packet = std::span(said).last(frame.body().size() - llc_len);
        const auto nonce = packet.subspan(air::NONCE, 32);
        const bool is_from_phone = frame.address(2) == phone.address();
        if (Bytes &seen = is_from_phone ? snonce : anonce; seen.empty())
            seen.assign(nonce.begin(), nonce.end());
        if (!is_from_phone || std::exchange(packet[0], 3) == 3)
            return air::Fate::Arrives;
        std::fill_n(&packet[air::MIC], 16, u8{0});
        const Bytes ptk =
            air::derivePtk(air::derivePmk(kKey, "ci"), {phone.accessPoint(), phone.address(), anonce, snonce}, false);
        std::ranges::copy(air::computeEapolMic(2, ptk, packet), &packet[air::MIC]);
        phone.sendRawFrame(said);
        return air::Fate::IsLost;
    };
    home.join(phone);
    EXPECT_EQ((Heard{1, 3}), wpa.receivedMessages);
    EXPECT_EQ("one all up", home.sendDataBothWays(phone));
}

TEST(WpaHandshake, SecinfoShowsSecuredStations)
{
    WpaTestbed home(kWpa2);
    Station &phone = home.station("phone");
    home.setPassphrase(phone);
    home.join(phone);
    home.show("vn0", "secinfo");
    EXPECT_TRUE(home.kernel.logged(" 0\t127\tWPA2PSK\t\tAES\t\tAES\t\t1\t\tPORT_SECURED"));
    EXPECT_TRUE(home.kernel.logged("02:57:A0:00:00:01\t1\t1\tWPA2PSK\t\tAES\t\tPORT_SECURED"));
}

// The access point sends a message up to three times, one second apart. Then it deauthenticates the station.
TEST(WpaHandshake, InvalidOrMissingMessagesEndInDeauth)
{
    const struct {
        const char *name;
        void (*behave)(Passphrase &);
        Heard messages;
    } cases[] = {
        {"another passphrase", [](Passphrase &) {}, {1, 1, 1}},
        {"a wrong MIC in message 2", [](Passphrase &wpa) { wpa.quirks.wrong_mic_in = 2; }, {1, 1, 1}},
        {"a wrong MIC in message 4", [](Passphrase &wpa) { wpa.quirks.wrong_mic_in = 4; }, {1, 3, 3, 3}},
        {"an unknown replay counter in message 2", [](Passphrase &wpa) { wpa.quirks.wrong_counter_in = 2; }, {1, 1, 1}},
        {"an unknown replay counter in message 4",
         [](Passphrase &wpa) { wpa.quirks.wrong_counter_in = 4; },
         {1, 3, 3, 3}},
        {"no answer at all", [](Passphrase &wpa) { wpa.quirks.silent_from = 1; }, {1, 1, 1}},
        {"no answer to message 3", [](Passphrase &wpa) { wpa.quirks.silent_from = 3; }, {1, 3, 3, 3}},
        {"another element than before", // happens when forged beacons made the station choose a weaker cipher
         [](Passphrase &wpa) { wpa.quirks.element_later = Bytes(22, 1); },
         {1, 1, 1}},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name);
        WpaTestbed home(kWpa2);
        Station &phone = home.station("phone");
        Passphrase &wpa = home.setPassphrase(phone, c.name == cases[0].name ? "open barley" : kKey);
        c.behave(wpa);
        home.join(phone, 3000);
        EXPECT_EQ("", home.sendDataBothWays(phone));
        EXPECT_TRUE(MacTableLookup(home.pAd, phone.address().data()));
        home.wait(200);
        EXPECT_EQ(c.messages, wpa.receivedMessages);
        EXPECT_EQ(15, phone.deauth);
        EXPECT_FALSE(MacTableLookup(home.pAd, phone.address().data()));
    }
}

TEST(WpaHandshake, SucceedsDespiteLostOrDuplicateMessage)
{
    for (const std::string &profile : {kWpa2, kWpa})
        for (const air::Fate fate : {air::Fate::IsLost, air::Fate::IsDuplicated})
            for (u32 which = 0; which < (profile == kWpa ? 6u : 4u); which++) {
                SCOPED_TRACE((profile == kWpa ? "WPA, " : "WPA2, ") + std::string("message ") +
                             std::to_string(which + 1) + (fate == air::Fate::IsLost ? " is lost" : " comes twice"));
                WpaTestbed home(profile);
                Station &phone = home.station("phone");
                home.setPassphrase(phone);
                u32 seen = 0;
                home.air.fate = [&](const air::Frame &frame) {
                    return isEapol(frame) && seen++ == which ? fate : air::Fate::Arrives;
                };
                home.join(phone, 3000);
                EXPECT_TRUE(phone.joined());
                EXPECT_EQ("one all up", home.sendDataBothWays(phone));
            }
}

// Only the access point may send message 1. If the driver accepted message 1 from a station, the station could replace
// the access point's nonce, from which the keys are derived.
TEST(WpaHandshake, Message1FromStationIsIgnored)
{
    WpaTestbed home(kWpa2);
    Station &phone = home.station("phone");
    Passphrase &wpa = home.setPassphrase(phone);
    wpa.quirks.silent_from = 1;
    const MAC_TABLE_ENTRY *entry = home.join(phone, 150);
    const SEC_HANDSHAKE before = entry->SecConfig.Handshake;
    constexpr u16 pairwise = 0x8, ack = 0x80;
    Bytes message = wpa.message(1, pairwise | ack, {});
    message[16] = 9; // a higher replay counter than that of the access point
    phone.send(air::buildEthernetFrame(phone.accessPoint(), phone.address(), air::EAPOL, message));
    home.wait(10);
    EXPECT_EQ(0, std::memcmp(&before.ANonce, &entry->SecConfig.Handshake.ANonce, sizeof before.ANonce));
    EXPECT_EQ(WPA_STATE_MSG1_SENT, entry->SecConfig.Handshake.WpaState);
    EXPECT_EQ(PORT_NOT_SECURED, home.portState(entry));
}

// The group key is renewed when more than the configured 10 s have passed. Its key ID alternates between 1 and 2. All
// frames must arrive after each renewal.
TEST(WpaHandshake, GroupKeyIsRenewedAtEachInterval)
{
    for (const std::string &profile : {kWpa2Pmf, kWpa}) {
        SCOPED_TRACE(profile);
        WpaTestbed home(profile + "RekeyMethod=TIME\nRekeyInterval=10\n");
        Station &phone = home.station("phone"), &laptop = home.station("laptop");
        home.setPassphrase(phone);
        home.setPassphrase(laptop);
        home.join(phone);
        home.join(laptop);
        const Bytes first = phone.group[1].bytes;
        for (u8 id : {2, 1}) {
            home.wait(11500);
            EXPECT_EQ(5, home.supplicantOf(phone).receivedMessages.back());
            EXPECT_EQ("one all up", home.sendDataBothWays(phone));
            EXPECT_EQ("one all up", home.sendDataBothWays(laptop));
            EXPECT_NE(first, phone.group[id].bytes);
        }
        EXPECT_EQ(Texts{}, home.supplicantOf(phone).refused);
    }
}

// A station that was unreachable during the renewal must get the new group key later. Otherwise it would receive no
// group frames until the next renewal, often an hour later.
TEST(WpaHandshake, UnreachableStationGetsGroupKeyLater)
{
    WpaTestbed home(kWpa2 + "RekeyMethod=TIME\nRekeyInterval=200\n");
    Station &phone = home.station("phone");
    home.setPassphrase(phone);
    home.join(phone);
    home.wait(195'000);
    const u8 channel = phone.channel();
    phone.tuneTo(0);
    home.wait(20'000);
    phone.tuneTo(channel);
    home.wait(70'000);
    EXPECT_EQ("one all up", home.sendDataBothWays(phone));
}

// A daemon on the host authenticates the station by 802.1X. When the station returns, it joins with its cached PMK and
// needs no new authentication.
TEST(WpaHandshake, StationJoinsWithPmkFromDot1xDaemon)
{
    WpaTestbed home("SSID=ci\nAuthMode=WPA2\nEncrypType=AES\n");
    Station &phone = home.station("phone");
    const Bytes pmk(32, 0x5A);
    phone.supplicant = std::make_unique<Passphrase>(pmk);
    const auto takeEapolStartCount = [&] { // EAPOL-Start frames that reached the daemon
        u32 count = 0;
        for (const Bytes &frame : home.stack("vn0").takeReceivedFrames())
            count += air::getNet16(frame, 12) == air::EAPOL && frame[15] == 1;
        return count;
    };
    const MAC_TABLE_ENTRY *entry = home.join(phone);
    EXPECT_EQ(1u, takeEapolStartCount()) << "by the driver";
    home.supplicantOf(phone).sendEapolStart(phone);
    EXPECT_EQ(1u, takeEapolStartCount()) << "by the station";
    EXPECT_EQ(Heard{}, home.supplicantOf(phone).receivedMessages);

    const auto tell = [&](void (*operation)(VSMP_ADAPTER *, IOCTL_REQ_DATA *), Bytes payload,
                          std::size_t unreadable = 0) {
        u8 *user = home.kernel.mapUserMemory(payload.size(), payload.size() - unreadable, payload.size());
        std::copy(payload.begin(), payload.end() - std::ptrdiff_t(unreadable), user);
        IOCTL_REQ_DATA request{.pointer = user, .length = u16(payload.size())};
        home.pAd->OS_Handle->ioctl_if = 0;
        operation(home.pAd, &request);
        home.wait(50);
    };
    Bytes key(4);
    air::add(key, phone.address());
    key.resize(20);
    key[16] = 32;
    air::add(key, pmk);
    const u8(&known)[32] = home.pAd->ApCfg.MBSSID[0].wdev.SecConfig.PMK;
    const Bytes before(known, known + 32);
    tell(Dot1xIoctlAddWPAKey, key, 32);
    EXPECT_EQ(before, Bytes(known, known + 32)) << "a key of zeros in place of one that can't be read";
    tell(Dot1xIoctlAddWPAKey, key);
    tell(Dot1xIoctlRadiusData, air::buildEthernetFrame(phone.address(), phone.accessPoint(), air::EAPOL,
                                                       std::array<u8, 8>{1, 0, 0, 4, 3, 7, 0, 4})); // EAP-Success
    EXPECT_EQ((Heard{1, 3}), home.supplicantOf(phone).receivedMessages);
    EXPECT_EQ(PORT_SECURED, home.portState(entry));
    EXPECT_EQ("one all up", home.sendDataBothWays(phone));

    phone.leave();
    home.wait(50);
    takeEapolStartCount();
    home.join(phone);
    EXPECT_EQ(0u, takeEapolStartCount());
    EXPECT_EQ((Heard{1, 3, 1, 3}), home.supplicantOf(phone).receivedMessages);
    EXPECT_EQ(16u, home.supplicantOf(phone).pmkid.size());
    EXPECT_EQ("one all up", home.sendDataBothWays(phone));
}

// Any device can repeat a station's association request, even while the group key is renewed and frames for the station
// are queued.
TEST(WpaHandshake, NewAssociationCancelsPendingGroupKeyAndFrames)
{
    WpaTestbed home(kWpa2 + "RekeyMethod=TIME\nRekeyInterval=10\nFragThreshold=600;600\n");
    Station &phone = home.station("phone");
    Passphrase &wpa = home.setPassphrase(phone);
    Bytes request;
    home.air.fate = [&](const air::Frame &frame) {
        if (frame.kind() == air::ASSOCIATION_REQUEST)
            request = frame.bytes;
        return air::Fate::Arrives;
    };
    home.join(phone);
    home.air.fate = nullptr;
    wpa.quirks.silent_from = 5;
    home.kernel.runUntil([&] { return wpa.receivedMessages.back() == 5; }, 20'000'000);
    home.wait(950);
    flags_set(&home.pAd->Flags, fVSMP_ADAPTER_DISABLE_DEQUEUE);
    home.stack("vn0").send(
        air::buildEthernetFrame(phone.address(), home.stack("vn0").address(), air::TEST_ETHERTYPE, Bytes(900)));
    home.kernel.send(
        "vn0", air::buildEthernetFrame(phone.address(), home.stack("vn0").address(), air::TEST_ETHERTYPE, Bytes(90)));
    phone.sendRawFrame(request); // the chip has not sent the short frame yet
    home.wait(30);
    flags_clear(&home.pAd->Flags, fVSMP_ADAPTER_DISABLE_DEQUEUE);
    // if frames for the phone were still queued, the driver would now send them unencrypted
    home.stack("vn0").send(air::BROADCAST_ADDRESS, "go on");
    wpa.receivedMessages.clear();
    home.wait(200);
    EXPECT_EQ(Heard{1}, wpa.receivedMessages) << "the group's key, for everybody to read";
}

// Message 3 contains the old group key. When the station's message 4 arrives, the access point already has a new group
// key.
TEST(WpaHandshake, StationThatJoinsDuringRekeyGetsNewGroupKey)
{
    for (const u32 late_ms : {0, 700}) {
        WpaTestbed home(kWpa2 + "RekeyMethod=TIME\nRekeyInterval=10\n");
        Station &phone = home.station("phone"), &laptop = home.station("laptop");
        home.setPassphrase(phone);
        home.setPassphrase(laptop);
        home.join(phone);
        const SEC_CONFIG &sec = home.pAd->ApCfg.MBSSID[0].wdev.SecConfig;
        home.kernel.runUntil([&] { return sec.RekeyCounter == sec.RekeyInterval; }, 20'000'000);
        home.wait(850);

        Bytes late;
        u32 seen = 0;
        home.air.fate = [&](const air::Frame &frame) {
            if (frame.address(2) != laptop.address() || !isEapol(frame) || ++seen != 2)
                return air::Fate::Arrives;
            late = frame.bytes;
            return air::Fate::IsLost;
        };
        laptop.startJoin("ci");
        const u8 before = sec.GroupKeyId;
        home.kernel.runUntil([&] { return sec.GroupKeyId != before; }, 1'000'000);
        home.air.fate = nullptr;
        ASSERT_FALSE(late.empty());
        home.wait(late_ms);
        laptop.sendRawFrame(late);
        home.wait(3000);
        EXPECT_EQ((Heard{1, 3, 5}), home.supplicantOf(laptop).receivedMessages);
        EXPECT_EQ("one all up", home.sendDataBothWays(laptop));
    }
}

// A device without the station's key can send EAPOL frames in the station's name. Only the WPA handshake may read these
// frames: they are not forwarded to the stack or to other stations.
TEST(WpaHandshake, UnencryptedEapolOfSecuredStationIsNotForwarded)
{
    WpaTestbed home(kWpa2);
    Station &phone = home.station("phone"), &laptop = home.station("laptop");
    home.setPassphrase(phone);
    home.setPassphrase(laptop);
    home.join(phone);
    home.join(laptop);
    Stack lan = home.stack("vn0");
    lan.takeReceivedFrames();
    laptop.takeReceivedFrames();
    const auto send = [&](const air::Address &to) {
        phone.send(air::buildEthernetFrame(to, phone.address(), air::EAPOL, std::array<u8, 4>{1, 0, 0, 0}));
        home.wait(5);
        return lan.takeReceivedFrames().size() + laptop.takeReceivedFrames().size();
    };
    const air::Address host{2, 2, 2, 2, 2, 2};
    EXPECT_EQ(1u, send(host));
    phone.pairwise = {};
    EXPECT_EQ(0u, send(host));
    EXPECT_EQ(0u, send(laptop.address()));
    EXPECT_EQ(0u, send(air::BROADCAST_ADDRESS));
}

// Many phones announce in their association request that they support WPS. A device without the phone's key must not
// start WPS in the phone's name: at the end of WPS, the phone would be deauthenticated.
TEST(WpaHandshake, ForgedEapolStartBeginsNoWps)
{
    WpaTestbed home(kWpa2Pmf + "WscConfMode=7\nWscConfStatus=2\n");
    Station &phone = home.station("phone");
    phone.behaviour.more_elements = {0xDD, 9, 0x00, 0x50, 0xF2, 0x04, 0x10, 0x4A, 0, 1, 0x10};
    Passphrase &wpa = home.setPassphrase(phone);
    home.join(phone);
    const air::Key key = std::exchange(phone.pairwise, {});
    wpa.sendEapolStart(phone);
    phone.pairwise = key;
    home.wait(30'000);
    EXPECT_EQ("one all up", home.sendDataBothWays(phone));
}

// In each run, another allocation during the handshake fails. The station must still join, and its port may open only
// when the chip has the key.
TEST(WpaHandshake, SucceedsAfterFailedAllocation)
{
    for (u32 nth = 1; nth <= 12; nth++) {
        SCOPED_TRACE(nth);
        WpaTestbed home(kWpa2);
        Station &phone = home.station("phone");
        home.setPassphrase(phone);
        u32 seen = 0;
        home.air.fate = [&](const air::Frame &frame) {
            if (isEapol(frame) && ++seen == 2)
                home.kernel.faults.allocation = nth;
            return air::Fate::Arrives;
        };
        home.join(phone, 5000);
        home.kernel.faults.allocation = 0;
        home.air.fate = nullptr;
        EXPECT_EQ("one all up", home.sendDataBothWays(phone));
    }
}

// Without periodic rekeying, no later renewal would install the group key. So a failed installation must be repeated.
TEST(WpaHandshake, GroupKeyInstallIsRetriedAfterFailedAllocation)
{
    WpaTestbed home(kWpa2 + "RekeyMethod=DISABLE\n");
    WDEV &wdev = home.pAd->ApCfg.MBSSID[0].wdev;
    const auto reserve = std::exchange(home.pAd->HwCtrl.ReserveHead, nullptr);
    home.kernel.faults.allocation = 1;
    APKeyTableInit(home.pAd, &wdev);
    home.pAd->HwCtrl.ReserveHead = reserve;
    ASSERT_FALSE(wdev.SecConfig.GtkInstalled);
    APStartRekeyTimer(home.pAd, &wdev);
    home.wait(1500);
    Station &phone = home.station("phone");
    home.setPassphrase(phone);
    home.join(phone);
    EXPECT_EQ("one all up", home.sendDataBothWays(phone));
    home.wait(1000);
    EXPECT_FALSE(kern::timer_pending(wdev.SecConfig.GroupRekeyTimer.os_timer));
}

TEST(WpaHandshake, StationIsDeauthenticatedWhenFirmwareRefusesKey)
{
    WpaTestbed home(kWpa2);
    Station &phone = home.station("phone");
    home.setPassphrase(phone);
    chip::Firmware &firmware = *home.qchip.firmware;
    u32 refused = 0;
    firmware.watcher = [&](const chip::Command &command) {
        if (!installs_key(command))
            return;
        refused++;
        firmware.setReplyQuirk(EXT_CMD_ID_WTBL_UPDATE, {.times = 1, .status = 1});
    };
    home.join(phone);
    firmware.watcher = nullptr;
    EXPECT_EQ(2u, refused) << "the command is sent twice";
    EXPECT_EQ(1, phone.deauth);
    EXPECT_FALSE(MacTableLookup(home.pAd, phone.address().data()));
    home.join(phone);
    EXPECT_EQ("one all up", home.sendDataBothWays(phone));
}

// When a station associates again without a deauthentication, the driver notifies the 802.1X daemon. The daemon then
// ends the station's old session.
TEST(WpaHandshake, Dot1xDaemonLearnsOfNewAssociation)
{
    WpaTestbed home("SSID=ci\nAuthMode=WPA2\nEncrypType=AES\n");
    Station &phone = home.station("phone");
    phone.supplicant = std::make_unique<Passphrase>(Bytes(32, 0x5A));
    const auto takeRejoinNoticeCount = [&] {
        u32 count = 0;
        for (const Bytes &frame : home.stack("vn0").takeReceivedFrames())
            count += air::getNet16(frame, 12) == air::EAPOL && frame[14] == 0xDD;
        return count;
    };
    home.join(phone);
    EXPECT_EQ(0u, takeRejoinNoticeCount());
    phone.leaveSilently();
    home.join(phone);
    EXPECT_EQ(1u, takeRejoinNoticeCount());
}

// After two MIC failures within a minute, the access point deauthenticates all stations and accepts none for another
// minute.
TEST(WpaHandshake, OnlyValidMicFailureReportsStartCountermeasures)
{
    WpaTestbed home(kWpa);
    Station &phone = home.station("phone"), &laptop = home.station("laptop");
    Passphrase &wpa = home.setPassphrase(phone);
    home.setPassphrase(laptop);
    home.join(phone);
    home.join(laptop);
    Bytes forged = wpa.message(0, 0xF00, {}); // key information: MIC, Secure, Error and Request bits
    forged[81] ^= 1;                          // makes the MIC invalid
    for (u32 i = 0; i < 3; i++)
        phone.send(air::buildEthernetFrame(phone.accessPoint(), phone.address(), air::EAPOL, forged));
    wpa.reportMicFailure(phone);
    home.wait(20);
    EXPECT_TRUE(phone.joined() && laptop.joined());
    wpa.reportMicFailure(phone);
    home.wait(20);
    EXPECT_EQ(14, phone.deauth);
    EXPECT_EQ(14, laptop.deauth);
    EXPECT_FALSE(laptop.join("ci"));
    home.wait(60'000);
    EXPECT_TRUE(laptop.join("ci"));
    home.join(phone);
    wpa.reportMicFailure(phone);
    home.wait(20);
    EXPECT_TRUE(phone.joined() && laptop.joined()) << "a single MIC failure, more than a minute after the last one";
}

// One BSS closes while another one stays up. Group frames that are still queued for the closed BSS would be sent
// unencrypted.
TEST(WpaHandshake, QueuedGroupFramesAreDroppedWhenBssCloses)
{
    WpaTestbed home("SSID1=open\nSSID2=ci\nBssidNum=2\nWPAPSK2=" + kKey +
                    "\nAuthMode=OPEN;WPA2PSK\nEncrypType=NONE;AES\n");
    EXPECT_EQ(0, home.open("vn1"));
    Station &phone = home.station("phone");
    home.setPassphrase(phone);
    home.join(phone);
    u32 &tokens = home.pAd->PktTokenCtrl->TxTokenQue.list->FreeTokenNum;
    const u32 all = std::exchange(tokens, 0);
    home.stack("vn1").send(air::BROADCAST_ADDRESS, "a secret");
    EXPECT_EQ(1u, home.pAd->FastPathTxQue.Number);
    home.kernel.ifDown("vn1");
    EXPECT_EQ(0u, home.pAd->FastPathTxQue.Number);
    tokens = all;
}

// Message 4 is unencrypted, so any device can repeat it. If the driver handled each copy, it would send the firmware a
// command each time to open the port.
TEST(WpaHandshake, DuplicateMessage4IsIgnored)
{
    WpaTestbed home(kWpa2Pmf);
    Station &phone = home.station("phone"), &attacker = home.station("villain");
    home.setPassphrase(phone);
    Bytes last;
    home.air.fate = [&](const air::Frame &frame) {
        if (frame.address(2) == phone.address() && isEapol(frame))
            last = frame.bytes;
        return air::Fate::Arrives;
    };
    home.join(phone);
    home.air.fate = nullptr;
    attacker.tuneTo(phone.channel());
    const u64 before = home.qchip.firmware->commands_with_reply;
    for (u32 i = 0; i < 50; i++)
        attacker.sendRawFrame(last);
    home.wait(50);
    EXPECT_GE(before + 5, home.qchip.firmware->commands_with_reply);
    EXPECT_EQ("one all up", home.sendDataBothWays(phone));
}

// A device without the key repeats frames of other devices, unchanged or with a wrong bit. The access point must not
// send unencrypted data or use a packet number twice, and stations with PMF must stay associated.
TEST(WpaHandshake, ReplayedFramesCauseNoUnencryptedDataOrPnReuse)
{
    for (u32 seed = 0; seed < 6; seed++) {
        SCOPED_TRACE(seed);
        const bool guarded = seed % 2;
        WpaTestbed home((guarded ? kWpa2Pmf : kWpa2) + "RekeyMethod=TIME\nRekeyInterval=10\nFragThreshold=600;600\n");
        Station *const guests[] = {&home.station("phone"), &home.station("laptop")},
                       &attacker = home.station("villain");
        std::mt19937 dice(seed);
        std::vector<Bytes> said;
        home.air.fate = [&](const air::Frame &frame) {
            if (!frame.key && frame.address(2) != guests[0]->accessPoint())
                said.push_back(frame.bytes);
            return air::Fate::Arrives;
        };
        for (Station *sta : guests) {
            home.setPassphrase(*sta);
            home.join(*sta);
        }
        home.air.fate = nullptr;
        attacker.tuneTo(guests[0]->channel());

        u32 sent_away = 0;
        const air::Address lan = home.stack("vn0").address();
        for (u32 i = 0; i < 400; i++) {
            Station &sta = *guests[dice() % 2];
            if (dice() % 2) {
                Bytes frame = said[dice() % said.size()];
                if (dice() % 3 == 0)
                    frame[dice() % frame.size()] ^= u8(1 << dice() % 8);
                attacker.sendRawFrame(frame);
            } else if (dice() % 3) {
                const air::Address to = dice() % 3 ? sta.address() : air::BROADCAST_ADDRESS;
                home.kernel.send("vn0",
                                 air::buildEthernetFrame(to, lan, air::TEST_ETHERTYPE, Bytes(dice() % 2 ? 90 : 900)));
                sta.sendMessage(lan, "up");
            } else {
                home.wait(dice() % 300);
            }
            if (sta.state() == Station::State::Away) {
                sent_away++;
                sta.startJoin("ci");
            }
        }
        EXPECT_TRUE(!guarded || !sent_away);
        // Without PMF, a forged authentication request ends an association. The station notices this only when it sends
        // data.
        home.wait(5000);
        for (Station *sta : guests)
            sta->sendMessage(lan, "up");
        home.wait(1000);
        home.stack("vn0").receivedMessages();
        for (Station *sta : guests) {
            EXPECT_TRUE(sta->joined() || sta->join("ci"));
            EXPECT_EQ("one all up", home.sendDataBothWays(*sta));
        }
    }
}

// Frames for a station in power save wait in the chip without a time limit. They must be dropped when the station
// associates again. Otherwise they would be sent unencrypted, because the station has no key yet.
TEST(WpaHandshake, ForgedAssociationRevealsNoBufferedFrames)
{
    for (const bool wep : {false, true}) {
        WpaTestbed home(wep ? "SSID=ci\nAuthMode=OPEN\nEncrypType=WEP\nDefaultKeyID=1\nKey1Type=1\nKey1Str=abcde\n"
                            : kWpa2);
        Station &phone = home.station("phone");
        if (wep)
            phone.behaviour.wep_key = {'a', 'b', 'c', 'd', 'e'};
        else
            home.setPassphrase(phone);
        Bytes request;
        u32 in_clear = 0;
        home.air.fate = [&](const air::Frame &frame) {
            if (frame.kind() == air::ASSOCIATION_REQUEST)
                request = frame.bytes;
            in_clear += frame.carriesData() && !isEapol(frame) && !frame.key;
            return air::Fate::Arrives;
        };
        home.join(phone);
        phone.doze();
        // the frame is sent right after a beacon, so that only the next beacon announces it
        const u64 beacons = phone.counted.beacons;
        home.kernel.runUntil([&] { return phone.counted.beacons > beacons; }, 200'000);
        home.kernel.send("vn0", air::buildEthernetFrame(phone.address(), home.stack("vn0").address(),
                                                        air::TEST_ETHERTYPE, Bytes(90)));
        request[1] |= wep ? 0 : air::POWER_MANAGEMENT;
        phone.sendRawFrame(request);
        home.wait(500);
        EXPECT_EQ(0u, in_clear) << wep;
        home.join(phone);
        EXPECT_EQ("one all up", home.sendDataBothWays(phone)) << wep;
        home.air.fate = nullptr;
        if (wep)
            home.air.watcher.violations.clear(); // the packet numbers of a WEP key start again with each association
    }
}

// All packets of the BSS count towards the next renewal, also frames of multicast streams. RekeyInterval counts
// thousands of packets.
TEST(WpaHandshake, GroupKeyIsRenewedAfterConfiguredPacketCount)
{
    WpaTestbed testbed(kWpa2 + "RekeyMethod=PKT\nRekeyInterval=10\n");
    Station &phone = testbed.station("phone");
    testbed.setPassphrase(phone);
    ASSERT_TRUE(phone.join("ci"));
    std::vector<air::Bytes> keys;
    testbed.air.tap = [&](const air::Frame &frame) {
        if (frame.isGroupFrame() && frame.key && (keys.empty() || keys.back() != frame.key.bytes))
            keys.push_back(frame.key.bytes);
    };
    constexpr u32 frames = 15'000;
    Stack lan = testbed.stack("vn0");
    NetDevice *dev = testbed.kernel.device("vn0");
    const u64 before = dev->netdev_ops->get_stats(dev)->tx_packets;
    for (u32 i = 0; i < frames; i++) {
        testbed.kernel.send("vn0", air::buildEthernetFrame(air::BROADCAST_ADDRESS, lan.address(), "news"));
        testbed.kernel.run(500);
    }
    testbed.wait(3000);
    lan.send(air::BROADCAST_ADDRESS, "news");
    testbed.air.tap = nullptr;
    EXPECT_EQ(2u, keys.size()) << "a new one after 10,000 packets";
    EXPECT_LE(frames, dev->netdev_ops->get_stats(dev)->tx_packets - before);
}
