// Requests to the thread that programs the chip. Each returns an HWCTRL_STATUS_*. Those that wait say so.
#pragma once

#include "ql_wifi/records/adapter.h"

struct TX_STATISTIC;

[[nodiscard]] int HW_WAIT_FOR_REQUESTS(VSMP_ADAPTER *); // waits until all earlier requests are done, 30 s at most

// --- stations ----------------------------------------------------------------------------------------------------
// Waits, 2 s at most, if the WCID belongs to a station or a link. WCID 128 is a group entry.
[[nodiscard]] int VSMP_STA_ENTRY_ADD(VSMP_ADAPTER *, u32 wcid, const u8 *addr, u8 is_group, u8 is_reset);
[[nodiscard]] int HW_SET_DEL_ASIC_WCID(VSMP_ADAPTER *, u32 wcid); // WCID_NONE: all
[[nodiscard]] int HW_SET_ASIC_WCID_AAD_OM(VSMP_ADAPTER *, u32 wcid, u8 on);
[[nodiscard]] int HW_ADDREMOVE_KEYTABLE(VSMP_ADAPTER *, const SEC_KEY_REQUEST *);
[[nodiscard]] int HW_SET_BA_REC(VSMP_ADAPTER *, u8 wcid, u8 tid, u16 sn, u8 win_size, u8 is_add,
                                u32 session_type); // BA_SESSION_*
// Asks the firmware for a station's counts; sleeps. It counts from 0 after each answer, so the sums are kept here.
[[nodiscard]] int query_and_add_tx_statistic(VSMP_ADAPTER *, u32 fields, u8 wcid, TX_STATISTIC *);
[[nodiscard]] int update_tx_totals(VSMP_ADAPTER *); // of all stations: TxSuccessCount and the counts beside it
[[nodiscard]] int HW_GET_TX_STATISTIC(VSMP_ADAPTER *, u32 fields, u8 wcid); // adds up in StaTxCount

// --- interfaces --------------------------------------------------------------------------------------------------
[[nodiscard]] int HW_UPDATE_BSSINFO(VSMP_ADAPTER *, BSS_INFO_ARGUMENT);
[[nodiscard]] int HW_SET_SLOTTIME(VSMP_ADAPTER *, u8 use_short, u8 channel, WDEV *);
[[nodiscard]] int HW_SET_RTS_THLD(VSMP_ADAPTER *, WDEV *, u8 pkt_thld, u32 len_thld);

// These three wait. 0: the firmware accepted it.
[[nodiscard]] int HW_SET_RTS_THLD_AND_WAIT(VSMP_ADAPTER *, WDEV *, u8 pkt_thld, u32 len_thld);
[[nodiscard]] int HW_SET_ASIC_WCID_AAD_OM_AND_WAIT(VSMP_ADAPTER *, u32 wcid, u8 on);
[[nodiscard]] int HW_UPDATE_PROTECTION_AND_WAIT(VSMP_ADAPTER *); // of all bands, as their interfaces need it now

[[nodiscard]] int HW_SET_PBC_CTRL(VSMP_ADAPTER *, WDEV *, MAC_TABLE_ENTRY *, u8 type); // null: all of them
[[nodiscard]] int HW_BECON_UPDATE(VSMP_ADAPTER *, WDEV *, u8 reason);                  // BCN_REASON_*
// Length and positions count from the start of the descriptor.
[[nodiscard]] int HW_SET_BCN_OFFLOAD(VSMP_ADAPTER *, u8 wdev_idx, u32 len, u8 enable, u8 is_tim, u32 tim_pos,
                                     u32 csa_pos);

// --- TX burst ----------------------------------------------------------------------------------------------------
// Each feature asks with its own priority, 0 to 8. The highest of all interfaces with the same EDCA set wins.
[[nodiscard]] int HW_SET_TX_BURST(VSMP_ADAPTER *, WDEV *, u8 ac, u8 priority, u16 txop, u8 enable);
[[nodiscard]] int VSMP_SET_TX_BURST(VSMP_ADAPTER *, WDEV *, u8 enable); // waits. 0: the chip took it
// For handlers, at once: sets the burst that each link and station asks for, with priority 0.
void set_wdev_tx_burst(VSMP_ADAPTER *, WDEV *, u8 enable);
void release_edca_set(VSMP_ADAPTER *, WDEV *); // its bursts end, too

// --- radio -------------------------------------------------------------------------------------------------------
constexpr u8 RADIO_CTRL_ON = 1, RADIO_CTRL_OFF = 2;
// Waits, 2 s at most. Band 2: all bands.
[[nodiscard]] int VSMP_RADIO_ON_OFF_CTRL(VSMP_ADAPTER *, u8 band, u8 on); // RADIO_CTRL_*
[[nodiscard]] int VSMP_GREENAP_ON_OFF_CTRL(VSMP_ADAPTER *, u8 band, u8 on);
[[nodiscard]] int VSMP_SET_THERMAL_RADIO_OFF(VSMP_ADAPTER *);
[[nodiscard]] int VSMP_GET_TEMPERATURE(VSMP_ADAPTER *, u32 *temperature); // waits, 100 ms at most; 0 without an answer

// --- counters ----------------------------------------------------------------------------------------------------
[[nodiscard]] int VSMP_UPDATE_RAW_COUNTER(VSMP_ADAPTER *);
[[nodiscard]] int NICUpdateRawCountersNew(VSMP_ADAPTER *);
[[nodiscard]] int VSMP_SET_UPDATE_RSSI(VSMP_ADAPTER *);

// --- airtime -----------------------------------------------------------------------------------------------------
[[nodiscard]] int VSMP_SET_STA_DWRR(VSMP_ADAPTER *, const MAC_TABLE_ENTRY *); // into the group of its BSS, or of links
[[nodiscard]] int VSMP_SET_STA_DWRR_QUANTUM(VSMP_ADAPTER *, u8 restore, u8 quantum);

// --- client links ------------------------------------------------------------------------------------------------
[[nodiscard]] int HW_APCLI_BF_CAP_CONFIG(VSMP_ADAPTER *, const MAC_TABLE_ENTRY *);
[[nodiscard]] int HW_APCLI_BF_REPEATER_CONFIG(VSMP_ADAPTER *, const MAC_TABLE_ENTRY *);
[[nodiscard]] int HW_STA_BF_SOUNDING_ADJUST(VSMP_ADAPTER *, u32, u32); // for chips that need it
[[nodiscard]] int HW_AP_TXBF_TX_APPLY(VSMP_ADAPTER *, u8 enable);
[[nodiscard]] int HW_ADD_REPT_ENTRY(VSMP_ADAPTER *, WDEV *, const u8 *addr); // the client counts as pending until then
[[nodiscard]] int HW_REMOVE_REPT_ENTRY(VSMP_ADAPTER *, u8 link, u8 cli_idx);

extern const CMD_HDLR_ROW hw_ctrl_commands[]; // for the internal command thread
