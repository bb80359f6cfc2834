#include "ql_wifi/embedded/common/hw_requests/hw_ctrl_req.h"

#include "ql_wifi/embedded/common/hw_requests/request_thread.h"
#include "ql_wifi/embedded/common/hw_requests/requests.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/radio/led.h"

Status HW_WAIT_FOR_REQUESTS(VSMP_ADAPTER *pAd)
{
    return HwCtrlEnqueueCmd(pAd,
                            {.CmdType = HWCMD_TYPE_LED, .CmdId = HWCMD_ID_NOP, .NeedWait = TRUE, .WaitTimeMs = 30'000});
}

static void do_nothing(VSMP_ADAPTER *, HWCTRL_REQ *) {}

constexpr u32 REG_EXP_ACK_TIME = 0x1380;
template <u32 Value>
static void write_expected_ack_time(VSMP_ADAPTER *pAd, HWCTRL_REQ *req)
{
    LOG(LOG_HW, LOG_TRACE,
        req->CmdId == HWCMD_ID_AP_ADJUST_EXP_ACK_TIME ? "CmdThread::CMDTHREAD_AP_ADJUST_EXP_ACK_TIME  "
                                                      : "CmdThread::CMDTHREAD_AP_RECOVER_EXP_ACK_TIME  ");
    reg_write(pAd, REG_EXP_ACK_TIME, Value);
}

// --- LED ---------------------------------------------------------------------------------------------------------
static void HwCtrlSetLEDStatus(VSMP_ADAPTER *pAd, const u8 &status)
{
    VSMPSetLEDStatus(pAd, status);
    LOG(LOG_HW, LOG_TRACE, "%s: CMDTHREAD_SET_LED_STATUS (LEDStatus = %d)", __func__, status);
}

// --- tables of requests; "hwctrl" prints the requests in this order ----------------------------------------------
HWCTRL_TABLE_ROW asic_requests[] = {
    {HWCMD_ID_UPDATE_RAW_COUNTER, HwCtrlUpdateRawCounters},
    {HWCMD_ID_STA_ENTRY_ADD, on_record<add_sta_entry>},
    {HWCMD_ID_APCLI_BF_CAP_CONFIG, update_client_bf_cap},
    {HWCMD_ID_APCLI_BF_REPEATER_CONFIG, on_record<convert_cloned_sta_to_normal>},
    {HWCMD_ID_STA_BF_SOUNDING_ADJUST, do_nothing},
    {HWCMD_ID_AP_TXBF_TX_APPLY, on_record<set_tx_beamforming_enabled>},
    {HWCMD_ID_TR_TABLE_INSERT, on_record<insert_tr_entry>},
    {HWCMD_ID_SET_BA_REC, on_record<HwCtrlSetBaRec>},
    {HWCMD_ID_UPDATE_BSSINFO, on_record<HwCtrlUpdateBssInfo>},
    {HWCMD_ID_BECON_UPDATE, on_record<HwCtrlHandleUpdateBeacon>},
    {HWCMD_ID_SET_TX_BURST, on_record<HwCtrlSetTxBurst>},
    {HWCMD_ID_AP_ADJUST_EXP_ACK_TIME, write_expected_ack_time<0x005400CA>},
    {HWCMD_ID_AP_RECOVER_EXP_ACK_TIME, write_expected_ack_time<0x002400CA>},
    {HWCMD_ID_SET_STA_DWRR, on_record<HwCtrlSetStaDWRR>},
    {HWCMD_ID_SET_STA_DWRR_QUANTUM, on_record<HwCtrlSetStaDWRRQuantum>},
    {HWCMD_ID_SET_UPDATE_RSSI, update_rssi},
    {HWCMD_ID_GET_TEMPERATURE, respond_with_temperature},
    {HWCMD_ID_SET_SLOTTIME, on_record<set_slot_time>},
    {HWCMD_ID_SET_BCN_OFFLOAD, on_record<HwCtrlSetBcnOffload>},
    {HWCMD_ID_ADD_REPT_ENTRY, on_record<add_rept_entry>, 0, uncount_pending_repeater_client},
    {HWCMD_ID_REMOVE_REPT_ENTRY, on_record<remove_rept_entry>},
    {HWCMD_ID_SET_THERMAL_RADIO_OFF, HwCtrlThermalProtRadioOff},
    {HWCMD_ID_RADIO_ON_OFF_CTRL, on_record<set_radio_enabled>},
    {HWCMD_ID_GREENAP_ON_OFF_CTRL, on_record<set_green_ap_enabled>},
    {HWCMD_ID_END},
};

HWCTRL_TABLE_ROW key_requests[] = {
    {HWCMD_ID_ADDREMOVE_KEYTABLE, on_record<install_or_remove_key>},
    {HWCMD_ID_SET_WCID_SEC_INFO, do_nothing},
    {HWCMD_ID_UPDATE_WCID_ATTR, on_record<update_wcid_attr>},
    {HWCMD_ID_UPDATE_WCID_IVEIV, on_record<update_iveiv>},
    {HWCMD_ID_END},
};

HWCTRL_TABLE_ROW led_requests[] = {
    {HWCMD_ID_NOP, do_nothing},
    {HWCMD_ID_SET_LED_STATUS, on_record<HwCtrlSetLEDStatus>},
    {HWCMD_ID_END},
};

HWCTRL_TABLE_ROW wtbl_requests[] = {
    {HWCMD_ID_DEL_ASIC_WCID, on_record<delete_wcid_from_chip>},
    {HWCMD_ID_SET_ASIC_WCID_AAD_OM, on_record<set_aad_om>},
    {HWCMD_ID_END},
};

HWCTRL_TABLE_ROW raw_counter_requests[] = {
    {HWCMD_ID_NIC_UPDATE_RAW_COUNTERS, update_raw_counters},
    {HWCMD_ID_END},
};

HWCTRL_TABLE_ROW tx_statistic_requests[] = {
    {HWCMD_ID_GET_TX_STATISTIC, on_record<HwCtrlGetTxStatistic>},
    {HWCMD_ID_END},
};

HWCTRL_TABLE_ROW pbc_requests[] = {
    {HWCMD_ID_SET_PBC_CTRL, on_record<control_packet_budget>},
    {HWCMD_ID_END},
};

HWCTRL_TABLE_ROW rts_requests[] = {
    {HWCMD_ID_SET_RTS_THLD, on_record<set_rts_thld>},
    {HWCMD_ID_END},
};

HWCTRL_FLAG_ROW hw_ctrl_flags[] = {
    // after a refusal, the firmware keeps the old protection until the stations need another one
    {HWCTRL_FLAG_UPDATE_PROTECT, [](VSMP_ADAPTER *pAd) { ignore_failure(HwCtrlUpdateProtect(pAd)); }},
    {HWCTRL_FLAG_END},
};
