// Applies the profile's settings for WPS, and also EntryLifeCheck, PS_RETRIEVE, IcapMode and NET_TXQ_LEN.
#include "ql_wifi/embedded/common/profile/profile_wsc.h"
#include "ql_wifi/embedded/common/commands/cmm_cfg.h"
#include "ql_wifi/embedded/common/profile/profile_keys.h"
#include "ql_wifi/embedded/security/sec_cmm.h"
#include "ql_wifi/os/linux/memory.h"

#include <algorithm>
#include <cstring>

// --- WPS settings of each BSS ----------------------------------------------------------------------------------------
static void load_wsc_default_ssids(const PROFILE &profile)
{
    for (u32 i = 0; i < profile.pAd->ApCfg.BssidNum; i++) {
        if (!read_profile_value(profile, KEY_NAME("WscDefaultSSID%d", i + 1), SSID_LEN_MAX + 1, KEEP_SPACES))
            continue;
        NDIS_802_11_SSID &ssid = profile.pAd->ApCfg.MBSSID[i].WscControl.WscDefaultSSID;
        os_zero_mem(&ssid, sizeof ssid);
        ssid.SsidLength = u32(std::strlen(profile.value));
        os_move_mem(ssid.Ssid, profile.value, ssid.SsidLength);
        LOG(LOG_CFG, LOG_TRACE, "WscDefaultSSID[%d]=%s\n", i, profile.value);
    }
}

static s32 wsc_conf_mode_or_zero(s32 value) { return value >= 1 && value <= 7 ? value : 0; }
static s32 key_format_or_default(s32 value)
{
    constexpr s32 usual = 8;
    return value == 0 || value == 1 || (value >= 8 && value <= 63) ? value : usual;
}

static s32 set_wsc_config_methods(VSMP_ADAPTER *pAd, u32 idx, char *text)
{
    return pAd->ApCfg.MBSSID[idx].WscControl.WscConfigMethods = u16(os_str_tol(text, nullptr, 16));
}

static s32 set_wsc_key_format(VSMP_ADAPTER *pAd, u32 idx, char *text)
{
    const s32 format = set_bss_wsc_field<&WSC_CTRL::WscKeyASCII, key_format_or_default>(pAd, idx, text);
    LOG(LOG_CFG, LOG_WARN, "WscKeyASCII=%d\n", format);
    return format;
}

static s32 set_wsc_security_mode(VSMP_ADAPTER *pAd, u32 idx, char *text)
{
    u8 &stored = pAd->ApCfg.MBSSID[idx].WscControl.WscSecurityMode;
    const u8 mode = u8(parse_decimal(text));
    if (mode < 4)
        stored = mode;
    return stored;
}

static void load_wsc_security_modes(const PROFILE &profile, const PROFILE_KEY &row)
{
    for (MBSS_ENTRY &bss : bss_list(profile.pAd))
        bss.WscControl.WscSecurityMode = 3;
    load_value_per_bss(profile, row);
}

// Sets a flag of all BSSs: on, unless the value begins with "0".
template <auto Field>
static s32 set_wsc_field_of_all_bss(VSMP_ADAPTER *pAd, u32, char *text)
{
    const u8 on = text[0] != '0';
    for (MBSS_ENTRY &bss : bss_list(pAd))
        bss.WscControl.*Field = on;
    return on;
}

static void load_wsc_uuid_strings(const PROFILE &profile)
{
    for (u32 i = 0; i < profile.pAd->ApCfg.BssidNum; i++) {
        if (!read_profile_value(profile, KEY_NAME("WSC_UUID_Str%d", i + 1), 40, KEEP_SPACES))
            continue;
        char(&uuid)[39] = profile.pAd->ApCfg.MBSSID[i].WscControl.Wsc_Uuid_Str;
        os_zero_mem(uuid, sizeof uuid);
        os_move_mem(uuid, profile.value, std::min(u32(std::strlen(profile.value)), u32(sizeof uuid) - 1));
        LOG(LOG_CFG, LOG_TRACE, "UUID_Str[%d]=%s\n", i, uuid);
    }
}

static void load_wsc_uuids(const PROFILE &profile)
{
    constexpr u32 digits = 32;
    for (u32 i = 0; i < profile.pAd->ApCfg.BssidNum; i++) {
        if (!read_profile_value(profile, KEY_NAME("WSC_UUID_E%d", i + 1), 40, KEEP_SPACES))
            continue;
        if (!starts_with_hex_digits(profile.value, digits))
            continue; // not a UUID: ignored, and the driver generates one later
        u8(&uuid)[16] = profile.pAd->ApCfg.MBSSID[i].WscControl.Wsc_Uuid_E;
        AtoH(profile.value, uuid, sizeof uuid);
        LOG(LOG_CFG, LOG_TRACE, "Wsc_Uuid_E[%d]", i);
        hex_dump("", uuid, sizeof uuid);
    }
}

static constexpr PROFILE_KEY kModes[] = {
    {"WscConfMode", TRIM, load_value_per_bss, set_bss_wsc_field<&WSC_CTRL::WscConfMode, wsc_conf_mode_or_zero>,
     "I/F(vn%d) WscConfMode=%d\n"},
    {"WscConfStatus", TRIM, load_value_per_bss, set_bss_wsc_field<&WSC_CTRL::WscConfStatus>,
     "I/F(vn%d) WscConfStatus=%d\n"},
    {"WscConfMethods", TRIM, load_value_per_bss, set_wsc_config_methods, "I/F(vn%d) WscConfMethods=0x%x\n"},
    {"WscKeyASCII", TRIM, load_value_per_bss, set_wsc_key_format},
    {"WscSecurityMode", TRIM, load_wsc_security_modes, set_wsc_security_mode,
     "VSMPSetProfileParameters I/F(vn%d) WscSecurityMode=%d\n"},
    {"WCNTest", TRIM, load_single_value, set_wsc_field_of_all_bss<&WSC_CTRL::bWCNTest>, "WCNTest=%d\n"},
};

static constexpr PROFILE_KEY kTrigger[] = {
    {"WscAutoTriggerDisable", TRIM, load_single_value, set_wsc_field_of_all_bss<&WSC_CTRL::bWscAutoTriggerDisable>,
     "bWscAutoTriggerDisable=%d\n"},
};

// --- description of the device ---------------------------------------------------------------------------------------
struct DEVICE_TEXT {
    const char *key;
    char *(*field)(WSC_DEV_INFO &);
    u8 size;
    u8 flag;
};
template <auto Field>
static char *wsc_device_text(WSC_DEV_INFO &info)
{
    return info.*Field;
}
static constexpr DEVICE_TEXT kDeviceTexts[] = {
    {"WscManufacturer", wsc_device_text<&WSC_DEV_INFO::Manufacturer>, 64, WSC_USER_MANUFACTURER},
    {"WscModelName", wsc_device_text<&WSC_DEV_INFO::ModelName>, 32, WSC_USER_MODEL_NAME},
    {"WscDeviceName", wsc_device_text<&WSC_DEV_INFO::DeviceName>, 32, WSC_USER_DEVICE_NAME},
    {"WscModelNumber", wsc_device_text<&WSC_DEV_INFO::ModelNumber>, 32, WSC_USER_MODEL_NUMBER},
    {"WscSerialNumber", wsc_device_text<&WSC_DEV_INFO::SerialNumber>, 32, WSC_USER_SERIAL_NUMBER},
};

void vsmp_read_wsc_user_parms(WSC_CTRL *wsc, char *value, const char *text)
{
    for (const DEVICE_TEXT &row : kDeviceTexts) {
        if (!VSMPGetKeyParameter(row.key, value, row.size, text, TRIM))
            continue;
        char *field = row.field(wsc->RegData.SelfInfo);
        // The zeros behind the text are copied as well, so that nothing is left of an older, longer text.
        os_move_mem(field, value, row.size);
        if (field[0])
            wsc->UserSetDeviceInfo |= row.flag;
    }
}

void vsmp_read_wsc_user_parms_from_file(VSMP_ADAPTER *pAd, char *value, const char *text)
{
    for (MBSS_ENTRY &bss : bss_list(pAd))
        vsmp_read_wsc_user_parms(&bss.WscControl, value, text);
    vsmp_read_wsc_user_parms(&pAd->ApCfg.ApCliTab[0].WscControl, value, text);
}

// --- PINs and other settings ----------------------------------------------------------------------------------------
static s32 set_vendor_pin(VSMP_ADAPTER *pAd, u32, char *text)
{
    text[std::strcspn(text, ";")] = 0; // the file may have a list, but only the first BSS gets a PIN
    trim_end(text);
    const bool valid = VS_CfgSetWscPinCode(pAd, text, &pAd->ApCfg.MBSSID[0].WscControl);
    if (valid)
        LOG(LOG_CFG, LOG_TRACE, "%s - WscVendorPinCode= (%d)\n", "VSMPSetProfileParameters", valid);
    else
        LOG(LOG_CFG, LOG_ERROR, "%s - WscVendorPinCode is refused\n", "VSMPSetProfileParameters");
    return valid;
}

static s32 set_wsc_oob_passphrase(VSMP_ADAPTER *pAd, u32, char *text) // the passphrase is never logged
{
    const std::size_t len = std::strlen(text);
    os_zero_mem(pAd->WscOobPassphrase, sizeof pAd->WscOobPassphrase);
    if (len >= PASSPHRASE_LEN_MIN && len < sizeof pAd->WscOobPassphrase)
        os_move_mem(pAd->WscOobPassphrase, text, u32(len));
    return 0;
}

static s32 life_check_or_default(s32 value)
{
    constexpr s32 usual = 1024;
    return value >= 1 && value <= 65535 ? value : usual;
}

static constexpr PROFILE_KEY kPins[] = {
    {"Wsc4digitPinCode", TRIM, load_value_per_bss, set_bss_wsc_field<&WSC_CTRL::Wsc4digitPinCode, is_nonzero>,
     "I/F(vn%d) Wsc4digitPinCode=%d\n"},
    {"WscVendorPinCode", TRIM, load_single_value, set_vendor_pin},
    {"WscOobPassphrase", TRIM, load_single_value, set_wsc_oob_passphrase},
    {"WscV2Support", TRIM, load_value_per_bss, set_bss_wsc_field<&WSC_CTRL::bEnableWpsV2>,
     "I/F(vn%d) WscV2Support=%d\n"},
    {"EntryLifeCheck", TRIM, load_single_value, set_ap_field<&AP_CFG::EntryLifeCheck, life_check_or_default>,
     "EntryLifeCheck=%ld\n", LOG_ERROR},
    {"PS_RETRIEVE", TRIM, load_single_value, set_common_field<&COMMON_CONFIG::PsRetrieve, unchanged_value>,
     "PS_RETRIEVE = %lx\n", LOG_OFF},
    {"IcapMode", TRIM, load_single_value, set_common_field<&COMMON_CONFIG::IcapMode>, "IcapMode = %d\n", LOG_OFF},
};

void load_wsc_and_mcast_settings(const PROFILE &profile)
{
    load_wsc_default_ssids(profile);
    load_profile_keys(profile, kModes);
    load_wsc_uuid_strings(profile);
    load_wsc_uuids(profile);
    load_profile_keys(profile, kTrigger);
    load_mcast_rates(profile);
    vsmp_read_wsc_user_parms_from_file(profile.pAd, profile.value, profile.text);
    load_profile_keys(profile, kPins);
}

void load_tx_queue_length(const PROFILE &profile)
{
    if (!read_nonempty_value(profile, "NET_TXQ_LEN"))
        return;
    profile.pAd->CommonCfg.NetTxqLen = u16(parse_decimal(profile.value));
    LOG(LOG_CFG, LOG_TRACE, "TX queue len --> %u\n", profile.pAd->CommonCfg.NetTxqLen);
}
