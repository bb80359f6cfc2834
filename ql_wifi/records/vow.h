// Airtime fairness ("vow"): how much airtime each station and BSS may use. Quanta and maximum waiting times are in
// units of 256 us unless a comment says otherwise.
#pragma once

#include "ql_wifi/records/adapter_flags.h"
#include "ql_wifi/records/hdev.h"

constexpr u32 VOW_GROUP_NUM = 16;                       // number of groups; each BSS has a group of its own
constexpr u8 VOW_CLIENT_LINK_GROUP = VOW_GROUP_NUM - 1; // group of all client links. A sixteenth BSS would share it
constexpr u32 VOW_QUANTUM_NUM = 8;
constexpr u32 VOW_WATF_LEVEL_NUM = 4;
constexpr u32 VOW_WATF_ENTRY_NUM = 128;

struct VOW_STA_CFG {
    u8 dwrr_quantum[WMM_QUE_NUM]; // indexes into vow_sta_dwrr_quantum, for BK, BE, VI and VO
    u8 group;
    u8 reserved;
    u8 ac_change_rule; // access category in which the station's frames are sent. 0: their own, 1: BE, 2: BK
    u8 paused;
};

struct VOW_GROUP_CFG {
    u16 min_rate, max_rate;                              // Mbit/s
    u8 min_ratio, max_ratio;                             // percent of the airtime
    u16 min_rate_bucket_size, max_rate_bucket_size;      // KB
    u16 max_backlog_size;                                // KB
    u8 min_airtime_bucket_size, max_airtime_bucket_size; // units of 1.024 ms
    u8 max_wait_time;                                    // units of 1.024 ms
    u8 dwrr_quantum;
    u16 min_rate_token, max_rate_token;       // tokens for each refill period, in units of 1/8 byte
    u16 min_airtime_token, max_airtime_token; // tokens for each refill period, in units of 1/8 us
    u8 band;
    u8 rate_ctrl_en, airtime_ctrl_en;
};

struct VOW_WATF_LIST { // stations that have the same level of weighted airtime fairness (WATF)
    u8 vow_watf_num;
    u8 addr[VOW_WATF_ENTRY_NUM][ADDR_LEN];
};

struct VOW_FEATURE_CFG {
    u8 en_bw_ctrl, en_bw_refill;
    u8 en_airtime_fairness;
    u8 en_txop_no_change_bss;
    // Search rule of the scheduler, for each band. 0: by access category, 1: by WMM set.
    u8 dbdc0_search_rule, dbdc1_search_rule;
    u8 refill_period; // exponent n of a period of 2^n us
    u16 bss_enable;   // bit n: bandwidth control of group n is on
    u8 sta_max_wait_time, group_max_wait_time;
    u8 vow_sta_dwrr_quantum[VOW_QUANTUM_NUM];
    u8 at_estimator_en;
    u16 at_monitor_period; // ms
    u8 bad_node_en;
    u16 bad_node_monitor_period, bad_node_fallback_th, bad_node_per_th;

    // 1: airtime counters are printed each second. The fields vow_monitor_* and vow_show_* select the stations and BSSs
    u8 vow_dvt_en;
    u8 vow_monitor_sta, vow_monitor_bss, vow_monitor_mbss;
    u16 vow_avg_num;
    u32 vow_show_sta, vow_show_mbss;

    u8 vow_watf_en; // 1: weighted airtime fairness (WATF) is on. A station's level then determines its airtime quantum
    u8 vow_watf_q_lv[VOW_WATF_LEVEL_NUM];
    u8 vow_sta_frr_quantum;
};

struct VOW_RX_AT_CFG {
    u8 ed_offset; // units of 1.024 us
    u16 obss_backoff, non_qos_backoff;
    u8 om_wmm_sel[WMM_SET_NUM];
    u16 wmm_backoff[WMM_SET_NUM][WMM_QUE_NUM]; // backoff times for BK, BE, VI and VO
    u16 om_wmm_backoff[WMM_QUE_NUM], repeater_wmm_backoff[WMM_QUE_NUM];
    u8 bss2wmm_map[VOW_GROUP_NUM];
    u8 rx_airtime_en;
};

// Counters for the airtime statistics, which are printed each second while "vow_dvt_en" is on, and for their averages,
// which are printed every vow_avg_num seconds. vow_last_*: the chip's counters when the statistics were last printed.
// vow_sum_tx_rx_time: airtime of all stations since then. Other fields: sums since the last averages.
struct VOW_DISPLAY {
    u32 vow_tx_time[MAX_LEN_OF_MAC_TABLE], vow_rx_time[MAX_LEN_OF_MAC_TABLE];
    u32 vow_last_tx_time[MAX_LEN_OF_MAC_TABLE], vow_last_rx_time[MAX_LEN_OF_MAC_TABLE];
    u32 vow_tx_ok[MAX_LEN_OF_MAC_TABLE], vow_tx_fail[MAX_LEN_OF_MAC_TABLE];
    u32 vow_tx_bss_byte[4], vow_rx_bss_byte[4]; // the chip has byte counters for four BSSs
    u32 vow_tx_mbss_byte[VOW_GROUP_NUM], vow_rx_mbss_byte[VOW_GROUP_NUM];
    u32 vow_sum_tx_rx_time, vow_avg_sum_time, vow_ampdu_cnt, vow_interval, vow_last_free_cnt;
    u16 vow_idx; // seconds since the averages were last printed
};

struct Airtime {
    VOW_STA_CFG vow_sta_cfg[MAX_LEN_OF_MAC_TABLE];
    VOW_GROUP_CFG vow_bss_cfg[VOW_GROUP_NUM];
    VOW_FEATURE_CFG vow_cfg;
    VOW_RX_AT_CFG vow_rx_time_cfg;
    VOW_WATF_LIST vow_watf_list[VOW_WATF_LEVEL_NUM];
    VOW_DISPLAY vow_display;

    u8 red_en; // profile key "RED_Enable": random early drop in the firmware's queues
    u8 red_next;
    u8 cp_support; // profile key "CP_SUPPORT": mode 1 to 3 of the firmware's feature "CPS"; 0: the key is not set
};
