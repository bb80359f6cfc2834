#include "ql_wifi/embedded/common/channels/set_channel.h"

#include "ql_wifi/embedded/ap/ap.h"
#include "ql_wifi/embedded/ap/ap_restart.h"
#include "ql_wifi/embedded/ap/channel/ap_qload.h"
#include "ql_wifi/embedded/ap/channel/ap_scan.h"
#include "ql_wifi/embedded/ap/channel/ap_zero_wait.h"
#include "ql_wifi/embedded/ap/radar/ap_dfs.h"
#include "ql_wifi/embedded/ap/radar/dfs_choice.h"
#include "ql_wifi/embedded/ap/radar/non_occupancy.h"
#include "ql_wifi/embedded/common/channels/channel.h"
#include "ql_wifi/embedded/common/hw_requests/hw_ctrl_req.h"
#include "ql_wifi/embedded/common/tasks/cmd_queue.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/asic/cmm_phy.h"
#include "ql_wifi/hw_ctrl/radio/wmode.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/wdev_list.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/records/ate.h"

bool is_channel_allowed(VSMP_ADAPTER *pAd, const WDEV *wdev, u8 channel)
{
    return wmode_2_rfic(wdev->PhyMode) & channel_2_rfic(channel) && IsChannelInList(pAd, channel);
}

static u8 channel_or_first_of_band(VSMP_ADAPTER *pAd, const WDEV *wdev, u8 channel)
{
    if (is_channel_allowed(pAd, wdev, channel))
        return channel;
    const u8 first = GetFirstChByPhyMode(pAd, wdev->PhyMode);
    LOG(LOG_CFG, LOG_WARN, "This channel is out of channel list, set as the first channel(%d) \n ", first);
    return first;
}

void store_band_channel_and_cancel_csa(VSMP_ADAPTER *pAd, u8 channel)
{
    for (WDEV *wdev : pAd->wdev_list) {
        if (!wdev || !(wmode_2_rfic(wdev->PhyMode) & channel_2_rfic(channel)))
            continue;
        wdev->channel = channel;
        wdev->csa_count = 0; // cancels a channel switch that beacons were announcing
    }
    for (APCLI_ENTRY &link : pAd->ApCfg.ApCliTab)
        if (wmode_2_rfic(link.wdev.PhyMode) & channel_2_rfic(channel))
            link.PeerExist = FALSE; // the root access point was received on the link's old channel
}

void replace_channel_before_start(VSMP_ADAPTER *pAd, u8 phy_mode, u8 channel)
{
    HcUpdateChannel(pAd, channel);
    store_band_channel_and_cancel_csa(pAd, channel);
    N_ChannelCheck(pAd, phy_mode, channel);
}

static void store_channel_and_clear_dfs_stop(VSMP_ADAPTER *pAd, u8 channel)
{
    if (is_5g_channel(channel)) // DfsStopWifi means that radar has closed all channels, but this one is usable
        pAd->DfsParameter.DfsStopWifi = FALSE;
    store_band_channel_and_cancel_csa(pAd, channel);
}

// --- tuning the radio -----------------------------------------------------------------------------------------------
// True: the first band's PhyMode contains a mode for this channel, such as 802.11a for channel 36. The radio of this
// band may then leave 2.4 GHz for 5 GHz, or the reverse.
static bool may_band_change_to_channel(VSMP_ADAPTER *pAd, u8 channel)
{
    const u8 phy_mode = HcGetPhyModeByRf(pAd, RF_CAP_2G | RF_CAP_5G);
    return phy_mode & (is_5g_channel(channel) ? WMODE_5G : WMODE_2G);
}

static void switch_band_to_channel(VSMP_ADAPTER *pAd, u8 central_channel, u8 band_channel, u8 scan)
{
    // the centre of a wide channel differs from its primary channel
    const bool is_narrow = scan || central_channel == band_channel;
    const u8 bw = is_narrow ? u8(BW_20) : decide_phy_bw_by_channel(pAd, central_channel);
    QBSS_LoadStatusClear(pAd, central_channel);

    CHANNEL_SWITCH_CFG cfg{};
    cfg.ControlChannel = bw == BW_20 ? central_channel : band_channel;
    cfg.ControlChannel2 = bw == BW_8080 ? pAd->CommonCfg.vht_cent_ch2 : 0;
    cfg.CentralChannel = central_channel;
    cfg.Bw = bw;
    cfg.bScan = scan;
    cfg.BandIdx = HcGetBandByChannel(pAd, central_channel);
    cfg.TxStream = tx_path_num_of_band(pAd, cfg.BandIdx);
    cfg.RxStream = rx_path_num_of_band(pAd, cfg.BandIdx);
    cfg.bDnlCal = DfsSwitchCheck(pAd, cfg.ControlChannel);

    HcSuspendMSDUTxByChannel(pAd, cfg.ControlChannel);
    if (!scan) {
        u8 ext_cha = EXT_CHA_NONE;
        if (central_channel != cfg.ControlChannel)
            ext_cha = central_channel < cfg.ControlChannel ? EXT_CHA_BELOW : EXT_CHA_ABOVE;
        HcUpdateRadio(pAd, bw, central_channel, cfg.ControlChannel2);
        HcUpdateExtCha(pAd, central_channel, ext_cha);
    }
    pAd->archOps.archSwitchChannel(pAd, cfg);
    HcUpdateMSDUTxAllowByChannel(pAd, cfg.ControlChannel);
}

void AsicSwitchChannel(VSMP_ADAPTER *pAd, u8 central_channel, u8 scan)
{
    const bool is_5g = is_5g_channel(central_channel);
    const u8 rf_cap = is_5g ? RF_CAP_5G : RF_CAP_2G;
    const u8 band_channel = HcGetChannelByRf(pAd, rf_cap);
    if (IsHcRadioCurStatOffByChannel(pAd, central_channel))
        return;
    const bool serves = HcIsRfSupport(pAd, rf_cap) && is_5g_channel(band_channel) == is_5g;
    if (!serves && !may_band_change_to_channel(pAd, central_channel)) {
        LOG(LOG_HW, LOG_ERROR, "%s(): Channel is not match!", __func__);
        return;
    }

    if (pAd->chipCap.hif_type == HIF_QL && pAd->archOps.archSwitchChannel)
        switch_band_to_channel(pAd, central_channel, band_channel, scan);
    VSMPSetAGCInitValue(pAd, scan ? u8(BW_20) : u8(HcGetBwByRf(pAd, rf_cap)));
}

void AsicSetChannel(VSMP_ADAPTER *pAd, u8 central_channel, u8 bw, u8 control_channel, u8 scan)
{
    HcBbpSetBwByChannel(pAd, bw, central_channel);
    bbp_set_ctrlch(pAd, control_channel);
    AsicSetCtrlCh(pAd, control_channel);
    AsicSwitchChannel(pAd, central_channel, scan);
}

// --- switch without an announcement ---------------------------------------------------------------------------------
// Restarts the band on the channel. Stations are disconnected while the radio is still on the old channel. The radio
// then switches to the new channel with a width of 20 MHz. The BSSs set the full width when they start, and decide
// whether the channel needs a CAC.
static bool restart_band_on_channel(VSMP_ADAPTER *pAd, u8 channel, bool radar_rules)
{
    const u8 rf = channel_2_rfic(channel);
    if (!HcUpdateChannel(pAd, channel))
        return false;
    store_channel_and_clear_dfs_stop(pAd, channel);
    // Cancels a channel switch that beacons announce, for example because of radar. Until such a switch ends,
    // APStartUpByRf() starts no BSS on 5 GHz.
    if (is_5g_channel(channel))
        pAd->Dot11_H.IsSwitchAnnounced = FALSE;
    APStopByRf(pAd, rf);
    // Waits for the requests that stop the beacons. Otherwise some beacons would be sent on the new channel. If the
    // requests have not ended after 30 s, the band switches nevertheless.
    ignore_failure(HW_WAIT_FOR_REQUESTS(pAd));
    channel = HcGetChannelByRf(pAd, rf); // radar may have changed the channel meanwhile
    u8 &mode = pAd->Dot11_H.RDMode;
    if (radar_rules)
        mode = RD_SWITCHING_MODE;
    AsicSwitchChannel(pAd, channel, FALSE);
    APStartUpByRf(pAd, rf);
    if (radar_rules && mode == RD_SWITCHING_MODE) // no BSS has started: a start would have set the mode
        mode = RD_NORMAL_MODE;
    return true;
}

// --- switch that beacons announce -----------------------------------------------------------------------------------
// True: a BSS of the band sends beacons. Only then can a channel switch be announced, because the last beacon of the
// countdown triggers the switch.
static bool has_beaconing_bss(VSMP_ADAPTER *pAd, u8 rf)
{
    if (pAd->Dot11_H.RDMode == RD_SILENCE_MODE)
        return false;
    for (const MBSS_ENTRY &bss : bss_list(pAd))
        if (wmode_2_rfic(bss.wdev.PhyMode) & rf && bss.wdev.allow_beacon && wlan_operate_get_state(&bss.wdev))
            return true;
    return false;
}

static bool announce_channel_switch(VSMP_ADAPTER *pAd, u8 channel)
{
    DOT11_H &move = pAd->Dot11_H;
    const DOT11_H before = move;
    move.OrgCh = channel_on_air(pAd, HcGetChannelByRf(pAd, channel_2_rfic(channel)));
    move.NewCh = channel;
    move.RDMode = RD_SWITCHING_MODE;
    move.CSCount = 0;
    if (!HcUpdateChannel(pAd, channel)) {
        move = before;
        return false;
    }
    store_channel_and_clear_dfs_stop(pAd, channel);
    return HcUpdateCsaCntByChannel(pAd, channel);
}

static bool switch_5g_channel(VSMP_ADAPTER *pAd, u8 channel)
{
    return has_beaconing_bss(pAd, RF_CAP_5G) ? announce_channel_switch(pAd, channel)
                                             : restart_band_on_channel(pAd, channel, true);
}

// --- switch after a CAC on the second receive path (zero-wait) ------------------------------------------------------
static bool switch_with_zero_wait_cac(VSMP_ADAPTER *pAd, u8 channel)
{
    const DFS_PARAMETERS &dfs = pAd->DfsParameter;
    LOG(LOG_CFG, LOG_TRACE, "Current Channel is %d; DfsZeroWaitStat/Support=%d/%d\n", channel, dfs.ZeroWaitState,
        dfs.DfsZeroWaitSupport);
    if (dfs.ZeroWaitState == DFS_OFF_CHNL_CAC_TIMEOUT && channel == pAd->BgndScanCtrl.ZeroWaitCh)
        return switch_5g_channel(pAd, channel); // the CAC of this channel has just ended without radar
    if (dfs.ZeroWaitState == CAC)
        stop_off_channel_rx(pAd);
    const u8 other = prepare_zero_wait(pAd, channel);
    if (!other)
        return switch_5g_channel(pAd, channel);
    LOG(LOG_CFG, LOG_TRACE, "[%s]Channel %d is a DFS channel. Trigger Auto Channel selection!\n", "vsmp_set_channel",
        channel);
    LOG(LOG_CFG, LOG_TRACE, "[%s]Trigger DFS Zero wait procedure Support=%d, DfsZeroWaitChannel=%d", "vsmp_set_channel",
        dfs.DfsZeroWaitSupport, channel);
    return switch_5g_channel(pAd, other);
}

// True: the channel is too narrow for this interface, or for the first BSS of the band. This BSS would switch the band
// to another channel when it starts. Always false while a client link of the band is up: the BSSs then follow the link
// to any channel, and use the width that this channel allows.
static bool is_channel_too_narrow(VSMP_ADAPTER *pAd, const WDEV *wdev, u8 channel)
{
    const u8 band = HcGetBandByWdev(wdev);
    for (const APCLI_ENTRY &link : pAd->ApCfg.ApCliTab)
        if (link.wdev.if_up_down_state && HcIsRadioAcq(&link.wdev) && HcGetBandByWdev(&link.wdev) == band)
            return false;
    const WDEV *first = first_open_bss(pAd, band);
    return WrapDfsByPassChannel(pAd, wdev, channel) || (first && WrapDfsByPassChannel(pAd, first, channel));
}

// --- start of a channel switch --------------------------------------------------------------------------------------
static bool start_channel_switch(VSMP_ADAPTER *pAd, const WDEV *wdev, u8 wanted)
{
    if (IsHcRadioCurStatOffByWdev(wdev))
        return false;
    if (pAd->CommonCfg.dbdc_mode && wanted && !(wmode_2_rfic(wdev->PhyMode) & channel_2_rfic(wanted))) {
        LOG(LOG_CFG, LOG_ERROR, "%s: channel %d belongs to the other band\n", "vsmp_set_channel", wanted);
        return false;
    }
    const u8 channel = channel_or_first_of_band(pAd, wdev, wanted);
    const bool radar_rules = is_5g_channel(channel) && pAd->CommonCfg.IEEE80211H == 1;
    if (!channel || (radar_rules && (!CheckNonOccupancyChannel(pAd, channel) ||
                                     is_block_in_non_occupancy(pAd, channel, max_bandwidth_on_5g(pAd)))))
        return false;
    if (is_channel_too_narrow(pAd, wdev, channel)) {
        LOG(LOG_CFG, LOG_ERROR, "%s: channel %d is too narrow\n", "vsmp_set_channel", channel);
        return false;
    }
    if (ate_running(pAd)) // a factory test tunes the radio itself
        return HcUpdateChannel(pAd, channel);

    LOG(LOG_CFG, LOG_OFF, "%s(): CtrlChannel(%d), CentralChannel(%d) RDMode %d \n", "vsmp_set_channel", channel,
        pAd->CommonCfg.CentralChannel, pAd->Dot11_H.RDMode);
    ApCancelScanAndWait(pAd, wdev);
    const bool moves =
        radar_rules ? switch_with_zero_wait_cac(pAd, channel) : restart_band_on_channel(pAd, channel, false);
    if (moves)
        LOG(LOG_CFG, LOG_TRACE, "Set_Channel_Proc_by_Wdev::(Channel=%d)\n", channel);
    return moves;
}

bool vsmp_set_channel(VSMP_ADAPTER *pAd, WDEV *wdev, u8 channel)
{
    if (!wdev) {
        LOG(LOG_CFG, LOG_ERROR, "%s: wdev == NULL!\n", __func__);
        return false;
    }
    const RestartLock turn(pAd);
    pAd->ChannelSetBusy = TRUE;
    const bool moves = start_channel_switch(pAd, wdev, channel);
    pAd->ChannelSetBusy = FALSE;
    return moves;
}

Status queue_channel_switch(VSMP_ADAPTER *pAd, const WDEV *wdev, u8 channel)
{
    if (!flags_any(&pAd->Flags, fVSMP_ADAPTER_MLME_INITIALIZED)) // a card that is being stopped drops queued commands
        return STATUS_FAIL;
    const PBC_TIMEOUT_CMD move{u8(wdev->wdev_idx), channel};
    return VSEnqueueInternalCmd(pAd, CMDTHREAD_APCLI_PBC_TIMEOUT, &move, sizeof move);
}
