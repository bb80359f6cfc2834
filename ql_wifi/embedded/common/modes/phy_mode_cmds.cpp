// Private commands that change the wireless mode of a BSS.
#include "ql_wifi/embedded/ap/ap.h"
#include "ql_wifi/embedded/ap/ap_restart.h"
#include "ql_wifi/embedded/ap/client/ap_apcli_inf.h"
#include "ql_wifi/embedded/common/commands/cmm_cfg.h"
#include "ql_wifi/embedded/common/commands/priv_cmd.h"
#include "ql_wifi/embedded/common/interfaces/request_target.h"
#include "ql_wifi/embedded/common/modes/phy_mode.h"
#include "ql_wifi/embedded/common/modes/wmode.h"
#include "ql_wifi/hw_ctrl/links/wlan_config.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/os/linux/text.h"

#include <algorithm>

static bool is_bss_up(const MBSS_ENTRY &bss) { return wlan_operate_get_state(&bss.wdev) == WLAN_OPER_STATE_OPEN; }

// Sets the band's mode to that of its first BSS, while the band is stopped. The other BSSs add their modes when they
// start. Without this step the band would only collect modes: if "vn0" changes to a mode without VHT, the band would
// still have VHT.
static void set_band_phy_mode_from_first_bss(VSMP_ADAPTER *pAd, u8 rf)
{
    for (const MBSS_ENTRY &bss : bss_list(pAd))
        if (wmode_2_rfic(bss.wdev.PhyMode) & rf) {
            HcSetPhyMode(pAd, bss.wdev.PhyMode);
            return;
        }
}

// True: the card has one radio, and "bss" is enabled, but is not the main BSS. Such a BSS uses the band of the main
// BSS. So "vn1" can't change to 2.4 GHz while "vn0" is on 5 GHz, and changes its band together with "vn0". While "vn0"
// is closed, "vn1" can change its band only if the radio is off.
static bool follows_band_of_main_bss(const VSMP_ADAPTER *pAd, const MBSS_ENTRY &bss)
{
    const MBSS_ENTRY &main = pAd->ApCfg.MBSSID[0];
    return !pAd->CommonCfg.dbdc_mode && &bss != &main && bss.wdev.if_up_down_state &&
           (main.wdev.if_up_down_state || is_bss_up(bss));
}

static bool shares_band(u8 mode, u8 other) { return wmode_2_rfic(mode) & wmode_2_rfic(other); }

// On a card with one radio, gives client links the mode of the main BSS when this BSS changes the band. True: at least
// one link changes its band, too. If a link kept a mode of the old band, its width would be ignored on the new band.
// With a link at 40 MHz and BSSs at 20 MHz, the radio would then be tuned to a frequency between two channels.
static bool move_links_to_main_bss_band(VSMP_ADAPTER *pAd)
{
    const u8 mode = pAd->ApCfg.MBSSID[0].wdev.PhyMode;
    bool changes = false;
    for (APCLI_ENTRY &link : pAd->ApCfg.ApCliTab) {
        if (pAd->CommonCfg.dbdc_mode || shares_band(link.wdev.PhyMode, mode))
            continue;
        link.wdev.PhyMode = mode;
        changes = true;
    }
    return changes;
}

// True: a client link on the band of this BSS is up. The radio must then stay on the link's channel, although the BSS
// is down.
static bool has_open_client_link_on_band(const VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    return std::ranges::any_of(pAd->ApCfg.ApCliTab, [wdev](const APCLI_ENTRY &link) {
        return wlan_operate_get_state(&link.wdev) == WLAN_OPER_STATE_OPEN &&
               HcGetBandByWdev(&link.wdev) == HcGetBandByWdev(wdev);
    });
}

static int apply_wireless_mode(VSMP_ADAPTER *pAd, MBSS_ENTRY *bss, u8 mode)
{
    const RestartLock turn(pAd);
    WDEV *wdev = &bss->wdev;
    const u8 old_mode = wdev->PhyMode, old_rf = wmode_2_rfic(old_mode), both = old_rf | wmode_2_rfic(mode);
    if (is_bss_up(*bss)) {
        finish_announced_channel_switch(pAd, wdev);
        APStopByRf(pAd, old_rf);
        wdev->PhyMode = mode;
        const bool links_move = move_links_to_main_bss_band(pAd);
        set_band_phy_mode_from_first_bss(pAd, old_rf);
        APStartUpByRf(pAd, both);
        if (links_move)
            update_phy_modes_of_links(pAd);
        return are_bsses_accepted_by_fw(pAd, both);
    }
    wdev->PhyMode = mode; // takes effect when the BSS starts
    const std::span<MBSS_ENTRY> all = bss_list(pAd);
    if (bss == all.data() && wdev->if_up_down_state) // the other BSSs change their band together with the main BSS
        for (MBSS_ENTRY &other : all)
            if (follows_band_of_main_bss(pAd, other) && !shares_band(other.wdev.PhyMode, mode))
                other.wdev.PhyMode = mode;
    if (std::none_of(all.begin(), all.end(), is_bss_up) &&
        !has_open_client_link_on_band(pAd, wdev)) // in test mode no BSS is up, and the radio needs the mode
        VSMPSetPhyMode(pAd, wdev, mode);
    if (!wdev->if_up_down_state || shares_band(mode, old_mode))
        return TRUE;
    // The radio of the old band is off, but that of the new band may be on.
    wdev->channel = HcGetChannelByRf(pAd, wmode_2_rfic(mode));
    APStartUpByRf(pAd, wmode_2_rfic(mode));
    if (!HcIsRadioOff(pAd, wdev) && !ate_running(pAd))
        queue_wake(wdev->if_dev);
    return are_bsses_accepted_by_fw(pAd, wmode_2_rfic(mode));
}

static int Set_Cmm_WirelessMode_Proc(VSMP_ADAPTER *pAd, char *value)
{
    MBSS_ENTRY *bss = bss_with_index_of_request(pAd);
    if (!bss || !VS_CfgSetMbssWirelessMode(pAd, value)) {
        LOG(LOG_CFG, LOG_ERROR, "Set_WirelessMode_Proc::parameters out of range\n");
        return FALSE;
    }
    u8 mode = cfgmode_2_wmode(u8(os_str_tol(value, nullptr, 10)));
    wmode_valid_and_correct(pAd, &mode);
    // A BSS that is up keeps its band. The main BSS may be closed, and already have a mode of the other band.
    const WDEV &on_band = is_bss_up(*bss) ? bss->wdev : pAd->ApCfg.MBSSID[0].wdev;
    if (follows_band_of_main_bss(pAd, *bss) && !shares_band(on_band.PhyMode, mode))
        return FALSE;
    for (MBSS_ENTRY &other : bss_list(pAd))
        if (&other == bss || wmode_band_equal(other.wdev.PhyMode, mode))
            other.wdev.bWmmCapable = other.bWmmCapableSaved;
    LOG(LOG_CFG, LOG_TRACE, "Set_Cmm_WirelessMode_Proc::(BSS%d=%d)\n", bss - pAd->ApCfg.MBSSID, mode);
    return apply_wireless_mode(pAd, bss, mode);
}

static constexpr PRIV_CMD_ENTRY kSet[] = {
    {"WirelessMode", Set_Cmm_WirelessMode_Proc},
    {"MBSSWirelessMode", Set_Cmm_WirelessMode_Proc},
};
const COMMAND_FILE phy_mode_cmds{.set = kSet};
