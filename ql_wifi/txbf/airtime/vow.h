// Airtime fairness: limits how much airtime each station and BSS uses. Each vow_set_* function under "firmware
// commands" builds one command from the settings in records/vow.h, and returns the status of this command. If a setting
// is too large for its field in the command, only its low bits are sent.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct MAC_TABLE_ENTRY;
struct VSMP_ADAPTER;
struct WDEV;
struct EDCA_SET;

// --- firmware commands -----------------------------------------------------------------------------------------------
enum : u32 { // subcmd of vow_set_sta
    ENUM_VOW_DRR_STA_ALL_CFG_ITEM = 0x00,
    ENUM_VOW_DRR_STA_BSS_GROUP_CFG_ITEM = 0x01,
    ENUM_VOW_DRR_PRIORITY_CFG_ITEM = 0x02,
    ENUM_VOW_DRR_AC0_QUA_ID_CFG_ITEM = 0x03, // 0x03 to 0x06, one for each access category
    ENUM_VOW_DRR_STA_MAX_WAIT_TIME_CFG_ITEM = 0x10,
    ENUM_VOW_DRR_GROUP_MAX_WAIT_TIME_CFG_ITEM = 0x11,
    ENUM_VOW_DRR_QUANTUM_CFG_ITEM = 0x20, // 0x20 to 0x27, one for each quantum
    ENUM_VOW_DRR_QUANTUM_ALL_CFG_ITEM = 0x28,
    ENUM_VOW_DRR_STA_PAUSE_CFG_ITEM = 0x30,
};
enum : u32 { // subcmd of vow_set_group
    ENUM_VOW_GROUP_ALL_CFG_ITEM = 0x00,
    ENUM_VOW_GROUP_MIN_RATE_TOKEN_CFG_ITEM = 0x01,
    ENUM_VOW_GROUP_MAX_RATE_TOKEN_CFG_ITEM = 0x02,
    ENUM_VOW_GROUP_MIN_AIRTIME_BUCKET_CFG_ITEM = 0x03,
    ENUM_VOW_GROUP_MIN_AIRTIME_TOKEN_CFG_ITEM = 0x04,
    ENUM_VOW_GROUP_MIN_RATE_BUCKET_CFG_ITEM = 0x05,
    ENUM_VOW_GROUP_MAX_AIRTIME_BUCKET_CFG_ITEM = 0x06,
    ENUM_VOW_GROUP_MAX_AIRTIME_TOKEN_CFG_ITEM = 0x07,
    ENUM_VOW_GROUP_MAX_RATE_BUCKET_CFG_ITEM = 0x08,
    ENUM_VOW_GROUP_MAX_WAIT_TIME_CFG_ITEM = 0x09,
    ENUM_VOW_GROUP_MAX_BACKLOG_SIZE_CFG_ITEM = 0x0A,
    ENUM_VOW_GROUP_ALL_GROUPS_CFG_ITEM = 0x10,
    ENUM_VOW_GROUP_DWRR_QUANTUM_CFG_ITEM = 0x20, // 0x20 to 0x2F, one for each group
    ENUM_VOW_GROUP_DWRR_QUANTUM_ALL_CFG_ITEM = 0x30,
};
// Values of subcmd in commands for the airtime of received frames. VOW_RX_AT_AIRTIME_EN belongs to cmd 1,
// VOW_RX_AT_ED_OFFSET and VOW_RX_AT_BACKOFF_TIME to cmd 3, and the others to cmd 2.
enum : u16 {
    VOW_RX_AT_AIRTIME_EN = 1,
    VOW_RX_AT_COUNTER_CLR = 1,
    VOW_RX_AT_OM_WMM_SEL = 3,
    VOW_RX_AT_BSS_WMM_MAP = 4,
    VOW_RX_AT_ED_OFFSET = 1,
    VOW_RX_AT_BACKOFF_TIME = 3,
};
enum : u16 { // subcmd of vow_set_at_estimator* (VOW_AT_*) and of vow_set_bad_node (VOW_BN_*)
    VOW_AT_EST_ENABLE = 1,
    VOW_AT_EST_MON_PERIOD = 2,
    VOW_AT_EST_GROUP_RATIO = 3,
    VOW_AT_EST_GROUP_BAND = 4,
    VOW_BN_ENABLE = 1,
    VOW_BN_MON_PERIOD = 2,
    VOW_BN_FALLBACK_TH = 3,
    VOW_BN_PER_TH = 4,
};
enum : u8 { // target of vow_set_backoff_time. The values 0 to 3 stand for the WMM sets
    VOW_BACKOFF_REPEATER = 4,
    VOW_BACKOFF_OM = 5,
    VOW_BACKOFF_NON_QOS = 6,
    VOW_BACKOFF_OBSS = 7,
};

Status vow_set_sta(VSMP_ADAPTER *, u8 wcid, u32 subcmd);
Status vow_set_sta_DWRR_max_time(VSMP_ADAPTER *);
Status vow_set_group(VSMP_ADAPTER *, u8 group, u32 subcmd);
Status vow_set_group_DWRR_max_time(VSMP_ADAPTER *);
Status vow_set_feature_all(VSMP_ADAPTER *);
Status vow_set_rx_airtime(VSMP_ADAPTER *, u16 cmd, u16 subcmd);
Status vow_set_wmm_selection(VSMP_ADAPTER *, u8 own_mac_idx);
Status vow_set_mbss2wmm_map(VSMP_ADAPTER *, u8 bss_idx);
Status vow_set_backoff_time(VSMP_ADAPTER *, u8 target);
Status vow_set_at_estimator(VSMP_ADAPTER *, u16 subcmd);
Status vow_set_at_estimator_group(VSMP_ADAPTER *, u16 subcmd, u8 group);
Status vow_set_bad_node(VSMP_ADAPTER *, u16 subcmd);

// Reads for how long other networks (VOW_RX_TIME_OBSS) or devices without Wi-Fi (VOW_RX_TIME_NON_WIFI) have used the
// channel. Returns false if the command fails, or if "target" has another value.
enum : u8 { VOW_RX_TIME_NON_WIFI = 1, VOW_RX_TIME_OBSS = 2 };
bool vow_get_rx_time_counter(VSMP_ADAPTER *, u8 target, u8 band, u32 *time);

// --- card, BSSs and stations -----------------------------------------------------------------------------------------
void vow_init(VSMP_ADAPTER *);
void vow_mbss_init(VSMP_ADAPTER *, WDEV *);
// Switches the printing of airtime counters ("vow_dvt_en") off, and clears their sums. Called whenever the BSSs of a
// band stop. When the card closes or a factory test starts, also clears the station lists of weighted airtime fairness
// (WATF), if WATF is on.
void vow_reset(VSMP_ADAPTER *);
void vow_group_band_map(VSMP_ADAPTER *, u8 band, u8 group);
void vow_set_client(VSMP_ADAPTER *, u8 group, u8 wcid);
u8 vow_group_of(const MAC_TABLE_ENTRY *);
// Resets the first four airtime quanta in the driver's settings. If weighted airtime fairness (WATF) is on, they get
// the quanta of its four levels, otherwise the defaults. Sends no command.
void vow_restore_quanta(VSMP_ADAPTER *);
void vow_update_om_wmm(VSMP_ADAPTER *, WDEV *, const EDCA_SET *);
// restarts the counters of A-MPDUs when "vow_dvt_en" begins to print them each second
void vow_restart_ampdu_counts(VSMP_ADAPTER *);
void vow_display_info_periodic(VSMP_ADAPTER *); // prints airtime counters if "vow_dvt_en" is on; called once a second

// --- weighted airtime fairness (WATF) --------------------------------------------------------------------------------
bool vow_watf_is_enabled(VSMP_ADAPTER *);
// Sets a station's airtime quantum by its level of weighted airtime fairness (WATF), for all access categories. A
// station that is in no WATF list has level 0. Does nothing if WATF is off. Sends no command.
void set_vow_watf_sta_dwrr(VSMP_ADAPTER *, const u8 *addr, u8 wcid);
