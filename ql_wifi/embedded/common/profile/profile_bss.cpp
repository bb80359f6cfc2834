// Applies the profile's keys for BSSs, MAC addresses, regions and the radio.
#include "ql_wifi/embedded/common/commands/cmm_cfg.h"
#include "ql_wifi/embedded/common/profile/cmm_profile.h"
#include "ql_wifi/embedded/common/profile/profile_keys.h"
#include "ql_wifi/os/linux/memory.h"

#include <algorithm>
#include <cstring>

// --- number of BSSs, and MAC addresses ---------------------------------------------------------------------------
static s32 set_bss_num(VSMP_ADAPTER *pAd, u32, char *text)
{
    const u8 num = u8(parse_decimal(text));
    pAd->ApCfg.BssidNum = u8(std::clamp<u32>(num, 1, MAX_MBSSID_NUM));
    if (num > MAX_MBSSID_NUM)
        LOG(LOG_CFG, LOG_TRACE, "BssidNum=%d(MAX_MBSSID_NUM is %d)\n", MAX_MBSSID_NUM, MAX_MBSSID_NUM);
    else
        LOG(LOG_CFG, LOG_TRACE, "BssidNum=%d\n", pAd->ApCfg.BssidNum);
    return num;
}

static void load_mac_addresses(const PROFILE &profile)
{
    constexpr u32 size = 25;
    VSMP_ADAPTER *pAd = profile.pAd;
    for (u32 i = 0; i < pAd->ApCfg.BssidNum; i++) {
        if (!read_profile_value(profile, i ? KEY_NAME("MacAddress%d", i).text : "MacAddress", size, TRIM))
            continue;
        trim_end(profile.value);
        if (!VS_CfgSetMacAddress(pAd, profile.value, i))
            continue;
        const u8 *addr = i ? pAd->MbssAddress[i] : pAd->CurrentAddress;
        if (i)
            LOG(LOG_CFG, LOG_OFF, "MacAddress%d = %pM\n", i, addr);
        else
            LOG(LOG_CFG, LOG_TRACE, "MacAddress = %pM\n", addr);
    }
}

// --- region ------------------------------------------------------------------------------------------------------
static s32 set_country_region_2g(VSMP_ADAPTER *pAd, u32, char *text)
{
    VS_CfgSetCountryRegion(pAd, text, REGION_2G);
    return pAd->CommonCfg.CountryRegion;
}

static s32 set_country_region_5g(VSMP_ADAPTER *pAd, u32, char *text)
{
    VS_CfgSetCountryRegion(pAd, text, REGION_5G);
    return pAd->CommonCfg.CountryRegionABand;
}

static s32 set_eeprom_access_mode(VSMP_ADAPTER *pAd, u32, char *text)
{
    return pAd->E2pAccessMode = u8(parse_decimal(text));
}

void VSMPSetCountryCode(VSMP_ADAPTER *pAd, const char *text)
{
    COMMON_CONFIG &cfg = pAd->CommonCfg;
    std::strncpy(cfg.CountryCode, text, 2);
    for (char &letter : cfg.CountryCode) // stations and the table of countries expect upper case
        letter = letter >= 'a' && letter <= 'z' ? char(letter - 'a' + 'A') : letter;
    cfg.CountryCode[2] = ' ';
    if (cfg.CountryCode[0])
        cfg.CountryCodeSet = TRUE;
    LOG(LOG_CFG, LOG_TRACE, "CountryCode=%s\n", cfg.CountryCode);
}

static s32 set_country_code_if_unset(VSMP_ADAPTER *pAd, u32, char *text)
{
    if (!pAd->CommonCfg.CountryCodeSet)
        VSMPSetCountryCode(pAd, text);
    return 0;
}

// --- SSIDs -------------------------------------------------------------------------------------------------------
static void set_ssid(MBSS_ENTRY &bss, const char *text)
{
    const u32 len = std::min(u32(std::strlen(text)), SSID_LEN_MAX);
    os_zero_mem(bss.Ssid, sizeof bss.Ssid);
    os_move_mem(bss.Ssid, text, len);
    bss.SsidLen = u8(len);
}

static bool load_numbered_ssids(const PROFILE &profile)
{
    bool any = false;
    for (u32 i = 0; i < profile.pAd->ApCfg.BssidNum; i++) {
        if (!read_profile_value(profile, KEY_NAME("SSID%d", i + 1), SSID_LEN_MAX + 1, KEEP_SPACES))
            continue;
        any = true;
        MBSS_ENTRY &bss = profile.pAd->ApCfg.MBSSID[i];
        profile.value[std::strcspn(profile.value, ";")] = 0;
        set_ssid(bss, profile.value);
        LOG(LOG_CFG, LOG_OFF, "SSID[%d]=%s, EdcaIdx=%d\n", i, bss.Ssid, bss.wdev.EdcaIdx);
    }
    return any;
}

static void load_ssid_list(const PROFILE &profile)
{
    if (!read_profile_value(profile, "SSID", PROFILE_VALUE_SIZE, KEEP_SPACES))
        return;
    AP_CFG &ap = profile.pAd->ApCfg;
    const int num = delimitcnt(profile.value, ";") + 1;
    if (num != ap.BssidNum)
        LOG(LOG_CFG, LOG_ERROR, "Your no. of SSIDs( = %d) does not match your BssidNum( = %d)!\n", num, ap.BssidNum);

    if (ap.BssidNum < 2) {
        const std::size_t len = std::strlen(profile.value);
        if (len > SSID_LEN_MAX)
            LOG(LOG_CFG, LOG_ERROR, "\"%s\" is too long for a name\n", profile.value);
        if (len == 0 || len > SSID_LEN_MAX)
            return;
        set_ssid(ap.MBSSID[0], profile.value);
        LOG(LOG_CFG, LOG_TRACE, "SSID=%s\n", ap.MBSSID[0].Ssid);
        return;
    }
    const VALUE_LIST names = split_values(profile.value);
    for (u32 i = 0; i < std::min<u32>(names.num, ap.BssidNum); i++) {
        set_ssid(ap.MBSSID[i], names.at[i]);
        LOG(LOG_CFG, LOG_TRACE, "SSID[%d]=%s\n", i, ap.MBSSID[i].Ssid);
    }
}

// --- channels and modes --------------------------------------------------------------------------------------------
template <auto Field>
static s32 set_bss_wdev_field(VSMP_ADAPTER *pAd, u32 idx, char *text)
{
    return store_config_field(pAd->ApCfg.MBSSID[idx].wdev, Field, u8(parse_decimal(text)));
}

template <auto Field>
static s32 set_dfs_field(VSMP_ADAPTER *pAd, u32, char *text)
{
    return store_config_field(pAd->DfsParameter, Field, u8(parse_decimal(text)));
}

static s32 set_dbdc_mode(VSMP_ADAPTER *pAd, u32, char *text)
{
    pAd->CommonCfg.dbdc_mode = parse_decimal(text) != 0;
    LOG(LOG_CFG, LOG_OFF, "%s(): DBDC Mode=%d\n", "VSMPSetProfileParameters", pAd->CommonCfg.dbdc_mode);
    return 0;
}

static s32 store_bss_channel(VSMP_ADAPTER *pAd, u32 idx, char *text)
{
    const u8 channel = u8(parse_decimal(text));
    pAd->ApCfg.MBSSID[idx].wdev.channel = channel;
    pAd->ApCfg.AutoChannelMask &= ~(1u << idx);
    pAd->ApCfg.AutoChannelMask |= u32(channel == 0) << idx;
    return channel;
}

// Sets the channel of each BSS. A BSS without a value in the list gets the first value.
static void load_bss_channels(const PROFILE &profile, const PROFILE_KEY &row)
{
    profile.pAd->ApCfg.AutoChannelMask = 0;
    if (!read_profile_value(profile, row.key, PROFILE_VALUE_SIZE, row.trim))
        return;
    for (u32 i = 0; i < profile.pAd->ApCfg.BssidNum; i++)
        store_bss_channel(profile.pAd, i, profile.value);
    load_value_per_bss(profile, row);
}

static s32 set_traffic_band(VSMP_ADAPTER *pAd, u32, char *text)
{
    const u8 band = u8(parse_decimal(text));
    pAd->CommonCfg.EtherTrafficBand = std::min<u8>(band, 1);
    return band;
}

static s32 set_wireless_mode(VSMP_ADAPTER *pAd, u32 idx, char *text)
{
    AP_CFG &ap = pAd->ApCfg;
    const u8 wmode = cfgmode_2_wmode(u8(parse_decimal(text)));
    ap.MBSSID[idx].wdev.PhyMode = wmode;
    LOG(LOG_CFG, LOG_TRACE, "BSS%d PhyMode=%d\n", idx, wmode);
    if (idx > 0)
        return VS_CfgSetMbssWirelessMode(pAd, text);

    for (u32 i = 1; i < MAX_MBSSID_NUM; i++)
        ap.MBSSID[i].wdev.PhyMode = wmode;
    for (APCLI_ENTRY &link : ap.ApCliTab)
        link.wdev.PhyMode = wmode;
    return VS_CfgSetWirelessMode(pAd, text, &ap.MBSSID[0].wdev);
}

static void limit_modes_to_channel_band(WDEV &wdev)
{
    const u8 modes = wdev.PhyMode & (is_5g_channel(wdev.channel) ? WMODE_5G : WMODE_2G);
    if (modes)
        wdev.PhyMode = modes;
}

static void load_wireless_modes(const PROFILE &profile, const PROFILE_KEY &row)
{
    load_value_per_bss(profile, row);

    AP_CFG &ap = profile.pAd->ApCfg;
    for (MBSS_ENTRY &bss : bss_list(profile.pAd)) {
        if (bss.wdev.PhyMode == 0)
            bss.wdev.PhyMode = ap.MBSSID[0].wdev.PhyMode;
        wmode_valid_and_correct(profile.pAd, &bss.wdev.PhyMode);
    }
    // With two bands, each band has its own radio, so a BSS keeps only the modes of its channel's band.
    if (profile.pAd->CommonCfg.dbdc_mode)
        for (MBSS_ENTRY &bss : bss_list(profile.pAd))
            limit_modes_to_channel_band(bss.wdev);
    LOG(LOG_CFG, LOG_TRACE, "PhyMode=%d\n", ap.MBSSID[ap.BssidNum - 1].wdev.PhyMode);
}

// --- rates, beacons and power ----------------------------------------------------------------------------------------
// Sets the basic rates. The first value applies to both bands. If both bands are in use, a second value replaces it for
// band 0.
static s32 set_basic_rates(VSMP_ADAPTER *pAd, u32, char *text)
{
    COMMON_CONFIG &cfg = pAd->CommonCfg;
    const s32 rates = parse_decimal(text);
    std::ranges::fill(cfg.BasicRateBitmap, u32(rates));
    if (const char *second = std::strchr(text, ';'); second && cfg.dbdc_mode)
        cfg.BasicRateBitmap[0] = u32(parse_decimal(second + 1));
    return rates;
}

static s32 set_beacon_period(VSMP_ADAPTER *pAd, u32, char *text)
{
    constexpr u16 usual = 100; // time units (TU) of 1,024 us
    const s32 period = parse_decimal(text);
    return pAd->CommonCfg.BeaconPeriod = period >= 20 && period <= 1000 ? u16(period) : usual;
}

static s32 set_dtim_period(VSMP_ADAPTER *pAd, u32, char *text)
{
    const u8 period = u8(parse_decimal(text));
    if (period) // 0 is not a valid period
        pAd->ApCfg.DtimPeriod = period;
    return pAd->ApCfg.DtimPeriod;
}

struct POWER_KEY { // key with one value for each band; if both bands are in use, the first value is for band 1
    const char *key;
    u16 size;
    void (*set)(VSMP_ADAPTER *, u32 band, s32 value);
    const char *both_bands, *one_band;
};

template <auto Field>
static void set_common_band_field(VSMP_ADAPTER *pAd, u32 band, s32 value)
{
    (pAd->CommonCfg.*Field)[band] = std::remove_reference_t<decltype((pAd->CommonCfg.*Field)[0])>(value);
}
static void set_tx_power_percent(VSMP_ADAPTER *pAd, u32 band, s32 percent)
{
    pAd->CommonCfg.TxPowerPercentage[band] = pAd->CommonCfg.TxPowerConfigured[band] = u32(percent);
}
static void set_beamforming_back_off(VSMP_ADAPTER *pAd, u32 band, s32 value) { pAd->BfBackOffOn[band] = u8(value); }

static constexpr POWER_KEY kPowerKeys[] = {
    {"TxPower", 10, set_tx_power_percent, "\33[34m[TxPower] BAND0: %ld, BAND1: %ld \n\33[0m",
     "\33[34m[TxPower] BAND0: %ld \n\33[0m"},
    {"SKUenable", 32, set_common_band_field<&COMMON_CONFIG::TxPowerSKUEn>,
     "\33[34m[SKUenable] BAND0: %d, BAND1: %d \n\33[0m", "\33[34m[SKUenable] BAND0: %d \n\33[0m"},
    {"PERCENTAGEenable", 32, set_common_band_field<&COMMON_CONFIG::TxPowerPercentEn>,
     "\33[34m[PERCENTAGEenable] BAND0: %d, BAND1: %d \n\33[0m", "\33[34m[PERCENTAGEenable] BAND0: %d \n\33[0m"},
    {"BFBACKOFFenable", 32, set_beamforming_back_off, "\33[34m[BFBACKOFFenable] BAND0: %d, BAND1: %d \n\33[0m",
     "\33[34m[BFBACKOFFenable] BAND0: %d \n\33[0m"},
};

static void load_tx_power_settings(const PROFILE &profile)
{
    const u32 bands = profile.pAd->CommonCfg.dbdc_mode ? 2 : 1;
    for (const POWER_KEY &row : kPowerKeys) {
        if (!read_profile_value(profile, row.key, row.size, TRIM))
            continue;
        const VALUE_LIST values = split_values(profile.value);
        s32 stored[HDEV_BAND_NUM] = {};
        for (u32 i = 0; i < std::min(values.num, bands); i++) {
            const u32 band = bands - 1 - i;
            stored[band] = parse_decimal(values.at[i]);
            row.set(profile.pAd, band, stored[band]);
        }
        LOG(LOG_CFG, LOG_OFF, bands == 2 ? row.both_bands : row.one_band, stored[0], stored[1]);
    }
}

// --- all keys of this file, in the order in which they are applied ---------------------------------------------------
static constexpr PROFILE_KEY kBssNum[] = {{"BssidNum", TRIM, load_single_value, set_bss_num}};

static constexpr PROFILE_KEY kRegion[] = {
    {"CountryRegion", TRIM, load_single_value, set_country_region_2g, "CountryRegion=%d\n"},
    {"CountryRegionABand", TRIM, load_single_value, set_country_region_5g, "CountryRegionABand=%d\n"},
    {"E2pAccessMode", TRIM, load_single_value, set_eeprom_access_mode, "E2pAccessMode=%d\n", LOG_OFF},
    {"CountryCode", TRIM, load_single_value, set_country_code_if_unset},
};

static constexpr PROFILE_KEY kRadio[] = {
    {"EdcaIdx", KEEP_SPACES, load_value_per_bss, set_bss_wdev_field<&WDEV::EdcaIdx>},
    {"DBDC_MODE", TRIM, load_single_value, set_dbdc_mode},
    {"DfsCalibration", TRIM, load_single_value, set_dfs_field<&DFS_PARAMETERS::DfsCalibration>},
    {"DfsEnable", TRIM, load_single_value, set_dfs_field<&DFS_PARAMETERS::DfsEnable>},
    {"DfsFalseAlarmPrevent", TRIM, load_single_value, set_dfs_field<&DFS_PARAMETERS::DfsFalseAlarmPrevent>},
    {"Channel", TRIM, load_bss_channels, store_bss_channel, "BSS%d Channel=%d\n"},
    {"EtherTrafficBand", TRIM, load_single_value, set_traffic_band, "EtherTrafficBand=%d\n"},
    {"WfFwdDisabled", TRIM, load_single_value, set_common_field<&COMMON_CONFIG::WfFwdDisabled>, "WfFwdDisabled=%d\n",
     LOG_OFF},
    {"WirelessMode", TRIM, load_wireless_modes, set_wireless_mode},
    {"BasicRate", TRIM, load_single_value, set_basic_rates, "BasicRate=%ld\n"},
    {"BeaconPeriod", TRIM, load_single_value, set_beacon_period, "BeaconPeriod=%d\n"},
    {"DtimPeriod", TRIM, load_single_value, set_dtim_period, "DtimPeriod=%d\n"},
};

static constexpr PROFILE_KEY kCalibration[] = {
    {"CalCacheApply", TRIM, load_single_value, set_common_field<&COMMON_CONFIG::CalCacheApply>, "CalCacheApply = %d \n",
     LOG_OFF},
};

void load_bss_and_radio_settings(const PROFILE &profile)
{
    load_profile_keys(profile, kBssNum);
    load_mac_addresses(profile);
    load_profile_keys(profile, kRegion);
    if (!load_numbered_ssids(profile))
        load_ssid_list(profile);
    load_profile_keys(profile, kRadio);
    load_tx_power_settings(profile);
    load_profile_keys(profile, kCalibration);
}
