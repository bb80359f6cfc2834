#include "ql_wifi/entry/fw_event_handlers.h"

#include "ql_wifi/embedded/ap/radar/ap_dfs.h"
#include "ql_wifi/embedded/common/beacon/bcn.h"
#include "ql_wifi/embedded/common/block_ack/ba_action.h"
#include "ql_wifi/embedded/common/commands/request_target.h"
#include "ql_wifi/embedded/common/hw_requests/hw_ctrl_req.h"
#include "ql_wifi/embedded/common/tasks/cmd_queue.h"
#include "ql_wifi/embedded/common/transmit/wmm_tuning.h"
#include "ql_wifi/hw_ctrl/radio/cal_cache.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/hw_ctrl/resources/wdev_list.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/mac/tmr.h"
#include "ql_wifi/mcu/fw_cmd.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/test_mode/ate_cal.h"

#include <cstring>

static void handle_command_result(VSMP_ADAPTER *, const FW_EVENT &event)
{
    log_ext_result("EventExtCmdResult", LOG_TRACE, event.payload);
}

static void handle_rf_test_event(VSMP_ADAPTER *pAd, const FW_EVENT &event)
{
    QL_ATERFTestCB(pAd, event.payload.data(), u32(event.payload.size()));
}

// --- log texts of the firmware ----------------------------------------------------------------------------------

static const char *text_of(const FW_EVENT &event) { return reinterpret_cast<const char *>(event.payload.data()); }

static const char *net_dev_name_for_log(const VSMP_ADAPTER *pAd)
{
    constexpr u32 longest = 15;
    const char *name = pAd->net_dev ? VsmpOsGetNetDevName(pAd->net_dev) : nullptr;
    return name && *name && std::strlen(name) <= longest ? name : " ";
}

static void ExtEventFwLog2HostHandler(VSMP_ADAPTER *pAd, const FW_EVENT &event)
{
    constexpr u8 n9 = 0, cr4 = 2;
    LOG(LOG_FW, LOG_INFO, "%s: s2d_index = 0x%x", __func__, event.s2d_index);
    const char *text = "unknow MCU LOG(%s): %s";
    if (event.s2d_index == n9)
        text = pAd->KtoFlashDebug ? "(%s): %s" : "N9 LOG(%s): %s";
    else if (event.s2d_index == cr4)
        text = "CR4 LOG(%s): %s";
    LOG(LOG_FW, LOG_OFF, text, net_dev_name_for_log(pAd), text_of(event));
}

// Prints the text that the firmware sends after an assertion. Prints only the first 130 of these events since the
// driver was loaded.
static void handle_text_dump(VSMP_ADAPTER *, const FW_EVENT &event)
{
    constexpr u32 LINES_MAX = 130;
    static u32 max_line = LINES_MAX;
    if (max_line == 0)
        return;
    if (max_line == LINES_MAX) {
        LOG(LOG_ANY, LOG_ERROR, "**************************************************");
        LOG(LOG_ANY, LOG_ERROR, "\n");
    }
    max_line--;
    LOG(LOG_ANY, LOG_ERROR, "%s", text_of(event));
}

// --- events about beacons, temperature, bursts, radar and channel switches --------------------------------------

struct BeaconLost {
    u8 own_mac[ADDR_LEN], reason;
};
WIRE_SIZE(BeaconLost, 7);

static void ExtEventBeaconLostHandler(VSMP_ADAPTER *pAd, const FW_EVENT &event)
{
    enum : u8 { AP_DISABLED = 0x10, RECOVERY = 0x11, ERROR = 0x12 };
    const auto &lost = *wire_record_at<BeaconLost>(event.payload);
    LOG(LOG_FW, LOG_OFF, "%s::FW LOG, Beacon lost (%pM), Reason 0x%x", __func__, lost.own_mac, lost.reason);
    if (lost.reason == AP_DISABLED)
        LOG(LOG_FW, LOG_OFF, "  Beacon lost - AP disabled!!!");
    if (lost.reason == RECOVERY)
        LOG(LOG_FW, LOG_OFF, "  Beacon lost - SER happened!!!");
    if (lost.reason == ERROR) {
        LOG(LOG_FW, LOG_OFF, "  Beacon lost - Error!!! Re-issue BCN_OFFLOAD cmd");
        UpdateBeaconHandler(pAd, nullptr, BCN_REASON_RENEW_ALL);
    }
}

static void EventThermalProtect(VSMP_ADAPTER *pAd, const FW_EVENT &event)
{
    enum : u8 { RADIO_OFF = 2, RECALIBRATION = 3 };
    const u8 level_type = event.payload[0], reason = event.payload[2];
    pAd->Thermal.CurrentTemp = s8(event.payload[1]);
    LOG(LOG_FW, LOG_OFF, "%s: HLType = %d, CurrentTemp = %d, Reason = %d", __func__, level_type,
        pAd->Thermal.CurrentTemp, reason);
    if (reason == RADIO_OFF) {
        pAd->Thermal.RadioOff = 1;
        VSMP_SET_THERMAL_RADIO_OFF(pAd);
        LOG(LOG_FW, LOG_OFF, "Radio Off due to too high temperature. ");
    }
    if (reason == RECALIBRATION)
        LOG(LOG_FW, LOG_OFF, "======== Thermal Re-Calibration due to Temperature Diff ===== ");
}

// Begins or ends a throughput burst. During a burst, one BSS sends without RTS: the BSS that received the last private
// command. First restores the RTS thresholds of the BSS that sent without RTS before. If this fails, the next burst
// event tries again, and no other BSS sends without RTS until then.
static void ExtEventThroughputBurst(VSMP_ADAPTER *pAd, const FW_EVENT &event)
{
    const u8 state = pAd->ThroughputBurst = event.payload[0];
    u8 &without_rts = pAd->BurstWithoutRts;
    WDEV *wdev = without_rts ? wdev_at(pAd, without_rts - 1u) : nullptr;
    if (!wdev || HW_SET_RTS_THLD(pAd, wdev, wlan_operate_get_rts_pkt_thld(wdev), wlan_operate_get_rts_len_thld(wdev)) ==
                     STATUS_OK)
        without_rts = 0;
    MBSS_ENTRY *bss = state && !without_rts ? bss_of_request(pAd) : nullptr;
    if (bss && HW_SET_RTS_THLD(pAd, &bss->wdev, 255, 0xFFFFF) == STATUS_OK)
        without_rts = u8(bss->wdev.wdev_idx + 1);
    LOG(LOG_FW, LOG_TRACE, "%s::%d", __func__, state);
}

static void handle_radar_detection(VSMP_ADAPTER *pAd, const FW_EVENT &event)
{
    WrapDfsRddReportHandle(pAd, event.payload[0]);
}
static void handle_cac_end(VSMP_ADAPTER *pAd, const FW_EVENT &event) { DfsCacEndHandle(pAd, event.payload[0]); }

// Stores the CSA count that the firmware reports for an interface. If the 5 GHz band is switching channels, also ends
// the driver's own countdown, since the firmware has already counted down in the beacons.
static void handle_csa_countdown(VSMP_ADAPTER *pAd, const FW_EVENT &event)
{
    WDEV *wdev = WdevSearchByOmacIdx(pAd, event.payload[0]);
    if (!wdev)
        return;
    wdev->csa_count = event.payload[1];
    if (!HcIsRfSupport(pAd, RF_CAP_5G) || !pAd->CommonCfg.IEEE80211H || pAd->Dot11_H.RDMode != RD_SWITCHING_MODE)
        return;
    pAd->Dot11_H.CSCount = pAd->Dot11_H.CSPeriod;
    ChannelSwitchingCountDownProc(pAd);
}

static void handle_timing_report(VSMP_ADAPTER *pAd, const FW_EVENT &event)
{
    constexpr u32 calibration_at = 48;
    TmrReportParser(pAd, wire_record_at<TMR_REPORT>(event.payload),
                    *wire_record_at<le32>(event.payload, calibration_at));
}

// --- events about stations and their traffic --------------------------------------------------------------------

static void handle_ba_trigger(VSMP_ADAPTER *pAd, const FW_EVENT &event)
{
    constexpr u8 tids = 8;
    const u8 wcid = event.payload[0], tid = event.payload[1];
    LOG(LOG_ANY, LOG_INFO, "RX P_CMD_BA_TRIGGER_EVENT_T: Wcid=%d, Tid=%d", wcid, tid);
    if (wcid < HcGetMaxStaNum(pAd) && wcid < MAX_LEN_OF_TR_TABLE && tid < tids)
        VSMP_BASetup(pAd, &pAd->MacTab.tr_entry[wcid], tid);
}

static void ExtEventGBand256QamProbeResule(VSMP_ADAPTER *pAd, const FW_EVENT &event)
{
    const u8 wcid = event.payload[0], supported = event.payload[1];
    if (wcid >= MAX_LEN_OF_MAC_TABLE)
        return;
    MAC_TABLE_ENTRY &entry = pAd->MacTab.Content[wcid];
    if (entry.EntryType == ENTRY_TYPE_FREE) {
        LOG(LOG_FW, LOG_ERROR, "%s:: pEntry is NONE", __func__);
    } else if (supported == 1) {
        entry.Support256QamOn24G = 1;
        LOG(LOG_FW, LOG_TRACE, "%s::Gband256QAMSupport = %d", __func__, entry.Support256QamOn24G);
    }
}

struct BssQueues { // number of waiting packets in the queue of each access category
    le32 bk, be, vi, vo;
};
WIRE_SIZE(BssQueues, 16);

static void ExtEventBssAcQPktNumHandler(VSMP_ADAPTER *pAd, const FW_EVENT &event)
{
    constexpr u32 bss_num = 24, be_threshold = 50;
    const u32 map = *wire_record_at<le32>(event.payload);
    LOG(LOG_FW, LOG_INFO, "RX %s: u4BssMap=0x%08X", __func__, map);
    for (u32 bss = 0; bss < bss_num && map >> bss & 1; bss++) {
        const auto *waiting = wire_record_at<BssQueues>(event.payload, sizeof(le32) + bss * sizeof(BssQueues));
        if (!waiting)
            break;
        const u32 count = waiting->bk + waiting->vi + waiting->vo;
        pAd->WmmTrafficCount += count;
        if (count)
            LOG(LOG_FW, LOG_INFO, "BSS[%d], AC_BK = %d, AC_BE = %d, AC_VI = %d, AC_VO = %d", bss, u32(waiting->bk),
                u32(waiting->be), u32(waiting->vi), u32(waiting->vo));
    }
    ql_dynamic_wmm_be_tx_op(pAd, be_threshold);
}

// --- measurements and calibration results -----------------------------------------------------------------------

static void handle_spectrum_data(VSMP_ADAPTER *pAd, const FW_EVENT &event)
{
    // If a packet of samples is lost here, the capture never gets all its samples, and ends with a timeout.
    ignore_failure(VSEnqueueInternalCmd(pAd, CMDTHREAD_WIFI_SPECTRUM_RAW_DATA_DUMP, event.payload.data(),
                                        u32(event.payload.size())));
}

struct CAL_INFO {
    const char *title;
    u32 command;
    bool (*keep)(RLM_CAL_CACHE *, const void *, u32);
    const char *kept = "%s: Not store to flash !! ";
};
static constexpr CAL_INFO kTxLpf{"P_TXLPF_CAL_INFO", CMDTHREAD_PRECAL_TXLPF, RlmCalCacheTxLpfInfo};
static constexpr CAL_INFO kTxIq{"P_TXIQ_CAL_INFO", CMDTHREAD_PRECAL_TXIQ, RlmCalCacheTxIqInfo};
static constexpr CAL_INFO kTxDc{"P_TXDC_CAL_INFO", CMDTHREAD_PRECAL_TXDC, RlmCalCacheTxDcInfo};
static constexpr CAL_INFO kRxFi{"P_RXFI_CAL_INFO", CMDTHREAD_PRECAL_RXFI, RlmCalCacheRxFiInfo, "%s: not to flash "};
static constexpr CAL_INFO kRxFd{"P_RXFD_CAL_INFO", CMDTHREAD_PRECAL_RXFD, RlmCalCacheRxFdInfo};

// Handles a calibration result. A result of a factory run goes to the command thread, which collects the results and
// stores them at the end of the run. Any other result is kept only in the calibration cache.
template <const CAL_INFO &Info>
static void handle_calibration_result(VSMP_ADAPTER *pAd, const FW_EVENT &event)
{
    const u8 *data = event.payload.data();
    const u32 len = u32(event.payload.size());
    const bool to_flash = data[0] == 1;
    hex_dump(Info.title, data, len);
    if (to_flash) {
        if (VSEnqueueInternalCmd(pAd, Info.command, data, len) != STATUS_OK)
            LOG(LOG_FW, LOG_ERROR, "%s: this result is missing in the factory calibration\n", Info.title);
    } else {
        Info.keep(pAd->rlmCalCache, data, len);
        LOG(LOG_FW, LOG_TRACE, Info.kept, "EventExtEventHandler");
    }
}

static constexpr FW_EVENT_ROW kRows[] = {
    {EXT_EVENT_ID_CMD_RESULT, sizeof(ExtCmdResult), handle_command_result},
    {EXT_EVENT_ID_RF_TEST, 4, handle_rf_test_event},
    {EXT_EVENT_ID_FW_LOG_2_HOST, 1, ExtEventFwLog2HostHandler},
    {EXT_EVENT_ID_BEACON_LOST, sizeof(BeaconLost), ExtEventBeaconLostHandler},
    {EXT_EVENT_ID_THERMAL_PROTECT, 3, EventThermalProtect},
    {EXT_EVENT_ID_FW_TEXT_DUMP, 1, handle_text_dump},
    {EXT_EVENT_ID_THROUGHPUT_BURST, 1, ExtEventThroughputBurst},
    {EXT_EVENT_ID_RDD_REPORT, 1, handle_radar_detection},
    {EXT_EVENT_ID_CAC_END, 1, handle_cac_end},
    {EXT_EVENT_ID_BA_TRIGGER, 2, handle_ba_trigger},
    {EXT_EVENT_ID_CSA_COUNTDOWN, 2, handle_csa_countdown},
    {EXT_EVENT_ID_WIFI_SPECTRUM_DATA, 1036, handle_spectrum_data},
    {EXT_EVENT_ID_TMR_REPORT, 52, handle_timing_report},
    {EXT_EVENT_ID_BSS_AC_QPKT_NUM, 4, ExtEventBssAcQPktNumHandler},
    {EXT_EVENT_ID_TXLPF_CAL_INFO, 224, handle_calibration_result<kTxLpf>},
    {EXT_EVENT_ID_TXIQ_CAL_INFO, 1300, handle_calibration_result<kTxIq>},
    {EXT_EVENT_ID_TXDC_CAL_INFO, 1300, handle_calibration_result<kTxDc>},
    {EXT_EVENT_ID_RXFI_CAL_INFO, 868, handle_calibration_result<kRxFi>},
    {EXT_EVENT_ID_RXFD_CAL_INFO, 1352, handle_calibration_result<kRxFd>},
    {EXT_EVENT_ID_G_BAND_256QAM_PROBE_RESULT, 2, ExtEventGBand256QamProbeResule},
};
constinit const std::span<const FW_EVENT_ROW> fw_event_rows = kRows;
