#include "ql_wifi/hw_ctrl/radio/power_tables.h"

#include "ql_wifi/os/linux/file.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/text.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr u32 TEXT_BUFFER_SIZE = 16384; // a longer file gets a larger buffer
constexpr u8 BOTH_BANDS = 0xFF;

// A group of power limits in a line of the power limit file. The parser and the printer use the groups in the order of
// the file.
struct LimitGroup {
    const char *title;
    u8 count;
    u8 band; // BOTH_BANDS, or the only band for which the file has these limits (0: 2.4 GHz, 1: 5 GHz)
};
constexpr LimitGroup kSkuGroups[] = {
    {"CCK: ", 2, 0},
    {"OFDM: ", 5, BOTH_BANDS},
    {"VHT20: ", 7, BOTH_BANDS},
    {"VHT40: ", 7, BOTH_BANDS},
    {"VHT80: ", 7, 1},
    {"VHT160: ", 7, 1},
    {"PwrTxStreamDelta: ", 3, BOTH_BANDS},
    {"PwrTxNSSDelta: ", 4, BOTH_BANDS},
};
constexpr LimitGroup kBackOffGroups[] = {{"Max Power: ", 3, BOTH_BANDS}};

template <class Row>
constexpr std::span<const LimitGroup> power_limit_groups()
{
    if constexpr (std::is_same_v<Row, SINGLE_SKU_CH_POWER>)
        return kSkuGroups;
    else
        return kBackOffGroups;
}

template <class Row>
constexpr u32 power_limit_num()
{
    u32 num = 0;
    for (const LimitGroup &group : power_limit_groups<Row>())
        num += group.count;
    return num;
}

// Returns the next word of the line, or null. Only spaces separate words.
const char *next_text_word(const char **text)
{
    *text += std::strspn(*text, " ");
    const char *token = *text;
    *text += std::strcspn(token, " ");
    return *text == token ? nullptr : token;
}

template <class Row>
void parse_power_limits(const char *line, Row *row)
{
    static_assert(power_limit_num<Row>() == sizeof row->limits, "the groups and the record differ");
    u8 *value = reinterpret_cast<u8 *>(&row->limits);
    for (const LimitGroup &group : power_limit_groups<Row>()) {
        const bool present = group.band == BOTH_BANDS || group.band == row->band;
        for (u32 i = 0; i < group.count; i++, value++) {
            const char *token = present ? next_text_word(&line) : nullptr;
            if (token)
                *value = u8(os_str_tol(token, nullptr, 10) * 2);
        }
    }
}

template <class Row>
Row *last_power_row(ListLink *list)
{
    return list_empty(list) ? nullptr : static_cast<Row *>(list_entry<&POWER_ROW::list>(list->prev));
}

// Adds the limits of a channel to the list. If they equal those of the last row, the channel is added to that row.
// False: there is no memory.
template <class Row>
bool add_channel_power_limits(VSMP_ADAPTER *pAd, ListLink *list, u8 band, const char *line)
{
    const char *number = next_text_word(&line);
    if (!number)
        return true;

    Row *row = os_alloc_zeroed<Row>(pAd);
    if (!row)
        return false;
    row->StartChannel = row->Channel[0] = u8(os_str_tol(number, nullptr, 10));
    row->num = 1;
    row->band = band;
    parse_power_limits(line, row);

    Row *last = last_power_row<Row>(list);
    const bool same = last && last->band == band && os_equal_mem(&last->limits, &row->limits, sizeof(row->limits));
    if (same && last->num < POWER_ROW_CHANNEL_NUM) {
        last->Channel[last->num++] = row->StartChannel;
        os_free_mem(row);
    } else {
        list_append(list, &row->list);
    }
    return true;
}

template <class Row>
bool parse_power_table(VSMP_ADAPTER *pAd, ListLink *list, char *text)
{
    u8 band = 0;
    for (char *end; (end = std::strchr(text, '\n')); text = end + 1) {
        *end = 0;
        if (std::strncmp(text, "Band: ", 6) == 0) {
            const s32 number = os_str_tol(text + 6 + std::strspn(text + 6, " "), nullptr, 10);
            band = number == 2 ? 0 : number == 5 ? 1 : u8(number);
            LOG(LOG_POWER, LOG_INFO, "band = %d", band);
        } else if (std::strncmp(text, "Ch", 2) == 0 && !add_channel_power_limits<Row>(pAd, list, band, text + 2)) {
            return false;
        }
    }
    return true;
}

template <class Row>
void print_power_table(ListLink *list)
{
    if (!log_wanted(LOG_POWER, LOG_INFO))
        return;
    for (POWER_ROW &link : ListEach<&POWER_ROW::list>(list)) {
        const Row &row = static_cast<const Row &>(link);
        LOG(LOG_POWER, LOG_INFO, "start ch = %d, ch->num = %d", row.StartChannel, row.num);
        LOG(LOG_POWER, LOG_INFO, "Band: %d ", row.band);
        LOG_PIECE(LOG_POWER, LOG_INFO, "Channel: ");
        for (u32 i = 0; i < row.num; i++)
            LOG_PIECE(LOG_POWER, LOG_INFO, "%d ", row.Channel[i]);
        const s8 *value = reinterpret_cast<const s8 *>(&row.limits);
        for (const LimitGroup &group : power_limit_groups<Row>()) {
            LOG_PIECE(LOG_POWER, LOG_INFO, "\n%s", group.title);
            for (u32 i = 0; i < group.count; i++)
                LOG_PIECE(LOG_POWER, LOG_INFO, "%d ", *value++);
        }
        LOG_PIECE(LOG_POWER, LOG_INFO, "\n");
        LOG(LOG_POWER, LOG_INFO, "-----------------------------------------------------------------");
    }
}

template <class Row>
void free_power_table(ListLink *list)
{
    if (!list->next)
        list_init(list);
    for (POWER_ROW &row : ListEach<&POWER_ROW::list>(list)) {
        list_del(&row.list);
        os_free_mem(static_cast<Row *>(&row));
    }
}

// Returns the text of the open file, with a 0 at its end. The caller frees the text with VsmpOsVfree. Null: the file
// can't be read, or there is no memory.
char *read_text_file(OS_FILE *file, const char *path)
{
    const u32 size = std::max(u32(file->size), TEXT_BUFFER_SIZE);
    char *text = static_cast<char *>(VsmpOsVmalloc(size + 1)); // a file may be longer than any contiguous block
    if (!text)
        return nullptr;
    const s32 length = os_file_read(file, text, size);
    if (length < 0) {
        LOG(LOG_POWER, LOG_ERROR, "--> Read %s error %d", path, -length);
        VsmpOsVfree(text);
        return nullptr;
    }
    text[length] = 0;
    return text;
}

template <class Row>
bool load_power_table(VSMP_ADAPTER *pAd, ListLink *list, const char *path, const char *caller)
{
    free_power_table<Row>(list);
    LOG(LOG_POWER, LOG_OFF, "%s: RF_LOCKDOWN Feature OFF !!!", caller);
    OS_FILE file{};
    if (const int error = os_file_open(&file, path, OS_FILE_RDONLY, 0)) {
        LOG(LOG_POWER, LOG_ERROR, "--> Error opening %s", path);
        return error == -T_ENOENT; // a board without this file has no power limits
    }
    char *text = read_text_file(&file, path);
    os_file_close(&file);
    if (!text)
        return false;
    const bool parsed = parse_power_table<Row>(pAd, list, text);
    VsmpOsVfree(text);
    if (!parsed) { // an incomplete table would lift the limits of the missing channels
        free_power_table<Row>(list);
        return false;
    }
    print_power_table<Row>(list);
    return true;
}

} // namespace

bool QlSingleSkuLoadParam(VSMP_ADAPTER *pAd)
{
    const bool loaded = load_power_table<SINGLE_SKU_CH_POWER>(pAd, &pAd->SingleSkuPwrList,
                                                              "/etc/wireless/ql5290/ql5290-sku.dat", __func__);
    if (loaded)
        LOG(LOG_POWER, LOG_INFO, "SKU table index: %d", pAd->SkuTableIdx);
    return loaded;
}

bool QlBfBackOffLoadTable(VSMP_ADAPTER *pAd)
{
    return load_power_table<BF_BACKOFF_CH_POWER>(pAd, &pAd->BfBackOffPwrList, "/etc/wireless/ql5290/ql5290-sku-bf.dat",
                                                 __func__);
}

void QlSingleSkuUnloadParam(VSMP_ADAPTER *pAd) { free_power_table<SINGLE_SKU_CH_POWER>(&pAd->SingleSkuPwrList); }
void QlBfBackOffUnloadTable(VSMP_ADAPTER *pAd) { free_power_table<BF_BACKOFF_CH_POWER>(&pAd->BfBackOffPwrList); }

s8 SKUTxPwrOffsetGet(VSMP_ADAPTER *pAd, u8 band, u8 bw, u8 phy_mode, u8 mcs, u8 nss, u8 spe)
{
    if (band >= HDEV_BAND_NUM || bw > BW_160)
        return 0;

    constexpr u8 ofdm[] = {0, 0, 1, 1, 2, 2, 3, 4};
    constexpr u8 ht[] = {7, 9, 9, 10, 10, 11, 12, 13};
    constexpr u8 vht[] = {21, 22, 22, 23, 23, 24, 24, 25, 26, 27};
    u8 index = 0, streams = nss;
    switch (phy_mode) {
    case MODE_CCK:
        index = mcs == 2 || mcs == 3;
        break;
    case MODE_OFDM:
        index = mcs < std::size(ofdm) ? ofdm[mcs] : 2;
        break;
    case MODE_HTMIX:
    case MODE_HTGREENFIELD:
        streams = mcs / 8 + 1;
        index = 7 * bw + ht[mcs % 8];
        break;
    case MODE_VHT:
        index = 7 * bw + (mcs < std::size(vht) ? vht[mcs] : vht[0]);
        break;
    }

    const u8 by_streams = streams >= 2 && streams <= 4 ? streams - 1 : 0;
    const s8 offset = pAd->TxPowerCompTable[band][index][spe == 1 ? by_streams : 3];
    LOG(LOG_POWER, LOG_OFF, "\33[34m%s: ucBW: %d, ucPhymode: %d, ucMCS: %d, ucNss: %d, fgSPE: %d !!!\n\33[0m", __func__,
        bw, phy_mode, mcs, nss, spe);
    LOG(LOG_POWER, LOG_OFF, "\33[34m%s: cPowerOffset: 0x%x (%d) !!!\n\33[0m", __func__, offset, offset);
    return pAd->TestSkuOn[band] ? offset : 0;
}

// --- frequency of a channel, and its power in the EEPROM image ------------------------------------------------------
u8 TxPowerGetChBand(u8 band, u8 central_channel) { return band || is_5g_channel(central_channel); }

u32 QlATECh2Freq(u32 channel, u32 channel_band)
{
    struct RANGE {
        u8 band, first, last;
        u16 base, step;
    };
    static constexpr RANGE ranges[] = {
        {0, 1, 13, 2407, 5},    {0, 14, 14, 2484, 0},   {1, 6, 6, 5032, 0},     {1, 7, 181, 5000, 5},
        {1, 182, 182, 4912, 0}, {1, 183, 183, 4917, 0}, {1, 184, 196, 4000, 5},
    };
    for (const RANGE &range : ranges)
        if (range.band == channel_band && channel >= range.first && channel <= range.last)
            return range.base + range.step * channel;
    return 0;
}

struct POWER_GROUP {
    u16 above, up_to; // MHz
    u16 offset[4];    // offset in the EEPROM image, for each antenna
};
static constexpr POWER_GROUP txpwr_group_map[] = {
    {2407, 2484, {88, 94, 100, 106}},   {4910, 5140, {112, 152, 322, 362}}, {5140, 5250, {117, 157, 327, 367}},
    {5250, 5360, {122, 162, 332, 372}}, {5360, 5470, {127, 167, 337, 377}}, {5470, 5580, {132, 172, 342, 382}},
    {5580, 5690, {137, 177, 347, 387}}, {5690, 5800, {142, 182, 352, 392}}, {5800, 5925, {147, 187, 357, 397}},
};

u32 QlATEGetTxPwrGroup(u8 channel, u8 channel_band, u8 antenna)
{
    const u32 freq = QlATECh2Freq(channel, channel_band);
    for (const POWER_GROUP &group : txpwr_group_map)
        if (freq > group.above && freq <= group.up_to && antenna < std::size(group.offset))
            return group.offset[antenna];
    return 0;
}
