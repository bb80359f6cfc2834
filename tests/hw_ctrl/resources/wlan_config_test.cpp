#include "ql_wifi/hw_ctrl/resources/wlan_config.h"

#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "tests/fixtures/radio.h"

#include <gtest/gtest.h>

TEST(WlanConfig, OperatingWidthNeverExceedsTheConfiguredWidth)
{
    Radio radio;
    WDEV *wdev = radio.wdev(9);
    const struct {
        u8 ht, vht; // configured widths
        u8 wish_ht, wish_vht;
        u8 bw;
    } cases[] = {
        {HT_BW_20M, VHT_BW_80M, HT_BW_40M, VHT_BW_80M, BW_20},
        {HT_BW_40M, VHT_BW_160M, HT_BW_40M, VHT_BW_160M, BW_160},
        {HT_BW_40M, VHT_BW_80M, HT_BW_40M, VHT_BW_80P80M, BW_80},
        {HT_BW_40M, VHT_BW_80P80M, HT_BW_20M, VHT_BW_80P80M, BW_20},
        {HT_BW_40M, VHT_BW_20_40M, HT_BW_40M, VHT_BW_20_40M, BW_40},
    };
    for (const auto &c : cases) {
        wlan_config_set_ht_bw(wdev, c.ht);
        wlan_config_set_vht_bw(wdev, c.vht);
        wlan_operate_set_ht_bw(wdev, c.wish_ht);
        wlan_operate_set_vht_bw(wdev, c.wish_vht);
        EXPECT_EQ(c.bw, wlan_operate_get_bw(wdev));
        EXPECT_EQ(wlan_operate_get_ht_bw(wdev), wlan_operate_get_addht(wdev)->Info1 >> 2 & 1);
    }

    wlan_config_set_ht_bw_all(&radio.pAd->wpf_ctrl, HT_BW_40M);
    wlan_config_set_vht_bw_all(&radio.pAd->wpf_ctrl, VHT_BW_80M);
    EXPECT_EQ(BW_80, wlan_operate_get_bw(radio.wdev(0)));
    wlan_operate_init(radio.wdev(0));
    EXPECT_EQ(BW_40, wlan_operate_get_bw(radio.wdev(0))) << "2.4 GHz has no VHT modes";
}

TEST(WlanConfig, SecondaryChannelOffsetIsSharedBy40MHzInterfaces)
{
    Radio radio;
    for (u32 slot = 0; slot < 3; slot++) {
        HcAcquireRadioForWdev(radio.pAd, radio.wdev(slot));
        wlan_config_set_ht_bw(radio.wdev(slot), slot == 2 ? HT_BW_20M : HT_BW_40M);
    }
    const auto seen = [&](u32 slot) {
        return std::pair<int, int>(wlan_operate_get_ext_cha(radio.wdev(slot)),
                                   wlan_operate_get_addht(radio.wdev(slot))->Info1 & 3);
    };
    const auto before = seen(2);
    wlan_config_set_ext_cha(radio.wdev(0), EXT_CHA_BELOW);
    EXPECT_EQ(std::pair(3, 3), seen(0));
    EXPECT_EQ(std::pair(3, 3), seen(1));
    EXPECT_EQ(before, seen(2));
    EXPECT_EQ(EXT_CHA_BELOW, HcGetExtCha(radio.pAd, 6));

    // no offset is configured: the driver chooses one, because a 40 MHz channel needs an offset
    wlan_config_set_ext_cha(radio.wdev(0), EXT_CHA_NONE);
    wlan_operate_init(radio.wdev(0));
    EXPECT_EQ(EXT_CHA_ABOVE, wlan_operate_get_ext_cha(radio.wdev(0)));
}

TEST(WlanConfig, InterfaceWithoutAConfigurationSlotGetsDefaults)
{
    Radio radio;
    VSMP_ADAPTER *pAd = radio.pAd;
    for (const WPF_ENTRY &slot : pAd->wpf_ctrl.entry)
        EXPECT_TRUE(slot.pWdev);
    WDEV late{};
    std::swap(late.wpf_cfg, radio.wdev(0)->wpf_cfg);
    wpf_init(pAd);
    EXPECT_TRUE(radio.board.kernel.logged("wdev_cfg is full!"));

    wpf_exit(pAd);
    WDEV *wdev = radio.wdev(3);
    wlan_config_set_ht_bw(wdev, HT_BW_40M);
    wlan_config_set_ext_cha(wdev, EXT_CHA_ABOVE);
    wlan_operate_set_rts_len_thld(wdev, 100);
    wlan_operate_init(wdev);
    EXPECT_EQ(0, wlan_config_get_ht_bw(wdev));
    wlan_operate_set_state(wdev, WLAN_OPER_STATE_OPEN);
    EXPECT_EQ(WLAN_OPER_STATE_CLOSE, wlan_operate_get_state(wdev));
    EXPECT_FALSE(wlan_config_get_ht_edca(wdev));
}
