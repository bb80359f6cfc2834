// Applies the profile's keys for WMM and its EDCA parameters.
#include "ql_wifi/embedded/common/profile/profile_edca.h"

#include "ql_wifi/embedded/common/profile/profile_keys.h"
#include "ql_wifi/hw_ctrl/resources/mlme_edca.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"

#include <algorithm>

// --- WMM on or off -----------------------------------------------------------------------------------------------
// Marks the EDCA parameters of a BSS as valid or invalid, and also the EDCA set 0, which BSSs share. For BSS 0, marks
// the parameters of all interfaces.
static void set_edca_valid(VSMP_ADAPTER *pAd, u32 bss, u8 valid)
{
    pAd->CommonCfg.APEdcaParm[0].bValid = valid;
    if (bss == 0)
        wlan_config_set_edca_valid_all(&pAd->wpf_ctrl, valid);
    else
        wlan_config_set_edca_valid(&pAd->ApCfg.MBSSID[bss].wdev, valid);
}

// Sets default parameters in the shared EDCA set 0 and in the sets of all interfaces. The profile may contain no values
// for a set, and with zeros, senders would never back off.
static void set_default_edca_sets(VSMP_ADAPTER *pAd)
{
    set_default_ap_edca_param(&pAd->CommonCfg.APEdcaParm[0]);
    for (WPF_ENTRY &slot : pAd->wpf_ctrl.entry)
        set_default_sta_edca_param(&slot.config.ht.edca);
}

void load_wmm_flags_and_edca_defaults(const PROFILE &profile)
{
    if (!read_profile_value(profile, "WmmCapable", 32, TRIM))
        return;
    const VALUE_LIST values = split_values(profile.value);
    // true: a BSS has WMM. Later BSSs without WMM must then not mark the shared EDCA set 0 as invalid.
    bool any = false;
    if (values.num)
        set_default_edca_sets(profile.pAd);
    for (u32 i = 0; i < std::min<u32>(values.num, profile.pAd->ApCfg.BssidNum); i++) {
        MBSS_ENTRY &bss = profile.pAd->ApCfg.MBSSID[i];
        const bool on = parse_decimal(values.at[i]) != 0;
        bss.wdev.bWmmCapable = bss.bWmmCapableSaved = on;
        any |= on;
        if (on || !any)
            set_edca_valid(profile.pAd, i, on);
        LOG(LOG_CFG, LOG_TRACE, "I/F(vn%d) WmmCapable=%d\n", i, on);
    }
}

// --- lists with one value for each access category ---------------------------------------------------------------
struct EDCA_LIST {
    const char *ap_key, *ap_line;
    const char *bss_key, *bss_line;
    void (*set)(EDCA_SET &, u32 ac, s32 value);
};

template <auto Field>
static void set_edca_field(EDCA_SET &set, u32 ac, s32 value)
{
    (set.*Field)[ac] = std::remove_reference_t<decltype((set.*Field)[ac])>(value);
}

static constexpr EDCA_LIST kLists[] = {
    {"APAifsn", "APAifsn[%d]=%d\n", "BSSAifsn", "BSSAifsn[%d]=%d\n", set_edca_field<&EDCA_SET::Aifsn>},
    {"APCwmin", "APCwmin[%d]=%d\n", "BSSCwmin", "BSSCwmin[%d]=%d\n", set_edca_field<&EDCA_SET::Cwmin>},
    {"APCwmax", "APCwmax[%d]=%d\n", "BSSCwmax", "BSSCwmax[%d]=%d\n", set_edca_field<&EDCA_SET::Cwmax>},
    {"APTxop", "APTxop[%d]=%d\n", "BSSTxop", "BSSTxop[%d]=%d\n", set_edca_field<&EDCA_SET::Txop>},
    {"APACM", "APACM[%d]=%d\n", "BSSACM", "BSSACM[%d]=%d\n", set_edca_field<&EDCA_SET::Acm>},
};

static void set_edca_list(EDCA_SET &set, const EDCA_LIST &list, const VALUE_LIST &values, const char *line, u32 level)
{
    for (u32 ac = 0; ac < std::min(values.num, WMM_QUE_NUM); ac++) {
        const s32 value = parse_decimal(values.at[ac]);
        list.set(set, ac, value);
        LOG(LOG_CFG, level, line, ac, value);
    }
}

// Sets all five lists of an EDCA set from the fields of one line. The AIFSN values are always logged, the others only
// at trace level.
static void set_edca_lists(EDCA_SET &set, const VALUE_LIST &fields, u32 first, const char *EDCA_LIST::*line)
{
    for (u32 i = 0; i < std::size(kLists); i++)
        set_edca_list(set, kLists[i], split_values(fields.at[first + i], ","), kLists[i].*line,
                      i ? LOG_TRACE : LOG_OFF);
}

// Reads the key APEdca<idx>. False: the line is malformed. The caller then skips the remaining sets and the keys
// APAckPolicy<n>.
static bool load_edca_set(const PROFILE &profile, u32 idx)
{
    const KEY_NAME key("APEdca%d", idx);
    LOG(LOG_CFG, LOG_OFF, "%s\n", key.text);
    if (!read_profile_value(profile, key, 128, TRIM))
        return true;

    const VALUE_LIST fields = split_values(profile.value);
    if (fields.num != 1 + std::size(kLists)) {
        LOG(LOG_CFG, LOG_ERROR, "Input parameter incorrect\n");
        return false;
    }
    EDCA_SET &set = profile.pAd->CommonCfg.APEdcaParm[idx];
    set.bValid = u8(parse_decimal(fields.at[0]));
    LOG(LOG_CFG, LOG_OFF, "Valid=%d\n", set.bValid);
    set_edca_lists(set, fields, 1, &EDCA_LIST::ap_line);
    return true;
}

// --- acknowledgement policies ------------------------------------------------------------------------------------
static u32 parse_ack_policies(char *value, u8 (&policy)[WMM_QUE_NUM])
{
    const VALUE_LIST values = split_values(value);
    const u32 num = std::min(values.num, WMM_QUE_NUM);
    for (u32 ac = 0; ac < num; ac++)
        policy[ac] = u8(parse_decimal(values.at[ac]));
    return num;
}

static void load_bss_ack_policies(const PROFILE &profile)
{
    for (u32 i = 0; i < profile.pAd->ApCfg.BssidNum; i++) {
        if (!read_profile_value(profile, KEY_NAME("APAckPolicy%d", i), 128, TRIM))
            continue;
        u8 policy[WMM_QUE_NUM] = {};
        parse_ack_policies(profile.value, policy);
        wlan_config_set_ack_policy(&profile.pAd->ApCfg.MBSSID[i].wdev, policy);
    }
}

void load_shared_ack_policy(const PROFILE &profile)
{
    if (!read_profile_value(profile, "AckPolicy", 32, TRIM))
        return;
    u8(&policy)[WMM_QUE_NUM] = profile.pAd->CommonCfg.AckPolicy;
    const u32 num = parse_ack_policies(profile.value, policy);
    for (u32 ac = 0; ac < num; ac++)
        LOG(LOG_CFG, LOG_TRACE, "AckPolicy[%d]=%d\n", ac, policy[ac]);
    wlan_config_set_ack_policy_all(&profile.pAd->wpf_ctrl, policy);
}

// --- EDCA sets, and the keys that override them ------------------------------------------------------------------
void load_edca_sets_and_ack_policies(const PROFILE &profile)
{
    for (u32 idx = 0; idx < WMM_SET_NUM; idx++)
        if (!load_edca_set(profile, idx))
            return;
    load_bss_ack_policies(profile);
}

void load_shared_edca_lists(const PROFILE &profile)
{
    for (const EDCA_LIST &list : kLists)
        if (read_profile_value(profile, list.ap_key, 32, TRIM))
            set_edca_list(profile.pAd->CommonCfg.APEdcaParm[0], list, split_values(profile.value), list.ap_line,
                          LOG_TRACE);
}

static void load_bss_edca_lists(const PROFILE &profile)
{
    for (const EDCA_LIST &list : kLists) {
        if (!read_profile_value(profile, list.bss_key, 32, TRIM))
            continue;
        const VALUE_LIST values = split_values(profile.value);
        for (u32 i = 0; i < profile.pAd->ApCfg.BssidNum; i++) {
            EDCA_SET *set = wlan_config_get_ht_edca(&profile.pAd->ApCfg.MBSSID[i].wdev);
            if (!set)
                continue;
            LOG(LOG_CFG, LOG_TRACE, "BSS[%d]:\n", i);
            set_edca_list(*set, list, values, list.bss_line, LOG_TRACE);
        }
    }
}

void load_bss_edca(const PROFILE &profile)
{
    load_bss_edca_lists(profile);
    for (u32 i = 0; i < profile.pAd->ApCfg.BssidNum; i++) {
        if (!read_profile_value(profile, KEY_NAME("BSSEdca%d", i), 128, TRIM))
            continue;
        EDCA_SET *set = wlan_config_get_ht_edca(&profile.pAd->ApCfg.MBSSID[i].wdev);
        if (!set) {
            LOG(LOG_CFG, LOG_ERROR, "BSS[%d]: Invalid pBssEdca\n", i);
            return;
        }
        const VALUE_LIST fields = split_values(profile.value);
        if (fields.num != std::size(kLists)) {
            LOG(LOG_CFG, LOG_ERROR, "Input parameter incorrect\n");
            return;
        }
        set_edca_lists(*set, fields, 0, &EDCA_LIST::bss_line);
    }
}
