#include "ql_wifi/embedded/ap/channel/ap_zero_wait.h"

#include "ql_wifi/embedded/ap/channel/ap_bgndscan.h"
#include "ql_wifi/embedded/ap/channel/ap_greenap.h"
#include "ql_wifi/embedded/ap/channel/off_channel_rx_path.h"
#include "ql_wifi/embedded/ap/radar/ap_channel_switch.h"
#include "ql_wifi/embedded/ap/radar/ap_dfs.h"
#include "ql_wifi/embedded/ap/radar/dfs_choice.h"
#include "ql_wifi/embedded/ap/radar/non_occupancy.h"
#include "ql_wifi/embedded/common/channels/set_channel.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/wdev_list.h"
#include "ql_wifi/mcu/fw_cmd.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/timer.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>

void clear_zero_wait_request(VSMP_ADAPTER *pAd)
{
    pAd->BgndScanCtrl.ZeroWaitCh = 0;
    pAd->DfsParameter.ZeroWaitState = DFS_ZW_IDLE;
}

// True: a client link uses the 5 GHz radio. On another channel, the link would lose its root access point.
static bool has_client_link_on_5g(VSMP_ADAPTER *pAd)
{
    return std::any_of(std::begin(pAd->ApCfg.ApCliTab), std::end(pAd->ApCfg.ApCliTab), [](const APCLI_ENTRY &link) {
        return link.Enable && link.wdev.if_up_down_state && HcIsRadioAcq(&link.wdev) && link.wdev.PhyMode & WMODE_5G;
    });
}

// --- start of the CAC -----------------------------------------------------------------------------------------------
void DfsZeroWaitStart(VSMP_ADAPTER *pAd, u8 start)
{
    if (!start)
        return;
    post_bgnd_scan_message(pAd, BGND_SCAN_MSG_CANCEL); // a background scan may be using the receive path
    post_bgnd_scan_message(pAd, BGND_SCAN_MSG_ZERO_WAIT_START);
}

static u8 centre_of_zero_wait_channel(const BGND_SCAN_CTRL &scan)
{
    const BGND_SCAN_CHANNEL *end = scan.ScanCh + scan.ChannelListNum;
    const BGND_SCAN_CHANNEL *found = std::find_if(
        scan.ScanCh, end, [&scan](const BGND_SCAN_CHANNEL &channel) { return channel.PrimCh == scan.ZeroWaitCh; });
    const u8 centre = found == end ? u8(0) : found->CentCh;
    if (!centre)
        LOG(LOG_SEC, LOG_ERROR, "%s: Illege CentralChannel=%d\n", "DfsZeroWaitStartAction", centre);
    return centre;
}

static void end_off_channel_cac(VSMP_ADAPTER *pAd, const char *who)
{
    VSMPCancelTimer(&pAd->BgndScanCtrl.ZeroWaitTimer, nullptr);
    pAd->Mlme.BgndScanMachine.CurrState = BGND_SCAN_STATE_IDLE;
    WrapDfsRadarDetectStop(pAd);
    restore_rx_path(pAd, who);
}

static void queue_switch_to_zero_wait_channel(VSMP_ADAPTER *pAd)
{
    // If the switch can't be queued, the band stays on the channel that it has used during the CAC.
    ignore_failure(queue_channel_switch(pAd, &pAd->ApCfg.MBSSID[0].wdev, pAd->BgndScanCtrl.ZeroWaitCh));
}

void DfsZeroWaitStartAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *)
{
    constexpr RX_PATH_LOG_LINES lines{
        "DfsZeroWaitStartAction", "DfsZeroWaitStartAction Notify NotifyFunc=%x, Status=%d",
        "%s Start DFS Zero Wait Bandidx=%d,\tBW=%d, CtrlCh=%d, CenCh=%d, Reason=%d, RxPath=%d\n"};
    BGND_SCAN_CTRL &scan = pAd->BgndScanCtrl;
    const RxPathLock guard(scan);
    const bool is_wanted = pAd->DfsParameter.ZeroWaitState == CAC && scan.ZeroWaitCh;
    // Does nothing if another event has cancelled the CAC, a factory test runs, or the radio is off.
    if (!is_wanted || !may_move_rx_path(pAd))
        return;
    if (scan.IsRxPathAway)
        end_off_channel_cac(pAd, __func__);
    else if (pAd->DfsParameter.RddStarted)
        WrapDfsRadarDetectStop(pAd); // otherwise WrapDfsRadarDetectStart() below would start no detector for the CAC
    scan.RadarDetected = FALSE;
    BuildBgndScanChList(pAd);
    const u8 centre = centre_of_zero_wait_channel(scan);
    const auto leave = [&] { return move_rx_path_off_channel(pAd, scan.ZeroWaitCh, centre, lines); };
    if (!centre || send_with_one_retry(leave) != STATUS_OK)
        return clear_zero_wait_request(pAd);
    pAd->Mlme.BgndScanMachine.CurrState = BGND_SCAN_STATE_ZERO_WAIT;
    RadarStateCheck(pAd, &pAd->ApCfg.MBSSID[0].wdev);
    DfsCacNormalStart(pAd);
    WrapDfsRadarDetectStart(pAd);
    VSMPSetTimer(&scan.ZeroWaitTimer, scan.BgnCacTime);
}

void DfsZeroWaitTimeout(void *, void *context, void *, void *)
{
    VSMP_ADAPTER *pAd = static_cast<VSMP_ADAPTER *>(context);
    if (pAd->DfsParameter.ZeroWaitState != CAC) // another event, for example radar, has just ended the CAC
        return;
    pAd->DfsParameter.ZeroWaitState = DFS_OFF_CHNL_CAC_TIMEOUT;
    LOG(LOG_SEC, LOG_TRACE, "%s: Status=%d", __func__, DFS_OFF_CHNL_CAC_TIMEOUT);
    post_bgnd_scan_message(pAd, BGND_SCAN_MSG_ZERO_WAIT_STOP);
}

// --- end of the CAC -------------------------------------------------------------------------------------------------
static void handle_zero_wait_radar(VSMP_ADAPTER *pAd)
{
    DFS_PARAMETERS &dfs = pAd->DfsParameter;
    LOG(LOG_SEC, LOG_TRACE, "[%s]ZeroWaitStop,have radar(or repeater En during off-channel CAC), state=%d\n",
        "DfsZeroWaitStopAction", dfs.ZeroWaitState);
    if (dfs.ZeroWaitState != DFS_ZW_NEW_CHANNEL)
        return;
    dfs.ZeroWaitCacSecond = TRUE;
    WrapDfsRddReportHandle(pAd, 1);
    if (pAd->ApCfg.RepeaterEnable)
        dfs.DfsZeroWaitSupport = FALSE;
}

void DfsZeroWaitStopAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *)
{
    BGND_SCAN_CTRL &scan = pAd->BgndScanCtrl;
    const DFS_PARAMETERS &dfs = pAd->DfsParameter;
    const RxPathLock guard(scan);
    LOG(LOG_SEC, LOG_TRACE, "[%s]RadarDetected=%d, state=%d\n", __func__, scan.RadarDetected, dfs.ZeroWaitState);
    end_off_channel_cac(pAd, __func__);
    LOG(LOG_SEC, LOG_TRACE, "[%s]RadarDetected=%d, state=%d\n", __func__, scan.RadarDetected, dfs.ZeroWaitState);
    if (dfs.ZeroWaitState == DFS_ZW_MBSS_STOP)
        return;
    const bool passed = dfs.ZeroWaitState == DFS_OFF_CHNL_CAC_TIMEOUT;
    if (scan.RadarDetected == 1 || (passed && pAd->ApCfg.RepeaterEnable)) {
        handle_zero_wait_radar(pAd);
        return;
    }
    LOG(LOG_SEC, LOG_TRACE, "[%s]ZeroWaitStop,no radar, state=%d\n", __func__, dfs.ZeroWaitState);
    if (passed) {
        LOG(LOG_SEC, LOG_TRACE, "[%s]Currstate:CAC_TIMEOUT, Switch to CH%d! \n", __func__, scan.ZeroWaitCh);
        queue_switch_to_zero_wait_channel(pAd);
    }
}

// --- start of the band ----------------------------------------------------------------------------------------------
// True: the channel needs a CAC, is not in a non-occupancy period, and the second receive path can run the CAC. This
// path receives 80 MHz at most.
static bool can_run_zero_wait_cac(VSMP_ADAPTER *pAd, u8 channel)
{
    const u8 width = max_bandwidth_on_5g(pAd);
    return pAd->DfsParameter.DfsZeroWaitSupport && pAd->BgndScanCtrl.BgndScanSupport && pAd->CommonCfg.IEEE80211H &&
           width <= BW_80 && RadarChannelCheck(pAd, channel) && !is_block_in_non_occupancy(pAd, channel, width);
}

u8 prepare_zero_wait(VSMP_ADAPTER *pAd, u8 wanted)
{
    clear_zero_wait_request(pAd);
    if (!can_run_zero_wait_cac(pAd, wanted) || has_client_link_on_5g(pAd))
        return 0;
    DFS_PARAMETERS &dfs = *DfsGetSysParameters(pAd);
    dfs.Bw = max_bandwidth_on_5g(pAd); // includes the width of BSSs that are closed while their band restarts
    const u8 other = pAd->ApCfg.RepeaterEnable ? u8(0) : DfsRandomSelectChannel(pAd, &dfs, TRUE);
    if (!other) {
        dfs.DfsZeroWaitSupport = FALSE;
        return 0;
    }
    LOG(LOG_SEC, LOG_TRACE, "Get a new Channel %d for DFS zero wait (temporary) using!\n", other);
    pAd->BgndScanCtrl.ZeroWaitCh = wanted;
    dfs.ZeroWaitState = CAC;
    return other;
}

void set_band_channel_for_zero_wait(VSMP_ADAPTER *pAd)
{
    DFS_PARAMETERS &dfs = pAd->DfsParameter;
    const BGND_SCAN_CTRL &scan = pAd->BgndScanCtrl;
    if (dfs.DfsZeroWaitSupport != 1 || is_channel_switch_announced(pAd))
        return;
    stop_off_channel_rx(pAd);
    const u8 channel = HcGetChannelByRf(pAd, RF_CAP_5G), state = dfs.ZeroWaitState;
    const bool serves_elsewhere = is_5g_channel(channel) && !RadarChannelCheck(pAd, channel) && state >= INIT_CAC &&
                                  state <= DFS_OFF_CHNL_CAC_TIMEOUT;
    if (serves_elsewhere && can_run_zero_wait_cac(pAd, scan.ZeroWaitCh)) {
        dfs.ZeroWaitState = CAC; // the CAC begins again
        return;
    }
    if (state == DFS_OFF_CHNL_CAC_TIMEOUT && scan.ZeroWaitCh == channel && max_bandwidth_on_5g(pAd) <= scan.ScanBW)
        return; // the channel has passed its CAC, and the band starts on it
    const u8 other = prepare_zero_wait(pAd, channel);
    if (!other)
        return;
    HcUpdateChannel(pAd, other);
    store_band_channel_and_cancel_csa(pAd, other);
    LOG(LOG_SEC, LOG_TRACE, "[%s][Dfs]New Mbss/CurCh=%d/%d \n", "ZeroWaitUpdateForMbss", channel, other);
}

// Ends a CAC or background scan on the second receive path. Its results are discarded: the next start of the band may
// run the CAC again.
void stop_off_channel_rx(VSMP_ADAPTER *pAd)
{
    BGND_SCAN_CTRL &scan = pAd->BgndScanCtrl;
    if (!scan.IsRxPathAway)
        return;
    const RxPathLock guard(scan);
    VSMPCancelTimer(&scan.DwellTimer, nullptr);
    end_off_channel_cac(pAd, __func__);
    scan.ScanChannel = scan.ScanType = scan.IsSwitchChannel = 0;
    greenap_resume(pAd, &pAd->GreenAp, GREENAP_REASON_BGND_SCAN);
}

// --- start of another BSS on a running band -------------------------------------------------------------------------
bool MbssZeroWaitStopValidate(VSMP_ADAPTER *pAd, u8 channel, u8 apidx)
{
    DFS_PARAMETERS &dfs = pAd->DfsParameter;
    if (!dfs.DfsZeroWaitSupport || !dfs.MbssOpening || dfs.ZeroWaitState != CAC)
        return false;
    LOG(LOG_SEC, LOG_TRACE, "%s():Mbss ZeroWait Stop, Mbss/CurCh=%d/%d,mbssIdx=%d,BgnStat=%ld \n", __func__, channel,
        HcGetChannelByRf(pAd, RF_CAP_5G), apidx, pAd->Mlme.BgndScanMachine.CurrState);
    dfs.ZeroWaitState = DFS_ZW_MBSS_STOP;
    DfsZeroWaitStopAction(pAd, nullptr);
    return true;
}

void ZeroWaitUpdateForMbss(VSMP_ADAPTER *pAd, bool stopped, u8 channel)
{
    DFS_PARAMETERS &dfs = pAd->DfsParameter;
    // True: the channel has passed a CAC, at the present width of the radio.
    const bool has_passed = dfs.ZeroWaitState == DFS_ZW_RDD_RESTART;
    if (!dfs.DfsZeroWaitSupport || !dfs.MbssOpening ||
        (has_passed && decide_phy_bw_by_channel(pAd, channel) <= HcGetBwByRf(pAd, RF_CAP_5G)))
        return;
    if (stopped)
        dfs.ZeroWaitState = CAC;
    set_band_channel_for_zero_wait(pAd);
    LOG(LOG_SEC, LOG_TRACE, "[%s][NonDfs]New Mbss/CurCh=%d/%d,ZeroWaitCh=%d,stat=%d \n", __func__, channel,
        HcGetChannelByRf(pAd, RF_CAP_5G), pAd->BgndScanCtrl.ZeroWaitCh, dfs.ZeroWaitState);
}
