#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_wtbl.h"

#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"

#include "platform/chip/mac_tables.h"

#include "tests/fixtures/one_card.h"

#include <gtest/gtest.h>

constexpr u8 WCID = 5;

struct StationTable : testing::Test {
    OneCard card;
    VSMP_ADAPTER *pAd = card.pAd;
    chip::MacTables &mac = *card.qchip.mac;
    u32 wtblWord(u32 dw) { return mac.wtbl(WCID, dw); }
    StationTable() { pAd->mac_ctrl = {.wtbl_base_addr = 0x30000, .wtbl_entry_size = 256, .wtbl_entry_cnt = 128}; }
};

TEST_F(StationTable, RateTableIsPackedAsEightRatesOfTwelveBits)
{
    constexpr u32 rates[] = {0x111, 0x222, 0x333, 0x444, 0x555, 0x666, 0x777, 0x888};
    constexpr TX_CAP_INFO cap{.ShortGi = 1, .Bw = BW_80, .Ldpc = 3};
    mac.wtbl(WCID, 5) = 0x00010000; // MPDU density, which the update must not change
    QlAsicTxCapAndRateTableUpdate(pAd, WCID, &cap, rates, 1);
    EXPECT_EQ(0x0001EFE0u, wtblWord(5));
    EXPECT_EQ((std::array{0x33222111u, 0x65554443u, 0x88877766u}), (std::array{wtblWord(6), wtblWord(7), wtblWord(8)}));

    card.qchip.settings.wtbl_busy = true;
    constexpr u32 others[RATE_TABLE_SIZE] = {};
    QlAsicTxCapAndRateTableUpdate(pAd, WCID, &cap, others, 1);
    EXPECT_EQ(0x33222111u, wtblWord(6)) << "the chip would lose the update half-way";
}

TEST_F(StationTable, RssiTxCountsAndSequenceNumbersAreRead)
{
    mac.storeRssi(WCID, {-40, -55, 0, -90});
    mac.countTxFrames(WCID, 100, 30);
    mac.advancePacketNumber(WCID);
    mac.wtbl(WCID, 11) = 0x33222111;
    mac.wtbl(WCID, 12) = 0x65554443;
    mac.wtbl(WCID, 13) = 0x88877766;

    std::array<s8, 4> rssi;
    QlRssiGet(pAd, WCID, rssi.data());
    EXPECT_EQ((std::array<s8, 4>{-40, -55, 0, -90}), rssi);

    TX_CNT_INFO count;
    AsicTxCntUpdate(pAd, WCID, &count);
    EXPECT_EQ((std::pair{100u, 30u}), (std::pair{u32(count.TxCount), u32(count.TxFailCount)}));
    AsicTxCntUpdate(pAd, WCID, &count);
    EXPECT_EQ(0u, count.TxCount) << "each frame counts once";

    for (u8 tid = 0; tid < 8; tid++)
        EXPECT_EQ(0x111 * (tid + 1), AsicGetTidSn(pAd, WCID, tid));
    EXPECT_EQ(0, AsicGetTidSn(pAd, WCID, 8));

    WDEV wdev{};
    wdev.bss_info_argument.BcMcWlanIdx = WCID;
    std::array<u8, 6> tsc;
    AsicGetTxTsc(pAd, &wdev, tsc.data());
    EXPECT_EQ((std::array<u8, 6>{1}), tsc);
}

TEST_F(StationTable, NewEntryIsWrittenAndOldCountersAreCleared)
{
    mac.wtbl(WCID, 30) = 7;
    WCID_TABLE_INFO info{.Wcid = WCID, .MacAddrIdx = 2};
    info.EntryKind = WCID_KIND_STA_OF_AP;
    info.SupportHT = 1;
    info.MpduDensity = 5;
    const chip::Address peer{0x00, 0x11, 0x22, 0x33, 0x44, 0x55};
    std::copy(peer.begin(), peer.end(), info.Addr);

    QlAsicUpdateRxWCIDTable(pAd, info);
    EXPECT_EQ(peer, mac.address(WCID));
    EXPECT_EQ(2u, mac.wtblField(WCID, 0, 16, 6));
    EXPECT_EQ(5u, mac.wtblField(WCID, 5, 16, 3));
    EXPECT_EQ(0u, wtblWord(30)) << "counters of the station before";
}
