#include "ql_wifi/embedded/common/profile/profile_vow.h"

#include "ql_wifi/embedded/common/profile/profile_keys.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/txbf/airtime/vow_cfg.h"
#include "ql_wifi/txbf/airtime/vow_watf.h"

#include <algorithm>
#include <cstring>

// --- setters ---------------------------------------------------------------------------------------------------------
// Limits a number to the largest value that the driver or the chip can store. Negative numbers become this value, too.
template <u32 most>
constexpr s32 up_to(s32 value)
{
    return s32(std::min(u32(value), most));
}

template <auto Field, NumberFilter filter = up_to<0xFF>>
static s32 set_vow_field(VSMP_ADAPTER *pAd, u32, char *text)
{
    return store_config_field(pAd->vow_cfg, Field, filter(parse_decimal(text)));
}

template <auto Field, NumberFilter filter = up_to<0xFF>>
static s32 set_vow_group_field(VSMP_ADAPTER *pAd, u32 idx, char *text)
{
    return store_config_field(pAd->vow_bss_cfg[idx], Field, filter(parse_decimal(text)));
}

static s32 set_rx_airtime_enabled(VSMP_ADAPTER *pAd, u32, char *text)
{
    return pAd->vow_rx_time_cfg.rx_airtime_en = parse_decimal(text) != 0;
}

// Stores a rate or airtime limit of a VOW group, and converts it to tokens for each refill period. If
// VOW_Refill_Period, which is read later, changes the period, the tokens stay as they are.
template <auto Field, auto Token, auto Convert, u8 which, NumberFilter filter>
static s32 set_vow_limit(VSMP_ADAPTER *pAd, u32 idx, char *text)
{
    const s32 value = set_vow_group_field<Field, filter>(pAd, idx, text);
    pAd->vow_bss_cfg[idx].*Token = Convert(pAd, which, u8(idx));
    return value;
}
constexpr u8 LEAST = 0, MOST = 1;

static constexpr auto set_min_rate = set_vow_limit<&VOW_GROUP_CFG::min_rate, &VOW_GROUP_CFG::min_rate_token,
                                                   vow_convert_rate_token, LEAST, up_to<0xFFFF>>;
static constexpr auto set_max_rate = set_vow_limit<&VOW_GROUP_CFG::max_rate, &VOW_GROUP_CFG::max_rate_token,
                                                   vow_convert_rate_token, MOST, up_to<0xFFFF>>;
static constexpr auto set_min_ratio = set_vow_limit<&VOW_GROUP_CFG::min_ratio, &VOW_GROUP_CFG::min_airtime_token,
                                                    vow_convert_airtime_token, LEAST, up_to<0xFF>>;
static constexpr auto set_max_ratio = set_vow_limit<&VOW_GROUP_CFG::max_ratio, &VOW_GROUP_CFG::max_airtime_token,
                                                    vow_convert_airtime_token, MOST, up_to<0xFF>>;

// Sets the airtime quantum of an access category for all stations. The value is an index into the table of quantums, so
// an invalid index is ignored.
template <u32 ac>
static s32 set_airtime_quantum(VSMP_ADAPTER *pAd, u32, char *text)
{
    const u8 quantum = u8(parse_decimal(text));
    for (VOW_STA_CFG &sta : pAd->vow_sta_cfg)
        if (quantum < VOW_QUANTUM_NUM)
            sta.dwrr_quantum[ac] = quantum;
    return pAd->vow_sta_cfg[0].dwrr_quantum[ac];
}

// --- keys for airtime fairness ---------------------------------------------------------------------------------------
static constexpr PROFILE_KEY kAirtime[] = {
    {"VOW_BW_Ctrl", TRIM, load_single_value, set_vow_field<&VOW_FEATURE_CFG::en_bw_ctrl, is_nonzero>,
     "VOW_BW_Ctrl --> %d\n"},
    {"VOW_Airtime_Fairness_En", TRIM, load_single_value,
     set_vow_field<&VOW_FEATURE_CFG::en_airtime_fairness, is_nonzero>, "VOW_Airtime_Fairness_En --> %d\n"},
    {"VOW_Airtime_Ctrl_En", TRIM, load_value_per_bss, set_vow_group_field<&VOW_GROUP_CFG::airtime_ctrl_en, is_nonzero>,
     "BSS(%d) VOW_Airtime_Ctrl_En --> %d\n"},
    {"VOW_Rate_Ctrl_En", TRIM, load_value_per_bss, set_vow_group_field<&VOW_GROUP_CFG::rate_ctrl_en, is_nonzero>,
     "BSS(%d) VOW_Rate_Ctrl_En --> %d\n"},
    {"VOW_RX_En", TRIM, load_single_value, set_rx_airtime_enabled, "VOW_RX_En --> %d\n"},
    {"VOW_Group_Min_Rate", TRIM, load_value_per_bss, set_min_rate, "BSS(%d) VOW_Group_Min_Rate --> %d\n"},
    {"VOW_Group_Max_Rate", TRIM, load_value_per_bss, set_max_rate, "BSS(%d) VOW_Group_Max_Rate --> %d\n"},
    {"VOW_Group_Min_Ratio", TRIM, load_value_per_bss, set_min_ratio, "BSS(%d) VOW_Group_Min_Ratio --> %d\n"},
    {"VOW_Group_Max_Ratio", TRIM, load_value_per_bss, set_max_ratio, "BSS(%d) VOW_Group_Max_Ratio --> %d\n"},
    {"VOW_Refill_Period", TRIM, load_single_value, set_vow_field<&VOW_FEATURE_CFG::refill_period, up_to<7>>,
     "VOW_Refill_Period --> %d\n"},
    {"VOW_Group_Min_Rate_Bucket_Size", TRIM, load_value_per_bss,
     set_vow_group_field<&VOW_GROUP_CFG::min_rate_bucket_size, up_to<0xFFF>>,
     "BSS(%d) VOW_Group_Min_Rate_Bucket_Size --> %d\n"},
    {"VOW_Group_Max_Rate_Bucket_Size", TRIM, load_value_per_bss,
     set_vow_group_field<&VOW_GROUP_CFG::max_rate_bucket_size, up_to<0xFFF>>,
     "BSS(%d) VOW_Group_Max_Rate_Bucket_Size --> %d\n"},
    {"VOW_Group_Min_Airtime_Bucket_Size", TRIM, load_value_per_bss,
     set_vow_group_field<&VOW_GROUP_CFG::min_airtime_bucket_size>,
     "BSS(%d) VOW_Group_Min_Airtime_Bucket_Size --> %d\n"},
    {"VOW_Group_Max_Airtime_Bucket_Size", TRIM, load_value_per_bss,
     set_vow_group_field<&VOW_GROUP_CFG::max_airtime_bucket_size>,
     "BSS(%d) VOW_Group_Max_Airtime_Bucket_Size --> %d\n"},
    {"VOW_Group_Backlog", TRIM, load_value_per_bss, set_vow_group_field<&VOW_GROUP_CFG::max_backlog_size, up_to<0xFFF>>,
     "BSS(%d) VOW_Group_Backlog --> %d\n"},
    {"VOW_Group_Max_Wait_Time", TRIM, load_value_per_bss, set_vow_group_field<&VOW_GROUP_CFG::max_wait_time>,
     "BSS(%d) VOW_Group_Max_Wait_Time --> %d\n"},
    {"VOW_Group_DWRR_Quantum", TRIM, load_value_per_bss, set_vow_group_field<&VOW_GROUP_CFG::dwrr_quantum>,
     "BSS(%d) VOW_Group_DWRR_Quantum --> %d\n"},
    {"VOW_Sta_VO_DWRR_Quantum", TRIM, load_single_value, set_airtime_quantum<3>, "VOW_Sta_VO_DWRR_Quantum --> %d\n"},
    {"VOW_Sta_VI_DWRR_Quantum", TRIM, load_single_value, set_airtime_quantum<2>, "VOW_Sta_VI_DWRR_Quantum --> %d\n"},
    {"VOW_Sta_BE_DWRR_Quantum", TRIM, load_single_value, set_airtime_quantum<1>, "VOW_Sta_BE_DWRR_Quantum --> %d\n"},
    {"VOW_Sta_BK_DWRR_Quantum", TRIM, load_single_value, set_airtime_quantum<0>, "VOW_Sta_BK_DWRR_Quantum --> %d\n"},
    {"VOW_WMM_Search_Rule_Band0", TRIM, load_single_value,
     set_vow_field<&VOW_FEATURE_CFG::dbdc0_search_rule, is_nonzero>, "VOW_WMM_Search_Rule_Band0 --> %d\n"},
    {"VOW_WMM_Search_Rule_Band1", TRIM, load_single_value,
     set_vow_field<&VOW_FEATURE_CFG::dbdc1_search_rule, is_nonzero>, "VOW_WMM_Search_Rule_Band1 --> %d\n"},
    {"VOW_Sta_DWRR_Max_Wait_Time", TRIM, load_single_value, set_vow_field<&VOW_FEATURE_CFG::sta_max_wait_time>,
     "VOW_Sta_DWRR_Max_Wait_Time --> %d\n"},
    {"VOW_Group_DWRR_Max_Wait_Time", TRIM, load_single_value, set_vow_field<&VOW_FEATURE_CFG::group_max_wait_time>,
     "VOW_Group_DWRR_Max_Wait_Time --> %d\n"},
    {"VOW_WATF_Enable", TRIM, load_single_value, set_vow_field<&VOW_FEATURE_CFG::vow_watf_en>,
     "VOW_WATF_Enable --> %d\n"},
};

static constexpr PROFILE_KEY kFairRoundRobin[] = {
    {"VOW_STA_FRR_QUANTUM", TRIM, load_single_value, set_vow_field<&VOW_FEATURE_CFG::vow_sta_frr_quantum>,
     "VOW_STA_FRR_QUANTUM --> %d\n"},
};

// Like load_profile_keys(), but ignores keys with an empty value.
static void load_nonempty_keys(const PROFILE &profile, std::span<const PROFILE_KEY> rows)
{
    for (const PROFILE_KEY &row : rows)
        if (read_nonempty_value(profile, row.key))
            row.read(profile, row);
}

// --- weights of single stations (WATF) -------------------------------------------------------------------------------
static void load_watf_quantum(const PROFILE &profile, u32 level)
{
    VOW_FEATURE_CFG &cfg = profile.pAd->vow_cfg;
    const KEY_NAME quantum("VOW_WATF_Q_LV%d", level);
    if (read_nonempty_value(profile, quantum)) {
        cfg.vow_watf_q_lv[level] = cfg.vow_sta_dwrr_quantum[level] = u8(up_to<0xFF>(parse_decimal(profile.value)));
        LOG(LOG_CFG, LOG_OFF, "%s --> %d\n", quantum.text, cfg.vow_watf_q_lv[level]);
    } else {
        cfg.vow_watf_q_lv[level] = u8(4 * (level + 1));
    }
}

static void load_watf_stations(const PROFILE &profile, u32 level)
{
    if (!read_profile_value(profile, KEY_NAME("VOW_WATF_MAC_LV%d", level), PROFILE_VALUE_SIZE, TRIM))
        return;
    for (char *token = rstrtok(profile.value, ","); token; token = rstrtok(nullptr, ",")) {
        char entry[2 + MAC_TEXT_LEN + 1] = {char('0' + level), '-'};
        trim_end(token);
        token = skip_blanks(token);
        if (std::strlen(token) != MAC_TEXT_LEN)
            continue;
        os_move_mem(entry + 2, token, MAC_TEXT_LEN);
        set_vow_watf_add_entry(profile.pAd, entry);
        LOG(LOG_CFG, LOG_OFF, "%d-%s", level, token);
    }
}

void vsmp_read_vow_parms_from_file(VSMP_ADAPTER *pAd, char *value, const char *text)
{
    const PROFILE profile{.pAd = pAd, .value = value, .text = text};
    LOG(LOG_CFG, LOG_TRACE, "%s: begin --> \n", __func__);
    load_nonempty_keys(profile, kAirtime);
    for (u32 level = 0; pAd->vow_cfg.vow_watf_en && level < VOW_WATF_LEVEL_NUM; level++)
        load_watf_quantum(profile, level);
    for (u32 level = 0; pAd->vow_cfg.vow_watf_en && level < VOW_WATF_LEVEL_NUM; level++)
        load_watf_stations(profile, level);
    load_nonempty_keys(profile, kFairRoundRobin);
}

// --- random early drop and CP support -------------------------------------------------------------------------------
static s32 set_red_enabled(VSMP_ADAPTER *pAd, u32, char *text) { return pAd->red_en = parse_decimal(text) != 0; }
static s32 set_cp_support(VSMP_ADAPTER *pAd, u32, char *text) { return pAd->cp_support = u8(parse_decimal(text)); }

void vsmp_read_red_parms_from_file(VSMP_ADAPTER *pAd, char *value, const char *text)
{
    constexpr PROFILE_KEY row = {"RED_Enable", TRIM, load_single_value, set_red_enabled, "RED_Enable --> %d\n"};
    LOG(LOG_CFG, LOG_TRACE, "%s: begin --> \n", __func__);
    load_nonempty_keys({.pAd = pAd, .value = value, .text = text}, {&row, 1});
}

void vsmp_read_cp_parms_from_file(VSMP_ADAPTER *pAd, char *value, const char *text)
{
    constexpr PROFILE_KEY row = {"CP_SUPPORT", TRIM, load_single_value, set_cp_support, "CP_SUPPORT --> %d\n"};
    LOG(LOG_CFG, LOG_TRACE, "%s: begin --> \n", __func__);
    load_nonempty_keys({.pAd = pAd, .value = value, .text = text}, {&row, 1});
}
