#include "ql_wifi/embedded/common/profile/profile_merge.h"

#include "ql_wifi/embedded/common/profile/profile_text.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/adapter_flags.h"
#include "ql_wifi/records/hdev.h"

#include <algorithm>
#include <cstring>
#include <string_view>

namespace {

enum : u32 { FILE_5G = 0, FILE_2G = 1, FILE_NUM = 2 };
constexpr u32 kFiles[] = {FILE_5G, FILE_2G};

struct MERGE {
    const BAND_PROFILES *from;
    char *out;                      // the merged text; begins as a copy of the 5 GHz text
    bool failed;                    // true: a line or the whole text did not fit
    char value[PROFILE_VALUE_SIZE]; // value that was read last from a file
    char line[PROFILE_VALUE_SIZE];  // value of the line that is being built
    u32 len;
};

// A list in one of the two files may have fewer values than BSSs, but the merged list needs a value for each BSS. This
// enum selects the missing values: those that the BSSs would have if the driver read only this file.
enum ListExtension : u8 {
    NO_EXTENSION, // BSSs behind the end of the list get MERGE_RULE::filler, or the last value if the filler is null
    EXTEND_SINGLE_VALUE, // a single value applies to all BSSs; a list with more values is handled like NO_EXTENSION
    EXTEND_FIRST_VALUE,  // BSSs behind the end of the list get the first value
};

struct MERGE_RULE {
    const char *key;
    void (*apply)(MERGE &, const MERGE_RULE &);
    const char *filler = nullptr; // value for BSSs behind the end of a list; null: the last value is repeated
    u8 trim = TRIM;               // TRIM: spaces in front of a list are skipped
    u8 first = 1;                 // if the key contains the number of a BSS, such as "SSID%d": number of the first BSS
    const char *list = nullptr;   // key without a number, such as "SSID": contains a list, or the first BSS's value
    ListExtension list_extension = NO_EXTENSION;
    bool may_have_semicolon = false; // true: in a file with one BSS, the value may contain a ";"

    // Value for the BSSs of a file that lacks the key: the driver's default for this key. Null: `filler` is used.
    const char *if_key_missing = nullptr;
    const char *if_key_missing_2g = nullptr; // default for a 2.4 GHz file without the key; null: if_key_missing applies
};

// --- reading and writing ---------------------------------------------------------------------------------------
bool read_file_value(MERGE &merge, u32 file, const char *key, u8 trim, u32 nth = 0)
{
    u16 offset = 0;
    for (u32 i = 0; i <= nth; i++)
        if (!VSMPGetKeyParameterWithOffset(key, merge.value, &offset, sizeof merge.value, merge.from->text[file], trim))
            return false;
    return true;
}

void begin_line(MERGE &merge) { merge.line[merge.len = 0] = 0; }

void append_to_line(MERGE &merge, const char *text)
{
    const u32 len = u32(std::strlen(text));
    if (len >= sizeof merge.line - merge.len) {
        merge.failed = true;
        return;
    }
    os_move_mem(merge.line + merge.len, text, len + 1);
    merge.len += len;
}

// False: the line is so long that its end would be lost when the profile is read.
bool fits_a_line(const MERGE &merge, const char *key) { return std::strlen(key) + 1 + merge.len <= PROFILE_LINE_MAX; }

// Removes all lines of the key, then appends the new line. The 5 GHz file may contain the key twice, and a remaining
// line would be read in place of the new one.
void write_merged_line(MERGE &merge, const char *key)
{
    remove_key_lines(key, merge.out);
    if (!fits_a_line(merge, key) || !VSMPSetKeyParameter(key, merge.line, sizeof merge.line, merge.out))
        merge.failed = true;
}

void append_merged_line(MERGE &merge, const char *key)
{
    if (!fits_a_line(merge, key) || !VSMPAddKeyParameter(key, merge.line, sizeof merge.line, merge.out))
        merge.failed = true;
}

void write_merged_value(MERGE &merge, const char *key)
{
    begin_line(merge);
    append_to_line(merge, merge.value);
    write_merged_line(merge, key);
}

// Writes merge.value to the merged text, as the value of the key. If there is no value (found is false), removes the
// key: a line such as NasId3 may have been copied from the 5 GHz file, although BSS 3 of the merged text is on 2.4 GHz.
void write_or_remove_key(MERGE &merge, const char *key, bool found)
{
    if (found)
        write_merged_value(merge, key);
    else
        remove_key_lines(key, merge.out);
}

// --- one value for the card ------------------------------------------------------------------------------------
template <u32 File>
void copy_from_file(MERGE &merge, const MERGE_RULE &rule)
{
    if (read_file_value(merge, File, rule.key, KEEP_SPACES))
        write_merged_value(merge, rule.key);
}

// Copies the value from the 2.4 GHz file if the 5 GHz file doesn't have the key.
void copy_from_either_file(MERGE &merge, const MERGE_RULE &rule)
{
    if (!profile_has_key(rule.key, merge.from->text[FILE_5G]))
        copy_from_file<FILE_2G>(merge, rule);
}

void write_bss_count(MERGE &merge, const MERGE_RULE &rule)
{
    begin_line(merge);
    append_to_line(merge, KEY_NAME("%d", merge.from->bss_num[FILE_5G] + merge.from->bss_num[FILE_2G]));
    write_merged_line(merge, rule.key);
}

void write_key_as_enabled(MERGE &merge, const MERGE_RULE &rule)
{
    begin_line(merge);
    append_to_line(merge, "1");
    write_merged_line(merge, rule.key);
}

// --- lists -----------------------------------------------------------------------------------------------------
using Values = char *[MAX_MBSSID_NUM];

u32 read_value_list(MERGE &merge, u32 file, const char *key, u8 trim, Values &values, u32 nth = 0)
{
    return read_file_value(merge, file, key, trim, nth) ? std::min(split_text(merge.value, ";", values), MAX_MBSSID_NUM)
                                                        : 0;
}

const char *value_if_key_missing(const MERGE_RULE &rule, u32 file)
{
    if (file == FILE_2G && rule.if_key_missing_2g)
        return rule.if_key_missing_2g;
    return rule.if_key_missing ? rule.if_key_missing : rule.filler;
}

const char *value_beyond_list(const MERGE_RULE &rule, const Values &values, u32 num)
{
    if (rule.list_extension == EXTEND_FIRST_VALUE || (rule.list_extension == EXTEND_SINGLE_VALUE && num == 1))
        return values[0];
    return rule.filler ? rule.filler : values[num - 1];
}

// Appends exactly "count" values from the list of one file to the merged list: cuts a longer list, and fills up a
// shorter one. Otherwise, the values of the second file would be at wrong positions.
void append_bss_value_list(MERGE &merge, u32 file, const MERGE_RULE &rule, u32 count, u32 nth = 0)
{
    Values values;
    const u32 num = read_value_list(merge, file, rule.key, rule.trim, values, nth);
    const char *rest = num ? value_beyond_list(rule, values, num) : value_if_key_missing(rule, file);
    for (u32 i = 0; i < count; i++) {
        if (merge.len)
            append_to_line(merge, ";");
        append_to_line(merge, i < num ? values[i] : rest);
    }
}

bool either_file_has_key(const MERGE &merge, const char *key)
{
    return profile_has_key(key, merge.from->text[FILE_5G]) || profile_has_key(key, merge.from->text[FILE_2G]);
}

void write_merged_list(MERGE &merge, const MERGE_RULE &rule, const u8 (&count)[FILE_NUM], const char *end = "")
{
    // If neither file has the key, the line is only needed when the two bands have different defaults.
    const bool same_default_in_both_files = !rule.if_key_missing_2g;
    if (same_default_in_both_files && !either_file_has_key(merge, rule.key))
        return;
    begin_line(merge);
    for (u32 file : kFiles)
        append_bss_value_list(merge, file, rule, count[file]);
    // The reader skips spaces at the beginning. If the first value were a space, it would be lost, and each BSS would
    // get the value of the next BSS.
    if (rule.trim == TRIM && merge.line[0] == ' ')
        merge.line[0] = '0';
    append_to_line(merge, end);
    write_merged_line(merge, rule.key);
}

void write_value_per_bss(MERGE &merge, const MERGE_RULE &rule) { write_merged_list(merge, rule, merge.from->bss_num); }
void write_value_per_band(MERGE &merge, const MERGE_RULE &rule) { write_merged_list(merge, rule, {1, 1}); }
void write_terminated_list_per_bss(MERGE &merge, const MERGE_RULE &rule)
{
    write_merged_list(merge, rule, merge.from->bss_num, ";");
}

void write_wireless_modes(MERGE &merge, const MERGE_RULE &rule)
{
    const bool is_list = read_file_value(merge, FILE_5G, rule.key, rule.trim) && std::strchr(merge.value, ';');
    is_list ? write_value_per_bss(merge, rule) : write_terminated_list_per_bss(merge, rule);
}

// Writes the value for 2.4 GHz first, because the driver reads these keys in this order. Each of the two files belongs
// to one band: if a file has values for both bands, only the value for its own band is used.
void write_band_values_2g_first(MERGE &merge, const MERGE_RULE &rule)
{
    if (!either_file_has_key(merge, rule.key))
        return;
    begin_line(merge);
    for (u32 file : {FILE_2G, FILE_5G}) {
        Values values;
        const u32 num = read_value_list(merge, file, rule.key, rule.trim, values);
        append_to_line(merge, file == FILE_5G ? ";" : "");
        append_to_line(merge, num == 0 ? rule.filler : values[file == FILE_5G && num > 1 ? 1 : 0]);
    }
    write_merged_line(merge, rule.key);
}

void write_joined_values(MERGE &merge, const MERGE_RULE &rule)
{
    begin_line(merge);
    for (u32 file : kFiles) {
        if (!read_file_value(merge, file, rule.key, TRIM) || !merge.value[0])
            continue;
        if (merge.len)
            append_to_line(merge, ";");
        append_to_line(merge, merge.value);
    }
    if (merge.len)
        write_merged_line(merge, rule.key);
}

// A key such as RADIUS_Server has up to two lines: one for the first server of each BSS, one for the second.
constexpr u32 RADIUS_LINES = 2;

void write_radius_lines(MERGE &merge, const MERGE_RULE &rule)
{
    remove_key_lines(rule.key, merge.out);
    for (u32 nth = 0; nth < RADIUS_LINES; nth++) {
        if (!read_file_value(merge, FILE_5G, rule.key, TRIM, nth) &&
            !read_file_value(merge, FILE_2G, rule.key, TRIM, nth))
            return;
        begin_line(merge);
        for (u32 file : kFiles)
            append_bss_value_list(merge, file, rule, merge.from->bss_num[file], nth);
        append_merged_line(merge, rule.key);
    }
}

// --- keys with the number of a BSS -----------------------------------------------------------------------------
u32 first_bss(const MERGE &merge, u32 file) { return file == FILE_5G ? 0 : merge.from->bss_num[FILE_5G]; }

void renumber_bss_lines(MERGE &merge, const MERGE_RULE &rule)
{
    for (u32 i = 0; i < merge.from->bss_num[FILE_2G]; i++) {
        const KEY_NAME key(rule.key, i + rule.first);
        const bool found = read_file_value(merge, FILE_2G, i == 0 && rule.list ? rule.list : key.text, KEEP_SPACES);
        write_or_remove_key(merge, KEY_NAME(rule.key, i + rule.first + first_bss(merge, FILE_2G)), found);
    }
}

bool has_numbered_key(const MERGE &merge, u32 file, const MERGE_RULE &rule)
{
    for (u32 i = 0; i < merge.from->bss_num[file]; i++)
        if (profile_has_key(KEY_NAME(rule.key, i + rule.first), merge.from->text[file]))
            return true;
    return false;
}

// Reads the value of one BSS from a list into merge.value. False: the list has no value for this BSS.
bool read_value_of_bss(MERGE &merge, u32 file, const MERGE_RULE &rule, u32 bss, u32 nth)
{
    if (rule.may_have_semicolon && merge.from->bss_num[file] == 1)
        return bss == 0 && read_file_value(merge, file, rule.list, KEEP_SPACES, nth);
    Values values;
    if (bss >= read_value_list(merge, file, rule.list, KEEP_SPACES, values, nth))
        return false;
    os_move_mem(merge.value, values[bss], u32(std::strlen(values[bss])) + 1);
    return true;
}

// SSIDs and keys are in numbered lines or in one list. The merged text has only numbered lines, because the list of one
// file would also apply to BSSs of the other file. If a file has both, "wins" decides.
enum Precedence { LINES_WIN, LIST_WINS };
template <Precedence wins, u32 Lines = 1>
void write_text_line_per_bss(MERGE &merge, const MERGE_RULE &rule)
{
    for (u32 file : kFiles) {
        const bool list_counts = wins == LIST_WINS || !has_numbered_key(merge, file, rule);
        if (file == FILE_5G && !(list_counts && profile_has_key(rule.list, merge.from->text[file])))
            continue; // the merged text already contains these lines
        for (u32 i = 0; i < merge.from->bss_num[file]; i++) {
            const KEY_NAME key(rule.key, i + rule.first), to(rule.key, i + rule.first + first_bss(merge, file));
            const auto read_text = [&](u32 nth) {
                return (list_counts && read_value_of_bss(merge, file, rule, i, nth)) ||
                       read_file_value(merge, file, key, KEEP_SPACES, nth);
            };
            u32 lines = Lines;
            while (lines > 0 && !read_text(lines - 1))
                lines--;
            remove_key_lines(to, merge.out);
            for (u32 nth = 0; nth < lines; nth++) {
                begin_line(merge);
                append_to_line(merge, read_text(nth) ? merge.value : "");
                append_merged_line(merge, to);
            }
        }
    }
    remove_key_lines(rule.list, merge.out);
}

// Copies a value for the client link from the 2.4 GHz file. In the merged text, this link is the second one.
void write_second_link_value(MERGE &merge, const MERGE_RULE &rule)
{
    write_or_remove_key(merge, KEY_NAME(rule.key, 1), read_file_value(merge, FILE_2G, rule.list, KEEP_SPACES));
}

// --- EDCA parameters -------------------------------------------------------------------------------------------
constexpr u32 EDCA_LIST_NUM = 5;
using EdcaLists = const char *const[EDCA_LIST_NUM];
constexpr EdcaLists kApLists = {"APAifsn", "APCwmin", "APCwmax", "APTxop", "APACM"};
constexpr EdcaLists kBssLists = {"BSSAifsn", "BSSCwmin", "BSSCwmax", "BSSTxop", "BSSACM"};

// Builds one line with a field for each of the five lists. False: a list is missing or empty.
bool build_line_from_edca_lists(MERGE &merge, u32 file, const EdcaLists &keys, const char *in_front)
{
    begin_line(merge);
    append_to_line(merge, in_front);
    for (u32 i = 0; i < EDCA_LIST_NUM; i++) {
        if (!read_file_value(merge, file, keys[i], KEEP_SPACES))
            return false;
        trim_end(merge.value);
        if (!merge.value[0]) // a line that lacks a field would make the driver ignore all further EDCA sets
            return false;
        multi_profile_replace(merge.value, ';', ',');
        append_to_line(merge, i ? ";" : "");
        append_to_line(merge, merge.value);
    }
    return true;
}

bool build_line_from_value(MERGE &merge, u32 file, const char *key)
{
    begin_line(merge);
    if (!read_file_value(merge, file, key, TRIM))
        return false;
    append_to_line(merge, merge.value);
    return true;
}

// Builds the value of the key APEdca<set> from one file. For set 0, the keys in kApLists have priority over APEdca0.
bool build_edca_set_line(MERGE &merge, u32 file, u32 set)
{
    return (set == 0 && build_line_from_edca_lists(merge, file, kApLists, "1;")) ||
           build_line_from_value(merge, file, KEY_NAME("APEdca%d", set));
}

constexpr u8 SET_NONE = WMM_SET_NUM; // marks an EDCA set that the merged text lacks. Its BSSs use set 0 instead

struct EDCA_RENUMBERING {
    u8 of_bss[FILE_NUM][MAX_MBSSID_NUM];
    u8 to[FILE_NUM][WMM_SET_NUM];
    bool taken[WMM_SET_NUM];
};

void assign_edca_set_number(EDCA_RENUMBERING &moves, u32 file, u8 set, u8 number)
{
    moves.to[file][set] = number;
    if (number != SET_NONE)
        moves.taken[number] = true;
}

u8 lowest_free_edca_set_number(const EDCA_RENUMBERING &moves)
{
    return u8(std::find(moves.taken, std::end(moves.taken), false) - moves.taken);
}

// Chooses the numbers that the EDCA sets in use have in the merged text. The sets of the 5 GHz file keep their numbers,
// and those of the 2.4 GHz file get free numbers.
void assign_edca_set_numbers(MERGE &merge, const char *key, EDCA_RENUMBERING &moves)
{
    for (u32 file : kFiles) {
        Values values;
        const u32 num = read_value_list(merge, file, key, KEEP_SPACES, values);
        for (u32 i = 0; i < num; i++)
            moves.of_bss[file][i] = u8(os_str_tol(values[i], nullptr, 10));

        for (u32 i = 0; i < merge.from->bss_num[file]; i++) {
            const u8 set = moves.of_bss[file][i];
            if (set >= WMM_SET_NUM || moves.to[file][set] != SET_NONE)
                continue;
            if (file == FILE_5G)
                assign_edca_set_number(moves, file, set, set);
            else if (build_edca_set_line(merge, file, set))
                assign_edca_set_number(moves, file, set, lowest_free_edca_set_number(moves));
        }
    }
}

// For each EDCA set of the merged text, in the order of their numbers: builds the value of the key APEdca<number>, and
// calls act(number). False: there is no EDCA set.
template <class Do>
bool for_each_edca_set_line(MERGE &merge, const EDCA_RENUMBERING &moves, Do act)
{
    bool any = false;
    for (u32 number = 0; number < WMM_SET_NUM; number++)
        for (u32 file : kFiles)
            for (u32 set = 0; set < WMM_SET_NUM; set++) {
                if (moves.to[file][set] != number || !build_edca_set_line(merge, file, set))
                    continue;
                act(number);
                any = true;
            }
    return any;
}

bool has_edca_sets(MERGE &merge, const EDCA_RENUMBERING &moves)
{
    return for_each_edca_set_line(merge, moves, [](u32) {});
}

bool write_edca_lines(MERGE &merge, const EDCA_RENUMBERING &moves)
{
    return for_each_edca_set_line(merge, moves,
                                  [&merge](u32 number) { write_merged_line(merge, KEY_NAME("APEdca%d", number)); });
}

void write_edca_sets(MERGE &merge, const MERGE_RULE &rule)
{
    EDCA_RENUMBERING moves = {};
    os_fill_mem(moves.to, sizeof moves.to, SET_NONE);
    assign_edca_set_numbers(merge, rule.key, moves);

    // If the 5 GHz file has no EdcaIdx line, the APEdca lines are written before the merged EdcaIdx line, otherwise
    // after it.
    const bool sets_come_first = !profile_has_key(rule.key, merge.from->text[FILE_5G]);
    const bool any = sets_come_first ? write_edca_lines(merge, moves) : has_edca_sets(merge, moves);
    if (!any)
        return;

    begin_line(merge);
    for (u32 file : kFiles)
        for (u32 i = 0; i < merge.from->bss_num[file]; i++) {
            const u8 set = moves.of_bss[file][i];
            append_to_line(merge, KEY_NAME(merge.len && !sets_come_first ? ";%d" : "%d",
                                           set < WMM_SET_NUM ? moves.to[file][set] : 0));
            append_to_line(merge, sets_come_first ? ";" : "");
        }
    write_merged_line(merge, rule.key);
    if (!sets_come_first)
        write_edca_lines(merge, moves);
}

void write_bss_edca(MERGE &merge, const MERGE_RULE &rule)
{
    for (u32 file : kFiles)
        for (u32 i = 0; i < merge.from->bss_num[file]; i++) {
            const KEY_NAME to(rule.key, i + first_bss(merge, file));
            if (build_line_from_value(merge, file, KEY_NAME(rule.key, i)) ||
                build_line_from_edca_lists(merge, file, kBssLists, ""))
                write_merged_line(merge, to);
            else
                remove_key_lines(to, merge.out);
        }
    for (const char *list : kBssLists) // lists of the 5 GHz file would also apply to the BSSs on 2.4 GHz
        remove_key_lines(list, merge.out);
}

void write_ack_policies(MERGE &merge, const MERGE_RULE &rule)
{
    for (u32 file : kFiles)
        for (u32 i = 0; i < merge.from->bss_num[file]; i++) {
            const bool found = read_file_value(merge, file, rule.list, TRIM) ||
                               read_file_value(merge, file, KEY_NAME(rule.key, i), TRIM);
            write_or_remove_key(merge, KEY_NAME(rule.key, i + first_bss(merge, file)), found);
        }
    remove_key_lines(rule.list, merge.out); // AckPolicy would override APAckPolicy<n>, the policies of single BSSs
}

// --- rules for single keys, in the order of the merged lines; all other keys are copied from the 5 GHz file ----
constexpr auto copy_from_5g_file = copy_from_file<FILE_5G>;
constexpr auto copy_from_2g_file = copy_from_file<FILE_2G>;
constexpr const char *OFF = "0";
constexpr const char *ON = "1";
constexpr const char *KEEP_DEFAULT = " "; // not a valid value, so the reader keeps its default
constexpr const char *NO_NAME = "-- longer than any name can be --";
static_assert(std::string_view(NO_NAME).size() > SSID_LEN_MAX);

constexpr MERGE_RULE kRules[] = {
    {"BssidNum", write_bss_count},

    {.key = "MacAddress%d", .apply = renumber_bss_lines, .first = 0, .list = "MacAddress"},
    {.key = "SSID%d", .apply = write_text_line_per_bss<LINES_WIN>, .list = "SSID"},
    {"DLSCapable", write_value_per_bss, OFF},
    {.key = "WirelessMode", .apply = write_wireless_modes, .if_key_missing = "14", .if_key_missing_2g = "9"},
    {.key = "Channel", .apply = write_terminated_list_per_bss, .if_key_missing = ON},
    {"AutoChannelSkipList", write_joined_values},
    {"ACSCheckTime", write_value_per_band, OFF},
    {"IEEE8021X", write_value_per_bss, OFF},
    {"PreAuth", write_value_per_bss, OFF},
    {"AuthMode", write_value_per_bss, KEEP_DEFAULT, KEEP_SPACES},
    {"EncrypType", write_value_per_bss, KEEP_DEFAULT, KEEP_SPACES},
    {.key = "RekeyMethod",
     .apply = write_value_per_bss,
     .filler = KEEP_DEFAULT,
     .trim = KEEP_SPACES,
     .list_extension = EXTEND_SINGLE_VALUE},
    {.key = "RekeyInterval", .apply = write_value_per_bss, .filler = "3600", .list_extension = EXTEND_SINGLE_VALUE},
    {.key = "PMKCachePeriod", .apply = write_value_per_bss, .filler = "10", .list_extension = EXTEND_SINGLE_VALUE},
    {.key = "WPAPSK%d", .apply = write_text_line_per_bss<LIST_WINS>, .list = "WPAPSK"},
    {"DefaultKeyID", write_value_per_bss, OFF},
    {"Key1Type", write_value_per_bss, OFF},
    {"Key2Type", write_value_per_bss, OFF},
    {"Key3Type", write_value_per_bss, OFF},
    {"Key4Type", write_value_per_bss, OFF},
    {.key = "Key1Str%d", .apply = write_text_line_per_bss<LINES_WIN>, .list = "Key1Str", .may_have_semicolon = true},
    {.key = "Key2Str%d", .apply = write_text_line_per_bss<LINES_WIN>, .list = "Key2Str", .may_have_semicolon = true},
    {.key = "Key3Str%d", .apply = write_text_line_per_bss<LINES_WIN>, .list = "Key3Str", .may_have_semicolon = true},
    {.key = "Key4Str%d", .apply = write_text_line_per_bss<LINES_WIN>, .list = "Key4Str", .may_have_semicolon = true},
    {.key = "AccessPolicy%d", .apply = renumber_bss_lines, .first = 0},
    {.key = "AccessControlList%d", .apply = renumber_bss_lines, .first = 0},
    {"RADIUS_Server", write_radius_lines, "-"},
    {"RADIUS_Port", write_radius_lines, OFF},
    {.key = "RADIUS_Key%d", .apply = write_text_line_per_bss<LIST_WINS, RADIUS_LINES>, .list = "RADIUS_Key"},
    {"PMFMFPC", write_value_per_bss, OFF},
    {"PMFMFPR", write_value_per_bss, OFF},
    {"PMFSHA256", write_value_per_bss, OFF},
    {"WmmCapable", write_value_per_bss, OFF},
    {"NoForwarding", write_value_per_bss, OFF},
    {"StationKeepAlive", write_value_per_bss, OFF},
    {"HideSSID", write_value_per_bss, OFF},
    {.key = "HT_EXTCHA", .apply = write_value_per_bss, .list_extension = EXTEND_FIRST_VALUE, .if_key_missing = ON},
    {"HT_TxStream", write_value_per_bss, OFF},
    {"HT_RxStream", write_value_per_bss, OFF},
    {"HT_MCS", write_value_per_bss, "33"},
    {.key = "HT_BW", .apply = write_value_per_bss, .filler = OFF, .list_extension = EXTEND_FIRST_VALUE},
    {"HT_STBC", write_value_per_bss, ON},
    {"HT_LDPC", write_value_per_bss, ON},
    {"VHT_STBC", write_value_per_bss, ON},
    {"VHT_LDPC", write_value_per_bss, ON},
    {"MbssMaxStaNum", write_value_per_bss, OFF},
    {.key = "APSDCapable", .apply = write_value_per_bss, .filler = OFF, .list_extension = EXTEND_SINGLE_VALUE},
    {"EdcaIdx", write_edca_sets},
    {"BSSEdca%d", write_bss_edca},
    {.key = "APAckPolicy%d", .apply = write_ack_policies, .list = "AckPolicy"},
    {"CountryRegionABand", copy_from_2g_file},
    {"VOW_Group_Min_Rate", write_terminated_list_per_bss, "10"},
    {"VOW_Group_Max_Rate", write_terminated_list_per_bss, "30"},
    {"VOW_Group_Min_Ratio", write_terminated_list_per_bss, "5"},
    {"VOW_Group_Max_Ratio", write_terminated_list_per_bss, "10"},
    {"VOW_Airtime_Ctrl_En", write_terminated_list_per_bss, ON},
    {"VOW_Rate_Ctrl_En", write_terminated_list_per_bss, OFF},
    {"VOW_Group_Min_Rate_Bucket_Size", write_terminated_list_per_bss, "1000"},
    {"VOW_Group_Max_Rate_Bucket_Size", write_terminated_list_per_bss, "1000"},
    {"VOW_Group_Min_Airtime_Bucket_Size", write_terminated_list_per_bss, "16"},
    {"VOW_Group_Max_Airtime_Bucket_Size", write_terminated_list_per_bss, "16"},
    {"VOW_Group_Backlog", write_terminated_list_per_bss, "1000"},
    {"VOW_Group_Max_Wait_Time", write_terminated_list_per_bss, "16"},
    {"VOW_Group_DWRR_Quantum", write_terminated_list_per_bss, "16"},
    {"WscV2Support", write_value_per_bss, ON},
    {"WscConfMode", write_value_per_bss, KEEP_DEFAULT},
    {"WscConfStatus", write_value_per_bss, KEEP_DEFAULT},

    {"MACRepeaterEn", copy_from_5g_file},
    {"MACRepeaterOuiMode", copy_from_5g_file},
    {"ApCliEnable", write_value_per_band, OFF},
    {"ApCliSsid", write_value_per_band, NO_NAME, KEEP_SPACES},
    {"ApCliWirelessMode", write_value_per_band, OFF},
    {"ApCliBssid", write_value_per_band, OFF},
    {"ApCliAuthMode", write_value_per_band, KEEP_DEFAULT, KEEP_SPACES},
    {"ApCliEncrypType", write_value_per_band, KEEP_DEFAULT, KEEP_SPACES},
    {.key = "ApCliWPAPSK%d", .apply = write_second_link_value, .list = "ApCliWPAPSK"},
    {"ApCliDefaultKeyID", write_value_per_band, OFF},
    {"ApCliKey1Type", write_value_per_band, OFF},
    {"ApCliKey2Type", write_value_per_band, OFF},
    {"ApCliKey3Type", write_value_per_band, OFF},
    {"ApCliKey4Type", write_value_per_band, OFF},
    {.key = "ApCliKey1Str%d", .apply = write_second_link_value, .list = "ApCliKey1Str"},
    {.key = "ApCliKey2Str%d", .apply = write_second_link_value, .list = "ApCliKey2Str"},
    {.key = "ApCliKey3Str%d", .apply = write_second_link_value, .list = "ApCliKey3Str"},
    {.key = "ApCliKey4Str%d", .apply = write_second_link_value, .list = "ApCliKey4Str"},
    {"ApCliTxMode", write_value_per_band, OFF},
    {"ApCliTxMcs", write_value_per_band, "33"},
    {"ApCli_Wsc4digitPinCode", write_value_per_band, OFF},
    {"ApCliWscScanMode", write_value_per_band, OFF},
    {"ApCliAPSDCapable", write_value_per_band, OFF},
    {"ApCliPMFMFPC", write_value_per_band, OFF},
    {"ApCliPMFMFPR", write_value_per_band, OFF},
    {"ApCliPMFSHA256", write_value_per_band, OFF},

    {"HT_GI", write_value_per_band, ON},
    {"RTSPktThreshold", write_value_per_band, "2"},
    {"RTSThreshold", write_value_per_band, "2347"},
    {"HT_PROTECT", write_value_per_band, ON},
    {"FragThreshold", write_value_per_band, "2346"},

    {"VHT_BW", copy_from_5g_file},
    {"VHT_SGI", copy_from_5g_file},
    {"VHT_BW_SIGNAL", copy_from_5g_file},
    {"VHT_Sec80_Channel", copy_from_5g_file},
    {"MUTxRxEnable", copy_from_5g_file},
    {"IEEE80211H", copy_from_5g_file},
    {"DfsEnable", copy_from_5g_file},
    {"CSPeriod", copy_from_5g_file},
    {"RDRegion", copy_from_5g_file},
    {"ETxBfEnCond", copy_from_5g_file},
    {"ITxBfEn", copy_from_5g_file},
    {"CountryRegion", copy_from_2g_file},
    {"DisableOLBC", copy_from_2g_file},
    {"G_BAND_256QAM", copy_from_2g_file},
    {"HT_BSSCoexistence", copy_from_2g_file},
    {"BGProtection", copy_from_2g_file},
    {"TxPreamble", copy_from_2g_file},
    {"CountryCode", copy_from_2g_file},
    {"NoForwardingBTNBSSID", copy_from_2g_file},
    {"GreenAP", copy_from_2g_file},
    {"DBDC_MODE", write_key_as_enabled},
    {"IcapMode", copy_from_2g_file},
    {"CarrierDetect", copy_from_2g_file},
    {"DebugFlags", copy_from_2g_file},
    {"E2pAccessMode", copy_from_2g_file},
    {"EfuseBufferMode", copy_from_2g_file},
    {"WCNTest", copy_from_2g_file},
    {"AutoChannelSelect", copy_from_2g_file},
    {"HT_RDG", copy_from_2g_file},
    {"HT_OpMode", copy_from_2g_file},
    {"HT_MpduDensity", copy_from_2g_file},
    {"HT_BADecline", copy_from_2g_file},
    {"HT_AutoBA", copy_from_2g_file},
    {"HT_BAWinSize", copy_from_2g_file},
    {"HT_AMSDU", copy_from_2g_file},
    {"BeaconPeriod", copy_from_2g_file},
    {"DtimPeriod", copy_from_2g_file},
    {"TxBurst", copy_from_2g_file},
    {"PktAggregate", copy_from_2g_file},
    {"VOW_WATF_Enable", copy_from_2g_file},
    {"VOW_WATF_MAC_LV0", copy_from_2g_file},
    {"VOW_WATF_MAC_LV1", copy_from_2g_file},
    {"VOW_WATF_MAC_LV2", copy_from_2g_file},
    {"VOW_WATF_MAC_LV3", copy_from_2g_file},
    {"VOW_Airtime_Fairness_En", copy_from_2g_file},
    {"VOW_BW_Ctrl", copy_from_2g_file},
    {"VOW_RX_En", copy_from_2g_file},
    {"RED_Enable", copy_from_2g_file},

    {"SKUenable", write_value_per_band, OFF},
    {"PERCENTAGEenable", write_value_per_band, OFF},
    {"BFBACKOFFenable", write_value_per_band, OFF},
    {"TxPower", write_value_per_band, "100"},
    {"IgmpSnEnable", write_value_per_band, OFF},
    {"EDCCAEnable", write_value_per_band, ON},

    {"EAPifname", write_value_per_bss, NO_NAME},
    {"PreAuthifname", write_value_per_bss, NO_NAME},
    {.key = "NasId%d", .apply = renumber_bss_lines},
    {"own_ip_addr", copy_from_either_file},
    {.key = "session_timeout_interval",
     .apply = write_value_per_bss,
     .filler = OFF,
     .list_extension = EXTEND_SINGLE_VALUE},
    {.key = "quiet_interval", .apply = write_value_per_bss, .filler = OFF, .list_extension = EXTEND_SINGLE_VALUE},
    {"WpaMixPairCipher", write_value_per_bss, KEEP_DEFAULT, KEEP_SPACES},
    {"FixedTxMode", write_value_per_bss, "HT"},
    {"KickStaRssiLow", write_value_per_bss, OFF},
    {"WscConfMethods", write_value_per_bss, "238C"},
    {"WscKeyASCII", write_value_per_bss, OFF},
    {"WscSecurityMode", write_value_per_bss, "3"},
    {"Wsc4digitPinCode", write_value_per_bss, OFF},
    {.key = "WscDefaultSSID%d", .apply = renumber_bss_lines},
    {.key = "WSC_UUID_Str%d", .apply = renumber_bss_lines},
    {.key = "WSC_UUID_E%d", .apply = renumber_bss_lines},
    {"BasicRate", write_value_per_band, "15"},
    {"McastPhyMode", write_band_values_2g_first, OFF},
    {"McastMcs", write_band_values_2g_first, OFF},
    {"ShortSlot", copy_from_2g_file},
    {"OBSSScanParam", copy_from_2g_file},
    {"HT_BSSCoexApCntThr", copy_from_2g_file},
};

} // namespace

void multi_profile_replace(char *text, char from, char to) { std::replace(text, text + std::strlen(text), from, to); }

u8 profile_bss_num(const char *text)
{
    char value[25];
    if (!VSMPGetKeyParameter("BssidNum", value, sizeof value, text, TRIM))
        return 1;
    return u8(std::clamp<u32>(u8(os_str_tol(value, nullptr, 10)), 1, MAX_MBSSID_NUM));
}

Status merge_profiles(VSMP_ADAPTER *pAd, BAND_PROFILES *from, char *out)
{
    for (const char *text : from->text)
        if (!has_default_marker(text))
            return STATUS_FAIL;

    MERGE *merge;
    if (os_alloc_mem_suspend(pAd, &merge, sizeof *merge) != STATUS_OK)
        return STATUS_FAIL;
    os_zero_mem(merge, sizeof *merge);
    merge->from = from;
    merge->out = out;
    for (u32 file : kFiles)
        from->bss_num[file] = profile_bss_num(from->text[file]);

    os_zero_mem(out, PROFILE_TEXT_SIZE);
    os_move_mem(out, from->text[FILE_5G], u32(std::strlen(from->text[FILE_5G])));
    for (const MERGE_RULE &rule : kRules)
        rule.apply(*merge, rule);

    const Status status = merge->failed ? STATUS_FAIL : STATUS_OK;
    os_zero_mem(merge, sizeof *merge); // clears keys and passphrases
    os_free_mem(merge);
    return status;
}
