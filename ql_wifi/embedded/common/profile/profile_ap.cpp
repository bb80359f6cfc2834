// Keys of the profile: protection, thresholds, switches of the BSSs, channel selection, radar, beamforming and access
// lists.
#include "ql_wifi/embedded/ap/commands/ap_cfg.h"
#include "ql_wifi/embedded/ap/stations/ap_cfg_sta.h"
#include "ql_wifi/embedded/common/commands/cmm_cfg.h"
#include "ql_wifi/embedded/common/profile/multi_profile.h"
#include "ql_wifi/embedded/common/profile/profile_edca.h"
#include "ql_wifi/embedded/common/profile/profile_keys.h"
#include "ql_wifi/hw_ctrl/links/wlan_config.h"
#include "ql_wifi/os/linux/memory.h"

#include <algorithm>
#include <cstring>

// --- protection and thresholds -------------------------------------------------------------------------------------
static constexpr PROFILE_KEY kProtection[] = {
    {"BGProtection", 10, TRIM, read_single_value, common<&COMMON_CONFIG::UseBGProtection, one_or_two>,
     "BGProtection=%ld\n"},
    {"DisableOLBC", 10, TRIM, read_single_value, common<&COMMON_CONFIG::DisableOLBC, is_one>, "OLBCDetection=%ld\n"},
    {"TxPreamble", 10, TRIM, read_single_value, common<&COMMON_CONFIG::TxPreamble, one_or_two>, "TxPreamble=%ld\n"},
};

static s32 limit_rts_packets(s32 value) { return u8(value) ? u8(value) : 255; }
static s32 limit_rts_bytes(s32 value)
{
    constexpr s32 most = 0xFFFFF;
    return value >= 1 && value <= most ? value : most;
}
static s32 limit_frag_bytes(s32 value)
{
    constexpr s32 least = 256, most = 2346;
    return value >= least && value <= most ? value & ~1 : most;
}

static constexpr BAND_KEY kThresholds[] = {
    {"RTSPktThreshold", 3, limit_rts_packets, set_wlan_field<wlan_config_set_rts_pkt_thld>,
     "profile: RTSPktThreshold[%d]=%d\n", LOG_OFF},
    {"RTSThreshold", 3, limit_rts_bytes, set_wlan_field<wlan_config_set_rts_len_thld>,
     "profile: RTSThreshold[%d]=%d\n"},
    {"FragThreshold", 2, limit_frag_bytes, set_wlan_field<wlan_config_set_frag_thld>},
};

static s32 set_aggregation(VSMP_ADAPTER *pAd, u32, char *text)
{
    COMMON_CONFIG &cfg = pAd->CommonCfg;
    return cfg.bAggregationCapable = cfg.bPiggyBackCapable = profile_number(text) != 0;
}

static constexpr PROFILE_KEY kBursts[] = {
    {"TxBurst", 10, TRIM, read_single_value, common<&COMMON_CONFIG::bEnableTxBurst, on_off>, "TxBurst=%d\n"},
    {"PktAggregate", 10, TRIM, read_single_value, set_aggregation, "PktAggregate=%d\n"},
};

// --- switches of the BSSs --------------------------------------------------------------------------------------------
static constexpr PROFILE_KEY kDirectLink[] = {
    {"DLSCapable", 32, TRIM, read_value_per_bss, set_bss_field<&MBSS_ENTRY::bDLSCapable, on_off>,
     "I/F(vn%d) DLSCapable=%d\n"},
};

// One value is for all.
static void read_uapsd(const PROFILE &p, const PROFILE_KEY &row)
{
    AP_CFG &ap = p.pAd->ApCfg;
    const VALUE_LIST values = split_values(p.value);
    const u32 num = values.num == 1 ? MAX_MBSSID_NUM : std::min(values.num, MAX_MBSSID_NUM);
    for (u32 i = 0; i < num; i++) {
        const s32 capable = row.set(p.pAd, i, values.at[values.num == 1 ? 0 : i]);
        LOG(LOG_CFG, row.level, row.line, i, capable);
    }

    for (u32 i = 0; !ap.ApCliUapsdSet && i < MAX_APCLI_NUM; i++) {
        const u32 of_its_file = i == 1 ? multi_profile_get_pf1_num(p.pAd) : 0;
        ap.ApCliTab[i].UapsdCapable = ap.MBSSID[of_its_file].UapsdCapable;
        LOG(LOG_CFG, LOG_ERROR, "default ApCliAPSDCapable[%d]=%d\n", i, ap.ApCliTab[i].UapsdCapable);
    }
}

static s32 set_max_sta_num(VSMP_ADAPTER *pAd, u32 idx, char *text)
{
    return ApCfg_Set_PerMbssMaxStaNum_Proc(pAd, idx, text);
}
static s32 set_idle_timeout(VSMP_ADAPTER *pAd, u32, char *text) { return ApCfg_Set_IdleTimeout_Proc(pAd, text); }

static s32 set_hide_ssid(VSMP_ADAPTER *pAd, u32 idx, char *text)
{
    MBSS_ENTRY &bss = pAd->ApCfg.MBSSID[idx];
    bss.HideSSID = profile_number(text) != 0;
    if (bss.HideSSID)
        bss.WscControl.bWpsEnable = FALSE; // it would tell the name
    return bss.HideSSID;
}

static s32 limit_rssi_floor(s32 dbm) { return is_rssi_floor(dbm) ? dbm : 0; }

static constexpr PROFILE_KEY kSwitches[] = {
    {"APSDCapable", 10, TRIM, read_uapsd, set_bss_field<&MBSS_ENTRY::UapsdCapable>, "APSDCapable[%d]=%d\n", LOG_ERROR},
    {"MbssMaxStaNum", 32, TRIM, read_value_per_bss, set_max_sta_num},
    {"IdleTimeout", 10, TRIM, read_single_value, set_idle_timeout},
    {"NoForwarding", 32, TRIM, read_value_per_bss, set_bss_field<&MBSS_ENTRY::NoForwarding, on_off>,
     "I/F(vn%d) NoForwarding=%ld\n"},
    {"NoForwardingBTNBSSID", 10, TRIM, read_single_value, set_ap_field<&AP_CFG::NoForwardingBTNBSSID, on_off>,
     "NoForwardingBTNBSSID=%ld\n"},
    {"HideSSID", 32, TRIM, read_value_per_bss, set_hide_ssid, "I/F(vn%d) HideSSID=%d\n"},
    {"StationKeepAlive", 32, TRIM, read_value_per_bss, set_bss_field<&MBSS_ENTRY::StationKeepAliveTime, as_read>,
     "I/F(vn%d) StationKeepAliveTime=%d\n"},
    {"KickStaRssiLow", 128, TRIM, read_value_per_bss,
     set_bss_field<&MBSS_ENTRY::RssiLowForStaKickOut, limit_rssi_floor>, "I/F(vn%d) RssiLowForStaKickOut=%d\n"},
};

// --- channels --------------------------------------------------------------------------------------------------------
static s32 set_auto_channel(VSMP_ADAPTER *pAd, u32, char *text)
{
    const s32 alg = profile_number(text);
    pAd->ApCfg.AutoChannelAtBootup = alg >= 1 && alg <= 3;
    if (pAd->ApCfg.AutoChannelAtBootup)
        pAd->ApCfg.AutoChannelAlg = u32(alg);
    return pAd->ApCfg.AutoChannelAtBootup;
}

static u8 store_channel_list(std::span<u8> list, const VALUE_LIST &values, const char *line)
{
    const u32 num = std::min(values.num, u32(list.size()));
    for (u32 i = 0; i < num; i++) {
        list[i] = u8(profile_number(values.at[i]));
        LOG(LOG_CFG, LOG_TRACE, line, i, list[i]);
    }
    return u8(num);
}

static void read_auto_channel_skips(const PROFILE &p, const PROFILE_KEY &)
{
    const VALUE_LIST values = split_values(p.value);
    if (values.num > AUTO_CH_SKIP_NUM)
        LOG(LOG_CFG, LOG_TRACE, "Your no. of AutoChannelSkipList( %d ) is larger than 10 (boundary)\n", values.num);
    AP_CFG &ap = p.pAd->ApCfg;
    ap.AutoChannelSkipListNum = store_channel_list(ap.AutoChannelSkipList, values, " AutoChannelSkipList[%d]= %d \n");
}

static void read_background_scan_skips(const PROFILE &p, const PROFILE_KEY &)
{
    BGND_SCAN_CTRL &scan = p.pAd->BgndScanCtrl;
    scan.SkipChannelNum =
        store_channel_list(scan.SkipChannel, split_values(p.value), " Background Skip Channel list[%d]= %d \n");
}

static void set_zero_wait_support(VSMP_ADAPTER *pAd, u8 on) { pAd->DfsParameter.DfsZeroWaitSupport = on; }

static s32 set_zero_wait_cac(VSMP_ADAPTER *pAd, u32, char *text)
{
    const s32 value = profile_number(text);
    set_zero_wait_support(pAd, value == 1 && pAd->DfsParameter.DfsEnable == 1);
    LOG(LOG_CFG, LOG_OFF, "DfsZeroWait Support=%d/%d \n", value, pAd->DfsParameter.DfsZeroWaitSupport);
    return value;
}

static void read_edcca_key(const PROFILE &p, const PROFILE_KEY &)
{
    COMMON_CONFIG &cfg = p.pAd->CommonCfg;
    const VALUE_LIST values = split_values(p.value);
    for (u32 i = 0; i < std::min(values.num, HDEV_BAND_NUM); i++) {
        const u32 band = cfg.dbdc_mode && i == 0 ? 1 : 0;
        cfg.EDCCACtrl[band] = u8(profile_number(values.at[i]));
        if (band)
            LOG(LOG_CFG, LOG_TRACE, " EDCCA band[1]= %d \n", cfg.EDCCACtrl[band]);
        else
            LOG(LOG_CFG, LOG_TRACE, " EDCCA band[0]= %d \n", cfg.EDCCACtrl[band]);
    }
}

static s32 set_cac_time(VSMP_ADAPTER *pAd, u32, char *text)
{
    const u8 minutes = u8(profile_number(text));
    pAd->DfsParameter.DfsZeroWaitCacTime = minutes;
    LOG(LOG_CFG, LOG_OFF, "DfsZeroWaitCacTime=%d/%d \n", minutes, minutes);
    return minutes;
}

static void read_acs_check_times(const PROFILE &p, const PROFILE_KEY &)
{
    constexpr u32 hour = 3600;
    const VALUE_LIST values = split_values(p.value);
    for (u32 i = 0; i < std::min(values.num, HDEV_BAND_NUM); i++) {
        const u8 band = vsmp_band_index_get_by_order(p.pAd, i);
        const u8 hours = u8(profile_number(values.at[i]));
        p.pAd->ApCfg.ACSCheckTime[band] = hours * hour;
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
    {"AutoChannelSelect", 10, TRIM, read_single_value, set_auto_channel, "AutoChannelAtBootup=%d\n"},
    {"AutoChannelSkipList", 50, KEEP_SPACES, read_auto_channel_skips},
    {"DfsZeroWait", 50, KEEP_SPACES, read_single_value, set_zero_wait_cac},
    {"BgndScanSkipCh", 50, KEEP_SPACES, read_background_scan_skips},
    {"EDCCAEnable", 10, KEEP_SPACES, read_edcca_key},
    {"DfsZeroWaitCacTime", 50, KEEP_SPACES, read_single_value, set_cac_time},
    {"ACSCheckTime", 32, TRIM, read_acs_check_times},
    {"ShortSlot", 10, TRIM, read_single_value, set_short_slot, "ShortSlot=%d\n"},
};

// --- beamforming -----------------------------------------------------------------------------------------------------
static void read_explicit_beamforming(const PROFILE &p, const PROFILE_KEY &row)
{
    constexpr PROFILE_KEY mu = {
        "MUTxRxEnable",        32, TRIM, read_single_value, common<&COMMON_CONFIG::MUTxRxEnable, as_read>,
        "MUTxRxEnable = %ld\n"};
    read_single_value(p, row);
    read_keys(p, {&mu, 1});
}

static constexpr PROFILE_KEY kBeamforming[] = {
    {"ITxBfEn", 32, TRIM, read_single_value, common<&COMMON_CONFIG::ITxBfEn, on_off>, "ITxBfEn = %d\n"},
    {"ITxBfTimeout", 32, TRIM, read_single_value, common<&COMMON_CONFIG::ITxBfTimeout, as_read>,
     "ITxBfTimeout = %ld\n"},
    {"ETxBfEnCond", 32, TRIM, read_explicit_beamforming, common<&COMMON_CONFIG::ETxBfEnCond, as_read>,
     "ETxBfEnCond = %ld\n"},
    {"ETxBfTimeout", 32, TRIM, read_single_value, common<&COMMON_CONFIG::ETxBfTimeout, as_read>,
     "ETxBfTimeout = %ld\n"},
    {"ETxBfNoncompress", 32, TRIM, read_single_value, common<&COMMON_CONFIG::ETxBfNoncompress>,
     "ETxBfNoncompress = %d\n"},
    {"ETxBfIncapable", 32, TRIM, read_single_value, common<&COMMON_CONFIG::ETxBfIncapable>, "ETxBfIncapable = %d\n"},
};

// --- radar ----------------------------------------------------------------------------------------------------------
static void read_80211h_key(const PROFILE &p, const PROFILE_KEY &row)
{
    const VALUE_LIST values = split_values(p.value);
    for (u32 i = 0; i < values.num; i++) {
        const u8 on = profile_number(values.at[i]) != 0;
        p.pAd->CommonCfg.IEEE80211H = on;
        if (!on) {
            set_zero_wait_support(p.pAd, FALSE);
            p.pAd->DfsParameter.DfsEnable = FALSE;
            LOG(LOG_CFG, LOG_OFF, "[%s]Disable DFS/Zero wait=%d/%d\n", "VSMPSetProfileParameters",
                p.pAd->DfsParameter.DfsEnable, p.pAd->DfsParameter.DfsZeroWaitSupport);
        }
        log_key_value(row, on);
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
    {"IEEE80211H", 10, TRIM, read_80211h_key, nullptr, "IEEE80211H=%d\n"},
    {"RDRegion", 128, TRIM, read_single_value, set_radar_region, "RDRegion=%d\n"},
};

void read_access_point_keys(const PROFILE &p)
{
    read_keys(p, kProtection);
    read_band_keys(p, kThresholds);
    read_keys(p, kBursts);
    read_wmm_key(p);
    read_edca_sets(p);
    read_keys(p, kDirectLink);
    read_shared_edca_lists(p);
    read_bss_edca(p);
    read_ack_policy(p);
    read_keys(p, kSwitches);
    read_keys(p, kChannels);
    if (p.pAd->chipCap.txbf_support)
        read_keys(p, kBeamforming);
    read_keys(p, kRadar);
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

void read_access_lists(const PROFILE &p)
{
    for (u32 i = 0; i < MAX_MBSSID_NUM; i++) {
        ACCESS_CONTROL_LIST &list = p.pAd->ApCfg.MBSSID[i].AccessControlList;
        os_zero_mem(&list, sizeof list);

        const KEY_NAME policy("AccessPolicy%d", i), addresses("AccessControlList%d", i);
        if (read_key(p, policy, 10, TRIM)) {
            list.Policy = u32(one_or_two(profile_number(p.value)));
            LOG(LOG_CFG, LOG_TRACE, "%s=%ld\n", policy.text, list.Policy);
        }
        if (read_key(p, addresses, PROFILE_VALUE_SIZE, TRIM)) {
            fill_access_list(list, p.value);
            LOG(LOG_CFG, LOG_TRACE, "%s=Get %ld Mac Address\n", addresses.text, list.Num);
        }
    }
}
