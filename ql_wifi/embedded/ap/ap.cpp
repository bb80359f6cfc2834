#include "ql_wifi/embedded/ap/ap.h"

#include "ql_wifi/embedded/ap/ap_protection.h"
#include "ql_wifi/embedded/ap/ap_radio.h"
#include "ql_wifi/embedded/ap/channel/ap_coexist.h"
#include "ql_wifi/embedded/ap/channel/ap_greenap.h"
#include "ql_wifi/embedded/ap/channel/ap_scan.h"
#include "ql_wifi/embedded/ap/channel/ap_zero_wait.h"
#include "ql_wifi/embedded/ap/client/ap_apcli_inf.h"
#include "ql_wifi/embedded/ap/radar/ap_channel_switch.h"
#include "ql_wifi/embedded/ap/radar/ap_dfs.h"
#include "ql_wifi/embedded/ap/radar/dfs_choice.h"
#include "ql_wifi/embedded/ap/radar/non_occupancy.h"
#include "ql_wifi/embedded/ap/stations/ap_security.h"
#include "ql_wifi/embedded/common/beacon/bcn.h"
#include "ql_wifi/embedded/common/channels/channel.h"
#include "ql_wifi/embedded/common/channels/scan.h"
#include "ql_wifi/embedded/common/commands/feature_ctrl.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/hw_requests/hw_ctrl_req.h"
#include "ql_wifi/embedded/common/hw_requests/request_thread.h"
#include "ql_wifi/embedded/common/interfaces/peer_removal.h"
#include "ql_wifi/embedded/common/interfaces/wifi_sys.h"
#include "ql_wifi/embedded/common/modes/mlme_rates.h"
#include "ql_wifi/embedded/common/modes/phy_mode.h"
#include "ql_wifi/embedded/common/tasks/cmd_queue.h"
#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/radio/led.h"
#include "ql_wifi/hw_ctrl/radio/wmode.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/mlme_edca.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/os/linux/task.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/os/linux/timer.h"
#include "ql_wifi/records/ate.h"
#include "ql_wifi/txbf/airtime/vow.h"

u8 get_apidx_by_addr(const VSMP_ADAPTER *pAd, const u8 *bssid)
{
    u8 apidx = 0;
    while (apidx < pAd->ApCfg.BssidNum && !os_equal_mem(pAd->ApCfg.MBSSID[apidx].wdev.bssid, bssid, ADDR_LEN))
        apidx++;
    return apidx;
}

// --- start of one BSS -----------------------------------------------------------------------------------------------
static void ensure_valid_ssid(MBSS_ENTRY *mbss)
{
    if (mbss->SsidLen != 0 && mbss->SsidLen <= SSID_LEN_MAX)
        return;
    os_move_mem(mbss->Ssid, "HT_AP", 5);
    mbss->Ssid[5] = char('0' + mbss->mbss_idx);
    mbss->Ssid[6] = 0;
    mbss->SsidLen = 6;
}

static u16 initial_capability_info(const VSMP_ADAPTER *pAd, const MBSS_ENTRY *mbss)
{
    const COMMON_CONFIG &cfg = pAd->CommonCfg;
    const SEC_CONFIG &sec = mbss->wdev.SecConfig;
    const bool is_open = sec.AuthMode == AKM_OPEN && sec.PairwiseCipher == CIPHER_NONE;
    u32 info = is_open ? +CAP_ESS : CAP_ESS | CAP_PRIVACY;
    if (cfg.TxPreamble)
        info |= CAP_SHORT_PREAMBLE;
    if (cfg.bUseShortSlotTime[HcGetBandByWdev(&mbss->wdev)])
        info |= CAP_SHORT_SLOT;
    if (is_5g_channel(mbss->wdev.channel) && cfg.IEEE80211H)
        info |= CAP_SPECTRUM_MGMT;
    if (mbss->UapsdCapable)
        info |= CAP_APSD;
    return u16(info);
}

void update_wps_availability(VSMP_ADAPTER *pAd, MBSS_ENTRY *mbss)
{
    constexpr u32 weak = CIPHER_WEP | CIPHER_TKIP;
    const u32 cipher = mbss->wdev.SecConfig.PairwiseCipher;
    if (mbss->WscControl.bEnableWpsV2)
        WscOnOff(pAd, mbss->wdev.func_idx, (cipher & weak && !(cipher & ~weak)) || mbss->HideSSID);
}

static void ensure_valid_edca(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    if (!(wdev->PhyMode & (WMODE_GN | WMODE_AN)) && !wdev->bWmmCapable)
        return;
    EDCA_SET *own = ap_edca_set_of(pAd, wdev), *stations = wlan_config_get_ht_edca(wdev);
    if (!own->bValid)
        set_default_ap_edca_param(own);
    if (stations && !stations->bValid)
        set_default_sta_edca_param(stations);
}

static void run_coex_scan_if_enabled(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    const COMMON_CONFIG &cfg = pAd->CommonCfg;
    if (cfg.bForty_Mhz_Intolerant == 1) {
        LOG(LOG_SEC, LOG_TRACE, "Disable 20/40 BSSCoex Channel Scan(BssCoex=%d, 40MHzIntolerant=%d)\n",
            cfg.bBssCoexEnable, cfg.bForty_Mhz_Intolerant);
    } else if (cfg.bBssCoexEnable == 1) {
        LOG(LOG_SEC, LOG_OFF, "Enable 20/40 BSSCoex Channel Scan(BssCoex=%d)\n", cfg.bBssCoexEnable);
        APOverlappingBSSScan(pAd, wdev);
    }
}

static void disable_rdg_and_update_tx_rates(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    if (pAd->CommonCfg.HtRdg) {
        AsicSetRDG(pAd, WCID_NONE, 0, 0, 0);
        if (pAd->CommonCfg.dbdc_mode)
            AsicSetRDG(pAd, WCID_NONE, 1, 0, 0);
    }
    MlmeUpdateTxRates(pAd, FALSE, wdev->func_idx);
    if (wdev->PhyMode & (WMODE_GN | WMODE_AN))
        MlmeUpdateHtTxRates(pAd, wdev->func_idx);
}

static void apply_tx_power_limits(VSMP_ADAPTER *pAd, u8 band)
{
    TxPowerSKUCtrl(pAd, pAd->CommonCfg.TxPowerSKUEn[band], band);
    TxPowerPercentCtrl(pAd, pAd->CommonCfg.TxPowerPercentEn[band], band);
    TxPowerBfBackoffCtrl(pAd, pAd->BfBackOffOn[band], band);
}

static void start_radar_detection_or_zero_wait(VSMP_ADAPTER *pAd, u8 channel)
{
    DFS_PARAMETERS &dfs = pAd->DfsParameter;
    const u8 zero_wait_channel = pAd->BgndScanCtrl.ZeroWaitCh;
    // In RD_NORMAL_MODE, the channel needs no CAC. This call then ends an earlier CAC in the firmware, which may still
    // keep the band silent.
    if (pAd->Dot11_H.RDMode == RD_NORMAL_MODE)
        DfsCacNormalStart(pAd);
    if (dfs.DfsZeroWaitSupport == 1 && zero_wait_channel && dfs.ZeroWaitState == CAC) {
        DfsZeroWaitStart(pAd, TRUE);
        LOG(LOG_SEC, LOG_OFF, "[%s]DfsZeroWaitSupport=%d, ZeroWaitCh=%d,DfsState=%d \n", "APStartUpForMbss",
            dfs.DfsZeroWaitSupport, zero_wait_channel, dfs.ZeroWaitState);
    } else if (dfs.DfsZeroWaitSupport == 1 && dfs.ZeroWaitState == INIT_CAC) {
        dfs.ZeroWaitState = CAC;
        LOG(LOG_SEC, LOG_OFF, "[%s]Update CAC STATE from INIT_CAC to CAC\n", "APStartUpForMbss");
    } else if (is_5g_channel(channel)) {
        WrapDfsRadarDetectStart(pAd);
    }
}

static void enable_greenap_if_possible(VSMP_ADAPTER *pAd)
{
    greenap_check_allow_status(pAd, &pAd->GreenAp);
    if (!pAd->GreenAp.greenap_cap || !pAd->GreenAp.greenap_allow)
        return;
    greenap_check_peer_connection_status(pAd, 0, FALSE, pAd->GreenAp.greenap_allow);
    if (pAd->CommonCfg.dbdc_mode)
        greenap_check_peer_connection_status(pAd, 1, FALSE, pAd->GreenAp.greenap_allow);
}

// Called when the firmware has refused a new channel or width. If the radio is still on a channel with radar detection,
// silences the 5 GHz band, and restarts it in the next second: the band may not send on this channel without a new CAC.
// RD_SILENCE_MODE also keeps the keys of disconnected stations in the chip, which may still hold frames for them.
static void silence_5g_on_radar_channel(VSMP_ADAPTER *pAd)
{
    if (pAd->Dot11_H.RDMode != RD_NORMAL_MODE || !is_5g_radio_on_radar_channel(pAd))
        return;
    pAd->DfsParameter.RestartWanted = TRUE;
    pAd->Dot11_H.RDMode = RD_SILENCE_MODE;
    pAd->Dot11_H.RDCount = 0; // seconds of silence. Each refused restart resets the count, so the silence continues
    DfsCacNormalStart(pAd);   // also stops the beacons
}

// Called when the firmware has not accepted the channel switch for an interface on 5 GHz. If the radio is already on
// the interface's channel for other interfaces, these continue, and only this interface fails to open.
static void handle_refused_5g_switch(VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    // The band restarts in the next second. Otherwise the radio would stay on the old channel or width, without radar
    // detection.
    if (HcIsRadioAcq(wdev) && !is_tuned_for_other_wdev(pAd, wdev))
        pAd->DfsParameter.RestartWanted = TRUE;
    if (!is_covered_by_detectors(pAd, wdev))
        silence_5g_on_radar_channel(pAd);
}

void set_up_radio_and_dfs(VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    if (is_about_to_switch_channel(pAd, wdev)) // when the channel switch ends, the band restarts and sets up its radio
        return;
    const bool is_5g = is_5g_channel(wdev->channel);
    if (is_5g) {
        leave_channel_in_non_occupancy(pAd);
        // called before RadarStateCheck(), because the CAC has to cover the whole channel width
        update_5g_bandwidths(pAd);
    }
    if (!is_5g || !is_covered_by_detectors(pAd, wdev))
        RadarStateCheck(pAd, wdev);
    if (pAd->Dot11_H.RDMode == RD_SILENCE_MODE && is_5g)
        DfsCacNormalStart(pAd);
    apply_tx_power_limits(pAd, HcGetBandByWdev(wdev));
    ap_phy_rrm_init_byRf(pAd, is_5g ? RF_CAP_5G : RF_CAP_2G);
    if (is_5g && !HcIsBandTuned(pAd, wdev))
        handle_refused_5g_switch(pAd, wdev);
    if (is_5g)
        restart_detectors(pAd);
    start_radar_detection_or_zero_wait(pAd, wdev->channel);
}

void APStartUpForMbss(VSMP_ADAPTER *pAd, MBSS_ENTRY *mbss)
{
    WDEV *wdev = &mbss->wdev;
    const u8 idx = u8(mbss->mbss_idx);
    const bool stopped = MbssZeroWaitStopValidate(pAd, wdev->channel, idx);
    LOG(LOG_SEC, LOG_TRACE, "===> %s(), CfgMode:%d\n", __func__, pAd->CommonCfg.CfgMode);

    ensure_valid_ssid(mbss);
    if (wdev->func_idx == 0)
        MgmtTableSetMcastEntry(pAd, 0);
    APSecInit(pAd, wdev);
    mbss->CapabilityInfo = initial_capability_info(pAd, mbss);
    update_wps_availability(pAd, mbss);
    ensure_valid_edca(pAd, wdev);
    VSMPSetPhyMode(pAd, wdev, wdev->PhyMode);
    run_coex_scan_if_enabled(pAd, wdev); // leaves the radio on another channel until set_up_radio_and_dfs()
    disable_rdg_and_update_tx_rates(pAd, wdev);
    WifiSysApLinkUp(pAd, wdev);

    ZeroWaitUpdateForMbss(pAd, stopped, wdev->channel);
    set_up_radio_and_dfs(pAd, wdev); // also tunes the radio back to the BSS's channel after the coexistence scan
    pAd->DfsParameter.MbssOpening = FALSE;

    vow_mbss_init(pAd, wdev);
    enable_greenap_if_possible(pAd);
    if (wdev->allow_beacon)
        LeadTimeForBcn(pAd, wdev);
}

// --- settings that all BSSs share ------------------------------------------------------------------------------------
static void apply_common_mac_settings(VSMP_ADAPTER *pAd)
{
    AsicSetVesnorBurstMode(pAd, pAd->CommonCfg.RaBurstMode);
    AsicSetPiggyBack(pAd, pAd->CommonCfg.bPiggyBackCapable);
    flags_clear(&pAd->OpStatusFlags, OP_STATUS_BG_PROTECTION);
    MlmeSetTxPreamble(pAd, pAd->CommonCfg.TxPreamble);
    AsicUpdateProtect(pAd);
}

static void set_media_up_and_ps_lifetime(VSMP_ADAPTER *pAd)
{
    constexpr u16 seconds = 5;
    VSMPSetLED(pAd, LED_STATUS_LINK_UP);
    pAd->ApCfg.PsQueueLifeTime = seconds;
    VSMP_IndicateMediaState(pAd, TRUE);
}

static void start_beacon_timing(VSMP_ADAPTER *pAd)
{
    constexpr u8 main_bssid = 0;
    if (pAd->Dot11_H.RDMode == RD_NORMAL_MODE)
        AsicSetSyncModeAndEnable(pAd, pAd->CommonCfg.BeaconPeriod, main_bssid, OPMODE_AP);
    AsicSetPreTbtt(pAd, TRUE, main_bssid);
}

static void log_main_bssid(const VSMP_ADAPTER *pAd, const char *caller)
{
    const u8 *bssid = pAd->ApCfg.MBSSID[0].wdev.bssid;
    LOG(LOG_SEC, LOG_OFF, "Main bssid = %pM\n", bssid);
    LOG(LOG_SEC, LOG_TRACE, "<=== %s()\n", caller);
}

// --- start of the main BSS ------------------------------------------------------------------------------------------
static void reset_wcid_table(VSMP_ADAPTER *pAd)
{
    LOG(LOG_SEC, LOG_TRACE, "ap_hw_tb_init():Reset WCID Table\n");
    HW_SET_DEL_ASIC_WCID(pAd, WCID_NONE);
    LOG(LOG_SEC, LOG_TRACE, "ap_hw_tb_init():Reset Sec Table\n");
}

void APStartUpForMain(VSMP_ADAPTER *pAd)
{
    MBSS_ENTRY *mbss = &pAd->ApCfg.MBSSID[0];
    LOG(LOG_SEC, LOG_TRACE, "===> %s()\n", __func__);
    AsicDisableSync(pAd, 0);
    reset_wcid_table(pAd);
    mbss->mbss_idx = 0;
    APStartUpForMbss(pAd, mbss);

    apply_common_mac_settings(pAd);
    ApUpdateCapabilityAndErpIe(pAd, mbss);
    APUpdateOperationMode(pAd, &mbss->wdev);
    set_media_up_and_ps_lifetime(pAd);
    // Both bands use these counters. So only the start of the card resets them, and not the restart of a single band.
    pAd->Mlme.PeriodicRound = pAd->Mlme.OneSecPeriodicRound = 0;
    flags_clear(&pAd->Flags, fVSMP_ADAPTER_HALT_IN_PROGRESS);
    APStartRekeyTimer(pAd, &mbss->wdev);
    UpdateBeaconHandler(pAd, nullptr, BCN_REASON_RENEW_ALL);
    start_beacon_timing(pAd);
    enable_interrupts(pAd);
    log_main_bssid(pAd, __func__);
}

// --- start and stop of one band -------------------------------------------------------------------------------------
static bool has_phy_mode_on_band(const WDEV &wdev, u8 rf) { return wmode_2_rfic(wdev.PhyMode) & rf; }

bool is_band_unavailable(VSMP_ADAPTER *pAd, const WDEV &wdev)
{
    const bool silenced =
        pAd->DfsParameter.DfsStopWifi && is_5g_channel(wdev.channel) && !CheckNonOccupancyChannel(pAd, wdev.channel);
    return silenced || HcIsRadioOff(pAd, &wdev);
}

// Clears DfsStopWifi (radar has closed all channels) when an interface starts on 5 GHz: its channel is usable. If the
// flag stayed set, the next restart could leave the band off.
static void clear_dfs_stop_wifi_if_5g(VSMP_ADAPTER *pAd, const WDEV &wdev)
{
    if (is_5g_channel(wdev.channel))
        pAd->DfsParameter.DfsStopWifi = FALSE;
}

// Sets up the radio of a band on which only client links are up. On other bands, the start of a BSS has done this.
static void start_client_link_radios(VSMP_ADAPTER *pAd, u8 rf)
{
    u32 started = 0; // bit n: the radio of band n is set up
    for (const MBSS_ENTRY &mbss : bss_list(pAd))
        if (mbss.wdev.bss_info_argument.State != BSS_INFO_STATE_NONE)
            started |= 1u << HcGetBandByWdev(&mbss.wdev);
    for (APCLI_ENTRY &link : pAd->ApCfg.ApCliTab) {
        const u32 band = 1u << HcGetBandByWdev(&link.wdev);
        if (!has_phy_mode_on_band(link.wdev, rf) || !HcIsRadioAcq(&link.wdev) || started & band ||
            is_band_unavailable(pAd, link.wdev))
            continue;
        clear_dfs_stop_wifi_if_5g(pAd, link.wdev);
        set_up_radio_and_dfs(pAd, &link.wdev);
        started |= band;
    }
}

// Cancels the requested restart of the 5 GHz band if its radio is tuned after all. The firmware may have refused the
// channel when one BSS started, and accepted it for the next BSS. After radar, the restart is still needed.
static void withdraw_restart_if_5g_is_tuned(VSMP_ADAPTER *pAd)
{
    if (is_5g_radio_tuned(pAd) && !DfsIsClass2DeauthDisable(pAd))
        pAd->DfsParameter.RestartWanted = FALSE;
}

void APStartUpByRf(VSMP_ADAPTER *pAd, u8 rf)
{
    if (ate_running(pAd)) // the factory test starts all bands when it ends
        return;
    if (pAd->CommonCfg.dbdc_mode && rf == (RF_CAP_2G | RF_CAP_5G)) {
        // 5 GHz starts first, to switch its radar detectors on. The start of 2.4 GHz includes a scan, during which the
        // client links on 5 GHz already search for their root access points.
        APStartUpByRf(pAd, RF_CAP_5G);
        return APStartUpByRf(pAd, RF_CAP_2G);
    }
    LOG(LOG_SEC, LOG_TRACE, "===> %s() %d\n", __func__, rf);
    if (rf & RF_CAP_5G)
        set_band_channel_for_zero_wait(pAd);
    AsicDisableSync(pAd, 0);
    apply_common_mac_settings(pAd);
    for (MBSS_ENTRY &mbss : bss_list(pAd)) {
        // A BSS with modes of both bands may already have started, together with the other band.
        if (!has_phy_mode_on_band(mbss.wdev, rf) || !mbss.wdev.allow_beacon ||
            mbss.wdev.bss_info_argument.State != BSS_INFO_STATE_NONE || is_band_unavailable(pAd, mbss.wdev) ||
            is_about_to_switch_channel(pAd, &mbss.wdev))
            continue;
        clear_dfs_stop_wifi_if_5g(pAd, mbss.wdev);
        WifiSysOpen(pAd, &mbss.wdev);
        ApUpdateCapabilityAndErpIe(pAd, &mbss);
        mbss.mbss_idx = u32(&mbss - pAd->ApCfg.MBSSID);
        APStartUpForMbss(pAd, &mbss);
        APUpdateOperationMode(pAd, &mbss.wdev);
    }
    start_client_link_radios(pAd, rf);
    if (rf & RF_CAP_5G)
        withdraw_restart_if_5g_is_tuned(pAd);
    set_media_up_and_ps_lifetime(pAd);
    UpdateBeaconHandler(pAd, nullptr, BCN_REASON_RENEW_ALL);
    for (MBSS_ENTRY &mbss : bss_list(pAd))
        if (has_phy_mode_on_band(mbss.wdev, rf))
            APStartRekeyTimer(pAd, &mbss.wdev);
    start_beacon_timing(pAd);
    enable_interrupts(pAd);
    flags_set(&pAd->Flags, fVSMP_ADAPTER_MLME_INITIALIZED);
    log_main_bssid(pAd, __func__);
}

bool are_bsses_accepted_by_fw(VSMP_ADAPTER *pAd, u8 rf)
{
    for (const MBSS_ENTRY &mbss : bss_list(pAd))
        if (has_phy_mode_on_band(mbss.wdev, rf) && check_wdev_accepted_by_fw(pAd, &mbss.wdev) != STATUS_OK)
            return false;
    return true;
}

static void disconnect_client_links(VSMP_ADAPTER *pAd, u8 rf)
{
    for (APCLI_ENTRY &link : pAd->ApCfg.ApCliTab) {
        if (has_phy_mode_on_band(link.wdev, rf) && link.Enable)
            const ScopedLinkDisconnect link_disconnect(pAd, link);
    }
}

// Ends scans on the band. Until the band's BSSs start again, no station can join them, and their beacons don't change.
static void end_scan_and_block_assoc(VSMP_ADAPTER *pAd, u8 rf)
{
    for (MBSS_ENTRY &mbss : bss_list(pAd)) {
        if (!has_phy_mode_on_band(mbss.wdev, rf))
            continue;
        ApCancelScanAndWait(pAd, &mbss.wdev);
        mbss.wdev.bss_ready = FALSE;
    }
}

static void disconnect_stations_and_exit_greenap(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    MacTableResetWdev(pAd, wdev);
    if (pAd->GreenAp.greenap_cap && pAd->GreenAp.greenap_allow)
        greenap_exit(pAd, wdev, &pAd->GreenAp);
}

static u32 interface_mask_of_band(const VSMP_ADAPTER *pAd, u8 rf)
{
    u32 interfaces = 0;
    for (const WDEV *wdev : pAd->wdev_list)
        interfaces |= wdev && has_phy_mode_on_band(*wdev, rf) ? interface_bit(wdev) : 0;
    return interfaces;
}

static void end_counter_measures(VSMP_ADAPTER *pAd)
{
    AP_CFG &ap = pAd->ApCfg;
    if (ap.CMTimerRunning != 1)
        return;
    VSMPCancelTimer(&ap.CMTimer, nullptr);
    ap.CMTimerRunning = ap.CmAssocBlocked = FALSE;
}

void APStopByRf(VSMP_ADAPTER *pAd, u8 rf)
{
    LOG(LOG_SEC, LOG_TRACE, "!!! APStopByRf %d !!!\n", rf);
    VSMP_IndicateMediaState(pAd, FALSE);
    end_scan_and_block_assoc(pAd, rf);
    disconnect_client_links(pAd, rf);
    for (MBSS_ENTRY &mbss : bss_list(pAd))
        if (has_phy_mode_on_band(mbss.wdev, rf))
            disconnect_stations_and_exit_greenap(pAd, &mbss.wdev);
    // Beacons are still sent during this wait: they wake sleeping stations, which then fetch their frames.
    wait_for_tx_and_finish_removals(pAd, interface_mask_of_band(pAd, rf));
    // Runs all queued commands now, unless this stop is itself one of them.
    if (!is_current(pAd->CmdQ.task))
        CMDHandler(pAd);
    AsicSetPreTbtt(pAd, FALSE, 0);
    AsicSetPiggyBack(pAd, FALSE);
    if (!flags_any(&pAd->Flags, fVSMP_ADAPTER_NIC_NOT_EXIST)) {
        AsicDisableSync(pAd, 0);
        VSMPSetLED(pAd, LED_STATUS_LINK_DOWN);
    }
    for (MBSS_ENTRY &mbss : bss_list(pAd)) {
        if (!has_phy_mode_on_band(mbss.wdev, rf))
            continue;
        mbss.wdev.asked.ProtectModes = 0;
        WifiSysApLinkDown(pAd, &mbss.wdev);
        WifiSysClose(pAd, &mbss.wdev);
        APReleaseRekeyTimer(pAd, &mbss.wdev);
    }
    end_counter_measures(pAd);
    stop_off_channel_rx(pAd);
    if (rf & RF_CAP_5G) {
        WrapDfsRadarDetectStop(pAd);
        DfsBFSoundingRecovery(pAd);
    }
    vow_reset(pAd);
}

// --- start and stop of all bands ------------------------------------------------------------------------------------
void APStartUp(VSMP_ADAPTER *pAd)
{
    if (pAd->chipCap.phy_feature_flags & PHY_CAP_5G)
        APStartUpByRf(pAd, RF_CAP_5G);
    if (pAd->chipCap.phy_feature_flags & PHY_CAP_24G)
        APStartUpByRf(pAd, RF_CAP_2G);
    flags_set(&pAd->Flags, fVSMP_ADAPTER_MLME_INITIALIZED);
    log_main_bssid(pAd, __func__);
}

// Waits up to 10 s until a running restart has ended, and then clears fVSMP_ADAPTER_MLME_INITIALIZED, so that the
// command thread begins no further restart. Without the wait, the running restart would start the stopped BSSs again,
// and set the flag again at its end. The command thread does not wait, because it would wait for its own restart.
static void wait_for_and_block_restarts(VSMP_ADAPTER *pAd)
{
    constexpr u32 longest_ms = 10'000;
    if (!is_current(pAd->CmdQ.task))
        poll_until(longest_ms, [pAd] { return !pAd->ApCfg.IsRestarting; });
    flags_clear(&pAd->Flags, fVSMP_ADAPTER_MLME_INITIALIZED);
}

void APStop(VSMP_ADAPTER *pAd)
{
    LOG(LOG_SEC, LOG_TRACE, "!!! APStop !!!\n");
    wait_for_and_block_restarts(pAd);
    PartialScanInit(pAd);
    if (pAd->chipCap.phy_feature_flags & PHY_CAP_5G)
        APStopByRf(pAd, RF_CAP_5G);
    if (pAd->chipCap.phy_feature_flags & PHY_CAP_24G)
        APStopByRf(pAd, RF_CAP_2G);
    MacTableReset(pAd);
    CMDHandler(pAd);
}

void APShutdown(VSMP_ADAPTER *pAd)
{
    LOG(LOG_SEC, LOG_TRACE, "---> APShutdown\n");
    APStop(pAd);
    vsmp_ap_exit(pAd);
    LOG(LOG_SEC, LOG_TRACE, "<--- APShutdown\n");
}
