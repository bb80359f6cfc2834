#include "ql_wifi/embedded/common/channels/channel.h"

#include "ql_wifi/embedded/ap/radar/ap_dfs.h"
#include "ql_wifi/embedded/ap/radar/non_occupancy.h"
#include "ql_wifi/embedded/common/channels/regulatory.h"
#include "ql_wifi/embedded/common/commands/priv_cmd.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "tests/fixtures/radio.h"

#include <cstring>
#include <gtest/gtest.h>
#include <utility>

// Both bands are in use. BSS 0 is on channel 6, BSS 8 on channel 36.
struct ChannelTest : testing::Test {
    ChannelTest()
    {
        HcAcquireRadioForWdev(pAd, bss2g);
        HcAcquireRadioForWdev(pAd, bss5g);
        pAd->CommonCfg.CountryRegion = 5;
        pAd->CommonCfg.CountryRegionABand = 7;
        BuildChannelList(pAd);
    }

    // Returns the channel list as "1 2p 36r ". "p" marks channels that are only scanned passively, "r" channels that
    // need radar detection.
    std::string formatChannelList()
    {
        std::string text;
        for (u32 i = 0; i < pAd->ChannelListNum; i++) {
            const CHANNEL_ENTRY &entry = pAd->ChannelList[i];
            text += std::to_string(entry.Channel) + (entry.Flags & CHANNEL_PASSIVE_SCAN ? "p" : "") +
                    (entry.DfsReq ? "r " : " ");
        }
        return text;
    }

    Radio radio;
    VSMP_ADAPTER *pAd = radio.pAd;
    WDEV *bss2g = radio.wdev(0), *bss5g = radio.wdev(8);
};

TEST_F(ChannelTest, ChannelListFollowsCountryRegions)
{
    const struct {
        u8 region_2g, region_5g, ieee80211h, rd_region;
        const char *channels;
    } cases[] = {
        {0x82, 6, 0, RD_REGION_CE, "10 11 36 40 44 48 "},
        {31, 3, 0, RD_REGION_CE, "1 2 3 4 5 6 7 8 9 10 11 12p 13p 14p 52r 56r 60r 64r 149 153 157 161 "},
        {4, 22, 0, RD_REGION_FCC, "14 100r 104r 108r 112r 116r 120r 124r 128r 132r 136r 140r "},
        {4, 22, 1, RD_REGION_FCC, "14 100r 104r 108r 112r 116r 132r 136r 140r "},
        {4, 30, 0, RD_REGION_CE, "14 "},
        {8, 15, 0, RD_REGION_CE, "149 153 157 161 165 169 173 "},
    };
    for (const auto &c : cases) {
        pAd->CommonCfg.CountryRegion = c.region_2g;
        pAd->CommonCfg.CountryRegionABand = c.region_5g;
        pAd->CommonCfg.IEEE80211H = c.ieee80211h;
        pAd->CommonCfg.RDRegion = c.rd_region;
        BuildChannelList(pAd);
        EXPECT_EQ(c.channels, formatChannelList()) << +c.region_2g << " " << +c.region_5g;
    }
    EXPECT_EQ(149, GetFirstChByPhyMode(pAd, WMODE_2G)) << "no other band is left";
    EXPECT_EQ(0, NextChannel(pAd, 173));
    EXPECT_EQ(0, NextChannel(pAd, 6));
    EXPECT_EQ(255, GetCuntryMaxTxPwr(pAd, bss2g, WMODE_2G, 6));
}

TEST_F(ChannelTest, ChannelWidthFlagsFollowTheCountry)
{
    // Returns the channel's greatest width in MHz. A width counts only if the channel also allows all narrower widths.
    const auto widest = [this](u8 channel) {
        u32 width = 20;
        for (const u32 flag : {CHANNEL_40M_CAP, CHANNEL_80M_CAP, CHANNEL_160M_CAP}) {
            if (!(find_channel_entry(pAd, channel)->Flags & flag))
                break;
            width *= 2;
        }
        return width;
    };
    EXPECT_EQ(160u, widest(36));
    EXPECT_EQ(80u, widest(149));
    EXPECT_EQ(20u, widest(165));
    EXPECT_EQ(20u, widest(140)) << "there is no 144";
    // region 14 lacks the channels 120 to 128, but has channel 144
    pAd->CommonCfg.CountryRegionABand = 14;
    BuildChannelList(pAd);
    EXPECT_EQ(80u, widest(100));
    EXPECT_EQ(20u, widest(116));
    EXPECT_EQ(40u, widest(140)) << "no country: its 80 MHz may reach too far";
    std::memcpy(pAd->CommonCfg.CountryCode, "US", 3);
    BuildChannelList(pAd);
    EXPECT_EQ(80u, widest(140));
    EXPECT_EQ(40u, widest(13));
    EXPECT_EQ(20u, widest(14));
}

TEST_F(ChannelTest, NonOccupancySurvivesANewChannelList)
{
    pAd->ChannelList[find_channel_entry(pAd, 60) - pAd->ChannelList].NonOccupancy = 1800;
    // the list has thirteen channels fewer on 2.4 GHz, so channel 60 moves to another index
    pAd->CommonCfg.CountryRegion = 4;
    BuildChannelList(pAd);
    EXPECT_EQ(FALSE, CheckNonOccupancyChannel(pAd, 60));
    EXPECT_EQ(1800, find_channel_entry(pAd, 60)->NonOccupancy);
    for (u32 i = 0; i < pAd->ChannelListNum; i++)
        EXPECT_EQ(pAd->ChannelList[i].Channel != 60, CheckNonOccupancyChannel(pAd, pAd->ChannelList[i].Channel));

    // region 4 lacks channel 60
    const u8 region = std::exchange(pAd->CommonCfg.CountryRegionABand, u8(4));
    BuildChannelList(pAd);
    BuildChannelList(pAd);
    EXPECT_EQ(nullptr, find_channel_entry(pAd, 60));
    for (u32 second = 0; second < 100; second++)
        DfsNonOccupancyCountDown(pAd);
    pAd->CommonCfg.CountryRegionABand = region;
    BuildChannelList(pAd);
    EXPECT_EQ(1800, find_channel_entry(pAd, 60)->NonOccupancy);
}

TEST_F(ChannelTest, Ht40NeedsAnAllowedSecondaryChannel)
{
    const struct {
        u8 region, channel, wished;
        u8 bw, side, centre;
    } cases[] = {
        {5, 6, EXT_CHA_UNASSIGNED, HT_BW_40M, EXT_CHA_ABOVE, 8}, {5, 6, EXT_CHA_BELOW, HT_BW_40M, EXT_CHA_BELOW, 4},
        {5, 2, EXT_CHA_BELOW, HT_BW_40M, EXT_CHA_ABOVE, 4},      {0, 11, EXT_CHA_ABOVE, HT_BW_40M, EXT_CHA_BELOW, 9},
        {2, 10, EXT_CHA_ABOVE, HT_BW_20M, EXT_CHA_NONE, 10},     {5, 14, EXT_CHA_BELOW, HT_BW_20M, EXT_CHA_NONE, 14},
        {5, 40, EXT_CHA_ABOVE, HT_BW_40M, EXT_CHA_BELOW, 38},    {5, 165, EXT_CHA_ABOVE, HT_BW_20M, EXT_CHA_NONE, 165},
    };
    for (const auto &c : cases) {
        WDEV *wdev = c.channel > 14 ? bss5g : bss2g;
        pAd->CommonCfg.CountryRegion = c.region;
        BuildChannelList(pAd);
        HcUpdateChannel(pAd, c.channel);
        wlan_config_set_ht_bw(wdev, HT_BW_40M);
        wlan_config_set_ext_cha(wdev, c.wished);
        N_ChannelCheck(pAd, wdev->PhyMode, c.channel);
        EXPECT_EQ(c.bw, wlan_operate_get_ht_bw(wdev)) << +c.channel;
        EXPECT_EQ(c.side, wlan_operate_get_ext_cha(wdev)) << +c.channel;
        N_SetCenCh(pAd, c.channel, wlan_operate_get_ht_bw(wdev));
        EXPECT_EQ(c.centre, pAd->CommonCfg.CentralChannel) << +c.channel;
    }
}

TEST_F(ChannelTest, CoexTriggerEndsHt40OnItsBandOnly)
{
    pAd->CommonCfg.bBssCoexEnable = TRUE;
    for (WDEV *wdev : {bss2g, bss5g}) {
        wlan_config_set_ht_bw(wdev, HT_BW_40M);
        wlan_config_set_ext_cha(wdev, EXT_CHA_ABOVE);
    }
    HcUpdateRadio(pAd, BW_40, 8, 0);
    Handle_BSS_Width_Trigger_Events(pAd, 36);
    EXPECT_EQ(HT_BW_40M, wlan_operate_get_ht_bw(bss5g));
    Handle_BSS_Width_Trigger_Events(pAd, 6);
    EXPECT_EQ(HT_BW_20M, wlan_operate_get_ht_bw(bss2g));
    EXPECT_EQ(EXT_CHA_NONE, wlan_operate_get_ext_cha(bss2g));
    EXPECT_EQ(HT_BW_40M, wlan_operate_get_ht_bw(bss5g));
}

TEST_F(ChannelTest, CoexScanCoversOnly2GChannels)
{
    EXPECT_EQ(36, NextChannel(pAd, 14));
    pAd->ScanCtrl.ScanType = SCAN_2040_BSS_COEXIST;
    EXPECT_EQ(14, NextChannel(pAd, 13));
    EXPECT_EQ(0, NextChannel(pAd, 14));
}

TEST_F(ChannelTest, ChannelNumbersMapToFrequencies)
{
    const struct {
        u8 channel;
        u32 khz;
    } cases[] = {{14, 2484000}, {144, 5720000}, {196, 4980000}, {216, 5080000}, {200, 2412000}};
    for (const auto &c : cases) {
        u32 khz = 0;
        VSMP_MapChannelID2KHZ(c.channel, &khz);
        EXPECT_EQ(c.khz, khz) << +c.channel;
    }
}

TEST_F(ChannelTest, OperatingClassDependsOnChannelAndWidth)
{
    const struct {
        u8 channel, phy_mode, ht_bw, vht_bw, reg_class;
    } cases[] = {
        {36, WMODE_AN, HT_BW_20M, VHT_BW_80M, 1},     {36, WMODE_AN, HT_BW_40M, VHT_BW_80M, 22},
        {40, WMODE_AN, HT_BW_40M, VHT_BW_80M, 27},    {165, WMODE_AN, HT_BW_20M, VHT_BW_80M, 5},
        {165, WMODE_AN, HT_BW_40M, VHT_BW_80M, 0},    {144, WMODE_AN, HT_BW_20M, VHT_BW_80M, 0},
        {144, WMODE_5G, HT_BW_20M, VHT_BW_20_40M, 4}, {40, WMODE_5G, HT_BW_40M, VHT_BW_80M, 128},
        {104, WMODE_5G, HT_BW_40M, VHT_BW_160M, 129}, {36, WMODE_5G, HT_BW_40M, VHT_BW_80P80M, 0},
        {3, WMODE_2G, HT_BW_20M, VHT_BW_20_40M, 32},  {11, WMODE_2G, HT_BW_40M, VHT_BW_20_40M, 33},
    };
    for (const auto &c : cases) {
        wlan_config_set_ht_bw(bss5g, c.ht_bw);
        wlan_config_set_vht_bw(bss5g, c.vht_bw);
        EXPECT_EQ(c.reg_class, get_regulatory_class(pAd, c.channel, c.phy_mode, bss5g)) << +c.channel;
    }

    const auto show = [this](const char *text) {
        std::string line = std::string("channelset=") + text;
        return run_show_commands(pAd, all_command_files(), line.data());
    };
    EXPECT_NE(0, show("0:0"));
    EXPECT_EQ(0, show("0:0:1"));
    EXPECT_TRUE(radio.board.kernel.logged("24      1       100,108,116,124,132,140,/"));
}
