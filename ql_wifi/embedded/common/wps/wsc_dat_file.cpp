// Updates the profile file when WPS has changed the settings of a BSS or client link. Replaces the lines of these
// settings, and keeps all other lines.
#include "ql_wifi/embedded/common/profile/profile_file.h"
#include "ql_wifi/embedded/common/profile/profile_keys.h"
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
    const APCLI_ENTRY *link; // the client link that has changed. Null: a BSS has changed
    const MBSS_ENTRY *bss;   // first BSS of the profile
    // num: number of BSSs in the profile. changed: index in the profile of the BSS or client link that has changed
    u32 num, changed;
    bool alone; // the card has only one BSS, and no client link has changed
    char wep_key_type[MAX_MBSSID_NUM + 1];
    char *out; // the new text. It may have up to PROFILE_TEXT_SIZE bytes
    u32 len;
    bool too_long;
};

void append_profile_text(REWRITE &w, const char *text, u32 len)
{
    if (len >= PROFILE_TEXT_SIZE - w.len) {
        w.too_long = true;
        return;
    }
    os_move_mem(w.out + w.len, text, len);
    w.len += len;
}
void append_profile_text(REWRITE &w, const char *text) { append_profile_text(w, text, u32(std::strlen(text))); }

// --- current settings, as the profile contains them ------------------------------------------------------------------
struct VALUE {
    char text[PASSPHRASE_LEN_MAX + 1];
};

template <class T>
VALUE format_profile_value(const char *format, T value)
{
    VALUE v;
    os_format(v.text, format, value);
    return v;
}

VALUE copy_profile_value(const char *text, u32 len)
{
    VALUE v;
    os_zero_mem(&v, sizeof v);
    os_move_mem(v.text, text, std::min(len, PASSPHRASE_LEN_MAX));
    return v;
}

const SEC_CONFIG &sec(const REWRITE &w, u32 i) { return (w.link ? w.link->wdev : w.bss[i].wdev).SecConfig; }
const WSC_CTRL &wsc(const REWRITE &w, u32 i) { return w.bss[i].WscControl; }

u32 ssid_len(const REWRITE &w, u32 i) { return w.link ? w.link->WantedSsidLen : w.bss[i].SsidLen; }
VALUE format_ssid(const REWRITE &w, u32 i)
{
    return copy_profile_value(w.link ? w.link->WantedSsid : w.bss[i].Ssid, ssid_len(w, i));
}
VALUE format_passphrase(const REWRITE &w, u32 i)
{
    return copy_profile_value(sec(w, i).PSK, u32(std::strlen(sec(w, i).PSK)));
}
VALUE format_auth_mode(const REWRITE &w, u32 i)
{
    const u32 mode = auth_mode_for_next_start(sec(w, i));
    if (mode & AKM_WEPAUTO) // AKM_WEPAUTO is set together with AKM_OPEN, and GetAuthModeStr() would return "OPEN"
        return format_profile_value("%s", "WEPAUTO");
    return format_profile_value("%s", GetAuthModeStr(mode));
}
VALUE format_cipher(const REWRITE &w, u32 i)
{
    const u32 cipher = cipher_for_next_start(sec(w, i));
    return format_profile_value("%s", GetEncryModeStr(cipher ? cipher : CIPHER_NONE));
}
VALUE format_no_mixed_cipher(const REWRITE &, u32) { return format_profile_value("%s", "NONE"); }
VALUE format_wsc_conf_mode(const REWRITE &w, u32 i) { return format_profile_value("%d", wsc(w, i).WscConfMode); }
VALUE format_wsc_conf_status(const REWRITE &w, u32 i) { return format_profile_value("%d", wsc(w, i).WscConfStatus); }
VALUE format_default_key_id(const REWRITE &w, u32 i)
{
    return format_profile_value("%d", wep_key_id_for_next_start(sec(w, i)) + 1);
}
VALUE wep_key_type(const REWRITE &w, u32 i) { return copy_profile_value(w.wep_key_type + i, 1); }

template <u8 key_idx>
VALUE format_wep_key(const REWRITE &w, u32 i)
{
    const SEC_WEP_KEY &key = wep_key_for_next_start(sec(w, i), key_idx);
    VALUE v;
    os_zero_mem(&v, sizeof v);
    write_hex_text({key.Key, key.KeyLen}, {v.text, PASSPHRASE_LEN_MAX});
    return v;
}

// --- profile lines of a BSS ------------------------------------------------------------------------------------------
enum : u8 {
    ADDED = 0x1, // the key is added to a profile that has no line for it
    // The values are free text. The profile may also have a separate line for each BSS, with the BSS's number behind
    // the key: "SSID2=..."
    TEXTS = 0x2,
    NAMED_ONLY = 0x4, // the list ends with the last BSS that has an SSID
    MAY_END_EMPTY = 0x8,
};

struct DAT_KEY {
    const char *key;
    VALUE (*value)(const REWRITE &, u32 bss);
    u8 flags;
};
static_assert(sizeof "WpaMixPairCipher=" + MAX_MBSSID_NUM * sizeof(VALUE) < PROFILE_LINE_MAX, "each list fits a line");
constexpr DAT_KEY kKeys[] = {
    {"SSID", format_ssid, ADDED | TEXTS | MAY_END_EMPTY},
    {"AuthMode", format_auth_mode, ADDED | NAMED_ONLY},
    {"EncrypType", format_cipher, ADDED},
    {"WpaMixPairCipher", format_no_mixed_cipher, 0}, // any value except "NONE" would override AuthMode and EncrypType
    {"WPAPSK", format_passphrase, ADDED | TEXTS},
    {"WscConfMode", format_wsc_conf_mode, 0},
    {"WscConfStatus", format_wsc_conf_status, ADDED},
    {"DefaultKeyID", format_default_key_id, 0},
};
// Additional profile keys of a BSS with WEP. The index is the BSS's default WEP key, from 0.
constexpr DAT_KEY kWepKeys[][3] = {
    {{"Key1Type", wep_key_type, ADDED},
     {"Key1Str", format_wep_key<0>, ADDED | TEXTS},
     {"DefaultKeyID", format_default_key_id, ADDED}},
    {{"Key2Type", wep_key_type, ADDED},
     {"Key2Str", format_wep_key<1>, ADDED | TEXTS},
     {"DefaultKeyID", format_default_key_id, ADDED}},
    {{"Key3Type", wep_key_type, ADDED},
     {"Key3Str", format_wep_key<2>, ADDED | TEXTS},
     {"DefaultKeyID", format_default_key_id, ADDED}},
    {{"Key4Type", wep_key_type, ADDED},
     {"Key4Str", format_wep_key<3>, ADDED | TEXTS},
     {"DefaultKeyID", format_default_key_id, ADDED}},
};

// True: the values can be written as one list. The profile parser splits a list at each ";" and skips empty values, so
// a text must not contain a ";" and must not be empty. Only SSIDs at the end of the list may be empty, and only the
// SSID of a card's only BSS may contain a ";".
bool can_write_values_as_list(const REWRITE &w, const DAT_KEY &row)
{
    const bool is_whole = row.value == format_ssid && w.alone;
    bool ended = false;
    for (u32 i = 0; i < w.num && row.flags & TEXTS; i++) {
        const VALUE v = row.value(w, i);
        const bool empty = !v.text[0];
        if ((empty && !(row.flags & MAY_END_EMPTY)) || (!empty && ended) || (std::strchr(v.text, ';') && !is_whole))
            return false;
        ended = empty;
    }
    return true;
}

// True: each value can be written on its own line. The profile parser reads an SSID in such a line only up to its first
// ";". Only the first SSID is checked, because a ";" is not allowed in any other SSID.
bool can_write_values_as_lines(const REWRITE &w, const DAT_KEY &row)
{
    return row.value != format_ssid || !std::strchr(format_ssid(w, 0).text, ';');
}

void append_value_list(REWRITE &w, const DAT_KEY &row)
{
    u32 num = w.num;
    while (row.flags & NAMED_ONLY && num > 0 && w.bss[num - 1].SsidLen == 0)
        num--;
    append_profile_text(w, row.key);
    append_profile_text(w, "=");
    for (u32 i = 0; i < num; i++) {
        append_profile_text(w, i ? ";" : "");
        append_profile_text(w, row.value(w, i).text);
    }
    append_profile_text(w, "\n");
}

void append_numbered_line(REWRITE &w, const DAT_KEY &row, u32 number)
{
    append_profile_text(w, row.key);
    append_profile_text(w, KEY_NAME("%d=", number));
    append_profile_text(w, row.value(w, number - 1).text);
    append_profile_text(w, "\n");
}

// Returns the BSS number behind the key of a profile line: 2 for "SSID2=...". Returns 0 for "SSID=...", which is a list
// for all BSSs, and w.num + 1 for a line with another key.
u32 bss_number_of_line(const REWRITE &w, const DAT_KEY &row, const char *line)
{
    const u32 len = u32(std::strlen(row.key)), none = w.num + 1;
    if (std::strncmp(line, row.key, len) != 0)
        return none;
    for (u32 number = 0; number <= (row.flags & TEXTS ? w.num : 0); number++) {
        const KEY_NAME end(number ? "%d=" : "=", number);
        if (std::strncmp(line + len, end, std::strlen(end)) == 0)
            return number;
    }
    return none;
}

// Copies the profile's text to w.out, with new values in the lines of one key. Leaves out a line of this key if it
// can't contain the new values. Adds missing lines at the end if the key has the flag ADDED.
void rewrite_profile_key(REWRITE &w, const DAT_KEY &row, const char *text, const char *keys_from)
{
    const bool as_list = can_write_values_as_list(w, row), as_line = can_write_values_as_lines(w, row);
    u32 seen = 0; // lines that were written. Bit 0: the list. Bit n: the line with number n
    w.len = 0;
    append_profile_text(w, text, u32(keys_from - text));
    append_profile_text(w, keys_from > text && keys_from[-1] != '\n' ? "\n" : "");
    for (const char *line = keys_from; *line;) {
        const u32 len = u32(std::strcspn(line, "\n")), number = bss_number_of_line(w, row, line);
        if (number > w.num) {
            append_profile_text(w, line, len);
            append_profile_text(w, "\n");
        } else if (number ? as_line : as_list) {
            number ? append_numbered_line(w, row, number) : append_value_list(w, row);
            seen |= 1u << number;
        }
        line += len + (line[len] == '\n');
    }
    if (!(row.flags & ADDED))
        return;
    const bool by_lines = as_line && (!as_list || seen > 1);
    if (!by_lines && !(seen & 1))
        append_value_list(w, row);
    for (u32 number = 1; by_lines && number <= w.num; number++)
        if (!(seen >> number & 1))
            append_numbered_line(w, row, number);
}

// --- settings of a client link ---------------------------------------------------------------------------------------
struct LINK_KEY {
    const char *key, *value;
    u32 places;       // bit n: element n of the key's list gets the value
    const char *none; // fills the elements before the new value if the old list is too short
};

bool set_profile_value(const char *key, const char *value, char *text, char *old)
{
    while (VSMPGetKeyParameter(key, old, PROFILE_VALUE_SIZE, text, KEEP_SPACES)) {
        if (std::strcmp(old, value) == 0)
            return true;
        remove_first_key_line(key, text);
    }
    return VSMPAddKeyParameter(key, value, PROFILE_VALUE_SIZE, text);
}

bool rewrite_link_value_list(const LINK_KEY &row, char *text, char *room)
{
    char *old[MAX_MBSSID_NUM];
    const bool found = VSMPGetKeyParameter(row.key, room, PROFILE_VALUE_SIZE, text, KEEP_SPACES);
    const u32 num = found ? std::min(split_text(room, ";", old), MAX_MBSSID_NUM) : 0;
    REWRITE list{.out = room + PROFILE_VALUE_SIZE};
    for (u32 i = 0; i < num || row.places >> i; i++) {
        append_profile_text(list, i ? ";" : "");
        append_profile_text(list, row.places >> i & 1 ? row.value : i < num ? old[i] : row.none);
    }
    list.out[list.len] = 0;
    return !list.len || set_profile_value(row.key, list.out, text, room);
}

// Writes a client link's settings to the profile. Also replaces BSSID and channel: the old BSSID may belong to the
// previous root access point, and a link scans only the channel of its band.
bool rewrite_link_settings(const REWRITE &w, char *text, char *room)
{
    const VALUE channel = format_profile_value("%d", w.link->wdev.channel),
                first_channel = format_profile_value("%d", w.bss[0].wdev.channel);
    const VALUE name = format_ssid(w, 0), mode = format_auth_mode(w, 0), key_cipher = format_cipher(w, 0);
    const u32 place = 1u << w.changed;
    u32 beside = 0; // bit n: BSS n is on the link's band
    for (u32 i = 0; i < w.num; i++)
        beside |= u32(HcGetBandByWdev(&w.bss[i].wdev) == HcGetBandByWdev(&w.link->wdev)) << i;
    const LINK_KEY keys[] = {
        {"Channel", channel.text, beside, first_channel.text},
        {"ApCliEnable", "1", place, "0"},
        {"ApCliSsid", name.text, place, "-- longer than any name can be --"},
        {"ApCliBssid", "00:00:00:00:00:00", place, "0"},
        {"ApCliAuthMode", mode.text, place, " "},
        {"ApCliEncrypType", key_cipher.text, place, " "},
    };
    const KEY_NAME passphrase_key(w.changed ? "ApCliWPAPSK%d" : "ApCliWPAPSK", w.changed);
    return std::ranges::all_of(keys, [&](const LINK_KEY &row) { return rewrite_link_value_list(row, text, room); }) &&
           set_profile_value(passphrase_key, sec(w, 0).PSK, text, room);
}

// --- the profile file ------------------------------------------------------------------------------------------------
const char *skip_profile_marker(const char *text)
{
    const char *marker = VSMPFindSection(text);
    const char *end = marker ? std::strchr(marker, '\n') : nullptr;
    return end ? end + 1 : marker ? marker + std::strlen(marker) : text;
}

bool is_printable_text(const VALUE &v, u32 len)
{
    return std::strlen(v.text) == len &&
           std::none_of(v.text, v.text + len, [](char c) { return u8(c) < ' ' || c == 127; });
}

// True: the SSIDs can be written to a profile. Another device may have chosen an SSID, and a line break in it could add
// any key to the profile. A ";" is only allowed in the SSID of a card's only BSS.
bool can_store_ssids(const REWRITE &w)
{
    for (u32 i = 0; i < w.num; i++)
        if (!is_printable_text(format_ssid(w, i), ssid_len(w, i)) ||
            (!w.alone && std::strchr(format_ssid(w, i).text, ';')))
            return false;
    return true;
}

// True: the profile can store the passphrases, and for a client link also the SSID. For a BSS, an SSID that can't be
// stored is no obstacle, because the new passphrase still protects the BSS.
bool can_update_profile(const REWRITE &w)
{
    for (u32 i = 0; i < w.num; i++)
        if (!is_printable_text(format_passphrase(w, i), u32(std::strlen(sec(w, i).PSK))))
            return false;
    return !w.link || can_store_ssids(w);
}

void read_wep_key_types(REWRITE &w, u8 key_idx, const char *text)
{
    char value[2 * MAX_MBSSID_NUM];
    std::fill_n(w.wep_key_type, MAX_MBSSID_NUM, '0');
    if (!VSMPGetKeyParameter(KEY_NAME("Key%dType", key_idx + 1), value, sizeof value, text, TRIM))
        return;
    u32 i = 0;
    for (const char *at = value; at && i < MAX_MBSSID_NUM; i++) {
        w.wep_key_type[i] = *at == '1' && i != w.changed ? '1' : '0';
        at = std::strchr(at, ';');
        at = at ? at + 1 : nullptr;
    }
}

bool rewrite_profile_text(REWRITE &w, char *text, char *other)
{
    if (w.link)
        return rewrite_link_settings(w, text, other);
    const auto apply = [&](std::span<const DAT_KEY> rows) {
        for (const DAT_KEY &row : rows) {
            if (row.value == format_ssid && !can_store_ssids(w)) {
                LOG(LOG_CFG, LOG_ERROR, "%s: a name does not fit into a profile, which keeps the old ones\n",
                    "WscWriteConfToDatFile");
                continue;
            }
            w.out = other;
            rewrite_profile_key(w, row, text, skip_profile_marker(text));
            if (w.too_long)
                return false;
            other[w.len] = 0;
            os_move_mem(text, other, w.len + 1);
        }
        return true;
    };
    const SEC_CONFIG &its = sec(w, w.changed);
    const u8 key_idx = wep_key_id_for_next_start(its);
    if (!apply(kKeys))
        return false;
    if (!(cipher_for_next_start(its) & CIPHER_WEP) || !wep_key_for_next_start(its, key_idx).KeyLen)
        return true;
    read_wep_key_types(w, key_idx, text);
    return apply(kWepKeys[key_idx]);
}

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
    REWRITE w{.link = link,
              .bss = &pAd->ApCfg.MBSSID[source.first_bss],
              .num = std::min<u32>(source.bss_num, pAd->ApCfg.BssidNum - source.first_bss),
              .changed = changed,
              .alone = pAd->ApCfg.BssidNum == 1 && !link};
    const SecretText text(pAd, PROFILE_TEXT_SIZE), other(pAd, PROFILE_TEXT_SIZE), old(pAd, PROFILE_TEXT_SIZE);
    if (!text || !other || !old)
        return;
    if (read_profile(source.path, text) != STATUS_OK) {
        LOG(LOG_CFG, LOG_ERROR, "-->1) %s: Error opening file %s\n", "WscWriteConfToDatFile", source.path);
        return;
    }
    os_move_mem(old, text, PROFILE_TEXT_SIZE);
    if (!text[0]) // keys are only read behind the marker "Default"
        os_format(std::span(+text, PROFILE_TEXT_SIZE), "Default\n");
    const bool is_whole = std::strlen(text) < PROFILE_TEXT_SIZE - 1;
    if (!can_update_profile(w))
        LOG(LOG_CFG, LOG_ERROR, "%s: a name or key does not fit into a profile\n", "WscWriteConfToDatFile");
    else if (!is_whole || !rewrite_profile_text(w, text, other))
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
