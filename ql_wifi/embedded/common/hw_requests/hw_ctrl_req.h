// Functions that queue a request for the thread that programs the chip (request_thread.h). Most of them don't wait
// until the request has ended. The comments say which functions wait, and which don't use the queue.
#pragma once

#include "ql_wifi/records/adapter.h"

struct TX_STATISTIC;

// waits up to 30 s until all requests that are queued now have ended
Status HW_WAIT_FOR_REQUESTS(VSMP_ADAPTER *);

// --- stations ----------------------------------------------------------------------------------------------------
// Queues a new entry for the chip's station table. For a station, a repeater client or a root access point, also waits
// up to 2 s until the request has ended. An entry for group frames has is_group = 1 or WCID 128. With is_reset = 1, the
// chip clears the old entry first.
Status VSMP_STA_ENTRY_ADD(VSMP_ADAPTER *, u32 wcid, const u8 *addr, u8 is_group, u8 is_reset);
// deletes an entry of the chip's station table, or all entries if wcid is WCID_NONE
void HW_SET_DEL_ASIC_WCID(VSMP_ADAPTER *, u32 wcid);
Status HW_SET_ASIC_WCID_AAD_OM(VSMP_ADAPTER *, u32 wcid, u8 on);
Status HW_ADDREMOVE_KEYTABLE(VSMP_ADAPTER *, const SEC_KEY_REQUEST *);
// adds or deletes the firmware's record of a block-ack session; session_type: BA_SESSION_*
Status HW_SET_BA_REC(VSMP_ADAPTER *, u8 wcid, u8 tid, u16 sn, u8 win_size, u8 is_add, u32 session_type);
// Requests a station's TX counters from the firmware. The firmware resets its counters after each response, so this
// function adds them to the driver's sums. Queues no request, but sleeps until the firmware answers.
Status query_and_add_tx_statistic(VSMP_ADAPTER *, u32 fields, u8 wcid, TX_STATISTIC *);
// Adds the TX counters of all stations to TxSuccessCount, TxFailCount, TxCurBwCount and TxOtherBwCount. Does nothing if
// the driver adapts the rates, since AsicTxCntUpdate() then counts these frames. Queues no request, but sleeps until
// the firmware answers.
Status update_tx_totals(VSMP_ADAPTER *);
// queues a call of query_and_add_tx_statistic()
void HW_GET_TX_STATISTIC(VSMP_ADAPTER *, u32 fields, u8 wcid);

// --- interfaces --------------------------------------------------------------------------------------------------
void HW_UPDATE_BSSINFO(VSMP_ADAPTER *, BSS_INFO_ARGUMENT);
void HW_SET_SLOTTIME(VSMP_ADAPTER *, u8 use_short, u8 channel, WDEV *);
Status HW_SET_RTS_THLD(VSMP_ADAPTER *, WDEV *, u8 pkt_thld, u32 len_thld);

// The functions whose names end in _AND_WAIT return STATUS_OK if the firmware accepted the setting, or if no command
// was necessary. They wait up to 2 s.
Status HW_SET_RTS_THLD_AND_WAIT(VSMP_ADAPTER *, WDEV *, u8 pkt_thld, u32 len_thld);
Status HW_SET_ASIC_WCID_AAD_OM_AND_WAIT(VSMP_ADAPTER *, u32 wcid, u8 on);
// Sends the protection that the interfaces of each band need now. Sends nothing while a private command forces RTS.
// Fails if the firmware refuses the protection. Queues no request, but sleeps until the firmware answers.
Status HwCtrlUpdateProtect(VSMP_ADAPTER *);

// Changes how many packets the firmware's queues may hold. Type 1 sets the limits in PbcUpBound, and type 0 removes all
// limits. A null WDEV stands for all interfaces, a null MAC_TABLE_ENTRY for all stations.
void HW_SET_PBC_CTRL(VSMP_ADAPTER *, WDEV *, MAC_TABLE_ENTRY *, u8 type);
void HW_BECON_UPDATE(VSMP_ADAPTER *, WDEV *, u8 reason); // BCN_REASON_*
// Queues a beacon (or a TIM frame, if is_tim is 1) for the firmware. If "enable" is 0, stops the beacon. len, tim_pos
// and csa_pos count from the start of the TX descriptor, which is in front of the frame.
void HW_SET_BCN_OFFLOAD(VSMP_ADAPTER *, u8 wdev_idx, u32 len, u8 enable, u8 is_tim, u32 tim_pos, u32 csa_pos);

// --- TX burst ----------------------------------------------------------------------------------------------------
// Starts or ends a TX burst of an interface. Each feature that uses bursts has its own priority, 0 to 8. Among all
// interfaces with the same EDCA set, the burst with the highest priority applies.
void HW_SET_TX_BURST(VSMP_ADAPTER *, WDEV *, u8 ac, u8 priority, u16 txop, u8 enable);
// Starts or ends the interface's usual TX burst, which has the lowest priority, 0. Called when a BSS or a client link
// starts or ends, and when a station or a repeater client joins. Only for handlers of requests, because this function
// doesn't queue its firmware command.
void set_wdev_tx_burst(VSMP_ADAPTER *, WDEV *, u8 enable);
// Releases the interface's EDCA set. Other interfaces with this set lose the TX bursts that this interface has
// requested. Only for handlers of requests, because this function doesn't queue its firmware command.
void release_edca_set(VSMP_ADAPTER *, WDEV *);

// --- radio -------------------------------------------------------------------------------------------------------
constexpr u8 RADIO_CTRL_ON = 1, RADIO_CTRL_OFF = 2;
// Switches the radio of one band, or of both bands if "band" is 2. Waits up to 2 s.
Status VSMP_RADIO_ON_OFF_CTRL(VSMP_ADAPTER *, u8 band, u8 on); // on: RADIO_CTRL_*
Status VSMP_GREENAP_ON_OFF_CTRL(VSMP_ADAPTER *, u8 band, u8 on);
void VSMP_SET_THERMAL_RADIO_OFF(VSMP_ADAPTER *);
// Stores the chip's temperature in degrees. Waits up to 100 ms for it. Without a response, *temperature is 0.
Status VSMP_GET_TEMPERATURE(VSMP_ADAPTER *, u32 *temperature);

// --- counters ----------------------------------------------------------------------------------------------------
void VSMP_UPDATE_RAW_COUNTER(VSMP_ADAPTER *);
void NICUpdateRawCountersNew(VSMP_ADAPTER *);
void VSMP_SET_UPDATE_RSSI(VSMP_ADAPTER *);

// --- airtime -----------------------------------------------------------------------------------------------------
// Assigns a station to the airtime group of its BSS, and a root access point to the group of client links.
void VSMP_SET_STA_DWRR(VSMP_ADAPTER *, const MAC_TABLE_ENTRY *);
void VSMP_SET_STA_DWRR_QUANTUM(VSMP_ADAPTER *, u8 restore, u8 quantum);

// --- client links ------------------------------------------------------------------------------------------------
void HW_APCLI_BF_CAP_CONFIG(VSMP_ADAPTER *, const MAC_TABLE_ENTRY *);
void HW_APCLI_BF_REPEATER_CONFIG(VSMP_ADAPTER *, const MAC_TABLE_ENTRY *);
void HW_STA_BF_SOUNDING_ADJUST(VSMP_ADAPTER *, u32, u32); // no effect on this chip
void HW_AP_TXBF_TX_APPLY(VSMP_ADAPTER *, u8 enable);
// Queues the registration of a repeater client. ReptInsertPending counts this client until the request runs.
void HW_ADD_REPT_ENTRY(VSMP_ADAPTER *, WDEV *, const u8 *addr);
Status HW_REMOVE_REPT_ENTRY(VSMP_ADAPTER *, u8 link, u8 cli_idx);

// handler of the internal command that switches the radios off when the chip is too hot
extern const CMD_HDLR_ROW hw_ctrl_commands[];
