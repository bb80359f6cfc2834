#include "ql_wifi/embedded/common/modes/mlme_rates.h"

#include "ql_wifi/embedded/common/channels/channel_property.h"
#include "ql_wifi/embedded/common/commands/cmm_cfg.h"
#include "ql_wifi/embedded/common/modes/phy_mode.h"
#include "ql_wifi/embedded/common/modes/rate.h"
#include "ql_wifi/embedded/common/transmit/air_time.h"
#include "tests/fixtures/one_card.h"

#include <gtest/gtest.h>

struct MlmeRates : testing::Test {
    OneCard card;
    VSMP_ADAPTER *pAd = card.pAd;
    MBSS_ENTRY &bss = pAd->ApCfg.MBSSID[0];
    WDEV &wdev = bss.wdev;
    void SetUp() override { ASSERT_EQ(0, card.open("vn0")); }
};

TEST_F(MlmeRates, ModeAndFixedRateDecideTheTransmitSettings)
{
    const struct {
        u8 phy_mode, channel, mcs;
        // mode and setting (MCS) are for data frames, mgmt_mode is for management frames, rts is a RATE_IDX_*
        u8 mode, setting, mgmt_mode, rts;
    } cases[] = {
        {WMODE_B, 6, MCS_AUTO, MODE_CCK, 3, MODE_CCK, RATE_IDX_11M},
        {WMODE_B, 6, 2, MODE_CCK, 2, MODE_CCK, RATE_IDX_11M}, // MCS 2 is 5.5 Mbit/s
        {WMODE_B, 6, 7, MODE_CCK, 0, MODE_CCK, RATE_IDX_11M}, // 802.11b has no MCS 7, so the lowest rate is used
        {WMODE_2G, 6, MCS_AUTO, MODE_OFDM, 7, MODE_CCK, RATE_IDX_11M},
        {WMODE_2G, 6, 2, MODE_OFDM, 2, MODE_CCK, RATE_IDX_11M},
        {WMODE_A, 36, MCS_AUTO, MODE_OFDM, 7, MODE_OFDM, RATE_IDX_6M},
        {WMODE_A, 36, 15, MODE_OFDM, 0, MODE_OFDM, RATE_IDX_6M},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(testing::Message() << +c.phy_mode << " with MCS " << +c.mcs);
        wdev.PhyMode = c.phy_mode;
        wdev.channel = c.channel;
        bss.DesiredTxSetting.MCS = c.mcs & 0x7F;
        VSMPUpdateRateInfo(c.phy_mode, &wdev);
        MlmeUpdateTxRates(pAd, FALSE, 0);
        EXPECT_EQ(c.mode, +wdev.HTPhyMode.MODE);
        EXPECT_EQ(c.setting, +wdev.HTPhyMode.MCS);
        EXPECT_EQ(c.mgmt_mode, +wdev.MgmtTxRate.MODE);
        EXPECT_EQ(c.rts, pAd->RtsRate[0]);
        EXPECT_EQ(c.mcs == MCS_AUTO, wdev.bAutoTxRateSwitch == TRUE);
    }
    // Frames at 54 Mbit/s are acknowledged at 24 Mbit/s, and frames at 9 Mbit/s at 6 Mbit/s.
    EXPECT_EQ(RATE_IDX_24M, pAd->ExpectedACKRate[0][11]);
    EXPECT_EQ(RATE_IDX_6M, pAd->ExpectedACKRate[0][5]);
}

TEST_F(MlmeRates, BasicRatesChangeWithTheBand)
{
    pAd->CommonCfg.BasicRateBitmap[0] = 0x15F;
    VSMPUpdateRateInfo(WMODE_A, &wdev);
    wdev.channel = 36;
    UpdateBasicRateBitmap(pAd, &wdev);
    EXPECT_EQ(0x8C, wdev.SupRate[0]);
    EXPECT_EQ(18, wdev.SupRate[1]);
    EXPECT_EQ(0, wdev.SupRate[9]) << "no rate is not a basic one";
    VSMPUpdateRateInfo(WMODE_B, &wdev);
    wdev.channel = 6;
    UpdateBasicRateBitmap(pAd, &wdev);
    EXPECT_EQ(0x82, wdev.SupRate[0]);

    u8 rates[] = {0x82, 0x8C, 4, 7, 108}, count = sizeof rates;
    VSMPCheckRates(pAd, rates, &count, WMODE_2G);
    EXPECT_EQ((std::vector<u8>{0x82, 0x8C, 4, 108}), std::vector(rates, rates + count));
    VSMPCheckRates(pAd, rates, &count, WMODE_B);
    EXPECT_EQ((std::vector<u8>{0x82, 4}), std::vector(rates, rates + count));
    EXPECT_EQ(RATE_IDX_11M, index_of_supported_rate(7));
}

TEST_F(MlmeRates, HtAndVhtRatesAreLimitedByTheInterface)
{
    wdev.PhyMode = WMODE_5G;
    wdev.channel = 36;
    wdev.DesiredHtPhyInfo = {.HtEnable = TRUE, .MCSSet = {0xFF, 0xFF}};
    MlmeUpdateHtTxRates(pAd, 0);
    EXPECT_EQ(MODE_HTMIX, +wdev.HTPhyMode.MODE) << "VHT is off";
    EXPECT_EQ(15, +wdev.HTPhyMode.MCS);

    wdev.DesiredHtPhyInfo.VhtEnable = TRUE;
    pAd->CommonCfg.vht_bw = VHT_BW_80M;
    MlmeUpdateHtTxRates(pAd, 0);
    EXPECT_EQ(MODE_VHT, +wdev.HTPhyMode.MODE);
    EXPECT_EQ(BW_80, +wdev.HTPhyMode.BW);
    EXPECT_EQ(9, +wdev.HTPhyMode.MCS);
}

TEST_F(MlmeRates, FixedTxModeAppliesIfTheStationSupportsIt)
{
    const auto rate = [](u32 mode, u32 mcs, u32 bw = BW_20) { return rate_bits(mcs, 0, bw, 0, 0, mode); };
    const struct {
        u8 fixed;
        u16 now, most, then;
    } cases[] = {
        {FIXED_TXMODE_CCK, rate(MODE_OFDM, 7), 0, rate(MODE_CCK, 3)},
        // the station supports only CCK, so it keeps its rate
        {FIXED_TXMODE_OFDM, rate(MODE_CCK, 3), 0, rate(MODE_CCK, 3)},
        {FIXED_TXMODE_OFDM, rate(MODE_HTMIX, 15), 0, rate(MODE_OFDM, 7)},
        {FIXED_TXMODE_VHT, rate(MODE_HTMIX, 15), 0, rate(MODE_HTMIX, 15)},
        {FIXED_TXMODE_VHT, rate(MODE_VHT, 0x09), rate(MODE_VHT, 0x18), rate(MODE_VHT, 0x18)},
        {FIXED_TXMODE_VHT, rate(MODE_VHT, 0x06), rate(MODE_VHT, 0x29, BW_80), rate(MODE_VHT, 0x25, BW_80)},
        {FIXED_TXMODE_HT, rate(MODE_HTMIX, 15), 0, rate(MODE_HTMIX, 15)},
    };
    for (const auto &c : cases) {
        MAC_TABLE_ENTRY &entry = pAd->MacTab.Content[5];
        entry.HTPhyMode = std::bit_cast<TX_RATE_WORD>(c.now);
        entry.MaxHTPhyMode = std::bit_cast<TX_RATE_WORD>(c.most);
        VSMPUpdateLegacyTxSetting(c.fixed, &entry);
        EXPECT_EQ(c.then, rate_bits(entry.HTPhyMode)) << +c.fixed << " from " << c.now;
    }
}

TEST_F(MlmeRates, ChannelMatchesOnlyWithAllRequestedFlags)
{
    pAd->ChannelListNum = 1;
    pAd->ChannelList[0] = {.Channel = 52, .Flags = CHANNEL_PASSIVE_SCAN | CHANNEL_40M_CAP};
    EXPECT_TRUE(CHAN_PropertyCheck(pAd, 52, CHANNEL_PASSIVE_SCAN | CHANNEL_40M_CAP));
    EXPECT_FALSE(CHAN_PropertyCheck(pAd, 52, CHANNEL_PASSIVE_SCAN | CHANNEL_80M_CAP));
    EXPECT_FALSE(CHAN_PropertyCheck(pAd, 56, 0));
}

TEST_F(MlmeRates, FrameDurationDependsOnRateAndPreamble)
{
    EXPECT_EQ(50, VSMPCalcDuration(pAd, RATE_IDX_6M, 14));
    EXPECT_EQ(304, VSMPCalcDuration(pAd, 0, 14));
    MlmeSetTxPreamble(pAd, TRUE);
    EXPECT_EQ(304, VSMPCalcDuration(pAd, 0, 14)) << "1 Mbit/s has no short preamble";
    EXPECT_EQ(96 + 56, VSMPCalcDuration(pAd, 1, 14));
    EXPECT_EQ(26, VSMPCalcDuration(pAd, RATE_IDX_NUM, 14));
}

TEST(MaximumTxRate, RateDependsOnPhyModeAndWidth)
{
    const struct {
        u8 mode, short_gi, bw, mcs, streams;
        u32 mbit;
    } cases[] = {
        {MODE_CCK, 0, 0, 3, 4, 11},      {MODE_OFDM, 0, 0, 0xC, 4, 54},          {MODE_HTMIX, 1, BW_40, 15, 2, 300},
        {MODE_VHT, 1, BW_80, 9, 2, 866}, {MODE_VHT, 1, BW_80, 0x10 | 9, 2, 866}, {MODE_VHT, 1, BW_160, 9, 4, 3464},
    };
    for (auto &c : cases) {
        u32 rate;
        VsmpDrvMaxRateGet(nullptr, c.mode, c.short_gi, c.bw, c.mcs, c.streams, &rate);
        EXPECT_EQ(c.mbit * 1'000'000, rate);
    }
}
