// Private commands for the channel, the region, and the 802.11h rules for radar.
#include "ql_wifi/embedded/ap/ap.h"
#include "ql_wifi/embedded/ap/ap_restart.h"
#include "ql_wifi/embedded/ap/radar/ap_channel_switch.h"
#include "ql_wifi/embedded/ap/radar/ap_dfs.h"
#include "ql_wifi/embedded/common/channels/channel.h"
#include "ql_wifi/embedded/common/channels/set_channel.h"
#include "ql_wifi/embedded/common/commands/cmm_cfg.h"
#include "ql_wifi/embedded/common/commands/value_cmds.h"
#include "ql_wifi/hw_ctrl/radio/wmode.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/records/private_commands.h"

#include <utility>

static bool Set_Channel_Proc(VSMP_ADAPTER *pAd, char *value)
{
    if (WDEV *wdev = wdev_of_request(pAd))
        return vsmp_set_channel(pAd, wdev, u8(os_str_tol(value, nullptr, 10))) &&
               are_bsses_accepted_by_fw(pAd, channel_2_rfic(wdev->channel));
    LOG(LOG_CFG, LOG_ERROR, "%s: wdev == NULL! if_type %d, if_idx = %d\n", __func__, pAd->OS_Handle->ioctl_if_type,
        pAd->OS_Handle->ioctl_if);
    return false;
}

// Sets the region of a band, and updates all beacons, since they list the region's channels. On 2.4 GHz, the new region
// may require another secondary channel: the radio is tuned to it before the beacons announce it. If the new region
// lacks the channel of a BSS, the BSS keeps this channel until its band restarts.
static bool set_country_region(VSMP_ADAPTER *pAd, const char *value, u8 band)
{
    if (!VS_CfgSetCountryRegion(pAd, value, band))
        return false;
    BuildChannelList(pAd);
    // On a card with one radio, first_open_bss() may return a BSS on 5 GHz, which needs no tuning.
    WDEV *bss = band == REGION_2G ? first_open_bss(pAd, 0) : nullptr;
    return apply_setting_changes(pAd, bss && !is_5g_channel(bss->channel) ? bss : nullptr,
                                 UPDATE_TUNING | UPDATE_ALL_BEACONS);
}

static bool Set_CountryRegion_Proc(VSMP_ADAPTER *pAd, char *value)
{
    const bool taken = set_country_region(pAd, value, REGION_2G);
    LOG(LOG_CFG, LOG_TRACE, "Set_CountryRegion_Proc::(CountryRegion=%d)\n", pAd->CommonCfg.CountryRegion);
    return taken;
}

static bool Set_CountryRegionABand_Proc(VSMP_ADAPTER *pAd, char *value)
{
    const bool taken = set_country_region(pAd, value, REGION_5G);
    LOG(LOG_CFG, LOG_TRACE, "Set_CountryRegionABand_Proc::(CountryRegion=%d)\n", pAd->CommonCfg.CountryRegionABand);
    return taken;
}

// Restarts the 5 GHz band if its channel requires radar detection. After a change of the 802.11h setting, the band must
// end its CAC or begin one.
static bool restart_band_if_on_radar_channel(VSMP_ADAPTER *pAd)
{
    for (const WDEV *wdev : pAd->wdev_list)
        if (wdev && wdev->if_up_down_state && HcIsRadioAcq(wdev) && is_5g_channel(wdev->channel))
            return !DfsRadarChannelCheck(pAd) || restart_band_of(pAd, wdev);
    return true;
}

// Private command "IEEE80211H": switches the rules for radar on or off. Before the rules are switched off, an announced
// channel switch is completed, because without the rules no beacon would trigger it. All beacons are updated, because
// their power constraint belongs to these rules.
static bool Set_IEEE80211H_Proc(VSMP_ADAPTER *pAd, char *value)
{
    const s32 on = os_str_tol(value, nullptr, 10);
    if (on < 0 || on > 1)
        return false;
    if (!on && is_channel_switch_announced(pAd))
        Dot11HCntDownTimeoutAction(pAd);
    const bool changes = std::exchange(pAd->CommonCfg.IEEE80211H, u8(on)) != on;
    LOG(LOG_CFG, LOG_TRACE, "%s::(IEEE80211H=%d)\n", __func__, on);
    return !changes ||
           (restart_band_if_on_radar_channel(pAd) && apply_setting_changes(pAd, nullptr, UPDATE_ALL_BEACONS));
}

static constexpr PRIV_CMD_ENTRY kSet[] = {
    {"Channel", Set_Channel_Proc},
    {"CountryRegion", Set_CountryRegion_Proc},
    {"CountryRegionABand", Set_CountryRegionABand_Proc},
    {"IEEE80211H", Set_IEEE80211H_Proc},
};
const COMMAND_FILE channel_cmds{.set = kSet};
