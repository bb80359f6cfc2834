#include "ql_wifi/embedded/common/profile/profile_keys.h"

#include "ql_wifi/embedded/common/profile/multi_profile.h"

#include <algorithm>

bool read_profile_value(const PROFILE &profile, const char *key, u32 size, u8 trim)
{
    return VSMPGetKeyParameter(key, profile.value, size, profile.text, trim);
}

bool read_nonempty_value(const PROFILE &profile, const char *key)
{
    if (!read_profile_value(profile, key, PROFILE_VALUE_SIZE, TRIM))
        return false;
    trim_end(profile.value); // if lines end with CR LF, an empty value would otherwise be a carriage return
    return profile.value[0];
}

void load_profile_keys(const PROFILE &profile, std::span<const PROFILE_KEY> rows)
{
    for (const PROFILE_KEY &row : rows)
        if (read_profile_value(profile, row.key, PROFILE_VALUE_SIZE, row.trim))
            row.read(profile, row);
}

void log_profile_value(const PROFILE_KEY &row, s32 value)
{
    if (row.names)
        LOG(LOG_CFG, row.level, row.line, row.names[value != 0]);
    else if (row.line)
        LOG(LOG_CFG, row.level, row.line, value);
}

void load_single_value(const PROFILE &profile, const PROFILE_KEY &row)
{
    log_profile_value(row, row.set(profile.pAd, 0, profile.value));
}

VALUE_LIST split_values(char *text, const char *set)
{
    VALUE_LIST list;
    list.num = std::min(split_text(text, set, list.at), u32(std::size(list.at)));
    return list;
}

static void store_each_value(const PROFILE &profile, const PROFILE_KEY &row, u32 most)
{
    const VALUE_LIST values = split_values(profile.value);
    for (u32 i = 0; i < std::min(values.num, most); i++) {
        const s32 stored = row.set(profile.pAd, i, values.at[i]);
        if (row.line)
            LOG(LOG_CFG, row.level, row.line, i, stored);
    }
}

void load_value_per_bss(const PROFILE &profile, const PROFILE_KEY &row)
{
    store_each_value(profile, row, profile.pAd->ApCfg.BssidNum);
}
void load_value_per_bss_slot(const PROFILE &profile, const PROFILE_KEY &row)
{
    store_each_value(profile, row, MAX_MBSSID_NUM);
}
void load_value_per_link(const PROFILE &profile, const PROFILE_KEY &row)
{
    store_each_value(profile, row, MAX_APCLI_NUM);
}

static void load_band_key(const PROFILE &profile, const BAND_KEY &row)
{
    constexpr u32 size = 128;
    if (!read_profile_value(profile, row.key, size, KEEP_SPACES))
        return;
    const VALUE_LIST values = split_values(profile.value);
    for (u32 position = 0; position < std::min(values.num, row.most); position++) {
        const s32 value = row.filter(parse_decimal(values.at[position]));
        for (MBSS_ENTRY &bss : bss_list(profile.pAd))
            if (vsmp_band_wmode_match_by_order(profile.pAd, bss.wdev.PhyMode, position))
                row.set(&bss.wdev, value);
        if (row.names)
            LOG(LOG_CFG, row.level, row.line, row.names[row.second_name(value)]);
        else if (row.line)
            LOG(LOG_CFG, row.level, row.line, position, value);
    }
}

void load_band_keys(const PROFILE &profile, std::span<const BAND_KEY> rows)
{
    for (const BAND_KEY &row : rows)
        load_band_key(profile, row);
}
