// Tests which received frames the driver accepts: valid management frames reach the state machine that handles them,
// and frames with receive errors are dropped.
#include "tests/fixtures/one_card.h"

#include "ql_wifi/embedded/common/tasks/state_machine.h"
#include "ql_wifi/os/linux/memory.h"

#include "platform/air/frame.h"
#include "platform/chip/data_path.h"

#include <gtest/gtest.h>

#include <cstring>

using Bytes = std::vector<u8>;

// each message that a state machine received, as "machine/type wcid length"
static std::vector<std::string> queued_messages;

static void record_mlme_message(VSMP_ADAPTER *, MLME_QUEUE_ELEM *elem)
{
    queued_messages.push_back(std::to_string(elem->Machine) + "/" + std::to_string(elem->MsgType) + " " +
                              std::to_string(elem->Wcid) + " " + std::to_string(elem->MsgLen));
}

struct RxFilter : testing::Test {
    static constexpr u8 WCID = 3;
    static constexpr air::Address STATION{2, 0, 0, 0, 0, 7}, UNASSOCIATED{2, 0, 0, 0, 0, 9},
        ALL = air::BROADCAST_ADDRESS;

    OneCard card;
    VSMP_ADAPTER *pAd = card.pAd;
    WDEV &wdev = pAd->ApCfg.MBSSID[0].wdev;
    MAC_TABLE_ENTRY &entry = pAd->MacTab.Content[WCID];
    air::Address us{};

    void SetUp() override
    {
        ASSERT_EQ(0, card.open("vn0"));
        std::copy_n(wdev.bssid, us.size(), us.begin());
        entry.EntryType = ENTRY_TYPE_STA_CLIENT;
        entry.wdev = &wdev;
        entry.pMbss = &pAd->ApCfg.MBSSID[0];
        entry.wcid = WCID;
        std::copy(STATION.begin(), STATION.end(), entry.Addr);
        pAd->MacTab.Hash[2 ^ 7] = &entry;
        MLME_STRUCT &mlme = pAd->Mlme;
        StateMachineInit(&mlme.ActMachine, mlme.ActFunc, 1, ACT_MSG_NUM, record_mlme_message, 0, 0);
        StateMachineInit(&mlme.ApAssocMachine, mlme.ApAssocFunc, 1, AP_ASSOC_MSG_NUM, record_mlme_message, 0, 0);
        StateMachineInit(&mlme.ApAuthMachine, mlme.ApAuthFunc, 1, AP_AUTH_MSG_NUM, record_mlme_message, 0, 0);
        StateMachineInit(&mlme.ApSyncMachine, mlme.ApSyncFunc, AP_SYNC_ST_NUM, AP_SYNC_MSG_NUM, record_mlme_message, 0,
                         0);
    }
    void TearDown() override { os_zero_mem(&entry, sizeof entry); }

    static Bytes buildFrame(u8 first, const air::Address &to, const air::Address &from, std::size_t length = 30)
    {
        Bytes bytes = air::header(first, 0, {to, from, to});
        bytes.resize(length);
        if (first == 0xB0)
            bytes[26] = 1;
        return bytes;
    }
    std::string injectAndGetMessage(const Bytes &bytes)
    {
        queued_messages.clear();
        card.qchip.data->receiveFromAir(1, bytes);
        card.kernel.run(2000);
        return queued_messages.empty() ? "-" : queued_messages.front();
    }
    // Injects a frame with these words 1 and 2 of the RX descriptor. True: the driver counted no receive error.
    bool injectWithoutRxError(u32 word1, u32 word2, const Bytes &bytes)
    {
        const u32 length = u32(16 + bytes.size()), words[4] = {length | 2u << 29, word1, word2, 0};
        Bytes buffer(length);
        std::memcpy(buffer.data(), words, 16);
        std::copy(bytes.begin(), bytes.end(), buffer.begin() + 16);
        const u32 errors = pAd->RxErrorCnt;
        card.qchip.sendToHost(chip::Up::Rx0, buffer, true);
        card.kernel.run(2000);
        return pAd->RxErrorCnt == errors;
    }
};

TEST_F(RxFilter, OnlyValidManagementFramesReachStateMachines)
{
    const struct {
        const char *what;
        Bytes bytes;
        const char *expected;
    } cases[] = {
        {"a probe request to all", buildFrame(0x40, ALL, UNASSOCIATED), "14/0 255 30"},
        {"a stranger's authentication", buildFrame(0xB0, us, UNASSOCIATED), "12/3 255 30"},
        {"a station's farewell", buildFrame(0xC0, us, STATION), "12/2 3 30"},
        {"a farewell to all", buildFrame(0xC0, ALL, STATION), "-"},
        {"an action frame to all", buildFrame(0xD0, ALL, STATION), "-"},
        {"the longest", buildFrame(0x00, us, UNASSOCIATED, 1520), "11/2 255 1520"},
        {"one byte more", buildFrame(0x00, us, UNASSOCIATED, 1521), "-"},
    };
    for (const auto &c : cases)
        EXPECT_EQ(c.expected, injectAndGetMessage(c.bytes)) << c.what;

    entry.EntryType = ENTRY_TYPE_APCLI_ROOT;
    EXPECT_EQ("12/2 3 30", injectAndGetMessage(buildFrame(0xC0, ALL, STATION)))
        << "our own access point may send everybody away";
    wdev.bss_info_argument.State = BSS_INFO_STATE_ACTIVE;
    EXPECT_EQ("-", injectAndGetMessage(buildFrame(0xA0, us, STATION))) << "the firmware does not know the BSS yet";
    EXPECT_EQ("14/0 3 30", injectAndGetMessage(buildFrame(0x40, ALL, STATION)));
    wdev.bss_info_argument.State = BSS_INFO_STATE_ACTIVE_ACKED;
}

TEST_F(RxFilter, FramesWithReceiveErrorsAreDropped)
{
    constexpr u32 to_us = 1 << 1, nobody = 255;
    constexpr u32 fcs = 1 << 17, length = 1 << 19, icv = 1 << 20, mic = 1 << 21, amsdu = 1 << 23;
    const struct {
        u32 word1, word2;
        bool accepted;
    } cases[] = {
        {to_us, WCID, true},         {to_us, WCID | fcs, false},   {to_us, WCID | length, false},
        {to_us, WCID | icv, false},  {to_us, WCID | mic, false},   {to_us, WCID | amsdu, false},
        {to_us, nobody | mic, true}, // accepted: the data path sends the unassociated device a deauthentication
        {0, nobody | mic, false},    {to_us, nobody | icv, false},
    };
    for (const auto &c : cases)
        EXPECT_EQ(c.accepted, injectWithoutRxError(c.word1, c.word2, buildFrame(0x08, us, STATION)))
            << std::hex << c.word2;
    EXPECT_EQ(1u, pAd->RxIcvErrorCount[0]);
    EXPECT_EQ(1u, pAd->RxHWLookupWcidMismatchCount[0]);
}

// Some stations encrypt frames as if they had no HT control field. After too many ICV errors, the driver changes
// whether the chip includes this field when it decrypts the station's frames. Other devices can cause ICV errors, too,
// so further errors reverse the change. The first frame that the chip decrypts ends the detection.
TEST_F(RxFilter, StationWithAWrongHtControlAadIsDetected)
{
    constexpr u32 htc = 1, icv = WCID | 4 << 12 | 1 << 20;
    const Bytes data = buildFrame(0x88, us, STATION, 40);
    const auto triggers = [&] { return card.kernel.countLogged("@AAD_OM Trigger"); };
    for (u32 i = 0; i < 6; i++)
        injectWithoutRxError(htc, icv, data);
    EXPECT_EQ(0u, triggers());
    injectWithoutRxError(htc, icv, data);
    EXPECT_EQ(1u, triggers());
    EXPECT_TRUE(entry.HTC_AAD_OM_Force && entry.HTC_AAD_OM_CountDown == 3);
    entry.HTC_AAD_OM_CountDown = 0;
    for (u32 i = 0; i < 7; i++)
        injectWithoutRxError(htc, icv, data);
    EXPECT_EQ(2u, triggers());
    EXPECT_FALSE(entry.HTC_AAD_OM_Force);

    entry.HTC_AAD_OM_CountDown = 0;
    injectWithoutRxError(htc, WCID | 4 << 12, data);
    EXPECT_TRUE(entry.HTC_AAD_OM_Freeze);
    for (u32 i = 0; i < 20; i++)
        injectWithoutRxError(htc, icv, data);
    EXPECT_EQ(2u, triggers());

    // With HTC_AAD_OM_Force, the driver queues a request to the chip after an ICV error. Any device can cause such
    // errors, so further errors must not queue requests for the next 3 s (HTC_AAD_OM_CountDown).
    const auto passes = [&] {
        const u32 before = pAd->HwCtrl.TotalCnt;
        injectWithoutRxError(htc, icv, data);
        return pAd->HwCtrl.TotalCnt - before;
    };
    entry.HTC_AAD_OM_Force = TRUE;
    EXPECT_EQ(1u, passes());
    EXPECT_EQ(3u, entry.HTC_AAD_OM_CountDown);
    EXPECT_EQ(0u, passes());
    entry.HTC_AAD_OM_CountDown = 0;
    EXPECT_EQ(1u, passes());
}
