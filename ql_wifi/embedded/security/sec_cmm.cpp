#include "ql_wifi/embedded/security/sec_cmm.h"

#include "ql_wifi/embedded/common/commands/request_target.h"
#include "ql_wifi/embedded/common/wps/wsc_config.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/private_commands.h"

#include <algorithm>
#include <cstring>

// --- keywords of modes and ciphers -------------------------------------------------------------------------------
struct KEYWORD {
    const char *text;
    u32 auth_mode, cipher; // auth_mode is 0 if the keyword is no mode, and cipher is 0 if it is no cipher
};
static constexpr KEYWORD kKeywords[] = {
    {"OPEN", AKM_OPEN, 0},
    {"SHARED", AKM_SHARED, 0},
    {"WEPAUTO", AKM_OPEN | AKM_WEPAUTO, 0},
    {"WPA", AKM_WPA, 0},
    {"WPAPSK", AKM_WPAPSK, 0},
    {"WPANONE", AKM_WPANONE, 0},
    {"WPA2", AKM_WPA2, 0},
    {"WPA2PSK", AKM_WPA2PSK, 0},
    {"WPA1WPA2", AKM_WPA1WPA2, 0},
    {"WPAPSKWPA2PSK", AKM_WPAPSKWPA2PSK, 0},
    {"NONE", 0, CIPHER_NONE},
    {"WEP", 0, CIPHER_WEP},
    {"TKIP", 0, CIPHER_TKIP},
    {"AES", 0, CIPHER_CCMP128},
    {"CCMP128", 0, CIPHER_CCMP128},
    {"CCMP256", 0, CIPHER_CCMP256},
    {"GCMP128", 0, CIPHER_GCMP128},
    {"GCMP256", 0, CIPHER_GCMP256},
    {"TKIPAES", 0, CIPHER_TKIPCCMP128},
    {"TKIPCCMP128", 0, CIPHER_TKIPCCMP128},
    {"WPA_AES_WPA2_TKIPAES", AKM_WPAPSKWPA2PSK, CIPHER_TKIPCCMP128},
    {"WPA_AES_WPA2_TKIP", AKM_WPAPSKWPA2PSK, CIPHER_TKIPCCMP128},
    {"WPA_TKIP_WPA2_AES", AKM_WPAPSKWPA2PSK, CIPHER_TKIPCCMP128},
    {"WPA_TKIP_WPA2_TKIPAES", AKM_WPAPSKWPA2PSK, CIPHER_TKIPCCMP128},
    {"WPA_TKIPAES_WPA2_AES", AKM_WPAPSKWPA2PSK, CIPHER_TKIPCCMP128},
    {"WPA_TKIPAES_WPA2_TKIPAES", AKM_WPAPSKWPA2PSK, CIPHER_TKIPCCMP128},
    {"WPA_TKIPAES_WPA2_TKIP", AKM_WPAPSKWPA2PSK, CIPHER_TKIPCCMP128},
};

static char upper(char c) { return c >= 'a' && c <= 'z' ? char(c - 'a' + 'A') : c; }

// True: the text is the keyword, in upper or lower case, with or without blanks around it. A carriage return counts as
// a blank, because a settings file may have CR LF line ends.
static bool matches_keyword(const char *text, const char *keyword)
{
    constexpr const char *blanks = " \t\r";
    text += std::strspn(text, blanks);
    for (; *keyword; text++, keyword++)
        if (upper(*text) != *keyword)
            return false;
    return text[std::strspn(text, blanks)] == 0;
}

static u32 value_of_security_keyword(const char *text, u32 KEYWORD::*kind)
{
    for (const KEYWORD &keyword : kKeywords)
        if (keyword.*kind && matches_keyword(text, keyword.text))
            return keyword.*kind;
    return 0;
}

struct KEYWORD_SETTING {
    u32 KEYWORD::*kind;
    const char *caller, *setting, *field; // names for the log
};
static constexpr KEYWORD_SETTING kAuthMode{&KEYWORD::auth_mode, "SetWdevAuthMode", "AuthMode", "AuthMode"};
static constexpr KEYWORD_SETTING kCipher{&KEYWORD::cipher, "SetWdevEncrypMode", "EncrypType", "PairwiseCipher"};

// Stores the value of a keyword. False: the text is no keyword of this setting, and "stored" keeps its value.
static bool parse_security_keyword(const char *text, u32 *stored, const KEYWORD_SETTING &row)
{
    const u32 value = value_of_security_keyword(text, row.kind);
    if (value)
        *stored = value;
    else
        LOG(LOG_CFG, LOG_ERROR, "%s:: Not support (%s=%s, len=%d)\n", row.caller, row.setting, text, std::strlen(text));
    LOG(LOG_CFG, LOG_TRACE, "%s::%s=0x%x\n", row.caller, row.field, *stored);
    return value != 0;
}
bool parse_auth_mode(const char *text, u32 *stored) { return parse_security_keyword(text, stored, kAuthMode); }
bool parse_cipher(const char *text, u32 *stored) { return parse_security_keyword(text, stored, kCipher); }

bool is_mixed_cipher_none(const char *text) { return matches_keyword(text, "NONE"); }

// SetWdevAuthMode() and SetWdevEncrypMode() change the setting at once. They also discard the value that was configured
// for the next start.
bool SetWdevAuthMode(SEC_CONFIG *sec, const char *text)
{
    if (!parse_auth_mode(text, &sec->AuthMode))
        return false;
    sec->NextAuthMode = 0;
    return true;
}

bool SetWdevEncrypMode(SEC_CONFIG *sec, const char *text)
{
    if (!parse_cipher(text, &sec->PairwiseCipher))
        return false;
    sec->NextCipher = 0;
    sec->GroupCipher = 0; // for a BSS, APSecInit() sets the group cipher at the next start
    return true;
}

static u32 configured_auth_mode(const SEC_CONFIG &sec)
{
    const u32 typed = sec.NextAuthMode ? sec.NextAuthMode : sec.AuthMode;
    return typed ? typed : u32(AKM_OPEN);
}
static u32 configured_cipher(const SEC_CONFIG &sec)
{
    const u32 typed = sec.NextCipher ? sec.NextCipher : sec.PairwiseCipher;
    return typed ? typed : u32(CIPHER_NONE);
}
static bool is_wpa_cipher(u32 cipher) { return cipher & ~(CIPHER_NONE | CIPHER_WEP); }

// Returns the AuthMode for the next start. A WPA cipher together with a mode without WPA gives WPA2PSK: an
// administrator who configures such a cipher wants a protected network.
u32 auth_mode_for_next_start(const SEC_CONFIG &sec)
{
    const u32 typed = configured_auth_mode(sec);
    if (typed & ~(AKM_OPEN | AKM_SHARED | AKM_WEPAUTO))
        return typed;
    return is_wpa_cipher(configured_cipher(sec)) ? u32(AKM_WPA2PSK) : typed;
}

// Returns the cipher for the next start. A WPA mode without a WPA cipher gets AES (CCMP): otherwise no station could
// associate.
u32 cipher_for_next_start(const SEC_CONFIG &sec)
{
    const u32 typed = configured_cipher(sec);
    return configured_auth_mode(sec) & AKM_KIND_WPA && !is_wpa_cipher(typed) ? u32(CIPHER_CCMP128) : typed;
}

// Puts the configured mode and cipher in use, after adapting them to each other. If a value had to be adapted, the
// configured value stays in NextAuthMode or NextCipher: it may fit again when the other setting changes.
void apply_next_auth_mode_and_cipher(SEC_CONFIG *sec)
{
    const u32 mode = configured_auth_mode(*sec), cipher = configured_cipher(*sec);
    const u32 new_mode = auth_mode_for_next_start(*sec), new_cipher = cipher_for_next_start(*sec);
    sec->AuthMode = new_mode;
    sec->PairwiseCipher = new_cipher;
    sec->NextAuthMode = new_mode == mode ? 0 : mode;
    sec->NextCipher = new_cipher == cipher ? 0 : cipher;
}

// --- names for the log, and numbers in ioctls ----------------------------------------------------------------------
constexpr u32 NO_OLD_NUMBER = ~0u;

// A row matches an AuthMode or cipher that contains all bits of the row. If "any" is true, one of these bits is enough.
// The first matching row is used.
struct MODE_NAME {
    u32 bits;
    const char *name;
    u32 old_number = NO_OLD_NUMBER;
    bool any = false;
};

template <std::size_t N>
static const MODE_NAME *find_security_mode_name(const MODE_NAME (&names)[N], u32 bits)
{
    const auto matches = [bits](const MODE_NAME &row) {
        return row.any ? (bits & row.bits) != 0 : (bits & row.bits) == row.bits;
    };
    const MODE_NAME *row = std::find_if(std::begin(names), std::end(names), matches);
    return row == std::end(names) ? nullptr : row;
}

static constexpr MODE_NAME kAuthNames[] = {
    {AKM_OPEN, "OPEN", 0},       {AKM_SHARED, "SHARED", 1},     {AKM_WEPAUTO, "WEPAUTO", 2},
    {AKM_WPANONE, "WPANONE", 5}, {AKM_WPA1WPA2, "WPA1WPA2", 8}, {AKM_WPAPSKWPA2PSK, "WPAPSKWPA2PSK", 9},
    {AKM_WPA, "WPA", 3},         {AKM_WPAPSK, "WPAPSK", 4},     {AKM_WPA2, "WPA2", 6},
    {AKM_WPA2PSK, "WPA2PSK", 7},
};
static constexpr MODE_NAME kCipherNames[] = {
    {CIPHER_NONE, "NONE", 1},    {CIPHER_WEP, "WEP", 0, true}, {CIPHER_TKIPCCMP128, "TKIPAES", 11},
    {CIPHER_TKIP, "TKIP", 4},    {CIPHER_CCMP128, "AES", 6},   {CIPHER_CCMP256, "CCMP256"},
    {CIPHER_GCMP128, "GCMP128"}, {CIPHER_GCMP256, "GCMP256"},
};

const char *GetAuthModeStr(u32 auth_mode)
{
    const MODE_NAME *row = find_security_mode_name(kAuthNames, auth_mode);
    return row ? row->name : "UNKNOW";
}

const char *GetEncryModeStr(u32 cipher)
{
    const MODE_NAME *row = find_security_mode_name(kCipherNames, cipher);
    return row ? row->name : "UNKNOW";
}

u32 SecAuthModeNewToOld(u32 auth_mode)
{
    const MODE_NAME *row = find_security_mode_name(kAuthNames, auth_mode);
    return row ? row->old_number : 0;
}

u32 SecAuthModeOldToNew(u32 old_mode_number)
{
    for (const MODE_NAME &row : kAuthNames)
        if (row.old_number == old_mode_number)
            return row.bits;
    return 0;
}

u32 SecEncryModeOldToNew(u32 old_mode_number)
{
    for (const MODE_NAME &row : kCipherNames)
        if (row.old_number == old_mode_number && old_mode_number != NO_OLD_NUMBER)
            return row.bits;
    return 0;
}

// --- WEP keys and passphrases ----------------------------------------------------------------------------------------
static bool parse_wep_key(const char *text, u8 len, SEC_WEP_KEY *key)
{
    if (len == 0)
        len = u8(std::min<std::size_t>(std::strlen(text), 0xFF));
    const bool hex = len == 10 || len == 26 || len == 32;
    if (!hex && len != 5 && len != 13 && len != 16) {
        LOG(LOG_CFG, LOG_TRACE, "%s: no key of this length\n", "ParseWebKey");
        return false;
    }
    if (hex && !starts_with_hex_digits(text, len))
        return false;

    os_zero_mem(key, sizeof *key);
    key->KeyLen = hex ? len / 2 : len;
    if (hex)
        AtoH(text, key->Key, key->KeyLen);
    else
        os_move_mem(key->Key, text, key->KeyLen);
    return true;
}

bool ParseWebKey(SEC_CONFIG *sec, const char *text, u8 key_idx, u8 len)
{
    const u32 idx = key_idx % std::size(sec->WepKey);
    if (!parse_wep_key(text, len, &sec->WepKey[idx]))
        return false;
    os_zero_mem(&sec->NextWepKey[idx], sizeof sec->NextWepKey[idx]);
    LOG(LOG_CFG, LOG_TRACE, "%s::(KeyIdx=%d, Alg=0x%x)\n", __func__, key_idx, sec->PairwiseCipher);
    return true;
}

const SEC_WEP_KEY &wep_key_for_next_start(const SEC_CONFIG &sec, u32 idx)
{
    const SEC_WEP_KEY &next = sec.NextWepKey[idx % std::size(sec.NextWepKey)];
    return next.KeyLen ? next : sec.WepKey[idx % std::size(sec.WepKey)];
}

u8 wep_key_id_for_next_start(const SEC_CONFIG &sec)
{
    return sec.NextDefaultKey ? sec.NextDefaultKey - 1 : sec.DefaultKeyId;
}

void apply_next_wep_keys(SEC_CONFIG *sec)
{
    for (u32 i = 0; i < std::size(sec->WepKey); i++)
        sec->WepKey[i] = wep_key_for_next_start(*sec, i);
    sec->DefaultKeyId = wep_key_id_for_next_start(*sec);
    os_zero_mem(sec->NextWepKey, sizeof sec->NextWepKey);
    sec->NextDefaultKey = 0;
}

bool store_or_clear_passphrase(SEC_CONFIG *sec, const char *text)
{
    os_zero_mem(sec->PSK, sizeof sec->PSK);
    const std::size_t len = std::strlen(text);
    if (len > PASSPHRASE_LEN_MAX)
        return false;
    os_move_mem(sec->PSK, text, u32(len));
    return true;
}

// --- commands --------------------------------------------------------------------------------------------------------
// Returns the security settings of the interface that the command is for, or null. shown: the command's argument for
// the log, or an empty text if the argument is secret.
static SEC_CONFIG *security_config_of_request(VSMP_ADAPTER *pAd, const char *handler, const char *shown)
{
    SEC_CONFIG *sec = pAd->OS_Handle->pSecConfig;
    if (!sec)
        LOG(LOG_CFG, LOG_OFF, "%s:: pSecConfig == NULL, arg=%s\n", handler, shown);
    return sec;
}

// True: the command is for a running BSS. A new mode or cipher must then wait for the next start, because stations rely
// on the mode and cipher in the beacons.
static bool is_bss_of_request_running(VSMP_ADAPTER *pAd)
{
    const MBSS_ENTRY *bss = bss_of_request(pAd);
    return bss && bss->wdev.bss_info_argument.State >= BSS_INFO_STATE_ACTIVE;
}

// True: the command is for a running BSS or an associated client link. New WEP keys must then wait, because the peers
// still use the old keys.
static bool is_interface_of_request_active(VSMP_ADAPTER *pAd)
{
    const APCLI_ENTRY *link = link_of_request(pAd);
    return link ? link->bValid : is_bss_of_request_running(pAd);
}

bool Set_SecAuthMode_Proc(VSMP_ADAPTER *pAd, char *arg)
{
    SEC_CONFIG *sec = security_config_of_request(pAd, __func__, arg);
    return sec &&
           (is_bss_of_request_running(pAd) ? parse_auth_mode(arg, &sec->NextAuthMode) : SetWdevAuthMode(sec, arg));
}

bool Set_SecEncrypType_Proc(VSMP_ADAPTER *pAd, char *arg)
{
    SEC_CONFIG *sec = security_config_of_request(pAd, __func__, arg);
    return sec && (is_bss_of_request_running(pAd) ? parse_cipher(arg, &sec->NextCipher) : SetWdevEncrypMode(sec, arg));
}

static bool Set_SecDefaultKeyID_Proc(VSMP_ADAPTER *pAd, char *arg)
{
    SEC_CONFIG *sec = security_config_of_request(pAd, __func__, arg);
    const s32 id = os_str_tol(arg, nullptr, 10);
    if (!sec || id < 1 || id > 4)
        return false;
    sec->NextDefaultKey = u8(id);
    if (!is_interface_of_request_active(pAd)) {
        sec->DefaultKeyId = u8(id - 1);
        sec->NextDefaultKey = 0;
    }
    LOG(LOG_CFG, LOG_TRACE, "%s ==> DefaultKeyId=%d \n", __func__, id - 1);
    return true;
}

template <u8 key_idx>
static bool Set_SecWEPKey_Proc(VSMP_ADAPTER *pAd, char *arg)
{
    SEC_CONFIG *sec = security_config_of_request(pAd, __func__, "");
    if (!sec)
        return false;
    LOG(LOG_CFG, LOG_TRACE, "%s::(KeyIdx=%d)\n", __func__, key_idx);
    return is_interface_of_request_active(pAd) ? parse_wep_key(arg, 0, &sec->NextWepKey[key_idx])
                                               : ParseWebKey(sec, arg, key_idx, 0);
}
static constexpr PRIV_CMD_PROC Set_SecKey1_Proc = Set_SecWEPKey_Proc<0>;
static constexpr PRIV_CMD_PROC Set_SecKey2_Proc = Set_SecWEPKey_Proc<1>;
static constexpr PRIV_CMD_PROC Set_SecKey3_Proc = Set_SecWEPKey_Proc<2>;
static constexpr PRIV_CMD_PROC Set_SecKey4_Proc = Set_SecWEPKey_Proc<3>;

// True: the text has 8 to 63 characters, or is a key of 64 hexadecimal digits, or is empty, which stands for no
// passphrase. With any other text no station could associate.
bool is_passphrase_psk_or_empty(const char *text, std::size_t len)
{
    return len == 0 || (len >= PASSPHRASE_LEN_MIN && len < PASSPHRASE_LEN_MAX) ||
           (len == PASSPHRASE_LEN_MAX && starts_with_hex_digits(text, PASSPHRASE_LEN_MAX));
}

bool Set_SecWPAPSK_Proc(VSMP_ADAPTER *pAd, char *arg)
{
    SEC_CONFIG *sec = security_config_of_request(pAd, __func__, "");
    const std::size_t len = std::strlen(arg);
    if (!sec)
        return false;
    if (!is_passphrase_psk_or_empty(arg, len)) {
        LOG(LOG_CFG, LOG_ERROR, "WPAPSK: a passphrase has 8 to 63 characters, a key 64 hexadecimal digits\n");
        return false;
    }
    store_or_clear_passphrase(sec, arg);
    if (WSC_CTRL *wsc = is_bss_of_request_running(pAd) ? nullptr : wsc_of_request(pAd))
        set_wps_passphrase(wsc, arg);
    LOG(LOG_CFG, LOG_TRACE, "%s::(len=%d)\n", __func__, len);
    return true;
}

static constexpr PRIV_CMD_ENTRY kSet[] = {
    {"AuthMode", Set_SecAuthMode_Proc},
    {"EncrypType", Set_SecEncrypType_Proc},
    {"DefaultKeyID", Set_SecDefaultKeyID_Proc},
    {"Key1", Set_SecKey1_Proc},
    {"Key2", Set_SecKey2_Proc},
    {"Key3", Set_SecKey3_Proc},
    {"Key4", Set_SecKey4_Proc},
    {"WPAPSK", Set_SecWPAPSK_Proc},
    {"ApCliAuthMode", Set_SecAuthMode_Proc, CMD_FOR_LINK},
    {"ApCliEncrypType", Set_SecEncrypType_Proc, CMD_FOR_LINK},
    {"ApCliDefaultKeyID", Set_SecDefaultKeyID_Proc, CMD_FOR_LINK},
    {"ApCliKey1", Set_SecKey1_Proc, CMD_FOR_LINK},
    {"ApCliKey2", Set_SecKey2_Proc, CMD_FOR_LINK},
    {"ApCliKey3", Set_SecKey3_Proc, CMD_FOR_LINK},
    {"ApCliKey4", Set_SecKey4_Proc, CMD_FOR_LINK},
    {"ApCliWPAPSK", Set_SecWPAPSK_Proc, CMD_FOR_LINK},
};
const COMMAND_FILE sec_cmds{.set = kSet};
