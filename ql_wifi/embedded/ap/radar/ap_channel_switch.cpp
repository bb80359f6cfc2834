#include "ql_wifi/embedded/ap/radar/ap_channel_switch.h"

#include "ql_wifi/embedded/ap/ap_restart.h"
#include "ql_wifi/embedded/ap/radar/ap_dfs.h"
#include "ql_wifi/embedded/common/beacon/bcn.h"
#include "ql_wifi/embedded/common/channels/channel.h"
#include "ql_wifi/embedded/common/tasks/cmd_queue.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/wdev_list.h"
#include "ql_wifi/mcu/cmd_mac.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>
#include <utility>

// --- radar channels -------------------------------------------------------------------------------------------------
bool RadarChannelCheck(VSMP_ADAPTER *pAd, u8 channel)
{
    // Channels 36 to 48 share a 160 MHz channel with 52 to 64, which need a CAC.
    const bool shares_160m = channel >= 36 && channel <= 48;
    if (shares_160m && decide_phy_bw_by_channel(pAd, channel) == BW_160)
        return true;
    return is_dfs_channel(channel);
}

u8 get_channel_by_reference(const VSMP_ADAPTER *pAd, u8 mode)
{
    const CHANNEL_ENTRY *end = pAd->ChannelList + pAd->ChannelListNum;
    const CHANNEL_ENTRY *found = std::min(pAd->ChannelList + pAd->ChannelListNum2G, end);
    if (mode == 1)
        found = std::min_element(
            found, end, [](const CHANNEL_ENTRY &a, const CHANNEL_ENTRY &b) { return a.NonOccupancy < b.NonOccupancy; });
    const u8 channel = found == end ? u8(0) : found->Channel;
    LOG(LOG_PROTO, LOG_TRACE, "%s(): mode = %u, ch = %u\n", __func__, mode, channel);
    return channel;
}

// --- start of a BSS -------------------------------------------------------------------------------------------------
void RadarStateCheck(VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    DOT11_H &state = pAd->Dot11_H;
    const DFS_PARAMETERS &dfs = pAd->DfsParameter;
    const bool is_2g_beside_5g = !is_5g_channel(wdev->channel) && HcIsRfRun(pAd, RF_CAP_5G);
    if (wdev->csa_count || is_2g_beside_5g) // csa_count: the BSS's beacons still announce a channel switch
        return;
    const bool possible = HcIsRfSupport(pAd, RF_CAP_5G) && pAd->CommonCfg.IEEE80211H && DfsRadarChannelCheck(pAd);
    const u8 zero_wait = dfs.DfsZeroWaitSupport == 1 ? dfs.ZeroWaitState : u8(DFS_ZW_IDLE);
    const bool uses_zero_wait_cac = zero_wait == INIT_CAC || zero_wait == CAC || zero_wait == DFS_ZW_RDD_RESTART;
    if (!possible || uses_zero_wait_cac) {
        LOG(LOG_SEC, LOG_OFF, "[%s]Set into RD_NORMAL_MODE\n", __func__);
        state.RDMode = RD_NORMAL_MODE;
        return;
    }
    LOG(LOG_SEC, LOG_OFF, "[%s]Set into RD_SILENCE_MODE! \n", __func__);
    state.RDMode = RD_SILENCE_MODE;
    state.RDCount = 0;
    state.SecondsCount = 0;
    for (APCLI_ENTRY &link : pAd->ApCfg.ApCliTab)
        // PeerExist would end the CAC early, but the root access point may have left the channel because of radar.
        link.PeerExist = FALSE;
}

// --- announced channel switch ---------------------------------------------------------------------------------------
template <class Action>
static void for_each_5g_interface(VSMP_ADAPTER *pAd, Action action)
{
    for (WDEV *wdev : pAd->wdev_list)
        if (wdev && is_5g_channel(wdev->channel))
            action(wdev);
}

void remove_channel_switch_announcement(VSMP_ADAPTER *pAd)
{
    pAd->Dot11_H.IsSwitchAnnounced = FALSE;
    for_each_5g_interface(pAd, [pAd](WDEV *wdev) {
        wdev->csa_count = 0;
        UpdateBeaconHandler(pAd, wdev, BCN_REASON_IE_CHANGE);
    });
}

bool is_channel_switch_announced(const VSMP_ADAPTER *pAd)
{
    return pAd->Dot11_H.RDMode == RD_SWITCHING_MODE && pAd->Dot11_H.IsSwitchAnnounced;
}

bool is_about_to_switch_channel(const VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    return is_5g_channel(wdev->channel) && is_channel_switch_announced(pAd);
}

void ChannelSwitchingCountDownProc(VSMP_ADAPTER *pAd)
{
    DOT11_H &move = pAd->Dot11_H;
    LOG(LOG_SEC, LOG_TRACE, "%s():Channel Switching...(%d/%d)\n", __func__, move.CSCount, move.CSPeriod);
    if (move.CSCount < move.CSPeriod && ++move.CSCount < move.CSPeriod)
        return;
    if (!DfsDetRateModeCheck(pAd, RD_NORMAL_MODE))
        // If the command can't be queued, the next call tries again: CSCount keeps its value.
        ignore_failure(VSEnqueueInternalCmd(pAd, CMDTHREAD_DOT11H_COUNT_DOWN, nullptr, 0));
}

// --- end of a channel switch ----------------------------------------------------------------------------------------
static void reset_or_disable_zero_wait(VSMP_ADAPTER *pAd)
{
    if (pAd->ApCfg.RepeaterEnable)
        pAd->DfsParameter.DfsZeroWaitSupport = FALSE;
    pAd->DfsParameter.ZeroWaitState = DFS_ZW_IDLE;
}

static void update_zero_wait_after_switch(VSMP_ADAPTER *pAd)
{
    constexpr const char *name = "Dot11HCntDownTimeoutAction";
    const u8 state = pAd->DfsParameter.ZeroWaitState;
    if (state == CAC) {
        LOG(LOG_SEC, LOG_TRACE, "[%s]Trigger DFS Zero wait:ZeroWaitCh=%d\n", name, pAd->BgndScanCtrl.ZeroWaitCh);
    } else if (state == DFS_OFF_CHNL_CAC_TIMEOUT) {
        LOG(LOG_SEC, LOG_TRACE, "[%s][ZeroWait]DFS_OFF_CHNL_CAC_TIMEOUT\n", name);
        if (pAd->ApCfg.RepeaterEnable)
            reset_or_disable_zero_wait(pAd);
    } else {
        LOG(LOG_SEC, LOG_TRACE, "[%s][ZeroWait]AP start on NonDFS CH\n", name);
        reset_or_disable_zero_wait(pAd);
    }
}

static void enable_zero_wait_tx_after_radar(VSMP_ADAPTER *pAd, bool radar_detected)
{
    constexpr const char *name = "Dot11HCntDownTimeoutAction";
    const DFS_PARAMETERS &dfs = pAd->DfsParameter;
    const bool serves = dfs.ZeroWaitState == DFS_ZW_IDLE || dfs.ZeroWaitState == CAC;
    if (!dfs.DfsZeroWaitSupport || !serves) {
        LOG(LOG_SEC, LOG_OFF, "[%s]ZeroWait don't SetDfsTxStart(State=%d) \n", name, dfs.ZeroWaitState);
        return;
    }
    if (!radar_detected) {
        LOG(LOG_SEC, LOG_OFF, "[%s]Bypass ZeroWait case3~5 to do DfsTxStart\n", name);
        return;
    }
    DfsEnableTx(pAd, 0);
    LOG(LOG_SEC, LOG_OFF, "[%s]Do SetDfsTxStart\n", name);
}

// Ends an announced channel switch: restarts the 5 GHz band on its new channel. Several beacons may queue a request for
// the same switch. Only the first request has an effect.
void Dot11HCntDownTimeoutAction(VSMP_ADAPTER *pAd)
{
    const RestartLock turn(pAd);
    DFS_PARAMETERS &dfs = pAd->DfsParameter;
    if (pAd->Dot11_H.RDMode != RD_SWITCHING_MODE)
        return;
    pAd->Dot11_H.IsSwitchAnnounced = FALSE;
    for_each_5g_interface(pAd, [](WDEV *wdev) { wdev->csa_count = 0; });

    const bool zero_wait = dfs.DfsZeroWaitSupport == 1;
    if (zero_wait)
        update_zero_wait_after_switch(pAd);
    // The flag is read before the restart, which may clear it.
    const bool radar_detected = std::exchange(pAd->BgndScanCtrl.RadarDetected, FALSE);
    // The band stays in RD_SILENCE_MODE until it starts on the new channel. In RD_NORMAL_MODE, stopping the band after
    // radar would wait up to 3 s for data that the firmware holds back.
    pAd->Dot11_H.RDMode = zero_wait && !radar_detected ? RD_NORMAL_MODE : RD_SILENCE_MODE;
    restart_5g_band(pAd, __func__);
    if (dfs.DfsStopWifi)
        return;
    if (!zero_wait)
        DfsEnableTxAfterRestart(pAd, __func__);
    enable_zero_wait_tx_after_radar(pAd, radar_detected);
}
