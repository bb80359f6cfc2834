#include "ql_wifi/embedded/security/pmf.h"

#include "ql_wifi/embedded/common/frames/elements.h"
#include "ql_wifi/embedded/common/frames/mgmt_frame.h"
#include "ql_wifi/embedded/common/tasks/mlme.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/embedded/security/wpa/wpa_frame.h"
#include "tests/fixtures/testbed.h"

#include "platform/air/passphrase.h"

#include <gtest/gtest.h>

namespace {

using air::Bytes;
using air::Passphrase;

struct PmfStation : testing::Test {
    Testbed testbed{"SSID=ci\nWPAPSK=open sesame\nAuthMode=WPA2PSK\nEncrypType=AES\nPMFMFPC=1\n"};
    VSMP_ADAPTER *pAd = testbed.pAd;
    Station &phone = testbed.station("phone");
    MAC_TABLE_ENTRY *entry = nullptr;

    void SetUp() override
    {
        ASSERT_EQ(0, testbed.open("vn0"));
        phone.supplicant = std::make_unique<Passphrase>("open sesame");
        join();
    }
    void join()
    {
        ASSERT_TRUE(phone.join("ci"));
        ASSERT_TRUE(phone.supplicant->protectsManagement());
        testbed.wait(500);
        phone.managementFrames.clear();
        entry = MacTableLookup(pAd, phone.address().data());
    }
    bool isInMacTable() { return MacTableLookup(pAd, phone.address().data()); }
    u32 saQueryCount() const
    {
        u32 count = 0;
        for (const air::Frame &frame : phone.managementFrames)
            count += frame.kind() == air::ACTION && frame.body()[0] == 8 && frame.key;
        return count;
    }
};

} // namespace

TEST_F(PmfStation, StationWithoutSaQueryResponseIsRemoved)
{
    PMF_MlmeSAQueryReq(pAd, entry);
    testbed.wait(1500);
    EXPECT_EQ(1u, saQueryCount());
    EXPECT_TRUE(isInMacTable());

    static_cast<Passphrase &>(*phone.supplicant).answers_sa_queries = false;
    phone.managementFrames.clear();
    PMF_MlmeSAQueryReq(pAd, entry);
    testbed.wait(950);
    EXPECT_EQ(5u, saQueryCount()) << "every 200 ms";
    EXPECT_TRUE(isInMacTable());
    testbed.wait(100);
    EXPECT_FALSE(isInMacTable());
}

// The access point sends SA queries to find out whether an association request in the station's name was forged. The
// station first has to wake up, so its response to the first query arrives after the third query.
TEST_F(PmfStation, LateSaQueryResponseIsAccepted)
{
    static_cast<Passphrase &>(*phone.supplicant).answers_sa_queries = false;
    PMF_MlmeSAQueryReq(pAd, entry);
    testbed.wait(500);
    ASSERT_EQ(3u, saQueryCount());
    const auto first = phone.managementFrames[0].body();
    phone.action({8, 1, first[2], first[3]});
    testbed.wait(1000);
    EXPECT_TRUE(isInMacTable());
}

// A station in power save may miss all SA queries. The access point then removes the station and sends a
// deauthentication, which the station receives when it wakes up. Without the deauthentication, the station would wait
// for data in vain.
TEST_F(PmfStation, SleepingStationIsDeauthenticatedAfterFailedSaQuery)
{
    phone.doze();
    testbed.wait(50);
    const u8 channel = phone.channel();
    phone.tuneTo(0);
    PMF_MlmeSAQueryReq(pAd, entry);
    testbed.wait(1100);
    phone.tuneTo(channel);
    testbed.wait(500);
    EXPECT_FALSE(isInMacTable());
    EXPECT_FALSE(phone.joined());
}

// Any device can send a response with the station's address and the Protected flag. If the chip assigns this frame to
// no station, the receive path passes it on with WCID_NONE.
TEST_F(PmfStation, SaQueryResponseWithoutWcidIsIgnored)
{
    static_cast<Passphrase &>(*phone.supplicant).answers_sa_queries = false;
    PMF_MlmeSAQueryReq(pAd, entry);
    Bytes response =
        air::header(air::ACTION, air::PROTECTED, {phone.accessPoint(), phone.address(), phone.accessPoint()});
    air::add(response, Bytes{8, 1, u8(entry->SecConfig.PmfCfg.TransactionID), 0});
    constexpr s8 signal[6] = {};
    EXPECT_TRUE(MlmeEnqueueForRecv(pAd, WCID_NONE, signal, u32(response.size()), response.data(), 1, nullptr, 0));
    testbed.wait(1500);
    EXPECT_FALSE(isInMacTable());
}

TEST_F(PmfStation, SaQueryRequestOfStationIsAnswered)
{
    phone.action({8, 0, 0x34, 0x12});
    testbed.wait(10);
    ASSERT_EQ(1u, phone.managementFrames.size());
    const auto body = phone.managementFrames[0].body();
    EXPECT_EQ((Bytes{8, 1, 0x34, 0x12}), Bytes(body.begin(), body.end()));
}

// Any device can send frames with the phone's address, but does not have the phone's key. A frame that is encrypted
// with another cipher also has the Protected flag, but the chip does not decrypt it.
TEST_F(PmfStation, ForgedManagementFramesAreDropped)
{
    constexpr u8 action_no_ack = 0xE0;
    const Bytes deauth{3, 0}, delba_body{3, 2, 0, 0x38, 1, 0};
    const struct {
        u8 kind;
        Bytes body;
        air::Cipher cipher = air::Cipher::None;
    } cases[] = {{air::DEAUTHENTICATION, deauth},
                 {air::DEAUTHENTICATION, deauth, air::Cipher::Wep104},
                 {air::ACTION, delba_body},
                 {action_no_ack, delba_body}};
    const Station &attacker = testbed.station("villain");
    phone.sendAddbaRequest(3);
    testbed.wait(500);
    for (const auto &c : cases) {
        const bool sealed = c.cipher != air::Cipher::None;
        Bytes frame = air::header(c.kind, u8(sealed ? air::PROTECTED : 0),
                                  {phone.accessPoint(), phone.address(), phone.accessPoint()}, 0x10);
        air::add(frame, c.body);
        testbed.air.send(attacker, {.bytes = frame, .channel = phone.channel(), .key = {c.cipher, 0, Bytes(13)}});
        testbed.wait(10);
        EXPECT_TRUE(testbed.kernel.logged("[PMF]PMF_PerformRxFrameAction: ERROR FRAME, FC->SubType=" +
                                          std::to_string(c.kind >> 4)));
        EXPECT_TRUE(isInMacTable() && entry->BARecWcidArray[3]) << int(c.kind) << sealed;
    }
}

TEST_F(PmfStation, StationAcceptsProtectedDeauthAndDisassoc)
{
    const WDEV &wdev = pAd->ApCfg.MBSSID[0].wdev;
    constexpr u8 everybody[ADDR_LEN] = {255, 255, 255, 255, 255, 255};
    constexpr u8 body[20] = {8, 0, 76, 16};
    Bytes disassoc;
    phone.onFrame = [&](const air::Frame &frame) {
        if (frame.kind() == air::DISASSOCIATION)
            disassoc = frame.bytes;
    };
    FrameHeader header;
    MgtMacHeaderInit(pAd, &header, FrameKind::Disassoc, 0, everybody, wdev.bssid, wdev.bssid);
    ignore_failure(build_and_send_mgmt_frame(pAd, 0, {{&header, sizeof header}, {body, sizeof body}}));
    testbed.wait(10);
    EXPECT_EQ(8, phone.deauth);
    ASSERT_EQ(44u, disassoc.size());
    EXPECT_EQ((Bytes{4, 0, 1, 0, 0, 0, 0, 0}), Bytes(disassoc.begin() + 28, disassoc.begin() + 36))
        << "the number after the one that the handshake told";

    // The test has built the disassociation itself, so the access point still has the station's entry and keys. The
    // access point must not delete them because of an association request, which may be forged.
    join();
    EXPECT_EQ(30, phone.status) << "it was asked first, and let in a second later";
    MlmeDeAuthAction(pAd, entry, 5, FALSE);
    testbed.wait(10);
    EXPECT_EQ(5, phone.deauth);
    EXPECT_FALSE(isInMacTable());
}

// The station left without a deauthentication. Only unanswered SA queries show the access point that the station is
// gone.
TEST(PmfRejoin, VanishedStationJoinsSharedKeyBssAfterSaQuery)
{
    Testbed testbed("BssidNum=2\nSSID1=ci\nSSID2=old\nAuthMode=WPA2PSK;SHARED\nEncrypType=AES;WEP\nPMFMFPC=1;0\n"
                    "WPAPSK1=open sesame\nDefaultKeyID=1;1\nKey1Type=1;1\nKey1Str2=abcde\n");
    ASSERT_EQ(0, testbed.open("vn0") | testbed.open("vn1"));
    Station &phone = testbed.station("phone");
    phone.supplicant = std::make_unique<Passphrase>("open sesame");
    ASSERT_TRUE(phone.join("ci"));
    testbed.wait(500);
    phone.leaveSilently();
    phone.supplicant = nullptr;
    phone.behaviour.wep_key = {'a', 'b', 'c', 'd', 'e'};
    phone.behaviour.wep_shared = true;
    EXPECT_FALSE(phone.join("old"));
    testbed.wait(1000);
    EXPECT_TRUE(phone.join("old"));
}

// All stations left without a deauthentication. The access point sends SA queries to each station before the station
// may join again.
TEST(PmfRejoin, SeveralStationsRejoinConcurrently)
{
    Testbed testbed("SSID=ci\nWPAPSK=open sesame\nAuthMode=WPA2PSK\nEncrypType=AES\nPMFMFPC=1\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    const char *const family[] = {"mother", "father", "child"};
    for (const char *name : family) {
        testbed.station(name).supplicant = std::make_unique<Passphrase>("open sesame");
        ASSERT_TRUE(testbed.station(name).join("ci"));
    }
    testbed.wait(500);
    for (const char *name : family)
        testbed.station(name).leaveSilently();
    for (const char *name : family)
        testbed.station(name).startJoin("ci");
    testbed.wait(3000);
    for (const char *name : family)
        EXPECT_TRUE(testbed.station(name).joined()) << name;
}
