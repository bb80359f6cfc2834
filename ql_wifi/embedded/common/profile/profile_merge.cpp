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
    char *out;                      // starts as the 5 GHz text
    bool failed;                    // something did not fit
    char value[PROFILE_VALUE_SIZE]; // as read from a file
    char line[PROFILE_VALUE_SIZE];  // as it will be written
    u32 len;
};

enum Reach : u8 { // of a list, where it ends: as it would be read from its own file
    ITSELF,       // the others get the filler
    ALL_BY_ONE,   // a single value is for all
    ALL_BY_FIRST, // the first value goes on
};

struct MERGE_RULE {
    const char *key;
    void (*apply)(MERGE &, const MERGE_RULE &);
    const char *filler = nullptr; // what counts behind a list's end; null: the last value goes on
    u8 trim = TRIM;               // blanks in front of a list
    u8 first = 1;                 // of numbered keys: the main BSS's number
    const char *list = nullptr;   // of numbered keys: the key that names all BSSs, or the main one, at once
    Reach reach = ITSELF;
    bool whole = false; // a file with one BSS has a value, no list: it may hold a ";"

    // What a file without the key means: as its reader would have it. Null: the filler.
    const char *unsaid = nullptr;
    const char *unsaid_2g = nullptr; // where the 2.4 GHz file means something else
};

// --- reading and writing ---------------------------------------------------------------------------------------
bool read(MERGE &m, u32 file, const char *key, u8 trim, u32 nth = 0)
{
    u16 offset = 0;
    for (u32 i = 0; i <= nth; i++)
        if (!VSMPGetKeyParameterWithOffset(key, m.value, &offset, sizeof m.value, m.from->text[file], trim))
            return false;
    return true;
}

bool has(const char *key, const char *text)
{
    char any[1];
    return VSMPGetKeyParameter(key, any, sizeof any, text, TRIM);
}

void begin(MERGE &m) { m.line[m.len = 0] = 0; }

void add(MERGE &m, const char *text)
{
    const u32 len = u32(std::strlen(text));
    if (len >= sizeof m.line - m.len) {
        m.failed = true;
        return;
    }
    os_move_mem(m.line + m.len, text, len + 1);
    m.len += len;
}

void remove_all(MERGE &m, const char *key)
{
    while (has(key, m.out))
        profile_remove_key(key, m.out);
}

// A longer line would lose its end when it is read.
bool fits_a_line(const MERGE &m, const char *key) { return std::strlen(key) + 1 + m.len <= PROFILE_LINE_MAX; }

// The 5 GHz file may have the key twice: what is left of it would be read in place of the new line.
void write(MERGE &m, const char *key)
{
    remove_all(m, key);
    if (!fits_a_line(m, key) || !VSMPSetKeyParameter(key, m.line, sizeof m.line, m.out))
        m.failed = true;
}

void add_line(MERGE &m, const char *key)
{
    if (!fits_a_line(m, key) || !VSMPAddKeyParameter(key, m.line, sizeof m.line, m.out))
        m.failed = true;
}

void write_value(MERGE &m, const char *key)
{
    begin(m);
    add(m, m.value);
    write(m, key);
}

// The 5 GHz file may hold lines for BSSs that it doesn't have. They are no business of the other file's.
void write_or_remove(MERGE &m, const char *key, bool found)
{
    if (found)
        write_value(m, key);
    else
        remove_all(m, key);
}

// --- one value for the card ------------------------------------------------------------------------------------
template <u32 File>
void from(MERGE &m, const MERGE_RULE &rule)
{
    if (read(m, File, rule.key, KEEP_SPACES))
        write_value(m, rule.key);
}

// One for the card: whichever file has it.
void from_either(MERGE &m, const MERGE_RULE &rule)
{
    if (!has(rule.key, m.from->text[FILE_5G]))
        from<FILE_2G>(m, rule);
}

void bss_sum(MERGE &m, const MERGE_RULE &rule)
{
    begin(m);
    add(m, KEY_NAME("%d", m.from->bss_num[FILE_5G] + m.from->bss_num[FILE_2G]));
    write(m, rule.key);
}

void always_on(MERGE &m, const MERGE_RULE &rule)
{
    begin(m);
    add(m, "1");
    write(m, rule.key);
}

// --- lists -----------------------------------------------------------------------------------------------------
using Values = char *[MAX_MBSSID_NUM];

u32 read_list(MERGE &m, u32 file, const char *key, u8 trim, Values &values, u32 nth = 0)
{
    return read(m, file, key, trim, nth) ? std::min(split_tokens(m.value, ";", values), MAX_MBSSID_NUM) : 0;
}

const char *without_key(const MERGE_RULE &rule, u32 file)
{
    if (file == FILE_2G && rule.unsaid_2g)
        return rule.unsaid_2g;
    return rule.unsaid ? rule.unsaid : rule.filler;
}

const char *behind_end(const MERGE_RULE &rule, const Values &values, u32 num)
{
    if (rule.reach == ALL_BY_FIRST || (rule.reach == ALL_BY_ONE && num == 1))
        return values[0];
    return rule.filler ? rule.filler : values[num - 1];
}

// "count" values of the file, cut or filled up: so none of the other file's moves to another BSS.
void add_list(MERGE &m, u32 file, const MERGE_RULE &rule, u32 count, u32 nth = 0)
{
    Values values;
    const u32 num = read_list(m, file, rule.key, rule.trim, values, nth);
    const char *rest = num ? behind_end(rule, values, num) : without_key(rule, file);
    for (u32 i = 0; i < count; i++) {
        if (m.len)
            add(m, ";");
        add(m, i < num ? values[i] : rest);
    }
}

bool either_has(const MERGE &m, const char *key)
{
    return has(key, m.from->text[FILE_5G]) || has(key, m.from->text[FILE_2G]);
}

void join(MERGE &m, const MERGE_RULE &rule, const u8 (&count)[FILE_NUM], const char *end = "")
{
    const bool reader_knows = !rule.unsaid_2g; // what counts without a line
    if (reader_knows && !either_has(m, rule.key))
        return;
    begin(m);
    for (u32 file : kFiles)
        add_list(m, file, rule, count[file]);
    if (rule.trim == TRIM && m.line[0] == ' ') // its reader would skip that, and each value go to the BSS before
        m.line[0] = '0';
    add(m, end);
    write(m, rule.key);
}

void each_bss(MERGE &m, const MERGE_RULE &rule) { join(m, rule, m.from->bss_num); }
void each_band(MERGE &m, const MERGE_RULE &rule) { join(m, rule, {1, 1}); }
void each_bss_ended(MERGE &m, const MERGE_RULE &rule) { join(m, rule, m.from->bss_num, ";"); }

void modes(MERGE &m, const MERGE_RULE &rule)
{
    const bool is_list = read(m, FILE_5G, rule.key, rule.trim) && std::strchr(m.value, ';');
    is_list ? each_bss(m, rule) : each_bss_ended(m, rule);
}

// In the order of the reader. A file's single value is its band's, of two values its band's one.
void each_band_2g_first(MERGE &m, const MERGE_RULE &rule)
{
    if (!either_has(m, rule.key))
        return;
    begin(m);
    for (u32 file : {FILE_2G, FILE_5G}) {
        Values values;
        const u32 num = read_list(m, file, rule.key, rule.trim, values);
        add(m, file == FILE_5G ? ";" : "");
        add(m, num == 0 ? rule.filler : values[file == FILE_5G && num > 1 ? 1 : 0]);
    }
    write(m, rule.key);
}

void all_values(MERGE &m, const MERGE_RULE &rule)
{
    begin(m);
    for (u32 file : kFiles) {
        if (!read(m, file, rule.key, TRIM) || !m.value[0])
            continue;
        if (m.len)
            add(m, ";");
        add(m, m.value);
    }
    if (m.len)
        write(m, rule.key);
}

// The n-th line of these keys is about the n-th server of each BSS.
constexpr u32 RADIUS_LINES = 2;

void radius_lines(MERGE &m, const MERGE_RULE &rule)
{
    remove_all(m, rule.key);
    for (u32 nth = 0; nth < RADIUS_LINES; nth++) {
        if (!read(m, FILE_5G, rule.key, TRIM, nth) && !read(m, FILE_2G, rule.key, TRIM, nth))
            return;
        begin(m);
        for (u32 file : kFiles)
            add_list(m, file, rule, m.from->bss_num[file], nth);
        add_line(m, rule.key);
    }
}

// --- keys with the number of their BSS -------------------------------------------------------------------------
u32 first_bss(const MERGE &m, u32 file) { return file == FILE_5G ? 0 : m.from->bss_num[FILE_5G]; }

void renumber(MERGE &m, const MERGE_RULE &rule)
{
    for (u32 i = 0; i < m.from->bss_num[FILE_2G]; i++) {
        const KEY_NAME key(rule.key, i + rule.first);
        const bool found = read(m, FILE_2G, i == 0 && rule.list ? rule.list : key.text, KEEP_SPACES);
        write_or_remove(m, KEY_NAME(rule.key, i + rule.first + first_bss(m, FILE_2G)), found);
    }
}

bool any_numbered(const MERGE &m, u32 file, const MERGE_RULE &rule)
{
    for (u32 i = 0; i < m.from->bss_num[file]; i++)
        if (has(KEY_NAME(rule.key, i + rule.first), m.from->text[file]))
            return true;
    return false;
}

// Leaves the BSS's place in the list as the value read.
bool read_place(MERGE &m, u32 file, const MERGE_RULE &rule, u32 bss, u32 nth)
{
    if (rule.whole && m.from->bss_num[file] == 1)
        return bss == 0 && read(m, file, rule.list, KEEP_SPACES, nth);
    Values values;
    if (bss >= read_list(m, file, rule.list, KEEP_SPACES, values, nth))
        return false;
    os_move_mem(m.value, values[bss], u32(std::strlen(values[bss])) + 1);
    return true;
}

// Names and keys come in lines of their own or in one list, as the file's writer liked it. Merged they all have
// lines: a list of one file would reach into the BSSs of the other.
enum Wins { LINES_WIN, LIST_WINS };
template <Wins wins, u32 Lines = 1>
void texts(MERGE &m, const MERGE_RULE &rule)
{
    for (u32 file : kFiles) {
        const bool list_counts = wins == LIST_WINS || !any_numbered(m, file, rule);
        if (file == FILE_5G && !(list_counts && has(rule.list, m.from->text[file])))
            continue; // its lines stand there already
        for (u32 i = 0; i < m.from->bss_num[file]; i++) {
            const KEY_NAME key(rule.key, i + rule.first), to(rule.key, i + rule.first + first_bss(m, file));
            const auto read_text = [&](u32 nth) {
                return (list_counts && read_place(m, file, rule, i, nth)) || read(m, file, key, KEEP_SPACES, nth);
            };
            u32 lines = Lines;
            while (lines > 0 && !read_text(lines - 1))
                lines--;
            remove_all(m, to);
            for (u32 nth = 0; nth < lines; nth++) {
                begin(m);
                add(m, read_text(nth) ? m.value : "");
                add_line(m, to);
            }
        }
    }
    remove_all(m, rule.list);
}

// A link of its own: the other file's is the second one.
void second_link(MERGE &m, const MERGE_RULE &rule)
{
    write_or_remove(m, KEY_NAME(rule.key, 1), read(m, FILE_2G, rule.list, KEEP_SPACES));
}

// --- access parameters -----------------------------------------------------------------------------------------
constexpr u32 EDCA_LIST_NUM = 5;
using EdcaLists = const char *const[EDCA_LIST_NUM];
constexpr EdcaLists kApLists = {"APAifsn", "APCwmin", "APCwmax", "APTxop", "APACM"};
constexpr EdcaLists kBssLists = {"BSSAifsn", "BSSCwmin", "BSSCwmax", "BSSTxop", "BSSACM"};

// Five lists become the fields of one line. False: not all of them are there.
bool begin_with_lists(MERGE &m, u32 file, const EdcaLists &keys, const char *in_front)
{
    begin(m);
    add(m, in_front);
    for (u32 i = 0; i < EDCA_LIST_NUM; i++) {
        if (!read(m, file, keys[i], KEEP_SPACES))
            return false;
        trim_end(m.value);
        if (!m.value[0]) // a line that lacks a field stops the reader
            return false;
        multi_profile_replace(m.value, ';', ',');
        add(m, i ? ";" : "");
        add(m, m.value);
    }
    return true;
}

bool begin_with_line(MERGE &m, u32 file, const char *key)
{
    begin(m);
    if (!read(m, file, key, TRIM))
        return false;
    add(m, m.value);
    return true;
}

// The lists are the file's set 0, whatever else it says of that.
bool begin_with_set(MERGE &m, u32 file, u32 set)
{
    return (set == 0 && begin_with_lists(m, file, kApLists, "1;")) ||
           begin_with_line(m, file, KEY_NAME("APEdca%d", set));
}

constexpr u8 SET_NONE = WMM_SET_NUM; // what is applied then is set 0

struct EDCA_MOVES {
    u8 of_bss[FILE_NUM][MAX_MBSSID_NUM];
    u8 to[FILE_NUM][WMM_SET_NUM];
    bool taken[WMM_SET_NUM];
};

void take_set(EDCA_MOVES &moves, u32 file, u8 set, u8 number)
{
    moves.to[file][set] = number;
    if (number != SET_NONE)
        moves.taken[number] = true;
}

u8 lowest_free(const EDCA_MOVES &moves)
{
    return u8(std::find(moves.taken, std::end(moves.taken), false) - moves.taken);
}

// The sets of the 5 GHz file keep their numbers, those of the other move to free ones.
void plan_sets(MERGE &m, const char *key, EDCA_MOVES &moves)
{
    for (u32 file : kFiles) {
        Values values;
        const u32 num = read_list(m, file, key, KEEP_SPACES, values);
        for (u32 i = 0; i < num; i++)
            moves.of_bss[file][i] = u8(os_str_tol(values[i], nullptr, 10));

        for (u32 i = 0; i < m.from->bss_num[file]; i++) {
            const u8 set = moves.of_bss[file][i];
            if (set >= WMM_SET_NUM || moves.to[file][set] != SET_NONE)
                continue;
            if (file == FILE_5G)
                take_set(moves, file, set, set);
            else if (begin_with_set(m, file, set))
                take_set(moves, file, set, lowest_free(moves));
        }
    }
}

// In the order of their new numbers. Does what it is given for each one that there is; false: there is none.
template <class Do>
bool each_set(MERGE &m, const EDCA_MOVES &moves, Do act)
{
    bool any = false;
    for (u32 number = 0; number < WMM_SET_NUM; number++)
        for (u32 file : kFiles)
            for (u32 set = 0; set < WMM_SET_NUM; set++) {
                if (moves.to[file][set] != number || !begin_with_set(m, file, set))
                    continue;
                act(number);
                any = true;
            }
    return any;
}

bool has_sets(MERGE &m, const EDCA_MOVES &moves)
{
    return each_set(m, moves, [](u32) {});
}

bool write_sets(MERGE &m, const EDCA_MOVES &moves)
{
    return each_set(m, moves, [&m](u32 number) { write(m, KEY_NAME("APEdca%d", number)); });
}

void edca_sets(MERGE &m, const MERGE_RULE &rule)
{
    EDCA_MOVES moves = {};
    os_fill_mem(moves.to, sizeof moves.to, SET_NONE);
    plan_sets(m, rule.key, moves);

    const bool by_lists = !has(rule.key, m.from->text[FILE_5G]); // then its sets stand first
    const bool any = by_lists ? write_sets(m, moves) : has_sets(m, moves);
    if (!any)
        return;

    begin(m);
    for (u32 file : kFiles)
        for (u32 i = 0; i < m.from->bss_num[file]; i++) {
            const u8 set = moves.of_bss[file][i];
            add(m, KEY_NAME(m.len && !by_lists ? ";%d" : "%d", set < WMM_SET_NUM ? moves.to[file][set] : 0));
            add(m, by_lists ? ";" : "");
        }
    write(m, rule.key);
    if (!by_lists)
        write_sets(m, moves);
}

void bss_edca(MERGE &m, const MERGE_RULE &rule)
{
    for (u32 file : kFiles)
        for (u32 i = 0; i < m.from->bss_num[file]; i++) {
            const KEY_NAME to(rule.key, i + first_bss(m, file));
            if (begin_with_line(m, file, KEY_NAME(rule.key, i)) || begin_with_lists(m, file, kBssLists, ""))
                write(m, to);
            else
                remove_all(m, to);
        }
    for (const char *list : kBssLists) // they would reach every BSS
        remove_all(m, list);
}

void ack_policies(MERGE &m, const MERGE_RULE &rule)
{
    for (u32 file : kFiles)
        for (u32 i = 0; i < m.from->bss_num[file]; i++) {
            const bool found = read(m, file, rule.list, TRIM) || read(m, file, KEY_NAME(rule.key, i), TRIM);
            write_or_remove(m, KEY_NAME(rule.key, i + first_bss(m, file)), found);
        }
    remove_all(m, rule.list); // it would overrule them
}

// --- every key that needs a decision, in the order of the merged lines -----------------------------------------
constexpr auto from_5g = from<FILE_5G>;
constexpr auto from_2g = from<FILE_2G>;
constexpr const char *OFF = "0";
constexpr const char *ON = "1";
constexpr const char *UNSAID = " "; // no keyword: the default stays
constexpr const char *NO_NAME = "-- longer than any name can be --";
static_assert(std::string_view(NO_NAME).size() > SSID_LEN_MAX);

constexpr MERGE_RULE kRules[] = {
    {"BssidNum", bss_sum},

    {.key = "MacAddress%d", .apply = renumber, .first = 0, .list = "MacAddress"},
    {.key = "SSID%d", .apply = texts<LINES_WIN>, .list = "SSID"},
    {"DLSCapable", each_bss, OFF},
    {.key = "WirelessMode", .apply = modes, .unsaid = "14", .unsaid_2g = "9"},
    {.key = "Channel", .apply = each_bss_ended, .unsaid = ON},
    {"AutoChannelSkipList", all_values},
    {"ACSCheckTime", each_band, OFF},
    {"IEEE8021X", each_bss, OFF},
    {"PreAuth", each_bss, OFF},
    {"AuthMode", each_bss, UNSAID, KEEP_SPACES},
    {"EncrypType", each_bss, UNSAID, KEEP_SPACES},
    {.key = "RekeyMethod", .apply = each_bss, .filler = UNSAID, .trim = KEEP_SPACES, .reach = ALL_BY_ONE},
    {.key = "RekeyInterval", .apply = each_bss, .filler = "3600", .reach = ALL_BY_ONE},
    {.key = "PMKCachePeriod", .apply = each_bss, .filler = "10", .reach = ALL_BY_ONE},
    {.key = "WPAPSK%d", .apply = texts<LIST_WINS>, .list = "WPAPSK"},
    {"DefaultKeyID", each_bss, OFF},
    {"Key1Type", each_bss, OFF},
    {"Key2Type", each_bss, OFF},
    {"Key3Type", each_bss, OFF},
    {"Key4Type", each_bss, OFF},
    {.key = "Key1Str%d", .apply = texts<LINES_WIN>, .list = "Key1Str", .whole = true},
    {.key = "Key2Str%d", .apply = texts<LINES_WIN>, .list = "Key2Str", .whole = true},
    {.key = "Key3Str%d", .apply = texts<LINES_WIN>, .list = "Key3Str", .whole = true},
    {.key = "Key4Str%d", .apply = texts<LINES_WIN>, .list = "Key4Str", .whole = true},
    {.key = "AccessPolicy%d", .apply = renumber, .first = 0},
    {.key = "AccessControlList%d", .apply = renumber, .first = 0},
    {"RADIUS_Server", radius_lines, "-"},
    {"RADIUS_Port", radius_lines, OFF},
    {.key = "RADIUS_Key%d", .apply = texts<LIST_WINS, RADIUS_LINES>, .list = "RADIUS_Key"},
    {"PMFMFPC", each_bss, OFF},
    {"PMFMFPR", each_bss, OFF},
    {"PMFSHA256", each_bss, OFF},
    {"WmmCapable", each_bss, OFF},
    {"NoForwarding", each_bss, OFF},
    {"StationKeepAlive", each_bss, OFF},
    {"HideSSID", each_bss, OFF},
    {.key = "HT_EXTCHA", .apply = each_bss, .reach = ALL_BY_FIRST, .unsaid = ON},
    {"HT_TxStream", each_bss, OFF},
    {"HT_RxStream", each_bss, OFF},
    {"HT_MCS", each_bss, "33"},
    {.key = "HT_BW", .apply = each_bss, .filler = OFF, .reach = ALL_BY_FIRST},
    {"HT_STBC", each_bss, ON},
    {"HT_LDPC", each_bss, ON},
    {"VHT_STBC", each_bss, ON},
    {"VHT_LDPC", each_bss, ON},
    {"MbssMaxStaNum", each_bss, OFF},
    {.key = "APSDCapable", .apply = each_bss, .filler = OFF, .reach = ALL_BY_ONE},
    {"EdcaIdx", edca_sets},
    {"BSSEdca%d", bss_edca},
    {.key = "APAckPolicy%d", .apply = ack_policies, .list = "AckPolicy"},
    {"CountryRegionABand", from_2g},
    {"VOW_Group_Min_Rate", each_bss_ended, "10"},
    {"VOW_Group_Max_Rate", each_bss_ended, "30"},
    {"VOW_Group_Min_Ratio", each_bss_ended, "5"},
    {"VOW_Group_Max_Ratio", each_bss_ended, "10"},
    {"VOW_Airtime_Ctrl_En", each_bss_ended, ON},
    {"VOW_Rate_Ctrl_En", each_bss_ended, OFF},
    {"VOW_Group_Min_Rate_Bucket_Size", each_bss_ended, "1000"},
    {"VOW_Group_Max_Rate_Bucket_Size", each_bss_ended, "1000"},
    {"VOW_Group_Min_Airtime_Bucket_Size", each_bss_ended, "16"},
    {"VOW_Group_Max_Airtime_Bucket_Size", each_bss_ended, "16"},
    {"VOW_Group_Backlog", each_bss_ended, "1000"},
    {"VOW_Group_Max_Wait_Time", each_bss_ended, "16"},
    {"VOW_Group_DWRR_Quantum", each_bss_ended, "16"},
    {"WscV2Support", each_bss, ON},
    {"WscConfMode", each_bss, UNSAID},
    {"WscConfStatus", each_bss, UNSAID},

    {"MACRepeaterEn", from_5g},
    {"MACRepeaterOuiMode", from_5g},
    {"ApCliEnable", each_band, OFF},
    {"ApCliSsid", each_band, NO_NAME, KEEP_SPACES},
    {"ApCliWirelessMode", each_band, OFF},
    {"ApCliBssid", each_band, OFF},
    {"ApCliAuthMode", each_band, UNSAID, KEEP_SPACES},
    {"ApCliEncrypType", each_band, UNSAID, KEEP_SPACES},
    {.key = "ApCliWPAPSK%d", .apply = second_link, .list = "ApCliWPAPSK"},
    {"ApCliDefaultKeyID", each_band, OFF},
    {"ApCliKey1Type", each_band, OFF},
    {"ApCliKey2Type", each_band, OFF},
    {"ApCliKey3Type", each_band, OFF},
    {"ApCliKey4Type", each_band, OFF},
    {.key = "ApCliKey1Str%d", .apply = second_link, .list = "ApCliKey1Str"},
    {.key = "ApCliKey2Str%d", .apply = second_link, .list = "ApCliKey2Str"},
    {.key = "ApCliKey3Str%d", .apply = second_link, .list = "ApCliKey3Str"},
    {.key = "ApCliKey4Str%d", .apply = second_link, .list = "ApCliKey4Str"},
    {"ApCliTxMode", each_band, OFF},
    {"ApCliTxMcs", each_band, "33"},
    {"ApCli_Wsc4digitPinCode", each_band, OFF},
    {"ApCliWscScanMode", each_band, OFF},
    {"ApCliAPSDCapable", each_band, OFF},
    {"ApCliPMFMFPC", each_band, OFF},
    {"ApCliPMFMFPR", each_band, OFF},
    {"ApCliPMFSHA256", each_band, OFF},

    {"HT_GI", each_band, ON},
    {"RTSPktThreshold", each_band, "2"},
    {"RTSThreshold", each_band, "2347"},
    {"HT_PROTECT", each_band, ON},
    {"FragThreshold", each_band, "2346"},

    {"VHT_BW", from_5g},
    {"VHT_SGI", from_5g},
    {"VHT_BW_SIGNAL", from_5g},
    {"VHT_Sec80_Channel", from_5g},
    {"MUTxRxEnable", from_5g},
    {"IEEE80211H", from_5g},
    {"DfsEnable", from_5g},
    {"CSPeriod", from_5g},
    {"RDRegion", from_5g},
    {"ETxBfEnCond", from_5g},
    {"ITxBfEn", from_5g},
    {"CountryRegion", from_2g},
    {"DisableOLBC", from_2g},
    {"G_BAND_256QAM", from_2g},
    {"HT_BSSCoexistence", from_2g},
    {"BGProtection", from_2g},
    {"TxPreamble", from_2g},
    {"CountryCode", from_2g},
    {"NoForwardingBTNBSSID", from_2g},
    {"GreenAP", from_2g},
    {"DBDC_MODE", always_on},
    {"IcapMode", from_2g},
    {"CarrierDetect", from_2g},
    {"DebugFlags", from_2g},
    {"E2pAccessMode", from_2g},
    {"EfuseBufferMode", from_2g},
    {"WCNTest", from_2g},
    {"AutoChannelSelect", from_2g},
    {"HT_RDG", from_2g},
    {"HT_OpMode", from_2g},
    {"HT_MpduDensity", from_2g},
    {"HT_BADecline", from_2g},
    {"HT_AutoBA", from_2g},
    {"HT_BAWinSize", from_2g},
    {"HT_AMSDU", from_2g},
    {"BeaconPeriod", from_2g},
    {"DtimPeriod", from_2g},
    {"TxBurst", from_2g},
    {"PktAggregate", from_2g},
    {"VOW_WATF_Enable", from_2g},
    {"VOW_WATF_MAC_LV0", from_2g},
    {"VOW_WATF_MAC_LV1", from_2g},
    {"VOW_WATF_MAC_LV2", from_2g},
    {"VOW_WATF_MAC_LV3", from_2g},
    {"VOW_Airtime_Fairness_En", from_2g},
    {"VOW_BW_Ctrl", from_2g},
    {"VOW_RX_En", from_2g},
    {"RED_Enable", from_2g},

    {"SKUenable", each_band, OFF},
    {"PERCENTAGEenable", each_band, OFF},
    {"BFBACKOFFenable", each_band, OFF},
    {"TxPower", each_band, "100"},
    {"IgmpSnEnable", each_band, OFF},
    {"EDCCAEnable", each_band, ON},

    {"EAPifname", each_bss, NO_NAME},
    {"PreAuthifname", each_bss, NO_NAME},
    {.key = "NasId%d", .apply = renumber},
    {"own_ip_addr", from_either},
    {.key = "session_timeout_interval", .apply = each_bss, .filler = OFF, .reach = ALL_BY_ONE},
    {.key = "quiet_interval", .apply = each_bss, .filler = OFF, .reach = ALL_BY_ONE},
    {"WpaMixPairCipher", each_bss, UNSAID, KEEP_SPACES},
    {"FixedTxMode", each_bss, "HT"},
    {"KickStaRssiLow", each_bss, OFF},
    {"WscConfMethods", each_bss, "238C"},
    {"WscKeyASCII", each_bss, OFF},
    {"WscSecurityMode", each_bss, "3"},
    {"Wsc4digitPinCode", each_bss, OFF},
    {.key = "WscDefaultSSID%d", .apply = renumber},
    {.key = "WSC_UUID_Str%d", .apply = renumber},
    {.key = "WSC_UUID_E%d", .apply = renumber},
    {"BasicRate", each_band, "15"},
    {"McastPhyMode", each_band_2g_first, OFF},
    {"McastMcs", each_band_2g_first, OFF},
    {"ShortSlot", from_2g},
    {"OBSSScanParam", from_2g},
    {"HT_BSSCoexApCntThr", from_2g},
};

} // namespace

void multi_profile_replace(char *text, char from, char to) { std::replace(text, text + std::strlen(text), from, to); }

static u8 profile_bss_num(const char *text) // 1 to MAX_MBSSID_NUM, also when the text has no number
{
    char value[25];
    if (!VSMPGetKeyParameter("BssidNum", value, sizeof value, text, TRIM))
        return 1;
    return u8(std::clamp<u32>(u8(os_str_tol(value, nullptr, 10)), 1, MAX_MBSSID_NUM));
}

int merge_profiles(VSMP_ADAPTER *pAd, BAND_PROFILES *from, char *out)
{
    for (const char *text : from->text)
        if (!profile_has_marker(text))
            return STATUS_FAIL;

    MERGE *m;
    if (os_alloc_mem_suspend(pAd, &m, sizeof *m) != STATUS_OK)
        return STATUS_FAIL;
    os_zero_mem(m, sizeof *m);
    m->from = from;
    m->out = out;
    for (u32 file : kFiles)
        from->bss_num[file] = profile_bss_num(from->text[file]);

    os_zero_mem(out, PROFILE_TEXT_SIZE);
    os_move_mem(out, from->text[FILE_5G], u32(std::strlen(from->text[FILE_5G])));
    for (const MERGE_RULE &rule : kRules)
        rule.apply(*m, rule);

    const int status = m->failed ? STATUS_FAIL : STATUS_OK;
    os_zero_mem(m, sizeof *m); // keys and passphrases
    os_free_mem(m);
    return status;
}
