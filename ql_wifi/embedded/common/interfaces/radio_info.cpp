// Private commands "radio_info", which prints the current channel, width and PHY modes of bands and interfaces, and
// "hw_nat_register", which lists the interfaces with their network devices.
#include "ql_wifi/embedded/common/commands/cmm_cfg.h"
#include "ql_wifi/hw_ctrl/radio/wmode.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/wdev_list.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/private_commands.h"

static constexpr u8 WMODE_HT = WMODE_GN | WMODE_AN;

struct NAME { // name of a channel width or of a secondary channel position
    char text[20];
    NAME(u32 (*write)(u8, char *), u8 code) { write(code, text); }
};

static void print_phy_modes(u8 mode)
{
    char *names = wmode_2_str(mode);
    if (names)
        LOG(LOG_CFG, LOG_OFF, "wmode\t: %s\n", names);
    os_free_mem(names);
}

static void print_band_radio_settings(VSMP_ADAPTER *pAd, u8 rf)
{
    const bool is_5g = rf == RF_CAP_5G;
    const u8 mode = HcGetPhyModeByRf(pAd, rf), channel = HcGetChannelByRf(pAd, rf);
    if (!(mode & (is_5g ? WMODE_5G : WMODE_2G)))
        return;
    LOG(LOG_CFG, LOG_OFF, is_5g ? "==========5G band==========\n" : "==========2.4G band==========\n");
    print_phy_modes(mode);
    LOG(LOG_CFG, LOG_OFF, "ch\t: %d\n", channel);
    if (mode & WMODE_HT) {
        LOG(LOG_CFG, LOG_OFF, "bw\t: %s\n", NAME(bw_2_str, u8(HcGetBwByRf(pAd, rf))).text);
        LOG(LOG_CFG, LOG_OFF, "extcha\t: %s\n", NAME(extcha_2_str, HcGetExtCha(pAd, channel)).text);
        LOG(LOG_CFG, LOG_OFF, is_5g ? "cen_ch1\t: %d\n" : "cen_ch\t: %d\n", HcGetCentralChByRf(pAd, rf));
    }
    if (is_5g && mode & WMODE_AC) {
        LOG(LOG_CFG, LOG_OFF, "cen_ch1\t: %d\n", pAd->CommonCfg.vht_cent_ch);
        LOG(LOG_CFG, LOG_OFF, "cen ch2\t: %d\n", pAd->CommonCfg.vht_cent_ch2);
    }
}

static void print_interface_radio_settings(const VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    LOG(LOG_CFG, LOG_OFF, "type\t: %s\n", wdev_type2str(wdev->wdev_type));
    LOG(LOG_CFG, LOG_OFF, "fun_idx\t: %d\n", wdev->func_idx);
    print_phy_modes(wdev->PhyMode);
    LOG(LOG_CFG, LOG_OFF, "channel\t: %d\n", wdev->channel);
    if (wdev->PhyMode & WMODE_HT) {
        LOG(LOG_CFG, LOG_OFF, "cen_ch1\t: %d\n", wdev->CentralChannel);
        LOG(LOG_CFG, LOG_OFF, "ht_bw\t: (%s,%s)\n", NAME(bw_2_str, wlan_config_get_ht_bw(wdev)).text,
            NAME(bw_2_str, wlan_operate_get_ht_bw(wdev)).text);
        LOG(LOG_CFG, LOG_OFF, "ext_ch\t: (%s,%s)\n", NAME(extcha_2_str, wlan_config_get_ext_cha(wdev)).text,
            NAME(extcha_2_str, wlan_operate_get_ext_cha(wdev)).text);
    }
    if (wdev->PhyMode & WMODE_AC) {
        LOG(LOG_CFG, LOG_OFF, "cen_ch2\t: %d\n", pAd->CommonCfg.vht_cent_ch2);
        LOG(LOG_CFG, LOG_OFF, "vht_bw\t: (%d,%d)\n", wlan_config_get_vht_bw(wdev), wlan_operate_get_vht_bw(wdev));
    }
    LOG(LOG_CFG, LOG_OFF, "bw\t: %s\n", NAME(bw_2_str, wlan_operate_get_bw(wdev)).text);
}

static bool show_radio_info_proc(VSMP_ADAPTER *pAd, char *)
{
    LOG(LOG_CFG, LOG_OFF, "==========BBP radio information==========\n");
    LOG(LOG_CFG, LOG_OFF, "DBDCEn\t: %s\n", pAd->CommonCfg.dbdc_mode ? "Enable" : "Disable");
    print_band_radio_settings(pAd, RF_CAP_2G);
    print_band_radio_settings(pAd, RF_CAP_5G);
    LOG(LOG_CFG, LOG_OFF, "##########WDEV radio information##########\n");
    for (u32 slot = 0; slot < WDEV_NUM_MAX; slot++) {
        if (!pAd->wdev_list[slot])
            continue;
        LOG(LOG_CFG, LOG_OFF, "==========wdev(%d)==========\n", slot);
        print_interface_radio_settings(pAd, pAd->wdev_list[slot]);
    }
    return true;
}

static bool set_hnat_register(VSMP_ADAPTER *pAd, char *)
{
    LOG(LOG_CFG, LOG_OFF, "Device Instance\n");
    for (u32 slot = 0; slot < WDEV_NUM_MAX; slot++) {
        const WDEV *wdev = pAd->wdev_list[slot];
        LOG_PIECE(LOG_CFG, LOG_OFF, "\tWDEV %02d:", slot);
        if (!wdev || !wdev->if_dev) {
            LOG_PIECE(LOG_CFG, LOG_OFF, "\n");
            continue;
        }
        LOG_PIECE(LOG_CFG, LOG_OFF, "\n\t\tName:%s\n", VsmpOsGetNetDevName(wdev->if_dev));
        LOG_PIECE(LOG_CFG, LOG_OFF, "\t\tWdev(list) Idx:%d\n", wdev->wdev_idx);
        LOG_PIECE(LOG_CFG, LOG_OFF, "\t\t Idx:%d\n", VsmpOsGetNetIfIndex(wdev->if_dev));
    }
    return true;
}

static constexpr PRIV_CMD_ENTRY kSet[] = {{"hw_nat_register", set_hnat_register}};
static constexpr PRIV_CMD_ENTRY kShow[] = {{"radio_info", show_radio_info_proc}};
const COMMAND_FILE radio_info_cmds{.set = kSet, .show = kShow};
