#include "ql_wifi/embedded/common/tasks/mlme.h"
#include "ql_wifi/embedded/security/wpa/eapol_key.h"
#include "ql_wifi/embedded/security/wpa/wpa.h"
#include "ql_wifi/embedded/security/wpa/wpa_keys.h"
#include "ql_wifi/os/linux/packet.h"
#include "tests/fixtures/one_card.h"
#include "tests/fixtures/station.h"

#include "platform/air/handshake.h"
#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

namespace {

constexpr u8 WCID = 3;
constexpr u32 ETHERNET_LEN = 14;

// The driver runs a client link, and the test plays the root access point.
struct WpaClientLink : testing::Test {
    OneCard card;
    VSMP_ADAPTER *pAd = card.pAd;
    APCLI_ENTRY &link = pAd->ApCfg.ApCliTab[0];
    MAC_TABLE_ENTRY *root = nullptr;
    SEC_CONFIG ap{}; // security state of this link in the root access point
    MAC_TABLE_ENTRY ap_entry{};
    static inline std::vector<EapolKey> sent;

    static bool storeSentKeyFrame(VSMP_ADAPTER *adapter, NDIS_PACKET *pkt)
    {
        sent.push_back(*reinterpret_cast<EapolKey *>(pkt->data + ETHERNET_LEN));
        VSMPFreeNdisPacket(adapter, pkt);
        return true;
    }

    void SetUp() override
    {
        ASSERT_EQ(0, card.open("vn0"));
        sent.clear();
        root = &add_test_station(pAd, WCID);
        root->EntryType = ENTRY_TYPE_APCLI_ROOT;
        root->wdev = &link.wdev;
        root->pMbss = nullptr;
        root->pApCli = &link;
        link.wdev.tx_pkt_ct_handle = nullptr;
        link.wdev.tx_pkt_handle = storeSentKeyFrame;
        link.wdev.bss_info_argument.BcMcWlanIdx = 100;
        pAd->MacTab.tr_entry[WCID].PortSecured = PORT_NOT_SECURED;
        for (SEC_CONFIG *sec : {&root->SecConfig, &ap}) {
            sec->AuthMode = AKM_WPA2PSK;
            sec->PairwiseCipher = sec->GroupCipher = CIPHER_CCMP128;
            std::fill_n(sec->PMK, 32, u8{0x5A});
            std::fill_n(sec->Handshake.AAddr, 6, STATION_BYTE);
            std::fill_n(sec->Handshake.SAddr, 6, u8{4});
        }
        root->SecConfig.Handshake.WpaState = WPA_STATE_PMK_READY;
        std::fill_n(ap.Handshake.ANonce, 32, u8{7});
        std::fill_n(ap.GTK, 32, u8{9});
        ap.GroupKeyId = 1;
        const u8 element[20] = {1, 0, 0x00, 0x0F, 0xAC, 4};
        ap.RSNE_Type[1] = 2, ap.RSNE_Len[1] = sizeof element;
        std::copy_n(element, sizeof element, ap.RSNE_Content[1]);
    }
    void TearDown() override { root->EntryType = ENTRY_TYPE_FREE; }

    void sendKeyFrameToLink(u8 msg, bool counts = true)
    {
        if (counts)
            ap.Handshake.ReplayCounter[7]++;
        EAPOL_KEY_FRAME frame;
        ASSERT_TRUE(WPAConstructEapolMsg(&ap_entry, msg, &ap, &ap, &frame));
        frame.key.Version = 3; // the root access point uses a later EAPOL version than the driver
        if (msg != EAPOL_PAIR_MSG_1) {
            std::fill_n(frame.key.Mic, 16, u8{0});
            std::ranges::copy(air::computeEapolMic(2, ap.PTK, {&frame.key.Version, frame.length()}), frame.key.Mic);
        }
        std::vector<u8> bytes(EAPOL_AT);
        std::fill_n(&bytes[10], 6, STATION_BYTE);
        bytes.insert(bytes.end(), &frame.key.Version, &frame.key.Version + frame.length());
        MlmeEnqueue(pAd, WPA_STATE_MACHINE, EAPOL_PACKET_KEY, u32(bytes.size()), bytes.data(), 0);
        MlmeWakeUp(pAd);
        card.kernel.run(20000);
    }
    void deriveAccessPointPtk()
    {
        WpaDerivePTK(ap.PMK, ap.Handshake.ANonce, ap.Handshake.AAddr, sent.back().Nonce, ap.Handshake.SAddr, ap.PTK,
                     LEN_PTK);
    }
    u8 firstInstalledKeyByte(u8 wcid) { return card.qchip.firmware->asked.stations[wcid].key.bytes[0]; }
    u8 portState() const { return pAd->MacTab.tr_entry[WCID].PortSecured; }
};

} // namespace

TEST_F(WpaClientLink, DuplicateMessage3ReinstallsNoKeys)
{
    sendKeyFrameToLink(EAPOL_PAIR_MSG_1);
    ASSERT_EQ(1u, sent.size());
    deriveAccessPointPtk();
    EXPECT_EQ(PORT_NOT_SECURED, portState());
    sendKeyFrameToLink(EAPOL_PAIR_MSG_3);
    ASSERT_EQ(2u, sent.size());
    EXPECT_EQ(PORT_SECURED, portState());
    EXPECT_EQ(ap.PTK[PTK_TK], firstInstalledKeyByte(WCID));
    EXPECT_EQ(9, firstInstalledKeyByte(100)) << "the group's";

    card.qchip.firmware->asked.stations[WCID].key.bytes[0] = card.qchip.firmware->asked.stations[100].key.bytes[0] = 0;
    sendKeyFrameToLink(EAPOL_PAIR_MSG_3);
    EXPECT_EQ(3u, sent.size());
    EXPECT_EQ(0, firstInstalledKeyByte(WCID) | firstInstalledKeyByte(100)) << "their packet numbers would begin anew";

    std::fill_n(ap.GTK, 32, u8{11});
    ap.GroupKeyId = 2;
    sendKeyFrameToLink(EAPOL_GROUP_MSG_1);
    EXPECT_EQ(4u, sent.size());
    EXPECT_EQ(11, firstInstalledKeyByte(100));
}

// Message 1 has no MIC, so any device can forge it.
TEST_F(WpaClientLink, ForgedMessage1KeepsKeysAndReplayCounter)
{
    sendKeyFrameToLink(EAPOL_PAIR_MSG_1);
    deriveAccessPointPtk();
    sendKeyFrameToLink(EAPOL_PAIR_MSG_3);
    const SEC_CONFIG before = root->SecConfig;

    std::fill_n(ap.Handshake.ANonce, 32, u8{66});
    ap.Handshake.ReplayCounter[0] = 0xFF;
    sendKeyFrameToLink(EAPOL_PAIR_MSG_1);
    ap.Handshake.ReplayCounter[0] = 0;
    const SEC_CONFIG &sec = root->SecConfig;
    EXPECT_TRUE(std::equal(before.PTK, before.PTK + LEN_PTK, sec.PTK));
    EXPECT_TRUE(
        std::equal(before.Handshake.ReplayCounter, before.Handshake.ReplayCounter + 8, sec.Handshake.ReplayCounter));
    EXPECT_EQ(WPA_STATE_PTK_DONE, sec.Handshake.WpaState);
    sendKeyFrameToLink(EAPOL_GROUP_MSG_1);
    EXPECT_EQ(EAPOL_KEY_DESC_RSN, sent.back().Descriptor);
    EXPECT_EQ(4u, sent.size()) << "the group message is still answered";
}

TEST_F(WpaClientLink, ForgedMessage1DoesNotInvalidateMessage3)
{
    const auto forge = [&] {
        std::fill_n(ap.Handshake.ANonce, 32, u8{66});
        sendKeyFrameToLink(EAPOL_PAIR_MSG_1);
        std::fill_n(ap.Handshake.ANonce, 32, u8{7});
    };
    sendKeyFrameToLink(EAPOL_PAIR_MSG_1);
    deriveAccessPointPtk();
    forge();
    sendKeyFrameToLink(EAPOL_PAIR_MSG_3);
    ASSERT_EQ(3u, sent.size());
    EXPECT_EQ(PORT_SECURED, portState());
    EXPECT_EQ(ap.PTK[PTK_TK], firstInstalledKeyByte(WCID));

    card.qchip.firmware->asked.stations[WCID].key.bytes[0] = 0;
    forge();
    sendKeyFrameToLink(EAPOL_PAIR_MSG_3); // the root access point repeats message 3, because message 4 was lost
    EXPECT_EQ(5u, sent.size());
    EXPECT_EQ(0, firstInstalledKeyByte(WCID));

    // a new handshake: the ANonce is the same, but the link's new SNonce makes a new key
    sendKeyFrameToLink(EAPOL_PAIR_MSG_1);
    const u8 old = ap.PTK[PTK_TK];
    deriveAccessPointPtk();
    sendKeyFrameToLink(EAPOL_PAIR_MSG_3);
    EXPECT_EQ(7u, sent.size());
    EXPECT_EQ(ap.PTK[PTK_TK], firstInstalledKeyByte(WCID));
    EXPECT_NE(old, firstInstalledKeyByte(WCID));
}

TEST_F(WpaClientLink, Message3WithoutGroupKeyOrValidMicIsRefused)
{
    sendKeyFrameToLink(EAPOL_PAIR_MSG_1);
    deriveAccessPointPtk();
    ap.GroupCipher = CIPHER_NONE; // message 3 still contains an element for the group key, but no key in it
    sendKeyFrameToLink(EAPOL_PAIR_MSG_3);
    EXPECT_EQ(1u, sent.size());
    EXPECT_EQ(PORT_NOT_SECURED, portState());

    ap.GroupCipher = CIPHER_CCMP128;
    ap.PTK[0] ^= 1;
    sendKeyFrameToLink(EAPOL_PAIR_MSG_3);
    EXPECT_EQ(1u, sent.size()) << "its MIC is wrong";
    ap.PTK[0] ^= 1;
    sendKeyFrameToLink(EAPOL_PAIR_MSG_3);
    EXPECT_EQ(2u, sent.size());
}

// Before message 1, the link has no PTK. In its place are zeros, with which any device could make a valid MIC.
TEST_F(WpaClientLink, EapolKeyFramesBeforeMessage1AreIgnored)
{
    std::fill_n(ap.Handshake.ANonce, 32, u8{0});
    sendKeyFrameToLink(EAPOL_GROUP_MSG_1);
    sendKeyFrameToLink(EAPOL_PAIR_MSG_3);
    EXPECT_EQ(0u, sent.size());
    EXPECT_EQ(PORT_NOT_SECURED, portState());
    EXPECT_EQ(0, firstInstalledKeyByte(100));
}
