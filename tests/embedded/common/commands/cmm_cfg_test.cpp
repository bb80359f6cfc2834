#include "ql_wifi/embedded/common/commands/cmm_cfg.h"

#include "board/board.h"
#include "ql_wifi/embedded/common/modes/vht.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/txbf/airtime/vow_watf.h"

#include <gtest/gtest.h>

struct CmmCfg : testing::Test {
    Board board;
    VSMP_ADAPTER *pAd = VsmpOsGetNetDevPriv(board.kernel.device("vn0"));
};

TEST_F(CmmCfg, WirelessModeIsReducedToChipCapabilities)
{
    constexpr u32 all = PHY_CAP_24G | PHY_CAP_5G | PHY_CAP_HT | PHY_CAP_VHT;
    const struct {
        const char *number;
        u32 caps;
        u8 wmode;
        int for_bss;
    } cases[] = {
        {"9", all, 0x0E, TRUE},
        {"12", all, 0x3F, TRUE},
        {"12", all & ~PHY_CAP_5G, 0x0E, FALSE},
        {"14", all & ~PHY_CAP_24G, 0x31, TRUE},
        {"2", all & ~PHY_CAP_5G, 0x3F, FALSE}, // 802.11a needs 5 GHz: no mode is left, so the driver enables all modes
        {"12", PHY_CAP_24G | PHY_CAP_5G, 0x27, TRUE},
        {"15", all & ~PHY_CAP_VHT, 0x10, TRUE},
        {"16", all, 0x3F, FALSE},
        {"17", all, 0x3F, FALSE},
        {"-1", all, 0x3F, FALSE},
        {"?", all, 0x06, TRUE},
    };
    WDEV &wdev = pAd->ApCfg.MBSSID[0].wdev;
    for (auto &c : cases) {
        pAd->chipCap.phy_feature_flags = c.caps;
        EXPECT_EQ(TRUE, VS_CfgSetWirelessMode(pAd, c.number, &wdev));
        EXPECT_EQ(c.wmode, wdev.PhyMode) << c.number;
        EXPECT_EQ(c.wmode, pAd->CommonCfg.CfgMode) << c.number;
        EXPECT_EQ(c.for_bss, VS_CfgSetMbssWirelessMode(pAd, c.number)) << c.number;
    }
    pAd->chipCap.phy_feature_flags = all;
    pAd->CommonCfg.dbdc_mode = TRUE;
    EXPECT_EQ(FALSE, VS_CfgSetMbssWirelessMode(pAd, "12")) << "a band each";
    EXPECT_EQ(12, wmode_2_cfgmode(0x3F));
    EXPECT_EQ(16, wmode_2_cfgmode(0));
}

TEST_F(CmmCfg, CountryRegionIsStoredIfValidAndNotFixedByEeprom)
{
    const struct {
        const char *region;
        int in_2g, in_5g;
    } cases[] = {
        {"7", TRUE, TRUE},   {"8", FALSE, TRUE},   {"30", FALSE, FALSE}, {"33", TRUE, FALSE},
        {"22", FALSE, TRUE}, {"23", FALSE, FALSE}, {"-1", FALSE, FALSE}, {"256", FALSE, FALSE},
    };
    pAd->Flags = 0;
    for (auto &c : cases) {
        pAd->CommonCfg.CountryRegion = pAd->CommonCfg.CountryRegionABand = 0x85;
        EXPECT_EQ(c.in_2g, VS_CfgSetCountryRegion(pAd, c.region, REGION_2G)) << c.region;
        EXPECT_EQ(c.in_5g, VS_CfgSetCountryRegion(pAd, c.region, REGION_5G)) << c.region;
        EXPECT_EQ(c.in_2g ? std::atoi(c.region) : 0x85, pAd->CommonCfg.CountryRegion) << c.region;
        EXPECT_EQ(c.in_5g ? std::atoi(c.region) : 0x85, pAd->CommonCfg.CountryRegionABand) << c.region;
    }
    pAd->Flags = fVSMP_ADAPTER_INITIALIZED;
    EXPECT_EQ(FALSE, VS_CfgSetCountryRegion(pAd, "1", REGION_2G));
    pAd->CommonCfg.CountryRegion = 5;
    EXPECT_EQ(TRUE, VS_CfgSetCountryRegion(pAd, "1", REGION_2G));
}

TEST_F(CmmCfg, MacAddressesRatesAndPinsAreValidated)
{
    std::fill_n(pAd->CurrentAddress, ADDR_LEN, u8(0));
    for (const char *text :
         {"00:00:00:00:00:00", "00:0c:43:28:80:3", "00:0c:43:28:80:33 ", "00:0c:43:28:80:3g", "01:0c:43:28:80:33", ""})
        EXPECT_EQ(FALSE, VS_CfgSetMacAddress(pAd, text, 0)) << text;
    EXPECT_EQ(0, pAd->CurrentAddress[0] + pAd->CurrentAddress[5] + pAd->bLocalAdminMAC);
    EXPECT_EQ(TRUE, VS_CfgSetMacAddress(pAd, "00-0C-43-28-80-33", 0));
    EXPECT_EQ(TRUE, VS_CfgSetMacAddress(pAd, "02:0c:43:28:80:34", 15));
    EXPECT_EQ(0x33, pAd->CurrentAddress[5]);
    EXPECT_EQ(0x34, pAd->MbssAddress[15][5]);

    const std::pair<const char *, int> rates[] = {{"0", 0},   {"23", 23}, {"24", 33}, {"31", 33},
                                                  {"32", 32}, {"33", 33}, {"-1", 33}, {"256", 33}};
    for (auto [text, mcs] : rates) {
        u8 automatic = 7;
        EXPECT_EQ(mcs, VS_CfgSetTxMCSProc(text, &automatic)) << text;
        EXPECT_EQ(mcs == 33, automatic) << text;
    }

    WSC_CTRL wsc = {};
    const std::pair<const char *, u32> pins[] = {{"12345670", 12345670}, {"12345671", 0}, {"0000", 0},
                                                 {"0123", 123},          {"", 0},         {"-123", 0},
                                                 {"112345670", 0},       {"pin!", 0}};
    for (auto [text, pin] : pins) {
        wsc.WscEnrolleePinCode = 0;
        VS_CfgSetWscPinCode(pAd, text, &wsc);
        EXPECT_EQ(pin, wsc.WscEnrolleePinCode) << text;
    }
}

TEST_F(CmmCfg, WatfAddEntryKeepsListedStationInItsList)
{
    const auto add = [&](std::string text) { return set_vow_watf_add_entry(pAd, text.data()); };
    VOW_WATF_LIST *lists = pAd->vow_watf_list;
    for (const char *text : {"", "4-11:22:33:44:55:66", "-1-11:22:33:44:55:66", "-11:22:33:44:55:66", "2-11:22:33",
                             "2-11-22-33-44-55-66", "2-11:22:33:44:55:667"})
        EXPECT_EQ(FALSE, add(text)) << text;
    EXPECT_EQ(TRUE, add("2-11:22:33:44:55:66"));
    EXPECT_EQ(TRUE, add("2-11:22:33:44:55:66 ")) << "known";
    EXPECT_EQ(TRUE, add("1-2:0:0:A:0:1"));
    EXPECT_EQ(0x0A, lists[1].addr[0][3]);
    EXPECT_EQ(TRUE, add("3-11:22:33:44:55:66"));
    EXPECT_EQ((std::pair{1, 0}), (std::pair{+lists[2].vow_watf_num, +lists[3].vow_watf_num}));

    for (u32 i = 0; i < VOW_WATF_ENTRY_NUM; i++)
        EXPECT_EQ(TRUE, add("0-11:22:33:44:" + std::to_string(10 + i / 90) + ":" + std::to_string(10 + i % 90)));
    EXPECT_EQ(FALSE, add("0-11:22:33:44:88:00")) << "full";
}

TEST(Vht, CentreChannelDependsOnWidth)
{
    const struct {
        u8 channel, bw, centre;
    } cases[] = {
        {36, VHT_BW_20_40M, 36}, {36, VHT_BW_80M, 42},    {48, VHT_BW_80M, 42},    {52, VHT_BW_80M, 58},
        {144, VHT_BW_80M, 138},  {149, VHT_BW_80M, 155},  {165, VHT_BW_80M, 165},  {6, VHT_BW_80M, 6},
        {64, VHT_BW_160M, 50},   {100, VHT_BW_160M, 114}, {149, VHT_BW_160M, 149},
    };
    for (auto &c : cases)
        EXPECT_EQ(c.centre, vht_cent_ch_freq(c.channel, c.bw)) << +c.channel << " at " << +c.bw;
}
