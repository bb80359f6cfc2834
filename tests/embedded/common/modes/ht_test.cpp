#include "ql_wifi/embedded/common/modes/ht.h"

#include "ql_wifi/embedded/common/channels/channel.h"
#include "ql_wifi/embedded/common/modes/ht_station.h"
#include "ql_wifi/embedded/common/modes/phy_mode.h"
#include "ql_wifi/embedded/common/modes/vht.h"
#include "ql_wifi/embedded/common/modes/vht_elements.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/records/assoc_req.h"
#include "tests/fixtures/radio.h"

#include <cstring>
#include <gtest/gtest.h>

// BSS 0 is on channel 6, BSS 8 on channel 36 with VHT. Both have four streams, an HT width of 40 MHz and short guard
// intervals, unless a test changes them.
struct HtVhtTest : testing::Test {
    HtVhtTest()
    {
        pAd->CommonCfg.CountryRegion = 1;
        pAd->CommonCfg.CountryRegionABand = 7;
        pAd->CommonCfg.vht_sgi = TRUE;
        for (u32 band = 0; band < HDEV_BAND_NUM; band++)
            pAd->DbdcTxPath[band] = pAd->DbdcRxPath[band] = 4;
        for (WDEV *wdev : {bss2g, bss5g}) {
            HcAcquireRadioForWdev(pAd, wdev);
            wlan_config_set_ht_bw(wdev, HT_BW_40M);
            wlan_config_set_ext_cha(wdev, EXT_CHA_ABOVE);
            wlan_config_set_ht_gi(wdev, TRUE);
            wlan_config_set_tx_stream(wdev, 4);
            wlan_config_set_rx_stream(wdev, 4);
        }
        for (MBSS_ENTRY &bss : pAd->ApCfg.MBSSID)
            bss.DesiredTxSetting.MCS = MCS_AUTO;
        BuildChannelList(pAd);
        set_vht_bw(VHT_BW_80M);
    }

    void set_vht_bw(u8 vht_bw)
    {
        pAd->CommonCfg.vht_bw = vht_bw;
        wlan_config_set_vht_bw(bss5g, vht_bw);
        SetCommonHtVht(pAd, bss5g);
    }

    // Returns in hexadecimal what the writer puts into the frame, from the element's id on.
    std::string buildElementAsHex(ElementWriter write, WDEV *wdev, FrameKind kind = FrameKind::Beacon,
                                  const ASSOC_REQ_INFO *request = nullptr, u32 room = 64)
    {
        u8 frame[64];
        const u32 length = write({pAd, wdev, kind, wdev->channel, request}, std::span(frame, room));
        std::string text;
        char digits[3];
        for (u32 i = 0; i < length; i++) {
            snprintf(digits, sizeof digits, "%02X", frame[i]);
            text += digits;
        }
        return text;
    }

    Radio radio;
    VSMP_ADAPTER *pAd = radio.pAd;
    WDEV *bss2g = radio.wdev(0), *bss5g = radio.wdev(8);
};

TEST_F(HtVhtTest, HtElementsMatchTheBssSettings)
{
    wlan_config_set_ht_stbc(bss2g, TRUE);
    wlan_config_set_ht_ldpc(bss2g, TRUE);
    pAd->CommonCfg.BACapability = BA_CAP_AMSDU_SIZE | BA_CAP_MIMO_PS | 4u << 19;
    pAd->chipCap.txbf_support = FALSE;
    SetCommonHtVht(pAd, bss2g);
    EXPECT_EQ("2D1AEF19"
              "13"
              "FFFFFFFF010000000000000000000000"
              "00000000000000",
              buildElementAsHex(write_ht_capability_element, bss2g));
    EXPECT_EQ("3D160605", buildElementAsHex(write_ht_operation_element, bss2g).substr(0, 8));
    EXPECT_EQ("", buildElementAsHex(write_ht_capability_element, bss2g, FrameKind::Beacon, nullptr, 27))
        << "whole or not at all";

    pAd->CommonCfg.bForty_Mhz_Intolerant = TRUE;
    SetCommonHtVht(pAd, bss2g);
    EXPECT_EQ(HT_BW_20M, wlan_operate_get_ht_bw(bss2g));
    EXPECT_TRUE(bss2g->HtCapability.Info & HT_CAP_INTOLERANT_40);
    EXPECT_EQ("3D160600", buildElementAsHex(write_ht_operation_element, bss2g).substr(0, 8));
}

TEST_F(HtVhtTest, ElementsDescribeTheOldChannelUntilTheSwitch)
{
    pAd->CommonCfg.IEEE80211H = TRUE;
    pAd->Dot11_H.RDMode = RD_SWITCHING_MODE;
    // The secondary channel of 161 is below, that of the new channel 36 is above.
    pAd->Dot11_H.OrgCh = 161;
    EXPECT_EQ("3D16A107", buildElementAsHex(write_ht_operation_element, bss5g).substr(0, 8));
    EXPECT_EQ("C005019B00AAFF", buildElementAsHex(build_vht_ies, bss5g).substr(28));
}

TEST_F(HtVhtTest, McsSetDependsOnStreamsWidthAndCipher)
{
    const struct {
        u8 mcs, streams, ht_bw;
        u32 cipher;
        u8 enabled, set[5];
    } cases[] = {
        {MCS_AUTO, 2, HT_BW_40M, CIPHER_CCMP128, TRUE, {0xFF, 0xFF, 0, 0, 1}},
        {MCS_AUTO, 4, HT_BW_20M, CIPHER_CCMP128, TRUE, {0xFF, 0xFF, 0xFF, 0xFF, 0}},
        {12, 1, HT_BW_40M, CIPHER_NONE, TRUE, {0x80}},
        {12, 2, HT_BW_40M, CIPHER_NONE, TRUE, {0, 0x10}},
        {32, 2, HT_BW_20M, CIPHER_NONE, TRUE, {0x01}},
        {32, 2, HT_BW_40M, CIPHER_NONE, TRUE, {0, 0, 0, 0, 1}},
        {MCS_AUTO, 2, HT_BW_40M, CIPHER_TKIP, FALSE, {}},
        {MCS_AUTO, 2, HT_BW_20M, CIPHER_TKIPCCMP128, TRUE, {0xFF, 0xFF}},
    };
    pAd->CommonCfg.HtDisallowTKIP = TRUE;
    for (const auto &c : cases) {
        pAd->ApCfg.MBSSID[0].DesiredTxSetting.MCS = c.mcs & 0x7F;
        wlan_config_set_tx_stream(bss2g, c.streams);
        wlan_config_set_ht_bw(bss2g, c.ht_bw);
        bss2g->SecConfig.PairwiseCipher = c.cipher;
        SetCommonHtVht(pAd, bss2g);
        EXPECT_EQ(c.enabled, bss2g->DesiredHtPhyInfo.HtEnable) << +c.mcs;
        EXPECT_EQ(0, std::memcmp(c.set, bss2g->DesiredHtPhyInfo.MCSSet, sizeof c.set)) << +c.mcs << " " << +c.streams;
    }

    WDEV *old = radio.wdev(1);
    old->PhyMode = WMODE_B | WMODE_G;
    SetCommonHtVht(pAd, old);
    EXPECT_EQ(TRUE, bss2g->DesiredHtPhyInfo.HtEnable) << "a BSS without HT takes it from nobody";
    EXPECT_EQ(FALSE, old->DesiredHtPhyInfo.HtEnable);
}

TEST_F(HtVhtTest, VhtElementsMatchTheBssSettings)
{
    pAd->chipCap.txbf_support = FALSE;
    EXPECT_EQ("BF0C", buildElementAsHex(build_vht_ies, bss5g).substr(0, 4));
    EXPECT_EQ("AAFF1806AAFF1806", buildElementAsHex(build_vht_ies, bss5g).substr(12, 16))
        << "four streams, 1560 Mbit/s";
    EXPECT_EQ("", buildElementAsHex(build_vht_ies, bss2g));

    const struct {
        u8 channel, ht_bw, vht_bw;
        const char *operation;
    } cases[] = {
        {36, HT_BW_40M, VHT_BW_80M, "012A00"},    {36, HT_BW_40M, VHT_BW_160M, "012A32"},
        {60, HT_BW_40M, VHT_BW_160M, "013A32"},   {149, HT_BW_40M, VHT_BW_80P80M, "019B2A"},
        {36, HT_BW_40M, VHT_BW_20_40M, "000000"}, {36, HT_BW_20M, VHT_BW_80M, "000000"},
    };
    // centre of the second 80 MHz segment, to which the radio is tuned
    pAd->Operating[pAd->CommonCfg.dbdc_mode].ControlChannel2 = 42;
    for (const auto &c : cases) {
        HcUpdateChannel(pAd, c.channel);
        wlan_config_set_ht_bw(bss5g, c.ht_bw);
        set_vht_bw(c.vht_bw);
        EXPECT_EQ(c.operation, buildElementAsHex(build_vht_ies, bss5g).substr(32, 6)) << +c.channel << " " << +c.vht_bw;
    }
}

TEST_F(HtVhtTest, AssocResponseAt160MhzOffersFewerStreams)
{
    set_vht_bw(VHT_BW_160M);
    // The station supports one stream.
    ASSOC_REQ_INFO request{.VhtCap = {0x04, 0, 0, 0, 0xFE, 0xFF, 0, 0, 0xFE, 0xFF}, .VhtCapLen = 12};
    const std::string single = buildElementAsHex(build_vht_ies, bss5g, FrameKind::AssocRsp, &request);
    EXPECT_EQ("FEFF", single.substr(12, 4));
    EXPECT_EQ("C70113", single.substr(42)) << "160 MHz, two streams";
    request.VhtCap[4] = request.VhtCap[8] = 0xFA;
    const std::string both = buildElementAsHex(build_vht_ies, bss5g, FrameKind::AssocRsp, &request);
    EXPECT_EQ("FAFF", both.substr(12, 4));
    EXPECT_EQ(42u, both.size());
}

TEST_F(HtVhtTest, HtStationGetsTheCommonWidth)
{
    MAC_TABLE_ENTRY *entry = radio.insertStationEntry(bss2g);
    const HT_CAPABILITY peer{.Info = HT_CAP_WIDTH_40 | HT_CAP_SGI20 | HT_CAP_SGI40 | HT_CAP_SMPS | HT_CAP_RX_STBC,
                             .Parm = 0x17,
                             .MCSSet = {0xFF, 0xFF},
                             .ExtInfo = HT_EXT_HTC};
    const u8 up_to_13[] = {1, 13, 36, 4}, up_to_9[] = {1, 9};
    SetCommonHtVht(pAd, bss2g);
    ht_mode_adjust(pAd, entry, up_to_13, &peer, &bss2g->DesiredHtPhy);
    EXPECT_EQ(rate_bits(0, 0, BW_40, 1, 1, MODE_HTMIX), rate_bits(entry->MaxHTPhyMode));
    ht_mode_adjust(pAd, entry, up_to_9, &peer, &bss2g->DesiredHtPhy);
    EXPECT_EQ(rate_bits(0, 0, BW_20, 1, 1, MODE_HTMIX), rate_bits(entry->MaxHTPhyMode));
    EXPECT_TRUE(wlan_operate_get_addht(bss2g)->Info2 & HT_OP_NON_GF);

    EXPECT_EQ(15, get_ht_max_mcs(pAd, bss2g->DesiredHtPhyInfo.MCSSet, peer.MCSSet));
    set_sta_ht_cap(pAd, entry, &peer);
    EXPECT_EQ(STA_CAP_HT | STA_CAP_SGI20 | STA_CAP_SGI40 | STA_CAP_RX_STBC | STA_CAP_HTC, entry->CapFlags);
    EXPECT_EQ(std::tuple(3, 5, 3), std::tuple(entry->MmpsMode, entry->MpduDensity, entry->MaxRAmpduFactor));
    set_ht_fixed_mcs(pAd, entry, 32, 15);
    EXPECT_EQ(rate_bits(32, 0, BW_40, 0, 0, MODE_HTMIX), rate_bits(entry->MaxHTPhyMode));
}

TEST_F(HtVhtTest, VhtStationGetsTheCommonWidthAndStreams)
{
    constexpr u32 wide = 1 << 2;
    const struct {
        u8 vht_bw;
        u32 info;
        VHT_OPERATION runs;
        u16 map;
        u16 rate;
    } cases[] = {
        {VHT_BW_80M, VHT_CAP_SGI80, {1, 42}, 0xFFFA, rate_bits(0x19, 0, BW_80, 1, 0, MODE_VHT)},
        {VHT_BW_160M, VHT_CAP_SGI80, {1, 42}, 0xFFFA, rate_bits(0x19, 0, BW_80, 1, 0, MODE_VHT)},
        {VHT_BW_160M, wide | VHT_CAP_SGI80, {1, 42, 50}, 0xFFAA, rate_bits(0x28, 0, BW_160, 0, 0, MODE_VHT)},
        {VHT_BW_160M, wide | VHT_CAP_SGI80, {1, 42}, 0xFFAA, rate_bits(0x29, 0, BW_80, 1, 0, MODE_VHT)},
        {VHT_BW_80M, 0, {0}, 0xFFFC, rate_bits(0x07, 0, BW_40, 0, 0, MODE_VHT)},
        {VHT_BW_20_40M, wide, {1, 42}, 0xFFFD, rate_bits(0x08, 0, BW_40, 0, 0, MODE_VHT)},
    };
    MAC_TABLE_ENTRY *entry = radio.insertStationEntry(bss5g);
    wlan_config_set_tx_stream(bss5g, 3);
    for (const auto &c : cases) {
        set_vht_bw(c.vht_bw);
        const VHT_CAPABILITY peer{.Info = c.info, .RxMcsMap = c.map};
        entry->MaxHTPhyMode = {.BW = BW_40, .ShortGI = 1, .MODE = MODE_HTMIX};
        vht_mode_adjust(pAd, entry, &peer, &c.runs);
        dot11_vht_mcs_to_internal_mcs(pAd, bss5g, &peer, &entry->MaxHTPhyMode);
        EXPECT_EQ(c.rate, rate_bits(entry->MaxHTPhyMode)) << +c.vht_bw << " " << c.info;
    }
}

TEST_F(HtVhtTest, VhtOperationElementGivesTheWidth)
{
    const struct {
        VHT_OPERATION op;
        u8 vht_bw;
    } cases[] = {{{0, 42, 0}, 0},   {{1, 42, 0}, 1},  {{1, 42, 50}, 2},
                 {{1, 42, 155}, 3}, {{1, 42, 58}, 0}, {{3, 0, 0}, 3}};
    for (const auto &c : cases)
        EXPECT_EQ(c.vht_bw, check_vht_op_bw(&c.op)) << +c.op.Centre1;
    EXPECT_EQ(std::tuple(2, 1, 0, 3),
              std::tuple(vht_prim_ch_idx(42, 44, BLOCK_80), vht_prim_ch_idx(42, 40, BLOCK_80),
                         vht_prim_ch_idx(50, 36, BLOCK_160), vht_prim_ch_idx(50, 64, BLOCK_160)));
}

TEST_F(HtVhtTest, NewPhyModeSetsChannelAndRates)
{
    bss2g->PhyMode = WMODE_B;
    VSMPUpdateRateInfo(WMODE_B, bss2g);
    EXPECT_EQ(std::pair(4, 0), std::pair(int(bss2g->SupRateLen), int(bss2g->ExtRateLen)));
    VSMPUpdateRateInfo(WMODE_2G, bss2g);
    EXPECT_EQ(std::pair(8, 4), std::pair(int(bss2g->SupRateLen), int(bss2g->ExtRateLen)));
    EXPECT_EQ(std::tuple(0x82, 108, 12), std::tuple(bss2g->SupRate[0], bss2g->SupRate[7], bss2g->ExtRate[0]));
    VSMPUpdateRateInfo(WMODE_5G, bss2g);
    EXPECT_EQ(MODE_OFDM, bss2g->MgmtTxRate.MODE);
    VSMPUpdateRateInfo(0x3F, bss2g);
    EXPECT_EQ(std::tuple(0, 0, 0), std::tuple(bss2g->SupRateLen, bss2g->SupRate[0], bss2g->DesireRate[0]));

    VSMPSetPhyMode(pAd, bss5g, WMODE_5G);
    EXPECT_EQ(36, bss5g->channel) << "it may stay";
    pAd->CommonCfg.CountryRegionABand = 4;
    VSMPSetPhyMode(pAd, bss5g, WMODE_5G);
    EXPECT_EQ(149, bss5g->channel);
}

TEST(PrintableText, ContainsOnlyPrintableAsciiCharacters)
{
    EXPECT_EQ(TRUE, VSMPCheckStrPrintAble("a ~", 3));
    EXPECT_EQ(FALSE, VSMPCheckStrPrintAble("a\x7F", 2));
    EXPECT_EQ(FALSE, VSMPCheckStrPrintAble("\xE4", 1));
}
