// The sender of a forged frame uses an address that isn't its own, for example that of a station or a BSS. Such frames
// must not disconnect or change any station.
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "tests/fixtures/testbed.h"

#include "platform/air/handshake.h"
#include "platform/air/passphrase.h"
#include "platform/chip/data_path.h"

#include <cstring>
#include <gtest/gtest.h>

namespace {

constexpr u8 ASSOC_REQ = 0x00, AUTH = 0xB0, DATA = 0x08, TO_DS = 0x01;
constexpr u16 FOR_STATIONS = 0x0421;

air::Bytes makeFrameToBss(u8 kind, u8 flags, const air::Address &bssid, const air::Address &from,
                          const air::Bytes &body)
{
    air::Bytes bytes = air::header(kind, flags, {bssid, from, bssid});
    air::add(bytes, body);
    return bytes;
}

air::Bytes assocRequestBody(const std::string &ssid, const air::Bytes &more = {})
{
    air::Bytes body{u8(FOR_STATIONS), u8(FOR_STATIONS >> 8), 10, 0, 0, u8(ssid.size())};
    body.insert(body.end(), ssid.begin(), ssid.end());
    body.insert(body.end(), {1, 4, 0x82, 0x84, 0x8B, 0x96});
    body.insert(body.end(), more.begin(), more.end());
    return body;
}

} // namespace

TEST(ForgedFrames, BroadcastAndOwnBssidCannotAssociate)
{
    Testbed testbed("BssidNum=2\nSSID1=ci\nSSID2=guests\n");
    testbed.open("vn0");
    testbed.open("vn1");
    Station &phone = testbed.station("phone"), &foreign_sta = testbed.station("stranger");
    ASSERT_TRUE(phone.join("ci"));
    foreign_sta.tuneTo(phone.channel());
    const air::Address vn0 = testbed.stack("vn0").address(), vn1 = testbed.stack("vn1").address();

    // If the broadcast address could associate, a deauthentication for it would disconnect all stations. If the address
    // of a BSS could associate, the forger would get frames that are for the BSS.
    for (const air::Address &from : {air::BROADCAST_ADDRESS, vn1}) {
        foreign_sta.sendRawFrame(
            makeFrameToBss(DATA, TO_DS, vn0, from, {0xAA, 0xAA, 3, 0, 0, 0, 0x88, 0xB5, 'h', 'i'}));
        foreign_sta.sendRawFrame(makeFrameToBss(AUTH, 0, vn0, from, {0, 0, 1, 0, 0, 0}));
        testbed.wait(50);
        foreign_sta.sendRawFrame(makeFrameToBss(ASSOC_REQ, 0, vn0, from, assocRequestBody("ci")));
        testbed.wait(50);
        EXPECT_EQ(nullptr, MacTableLookup(testbed.pAd, from.data()));
    }
    EXPECT_TRUE(phone.joined());
    phone.sendMessage(vn1, "for the other network");
    testbed.wait(10);
    EXPECT_EQ(Texts{"for the other network"}, testbed.stack("vn0").receivedMessages());
}

// The requests are refused because of the SSID, the cipher, or the protection of management frames.
TEST(ForgedFrames, RefusedAssocRequestChangesNoStation)
{
    const air::Bytes sleeps_otherwise{0xDD, 7, 0x00, 0x50, 0xF2, 0x02, 0x00, 0x01, 0x00},
        with_tkip = air::buildSecurityElement({.group = air::Cipher::Ccmp, .ciphers = {2}, .akms = {2}}, true);
    const std::string wpa2 =
        "SSID=ci\nAPSDCapable=1\nWscConfMode=7\nAuthMode=WPA2PSK\nEncrypType=AES\nWPAPSK=open sesame\n";
    const struct {
        std::string profile, ssid;
        air::Bytes elements;
    } cases[] = {
        {"SSID=ci\nAPSDCapable=1\n", "other", sleeps_otherwise},
        {wpa2, "other", {}},
        {wpa2, "ci", with_tkip},
        {wpa2 + "PMFMFPC=1\n", "ci", {}},
    };
    for (const auto &c : cases) {
        Testbed testbed(c.profile);
        testbed.open("vn0");
        Station &phone = testbed.station("phone"), &foreign_sta = testbed.station("stranger");
        phone.behaviour.uapsd = 0x0F;
        if (c.profile.starts_with(wpa2))
            phone.supplicant = std::make_unique<air::Passphrase>("open sesame");
        ASSERT_TRUE(phone.join("ci"));
        testbed.wait(500);
        MAC_TABLE_ENTRY &entry = *MacTableLookup(testbed.pAd, phone.address().data());
        entry.HTC_AAD_OM_Freeze = TRUE; // the driver knows how to decrypt the station's frames with an HT control field
        WSC_CTRL &setup = testbed.pAd->ApCfg.MBSSID[0].WscControl;
        std::copy(phone.address().begin(), phone.address().end(), setup.EntryAddr);
        MAC_TABLE_ENTRY before;
        std::memcpy(static_cast<void *>(&before), &entry, sizeof entry);

        foreign_sta.tuneTo(phone.channel());
        foreign_sta.sendRawFrame(
            makeFrameToBss(ASSOC_REQ, 0, phone.accessPoint(), phone.address(), assocRequestBody(c.ssid, c.elements)));
        testbed.wait(50);
        before.SecConfig.PmfCfg = entry.SecConfig.PmfCfg; // an SA query may have begun
        EXPECT_EQ(0, std::memcmp(&before, &entry, sizeof entry)) << &c - cases;
        EXPECT_EQ(phone.address()[5], setup.EntryAddr[5]) << "its setup goes on, " << &c - cases;
    }
}

// A forged association in the same or another BSS replaces the station's entry. The station still considers itself
// associated, but no longer receives anything. The access point must therefore deauthenticate it.
TEST(ForgedFrames, StationReplacedByForgedAssociationIsDeauthenticated)
{
    const air::Bytes wps_element{0xDD, 14, 0, 0x50, 0xF2, 4, 0x10, 0x4A, 0, 1, 0x10, 0x10, 0x3A, 0, 1, 1},
        rsn_element = air::buildSecurityElement({.group = air::Cipher::Ccmp, .ciphers = {4}, .akms = {1}}, true);
    const struct {
        const char *auth, *cipher; // security settings of the second BSS
        air::Bytes asks_for;
        u8 channel = 6;
        bool here = false, was_open = false;
    } cases[] = {{"OPEN", "NONE", {}},
                 {"OPEN", "WEP", {}, 36},
                 {"WPA2", "AES", rsn_element, 36},
                 {"OPEN", "NONE", wps_element, 6, true},
                 {"OPEN", "NONE", {}, 36, false, true}};
    for (const auto &c : cases) {
        Testbed testbed("BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;" + std::string(c.channel == 6 ? "9" : "14") +
                        "\nChannel=6;" + std::to_string(c.channel) +
                        "\nSSID1=safe\nSSID2=other\nAuthMode=" + (c.was_open ? "OPEN;" : "WPA2PSK;") + c.auth +
                        "\nEncrypType=" + (c.was_open ? "NONE;" : "AES;") + c.cipher +
                        "\nWPAPSK1=open sesame\nKey1Type=0\nKey1Str2=abcde\nWscConfMode=7;0\nWscConfStatus=2;2\n");
        testbed.open("vn0");
        testbed.open("vn1");
        Station &phone = testbed.station("phone"), &foreign_sta = testbed.station("stranger");
        if (!c.was_open)
            phone.supplicant = std::make_unique<air::Passphrase>("open sesame");
        ASSERT_TRUE(phone.join("safe"));
        testbed.wait(1000);
        foreign_sta.tuneTo(c.channel);
        const air::Address bss = testbed.stack(c.here ? "vn0" : "vn1").address();
        for (u32 i = 0; i < 2; i++) { // the first request only removes the station from its old BSS
            foreign_sta.sendRawFrame(makeFrameToBss(AUTH, 0, bss, phone.address(), {0, 0, 1, 0, 0, 0}));
            testbed.wait(20);
        }
        foreign_sta.sendRawFrame(makeFrameToBss(ASSOC_REQ, 0, bss, phone.address(),
                                                assocRequestBody(c.here ? "safe" : "other", c.asks_for)));
        testbed.wait(100);
        phone.sendMessage(testbed.stack("vn0").address(), "hello?");
        testbed.wait(100);
        EXPECT_FALSE(phone.joined()) << c.auth << c.cipher << c.here;
        EXPECT_TRUE(phone.join("safe")) << c.auth << c.cipher << c.here;
    }
}

// A station on 5 GHz sleeps while it scans 2.4 GHz. If the probe response used the station's entry, the chip would hold
// the response until the station wakes up.
TEST(ForgedFrames, ProbeResponseDoesNotUseStationEntry)
{
    Testbed testbed("BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nSSID1=two\nSSID2=five\n");
    testbed.open("vn0");
    testbed.open("vn1");
    Station &phone = testbed.station("phone"), &foreign_sta = testbed.station("stranger");
    ASSERT_TRUE(phone.join("five"));
    const MAC_TABLE_ENTRY *entry = MacTableLookup(testbed.pAd, phone.address().data());
    ASSERT_TRUE(entry);
    u32 answers = 0;
    testbed.qchip.data->onAir = [&](const chip::Sent &how, std::span<const u8> bytes) {
        if (bytes[0] != air::PROBE_RESPONSE)
            return;
        answers++;
        EXPECT_EQ(testbed.pAd->ApCfg.MBSSID[0].wdev.OmacIdx, how.own_mac);
        EXPECT_NE(entry->wcid, how.station);
    };
    foreign_sta.tuneTo(6);
    foreign_sta.sendRawFrame(makeFrameToBss(air::PROBE_REQUEST, 0, air::BROADCAST_ADDRESS, phone.address(),
                                            {0, 0, 1, 4, 0x82, 0x84, 0x8B, 0x96}));
    testbed.wait(50);
    EXPECT_LT(0u, answers);
}

// The chip searches for a sender's key only among the stations of the BSS to which the frame was sent. The driver must
// therefore drop a frame that has the address of a protected station, but was sent to another BSS.
TEST(ForgedFrames, FramesForOtherBssDoNotAffectProtectedStation)
{
    Testbed testbed(
        "BssidNum=2\nSSID1=open\nSSID2=safe\nAuthMode=OPEN;WPA2PSK\nEncrypType=NONE;AES\nWPAPSK2=open sesame\n"
        "PMFMFPC=0;1\n");
    testbed.open("vn0");
    testbed.open("vn1");
    Station &phone = testbed.station("phone"), &foreign_sta = testbed.station("stranger");
    phone.supplicant = std::make_unique<air::Passphrase>("open sesame");
    ASSERT_TRUE(phone.join("safe"));
    foreign_sta.tuneTo(phone.channel());
    phone.sendAddbaRequest(3);
    testbed.wait(500);
    const MAC_TABLE_ENTRY &entry = *MacTableLookup(testbed.pAd, phone.address().data());
    ASSERT_TRUE(entry.BARecWcidArray[3]);

    const air::Address open = testbed.stack("vn0").address();
    testbed.stack("vn0").takeReceivedFrames(), testbed.stack("vn1").takeReceivedFrames();
    for (const u8 flags : {u8(0), u8(air::PROTECTED)}) {
        foreign_sta.sendRawFrame(makeFrameToBss(air::ACTION, flags, open, phone.address(), {3, 2, 0, 0x38, 1, 0}));
        air::Bytes old_kind{air::BLOCK_ACK_REQUEST, 0, 0, 0};
        air::add(old_kind, phone.accessPoint()), air::add(old_kind, phone.address());
        air::add16(old_kind, 3 << 12), air::add16(old_kind, 0);
        foreign_sta.sendRawFrame(old_kind);
        testbed.wait(20);
        EXPECT_TRUE(entry.BARecWcidArray[3]) << "ended an agreement, " << int(flags);
        foreign_sta.sendRawFrame(
            makeFrameToBss(DATA, TO_DS | flags, open, phone.address(), {0xAA, 0xAA, 3, 0, 0, 0, 0x88, 0xB5, 'h', 'i'}));
        testbed.wait(20);
        EXPECT_EQ(0u,
                  testbed.stack("vn0").takeReceivedFrames().size() + testbed.stack("vn1").takeReceivedFrames().size())
            << "sent data, " << int(flags);
    }
    EXPECT_TRUE(phone.joined());
}
