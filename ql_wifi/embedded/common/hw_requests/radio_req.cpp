#include "ql_wifi/embedded/common/hw_requests/hw_ctrl_req.h"

#include "ql_wifi/embedded/common/commands/cmm_cfg.h"
#include "ql_wifi/embedded/common/hw_requests/request_thread.h"
#include "ql_wifi/embedded/common/hw_requests/requests.h"
#include "ql_wifi/embedded/common/tasks/cmd_queue.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/mac/mib.h"
#include "ql_wifi/mcu/cmd_radio.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/txbf/airtime/vow.h"

Status VSMP_RADIO_ON_OFF_CTRL(VSMP_ADAPTER *pAd, u8 band, u8 on)
{
    return send_request_and_wait(pAd, HWCMD_TYPE_ASIC, HWCMD_ID_RADIO_ON_OFF_CTRL, BAND_SWITCH_REQ{band, on});
}

Status set_radio_enabled(VSMP_ADAPTER *pAd, const BAND_SWITCH_REQ &req)
{
    const Status status = AsicRadioOnOffCtrl(pAd, req.Band, req.On == RADIO_CTRL_ON);
    return status == STATUS_OK ? STATUS_OK : STATUS_FAIL; // callers do not get the firmware's own status
}

Status VSMP_GREENAP_ON_OFF_CTRL(VSMP_ADAPTER *pAd, u8 band, u8 on)
{
    const Status status =
        queue_hw_ctrl_request(pAd, HWCMD_TYPE_ASIC, HWCMD_ID_GREENAP_ON_OFF_CTRL, BAND_SWITCH_REQ{band, on});
    if (status != STATUS_OK)
        LOG(LOG_PROTO, LOG_ERROR, "%s::Failed to enqueue cmd", __func__);
    return status;
}

void set_green_ap_enabled(VSMP_ADAPTER *pAd, const BAND_SWITCH_REQ &req)
{
    const bool on = req.On == 1;
    if (AsicGreenAPOnOffCtrl(pAd, req.Band, on) != STATUS_OK)
        // the driver's old state is restored, so that the driver tries again when the next station joins or leaves
        HcSetGreenAPActiveByBand(pAd, req.Band, !on);
}

void VSMP_SET_THERMAL_RADIO_OFF(VSMP_ADAPTER *pAd) { post_asic_request(pAd, HWCMD_ID_SET_THERMAL_RADIO_OFF); }

// Queues an internal command that switches the radios off. This handler can't do that itself: it would have to wait for
// other requests, which run on this same thread.
void HwCtrlThermalProtRadioOff(VSMP_ADAPTER *pAd, HWCTRL_REQ *)
{
    LOG(LOG_HW, LOG_ERROR, "%s:", __func__);
    const Status status = VSEnqueueInternalCmd(pAd, CMDTHREAD_THERMAL_RADIO_OFF, nullptr, 0);
    if (status != STATUS_OK)
        LOG(LOG_HW, LOG_ERROR, "%s: the radio stays on, status %d", __func__, status);
}

static void disable_radios_on_overheat(VSMP_ADAPTER *pAd, CMDQ_ELEM *)
{
    u32 done = 0; // bit n: band n has been handled
    for (WDEV *wdev : pAd->wdev_list) {
        if (!wdev || !wdev->if_up_down_state || !HcIsRadioAcq(wdev))
            continue;
        const u32 band = 1u << HcGetBandByWdev(wdev);
        if (!(done & band) && !set_band_radio_enabled(pAd, wdev, FALSE))
            LOG(LOG_HW, LOG_ERROR, "%s: the radio of wdev_idx %d stays on", __func__, wdev->wdev_idx);
        done |= band;
    }
}

const CMD_HDLR_ROW hw_ctrl_commands[] = {{CMDTHREAD_THERMAL_RADIO_OFF, disable_radios_on_overheat}, {CMDTHREAD_END}};

Status VSMP_GET_TEMPERATURE(VSMP_ADAPTER *pAd, u32 *temperature)
{
    *temperature = 0;
    return HwCtrlEnqueueCmd(pAd, {.CmdType = HWCMD_TYPE_ASIC,
                                  .CmdId = HWCMD_ID_GET_TEMPERATURE,
                                  .NeedWait = TRUE,
                                  .pRspBuf = temperature,
                                  .RspBufLen = sizeof *temperature});
}

void respond_with_temperature(VSMP_ADAPTER *pAd, HWCTRL_REQ *req)
{
    u32 temperature = 0;
    if (QlCmdGetThermalSensorResult(pAd, 0, &temperature) == STATUS_OK)
        HwCtrlRespond(pAd, req, &temperature, sizeof temperature);
}

// --- counters --------------------------------------------------------------------------------------------------------
void VSMP_UPDATE_RAW_COUNTER(VSMP_ADAPTER *pAd)
{
    // The caller repeats the request every second.
    ignore_failure(HW_CTRL_BASIC_ENQ(pAd, HWCMD_TYPE_ASIC, HWCMD_ID_UPDATE_RAW_COUNTER, 0, nullptr));
}

void HwCtrlUpdateRawCounters(VSMP_ADAPTER *pAd, HWCTRL_REQ *)
{
    LOG(LOG_HW, LOG_INFO, "%s(line:%d)", __func__, __LINE__);
    NICUpdateRawCounters(pAd);
}

void NICUpdateRawCountersNew(VSMP_ADAPTER *pAd)
{
    if (HW_CTRL_BASIC_ENQ(pAd, HWCMD_TYPE_RAW_COUNTER, HWCMD_ID_NIC_UPDATE_RAW_COUNTERS, 0, nullptr) != STATUS_OK)
        LOG(LOG_PROTO, LOG_ERROR, "%s::Failed to enqueue cmd", __func__);
}

void update_raw_counters(VSMP_ADAPTER *pAd, HWCTRL_REQ *) { NICUpdateRawCounters(pAd); }

void VSMP_SET_UPDATE_RSSI(VSMP_ADAPTER *pAd) { post_asic_request(pAd, HWCMD_ID_SET_UPDATE_RSSI); }

void update_rssi(VSMP_ADAPTER *pAd, HWCTRL_REQ *) { RssiUpdate(pAd); }

// --- airtime ---------------------------------------------------------------------------------------------------------
void VSMP_SET_STA_DWRR(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry)
{
    post_asic_request(pAd, HWCMD_ID_SET_STA_DWRR, STA_DWRR_REQ{entry->wcid, vow_group_of(entry)});
}

void HwCtrlSetStaDWRR(VSMP_ADAPTER *pAd, const STA_DWRR_REQ &req)
{
    LOG(LOG_HW, LOG_INFO, "%s: group %d, staid %d", __func__, req.Group, req.Wcid);
    vow_set_client(pAd, req.Group, req.Wcid);
}

void VSMP_SET_STA_DWRR_QUANTUM(VSMP_ADAPTER *pAd, u8 restore, u8 quantum)
{
    post_asic_request(pAd, HWCMD_ID_SET_STA_DWRR_QUANTUM, DWRR_QUANTUM_REQ{restore, quantum});
}

void HwCtrlSetStaDWRRQuantum(VSMP_ADAPTER *pAd, const DWRR_QUANTUM_REQ &req)
{
    LOG(LOG_HW, LOG_TRACE, "\33[31m%s: restore %d, quantum %d\33[m", __func__, req.Restore, req.Quantum);
    VOW_FEATURE_CFG &cfg = pAd->vow_cfg;
    if (req.Restore)
        vow_restore_quanta(pAd);
    else
        os_fill_mem(cfg.vow_sta_dwrr_quantum, VOW_WATF_LEVEL_NUM, req.Quantum);
    const Status status = vow_set_sta(pAd, WCID_NONE, ENUM_VOW_DRR_QUANTUM_ALL_CFG_ITEM);
    LOG(LOG_HW, LOG_TRACE, "\33[31m%s: ret %d\33[m", __func__, status);
}
