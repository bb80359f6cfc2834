// Applies the profile's settings for 802.11g protection, thresholds, options of BSSs, channel selection, radar,
// beamforming and access lists.
#include "ql_wifi/embedded/ap/commands/ap_cfg.h"
#include "ql_wifi/embedded/ap/stations/ap_cfg_sta.h"
#include "ql_wifi/embedded/common/commands/cmm_cfg.h"
#include "ql_wifi/embedded/common/profile/multi_profile.h"
#include "ql_wifi/embedded/common/profile/profile_edca.h"
#include "ql_wifi/embedded/common/profile/profile_keys.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/memory.h"

#include <algorithm>
#include <cstring>

// --- protection and thresholds -------------------------------------------------------------------------------------
static constexpr PROFILE_KEY kProtection[] = {
    {"BGProtection", TRIM, load_single_value, set_common_field<&COMMON_CONFIG::UseBGProtection, one_two_or_zero>,
     "BGProtection=%ld\n"},
    {"DisableOLBC", TRIM, load_single_value, set_common_field<&COMMON_CONFIG::DisableOLBC, is_one>,
     "OLBCDetection=%ld\n"},
    {"TxPreamble", TRIM, load_single_value, set_common_field<&COMMON_CONFIG::TxPreamble, one_two_or_zero>,
     "TxPreamble=%ld\n"},
};

static s32 rts_packets_or_default(s32 value) { return u8(value) ? u8(value) : 255; }
static s32 rts_threshold_or_default(s32 value)
{
    constexpr s32 most = 0xFFFFF;
    return value >= 1 && value <= most ? value : most;
}
static s32 frag_threshold_or_default(s32 value)
{
    constexpr s32 least = 256, most = 2346;
    return value >= least && value <= most ? value & ~1 : most;
}

static constexpr BAND_KEY kThresholds[] = {
    {"RTSPktThreshold", 3, rts_packets_or_default, set_wlan_value<wlan_config_set_rts_pkt_thld>,
     "profile: RTSPktThreshold[%d]=%d\n", LOG_OFF},
    {"RTSThreshold", 3, rts_threshold_or_default, set_wlan_value<wlan_config_set_rts_len_thld>,
     "profile: RTSThreshold[%d]=%d\n"},
    {"FragThreshold", 2, frag_threshold_or_default, set_wlan_value<wlan_config_set_frag_thld>},
};

static s32 set_aggregation_and_piggyback(VSMP_ADAPTER *pAd, u32, char *text)
{
    COMMON_CONFIG &cfg = pAd->CommonCfg;
    return cfg.bAggregationCapable = cfg.bPiggyBackCapable = parse_decimal(text) != 0;
}

static constexpr PROFILE_KEY kBursts[] = {
    {"TxBurst", TRIM, load_single_value, set_common_field<&COMMON_CONFIG::bEnableTxBurst, is_nonzero>, "TxBurst=%d\n"},
    {"PktAggregate", TRIM, load_single_value, set_aggregation_and_piggyback, "PktAggregate=%d\n"},
};

// --- options of the BSSs ---------------------------------------------------------------------------------------------
static constexpr PROFILE_KEY kDirectLink[] = {
    {"DLSCapable", TRIM, load_value_per_bss, set_bss_field<&MBSS_ENTRY::bDLSCapable, is_nonzero>,
     "I/F(vn%d) DLSCapable=%d\n"},
};

// Sets U-APSD for each BSS. A single value applies to all BSSs. Client links get the value of the first BSS. If each
// band has its own profile file, the link on 2.4 GHz gets the value of the first BSS on 2.4 GHz. The key
// ApCliAPSDCapable, which is read later, can replace these values.
static void load_uapsd_settings(const PROFILE &profile, const PROFILE_KEY &row)
{
    AP_CFG &ap = profile.pAd->ApCfg;
    const VALUE_LIST values = split_values(profile.value);
    const u32 num = values.num == 1 ? MAX_MBSSID_NUM : std::min(values.num, MAX_MBSSID_NUM);
    for (u32 i = 0; i < num; i++) {
        const s32 capable = row.set(profile.pAd, i, values.at[values.num == 1 ? 0 : i]);
        LOG(LOG_CFG, row.level, row.line, i, capable);
    }

    for (u32 i = 0; !ap.ApCliUapsdSet && i < MAX_APCLI_NUM; i++) {
        const u32 first_bss = i == 1 ? multi_profile_get_pf1_num(profile.pAd) : 0;
        // If the 5 GHz file has all 16 BSSs, no BSS of the 2.4 GHz file is left.
        ap.ApCliTab[i].UapsdCapable = first_bss < MAX_MBSSID_NUM ? ap.MBSSID[first_bss].UapsdCapable : 0;
        LOG(LOG_CFG, LOG_ERROR, "default ApCliAPSDCapable[%d]=%d\n", i, ap.ApCliTab[i].UapsdCapable);
    }
}

static s32 set_max_sta_num(VSMP_ADAPTER *pAd, u32 idx, char *text)
{
    return ApCfg_Set_PerMbssMaxStaNum_Proc(pAd, idx, text);
}
static s32 set_idle_timeout(VSMP_ADAPTER *pAd, u32, char *text) { return ApCfg_Set_IdleTimeout_Proc(pAd, text); }

static s32 set_hidden_ssid_and_disable_wps(VSMP_ADAPTER *pAd, u32 idx, char *text)
{
    MBSS_ENTRY &bss = pAd->ApCfg.MBSSID[idx];
    bss.HideSSID = parse_decimal(text) != 0;
    if (bss.HideSSID)
        bss.WscControl.bWpsEnable = FALSE; // WPS would reveal the hidden SSID
    return bss.HideSSID;
}

static s32 rssi_floor_or_zero(s32 dbm) { return is_rssi_floor(dbm) ? dbm : 0; }

static constexpr PROFILE_KEY kSwitches[] = {
    {"APSDCapable", TRIM, load_uapsd_settings, set_bss_field<&MBSS_ENTRY::UapsdCapable>, "APSDCapable[%d]=%d\n",
     LOG_ERROR},
    {"MbssMaxStaNum", TRIM, load_value_per_bss, set_max_sta_num},
    {"IdleTimeout", TRIM, load_single_value, set_idle_timeout},
    {"NoForwarding", TRIM, load_value_per_bss, set_bss_field<&MBSS_ENTRY::NoForwarding, is_nonzero>,
     "I/F(vn%d) NoForwarding=%ld\n"},
    {"NoForwardingBTNBSSID", TRIM, load_single_value, set_ap_field<&AP_CFG::NoForwardingBTNBSSID, is_nonzero>,
     "NoForwardingBTNBSSID=%ld\n"},
    {"HideSSID", TRIM, load_value_per_bss, set_hidden_ssid_and_disable_wps, "I/F(vn%d) HideSSID=%d\n"},
    {"StationKeepAlive", TRIM, load_value_per_bss, set_bss_field<&MBSS_ENTRY::StationKeepAliveTime, unchanged_value>,
     "I/F(vn%d) StationKeepAliveTime=%d\n"},
    {"KickStaRssiLow", TRIM, load_value_per_bss, set_bss_field<&MBSS_ENTRY::RssiLowForStaKickOut, rssi_floor_or_zero>,
     "I/F(vn%d) RssiLowForStaKickOut=%d\n"},
};

// --- channels --------------------------------------------------------------------------------------------------------
static s32 set_bootup_channel_selection(VSMP_ADAPTER *pAd, u32, char *text)
{
    const s32 alg = parse_decimal(text);
    pAd->ApCfg.AutoChannelAtBootup = alg >= 1 && alg <= 3;
    if (pAd->ApCfg.AutoChannelAtBootup)
        pAd->ApCfg.AutoChannelAlg = u32(alg);
    return pAd->ApCfg.AutoChannelAtBootup;
}

static u8 store_channel_skip_list(std::span<u8> list, const VALUE_LIST &values, const char *line)
{
    const u32 num = std::min(values.num, u32(list.size()));
    for (u32 i = 0; i < num; i++) {
        list[i] = u8(parse_decimal(values.at[i]));
        LOG(LOG_CFG, LOG_TRACE, line, i, list[i]);
    }
    return u8(num);
}

static void load_auto_channel_skip_list(const PROFILE &profile, const PROFILE_KEY &)
{
    const VALUE_LIST values = split_values(profile.value);
    if (values.num > AUTO_CH_SKIP_NUM)
        LOG(LOG_CFG, LOG_TRACE, "Your no. of AutoChannelSkipList( %d ) is larger than 10 (boundary)\n", values.num);
    AP_CFG &ap = profile.pAd->ApCfg;
    ap.AutoChannelSkipListNum =
        store_channel_skip_list(ap.AutoChannelSkipList, values, " AutoChannelSkipList[%d]= %d \n");
}

static void load_background_scan_skip_list(const PROFILE &profile, const PROFILE_KEY &)
{
    BGND_SCAN_CTRL &scan = profile.pAd->BgndScanCtrl;
    scan.SkipChannelNum = store_channel_skip_list(scan.SkipChannel, split_values(profile.value),
                                                  " Background Skip Channel list[%d]= %d \n");
}

static void set_zero_wait_support(VSMP_ADAPTER *pAd, u8 on) { pAd->DfsParameter.DfsZeroWaitSupport = on; }

static s32 set_zero_wait_cac_enabled(VSMP_ADAPTER *pAd, u32, char *text)
{
    const s32 value = parse_decimal(text);
    set_zero_wait_support(pAd, value == 1 && pAd->DfsParameter.DfsEnable == 1);
    LOG(LOG_CFG, LOG_OFF, "DfsZeroWait Support=%d/%d \n", value, pAd->DfsParameter.DfsZeroWaitSupport);
    return value;
}

static void load_edcca_settings(const PROFILE &profile, const PROFILE_KEY &)
{
    COMMON_CONFIG &cfg = profile.pAd->CommonCfg;
    const VALUE_LIST values = split_values(profile.value);
    for (u32 i = 0; i < std::min(values.num, HDEV_BAND_NUM); i++) {
        const u32 band = cfg.dbdc_mode && i == 0 ? 1 : 0;
        cfg.EDCCACtrl[band] = u8(parse_decimal(values.at[i]));
        if (band)
            LOG(LOG_CFG, LOG_TRACE, " EDCCA band[1]= %d \n", cfg.EDCCACtrl[band]);
        else
            LOG(LOG_CFG, LOG_TRACE, " EDCCA band[0]= %d \n", cfg.EDCCACtrl[band]);
    }
}

static s32 set_zero_wait_cac_time(VSMP_ADAPTER *pAd, u32, char *text)
{
    const u8 minutes = u8(parse_decimal(text));
    pAd->DfsParameter.DfsZeroWaitCacTime = minutes;
    LOG(LOG_CFG, LOG_OFF, "DfsZeroWaitCacTime=%d/%d \n", minutes, minutes);
    return minutes;
}

static void load_acs_check_times(const PROFILE &profile, const PROFILE_KEY &)
{
    constexpr u32 hour = 3600;
    const VALUE_LIST values = split_values(profile.value);
    for (u32 i = 0; i < std::min(values.num, HDEV_BAND_NUM); i++) {
        const u8 band = vsmp_band_index_get_by_order(profile.pAd, i);
        const u8 hours = u8(parse_decimal(values.at[i]));
        profile.pAd->ApCfg.ACSCheckTime[band] = hours * hour;
        LOG(LOG_CFG, LOG_OFF, "%s(): ACSCheckTime[%d]=%u seconds(%u hours)\n", "VSMPSetProfileParameters", band,
            hours * hour, hours);
    }
}

static s32 set_short_slot(VSMP_ADAPTER *pAd, u32, char *text)
{
    VS_CfgSetShortSlot(pAd, text);
    return pAd->CommonCfg.bUseShortSlotTime[0];
}

static constexpr PROFILE_KEY kChannels[] = {
    {"AutoChannelSelect", TRIM, load_single_value, set_bootup_channel_selection, "AutoChannelAtBootup=%d\n"},
    {"AutoChannelSkipList", KEEP_SPACES, load_auto_channel_skip_list},
    {"DfsZeroWait", KEEP_SPACES, load_single_value, set_zero_wait_cac_enabled},
    {"BgndScanSkipCh", KEEP_SPACES, load_background_scan_skip_list},
    {"EDCCAEnable", KEEP_SPACES, load_edcca_settings},
    {"DfsZeroWaitCacTime", KEEP_SPACES, load_single_value, set_zero_wait_cac_time},
    {"ACSCheckTime", TRIM, load_acs_check_times},
    {"ShortSlot", TRIM, load_single_value, set_short_slot, "ShortSlot=%d\n"},
};

// --- beamforming -----------------------------------------------------------------------------------------------------
static void load_etxbf_and_mu_settings(const PROFILE &profile, const PROFILE_KEY &row)
{
    constexpr PROFILE_KEY mu = {"MUTxRxEnable", TRIM, load_single_value,
                                set_common_field<&COMMON_CONFIG::MUTxRxEnable, unchanged_value>,
                                "MUTxRxEnable = %ld\n"};
    load_single_value(profile, row);
    load_profile_keys(profile, {&mu, 1});
}

static constexpr PROFILE_KEY kBeamforming[] = {
    {"ITxBfEn", TRIM, load_single_value, set_common_field<&COMMON_CONFIG::ITxBfEn, is_nonzero>, "ITxBfEn = %d\n"},
    {"ITxBfTimeout", TRIM, load_single_value, set_common_field<&COMMON_CONFIG::ITxBfTimeout, unchanged_value>,
     "ITxBfTimeout = %ld\n"},
    {"ETxBfEnCond", TRIM, load_etxbf_and_mu_settings, set_common_field<&COMMON_CONFIG::ETxBfEnCond, unchanged_value>,
     "ETxBfEnCond = %ld\n"},
    {"ETxBfTimeout", TRIM, load_single_value, set_common_field<&COMMON_CONFIG::ETxBfTimeout, unchanged_value>,
     "ETxBfTimeout = %ld\n"},
    {"ETxBfNoncompress", TRIM, load_single_value, set_common_field<&COMMON_CONFIG::ETxBfNoncompress>,
     "ETxBfNoncompress = %d\n"},
    {"ETxBfIncapable", TRIM, load_single_value, set_common_field<&COMMON_CONFIG::ETxBfIncapable>,
     "ETxBfIncapable = %d\n"},
};

// --- radar ----------------------------------------------------------------------------------------------------------
static void load_80211h_setting(const PROFILE &profile, const PROFILE_KEY &row)
{
    const VALUE_LIST values = split_values(profile.value);
    for (u32 i = 0; i < values.num; i++) {
        const u8 on = parse_decimal(values.at[i]) != 0;
        profile.pAd->CommonCfg.IEEE80211H = on;
        if (!on) {
            set_zero_wait_support(profile.pAd, FALSE);
            profile.pAd->DfsParameter.DfsEnable = FALSE;
            LOG(LOG_CFG, LOG_OFF, "[%s]Disable DFS/Zero wait=%d/%d\n", "VSMPSetProfileParameters",
                profile.pAd->DfsParameter.DfsEnable, profile.pAd->DfsParameter.DfsZeroWaitSupport);
        }
        log_profile_value(row, on);
    }
}

static s32 set_radar_region(VSMP_ADAPTER *pAd, u32, char *text)
{
    constexpr struct {
        const char *upper, *lower;
        u8 region;
    } regions[] = {
        {"JAP_W53", "jap_w53", RD_REGION_JAP_W53},
        {"JAP_W56", "jap_w56", RD_REGION_JAP_W56},
        {"JAP", "jap", RD_REGION_JAP},
        {"FCC", "fcc", RD_REGION_FCC},
    };
    const auto begins_with = [text](const char *part) { return std::strncmp(text, part, std::strlen(part)) == 0; };
    const auto *row = std::find_if(std::begin(regions), std::end(regions), [&](const auto &region) {
        return begins_with(region.upper) || begins_with(region.lower);
    });
    return pAd->CommonCfg.RDRegion = row == std::end(regions) ? u8(RD_REGION_CE) : row->region;
}

static constexpr PROFILE_KEY kRadar[] = {
    {"IEEE80211H", TRIM, load_80211h_setting, nullptr, "IEEE80211H=%d\n"},
    {"RDRegion", TRIM, load_single_value, set_radar_region, "RDRegion=%d\n"},
};

void load_ap_settings(const PROFILE &profile)
{
    load_profile_keys(profile, kProtection);
    load_band_keys(profile, kThresholds);
    load_profile_keys(profile, kBursts);
    load_wmm_flags_and_edca_defaults(profile);
    load_edca_sets_and_ack_policies(profile);
    load_profile_keys(profile, kDirectLink);
    load_shared_edca_lists(profile);
    load_bss_edca(profile);
    load_shared_ack_policy(profile);
    load_profile_keys(profile, kSwitches);
    load_profile_keys(profile, kChannels);
    if (profile.pAd->chipCap.txbf_support)
        load_profile_keys(profile, kBeamforming);
    load_profile_keys(profile, kRadar);
}

// --- access lists ---------------------------------------------------------------------------------------------------
static void fill_access_list(ACCESS_CONTROL_LIST &list, char *value)
{
    for (char *token = rstrtok(value, ";"); token; token = rstrtok(nullptr, ";")) {
        u8 addr[ADDR_LEN];
        trim_end(token);
        token = skip_blanks(token);
        if (!parse_mac(token, addr)) {
            if (*token)
                LOG(LOG_CFG, LOG_ERROR, "AccessControlList: \"%s\" is no address\n", token);
            continue;
        }
        if (list.Num == MAX_NUM_OF_ACL_LIST) {
            LOG(LOG_CFG, LOG_WARN, "The AccessControlList is full, and no more entry can join the list!\n");
            LOG(LOG_CFG, LOG_WARN, "The last entry of ACL is %pM\n", addr);
            return;
        }
        os_move_mem(list.Entry[list.Num++].Addr, addr, ADDR_LEN);
    }
}

void load_access_lists(const PROFILE &profile)
{
    for (u32 i = 0; i < MAX_MBSSID_NUM; i++) {
        ACCESS_CONTROL_LIST &list = profile.pAd->ApCfg.MBSSID[i].AccessControlList;
        os_zero_mem(&list, sizeof list);

        const KEY_NAME policy("AccessPolicy%d", i), addresses("AccessControlList%d", i);
        if (read_profile_value(profile, policy, 10, TRIM)) {
            list.Policy = u32(one_two_or_zero(parse_decimal(profile.value)));
            LOG(LOG_CFG, LOG_TRACE, "%s=%ld\n", policy.text, list.Policy);
        }
        if (read_profile_value(profile, addresses, PROFILE_VALUE_SIZE, TRIM)) {
            fill_access_list(list, profile.value);
            LOG(LOG_CFG, LOG_TRACE, "%s=Get %ld Mac Address\n", addresses.text, list.Num);
        }
    }
}
