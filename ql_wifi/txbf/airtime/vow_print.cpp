// Private commands that print the driver's airtime settings, and the tables of the chip's scheduler.
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/private_commands.h"
#include "ql_wifi/txbf/airtime/vow.h"
#include "ql_wifi/txbf/airtime/vow_watf.h"

#include <array>

#define PRINT(...) LOG(LOG_ANY, LOG_ERROR, __VA_ARGS__)

namespace {

// Handles a command whose text is the index of a station or group.
template <u32 BELOW, auto Show>
bool show_selected_entry(VSMP_ADAPTER *pAd, char *text)
{
    s32 n;
    if (!text || parse_number_list(text, {&n, 1}) != 1 || n < 0 || u32(n) >= BELOW)
        return false;
    Show(pAd, u32(n));
    return true;
}
template <u32 BELOW, auto Show>
bool show_all_entries(VSMP_ADAPTER *pAd, char *)
{
    for (u32 n = 0; n < BELOW; n++)
        Show(pAd, n);
    return true;
}

// --- settings -------------------------------------------------------------------------------------------------------
void show_station_airtime_config(VSMP_ADAPTER *pAd, u32 wcid)
{
    constexpr const char *rules[] = {"No change.", "To BE.", "To BK.", "Unknown"};
    const VOW_STA_CFG &sta = pAd->vow_sta_cfg[wcid];
    PRINT("%s: ************ sta%d ***********\n", "show_vow_sta_conf", wcid);
    PRINT("Group --> %u\n", sta.group);
    PRINT("Priority --> %s(%u)\n", rules[sta.ac_change_rule & 3], sta.ac_change_rule);
    for (u32 ac = 0; ac < WMM_QUE_NUM; ac++) {
        const u8 id = sta.dwrr_quantum[ac];
        PRINT("Ac%d --> %uus(%u)\n", ac, 256 * pAd->vow_cfg.vow_sta_dwrr_quantum[id % VOW_QUANTUM_NUM], id);
    }
}

void show_group_airtime_config(VSMP_ADAPTER *pAd, u32 group)
{
    const VOW_GROUP_CFG &cfg = pAd->vow_bss_cfg[group];
    const auto show_switch = [](const char *line, u32 on) { PRINT(line, on ? "Enable" : "Disable", on); };
    PRINT("%s: ************** Group%d **********\n", "show_vow_bss_conf", group);
    show_switch("BW control --> %s(%d)\n", pAd->vow_cfg.bss_enable >> group & 1);
    show_switch("Airtime control --> %s(%d)\n", cfg.airtime_ctrl_en);
    show_switch("Rate control --> %s(%d)\n", cfg.rate_ctrl_en);
    PRINT("Rate --> %u/%uMbps\n", cfg.max_rate, cfg.min_rate);
    PRINT("Airtime ratio --> %u/%u %% \n", cfg.max_ratio, cfg.min_ratio);
    PRINT("Rate token --> %u Byte(%u)/%u Byte(%u)\n", cfg.max_rate_token / 8, cfg.max_rate_token,
          cfg.min_rate_token / 8, cfg.min_rate_token);
    PRINT("Rate bucket --> %u Byte/%u Byte\n", 1024 * cfg.max_rate_bucket_size, 1024 * cfg.min_rate_bucket_size);
    PRINT("Airtime token --> %u us(%u)/%u us(%u)\n", cfg.max_airtime_token / 8, cfg.max_airtime_token,
          cfg.min_airtime_token / 8, cfg.min_airtime_token);
    PRINT("Airtime bucket --> %u us/%u us\n", 1024 * cfg.max_airtime_bucket_size, 1024 * cfg.min_airtime_bucket_size);
}

bool show_vow_info(VSMP_ADAPTER *pAd, char *)
{
    const VOW_FEATURE_CFG &cfg = pAd->vow_cfg;
    PRINT("======== VOW Control Information ========\n");
    PRINT("ATC Enbale: %d\n", cfg.en_bw_ctrl);
    PRINT("ATF Enbale: %d\n", cfg.en_airtime_fairness);
    PRINT("WATF Enable: %d\n", cfg.vow_watf_en);
    PRINT("en_bw_refill: %d\n", cfg.en_bw_refill);
    PRINT("en_txop_no_change_bss: %d\n", cfg.en_txop_no_change_bss);
    PRINT("dbdc0_search_rule: %d\n", cfg.dbdc0_search_rule);
    PRINT("dbdc1_search_rule: %d\n", cfg.dbdc1_search_rule);
    PRINT("refill_period: %d\n", cfg.refill_period);
    PRINT("======== VOW Max Deficit Information ========\n");
    PRINT("VOW Max Deficit(unit 256us): %d\n", cfg.sta_max_wait_time);
    PRINT("======== VOW Quantum Information ========\n");
    for (u32 id = 0; id < 4; id++)
        PRINT("Quantum ID %d value(unit 256us): %d\n", id, cfg.vow_sta_dwrr_quantum[id]);
    return true;
}

bool show_vow_rx_time(VSMP_ADAPTER *pAd, char *)
{
    u32 other[HDEV_BAND_NUM], obss[HDEV_BAND_NUM];
    for (u8 band = 0; band < HDEV_BAND_NUM; band++)
        if (!vow_get_rx_time_counter(pAd, VOW_RX_TIME_NON_WIFI, band, &other[band]) ||
            !vow_get_rx_time_counter(pAd, VOW_RX_TIME_OBSS, band, &obss[band]))
            return false;
    PRINT("%s: nonwifi %u/%u, obss %u/%u.\n", __func__, other[0], other[1], obss[0], obss[1]);
    return true;
}

// --- the scheduler's tables -----------------------------------------------------------------------------------------
constexpr u32 STATIONS = 0x80220000, GROUPS = 0x80440000, GROUP_DEFICITS = 0x80460000, STATION_DEFICITS = 0x80000000;

std::array<u32, 4> read_scheduler_row(VSMP_ADAPTER *pAd, u32 select)
{
    constexpr u32 REG_SELECT = 0x8388, REG_DATA = 0x8350;
    reg_write(pAd, REG_SELECT, select);
    std::array<u32, 4> data;
    for (u32 i = 0; i < data.size(); i++)
        data[i] = reg_read(pAd, REG_DATA + 4 * i);
    return data;
}

template <u32 TABLE, u32 FIRST>
void print_scheduler_row(VSMP_ADAPTER *pAd, u32 row)
{
    constexpr const char *line = TABLE == STATIONS ? "STA%d~%d: 0x%08X, 0x%08X, 0x%08X, 0x%08X.\n"
                                 : FIRST           ? "Group%d config: 0x%08X, 0x%08X, 0x%08X, 0x%08X.\n"
                                                   : "Group%d BitMap: 0x%08X, 0x%08X, 0x%08X, 0x%08X.\n";
    const auto [a, b, c, d] = read_scheduler_row(pAd, TABLE | (FIRST + row));
    if constexpr (TABLE == STATIONS)
        PRINT(line, 8 * row, 8 * row + 7, a, b, c, d);
    else
        PRINT(line, row, a, b, c, d);
}

void show_airtime_token(VSMP_ADAPTER *pAd, u32 group)
{
    const auto data = read_scheduler_row(pAd, GROUPS | (32 + group));
    PRINT("Group%d airtime token: max 0x%08X, min 0x%08X.\n", group, data[1], data[0]);
}
void show_length_token(VSMP_ADAPTER *pAd, u32 group)
{
    const auto data = read_scheduler_row(pAd, GROUPS | (32 + group));
    PRINT("Group%d length token: max 0x%08X, min 0x%08X\n", group, data[3], data[2]);
}
void show_group_deficit(VSMP_ADAPTER *pAd, u32 group)
{
    const auto data = read_scheduler_row(pAd, GROUP_DEFICITS | group);
    PRINT("Group%d airtime token: max 0x%08X, min 0x%08X\n", group, data[2], data[3]);
}
void show_station_deficit(VSMP_ADAPTER *pAd, u32 wcid)
{
    u32 deficit[WMM_QUE_NUM];
    for (u32 ac = 0; ac < WMM_QUE_NUM; ac++)
        deficit[ac] = read_scheduler_row(pAd, STATION_DEFICITS | (wcid * WMM_QUE_NUM + ac))[2];
    PRINT("Sta%d deficit token: ac0 0x%08X, ac1 0x%08X, ac2 0x%08X, ac3 0x%08X\n", wcid, deficit[0], deficit[1],
          deficit[2], deficit[3]);
}

bool show_vow_dump_vow(VSMP_ADAPTER *pAd, char *)
{
    for (u32 offset = 0x8340; offset <= 0x83BC; offset += 4)
        PRINT("0x%0x -> 0x%0x\n", offset, reg_read(pAd, offset));
    return true;
}

// --- table of commands ----------------------------------------------------------------------------------------------
constexpr u32 GROUP = VOW_GROUP_NUM, STATION = MAX_LEN_OF_MAC_TABLE;
bool show_vow_help(VSMP_ADAPTER *, char *);

constexpr PRIV_CMD_ENTRY kShow[] = {
    {"vow_rx_time", show_vow_rx_time},
    {"vow_sta_conf", show_selected_entry<STATION, show_station_airtime_config>},
    {"vow_all_sta_conf", show_all_entries<STATION, show_station_airtime_config>},
    {"vow_bss_conf", show_selected_entry<GROUP, show_group_airtime_config>},
    {"vow_all_bss_conf", show_all_entries<GROUP, show_group_airtime_config>},
    {"vow_info", show_vow_info},
    {"vow_dump_vow", show_vow_dump_vow},
    {"vow_dump_sta", show_all_entries<16, print_scheduler_row<STATIONS, 0>>},
    {"vow_dump_bss_bitmap", show_all_entries<GROUP, print_scheduler_row<GROUPS, 0>>},
    {"vow_dump_bss", show_all_entries<GROUP, print_scheduler_row<GROUPS, 16>>},
    {"vow_show_bss_atoken", show_selected_entry<GROUP, show_airtime_token>},
    {"vow_show_bss_ltoken", show_selected_entry<GROUP, show_length_token>},
    {"vow_show_bss_dtoken", show_selected_entry<GROUP, show_group_deficit>},
    {"vow_show_sta_dtoken", show_selected_entry<STATION, show_station_deficit>},
    {"vow_watf_info", show_vow_watf_info},
    {"vow_help", show_vow_help},
};

bool show_vow_help(VSMP_ADAPTER *, char *)
{
    const auto needs = [](PRIV_CMD_PROC handler, auto... of) { return ((handler == of) || ...); };
    for (const PRIV_CMD_ENTRY &row : kShow) {
        const bool station = needs(row.handler, show_selected_entry<STATION, show_station_airtime_config>,
                                   show_selected_entry<STATION, show_station_deficit>);
        const bool group =
            needs(row.handler, show_selected_entry<GROUP, show_group_airtime_config>,
                  show_selected_entry<GROUP, show_airtime_token>, show_selected_entry<GROUP, show_length_token>,
                  show_selected_entry<GROUP, show_group_deficit>);
        PRINT("%s%s\n", row.keyword, station ? " = <wlanidx>" : group ? " = <group>" : "");
    }
    return true;
}

} // namespace

const COMMAND_FILE vow_print_cmds{.show = kShow};
