// Updates the profile file when WPS has changed the settings of a BSS or client link. Replaces the values of this BSS
// or link, and keeps all others.
#include "ql_wifi/embedded/common/profile/profile_file.h"
#include "ql_wifi/embedded/common/profile/profile_merge.h"
#include "ql_wifi/embedded/common/wps/wsc_config.h"
#include "ql_wifi/embedded/security/sec_cmm.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace {

struct REWRITE {
    char *text;  // the profile, in a buffer of PROFILE_TEXT_SIZE bytes
    char *room;  // ROOM_SIZE bytes for an old list of values and a new one
    u32 changed; // index in the profile of the BSS or client link that has changed
    u32 bss_num; // number of BSSs in the profile, which may have been edited since the card was opened
};
constexpr u32 ROOM_SIZE = 3 * PROFILE_VALUE_SIZE;

// --- settings as the profile contains them ---------------------------------------------------------------------------
struct VALUE {
    char text[PASSPHRASE_LEN_MAX + 1];
    operator const char *() const { return text; }
};

VALUE copy_ssid(const char *ssid, u32 len) // an SSID has no terminator
{
    VALUE v = {};
    os_move_mem(v.text, ssid, len);
    return v;
}

const char *auth_mode_text(const SEC_CONFIG &sec)
{
    const u32 mode = auth_mode_for_next_start(sec);
    // AKM_WEPAUTO is set together with AKM_OPEN, and GetAuthModeStr() would return "OPEN".
    return mode & AKM_WEPAUTO ? "WEPAUTO" : GetAuthModeStr(mode);
}

const char *cipher_text(const SEC_CONFIG &sec) { return GetEncryModeStr(cipher_for_next_start(sec)); }

// --- keys with a list of values --------------------------------------------------------------------------------------
struct LIST_KEY {
    const char *key, *value;
    u32 places;         // bit n: element n of the key's list gets the value. 0: the key stays as it is
    const char *filler; // fills the elements before the new value if the old list is too short
};

// Splits the list of a key into w.room, as the profile parser does. Returns the number of values.
u32 read_value_list(const REWRITE &w, const char *key, char *(&values)[MAX_MBSSID_NUM])
{
    const bool found = VSMPGetKeyParameter(key, w.room, PROFILE_VALUE_SIZE, w.text, KEEP_SPACES);
    return found ? std::min(split_text(w.room, ";", values), MAX_MBSSID_NUM) : 0;
}

bool replace_list_values(const REWRITE &w, const LIST_KEY &row)
{
    if (!row.places)
        return true;
    char *old[MAX_MBSSID_NUM];
    const u32 num = read_value_list(w, row.key, old);
    const std::span list(w.room + PROFILE_VALUE_SIZE, ROOM_SIZE - PROFILE_VALUE_SIZE);
    u32 len = 0;
    for (u32 i = 0; i < num || row.places >> i; i++) {
        const char *value = row.places >> i & 1 ? row.value : i < num ? old[i] : row.filler;
        len += os_format(list.subspan(len), i ? ";%s" : "%s", value);
    }
    return replace_key_value(row.key, list.data(), w.text);
}

// --- settings of a BSS -----------------------------------------------------------------------------------------------
enum Precedence { LINES_WIN, LIST_WINS };

// Replaces the SSID, the passphrase or a WEP key of the changed BSS. The profile has these texts in one list, or in a
// line for each BSS, such as "SSID2=...". If it has both, "wins" says which of them the profile parser reads. A list
// that can't contain the new text is replaced by lines.
bool replace_bss_text(const REWRITE &w, const char *key, const char *value, Precedence wins)
{
    const auto line_key = [key](u32 bss) {
        VALUE name;
        os_format(name.text, "%s%d", key, bss + 1);
        return name;
    };
    bool has_lines = false;
    for (u32 i = 0; i < w.bss_num; i++)
        has_lines |= profile_has_key(line_key(i), w.text);
    // If the profile has only one BSS, the parser takes the whole text as its SSID or WEP key.
    if (w.bss_num == 1 && wins == LINES_WIN && !has_lines)
        return replace_key_value(key, value, w.text);

    char *list[MAX_MBSSID_NUM];
    const u32 num = read_value_list(w, key, list);
    if (!has_lines || (wins == LIST_WINS && w.changed < num)) {
        if (w.changed <= num && !std::strchr(value, ';'))
            return replace_list_values(w, {key, value, 1u << w.changed, ""});
        for (u32 i = 0; i < num; i++)
            if (!replace_key_value(line_key(i), list[i], w.text))
                return false;
        remove_key_lines(key, w.text);
    }
    return replace_key_value(line_key(w.changed), value, w.text);
}

bool is_printable_text(const char *text, u32 len)
{
    return std::none_of(text, text + len, [](char c) { return u8(c) < ' ' || c == 127; });
}

// True: the SSID can be written to a profile. Another device may have chosen it, and a line break in it could add any
// key to the profile. may_have_semicolon: true for a card's only BSS. In any other SSID, the parser takes a ";" for the
// end.
bool can_store_ssid(const char *ssid, u32 len, bool may_have_semicolon)
{
    return len && is_printable_text(ssid, len) &&
           (may_have_semicolon || std::find(ssid, ssid + len, ';') == ssid + len);
}

bool rewrite_bss_ssid(const REWRITE &w, const MBSS_ENTRY &bss, bool is_only_bss)
{
    const VALUE ssid = copy_ssid(bss.Ssid, bss.SsidLen);
    if (!can_store_ssid(bss.Ssid, bss.SsidLen, is_only_bss)) {
        LOG(LOG_CFG, LOG_ERROR, "%s: a name does not fit into a profile, which keeps the old one\n",
            "WscWriteConfToDatFile");
        return true; // the caller still writes the other settings: without the new passphrase, the BSS could be open
    }
    if (std::strchr(ssid, ';')) // the parser reads the line "SSID1=..." only up to a ";"
        remove_key_lines("SSID1", w.text);
    return replace_bss_text(w, "SSID", ssid, LINES_WIN);
}

bool rewrite_bss_wep_key(const REWRITE &w, const SEC_CONFIG &sec)
{
    const u8 idx = wep_key_id_for_next_start(sec);
    const SEC_WEP_KEY &key = wep_key_for_next_start(sec, idx);
    if (!key.KeyLen)
        return true;
    VALUE digits = {};
    write_hex_text({key.Key, key.KeyLen}, digits.text);
    const KEY_NAME type("Key%dType", idx + 1), text("Key%dStr", idx + 1);
    return replace_list_values(w, {type, "0", 1u << w.changed, "0"}) && replace_bss_text(w, text, digits, LINES_WIN);
}

// Replaces the settings of one BSS. All other BSSs keep theirs, because the administrator may have edited the profile
// since the card was opened.
bool rewrite_bss_settings(const REWRITE &w, const MBSS_ENTRY &bss, bool is_only_bss)
{
    const SEC_CONFIG &sec = bss.wdev.SecConfig;
    const KEY_NAME conf_mode("%d", bss.WscControl.WscConfMode), conf_status("%d", bss.WscControl.WscConfStatus),
        key_id("%d", wep_key_id_for_next_start(sec) + 1);
    const bool uses_wep = cipher_for_next_start(sec) & CIPHER_WEP;
    const u32 place = 1u << w.changed;
    const auto place_if_found = [&](const char *key) { return profile_has_key(key, w.text) ? place : 0; };
    const LIST_KEY keys[] = {
        // The profile parser treats a BSS with the mode " " like a BSS without a value.
        {"AuthMode", auth_mode_text(sec), place, " "},
        {"EncrypType", cipher_text(sec), place, " "},
        // A value other than "NONE" would override AuthMode and EncrypType.
        {"WpaMixPairCipher", "NONE", place_if_found("WpaMixPairCipher"), "NONE"},
        {"WscConfMode", conf_mode, place_if_found("WscConfMode"), "0"},
        {"WscConfStatus", conf_status, place, "0"},
        {"DefaultKeyID", key_id, uses_wep ? place : place_if_found("DefaultKeyID"), "1"},
    };
    return rewrite_bss_ssid(w, bss, is_only_bss) &&
           std::ranges::all_of(keys, [&](const LIST_KEY &row) { return replace_list_values(w, row); }) &&
           (!sec.PSK[0] || replace_bss_text(w, "WPAPSK", sec.PSK, LIST_WINS)) &&
           (!uses_wep || rewrite_bss_wep_key(w, sec));
}

// --- settings of a client link ---------------------------------------------------------------------------------------
// Replaces the settings of a client link in the profile. Clears its BSSID, which may belong to the previous root access
// point. Also replaces the channel of the link's band, because the link searches for its root access point only there.
bool rewrite_link_settings(const REWRITE &w, VSMP_ADAPTER *pAd, const PROFILE_SOURCE &source, const APCLI_ENTRY &link)
{
    const SEC_CONFIG &sec = link.wdev.SecConfig;
    const VALUE ssid = copy_ssid(link.WantedSsid, link.WantedSsidLen);
    const KEY_NAME channel("%d", link.wdev.channel), first_channel("%d", pAd->ApCfg.MBSSID[0].wdev.channel);
    const u32 place = 1u << w.changed;
    u32 bsses_on_band = 0; // bit n: BSS n of the profile is on the link's band
    for (u32 i = source.first_bss; i < std::min<u32>(source.first_bss + source.bss_num, pAd->ApCfg.BssidNum); i++)
        bsses_on_band |= u32(HcGetBandByWdev(&pAd->ApCfg.MBSSID[i].wdev) == HcGetBandByWdev(&link.wdev))
                         << (i - source.first_bss);
    const LIST_KEY keys[] = {
        {"Channel", channel, bsses_on_band, first_channel},
        {"ApCliEnable", "1", place, "0"},
        {"ApCliSsid", ssid, place, "-- longer than any name can be --"},
        {"ApCliBssid", "00:00:00:00:00:00", place, "0"},
        {"ApCliAuthMode", auth_mode_text(sec), place, " "},
        {"ApCliEncrypType", cipher_text(sec), place, " "},
    };
    const KEY_NAME passphrase_key(w.changed ? "ApCliWPAPSK%d" : "ApCliWPAPSK", w.changed);
    return std::ranges::all_of(keys, [&](const LIST_KEY &row) { return replace_list_values(w, row); }) &&
           replace_key_value(passphrase_key, sec.PSK, w.text);
}

// --- the profile file ------------------------------------------------------------------------------------------------
const PROFILE_SOURCE *find_profile_of_bss(const VSMP_ADAPTER *pAd, u32 bss)
{
    for (const PROFILE_SOURCE &source : pAd->ProfileSource)
        if (source.path && bss >= source.first_bss && bss < u32(source.first_bss + source.bss_num))
            return &source;
    return nullptr;
}

void write_profile_settings(VSMP_ADAPTER *pAd, const PROFILE_SOURCE &source, u32 changed,
                            const APCLI_ENTRY *link = nullptr)
{
    const SecretText text(pAd, PROFILE_TEXT_SIZE), old(pAd, PROFILE_TEXT_SIZE), room(pAd, ROOM_SIZE);
    if (!text || !old || !room)
        return;
    if (read_profile(source.path, text) != STATUS_OK) {
        LOG(LOG_CFG, LOG_ERROR, "-->1) %s: Error opening file %s\n", "WscWriteConfToDatFile", source.path);
        return;
    }
    os_move_mem(old, text, PROFILE_TEXT_SIZE);
    if (!text[0]) // keys are only read behind the marker "Default"
        os_format(std::span(+text, PROFILE_TEXT_SIZE), "Default\n");
    const REWRITE w{.text = text, .room = room, .changed = changed, .bss_num = profile_bss_num(text)};
    if (!link && changed >= w.bss_num) // the administrator has removed the BSS from the profile
        return;
    const MBSS_ENTRY &bss = pAd->ApCfg.MBSSID[link ? 0 : source.first_bss + changed];
    const char *passphrase = (link ? link->wdev : bss.wdev).SecConfig.PSK;
    const bool is_storable = is_printable_text(passphrase, u32(std::strlen(passphrase))) &&
                             (!link || can_store_ssid(link->WantedSsid, link->WantedSsidLen, false));
    const bool is_only_bss = pAd->ApCfg.BssidNum == 1 && w.bss_num == 1;
    const bool is_whole = std::strlen(text) < PROFILE_TEXT_SIZE - 1;
    if (!is_storable)
        LOG(LOG_CFG, LOG_ERROR, "%s: a name or key does not fit into a profile\n", "WscWriteConfToDatFile");
    else if (!is_whole ||
             !(link ? rewrite_link_settings(w, pAd, source, *link) : rewrite_bss_settings(w, bss, is_only_bss)))
        LOG(LOG_CFG, LOG_ERROR, "%s: \"%s\" is too long\n", "WscWriteConfToDatFile", source.path);
    else if (write_profile(source.path, text) != STATUS_OK)
        // Restores the old text: the file may contain only a part of the new text. write_profile() logs a failure.
        ignore_failure(write_profile(source.path, old));
}

// Writes the settings of a client link to the profile. If each band has its own profile, each profile has one client
// link.
void write_link_settings_to_profile(VSMP_ADAPTER *pAd, u32 idx)
{
    const bool by_band = pAd->ProfileSource[1].path;
    write_profile_settings(pAd, pAd->ProfileSource[by_band ? idx : 0], by_band ? 0 : idx, &pAd->ApCfg.ApCliTab[idx]);
}

} // namespace

static u32 take_next_changed_interface(VSMP_ADAPTER *pAd)
{
    const BhOff off;
    const u32 waiting = pAd->WriteWscCfgToDatFile;
    pAd->WriteWscCfgToDatFile = waiting & (waiting - 1);
    return u32(std::countr_zero(waiting));
}

void WscWriteConfToDatFile(VSMP_ADAPTER *pAd)
{
    const u32 bss = take_next_changed_interface(pAd);
    LOG(LOG_CFG, LOG_TRACE, "-----> WscWriteConfToDatFile(CurOpMode = %d)\n", 0);
    const bool is_link = bss >= WSC_PROFILE_FIRST_LINK;
    const PROFILE_SOURCE *source = find_profile_of_bss(pAd, bss);
    if (!is_link && (!source || bss >= pAd->ApCfg.BssidNum)) {
        LOG(LOG_CFG, LOG_TRACE, "<----- WscWriteConfToDatFile (wrong apidx = %d)\n", bss);
        return;
    }
    if (is_link)
        write_link_settings_to_profile(pAd, bss - WSC_PROFILE_FIRST_LINK);
    else
        write_profile_settings(pAd, *source, bss - source->first_bss);
    LOG(LOG_CFG, LOG_TRACE, "<----- WscWriteConfToDatFile\n");
}
