#include "tests/fixtures/ring_board.h"

#include "ql_wifi/embedded/common/transmit/mlme_tx_pci.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/os/linux/packet.h"

#include <cstring>
#include <gtest/gtest.h>

struct MlmeTx : testing::Test {
    MlmeTx()
    {
        memcpy(wdev.if_addr, "\x02\x0C\x43\x00\x00\x01", 6);
        wdev.wdev_type = WDEV_TYPE_AP;
        wdev.bss_info_argument.BcMcWlanIdx = 120;
    }

    // Sends a frame from the BSS, with 0x50 in its duration and sequence control fields. Returns the driver's result.
    // sent_frame is then the frame on the air, or empty.
    int sendFrameFromBss(u8 fc0, const char *to, std::size_t length = 40)
    {
        NDIS_PACKET *pkt = VsmpOSNetPktAlloc(pAd, 32 + length);
        u8 *frame = kern::packet_put(pkt, 32 + length) + 32;
        memset(frame - 32, 0, 32 + length);
        frame[0] = fc0;
        frame[2] = 0x50;
        if (length >= 16) {
            memcpy(frame + 4, to, 6);
            memcpy(frame + 10, wdev.if_addr, 6);
        }
        if (length >= 24)
            frame[22] = 0x50;
        packet_control_block(pkt).apcli_idx = client_idx;
        const int result = MlmeHardTransmitTxRing(pAd, 16, pkt);
        if (result)
            VSMPFreeNdisPacket(pAd, pkt);
        board.runRings(1000);
        const auto &sent = board.card.data->sent;
        sent_frame = sent.size() > before ? sent.back().frame : std::vector<u8>();
        before = sent.size();
        return result;
    }

    RingBoard board;
    VSMP_ADAPTER *pAd = board.pAd;
    WDEV &wdev = board.bss.wdev;
    std::vector<u8> sent_frame;
    std::size_t before = 0;
    u8 client_idx = CLI_IDX_NONE; // index of the repeater client that sends, if any
};

static const char STATION[] = "\x02\x11\x22\x33\x44\x55", ALL[] = "\xFF\xFF\xFF\xFF\xFF\xFF";

TEST_F(MlmeTx, PsPollKeepsItsAidAndGetsNoSequenceNumber)
{
    pAd->mgmt_seq = 4095;
    EXPECT_EQ(0, sendFrameFromBss(0xB0, STATION)); // an authentication frame
    EXPECT_EQ(0xF0, sent_frame[22]);
    EXPECT_EQ(0xFF, sent_frame[23]);
    EXPECT_EQ(0, sendFrameFromBss(0x80, ALL));
    EXPECT_EQ(0, sent_frame[22] | sent_frame[23]);
    EXPECT_EQ(0, sent_frame[2]) << "nobody answers to a group frame";

    // a PS-Poll: its duration field contains the AID, which must stay
    EXPECT_EQ(0, sendFrameFromBss(0xA4, STATION, 24));
    EXPECT_EQ(0x50, sent_frame[2]);
    EXPECT_EQ(0x50, sent_frame[22]);
    EXPECT_EQ(1, pAd->mgmt_seq);
}

TEST_F(MlmeTx, TruncatedFrameOrFrameDuringCacIsRefused)
{
    EXPECT_EQ(1, sendFrameFromBss(0xD0, STATION)) << "an action frame to nobody known";
    EXPECT_EQ(1, sendFrameFromBss(0xB0, STATION, 23)) << "shorter than its header";
    EXPECT_EQ(1, sendFrameFromBss(0xB0, STATION, 2));

    wdev.channel = 52;
    pAd->CommonCfg.IEEE80211H = 1;
    pAd->Dot11_H.RDMode = RD_SILENCE_MODE;
    EXPECT_EQ(1, sendFrameFromBss(0x50, STATION)) << "the channel is being listened to";
    EXPECT_EQ(0, sendFrameFromBss(0x40, ALL));
    EXPECT_EQ(MODE_OFDM, wdev.MgmtTxRate.MODE) << "there is no CCK at 5 GHz";
    pAd->Dot11_H.RDMode = RD_NORMAL_MODE;

    wdev.bss_info_argument.BcMcWlanIdx = 0xFF;
    EXPECT_EQ(1, sendFrameFromBss(0xB0, STATION));
    wdev.wdev_type = WDEV_TYPE_APCLI;
    EXPECT_EQ(0, sendFrameFromBss(0xB0, STATION));
}

// The driver's station table contains the root access point twice, with the same MAC address: one entry is for the
// link, and one for a repeater client. A look-up by address finds only the repeater client's entry.
TEST_F(MlmeTx, LinkAndRepeaterClientSendWithTheirOwnWcid)
{
    constexpr u8 link = 2, client = 3;
    for (u8 wcid : {link, client}) {
        MAC_TABLE_ENTRY &entry = pAd->MacTab.Content[wcid];
        entry.EntryType = wcid == link ? ENTRY_TYPE_APCLI_ROOT : ENTRY_TYPE_REPEATER_CLI;
        entry.wcid = wcid;
        entry.wdev = &wdev;
        memcpy(entry.Addr, STATION, 6);
        entry.pNext = pAd->MacTab.Hash[0x13];
        pAd->MacTab.Hash[0x13] = &entry;
    }
    pAd->ApCfg.ApCliTab[0].RootWcid = link;
    ASSERT_EQ(client, MacTableLookup(pAd, reinterpret_cast<const u8 *>(STATION))->wcid);

    REPT_CLI_ENTRY pool{};
    pool.CliInUse = pool.bValid = 1;
    pool.RootWcid = client;
    pAd->pRepeaterCliPool = &pool;
    EXPECT_EQ(0, sendFrameFromBss(0xB0, STATION));
    EXPECT_EQ(link, board.card.data->sent.back().station);
    client_idx = 0;
    EXPECT_EQ(0, sendFrameFromBss(0xB0, STATION));
    EXPECT_EQ(client, board.card.data->sent.back().station);
}

TEST_F(MlmeTx, PsPollCarriesAidBssidAndTransmitterAddress)
{
    u8 frame[PS_POLL_LEN];
    ComposePsPoll(pAd, frame, 5, wdev.if_addr, reinterpret_cast<const u8 *>(STATION));
    EXPECT_EQ(0, memcmp("\xA4\x00\x05\xC0\x02\x0C\x43\x00\x00\x01\x02\x11\x22\x33\x44\x55", frame, sizeof frame));
}
