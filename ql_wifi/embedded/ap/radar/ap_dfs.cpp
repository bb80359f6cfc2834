#include "ql_wifi/embedded/ap/radar/ap_dfs.h"

#include "ql_wifi/embedded/ap/ap.h"
#include "ql_wifi/embedded/ap/radar/ap_channel_switch.h"
#include "ql_wifi/embedded/ap/radar/non_occupancy.h"
#include "ql_wifi/embedded/common/beacon/bcn.h"
#include "ql_wifi/embedded/common/channels/channel.h"
#include "ql_wifi/embedded/common/hw_requests/hw_ctrl_req.h"
#include "ql_wifi/embedded/common/tasks/cmd_queue.h"
#include "ql_wifi/embedded/common/tasks/mlme.h"
#include "ql_wifi/embedded/common/tasks/state_machine.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/hw_ctrl/resources/wdev_list.h"
#include "ql_wifi/mcu/cmd_mac.h"
#include "ql_wifi/mcu/cmd_radio.h"
#include "ql_wifi/mcu/fw_cmd.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/ate.h"

#include <algorithm>

// --- DFS parameters of the band -------------------------------------------------------------------------------------
// True: in this ZeroWaitState, radar detection concerns the zero-wait channel (BgndScanCtrl.ZeroWaitCh) instead of the
// band's own channel.
static bool uses_zero_wait_channel(const DFS_PARAMETERS &dfs)
{
    const u8 state = dfs.ZeroWaitState;
    return dfs.DfsZeroWaitSupport == 1 &&
           (state == INIT_CAC || state == CAC || state == DFS_ZW_RDD_RESTART || state == DFS_ZW_NEW_CHANNEL);
}

// checked: the zero-wait channel if radar is to be detected there instead of on the band's own channel, else 0.
static void set_dfs_channels(DFS_PARAMETERS &dfs, u8 channel, u8 centre2, u8 checked)
{
    if (dfs.Bw == BW_8080) {
        const u8 other = u8(centre2 - 2);
        dfs.PrimCh = channel;
        dfs.PrimBand = channel >= other;
        dfs.Band0Ch = dfs.PrimBand ? other : channel;
        dfs.Band1Ch = dfs.PrimBand ? channel : other;
        return;
    }
    dfs.PrimBand = dfs.Band1Ch = 0;
    if (checked)
        dfs.Band0Ch = checked;
    else
        dfs.PrimCh = dfs.Band0Ch = channel;
}

DFS_PARAMETERS *DfsGetSysParameters(VSMP_ADAPTER *pAd)
{
    DFS_PARAMETERS &dfs = pAd->DfsParameter;
    const u8 channel = HcGetChannelByRf(pAd, RF_CAP_5G);
    dfs.Bw = decide_phy_bw_by_channel(pAd, channel);
    set_dfs_channels(dfs, channel, pAd->CommonCfg.vht_cent_ch2,
                     uses_zero_wait_channel(dfs) ? pAd->BgndScanCtrl.ZeroWaitCh : u8(0));
    dfs.RDMode = pAd->Dot11_H.RDMode;
    dfs.IEEE80211H = pAd->CommonCfg.IEEE80211H;
    dfs.dbdc_mode = pAd->CommonCfg.dbdc_mode;
    dfs.RDRegion = pAd->CommonCfg.RDRegion;
    dfs.ChannelListNum = pAd->ChannelListNum;
    for (u32 i = 0; i < pAd->ChannelListNum; i++) {
        const CHANNEL_ENTRY &entry = pAd->ChannelList[i];
        dfs.DfsChannelList[i] = {
            .Channel = entry.Channel, .NonOccupancy = entry.NonOccupancy, .Flags = u8(entry.Flags)};
    }
    return &dfs;
}

const CHANNEL_SWITCH_CFG &channel_cfg_of_5g_radio(const VSMP_ADAPTER *pAd)
{
    return pAd->Operating[band_of_5g_radio(pAd)];
}

// Returns the width to which the radio is tuned. Bw alone is not enough: for 80+80 MHz with adjacent segments, Bw is
// BW_160, as in the command to the firmware.
u8 tuned_bandwidth(const CHANNEL_SWITCH_CFG &radio) { return radio.ControlChannel2 ? u8(BW_8080) : radio.Bw; }

DFS_PARAMETERS *update_detector_parameters(VSMP_ADAPTER *pAd)
{
    DFS_PARAMETERS *dfs = DfsGetSysParameters(pAd);
    const BGND_SCAN_CTRL &scan = pAd->BgndScanCtrl;
    const CHANNEL_SWITCH_CFG &radio = channel_cfg_of_5g_radio(pAd);
    const bool aside = scan.IsRxPathAway && uses_zero_wait_channel(*dfs);
    dfs->Bw = aside ? scan.ScanBW : tuned_bandwidth(radio);
    set_dfs_channels(*dfs, radio.ControlChannel, radio.ControlChannel2, aside ? scan.ZeroWaitCh : u8(0));
    return dfs;
}

bool DfsRadarChannelCheck(VSMP_ADAPTER *pAd)
{
    if (!pAd->DfsParameter.DfsEnable)
        return false;
    const DFS_PARAMETERS &dfs = *DfsGetSysParameters(pAd);
    if (dfs.Bw == BW_8080 && RadarChannelCheck(pAd, dfs.Band1Ch))
        return true;
    return RadarChannelCheck(pAd, dfs.Band0Ch);
}

bool DfsIsClass2DeauthDisable(VSMP_ADAPTER *pAd) { return pAd->DfsParameter.Class2DeauthDisable == 1; }

bool DfsSwitchCheck(VSMP_ADAPTER *pAd, u8 channel)
{
    const bool silent = pAd->Dot11_H.RDMode == RD_SILENCE_MODE && is_5g_channel(channel);
    LOG(LOG_SEC, LOG_TRACE,
        silent ? "[DfsSwitchCheck]: DFS ByPass TX calibration.\n"
               : "[DfsSwitchCheck]: Not DFS ByPass TX calibration.\n");
    return silent;
}

// --- the firmware's radar detectors ---------------------------------------------------------------------------------
u8 band_of_5g_radio(const VSMP_ADAPTER *pAd) { return pAd->CommonCfg.dbdc_mode ? 1 : 0; }

bool is_5g_radio_tuned(const VSMP_ADAPTER *pAd) { return pAd->TunedBands >> band_of_5g_radio(pAd) & 1; }

bool is_5g_radio_on_radar_channel(const VSMP_ADAPTER *pAd)
{
    const CHANNEL_SWITCH_CFG &radio = channel_cfg_of_5g_radio(pAd);
    return pAd->CommonCfg.IEEE80211H && pAd->DfsParameter.DfsEnable &&
           (radio.Bw == BW_160 || is_dfs_channel(radio.ControlChannel) ||
            is_dfs_channel(u8(radio.ControlChannel2 - 2)));
}

void DfsSetScanRunning(VSMP_ADAPTER *pAd, u8 band, u8 running)
{
    if (band == band_of_5g_radio(pAd)) // a scan of the 2.4 GHz radio doesn't interrupt radar detection
        pAd->DfsParameter.DfsScanRunning = running;
}

Status qlRddControl(VSMP_ADAPTER *pAd, u8 control, u8 detector, u8 input)
{
    LOG(LOG_SEC, LOG_TRACE, "[qlRddControl]RddCtrl=%d, RddIdx=%d, RddInSel=%d\n", control, detector, input);
    const Status status = QlCmdRddCtrl(pAd, control, detector, input);
    LOG(LOG_SEC, LOG_TRACE, "[qlRddControl]complete\n");
    return status;
}

static Status send_rdd_control(VSMP_ADAPTER *pAd, u8 control)
{
    return qlRddControl(pAd, control, band_of_5g_radio(pAd), 0);
}

// Sends a command to the 5 GHz detector, and repeats it once if it fails: no later step sends this setting again.
static void send_rdd_control_with_retry(VSMP_ADAPTER *pAd, u8 control)
{
    // A failure is ignored: the band also works without this setting.
    ignore_failure(send_with_one_retry([=] { return send_rdd_control(pAd, control); }));
}

void DfsSetCalibration(VSMP_ADAPTER *pAd, u8 off)
{
    LOG(LOG_SEC, LOG_TRACE, off ? "Disable DFS calibration in firmware. \n" : "Enable DFS calibration in firmware. \n");
    if (off)
        send_rdd_control_with_retry(pAd, RDD_CTRL_DISABLE_CAL);
}

void DFsSetFalseAlarmPrevent(VSMP_ADAPTER *pAd, u8 on)
{
    if (on)
        send_rdd_control_with_retry(pAd, RDD_CTRL_FALSE_ALARM_PREVENT);
}

void DfsBFSoundingRecovery(VSMP_ADAPTER *pAd)
{
    if (pAd->Dot11_H.RDMode != RD_SILENCE_MODE)
        return;
    send_rdd_control_with_retry(pAd, RDD_CTRL_BF_SOUNDING_RECOVERY);
    LOG(LOG_SEC, LOG_TRACE, "%s: Complete! \n", __func__);
}

// Starts the detectors that the band's width needs. False: the firmware refused a command.
static bool start_detectors(VSMP_ADAPTER *pAd, DFS_PARAMETERS &dfs)
{
    const auto start = [pAd](u8 detector) { return qlRddControl(pAd, RDD_CTRL_START, detector, 0) == STATUS_OK; };
    const bool aside = dfs.DfsZeroWaitSupport == 1 && (dfs.ZeroWaitState == INIT_CAC || dfs.ZeroWaitState == CAC);
    if (dfs.dbdc_mode || aside)
        return start(1);
    if (dfs.Bw == BW_160) {
        // The lower half of the 160 MHz channel is 36 to 48, where there is no radar.
        const bool only_upper_half = dfs.Band0Ch >= 36 && dfs.Band0Ch <= 64;
        return (only_upper_half || start(0)) && start(1);
    }
    if (dfs.Bw == BW_8080)
        return (!dfs.DfsChBand[0] || start(0)) && (!dfs.DfsChBand[1] || start(1));
    if (!start(0))
        return false;
    if (dfs.DfsZeroWaitSupport == 1 && dfs.ZeroWaitState == DFS_OFF_CHNL_CAC_TIMEOUT)
        dfs.ZeroWaitState = DFS_ZW_RDD_RESTART;
    return true;
}

static void DfsRadarDetectStart(VSMP_ADAPTER *pAd, DFS_PARAMETERS &dfs)
{
    if (dfs.DfsScanRunning == 1 && !dfs.RddStarted)
        // Makes DfsCheckRDDByTXTP() start the detectors within a second. Otherwise a CAC would run without detectors.
        dfs.RddTpState = 1;
    if (dfs.DfsScanRunning == 1 || dfs.RDMode == RD_SWITCHING_MODE) {
        dfs.DfsScanRunning = FALSE;
        return;
    }
    if (!dfs.DfsChBand[0] && !(dfs.Bw == BW_8080 && dfs.DfsChBand[1]))
        // Cancels a pending start of the detectors: this channel has no radar, and a false alarm would stop all data.
        dfs.RddTpState = 0;
    const bool wanted = dfs.RDMode == RD_SILENCE_MODE || dfs.RddTpState == 1;
    if (!wanted && (!dfs.DfsZeroWaitSupport || dfs.ZeroWaitState == DFS_ZW_IDLE))
        return;
    LOG(LOG_SEC, LOG_TRACE, "[%s]:ZeroWaitState:%d\n", __func__, dfs.ZeroWaitState);
    if (dfs.RddStarted)
        return;
    if (dfs.RddTpState == 1)
        dfs.RddTpState = 2;
    // Clears reports that were not handled, such as a report during an announced channel switch.
    dfs.RadarDetected[0] = dfs.RadarDetected[1] = FALSE;
    dfs.RddStarted = TRUE;
    if (start_detectors(pAd, dfs))
        return;
    dfs.RddStarted = FALSE;
    dfs.RddTpState = 1; // DfsCheckRDDByTXTP() starts the detectors again within a second
}

void WrapDfsRadarDetectStart(VSMP_ADAPTER *pAd)
{
    if (pAd->DfsParameter.PulseDbgMode)
        return;
    DFS_PARAMETERS &dfs = *update_detector_parameters(pAd);
    LOG(LOG_SEC, LOG_OFF, "[WrapDfsRadarDetectStart]: Band0Ch is %d", dfs.Band0Ch);
    LOG(LOG_SEC, LOG_OFF, "[WrapDfsRadarDetectStart]: Band1Ch is %d", dfs.Band1Ch);
    LOG_PIECE(LOG_SEC, LOG_TRACE, "[WrapDfsRadarDetectStart]: ");
    LOG_PIECE(LOG_SEC, LOG_TRACE, "Bandwidth: %d, RDMode: %d\n", dfs.Bw, dfs.RDMode);
    // A radio on 160 MHz always needs radar detection, even after the BSS that uses 160 MHz has closed.
    // RadarChannelCheck() considers only open interfaces.
    dfs.DfsChBand[0] = dfs.Bw == BW_160 || RadarChannelCheck(pAd, dfs.Band0Ch);
    if (dfs.Bw == BW_8080)
        dfs.DfsChBand[1] = u8(RadarChannelCheck(pAd, dfs.Band1Ch));
    else if (dfs.Bw == BW_160)
        dfs.DfsChBand[1] = dfs.DfsChBand[0];
    DfsRadarDetectStart(pAd, dfs);
}

void WrapDfsRadarDetectStop(VSMP_ADAPTER *pAd)
{
    pAd->DfsParameter.RddStarted = FALSE;
    if (!pAd->DfsParameter.DfsEnable)
        return;
    for (u8 detector = 0; detector < 2; detector++)
        // If a detector keeps running, its reports are handled as usual.
        ignore_failure(qlRddControl(pAd, RDD_CTRL_STOP, detector, 0));
}

bool is_tuned_to_full_bandwidth(VSMP_ADAPTER *pAd, u8 channel)
{
    const CHANNEL_SWITCH_CFG &radio = channel_cfg_of_5g_radio(pAd);
    const u8 width = decide_phy_bw_by_channel(pAd, channel), tuned = tuned_bandwidth(radio);
    const bool same_half = width != BW_8080 || radio.ControlChannel2 == pAd->CommonCfg.vht_cent_ch2;
    return same_half && (width == tuned || width < std::min<u8>(tuned, BW_160));
}

// True: the detectors run, and neither a detector test nor a pulse measurement uses them.
static bool detects_real_radar(const DFS_PARAMETERS &dfs)
{
    return dfs.RddStarted && !dfs.DetRateMode && !dfs.PulseDbgMode;
}

bool is_tuned_for_other_wdev(VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    const CHANNEL_SWITCH_CFG &radio = pAd->LastSwitch[HcGetBandByWdev(wdev)];
    return HcBandHasOtherOpenWdev(pAd, wdev) && radio.ControlChannel == wdev->channel && !radio.bScan &&
           is_tuned_to_full_bandwidth(pAd, wdev->channel);
}

bool is_covered_by_detectors(VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    return detects_real_radar(pAd->DfsParameter) && pAd->Dot11_H.RDMode != RD_SWITCHING_MODE &&
           is_tuned_for_other_wdev(pAd, wdev);
}

void restart_detectors(VSMP_ADAPTER *pAd)
{
    if (!detects_real_radar(pAd->DfsParameter))
        return;
    WrapDfsRadarDetectStop(pAd);
    pAd->DfsParameter.RddTpState = 1; // with the value 1 (suspended), WrapDfsRadarDetectStart() starts the detectors
    WrapDfsRadarDetectStart(pAd);
}

// --- channel availability check (CAC) -------------------------------------------------------------------------------
// True: the band's channel and width overlap the channels of weather radar. In RD_REGION_CE, the CAC then takes ten
// minutes, because weather radar is hard to detect.
static bool DfsCacRestrictBand(const VSMP_ADAPTER *pAd, const DFS_PARAMETERS &dfs)
{
    const auto within = [](u8 channel, u8 first) { return channel >= first && channel <= 128; };
    const u8 *country = reinterpret_cast<const u8 *>(pAd->CommonCfg.CountryCode);
    const bool is_korea = country[0] == 'K' && country[1] == 'R';
    if (dfs.Bw == BW_8080)
        return within(dfs.Band0Ch, 116) || within(dfs.Band1Ch, 116);
    if (dfs.Bw == BW_160)
        return within(dfs.Band0Ch, 100);
    if (dfs.Bw == BW_20)
        return within(dfs.Band0Ch, is_korea ? 128 : 120);
    return within(dfs.Band0Ch, is_korea && dfs.Bw == BW_40 ? 124 : 116);
}

static void set_cac_times(VSMP_ADAPTER *pAd, const DFS_PARAMETERS &dfs)
{
    constexpr u8 by_channel = 255;
    constexpr u32 minute_ms = 60000;
    const bool is_weather = dfs.RDRegion == RD_REGION_CE && DfsCacRestrictBand(pAd, dfs);
    pAd->Dot11_H.ChMovingTime = is_weather ? 605 : 65;
    if (dfs.DfsZeroWaitSupport != 1)
        return;
    const u32 usual_ms = is_weather ? 603000 : 63000;
    pAd->BgndScanCtrl.BgnCacTime = dfs.DfsZeroWaitCacTime == by_channel ? usual_ms : dfs.DfsZeroWaitCacTime * minute_ms;
}

static const char *normal_start_log_line(const DFS_PARAMETERS &dfs)
{
    if (!dfs.DfsZeroWaitSupport)
        return "[%s]DFS Normal start! \n";
    const bool alone = dfs.ZeroWaitState == DFS_ZW_IDLE || dfs.ZeroWaitState == DFS_OFF_CHNL_CAC_TIMEOUT;
    return alone ? "[%s]Recover single band mode! \n" : "[%s]Enter Zero wait CAC period \n";
}

void DfsCacNormalStart(VSMP_ADAPTER *pAd)
{
    DFS_PARAMETERS &dfs = *DfsGetSysParameters(pAd);
    set_cac_times(pAd, dfs);
    LOG(LOG_SEC, LOG_TRACE, "[%s]DfsCacTime=%d/BgnCacTime=%ld\n", __func__, dfs.DfsZeroWaitCacTime,
        pAd->BgndScanCtrl.BgnCacTime);
    LOG(LOG_SEC, LOG_TRACE, "[%s]RDMode=%d/ZeroWaitState=%d\n", __func__, dfs.RDMode, dfs.ZeroWaitState);
    if (dfs.RDMode == RD_SILENCE_MODE) {
        LOG(LOG_SEC, LOG_TRACE, "[APStartUp][QL_DFS]CAC time start !!!!!\n\n\n\n");
        dfs.CacRefused = send_rdd_control(pAd, RDD_CTRL_CAC_START) != STATUS_OK;
    } else if (dfs.RDMode == RD_NORMAL_MODE) {
        LOG(LOG_SEC, LOG_TRACE, normal_start_log_line(dfs), __func__);
        dfs.CacRefused = send_rdd_control(pAd, RDD_CTRL_NORMAL_START) != STATUS_OK;
    }
}

// Only logs the firmware's event. The driver counts the seconds of a CAC itself, and ends it in advance_or_end_cac().
void DfsCacEndHandle(VSMP_ADAPTER *, u8) { LOG(LOG_SEC, LOG_TRACE, "DfsCacEndHandle]:\n"); }

static void DfsCacEndUpdate(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *)
{
    if (pAd->Dot11_H.RDMode == RD_SILENCE_MODE) // the next CAC has already begun
        return;
    if (send_rdd_control(pAd, RDD_CTRL_CAC_END) != STATUS_OK)
        pAd->DfsParameter.CacRefused = TRUE;
    pAd->Mlme.DfsMachine.CurrState = DFS_ST_IN_SERVICE;
}

void DfsEnableTx(VSMP_ADAPTER *pAd, u8 band)
{
    DFS_PARAMETERS &dfs = pAd->DfsParameter;
    dfs.TxStartRefused = !dfs.RestartWanted && QlCmdSetDfsTxStart(pAd, band) == STATUS_OK ? 0 : band + 1;
}

// Repeats the commands that the firmware has refused. Called once a second until they succeed. Calls DfsEnableTx() only
// after the band has left a channel closed by radar: this call makes the chip send the data that it holds back.
static void DfsRetryRefusedCommands(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *)
{
    DFS_PARAMETERS &dfs = pAd->DfsParameter;
    if (pAd->ApCfg.IsRestarting || dfs.RestartWanted)
        return;
    const u8 channel = HcGetChannelByRf(pAd, RF_CAP_5G);
    const bool rests = IsHcRadioCurStatOffByChannel(pAd, channel) || (dfs.DfsStopWifi && is_5g_channel(channel));
    if (dfs.TxStartRefused && pAd->Dot11_H.RDMode != RD_SWITCHING_MODE && !rests)
        DfsEnableTx(pAd, dfs.TxStartRefused - 1);
    if (!dfs.CacRefused)
        return;
    DfsCacNormalStart(pAd);
    if (!dfs.CacRefused) // MakeBeacon() composes no beacons while the firmware refuses a CAC
        UpdateBeaconHandler(pAd, nullptr, BCN_REASON_RENEW_ALL);
}

// --- restart of the band after radar --------------------------------------------------------------------------------
static void request_restart_after_radar(VSMP_ADAPTER *pAd)
{
    pAd->DfsParameter.RestartWanted = TRUE;
    // DfsRetryAndCountDownSwitch() repeats the request each second while RestartWanted is set.
    ignore_failure(VSEnqueueInternalCmd(pAd, CMDTHREAD_DFS_RESTART, nullptr, 0));
}

// Lets the command thread restart the band. The management task, which runs this function, can't do so: the restart
// waits until client links are down, and the management task takes them down.
static void DfsChannelSwitchTimeoutAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *)
{
    if (!DfsDetRateModeCheck(pAd, RD_SILENCE_MODE))
        request_restart_after_radar(pAd);
}

// Tunes the 5 GHz radio to the new channel if no interface is up that would do so. If the radio stayed on the old
// channel, the chip would send its remaining frames on that channel, which radar may have closed.
static void start_5g_radio_if_idle(VSMP_ADAPTER *pAd)
{
    const auto *wdev =
        std::ranges::find_if(pAd->wdev_list, [](const WDEV *wdev) { return wdev && is_5g_channel(wdev->channel); });
    const bool is_idle =
        wdev != std::end(pAd->wdev_list) && !HcIsRadioAcq(*wdev) && !HcBandHasOtherOpenWdev(pAd, *wdev);
    if (is_idle && !is_band_unavailable(pAd, **wdev) && !ate_running(pAd))
        set_up_radio_and_dfs(pAd, *wdev);
}

void restart_5g_band(VSMP_ADAPTER *pAd, const char *caller)
{
    DFS_PARAMETERS &dfs = pAd->DfsParameter;
    APStopByRf(pAd, RF_CAP_5G);
    if (dfs.DfsStopWifi) {
        LOG(LOG_SEC, LOG_OFF, "[%s] Stop AP Startup\n", caller);
        return;
    }
    dfs.Class2DeauthDisable = FALSE; // a radar report during the start sets the flag again
    APStartUpByRf(pAd, RF_CAP_5G);
    start_5g_radio_if_idle(pAd);
    // Waits until the keys of the BSSs are installed. The caller then allows the band to send, and without the keys,
    // frames that have waited in the chip would be sent unencrypted.
    if (HW_WAIT_FOR_REQUESTS(pAd) != STATUS_OK || !is_5g_radio_tuned(pAd))
        dfs.RestartWanted = TRUE; // this restart has failed, and another one follows in the next second
}

void DfsEnableTxAfterRestart(VSMP_ADAPTER *pAd, const char *caller)
{
    if (pAd->CommonCfg.dbdc_mode)
        LOG(LOG_SEC, LOG_OFF, "[%s] SetDfsTxStart\n", caller);
    DfsEnableTx(pAd, band_of_5g_radio(pAd));
}

void restart_5g_band_after_radar(VSMP_ADAPTER *pAd)
{
    constexpr const char *name = "DfsChannelSwitchTimeoutAction";
    DFS_PARAMETERS &dfs = pAd->DfsParameter;
    if (!dfs.RestartWanted) // an earlier request has already restarted the band
        return;
    dfs.RestartWanted = FALSE;
    restart_5g_band(pAd, name);
    if (!dfs.DfsStopWifi)
        DfsEnableTxAfterRestart(pAd, name);
}

// --- called once a second -------------------------------------------------------------------------------------------
static void post_dfs_message(VSMP_ADAPTER *pAd, u32 message)
{
    MlmeEnqueue(pAd, DFS_STATE_MACHINE, message, 0, nullptr, 0);
}

void DfsNonOccupancyCountDown(VSMP_ADAPTER *pAd)
{
    DFS_PARAMETERS &dfs = *DfsGetSysParameters(pAd);
    for (u32 i = 0; i < pAd->ChannelListNum; i++)
        if (pAd->ChannelList[i].NonOccupancy)
            pAd->ChannelList[i].NonOccupancy--;
    // If radar had closed all channels, the band starts again when its channel is free. It also starts if a new region
    // lacks this channel: the start then selects another one. An announced channel switch has to end first.
    if (dfs.DfsStopWifi != 1 || dfs.RDMode == RD_SWITCHING_MODE || is_block_in_non_occupancy(pAd, dfs.PrimCh, BW_20))
        return;
    dfs.DfsStopWifi = FALSE;
    post_dfs_message(pAd, DFS_MSG_CH_SWITCH_TIMEOUT);
}

void DfsRetryAndCountDownSwitch(VSMP_ADAPTER *pAd)
{
    if (pAd->DfsParameter.CacRefused || pAd->DfsParameter.TxStartRefused)
        post_dfs_message(pAd, DFS_MSG_START_AGAIN);
    if (pAd->DfsParameter.RestartWanted)
        request_restart_after_radar(pAd);
    // Beacons also advance this countdown, but none are sent while a scan measures channels.
    if (is_channel_switch_announced(pAd))
        ChannelSwitchingCountDownProc(pAd);
}

static bool is_associated_on_5g(const MAC_TABLE_ENTRY &entry)
{
    return entry.Sst == SST_ASSOC && entry.wdev && is_5g_channel(entry.wdev->channel) && is_peer_type(entry.EntryType);
}

static void adapt_detectors_to_throughput(VSMP_ADAPTER *pAd, u32 mbps)
{
    constexpr u32 high = 600;
    DFS_PARAMETERS &dfs = pAd->DfsParameter;
    LOG(LOG_SEC, LOG_TRACE, "Check TXTP: %d. \n", mbps);
    if (dfs.RddStarted == 1 && mbps > high) {
        LOG(LOG_SEC, LOG_TRACE, "Suspend RDD due to high TP. \n");
        post_dfs_message(pAd, DFS_MSG_RADAR_DETECT_STOP);
        MlmeWakeUp(pAd);
        dfs.RddTpState = 1;
    }
    if (dfs.RddTpState == 1 && mbps <= high) {
        LOG(LOG_SEC, LOG_TRACE, "Resume RDD due to low TP. \n");
        post_dfs_message(pAd, DFS_MSG_TXTP_HIGH_TO_LOW);
    }
}

void DfsCheckRDDByTXTP(VSMP_ADAPTER *pAd)
{
    bool has_station = false;
    for (u32 wcid = 0; wcid < std::min<u32>(HcGetMaxStaNum(pAd), MAX_LEN_OF_MAC_TABLE); wcid++) {
        if (!is_associated_on_5g(pAd->MacTab.Content[wcid]))
            continue;
        adapt_detectors_to_throughput(pAd, pAd->MacTab.Content[wcid].AvgTxBytes >> 17);
        has_station = true;
    }
    // Without a station, there is no high throughput. Detectors that are suspended or failed to start can start again.
    if (!has_station && pAd->DfsParameter.RddTpState == 1)
        adapt_detectors_to_throughput(pAd, 0);
}

// --- state machine --------------------------------------------------------------------------------------------------
static constexpr StateMachineRow kRows[] = {
    {DFS_ST_BEFORE_CAC_END, DFS_MSG_CAC_END_UPDATE, DfsCacEndUpdate},
    {DFS_ST_BEFORE_CAC_END, DFS_MSG_CH_SWITCH_TIMEOUT, DfsChannelSwitchTimeoutAction},
    {DFS_ST_BEFORE_CAC_END, DFS_MSG_START_AGAIN, DfsRetryRefusedCommands},
    {DFS_ST_IN_SERVICE, DFS_MSG_START_AGAIN, DfsRetryRefusedCommands},
    {DFS_ST_IN_SERVICE, DFS_MSG_CH_SWITCH_TIMEOUT, DfsChannelSwitchTimeoutAction},
    {DFS_ST_IN_SERVICE, DFS_MSG_RADAR_DETECT_STOP,
     [](VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *) { WrapDfsRadarDetectStop(pAd); }},
    {ANY_STATE, DFS_MSG_TXTP_HIGH_TO_LOW, [](VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *) { WrapDfsRadarDetectStart(pAd); }},
};

void DfsParamInit(VSMP_ADAPTER *pAd)
{
    DFS_PARAMETERS &dfs = pAd->DfsParameter;
    for (u32 detector = 0; detector < 2; detector++)
        dfs.DfsChBand[detector] = dfs.RadarDetected[detector] = FALSE;
    dfs.PrimBand = dfs.RddStarted = dfs.RddTpState = 0;
    dfs.PulseDbgMode = dfs.DetRateMode = 0;
    dfs.DfsStopWifi = dfs.DfsScanRunning = dfs.Class2DeauthDisable = 0;
    dfs.ZeroWaitCacSecond = dfs.RestartWanted = 0;
    dfs.CacRefused = dfs.TxStartRefused = 0;
    dfs.dbdc_mode = pAd->CommonCfg.dbdc_mode;
    pAd->Dot11_H.ZeroWaitChMovingTime = 3;

    init_state_machine(&pAd->Mlme.DfsMachine, pAd->DfsFunc, DFS_ST_NUM, DFS_MSG_NUM, kRows, DFS_ST_BEFORE_CAC_END);
}
