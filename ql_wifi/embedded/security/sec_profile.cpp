#include "ql_wifi/embedded/security/sec_profile.h"

#include "ql_wifi/embedded/common/profile/profile_keys.h"
#include "ql_wifi/embedded/common/wps/wsc_config.h"
#include "ql_wifi/embedded/security/sec_cmm.h"
#include "ql_wifi/embedded/security/sec_pmf_cfg.h"
#include "ql_wifi/os/linux/memory.h"

#include <algorithm>
#include <cstring>

static constexpr const char *VN = "vn"; // name of a BSS in the log, followed by the BSS's index

static SEC_CONFIG &sec_of(VSMP_ADAPTER *pAd, u32 bss) { return pAd->ApCfg.MBSSID[bss].wdev.SecConfig; }

static VALUE_LIST read_profile_list(const PROFILE &profile, const char *key)
{
    return read_profile_value(profile, key, PROFILE_VALUE_SIZE, KEEP_SPACES) ? split_values(profile.value)
                                                                             : VALUE_LIST{};
}

// Returns the value for BSS i. A single value is for all BSSs. Null: the list has no value for this BSS.
static const char *value_for_bss(const VALUE_LIST &values, u32 i)
{
    return values.num == 1 ? values.at[0] : i < values.num ? values.at[i] : nullptr;
}

static s32 trimmed_number(const char *text) { return parse_decimal(skip_blanks(text)); }

// --- modes and WEP keys ------------------------------------------------------------------------------------------
// Stands in AuthMode or PairwiseCipher for an unknown word in the profile, such as a misspelt keyword.
// set_missing_security_modes() removes this value. If the interface has a key, the function then sets a mode and a
// cipher.
static constexpr u32 UNKNOWN_KEYWORD = 1u << 31;

static bool begins_with_letter(const char *text)
{
    const char first = *skip_blanks(text);
    return (first >= 'A' && first <= 'Z') || (first >= 'a' && first <= 'z');
}

static void set_auth_mode_or_unknown(SEC_CONFIG *sec, const char *text)
{
    if (!SetWdevAuthMode(sec, text) && begins_with_letter(text))
        sec->AuthMode = UNKNOWN_KEYWORD;
}

static void set_cipher_or_unknown(SEC_CONFIG *sec, const char *text)
{
    if (!SetWdevEncrypMode(sec, text) && begins_with_letter(text))
        sec->PairwiseCipher = UNKNOWN_KEYWORD;
}

static void read_auth_modes_and_ciphers(const PROFILE &profile)
{
    AP_CFG &ap = profile.pAd->ApCfg;
    const VALUE_LIST auth = read_profile_list(profile, "AuthMode");
    for (u32 i = 0; i < std::min<u32>(auth.num, ap.BssidNum); i++) {
        LOG_PIECE(LOG_CFG, LOG_TRACE, "I/F(%s%d) ==> ", VN, i);
        set_auth_mode_or_unknown(&sec_of(profile.pAd, i), auth.at[i]);
        ap.MBSSID[i].wdev.PortSecured = PORT_NOT_SECURED;
    }
    const VALUE_LIST ciphers = read_profile_list(profile, "EncrypType");
    for (u32 i = 0; i < std::min<u32>(ciphers.num, ap.BssidNum); i++)
        set_cipher_or_unknown(&sec_of(profile.pAd, i), ciphers.at[i]);
}

static u8 parse_default_key_id(const char *text)
{
    const s32 id = trimmed_number(text);
    return id >= 1 && id <= 4 ? u8(id - 1) : 0;
}

static void read_default_key_ids(const PROFILE &profile)
{
    const VALUE_LIST ids = read_profile_list(profile, "DefaultKeyID");
    for (u32 i = 0; i < std::min<u32>(ids.num, profile.pAd->ApCfg.BssidNum); i++) {
        sec_of(profile.pAd, i).DefaultKeyId = parse_default_key_id(ids.at[i]);
        LOG(LOG_CFG, LOG_TRACE, "I/F(%s%d)) ==> DefaultKeyId=%d \n", VN, i, sec_of(profile.pAd, i).DefaultKeyId);
    }
}

static bool read_wep_keys_by_bss_number(const PROFILE &profile, u8 key)
{
    bool any = false;
    for (u32 i = 0; i < profile.pAd->ApCfg.BssidNum; i++) {
        if (!read_profile_value(profile, KEY_NAME("Key%dStr%d", key + 1, i + 1), PROFILE_VALUE_SIZE, KEEP_SPACES))
            continue;
        ParseWebKey(&sec_of(profile.pAd, i), profile.value, key, 0);
        any = true;
    }
    return any;
}

static void read_bss_wep_keys(const PROFILE &profile, u8 key)
{
    if (!read_profile_value(profile, KEY_NAME("Key%dType", key + 1), PROFILE_VALUE_SIZE, KEEP_SPACES))
        return; // without "Key1Type" in the profile, "Key1Str" is ignored. The value of "Key1Type" does not matter
    if (read_wep_keys_by_bss_number(profile, key))
        return;
    if (!read_profile_value(profile, KEY_NAME("Key%dStr", key + 1), PROFILE_VALUE_SIZE, KEEP_SPACES))
        return;
    // A ";" separates the WEP keys of several BSSs. With a single BSS, a ";" is part of the WEP key.
    if (profile.pAd->ApCfg.BssidNum == 1) {
        ParseWebKey(&sec_of(profile.pAd, 0), profile.value, key, 0);
        return;
    }
    const VALUE_LIST keys = split_values(profile.value);
    for (u32 i = 0; i < std::min<u32>(keys.num, profile.pAd->ApCfg.BssidNum); i++)
        ParseWebKey(&sec_of(profile.pAd, i), keys.at[i], key, 0);
}

void ReadSecurityParameterFromFile(VSMP_ADAPTER *pAd, char *value, const char *text)
{
    const PROFILE profile{.pAd = pAd, .value = value, .text = text};
    read_auth_modes_and_ciphers(profile);
    read_default_key_ids(profile);
    for (u8 key = 0; key < 4; key++)
        read_bss_wep_keys(profile, key);
    ReadWPAParameterFromFile(pAd, value, text);
    ReadRadiusParameterFromFile(pAd, value, text);
    ReadApcliSecParameterFromFile(pAd, value, text);
    vsmp_read_pmf_parameters_from_file(pAd, value, text);
}

// --- WPA -----------------------------------------------------------------------------------------------------------
static void read_mixed_wpa_modes(const PROFILE &profile)
{
    const VALUE_LIST values = read_profile_list(profile, "WpaMixPairCipher");
    for (u32 i = 0; i < std::min<u32>(values.num, profile.pAd->ApCfg.BssidNum); i++) {
        if (is_mixed_cipher_none(values.at[i]))
            continue;
        SetWdevAuthMode(&sec_of(profile.pAd, i), values.at[i]);
        SetWdevEncrypMode(&sec_of(profile.pAd, i), values.at[i]);
    }
}

static u32 parse_rekey_method(char *text)
{
    trim_end(text);
    text = skip_blanks(text);
    return vsstrcasecmp(text, "TIME")  ? REKEY_METHOD_TIME
           : vsstrcasecmp(text, "PKT") ? REKEY_METHOD_PKT
                                       : REKEY_METHOD_NONE;
}

static u32 parse_rekey_interval(const char *text)
{
    constexpr s32 least = 10, most = 67108862, usual = 3600;
    const s32 interval = trimmed_number(text);
    return u32(interval >= least && interval <= most ? interval : usual);
}

static void read_group_rekey_settings(const PROFILE &profile)
{
    const u32 num = profile.pAd->ApCfg.BssidNum;
    const VALUE_LIST methods = read_profile_list(profile, "RekeyMethod");
    for (u32 i = 0; i < (methods.num == 1 ? num : std::min(methods.num, num)); i++) {
        sec_of(profile.pAd, i).RekeyMethod = parse_rekey_method(methods.at[methods.num == 1 ? 0 : i]);
        LOG(LOG_CFG, LOG_TRACE, "I/F(%s%d) GroupKey ReKeyMethod=%x\n", VN, i, sec_of(profile.pAd, i).RekeyMethod);
    }

    const VALUE_LIST intervals = read_profile_list(profile, "RekeyInterval");
    for (u32 i = 0; i < num; i++) {
        const char *interval = value_for_bss(intervals, i);
        if (!interval)
            break;
        sec_of(profile.pAd, i).RekeyInterval = parse_rekey_interval(interval);
        if (i < intervals.num)
            LOG(LOG_CFG, LOG_TRACE, "I/F(%s%d) GroupKey ReKeyInterval=%ld seconds\n", VN, i,
                sec_of(profile.pAd, i).RekeyInterval);
        else
            LOG(LOG_CFG, LOG_TRACE, "I/F(%s%d) ReKeyInterval=%ld\n", VN, i, sec_of(profile.pAd, i).RekeyInterval);
    }
}

static void read_pmk_cache_period(const PROFILE &profile)
{
    // The cache compares times as signed differences of ticks, so a period must fit into 31 bits.
    constexpr u32 minute = 6000, most = 0x7FFFFFFF / minute;
    const VALUE_LIST periods = read_profile_list(profile, "PMKCachePeriod");
    for (u32 i = 0; i < profile.pAd->ApCfg.BssidNum; i++) {
        const char *period = value_for_bss(periods, i);
        if (!period)
            return;
        MBSS_ENTRY &bss = profile.pAd->ApCfg.MBSSID[i];
        const u32 minutes = u32(trimmed_number(period));
        if (minutes <= most)
            bss.PMKCachePeriod = minutes * minute;
        LOG(LOG_CFG, LOG_TRACE, "I/F(%s%d) PMKCachePeriod=%ld\n", VN, i, bss.PMKCachePeriod);
    }
}

// True: the text is empty, or consists of blanks and the carriage return of a CR LF line end.
static bool is_blank(const char *text) { return text[std::strspn(text, " \t\r")] == 0; }

// Stores a passphrase from the profile. Logs an error if the text is neither a passphrase nor a key. False: the text is
// too long, and the passphrase is now empty.
static bool store_profile_passphrase(SEC_CONFIG &sec, const char *text)
{
    if (!is_blank(text) && !is_passphrase_psk_or_empty(text, std::strlen(text)))
        LOG(LOG_CFG, LOG_ERROR, "WPAPSK: a passphrase has 8 to 63 characters, a key 64 hexadecimal digits\n");
    return store_or_clear_passphrase(&sec, text);
}

static bool set_wpa_and_wps_passphrase(MBSS_ENTRY &bss, const char *text)
{
    set_wps_passphrase(&bss.WscControl, text);
    return store_profile_passphrase(bss.wdev.SecConfig, text);
}

static bool lacks_mode_and_cipher(const SEC_CONFIG &sec) { return !sec.AuthMode && !sec.PairwiseCipher; }

static bool has_wep_key(const SEC_CONFIG &sec)
{
    return std::ranges::any_of(sec.WepKey, [](const SEC_WEP_KEY &key) { return key.KeyLen != 0; });
}

// Switches encryption on for a BSS or a client link that has a key, but no usable mode or cipher: an administrator who
// configures a key wants a protected network. A passphrase that is too long also counts as a key here, although no
// association can succeed with it.
static void set_missing_security_modes(SEC_CONFIG &sec, bool has_long_passphrase, const char *device, u32 i)
{
    const bool is_misspelt = (sec.AuthMode | sec.PairwiseCipher) & UNKNOWN_KEYWORD;
    sec.AuthMode &= ~UNKNOWN_KEYWORD;
    sec.PairwiseCipher &= ~UNKNOWN_KEYWORD;
    const bool has_passphrase = has_long_passphrase || !is_blank(sec.PSK), has_wep = has_wep_key(sec);
    const bool is_wep_mode = sec.AuthMode & (AKM_SHARED | AKM_WEPAUTO);
    const bool lacks_wep = has_wep && is_wep_mode && cipher_for_next_start(sec) == CIPHER_NONE;
    // A network with "AuthMode=OPEN", a passphrase and no "EncrypType" stays open.
    if ((!is_misspelt && !lacks_mode_and_cipher(sec) && !lacks_wep) || (!has_passphrase && !has_wep))
        return;
    const bool uses_wep = has_wep && (!has_passphrase || is_wep_mode || sec.PairwiseCipher & CIPHER_WEP);
    if (!sec.AuthMode && !uses_wep)
        sec.AuthMode = AKM_WPA2PSK;
    if (!sec.PairwiseCipher || lacks_wep)
        sec.PairwiseCipher = uses_wep ? CIPHER_WEP : CIPHER_CCMP128;
    LOG(LOG_CFG, LOG_ERROR, "I/F(%s%d) has a key, but no known AuthMode or EncrypType: it has %s and %s\n", device, i,
        GetAuthModeStr(auth_mode_for_next_start(sec)), GetEncryModeStr(cipher_for_next_start(sec)));
}

// A passphrase has at most 64 characters. The buffer has space for 65, so that a longer text is recognized although its
// end is cut off.
static constexpr u32 PASSPHRASE_SIZE = PASSPHRASE_LEN_MAX + 2;

static void read_passphrases_and_set_modes(const PROFILE &profile)
{
    AP_CFG &ap = profile.pAd->ApCfg;
    bool is_too_long[MAX_MBSSID_NUM] = {};
    for (u32 i = 0; i < ap.BssidNum; i++)
        if (read_profile_value(profile, KEY_NAME("WPAPSK%d", i + 1), PASSPHRASE_SIZE, KEEP_SPACES))
            is_too_long[i] = !set_wpa_and_wps_passphrase(ap.MBSSID[i], profile.value);
    const VALUE_LIST passphrases = read_profile_list(profile, "WPAPSK");
    for (u32 i = 0; i < std::min<u32>(passphrases.num, ap.BssidNum); i++)
        is_too_long[i] = !set_wpa_and_wps_passphrase(ap.MBSSID[i], passphrases.at[i]);
    for (u32 i = 0; i < ap.BssidNum; i++) {
        SEC_CONFIG &sec = sec_of(profile.pAd, i);
        set_missing_security_modes(sec, is_too_long[i], VN, i);
        if (lacks_mode_and_cipher(sec))
            LOG(LOG_CFG, LOG_WARN, "I/F(%s%d) has neither AuthMode nor EncrypType: it is open to everybody\n", VN, i);
    }
}

void ReadWPAParameterFromFile(VSMP_ADAPTER *pAd, char *value, const char *text)
{
    const PROFILE profile{.pAd = pAd, .value = value, .text = text};
    read_mixed_wpa_modes(profile);
    read_group_rekey_settings(profile);
    read_pmk_cache_period(profile);
    read_passphrases_and_set_modes(profile);
}

// --- 802.1X: all 16 BSSs, whether in use or not ---------------------------------------------------------------------
void SetWdevOwnIPAddr(SEC_CONFIG *sec, const char *text)
{
    u32 addr;
    if (!vsinet_aton(text, &addr))
        return;
    sec->own_ip_addr = addr;
    LOG(LOG_CFG, LOG_TRACE, "own_ip_addr=%s(%x)\n", text, addr);
}

static void read_own_ip_address(const PROFILE &profile)
{
    const VALUE_LIST values = read_profile_list(profile, "own_ip_addr");
    for (u32 i = 0; i < std::min(values.num, MAX_MBSSID_NUM); i++) {
        LOG_PIECE(LOG_CFG, LOG_TRACE, "I/F(%s%d) ==> ", VN, i);
        SetWdevOwnIPAddr(&sec_of(profile.pAd, i), skip_blanks(values.at[i]));
    }
    for (u32 i = 1; values.num && i < MAX_MBSSID_NUM; i++)
        sec_of(profile.pAd, i).own_ip_addr = sec_of(profile.pAd, 0).own_ip_addr;
}

struct DOT1X_NUMBER {
    const char *key, *line;
    u32 SEC_CONFIG::*field;
};
static constexpr DOT1X_NUMBER kTimes[] = {
    {"session_timeout_interval", "I/F(%s%d) ==> session_timeout_interval=%d\n", &SEC_CONFIG::session_timeout_interval},
    {"quiet_interval", "I/F(%s%d) ==> quiet_interval=%d\n", &SEC_CONFIG::quiet_interval},
};

static void read_dot1x_intervals(const PROFILE &profile)
{
    for (const DOT1X_NUMBER &row : kTimes) {
        const VALUE_LIST values = read_profile_list(profile, row.key);
        for (u32 i = 0; i < MAX_MBSSID_NUM; i++) {
            const char *value = value_for_bss(values, i);
            if (!value)
                break;
            sec_of(profile.pAd, i).*row.field = u32(trimmed_number(value));
            LOG(LOG_CFG, LOG_TRACE, row.line, VN, i, sec_of(profile.pAd, i).*row.field);
        }
    }
}

static void copy_dot1x_name(u8 (&name)[16], u8 &len, const char *text)
{
    os_zero_mem(name, sizeof name);
    len = u8(std::min(std::strlen(text), sizeof name));
    os_move_mem(name, text, len);
}

struct DOT1X_NAME {
    const char *key, *line;
    u8 (SEC_CONFIG::*name)[16];
    u8 SEC_CONFIG::*len;
};
static constexpr DOT1X_NAME kNames[] = {
    {"EAPifname", "I/F(%s%d) ==> EAPifname=%s, len=%d\n", &SEC_CONFIG::EAPifname, &SEC_CONFIG::EAPifname_len},
    {"PreAuthifname", "I/F(%s%d) ==> PreAuthifname=%s, len=%d\n", &SEC_CONFIG::PreAuthifname,
     &SEC_CONFIG::PreAuthifname_len},
};

static void read_dot1x_interface_names(const PROFILE &profile)
{
    for (const DOT1X_NAME &row : kNames) {
        const VALUE_LIST names = read_profile_list(profile, row.key);
        for (u32 i = 0; i < std::min(names.num, MAX_MBSSID_NUM); i++) {
            SEC_CONFIG &sec = sec_of(profile.pAd, i);
            if (std::strlen(names.at[i]) > sizeof(sec.*row.name))
                continue;
            copy_dot1x_name(sec.*row.name, sec.*row.len, names.at[i]);
            LOG(LOG_CFG, LOG_TRACE, row.line, VN, i, names.at[i], sec.*row.len);
        }
    }
}

struct DOT1X_SWITCH {
    const char *key, *line;
    u8 SEC_CONFIG::*field;
};
static constexpr DOT1X_SWITCH kSwitches[] = {
    {"PreAuth", "I/F(%s%d) ==> PreAuth=%d\n", &SEC_CONFIG::PreAuth},
    {"IEEE8021X", "IF(%s%d) ==> IEEE8021X=%d\n", &SEC_CONFIG::IEEE8021X},
};

static void read_dot1x_flags(const PROFILE &profile)
{
    for (const DOT1X_SWITCH &row : kSwitches) {
        const VALUE_LIST values = read_profile_list(profile, row.key);
        for (u32 i = 0; i < std::min(values.num, MAX_MBSSID_NUM); i++) {
            sec_of(profile.pAd, i).*row.field = trimmed_number(values.at[i]) != 0;
            LOG(LOG_CFG, LOG_TRACE, row.line, VN, i, sec_of(profile.pAd, i).*row.field);
        }
    }
}

// --- RADIUS servers -------------------------------------------------------------------------------------------------
// A BSS has up to two RADIUS servers. The profile keys "RADIUS_Server", "RADIUS_Port" and "RADIUS_Key" may have several
// lines: line n contains the values for server n of all BSSs.
constexpr u32 SERVER_NUM = 2;

template <class Set>
static void for_each_line_and_value(const PROFILE &profile, const char *key, Set set)
{
    u16 offset = 0;
    for (u32 line = 0;
         VSMPGetKeyParameterWithOffset(key, profile.value, &offset, PROFILE_VALUE_SIZE, profile.text, KEEP_SPACES);
         line++) {
        const VALUE_LIST values = split_values(profile.value);
        for (u32 i = 0; i < std::min(values.num, MAX_MBSSID_NUM); i++)
            set(i, line, values.at[i]);
    }
}

static void read_radius_servers(const PROFILE &profile)
{
    for_each_line_and_value(profile, "RADIUS_Server", [&profile](u32 bss, u32 line, char *text) {
        u32 addr;
        text = skip_blanks(text);
        if (line >= SERVER_NUM || !vsinet_aton(text, &addr))
            return;
        LOG(LOG_CFG, LOG_TRACE, "IF(%s%d) ==> radius_ip(seq-%d)=%s\n", VN, bss, line, text);
        sec_of(profile.pAd, bss).radius_srv_info[line].radius_ip = addr;
    });
    for_each_line_and_value(profile, "RADIUS_Port", [&profile](u32 bss, u32 line, char *text) {
        if (line >= SERVER_NUM)
            return;
        RADIUS_SRV_INFO &server = sec_of(profile.pAd, bss).radius_srv_info[line];
        server.radius_port = u32(trimmed_number(text));
        LOG(LOG_CFG, LOG_TRACE, "IF(%s%d) ==> radius_port(seq-%d)=%d\n", VN, bss, line, server.radius_port);
    });
}

static void set_radius_server_key(const PROFILE &profile, u32 bss, u32 line, const char *text)
{
    if (line >= SERVER_NUM || !text[0])
        return;
    RADIUS_SRV_INFO &server = sec_of(profile.pAd, bss).radius_srv_info[line];
    server.radius_key_len = u8(std::min(std::strlen(text), sizeof server.radius_key));
    os_zero_mem(server.radius_key, sizeof server.radius_key);
    os_move_mem(server.radius_key, text, server.radius_key_len);
    LOG(LOG_CFG, LOG_TRACE, "IF(%s%d) ==> radius_key(seq-%d), len=%d\n", VN, bss, line, server.radius_key_len);
}

static void read_radius_server_keys(const PROFILE &profile)
{
    bool any = false;
    for_each_line_and_value(profile, "RADIUS_Key", [&](u32 bss, u32 line, const char *text) {
        set_radius_server_key(profile, bss, line, text);
        any = true;
    });
    if (any)
        return;
    for (u32 bss = 0; bss < MAX_MBSSID_NUM; bss++) {
        const KEY_NAME key("RADIUS_Key%d", bss + 1);
        u16 offset = 0;
        for (u32 line = 0;
             VSMPGetKeyParameterWithOffset(key, profile.value, &offset, PROFILE_VALUE_SIZE, profile.text, KEEP_SPACES);
             line++)
            set_radius_server_key(profile, bss, line, profile.value);
    }
}

// Counts the RADIUS servers of each BSS. If a BSS has only a second server, this server becomes the first.
static void count_and_compact_radius_servers(const PROFILE &profile)
{
    for (u32 bss = 0; bss < MAX_MBSSID_NUM; bss++) {
        SEC_CONFIG &sec = sec_of(profile.pAd, bss);
        sec.radius_srv_num = 0;
        for (RADIUS_SRV_INFO &server : sec.radius_srv_info) {
            if (!server.radius_ip)
                continue;
            RADIUS_SRV_INFO &place = sec.radius_srv_info[sec.radius_srv_num++];
            if (&place == &server)
                continue;
            os_move_mem(&place, &server, sizeof server);
            os_zero_mem(&server, sizeof server);
        }
    }
}

static void read_nas_ids(const PROFILE &profile)
{
    for (u32 i = 0; i < MAX_MBSSID_NUM; i++) {
        if (!read_profile_value(profile, KEY_NAME("NasId%d", i + 1), PROFILE_VALUE_SIZE, KEEP_SPACES))
            continue;
        SEC_CONFIG &sec = sec_of(profile.pAd, i);
        copy_dot1x_name(sec.NasId, sec.NasId_len, profile.value);
        LOG(LOG_CFG, LOG_TRACE, "IF(%s%d) ==> NAS-ID=%s, len=%d\n", VN, i, profile.value, sec.NasId_len);
    }
}

void ReadRadiusParameterFromFile(VSMP_ADAPTER *pAd, char *value, const char *text)
{
    const PROFILE profile{.pAd = pAd, .value = value, .text = text};
    read_own_ip_address(profile);
    read_dot1x_intervals(profile);
    read_dot1x_interface_names(profile);
    read_dot1x_flags(profile);
    read_radius_servers(profile);
    read_radius_server_keys(profile);
    count_and_compact_radius_servers(profile);
    read_nas_ids(profile);
}

// --- client links ---------------------------------------------------------------------------------------------------
static void read_link_wep_keys(const PROFILE &profile, u8 key)
{
    if (!read_profile_value(profile, KEY_NAME("ApCliKey%dType", key + 1), PROFILE_VALUE_SIZE, KEEP_SPACES))
        return;
    for (u32 link = 0; link < MAX_APCLI_NUM; link++)
        if (read_profile_value(profile, KEY_NAME(link ? "ApCliKey%dStr%d" : "ApCliKey%dStr", key + 1, link),
                               PROFILE_VALUE_SIZE, KEEP_SPACES))
            ParseWebKey(&profile.pAd->ApCfg.ApCliTab[link].wdev.SecConfig, profile.value, key, 0);
}

void ReadApcliSecParameterFromFile(VSMP_ADAPTER *pAd, char *value, const char *text)
{
    const PROFILE profile{.pAd = pAd, .value = value, .text = text};
    const auto sec = [pAd](u32 link) { return &pAd->ApCfg.ApCliTab[link].wdev.SecConfig; };

    const VALUE_LIST auth = read_profile_list(profile, "ApCliAuthMode");
    for (u32 i = 0; i < std::min(auth.num, MAX_APCLI_NUM); i++) {
        LOG_PIECE(LOG_CFG, LOG_TRACE, "I/F(apcli%d) ==> ", i);
        set_auth_mode_or_unknown(sec(i), auth.at[i]);
    }
    const VALUE_LIST ciphers = read_profile_list(profile, "ApCliEncrypType");
    for (u32 i = 0; i < std::min(ciphers.num, MAX_APCLI_NUM); i++) {
        LOG_PIECE(LOG_CFG, LOG_TRACE, "I/F(apcli%d) ==> ", i);
        set_cipher_or_unknown(sec(i), ciphers.at[i]);
    }

    bool is_too_long[MAX_APCLI_NUM] = {};
    for (u32 link = 0; link < MAX_APCLI_NUM; link++) // the profile keys of the second link end with a 1
        if (read_profile_value(profile, KEY_NAME(link ? "ApCliWPAPSK%d" : "ApCliWPAPSK", link), PASSPHRASE_SIZE,
                               KEEP_SPACES))
            is_too_long[link] = !store_profile_passphrase(*sec(link), value);

    const VALUE_LIST ids = read_profile_list(profile, "ApCliDefaultKeyID");
    for (u32 i = 0; i < std::min(ids.num, MAX_APCLI_NUM); i++) {
        sec(i)->DefaultKeyId = parse_default_key_id(ids.at[i]);
        LOG(LOG_CFG, LOG_TRACE, "I/F(apcli%d)) ==> DefaultKeyId=%d \n", i, sec(i)->DefaultKeyId);
    }
    for (u8 key = 0; key < 4; key++)
        read_link_wep_keys(profile, key);
    for (u32 link = 0; link < MAX_APCLI_NUM; link++)
        set_missing_security_modes(*sec(link), is_too_long[link], "apcli", link);
}
