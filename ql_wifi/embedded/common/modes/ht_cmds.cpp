// Private commands for HT and VHT: channel width, streams, rates, and features of frames.
#include "ql_wifi/embedded/ap/ap_radio.h"
#include "ql_wifi/embedded/ap/ap_restart.h"
#include "ql_wifi/embedded/ap/channel/ap_greenap.h"
#include "ql_wifi/embedded/ap/client/ap_apcli_inf.h"
#include "ql_wifi/embedded/ap/radar/ap_dfs.h"
#include "ql_wifi/embedded/common/commands/cmm_cfg.h"
#include "ql_wifi/embedded/common/commands/value_cmds.h"
#include "ql_wifi/embedded/common/modes/ht.h"
#include "ql_wifi/embedded/common/modes/phy_mode.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/private_commands.h"

#include <cstring>

// --- functions that store a setting which all interfaces share ------------------------------------------------------
template <auto Set, u32 FIELD>
static void store_ba_cap(WDEV *wdev, s32 value)
{
    Set(wdev->sys_handle, FIELD, u32(value));
}

static void set_auto_ba(WDEV *wdev, s32 on) { set_auto_ba_enabled(wdev->sys_handle, on); }

static void set_greenfield(WDEV *wdev, s32 on)
{
    u32 &word = wdev->sys_handle->CommonCfg.HtOperMode;
    word = word_with_field(word, HT_OPER_GREENFIELD, u32(on));
}

static void set_tx_ba_window(WDEV *wdev, s32 frames) { wdev->sys_handle->CommonCfg.TxBASize = u8(frames - 1); }

template <u32 KIND> // 1: short retry limit, 2: long retry limit
static void set_retry_limit(WDEV *wdev, s32 limit)
{
    AsicSetRetryLimit(wdev->sys_handle, KIND, u8(limit));
}

// --- channel width --------------------------------------------------------------------------------------------------
static bool is_bss_active(const WDEV *wdev) { return wdev->bss_info_argument.State >= BSS_INFO_STATE_ACTIVE; }

// True: the band needs a CAC, because its radar detectors have not covered the full width of its channel.
static bool needs_cac_for_width(VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    const DFS_PARAMETERS &dfs = pAd->DfsParameter;
    const bool heard = (dfs.RddStarted || dfs.RddTpState == 1) && is_tuned_to_full_bandwidth(pAd, wdev->channel);
    return is_5g_channel(wdev->channel) && pAd->CommonCfg.IEEE80211H && !heard && !IsHcRadioCurStatOffByWdev(wdev) &&
           DfsRadarChannelCheck(pAd);
}

// Stores the width, or the side of the secondary channel, for an interface. If the interface is up, the radio is tuned
// at once. If the radio gets wider on a channel with radar detection, the band restarts with a CAC. If radar has
// stopped the band, the setting takes effect at its next start.
template <auto Get, auto Set>
static bool apply_width_or_offset_setting(VSMP_ADAPTER *pAd, WDEV *wdev, u8 wanted)
{
    // completes an announced channel switch at once, so that the new width applies to the new channel
    finish_announced_channel_switch(pAd, wdev);
    const u8 before = Get(wdev), ht_bw = wlan_operate_get_ht_bw(wdev);
    const u8 tuned = HcGetBw(pAd, wdev), centre = wdev->CentralChannel, ht_centre = pAd->CommonCfg.CentralChannel;
    const bool settles = is_5g_channel(wdev->channel) && is_bss_active(wdev);
    Set(wdev, wanted);
    SetCommonHtVht(pAd, wdev);
    if (settles)
        update_5g_bandwidths(pAd);
    if (settles && needs_cac_for_width(pAd, wdev))
        return restart_band_of(pAd, wdev);
    if (apply_setting_changes(pAd, wdev, UPDATE_HT_VHT | UPDATE_TUNING)) {
        if (is_5g_channel(wdev->channel))
            restart_detectors(pAd);
        return true;
    }
    Set(wdev, before);
    wlan_operate_set_ht_bw(wdev, ht_bw); // restores the width in use, which a neighbouring BSS may limit to 20 MHz
    apply_setting_changes(pAd, wdev, UPDATE_HT_VHT);
    if (settles)
        update_5g_bandwidths(pAd);
    HcUpdateRadio(pAd, tuned, centre, pAd->CommonCfg.vht_cent_ch2);
    pAd->CommonCfg.CentralChannel = ht_centre;
    return false;
}

// If the command was entered on the device of a client link, disconnects this link. It joins again, and then announces
// its new channel width.
static void reconnect_link_of_request(VSMP_ADAPTER *pAd)
{
    if (APCLI_ENTRY *link = link_of_request(pAd); link && link->bValid)
        const ScopedLinkDisconnect hold(pAd, *link);
}

static bool Set_HtBw_Proc(VSMP_ADAPTER *pAd, char *value)
{
    WDEV *wdev = wdev_of_request(pAd);
    const s32 ht_bw = parse_number(value);
    if (!wdev || ht_bw < HT_BW_20M || ht_bw > HT_BW_40M)
        return false;
    const bool taken =
        apply_width_or_offset_setting<wlan_config_get_configured_ht_bw, wlan_config_set_ht_bw>(pAd, wdev, u8(ht_bw));
    if (taken)
        reconnect_link_of_request(pAd);
    LOG(LOG_CFG, LOG_TRACE, "Set_HtBw_Proc::(HtBw=%d)\n", wlan_config_get_ht_bw(wdev));
    return taken;
}

static bool Set_HtExtcha_Proc(VSMP_ADAPTER *pAd, char *value)
{
    WDEV *wdev = wdev_of_request(pAd);
    const s32 above = parse_number(value);
    if (!wdev || above < 0 || above > 1)
        return false;
    const u8 side = above ? EXT_CHA_ABOVE : EXT_CHA_BELOW;
    const bool taken = apply_width_or_offset_setting<wlan_config_get_ext_cha, wlan_config_set_ext_cha>(pAd, wdev, side);
    if (taken) // the radio has one secondary channel, so the other interfaces use the same side from their next start
        for (WDEV *other : pAd->wdev_list)
            if (other && other != wdev && HcGetBandByWdev(other) == HcGetBandByWdev(wdev))
                wlan_config_set_next_ext_cha(other, side);
    LOG(LOG_CFG, LOG_TRACE, "Set_HtExtcha_Proc::(HtExtcha=%d)\n", wlan_config_get_ext_cha(wdev));
    return taken;
}

static void log_width(VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    constexpr const char *widths[] = {"20", "40", "80", "160", "10", "5", "80+80"};
    const u8 bw = HcGetBw(pAd, wdev);
    LOG(LOG_CFG, LOG_TRACE, "BW_%s, PrimaryChannel(%d), %s CentralChannel = %d, apply it immediately\n",
        bw < std::size(widths) ? widths[bw] : "", wdev->channel, bw == BW_20 || bw == BW_40 ? "HT" : "VHT",
        wdev->CentralChannel);
}

static bool Set_VhtBw_Proc(VSMP_ADAPTER *pAd, char *value)
{
    WDEV *wdev = wdev_of_request(pAd);
    if (!wdev)
        return false;
    if (!is_5g_channel(wdev->channel))
        return true;
    const s32 wanted = parse_number(value);
    const u8 bw = wanted >= 0 && wanted <= VHT_BW_80P80M ? u8(wanted) : u8(VHT_BW_20_40M);
    // With two bands, each radio has half of the antenna paths, and at most 80 MHz.
    const bool shares_antenna_paths = pAd->CommonCfg.dbdc_mode;
    if ((bw == VHT_BW_80P80M && !pAd->CommonCfg.vht_cent_ch2) || (bw > VHT_BW_80M && shares_antenna_paths))
        return false;
    u8 &common = pAd->CommonCfg.vht_bw;
    common = bw;
    if (!(wdev->PhyMode & WMODE_AC)) { // the width takes effect when the interface gets a VHT mode
        wlan_config_set_vht_bw(wdev, bw);
        wlan_operate_set_vht_bw(wdev, VHT_BW_20_40M);
    } else if (!apply_width_or_offset_setting<wlan_config_get_vht_bw, wlan_config_set_vht_bw>(pAd, wdev, bw)) {
        common = wlan_config_get_vht_bw(wdev); // the old width, or the new one if the restart of the band has failed
        return false;
    } else {
        reconnect_link_of_request(pAd);
        log_width(pAd, wdev);
    }
    pAd->CommonCfg.vht_bw_saved = bw;
    LOG(LOG_CFG, LOG_TRACE, "Set_VhtBw_Proc::(VHT_BW=%d)\n", bw);
    return true;
}

// Switches the 2.4 GHz BSSs back to 40 MHz, after they used 20 MHz because of another BSS. The radio is tuned before
// the beacons announce the new width.
bool restore_40mhz_on_2g(VSMP_ADAPTER *pAd)
{
    bool taken = true;
    LOG(LOG_CFG, LOG_TRACE, "Set bBssCoexEnable:  Switch back 20/40. \n");
    pAd->CoexFallbackTo20 = FALSE;
    pAd->BSSCoexist2040 &= u8(~COEX_20M_REQUEST); // otherwise the next update of the beacon would return to 20 MHz
    for (WDEV *wdev : pAd->wdev_list) {
        if (!wdev || wdev->wdev_type != WDEV_TYPE_AP || is_5g_channel(wdev->channel) ||
            wlan_config_get_ht_bw(wdev) != HT_BW_40M || wlan_operate_get_ht_bw(wdev) == HT_BW_40M)
            continue;
        wlan_operate_set_ht_bw(wdev, HT_BW_40M);
        wlan_operate_set_ext_cha(wdev, wlan_config_get_ext_cha(wdev));
        taken &= apply_setting_changes(pAd, wdev, UPDATE_HT_VHT | UPDATE_TUNING);
    }
    return taken;
}

static bool Set_HT_BssCoex_Proc(VSMP_ADAPTER *pAd, char *value)
{
    u8 &on = pAd->CommonCfg.bBssCoexEnable;
    on = u8(parse_number(value)) == 1;
    LOG(LOG_CFG, LOG_TRACE, "Set bBssCoexEnable=%d!\n", on);
    const bool taken = on || !pAd->CoexFallbackTo20 || restore_40mhz_on_2g(pAd);
    // Beacons on 2.4 GHz announce whether 20/40 MHz coexistence management is on.
    return apply_setting_changes(pAd, nullptr, UPDATE_ALL_BEACONS) && taken;
}

// --- streams and rates ----------------------------------------------------------------------------------------------
template <auto Paths, auto Store>
static bool set_streams_and_restart_band(VSMP_ADAPTER *pAd, const char *value, const char *line)
{
    WDEV *wdev = wdev_of_request(pAd);
    if (!wdev)
        return false;
    constexpr s32 most = 4;
    const s32 wanted = parse_number(value);
    const u8 paths = Paths(pAd, wdev);
    const u8 streams = wanted >= 1 && wanted <= most && wanted <= paths ? u8(wanted) : paths;
    Store(wdev, streams);
    SetCommonHtVht(pAd, wdev);
    const bool taken = restart_band_of(pAd, wdev);
    LOG(LOG_CFG, LOG_TRACE, line, streams);
    return taken;
}

static bool Set_HtTxStream_Proc(VSMP_ADAPTER *pAd, char *value)
{
    return set_streams_and_restart_band<tx_path_num_of_wdev, wlan_config_set_tx_stream>(
        pAd, value, "Set_HtTxStream_Proc::(Tx Stream=%d)\n");
}
static bool Set_HtRxStream_Proc(VSMP_ADAPTER *pAd, char *value)
{
    return set_streams_and_restart_band<rx_path_num_of_wdev, wlan_config_set_rx_stream>(
        pAd, value, "Set_HtRxStream_Proc::(Rx Stream=%d)\n");
}

static bool set_fixed_tx_mode(MBSS_ENTRY *bss, const char *mode)
{
    bss->DesiredTxSetting.FixedTxMode = VS_CfgSetFixedTxPhyMode(mode) & 7;
    LOG(LOG_CFG, LOG_TRACE, "%s():(FixedTxMode=%d)\n", "Set_FixedTxMode_Proc", bss->DesiredTxSetting.FixedTxMode);
    return true;
}

static bool Set_FixedTxMode_Proc(VSMP_ADAPTER *pAd, char *value)
{
    MBSS_ENTRY *bss = bss_with_index_of_request(pAd);
    return bss && set_fixed_tx_mode(bss, value);
}

static u8 parse_ht_mcs(const char *text)
{
    const u8 mcs = u8(parse_number(text));
    return mcs <= 15 || mcs == 32 ? mcs : MCS_AUTO;
}

constexpr u8 NO_SUCH_MCS = 0x7F;

static u8 parse_vht_mcs(const WDEV *wdev, const char *streams_text, const char *mcs_text)
{
    LOG(LOG_CFG, LOG_TRACE, "%s(): ss_str=%s, mcs_str=%s\n", "Set_HtMcs_Proc", streams_text, mcs_text);
    const s32 streams = parse_number(streams_text), mcs = parse_number(mcs_text);
    const bool fixed = *streams_text && *mcs_text && streams >= 1 && streams <= wlan_config_get_tx_stream(wdev) &&
                       mcs >= 0 && mcs <= 7;
    if (!fixed) {
        LOG(LOG_CFG, LOG_TRACE, "%s(): 0SS-MCS%d, Auto=TRUE\n", "Set_HtMcs_Proc", MCS_AUTO);
        return MCS_AUTO;
    }
    const u8 code = u8((streams - 1) * 16 + mcs);
    LOG(LOG_CFG, LOG_TRACE, "%s(): %dSS-MCS%d, Auto=FALSE\n", "Set_HtMcs_Proc", streams, code);
    // Three streams with MCS 1 give the code 33, which already means MCS_AUTO. So the command refuses this MCS.
    return code == MCS_AUTO ? NO_SUCH_MCS : code;
}

static bool Set_HtMcs_Proc(VSMP_ADAPTER *pAd, char *value) // value: "7" for an HT MCS, or "streams:mcs" for VHT
{
    MBSS_ENTRY *bss = bss_with_index_of_request(pAd);
    if (!bss)
        return false;
    char *colon = std::strchr(value, ':');
    if (colon)
        *colon = 0;
    const u8 mcs = colon ? parse_vht_mcs(&bss->wdev, value, colon + 1) : parse_ht_mcs(value);
    if (mcs == NO_SUCH_MCS)
        return false;
    if (colon)
        set_fixed_tx_mode(bss, "VHT");
    bss->DesiredTxSetting.MCS = mcs & 0x7F;
    LOG(LOG_CFG, LOG_TRACE, "Set_HtMcs_Proc::(HtMcs=%d) for vn%d\n", mcs, bss - pAd->ApCfg.MBSSID);
    apply_setting_changes(pAd, &bss->wdev, UPDATE_HT_VHT);
    return true;
}

// --- settings with special rules ------------------------------------------------------------------------------------
static bool Set_HtRdg_Proc(VSMP_ADAPTER *pAd, char *value)
{
    const s32 wanted = parse_number(value);
    if (wanted < 0 || wanted > 1)
        return false;
    pAd->CommonCfg.HtRdg = FALSE; // the chip doesn't support reverse direction grants
    LOG(LOG_CFG, LOG_TRACE, "Set_HtRdg_Proc::(HtRdg=%d)\n", pAd->CommonCfg.HtRdg);
    apply_setting_changes(pAd, wdev_of_request(pAd), UPDATE_HT_VHT);
    return true;
}

static bool Set_HtDisallowTKIP_Proc(VSMP_ADAPTER *pAd, char *value)
{
    pAd->CommonCfg.HtDisallowTKIP = parse_number(value) == 1;
    LOG(LOG_CFG, LOG_TRACE, "Set_HtDisallowTKIP_Proc ::%s\n", pAd->CommonCfg.HtDisallowTKIP ? "enabled" : "disabled");
    return true;
}

static bool set_VhtBwSignal_Proc(VSMP_ADAPTER *pAd, char *value)
{
    const u8 is_static = parse_number(value) == 1;
    pAd->CommonCfg.vht_bw_signal = is_static;
    LOG(LOG_CFG, LOG_TRACE, "%s(): vht_bw_signal=%d(%s)\n", __func__, is_static, is_static ? "Static" : "Disable");
    return true;
}

static bool Set_GreenAP_Proc(VSMP_ADAPTER *pAd, char *value)
{
    const s32 on = parse_number(value);
    if (on < 0 || on > 1)
        return false;
    greenap_proc(pAd, &pAd->GreenAp, u8(on));
    LOG(LOG_CFG, LOG_TRACE, "Set_GreenAP_Proc::(greenap_cap=%d)\n", greenap_get_capability(&pAd->GreenAp));
    return true;
}

static bool Set_AutoFallBack_Proc(VSMP_ADAPTER *pAd, char *value) { return VS_CfgSetAutoFallBack(pAd, value); }

// --- table of the commands ------------------------------------------------------------------------------------------
static constexpr PRIV_CMD_ENTRY kSet[] = {
    // Settings of the interface.
    {"HtBw", Set_HtBw_Proc},
    {"HtGi", run_setting_command<VALUE_ROW{.field = stored_by<wlan_config_set_ht_gi>,
                                           .most = 1,
                                           .line = "Set_HtGi_Proc::(ShortGI=%d)\n",
                                           .then = UPDATE_HT_VHT}>},
    {"HtStbc", run_setting_command<VALUE_ROW{.field = stored_by<wlan_config_set_ht_stbc>,
                                             .most = 1,
                                             .line = "Set_Stbc_Proc::(HtStbc=%d)\n",
                                             .then = UPDATE_HT_VHT}>},
    {"VhtStbc", run_setting_command<VALUE_ROW{.field = stored_by<wlan_config_set_vht_stbc>,
                                              .most = 1,
                                              .line = "Set_VhtStbc_Proc::(VhtStbc=%d)\n",
                                              .then = UPDATE_HT_VHT}>},
    {"HtProtect", run_setting_command<VALUE_ROW{.field = stored_by<wlan_config_set_ht_protect_en>,
                                                .mask = 0xFF,
                                                .line = "Set_HtProtect_Proc::(HtProtect=%d)\n"}>},
    {"HtExtcha", Set_HtExtcha_Proc},
    {"VhtBw", Set_VhtBw_Proc},
    {"HtTxStream", Set_HtTxStream_Proc},
    {"HtRxStream", Set_HtRxStream_Proc},
    {"HtMcs", Set_HtMcs_Proc},
    {"FixedTxMode", Set_FixedTxMode_Proc},
    // Settings of the card. They are applied at once to the interface that receives the command.
    {"HtOpMode", run_setting_command<VALUE_ROW{.field = stored_by<set_greenfield>,
                                               .most = 1,
                                               .line = "Set_HtOpMode_Proc::(HtOpMode=%d)\n",
                                               .then = UPDATE_HT_VHT}>},
    {"HtAmsdu", run_setting_command<VALUE_ROW{.field = stored_by<store_ba_cap<set_ba_cap, BA_CAP_AMSDU_ENABLE>>,
                                              .most = 0,
                                              .otherwise = 1,
                                              .line = "Set_HtAmsdu_Proc::(HtAmsdu=%d)\n",
                                              .then = UPDATE_HT_VHT}>},
    {"HtAutoBa", run_setting_command<VALUE_ROW{.field = stored_by<set_auto_ba>,
                                               .most = 1,
                                               .line = "Set_HtAutoBa_Proc::(HtAutoBa=%d)\n",
                                               .then = UPDATE_HT_VHT}>},
    {"HtMIMOPS", run_setting_command<VALUE_ROW{.field = stored_by<store_ba_cap<set_ba_cap, BA_CAP_MIMO_PS>>,
                                               .most = 3,
                                               .otherwise = 3,
                                               .line = "Set_HtMIMOPSmode_Proc::(MIMOPS mode=%d)\n",
                                               .then = UPDATE_HT_VHT}>},
    {"HtBaWinSize",
     run_setting_command<VALUE_ROW{.field = stored_by<store_ba_cap<set_ba_cap_and_config, BA_CAP_RX_WINDOW>>,
                                   .least = 64,
                                   .most = 64,
                                   .otherwise = 64,
                                   .line = "Set_HtBaWinSize_Proc::(HtBaWinSize=%d)\n",
                                   .then = UPDATE_HT_VHT}>},
    {"ForceShortGI", run_setting_command<VALUE_ROW{.field = &CommonConfiguration::ForceShortGI,
                                                   .most = 1,
                                                   .line = "Set_ForceShortGI_Proc::(ForceShortGI=%d)\n",
                                                   .then = UPDATE_HT_VHT}>},
    {"ForceGF", run_setting_command<VALUE_ROW{.field = &CommonConfiguration::ForceGF,
                                              .most = 1,
                                              .line = "Set_ForceGF_Proc::(ForceGF=%d)\n",
                                              .then = UPDATE_HT_VHT}>},
    {"HtRdg", Set_HtRdg_Proc},
    {"HtBssCoex", Set_HT_BssCoex_Proc},
    // Settings of the card that need no update of the interface.
    {"HtTxBASize", run_setting_command<VALUE_ROW{.field = stored_by<set_tx_ba_window>,
                                                 .mask = 0xFF,
                                                 .least = 1,
                                                 .most = 63,
                                                 .otherwise = 8,
                                                 .line = "Set_HtTxBASize ::(TxBASize= %d)\n",
                                                 .level = LOG_ERROR}>},
    {"HtMpduDensity", run_setting_command<VALUE_ROW{.field = stored_by<store_ba_cap<set_ba_cap, BA_CAP_MPDU_DENSITY>>,
                                                    .most = 7,
                                                    .otherwise = 4,
                                                    .line = "Set_HtMpduDensity_Proc::(HtMpduDensity=%d)\n"}>},
    {"HtLinkAdapt",
     run_setting_command<VALUE_ROW{
         .field = &CommonConfiguration::HtLinkAdapt, .most = 1, .line = "Set_HtLinkAdapt_Proc::(HtLinkAdapt=%d)\n"}>},
    {"HtMimoPs", run_setting_command<VALUE_ROW{
                     .field = &COMMON_CONFIG::HtMimoPs, .most = 1, .line = "Set_HtMimoPs_Proc::(HtMimoPs=%d)\n"}>},
    {"HtBssCoexApCntThr",
     run_setting_command<VALUE_ROW{
         .field = &COMMON_CONFIG::BssCoexApCntThr, .mask = 0xFF, .line = "Set BssCoexApCntThr=%d!\n"}>},
    {"VhtDisallowNonVHT", run_setting_command<VALUE_ROW{.field = &COMMON_CONFIG::bNonVhtDisallow,
                                                        .most = 0,
                                                        .otherwise = 1,
                                                        .line = "Set_VhtDisallowNonVHT_Proc::(bNonVhtDisallow=%d)\n"}>},
    {"HtDisallowTKIP", Set_HtDisallowTKIP_Proc},
    {"VhtBwSignal", set_VhtBwSignal_Proc},
    {"LongRetry", run_setting_command<VALUE_ROW{.field = stored_by<set_retry_limit<2>>,
                                                .mask = 0xFF,
                                                .line = "IF Set_LongRetryLimit_Proc::(LongRetryLimit=0x%x)\n"}>},
    {"ShortRetry", run_setting_command<VALUE_ROW{.field = stored_by<set_retry_limit<1>>,
                                                 .mask = 0xFF,
                                                 .line = "IF Set_ShortRetryLimit_Proc::(ShortRetryLimit=0x%x)\n"}>},
    {"AutoFallBack", Set_AutoFallBack_Proc},
    {"GreenAP", Set_GreenAP_Proc},
};
const COMMAND_FILE ht_cmds{.set = kSet};
