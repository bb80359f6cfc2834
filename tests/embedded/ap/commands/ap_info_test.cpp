// Tests the ioctls by which daemons and tools query and change an interface.
#include "tests/fixtures/testbed.h"

#include "ql_wifi/embedded/common/wps/wsc_ioctl.h"

#include <cstring>
#include <gtest/gtest.h>
#include <linux/wireless.h>

using Bytes = std::vector<u8>;

struct ApIoctl : testing::Test, Testbed {
    enum : int { OID = 0x8BE1, SET_OOB = 0x8BF9, E2P = 0x8BE7, STAT = 0x8BE9, BA_TABLE = 0x8BF6 };
    ApIoctl() : Testbed("BssidNum=2\nSSID=ci;guests\nWirelessMode=9\nWscOobPassphrase=FreshFromTheBox\n")
    {
        EXPECT_EQ(0, open("vn0"));
        EXPECT_EQ(0, open("vn1"));
    }
    ~ApIoctl() override { kernel.unmapUserMemory(user); }
    u8 *user = kernel.mapUserMemory(4096, 4096, 4096);
    Bytes answer;

    int sendIoctl(int number, u16 code, const Bytes &payload = {}, u16 length = 0, const char *device = "vn0")
    {
        std::memset(user, 0, 4096);
        std::copy(payload.begin(), payload.end(), user);
        iwreq request = {};
        request.u.data = {.pointer = user, .length = length ? length : u16(payload.size()), .flags = code};
        const int result = kernel.ioctl(device, number, request);
        answer.assign(user, user + request.u.data.length);
        return result;
    }
    int sendTextIoctl(int number, const std::string &words)
    {
        return sendIoctl(number, 0, Bytes(words.begin(), words.end()));
    }
    std::string replyText() const { return {answer.begin(), answer.end()}; }
    SEC_CONFIG &sec = pAd->ApCfg.MBSSID[0].wdev.SecConfig;
};

TEST_F(ApIoctl, ShortLengthReturnsWholeRecordOrError)
{
    const struct {
        u16 code;
        int result;
        std::size_t length;
    } cases[] = {
        {0x103, 0, 1},
        {0x50A, 0, 6},
        {0x50C, 0, 4},
        {0x52A, -T_EINVAL, 1},
        {0x52D, 0, 4},
        {0x60E, 0, 192},
        {0x60B, -T_EOPNOTSUPP, 1},
        {0x67D, 0, 56},
        {0x712, 0, 1},
        {0x750, 0, 936},
        {0x753, 0, 37},
        {0x75C, -T_EFAULT, 1},
        {0x535, 0, 105},
        {0x510, -T_EOPNOTSUPP, 1},
        {0x8536, 0, 1},
        {0x8960, 0, 1},
        {0x8971, 0, 1},
        {0x8970, 0, 1},
        {0x8971, -1, 1}, // the spectrum capture is still running
        {0x973, 0, 1},
        {0x974, 0, 2},
        {0x8969, -T_EOPNOTSUPP, 1},
    };
    for (const auto &c : cases) {
        EXPECT_EQ(c.result, sendIoctl(OID, c.code, {}, 1)) << std::hex << c.code;
        EXPECT_EQ(c.length, answer.size()) << std::hex << c.code;
    }
    EXPECT_EQ(0, sendIoctl(OID, 0x608, {}, 1));
    EXPECT_EQ("4.4.1.2", replyText());
    EXPECT_EQ(0, set("vn0", "Channel=11"));
    EXPECT_EQ(0, sendIoctl(OID, 0x712, {}, 1));
    EXPECT_EQ(Bytes{11}, answer);
}

// A daemon queries the status right after its scan request. With the status 0, it would read the results of an earlier
// scan.
TEST_F(ApIoctl, ScanStatusIsOneUntilScanEnds)
{
    constexpr u16 SCAN_STATUS = 0x8536;
    ASSERT_EQ(0, set("vn0", "SiteSurvey="));
    EXPECT_EQ(0, sendIoctl(OID, SCAN_STATUS, {}, 1));
    EXPECT_EQ(Bytes{1}, answer);
    wait(10'000);
    EXPECT_EQ(0, sendIoctl(OID, SCAN_STATUS, {}, 1));
    EXPECT_EQ(Bytes{0}, answer);
}

// Both queries return the PIN of the device that is to join by WPS, not the interface's own PIN. Query 0x752 is for a
// BSS. Query 0x74A is for a client link, and can also be sent to the BSS with the same index.
TEST_F(ApIoctl, WpsPinIsReportedPerInterface)
{
    const struct {
        const char *device, *pin;
    } cases[] = {{"vn0", "1111"}, {"vn1", "2222"}, {"apcli0", "3333"}};
    for (const auto &[device, pin] : cases)
        EXPECT_EQ(0, set(device, std::string("WscVendorPinCode=4444,WscPinCode=") + pin));
    const struct {
        u16 code;
        const char *device;
        u32 pin;
    } questions[] = {{0x752, "vn0", 1111}, {0x752, "vn1", 2222}, {0x74A, "vn0", 3333}, {0x74A, "apcli0", 3333}};
    for (const auto &[code, device, pin] : questions) {
        EXPECT_EQ(0, sendIoctl(OID, code, {}, 0, device));
        EXPECT_EQ((Bytes{u8(pin), u8(pin >> 8), 0, 0}), answer) << std::hex << code << device;
    }
}

TEST_F(ApIoctl, SetRecordsAreAppliedOnlyIfValid)
{
    const auto key = [](std::string text) {
        Bytes record = {u8(text.size()), 0, 0, 0};
        record.insert(record.end(), text.begin(), text.end());
        return record;
    };
    EXPECT_EQ(-T_EINVAL, sendIoctl(OID, 0x8511, {10, 0, 0, 0}));
    EXPECT_EQ(-T_EINVAL, sendIoctl(OID, 0x8510, {2, 0, 0, 0}));
    EXPECT_EQ(u32(AKM_OPEN), sec.AuthMode);
    EXPECT_EQ(0, sendIoctl(OID, 0x852B, key("a good passphrase")));
    EXPECT_EQ(-T_EINVAL, sendIoctl(OID, 0x852B, key("short")));
    EXPECT_EQ(-T_EINVAL, sendIoctl(OID, 0x852B, Bytes(69, 'x')));
    EXPECT_STREQ("a good passphrase", sec.PSK);
    EXPECT_FALSE(kernel.logged("a good passphrase"));
    EXPECT_EQ(-T_EINVAL, sendIoctl(OID, 0x8753, Bytes(20, 'u')));
    EXPECT_EQ(-T_EFAULT, sendIoctl(OID, 0x8405, {1, 2}));

    Station &phone = station("phone"), &tablet = station("tablet");
    ASSERT_TRUE(phone.join("ci") && tablet.join("ci"));
    EXPECT_EQ(0, sendIoctl(OID, 0x8406, Bytes(phone.address().begin(), phone.address().end())));
    Bytes deauth(tablet.address().begin(), tablet.address().end());
    deauth.insert(deauth.end(), {5, 0});
    EXPECT_EQ(0, sendIoctl(OID, 0x8526, deauth));
    wait(100);
    EXPECT_FALSE(phone.joined() || tablet.joined());
    EXPECT_EQ(5, tablet.deauth);
}

TEST_F(ApIoctl, WepAcceptsOpenAndSharedKeyAuthentication)
{
    constexpr u8 automatic = 2;
    EXPECT_EQ(0, set("vn0", "Key1=abcde") | set("vn0", "EncrypType=WEP"));
    EXPECT_EQ(0, sendIoctl(OID, 0x8511, {automatic, 0, 0, 0}));
    wait(1000);
    for (const bool proves : {false, true}) {
        Station &sta = station(proves ? "proves" : "does not");
        sta.behaviour.wep_key = {'a', 'b', 'c', 'd', 'e'};
        sta.behaviour.wep_shared = proves;
        EXPECT_TRUE(sta.join("ci"));
        wait(20);
        sta.sendMessage(stack("vn0").address(), "hello");
        wait(20);
        EXPECT_EQ(Texts{"hello"}, stack("vn0").receivedMessages()) << proves;
    }
}

TEST_F(ApIoctl, UnicastMulticastAndBroadcastAreCountedSeparately)
{
    constexpr air::Address group{1, 0, 0x5E, 1, 2, 3};
    Station &phone = station("phone");
    ASSERT_TRUE(phone.join("ci"));
    wait(1000);
    Stack lan = stack("vn0");
    const auto counts = [&] {
        std::array<u32, 6> words;
        EXPECT_EQ(0, sendIoctl(OID, 0x67D));
        std::memcpy(words.data(), &answer[28], sizeof words);
        return words;
    };
    std::array<u32, 6> passed{};
    const auto before = counts();
    for (const auto &[to, down, up] :
         {std::tuple{lan.address(), 0, 6}, {phone.address(), 3, 0}, {group, 2, 5}, {air::BROADCAST_ADDRESS, 1, 4}}) {
        for (int i = 0; i < down; i++)
            lan.send(to, "down");
        for (int i = 0; i < up; i++)
            phone.sendMessage(to, "up");
    }
    wait(5);
    const auto after = counts();
    for (std::size_t i = 0; i < passed.size(); i++)
        passed[i] = after[i] - before[i];
    EXPECT_EQ((std::array<u32, 6>{3, 2, 1, 6, 5, 4}), passed);
}

TEST_F(ApIoctl, ReportsListAssociatedStations)
{
    Station &phone = station("phone");
    ASSERT_TRUE(phone.join("ci"));
    stack("vn0").send(phone.address(), "hello");
    EXPECT_EQ(0, sendIoctl(OID, 0x534, {}, 2000));
    EXPECT_NE(std::string::npos, replyText().find("02:57:A0:00:00:01  1   0   0   1   ")) << replyText();
    EXPECT_EQ(0, sendIoctl(OID, 0x534, {}, 200));
    EXPECT_EQ(std::string::npos, replyText().find("02:57")) << "a row that does not fit";

    EXPECT_EQ(0, sendTextIoctl(STAT, "0"));
    EXPECT_EQ(std::string::npos, replyText().find("Tx success                      = 0\n")) << replyText();
    EXPECT_NE(std::string::npos, replyText().find("Last TX Rate                    = ")) << replyText();
    phone.sendAddbaRequest(5, 32);
    wait(10);
    EXPECT_EQ(0, sendIoctl(BA_TABLE, 0, {}, 1));
    EXPECT_EQ((std::pair<u8, u8>{1, 32}), (std::pair{user[3073], user[1536 + 8 + 5]})) << "received in TID 5";
}

TEST_F(ApIoctl, EepromWriteNeedsAdministrator)
{
    u16 before = 0;
    pAd->chipOps.eeread(pAd, 0x10, &before);
    const auto word = [&] {
        u16 now = 0;
        pAd->chipOps.eeread(pAd, 0x10, &now);
        return now;
    };
    kernel.runAsUser(false, [&] { EXPECT_EQ(-T_EPERM, sendTextIoctl(E2P, "10=1234")); });
    EXPECT_EQ(-T_EINVAL, sendTextIoctl(E2P, "10=1234,12=:@")) << "none of them";
    EXPECT_EQ(before, word());
    EXPECT_EQ(0, sendTextIoctl(E2P, "10=A2345"));
    EXPECT_EQ(0x2345, word());
    kernel.runAsUser(false, [&] { EXPECT_EQ(0, sendTextIoctl(E2P, "10")); });
    EXPECT_EQ("\n[0x0010]:0x2345  ", replyText());
    EXPECT_EQ(0, sendTextIoctl(E2P, "FFFF"));
    EXPECT_EQ("\n===>Error command format!", replyText());
}

TEST_F(ApIoctl, OobResetRestoresInitialSecurity)
{
    kernel.runAsUser(false, [&] { EXPECT_EQ(-T_EPERM, sendTextIoctl(SET_OOB, "1")); });
    EXPECT_EQ(0, sendTextIoctl(SET_OOB, "1"));
    EXPECT_EQ(u32(AKM_WPAPSK), sec.AuthMode);
    EXPECT_EQ(0, std::strncmp("VesnorInitialAP", pAd->ApCfg.MBSSID[0].Ssid, 15));
    EXPECT_STREQ("FreshFromTheBox", sec.PSK);
    EXPECT_FALSE(kernel.logged("FreshFromTheBox"));
    pAd->WscOobPassphrase[0] = 0;
    EXPECT_EQ(-T_EINVAL, sendTextIoctl(SET_OOB, "1"));
}

TEST(WpsMessages, TypeAndNonceAreReadFromValidAttributes)
{
    const Bytes version = {0x10, 0x4A, 0, 1, 0x10};
    const auto with = [&](Bytes more) {
        more.insert(more.begin(), version.begin(), version.end());
        return more;
    };
    EXPECT_EQ(5, WscRxMsgTypeFromUpnp(nullptr, with({0x10, 0x22, 0, 1, 5})));
    for (const Bytes &none : {Bytes{}, Bytes{0x10, 0x22, 0, 1, 5}, with({0x10, 0x22, 0, 0}),
                              with({0x10, 0x22, 0, 9, 5}), with({0x10, 0x1A, 0xFF, 0xFF})})
        EXPECT_EQ(WSC_MSG_NONE, WscRxMsgTypeFromUpnp(nullptr, none));

    auto wsc = std::make_unique<WSC_CTRL>();
    wsc->RegData.SelfNonce[15] = 7;
    const auto nonce = [&](u8 last, u8 length) {
        Bytes attribute = {0x10, 0x1A, 0, length};
        attribute.resize(4 + length);
        attribute.back() = last;
        return with(attribute);
    };
    EXPECT_TRUE(WscCheckEnrolleeNonceFromUpnp(nullptr, nonce(7, 16), wsc.get()));
    EXPECT_TRUE(WscCheckEnrolleeNonceFromUpnp(nullptr, nonce(0, 16), wsc.get()));
    EXPECT_FALSE(WscCheckEnrolleeNonceFromUpnp(nullptr, nonce(8, 16), wsc.get()));
    EXPECT_FALSE(WscCheckEnrolleeNonceFromUpnp(nullptr, nonce(0, 15), wsc.get()));
}

// A new SSID must also reach the beacons, from which stations read it.
TEST_F(ApIoctl, NewSsidReachesBeacon)
{
    Bytes record = {3, 0, 0, 0, 'n', 'e', 'w'};
    record.resize(36);
    ASSERT_EQ(0, sendIoctl(OID, 0x8509, record));
    wait(1000);
    Station &phone = station("phone");
    ASSERT_TRUE(phone.join("new"));
    wait(300);
    const auto name = air::element(std::span(phone.beacons[stack("vn0").address()].bytes).subspan(36), 0);
    EXPECT_EQ("new", std::string(name.begin(), name.end()));
}
