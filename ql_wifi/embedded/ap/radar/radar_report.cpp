// Handles radar reports of the firmware: closes the channel, and switches the 5 GHz band to another channel. Reports
// arrive in a tasklet, which may not sleep, so steps that sleep are queued for other threads.
#include "ql_wifi/embedded/ap/channel/ap_bgndscan.h"
#include "ql_wifi/embedded/ap/channel/ap_scan.h"
#include "ql_wifi/embedded/ap/channel/ap_zero_wait.h"
#include "ql_wifi/embedded/ap/client/apcli_csa.h"
#include "ql_wifi/embedded/ap/radar/ap_channel_switch.h"
#include "ql_wifi/embedded/ap/radar/ap_dfs.h"
#include "ql_wifi/embedded/ap/radar/dfs_choice.h"
#include "ql_wifi/embedded/ap/radar/non_occupancy.h"
#include "ql_wifi/embedded/common/channels/channel.h"
#include "ql_wifi/embedded/common/channels/set_channel.h"
#include "ql_wifi/embedded/common/tasks/mlme.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/records/adapter.h"

static constexpr const char *HANDLER = "WrapDfsRddReportHandle";

// True: the report is new, and concerns the band's channel or the channel of a zero-wait CAC.
static bool DfsRddReportHandle(DFS_PARAMETERS *dfs, u8 detector)
{
    if (detector > 1 || dfs->RadarDetected[detector])
        return false;
    const bool serves_5g = dfs->dbdc_mode && detector == 1 && dfs->DfsChBand[0];
    if (dfs->DfsChBand[detector] || serves_5g) {
        dfs->RadarDetected[detector] = TRUE;
        return true;
    }
    // This may be a report of the zero-wait CAC: detector 1 then checks another channel than the one that the BSSs use.
    if (!dfs->DfsZeroWaitSupport || detector != 1 || !dfs->DfsChBand[0] || dfs->ZeroWaitState == DFS_ZW_NEW_CHANNEL)
        return false;
    LOG(LOG_SEC, LOG_TRACE, "[%s][ZeroWait] Rdd%d have radar! \n", __func__, detector);
    dfs->RadarDetected[detector] = TRUE;
    return true;
}

static void end_zero_wait_after_radar(VSMP_ADAPTER *pAd)
{
    DFS_PARAMETERS &dfs = pAd->DfsParameter;
    dfs.ZeroWaitState = DFS_ZW_NEW_CHANNEL;
    pAd->BgndScanCtrl.RadarDetected = TRUE;
    LOG(LOG_SEC, LOG_TRACE, "[%s]:In OffChlCac & CurrCh is Ch=%d, RadarDetected=%d/%d\n", HANDLER,
        HcGetChannelByRf(pAd, RF_CAP_5G), dfs.RadarDetected[0], dfs.RadarDetected[1]);
    post_bgnd_scan_message(pAd, BGND_SCAN_MSG_ZERO_WAIT_STOP);
}

// --- leaving the channel --------------------------------------------------------------------------------------------
static void store_5g_channel(VSMP_ADAPTER *pAd, u8 channel)
{
    if (!HcUpdateChannel(pAd, channel))
        LOG(LOG_SEC, LOG_ERROR, "[%s]: Update Channel %d faild, not support this RF\n", HANDLER, channel);
    store_band_channel_and_cancel_csa(pAd, channel);
}

static void announce_switch_after_radar(VSMP_ADAPTER *pAd, u8 channel)
{
    DFS_PARAMETERS &dfs = pAd->DfsParameter;
    DOT11_H &move = pAd->Dot11_H;
    move.RDMode = RD_SWITCHING_MODE;
    move.CSCount = 0;
    move.NewCh = channel;
    store_5g_channel(pAd, channel);
    if (dfs.DfsZeroWaitSupport && dfs.ZeroWaitState != CAC)
        dfs.ZeroWaitState = DFS_ZW_NEW_CHANNEL;
    LOG(LOG_SEC, LOG_OFF, "[%s]Update Uniform Ch=%d \n", HANDLER, channel);
    HcUpdateCsaCntByChannel(pAd, channel);
}

static void queue_5g_band_restart(VSMP_ADAPTER *pAd, u8 channel)
{
    store_5g_channel(pAd, channel);
    if (pAd->DfsParameter.DfsZeroWaitSupport)
        pAd->BgndScanCtrl.RadarDetected = FALSE;
    MlmeEnqueue(pAd, DFS_STATE_MACHINE, DFS_MSG_CH_SWITCH_TIMEOUT, 0, nullptr, 0);
    MlmeWakeUp(pAd);
}

static void request_bgnd_scan_cancel(VSMP_ADAPTER *pAd)
{
    const u32 state = pAd->Mlme.BgndScanMachine.CurrState;
    if (state == BGND_SCAN_STATE_RUNNING || state == BGND_SCAN_STATE_PARTIAL)
        post_bgnd_scan_message(pAd, BGND_SCAN_MSG_CANCEL);
}

// Ends a scan on the 5 GHz band, since stations would miss the beacons that announce the channel switch.
static void cancel_5g_scan(VSMP_ADAPTER *pAd)
{
    for (const WDEV *wdev : pAd->wdev_list)
        if (wdev && is_5g_channel(wdev->channel) && ApCancelScan(pAd, wdev))
            return;
}

static void leave_radar_channel(VSMP_ADAPTER *pAd, u8 mode)
{
    DFS_PARAMETERS &dfs = pAd->DfsParameter;
    const u8 old_channel = channel_on_air(pAd, HcGetChannelByRf(pAd, RF_CAP_5G));
    const u8 phy_mode = HcGetPhyModeByRf(pAd, is_5g_channel(dfs.Band0Ch) ? RF_CAP_5G : RF_CAP_2G);
    WrapDfsSelectChannel(pAd);
    request_bgnd_scan_cancel(pAd);
    cancel_5g_scan(pAd);
    LOG(LOG_SEC, LOG_OFF, "[%s]:SrvMonitor State & RadarDetected=%d, UniformCh is Ch=%d,\n", HANDLER,
        pAd->BgndScanCtrl.RadarDetected, old_channel);
    pAd->BgndScanCtrl.RadarDetected = TRUE;
    const u8 chosen = dfs.PrimCh, other = prepare_zero_wait(pAd, chosen), target = other ? other : chosen;
    if (other) {
        LOG(LOG_SEC, LOG_TRACE, "[%s]New ZeroWait Ch=%d/%d \n", HANDLER, chosen, chosen);
        LOG(LOG_SEC, LOG_TRACE, "[%s]New Band0 Channel %d for DFS zero wait! \n", HANDLER, other);
    }
    N_ChannelCheck(pAd, phy_mode, chosen);
    LOG(LOG_SEC, LOG_TRACE, "[WrapDfsRddReportHandle] RD Mode is %d\n", mode);
    dfs.RadarDetected[0] = dfs.RadarDetected[1] = FALSE;
    pAd->Dot11_H.OrgCh = old_channel;
    store_return_channel_after_radar(pAd, old_channel);
    if (mode == RD_NORMAL_MODE) {
        announce_switch_after_radar(pAd, target);
        if (is_channel_switch_announced(pAd))
            return;
        pAd->Dot11_H.RDMode = mode; // No interface is up to announce the switch, so the band restarts at once.
    }
    queue_5g_band_restart(pAd, target);
}

// --- radar reports --------------------------------------------------------------------------------------------------
void WrapDfsRddReportHandle(VSMP_ADAPTER *pAd, u8 detector)
{
    BhOff alone; // keeps tasklets from handling another report meanwhile: threads call this function, too
    DFS_PARAMETERS &dfs = pAd->DfsParameter;
    if (dfs.RDMode == RD_SILENCE_MODE && !dfs.DetRateMode)
        pAd->Dot11_H.RDCount = 0;
    const u8 mode = dfs.RDMode = pAd->Dot11_H.RDMode;
    // After each report, the firmware holds data back until DfsEnableTx().
    dfs.TxStartRefused = u8(band_of_5g_radio(pAd) + 1);
    LOG(LOG_SEC, LOG_OFF, "[WrapDfsRddReportHandle]:  Radar detected !!!!!!!!!!!!!!!!!\n");
    if (!DfsRddReportHandle(&dfs, detector) && dfs.ZeroWaitCacSecond != 1)
        return;
    for (u32 i = 0; i < 2; i++)
        LOG(LOG_SEC, LOG_TRACE,
            i ? "[WrapDfsRddReportHandle]: pDfsParam->RadarDetected[1] is %d\n"
              : "[WrapDfsRddReportHandle]: pDfsParam->RadarDetected[0] is %d\n",
            dfs.RadarDetected[i]);
    dfs.Class2DeauthDisable = TRUE;
    // Radar in a zero-wait CAC is handled twice. The second time (ZeroWaitCacSecond), its channel is already closed.
    if (!dfs.ZeroWaitCacSecond)
        WrapDfsSetNonOccupancy(pAd);
    if (mode == RD_SWITCHING_MODE) // the band is already switching, and its restart avoids channels closed by radar
        return;
    if (dfs.DfsZeroWaitSupport && dfs.ZeroWaitState == CAC && !dfs.ZeroWaitCacSecond) {
        end_zero_wait_after_radar(pAd);
        return;
    }
    dfs.ZeroWaitCacSecond = FALSE;
    leave_radar_channel(pAd, mode);
}

// Called when a station has reported radar on "channel". Does the same as for a report of the band's own detector.
// False: no detector covers this channel.
bool handle_radar_reported_by_station(VSMP_ADAPTER *pAd, u8 channel)
{
    const DFS_PARAMETERS &dfs = *update_detector_parameters(pAd);
    const bool is_split = dfs.Bw == BW_8080;
    if (dfs.DfsChBand[0] && is_within_bandwidth(dfs.Band0Ch, dfs.Bw, channel)) {
        WrapDfsRddReportHandle(pAd, is_split ? u8(0) : band_of_5g_radio(pAd));
        return true;
    }
    if (is_split && dfs.DfsChBand[1] && is_within_bandwidth(dfs.Band1Ch, dfs.Bw, channel)) {
        WrapDfsRddReportHandle(pAd, 1);
        return true;
    }
    return false;
}
