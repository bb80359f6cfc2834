#include "ql_wifi/txbf/airtime/vow_cmds.h"

#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/mcu/cmd_airtime.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/private_commands.h"
#include "ql_wifi/txbf/airtime/vow.h"
#include "ql_wifi/txbf/airtime/vow_cfg.h"
#include "ql_wifi/txbf/airtime/vow_watf.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <string_view>
#include <utility>

namespace {

using Numbers = const s32 *; // the numbers in the command's text
// Stores the last number of the command's text as the new setting, and replaces this number by the old setting. A
// second call therefore restores the old setting. Null: the command stores nothing.
using Store = void (*)(VSMP_ADAPTER *, s32 *);
// Sends the setting to the firmware, or writes it to the chip. Null: the command only stores the setting.
using Send = Status (*)(VSMP_ADAPTER *, Numbers);
constexpr u32 GROUP = VOW_GROUP_NUM, STATION = MAX_LEN_OF_MAC_TABLE, CATEGORY = WMM_QUE_NUM, SET = WMM_SET_NUM;
constexpr u32 ANY = 0x80000000, BYTE = 0x100, WORD = 0x10000;
// Limits of the chip for sizes in KB, for tokens of airtime, and for the exponent of the refill period.
constexpr u32 SIZE = 0x1000, AIRTIME_TOKEN = 0x800, PERIOD = 8;

struct VOW_ROW {
    // Name of the handler. The command's keyword is this name without "set_", unless `keyword` is set.
    const char *name;
    // Limits of the numbers in the command's text. Each number must be lower than its limit. 0: the text has no such
    // number
    u32 below[3];
    Store store;
    Send send;
    const char *usage;
    // Format of the log line after success. Its first placeholder is for `name`, the others are for the last numbers in
    // the command's text. Null: a default line.
    const char *line = nullptr;
    const char *failure = "%s: set command failed.\n";
    bool fails_on_refusal = true; // true: the command fails if the firmware refuses the setting
    const char *keyword = nullptr;
};

// --- storing values -------------------------------------------------------------------------------------------------
template <class T>
void exchange_value(T &stored, s32 &value)
{
    value = s32(std::exchange(stored, T(value)));
}

template <auto Field>
void swap_group_field(VSMP_ADAPTER *pAd, s32 *n)
{
    exchange_value(pAd->vow_bss_cfg[n[0]].*Field, n[1]);
}
template <auto Field>
void swap_station_field(VSMP_ADAPTER *pAd, s32 *n)
{
    exchange_value(pAd->vow_sta_cfg[n[0]].*Field, n[1]);
}
template <auto Field>
void swap_feature_field(VSMP_ADAPTER *pAd, s32 *n)
{
    exchange_value(pAd->vow_cfg.*Field, n[0]);
}
template <auto Field>
void swap_rx_field(VSMP_ADAPTER *pAd, s32 *n)
{
    exchange_value(pAd->vow_rx_time_cfg.*Field, n[0]);
}
template <auto Field>
void swap_rx_list_field(VSMP_ADAPTER *pAd, s32 *n) // n: index in the list, and the new value
{
    exchange_value((pAd->vow_rx_time_cfg.*Field)[n[0]], n[1]);
}

// Exchanges the limit of a group with n[1]. Then calculates the group's new tokens: how many bytes, or how much
// airtime, the chip grants the group in each refill period.
template <auto Field, auto Token, auto Convert, u8 WHICH>
void swap_group_limit_and_token(VSMP_ADAPTER *pAd, s32 *n)
{
    swap_group_field<Field>(pAd, n);
    pAd->vow_bss_cfg[n[0]].*Token = Convert(pAd, WHICH, u8(n[0]));
}

void swap_dbdc_search_rule(VSMP_ADAPTER *pAd, s32 *n)
{
    exchange_value(n[0] == 0 ? pAd->vow_cfg.dbdc0_search_rule : pAd->vow_cfg.dbdc1_search_rule, n[1]);
}
void swap_bss_enable(VSMP_ADAPTER *pAd, s32 *n)
{
    u16 &groups = pAd->vow_cfg.bss_enable;
    const u32 wanted = n[1] != 0;
    n[1] = groups >> n[0] & 1;
    groups = u16((groups & ~(1u << n[0])) | wanted << n[0]);
}
void swap_quantum(VSMP_ADAPTER *pAd, s32 *n) { exchange_value(pAd->vow_cfg.vow_sta_dwrr_quantum[n[0]], n[1]); }
void swap_quantum_id(VSMP_ADAPTER *pAd, s32 *n) { exchange_value(pAd->vow_sta_cfg[n[0]].dwrr_quantum[n[1]], n[2]); }
void swap_wmm_backoff(VSMP_ADAPTER *pAd, s32 *n) { exchange_value(pAd->vow_rx_time_cfg.wmm_backoff[n[0]][n[1]], n[2]); }

void swap_airtime_display_enable(VSMP_ADAPTER *pAd, s32 *n)
{
    if (n[0] && !pAd->vow_cfg.vow_dvt_en)
        vow_restart_ampdu_counts(pAd);
    exchange_value(pAd->vow_cfg.vow_dvt_en, n[0]);
}

// --- sending values to the firmware ---------------------------------------------------------------------------------
template <u32 ITEM>
Status send_airtime_group_setting(VSMP_ADAPTER *pAd, Numbers n)
{
    return vow_set_group(pAd, u8(n[0]), ITEM);
}
Status send_airtime_group_quantum(VSMP_ADAPTER *pAd, Numbers n)
{
    return vow_set_group(pAd, u8(n[0]), ENUM_VOW_GROUP_DWRR_QUANTUM_CFG_ITEM + u32(n[0]));
}
template <u32 ITEM>
Status send_airtime_ratio(VSMP_ADAPTER *pAd, Numbers n) // also sends the ratio to the airtime estimator
{
    const Status status = vow_set_group(pAd, u8(n[0]), ITEM);
    return first_failure(status, vow_set_at_estimator_group(pAd, VOW_AT_EST_GROUP_RATIO, u8(n[0])));
}
Status send_airtime_group_band(VSMP_ADAPTER *pAd, Numbers n)
{
    return vow_set_at_estimator_group(pAd, VOW_AT_EST_GROUP_BAND, u8(n[0]));
}
template <u32 ITEM>
Status send_station_setting(VSMP_ADAPTER *pAd, Numbers n)
{
    return vow_set_sta(pAd, u8(n[0]), ITEM);
}
Status send_station_quantum(VSMP_ADAPTER *pAd, Numbers n)
{
    return vow_set_sta(pAd, WCID_NONE, ENUM_VOW_DRR_QUANTUM_CFG_ITEM + u32(n[0]));
}
Status send_station_quantum_id(VSMP_ADAPTER *pAd, Numbers n)
{
    return vow_set_sta(pAd, u8(n[0]), ENUM_VOW_DRR_AC0_QUA_ID_CFG_ITEM + u32(n[1]));
}
template <auto Sender>
Status send_card_setting(VSMP_ADAPTER *pAd, Numbers)
{
    return Sender(pAd);
}
constexpr Send send_features = send_card_setting<vow_set_feature_all>;
template <u16 CMD, u16 SUBCMD>
Status send_rx_airtime_setting(VSMP_ADAPTER *pAd, Numbers)
{
    return vow_set_rx_airtime(pAd, CMD, SUBCMD);
}
template <u8 TARGET>
Status send_backoff(VSMP_ADAPTER *pAd, Numbers)
{
    return vow_set_backoff_time(pAd, TARGET);
}
Status send_wmm_backoff(VSMP_ADAPTER *pAd, Numbers n) { return vow_set_backoff_time(pAd, u8(n[0])); }
Status send_wmm_map(VSMP_ADAPTER *pAd, Numbers n) { return vow_set_mbss2wmm_map(pAd, u8(n[0])); }
Status send_wmm_selection(VSMP_ADAPTER *pAd, Numbers n) { return vow_set_wmm_selection(pAd, u8(n[0])); }
template <auto Sender, u16 SUBCMD>
Status send_vow_module_setting(VSMP_ADAPTER *pAd, Numbers)
{
    return Sender(pAd, SUBCMD);
}
template <u8 COMMAND>
Status send_counter_test_setting(VSMP_ADAPTER *pAd, Numbers n)
{
    return QlCmdSetVoWCounterCtrl(pAd, COMMAND, u8(n[0]));
}

Status set_station_power_save(VSMP_ADAPTER *pAd, Numbers n)
{
    constexpr u32 REG_STATION_TABLE = 0x23000, TABLE_IS_READ = 0x80000000, DOZES = 1u << 30;
    reg_write(pAd, REG_STATION_TABLE, TABLE_IS_READ);
    reg_update(pAd, 0x3000C + 0x100 * u32(n[0]), DOZES, n[1] ? DOZES : 0);
    return STATUS_OK;
}

// --- table of commands ----------------------------------------------------------------------------------------------
using G = VOW_GROUP_CFG;
using F = VOW_FEATURE_CFG;
using R = VOW_RX_AT_CFG;

// clang-format off
constexpr VOW_ROW kRows[] = {
    {"set_vow_min_rate_token", {GROUP, WORD}, swap_group_field<&G::min_rate_token>,
     send_airtime_group_setting<ENUM_VOW_GROUP_MIN_RATE_TOKEN_CFG_ITEM>, "<group>-<token>"},
    {"set_vow_max_rate_token", {GROUP, WORD}, swap_group_field<&G::max_rate_token>,
     send_airtime_group_setting<ENUM_VOW_GROUP_MAX_RATE_TOKEN_CFG_ITEM>, "<group>-<token>"},
    {"set_vow_min_airtime_token", {GROUP, AIRTIME_TOKEN}, swap_group_field<&G::min_airtime_token>,
     send_airtime_group_setting<ENUM_VOW_GROUP_MIN_AIRTIME_TOKEN_CFG_ITEM>, "<group>-<token>"},
    {"set_vow_max_airtime_token", {GROUP, AIRTIME_TOKEN}, swap_group_field<&G::max_airtime_token>,
     send_airtime_group_setting<ENUM_VOW_GROUP_MAX_AIRTIME_TOKEN_CFG_ITEM>, "<group>-<token>"},
    {"set_vow_min_rate_bucket", {GROUP, SIZE}, swap_group_field<&G::min_rate_bucket_size>,
     send_airtime_group_setting<ENUM_VOW_GROUP_MIN_RATE_BUCKET_CFG_ITEM>, "<group>-<size> 1K bytes"},
    {"set_vow_max_rate_bucket", {GROUP, SIZE}, swap_group_field<&G::max_rate_bucket_size>,
     send_airtime_group_setting<ENUM_VOW_GROUP_MAX_RATE_BUCKET_CFG_ITEM>, "<group>-<size> 1K bytes"},
    {"set_vow_min_airtime_bucket", {GROUP, BYTE}, swap_group_field<&G::min_airtime_bucket_size>,
     send_airtime_group_setting<ENUM_VOW_GROUP_MIN_AIRTIME_BUCKET_CFG_ITEM>, "<group>-<size> 1.024 ms"},
    {"set_vow_max_airtime_bucket", {GROUP, BYTE}, swap_group_field<&G::max_airtime_bucket_size>,
     send_airtime_group_setting<ENUM_VOW_GROUP_MAX_AIRTIME_BUCKET_CFG_ITEM>, "<group>-<size> 1.024 ms"},
    {"set_vow_max_wait_time", {GROUP, BYTE}, swap_group_field<&G::max_wait_time>,
     send_airtime_group_setting<ENUM_VOW_GROUP_MAX_WAIT_TIME_CFG_ITEM>, "<group>-<time> 1.024 ms"},
    {"set_vow_max_backlog_size", {GROUP, SIZE}, swap_group_field<&G::max_backlog_size>,
     send_airtime_group_setting<ENUM_VOW_GROUP_MAX_BACKLOG_SIZE_CFG_ITEM>, "<group>-<size> 1K bytes"},

    {"set_vow_bw_enable", {ANY}, swap_feature_field<&F::en_bw_ctrl>, send_features, "<0/1> 0:disable, 1:enable"},
    {"set_vow_refill_en", {ANY}, swap_feature_field<&F::en_bw_refill>, send_features, "<0/1> 0:disable, 1:enable"},
    {"set_vow_airtime_fairness_en", {ANY}, swap_feature_field<&F::en_airtime_fairness>, send_features, "<0/1> 0:disable, 1:enable"},
    {"set_vow_txop_switch_bss_en", {ANY}, swap_feature_field<&F::en_txop_no_change_bss>, send_features, "<0/1> 0:disable, 1:enable"},
    {"set_vow_dbdc_search_rule", {ANY, ANY}, swap_dbdc_search_rule, send_features, "<band>-<0/1> 0:WMM AC, 1:WMM set",
     "%s: set %u.\n"},
    {"set_vow_refill_period", {PERIOD}, swap_feature_field<&F::refill_period>, send_features, "<n> 2^n us"},
    {"set_vow_bss_enable", {GROUP, ANY}, swap_bss_enable, send_features, "<group>-<0/1> 0:disable, 1:enable"},
    {"set_vow_airtime_ctrl_en", {GROUP, ANY}, swap_group_field<&G::airtime_ctrl_en>, send_features,
     "<group>-<0/1> 0:disable, 1:enable", nullptr, "%s: set command failed.\n", true, "vow_airtime_control_en"},
    {"set_vow_bw_ctrl_en", {GROUP, ANY}, swap_group_field<&G::rate_ctrl_en>, send_features, "<group>-<0/1> 0:disable, 1:enable",
     nullptr, "%s: set command failed.\n", true, "vow_bw_control_en"},

    {"set_vow_bss_dwrr_quantum", {GROUP, BYTE}, swap_group_field<&G::dwrr_quantum>, send_airtime_group_quantum, "<group>-<quantum> 256 us",
     "%s: set group %d, quantum id %u.\n"},
    {"set_vow_group_dwrr_max_wait_time", {BYTE}, swap_feature_field<&F::group_max_wait_time>, send_card_setting<vow_set_group_DWRR_max_time>,
     "<time> 256 us"},
    {"set_vow_group2band_map", {GROUP, ANY}, swap_group_field<&G::band>, send_airtime_group_band, "<group>-<band>", "%s: group %d, band %u.\n"},

    {"set_vow_sta_dwrr_quantum", {VOW_QUANTUM_NUM, BYTE}, swap_quantum, send_station_quantum, "<qid>-<quantum> 256 us",
     "%s: set quantum id %u, val %d.\n"},
    {"set_vow_sta_dwrr_quantum_id", {STATION, CATEGORY, VOW_QUANTUM_NUM}, swap_quantum_id, send_station_quantum_id,
     "<wlanidx>-<ac>-<qid>", "%s: set sta %d, ac %d, quantum id %u.\n"},
    {"set_vow_sta_ac_priority", {STATION, 4}, swap_station_field<&VOW_STA_CFG::ac_change_rule>,
     send_station_setting<ENUM_VOW_DRR_PRIORITY_CFG_ITEM>, "<wlanidx>-<0/1/2> 0:disable, 1:BE, 2:BK",
     "%s: sta %d W AC change rule %d.\n", "%s: sta %d W ENUM_VOW_DRR_PRIORITY_CFG_ITEM failed.\n"},
    {"set_vow_sta_pause", {STATION, ANY}, swap_station_field<&VOW_STA_CFG::paused>, send_station_setting<ENUM_VOW_DRR_STA_PAUSE_CFG_ITEM>,
     "<wlanidx>-<0/1> 1:pause", "%s: sta %d set %u.\n", "", false},
    {"set_vow_sta_psm", {STATION, ANY}, nullptr, set_station_power_save, "<wlanidx>-<0/1> 1:power save", "%s: sta%d psm--> %u.\n",
     "", false},
    {"set_vow_sta_group", {STATION, GROUP}, swap_station_field<&VOW_STA_CFG::group>,
     send_station_setting<ENUM_VOW_DRR_STA_BSS_GROUP_CFG_ITEM>, "<wlanidx>-<group>", "%s: sta %d group %u.\n"},
    {"set_vow_dwrr_max_wait_time", {BYTE}, swap_feature_field<&F::sta_max_wait_time>, send_card_setting<vow_set_sta_DWRR_max_time>,
     "<time> 256 us"},
    {"set_vow_sta_frr_quantum", {256}, swap_feature_field<&F::vow_sta_frr_quantum>, nullptr, "<quantum> 256 us",
     "%s: set FRR quantum %d.\n"},

    {"set_vow_min_rate", {GROUP, WORD}, swap_group_limit_and_token<&G::min_rate, &G::min_rate_token, vow_convert_rate_token, 0>,
     send_airtime_group_setting<ENUM_VOW_GROUP_MIN_RATE_TOKEN_CFG_ITEM>, "<group>-<rate> Mbps", "%s: group %d set rate %u\n"},
    {"set_vow_max_rate", {GROUP, WORD}, swap_group_limit_and_token<&G::max_rate, &G::max_rate_token, vow_convert_rate_token, 1>,
     send_airtime_group_setting<ENUM_VOW_GROUP_MAX_RATE_TOKEN_CFG_ITEM>, "<group>-<rate> Mbps"},
    {"set_vow_min_ratio", {GROUP, BYTE}, swap_group_limit_and_token<&G::min_ratio, &G::min_airtime_token, vow_convert_airtime_token, 0>,
     send_airtime_ratio<ENUM_VOW_GROUP_MIN_AIRTIME_TOKEN_CFG_ITEM>, "<group>-<ratio> %"},
    {"set_vow_max_ratio", {GROUP, BYTE}, swap_group_limit_and_token<&G::max_ratio, &G::max_airtime_token, vow_convert_airtime_token, 1>,
     send_airtime_ratio<ENUM_VOW_GROUP_MAX_AIRTIME_TOKEN_CFG_ITEM>, "<group>-<ratio> %"},

    {"set_vow_rx_counter_clr", {ANY}, nullptr, send_rx_airtime_setting<2, VOW_RX_AT_COUNTER_CLR>, "<any>"},
    {"set_vow_rx_airtime_en", {ANY}, swap_rx_field<&R::rx_airtime_en>, send_rx_airtime_setting<1, VOW_RX_AT_AIRTIME_EN>,
     "<0/1> 0:disable, 1:enable"},
    {"set_vow_rx_ed_offset", {32}, swap_rx_field<&R::ed_offset>, send_rx_airtime_setting<3, VOW_RX_AT_ED_OFFSET>, "<value> 1.024(5b)"},
    {"set_vow_rx_obss_backoff", {WORD}, swap_rx_field<&R::obss_backoff>, send_backoff<VOW_BACKOFF_OBSS>, "<value> 1.024(16b)"},
    {"set_vow_rx_wmm_backoff", {SET, CATEGORY, WORD}, swap_wmm_backoff, send_wmm_backoff, "<wmm set>-<ac>-<value> 1.024(16b)",
     "%s: wmm %d ac %d set %u.\n"},
    {"set_vow_om_wmm_backoff", {CATEGORY, WORD}, swap_rx_list_field<&R::om_wmm_backoff>, send_backoff<VOW_BACKOFF_OM>,
     "<ac>-<value> 1.024(16b)", "%s: set ac %d, val = %u.\n"},
    {"set_vow_repeater_wmm_backoff", {CATEGORY, WORD}, swap_rx_list_field<&R::repeater_wmm_backoff>,
     send_backoff<VOW_BACKOFF_REPEATER>, "<ac>-<value> 1.024(16b)", "%s: set ac %d, val = %u.\n"},
    {"set_vow_rx_non_qos_backoff", {WORD}, swap_rx_field<&R::non_qos_backoff>, send_backoff<VOW_BACKOFF_NON_QOS>,
     "<value> 1.024(16b)"},
    {"set_vow_rx_bss_wmmset", {GROUP, SET}, swap_rx_list_field<&R::bss2wmm_map>, send_wmm_map, "<bss_idx>-<wmm set>",
     "%s: bss_idx %d set %u.\n"},
    {"set_vow_rx_om_wmm_sel", {SET, ANY}, swap_rx_list_field<&R::om_wmm_sel>, send_wmm_selection,
     "<om_idx>-<0/1> 0:RX WMM one by one, 1:OM MAC", "%s: OM MAC index %d set %u.\n"},

    {"set_vow_at_est_en", {ANY}, swap_feature_field<&F::at_estimator_en>, send_vow_module_setting<vow_set_at_estimator, VOW_AT_EST_ENABLE>,
     "<0/1> 0:disable, 1:enable", "%s: value %u.\n"},
    {"set_vow_at_mon_period", {WORD}, swap_feature_field<&F::at_monitor_period>,
     send_vow_module_setting<vow_set_at_estimator, VOW_AT_EST_MON_PERIOD>, "<period> ms", "%s: period %u.\n"},
    {"set_vow_bn_en", {ANY}, swap_feature_field<&F::bad_node_en>, send_vow_module_setting<vow_set_bad_node, VOW_BN_ENABLE>,
     "<0/1> 0:disable, 1:enable", "%s: value %u.\n"},
    {"set_vow_bn_mon_period", {WORD}, swap_feature_field<&F::bad_node_monitor_period>, send_vow_module_setting<vow_set_bad_node, VOW_BN_MON_PERIOD>,
     "<period> ms", "%s: period %u.\n"},
    {"set_vow_bn_fallback_th", {BYTE}, swap_feature_field<&F::bad_node_fallback_th>, send_vow_module_setting<vow_set_bad_node, VOW_BN_FALLBACK_TH>,
     "<count>", "%s: period %u.\n"},
    {"set_vow_bn_per_th", {BYTE}, swap_feature_field<&F::bad_node_per_th>, send_vow_module_setting<vow_set_bad_node, VOW_BN_PER_TH>, "<TX PER>",
     "%s: per %u.\n"},

    {"set_vow_counter_test", {ANY}, nullptr, send_counter_test_setting<1>, "<0/1> 0:disable, 1:enable", "%s: on = %d\n", "", false},
    {"set_vow_counter_test_period", {ANY}, nullptr, send_counter_test_setting<2>, "<period> ms", "%s: period = %d\n", "", false},
    {"set_vow_counter_test_band", {ANY}, nullptr, send_counter_test_setting<3>, "<band>", "%s: band = %d\n", "", false},
    {"set_vow_counter_test_avgcnt", {ANY}, nullptr, send_counter_test_setting<4>, "<count> seconds", "%s: avgcnt = %d\n", "", false},
    {"set_vow_counter_test_target", {ANY}, nullptr, send_counter_test_setting<5>, "<wlanidx>", "%s: target = %d\n", "", false},

    {"set_vow_dvt_en", {ANY}, swap_airtime_display_enable, nullptr, "<0/1> 0:disable, 1:enable", "%s: DVT enable %d.\n"},
    {"set_vow_monitor_sta", {STATION}, swap_feature_field<&F::vow_monitor_sta>, nullptr, "<num>", "%s: monitor sta%d.\n"},
    {"set_vow_monitor_bss", {17}, swap_feature_field<&F::vow_monitor_bss>, nullptr, "<num>", "%s: monitor bss%d.\n"},
    {"set_vow_monitor_mbss", {16}, swap_feature_field<&F::vow_monitor_mbss>, nullptr, "<num>", "%s: monitor mbss%d.\n"},
    {"set_vow_avg_num", {1000}, swap_feature_field<&F::vow_avg_num>, nullptr, "<num>", "%s: average numer %d.\n"},
    {"set_vow_show_sta", {127}, swap_feature_field<&F::vow_show_sta>, nullptr, "<num>", "%s: show station up to %d.\n"},
    {"set_vow_show_mbss", {17}, swap_feature_field<&F::vow_show_mbss>, nullptr, "<num>", "%s: show MBSS up to %d.\n"},

    {"set_vow_watf_en", {ANY}, swap_feature_field<&F::vow_watf_en>, send_features, "<0/1> 0:disable, 1:enable",
     "%s: vow_watf_en is set to %u.\n"},
};
// clang-format on

constexpr const char *keyword_of(const VOW_ROW &row) { return row.keyword ? row.keyword : row.name + 4; }
constexpr u32 num_command_values(const VOW_ROW &row) { return 1 + (row.below[1] != 0) + (row.below[2] != 0); }

// --- execution of commands ------------------------------------------------------------------------------------------
void log_vow_values(const VOW_ROW &row, const char *line, Numbers n)
{
    const u32 wanted = u32(std::count(line, line + std::strlen(line), '%')) - 1;
    const s32 *last = n + num_command_values(row) - std::min(wanted, num_command_values(row));
    if (wanted == 0)
        LOG(LOG_ANY, LOG_ERROR, line, row.name);
    else if (wanted == 1)
        LOG(LOG_ANY, LOG_ERROR, line, row.name, last[0]);
    else if (wanted == 2)
        LOG(LOG_ANY, LOG_ERROR, line, row.name, last[0], last[1]);
    else
        LOG(LOG_ANY, LOG_ERROR, line, row.name, last[0], last[1], last[2]);
}

bool store_and_send_vow_values(VSMP_ADAPTER *pAd, const VOW_ROW &row, const char *text)
{
    s32 n[3] = {};
    const u32 num = num_command_values(row);
    if (!text || parse_number_list(text, {n, num}) != num)
        return false;
    for (u32 i = 0; i < num; i++)
        if (n[i] < 0 || u32(n[i]) >= row.below[i])
            return false;

    s32 old[] = {n[0], n[1], n[2]};
    if (row.store)
        row.store(pAd, old);
    if (row.send && row.send(pAd, n) != STATUS_OK && row.fails_on_refusal) {
        if (row.store)
            row.store(pAd, old);
        if (std::strstr(row.failure, "%d")) // this text also prints the station's index
            LOG(LOG_ANY, LOG_ERROR, row.failure, row.name, n[0]);
        else
            LOG(LOG_ANY, LOG_ERROR, row.failure, row.name);
        return false;
    }
    log_vow_values(row, row.line ? row.line : num == 1 ? "%s: set %u.\n" : "%s: group %d set %u.\n", n);
    return true;
}

template <std::size_t ROW>
bool run_vow_command(VSMP_ADAPTER *pAd, char *text)
{
    return store_and_send_vow_values(pAd, kRows[ROW], text);
}

consteval std::size_t find_vow_row(std::string_view name)
{
    std::size_t row = 0;
    while (kRows[row].name != name)
        row++;
    return row;
}

constexpr const char *kOthers[] = {
    "vow_watf_q = <level>-<quantum> 256 us", "vow_watf_add_entry = <level>-<addr>",
    "vow_watf_del_entry = <level>-<addr>",   "vow_set_red_en = <0/1> 0:disable, 1:enable",
    "vow_set_red_tar_delay = <delay>",       "vow_set_red_show_sta = <wlanidx>",
};

bool set_vow_help(VSMP_ADAPTER *, char *)
{
    for (const VOW_ROW &row : kRows)
        LOG(LOG_ANY, LOG_ERROR, "%s = %s\n", keyword_of(row), row.usage);
    for (const char *line : kOthers)
        LOG(LOG_ANY, LOG_ERROR, "%s\n", line);
    return true;
}

constexpr PRIV_CMD_ENTRY kFurtherCommands[] = {{"vow_watf_q", set_vow_watf_q},
                                               {"vow_watf_add_entry", set_vow_watf_add_entry},
                                               {"vow_watf_del_entry", set_vow_watf_del_entry},
                                               {"vow_help", set_vow_help}};

template <std::size_t... ROW>
consteval auto build_command_table(std::index_sequence<ROW...>)
{
    std::array<PRIV_CMD_ENTRY, sizeof...(ROW) + std::size(kFurtherCommands)> all{
        PRIV_CMD_ENTRY{keyword_of(kRows[ROW]), run_vow_command<ROW>}...};
    std::copy(kFurtherCommands, std::end(kFurtherCommands), all.begin() + sizeof...(ROW));
    return all;
}
constexpr auto kSet = build_command_table(std::make_index_sequence<std::size(kRows)>{});

} // namespace

bool set_vow_airtime_ctrl_en(VSMP_ADAPTER *pAd, char *text)
{
    return run_vow_command<find_vow_row(__func__)>(pAd, text);
}
bool set_vow_bw_ctrl_en(VSMP_ADAPTER *pAd, char *text) { return run_vow_command<find_vow_row(__func__)>(pAd, text); }
bool set_vow_airtime_fairness_en(VSMP_ADAPTER *pAd, char *text)
{
    return run_vow_command<find_vow_row(__func__)>(pAd, text);
}
bool set_vow_rx_airtime_en(VSMP_ADAPTER *pAd, char *text) { return run_vow_command<find_vow_row(__func__)>(pAd, text); }
bool set_vow_max_rate(VSMP_ADAPTER *pAd, char *text) { return run_vow_command<find_vow_row(__func__)>(pAd, text); }
bool set_vow_min_rate(VSMP_ADAPTER *pAd, char *text) { return run_vow_command<find_vow_row(__func__)>(pAd, text); }
bool set_vow_max_ratio(VSMP_ADAPTER *pAd, char *text) { return run_vow_command<find_vow_row(__func__)>(pAd, text); }
bool set_vow_min_ratio(VSMP_ADAPTER *pAd, char *text) { return run_vow_command<find_vow_row(__func__)>(pAd, text); }
bool set_vow_sta_dwrr_quantum(VSMP_ADAPTER *pAd, char *text)
{
    return run_vow_command<find_vow_row(__func__)>(pAd, text);
}

const COMMAND_FILE vow_cmds{.set = kSet};
