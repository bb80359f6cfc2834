#include "ql_wifi/embedded/ap/ap_periodic.h"

#include "ql_wifi/embedded/ap/ap_protection.h"
#include "ql_wifi/embedded/ap/channel/ap_auto_channel.h"
#include "ql_wifi/embedded/ap/client/ap_apcli_inf.h"
#include "ql_wifi/embedded/ap/client/ap_repeater.h"
#include "ql_wifi/embedded/ap/client/apcli_monitor.h"
#include "ql_wifi/embedded/ap/radar/ap_channel_switch.h"
#include "ql_wifi/embedded/ap/radar/ap_dfs.h"
#include "ql_wifi/embedded/ap/radar/non_occupancy.h"
#include "ql_wifi/embedded/ap/stations/ap_maintenance.h"
#include "ql_wifi/embedded/ap/stations/ap_pmkid.h"
#include "ql_wifi/embedded/common/beacon/bcn.h"
#include "ql_wifi/embedded/common/channels/scan.h"
#include "ql_wifi/embedded/common/frames/action.h"
#include "ql_wifi/embedded/common/tasks/mlme.h"
#include "ql_wifi/embedded/common/tasks/mlme_periodic.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/asic/cmm_phy.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/timer.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/txbf/airtime/vow.h"

static void run_periodic_chip_hooks(VSMP_ADAPTER *pAd)
{
    for (const auto hook : pAd->chipOps.ApPeriodicHook)
        if (hook)
            hook(pAd);
}

static void maintain_client_links(VSMP_ADAPTER *pAd)
{
    if (pAd->Mlme.OneSecPeriodicRound % 2 == 0)
        ApCliIfMonitor(pAd);
    else if (pAd->Dot11_H.RDMode != RD_SWITCHING_MODE)
        ApCliIfUp(pAd);
    if (pAd->ApCfg.RepeaterEnable)
        VSMPRepeaterReconnectionCheck(pAd);
    for (const APCLI_ENTRY &link : pAd->ApCfg.ApCliTab)
        if (link.bValid && link.RootWcid < HcGetMaxStaNum(pAd))
            MlmeCalculateChannelQuality(pAd, &pAd->MacTab.Content[link.RootWcid]);
}

static void update_erp_and_ht_protection(VSMP_ADAPTER *pAd)
{
    for (MBSS_ENTRY &bss : bss_list(pAd)) {
        if (!bss.wdev.DevInfo.Active || !wlan_config_get_ht_protect_en(&bss.wdev))
            continue;
        ApUpdateCapabilityAndErpIe(pAd, &bss);
        APUpdateOperationMode(pAd, &bss.wdev);
    }
}

// --- CAC: listens for radar before the BSSs may send on a channel -------------------------------------------------
static void end_cac(VSMP_ADAPTER *pAd)
{
    constexpr u8 main_bssid = 0;
    pAd->Dot11_H.RDCount = 0;
    pAd->Mlme.DfsMachine.CurrState = DFS_ST_BEFORE_CAC_END;
    MlmeEnqueue(pAd, DFS_STATE_MACHINE, DFS_MSG_CAC_END_UPDATE, 0, nullptr, 0);
    AsicSetSyncModeAndEnable(pAd, pAd->CommonCfg.BeaconPeriod, main_bssid, u8(OPMODE_AP));
    pAd->Dot11_H.RDMode = RD_NORMAL_MODE;
}

static bool has_passed_zero_wait_cac(const DFS_PARAMETERS &dfs)
{
    const u8 state = dfs.ZeroWaitState;
    return dfs.DfsZeroWaitSupport == 1 && (state == DFS_OFF_CHNL_CAC_TIMEOUT || state == DFS_ZW_RDD_RESTART);
}

// Counts the seconds of a CAC, and ends the CAC after its full time. Seconds in which a scan uses the radio don't
// count. While radar keeps the channel in its non-occupancy period, the count stays 0.
static void advance_or_end_cac(VSMP_ADAPTER *pAd)
{
    DOT11_H &dot11h = pAd->Dot11_H;
    if (!HcIsRfSupport(pAd, RF_CAP_5G) || !pAd->CommonCfg.IEEE80211H)
        return;
    dot11h.SecondsCount++;
    if (dot11h.RDMode != RD_SILENCE_MODE || ScanRunning(pAd))
        return;
    const bool is_test = pAd->DfsParameter.DetRateMode; // radar reports of a detector test don't block the channel
    const u8 channel = HcGetChannelByRf(pAd, RF_CAP_5G);
    if (!is_test && is_block_in_non_occupancy(pAd, channel, BW_20) && RadarChannelCheck(pAd, channel)) {
        dot11h.RDCount = 0;
        return;
    }
    if (dot11h.RDCount <=
        (has_passed_zero_wait_cac(pAd->DfsParameter) ? dot11h.ZeroWaitChMovingTime : dot11h.ChMovingTime))
        dot11h.RDCount++;
    else
        end_cac(pAd);
}

void APMlmePeriodicExec(VSMP_ADAPTER *pAd)
{
    static constexpr void (*kSteps[])(VSMP_ADAPTER *) = {
        vow_display_info_periodic, run_periodic_chip_hooks, MacTableMaintenance,          VSMPMaintainPMKIDCache,
        AutoChannelSelCheck,       maintain_client_links,   update_erp_and_ht_protection, advance_or_end_cac,
        DfsNonOccupancyCountDown,  DfsCheckRDDByTXTP,       DfsRetryAndCountDownSwitch,
    };
    for (const auto step : kSteps)
        step(pAd);
}

void Bss2040CoexistTimeOut(void *, void *context, void *, void *)
{
    VSMP_ADAPTER *pAd = static_cast<VSMP_ADAPTER *>(context);
    if (must_avoid_40mhz_for_station(pAd))
        return start_40mhz_restore_timer(pAd);
    LOG(LOG_MGMT, LOG_TRACE, "%s(): Recovery to original setting!\n", __func__);
    pAd->BSSCoexist2040 = 0;
    pAd->CoexFlags = u8((pAd->CoexFlags & ~COEX_FALLBACK_RUNNING) | COEX_WIDTH_CHANGED);
    if (!pAd->CommonCfg.bBssCoexEnable) {
        LOG(LOG_MGMT, LOG_TRACE, "%s(): bBssCoexEnable is FALSE, return directly!\n", __func__);
        return;
    }
    constexpr u8 all_stations = 0;
    for (u8 bss = 0; bss < pAd->ApCfg.BssidNum; bss++)
        SendBSS2040CoexistMgmtAction(pAd, all_stations, bss, FALSE);
}

// --- receive antennas ---------------------------------------------------------------------------------------------
void APAsicEvaluateRxAnt(VSMP_ADAPTER *pAd)
{
    constexpr u32 light = 50, light_ms = 300, busy_ms = 20;
    if (ate_running(pAd))
        return;
    bbp_set_rxpath(pAd, pAd->Antenna & 0xF);
    const u32 sent = pAd->OneSecTxNoRetryOkCount + pAd->OneSecTxRetryOkCount + pAd->OneSecTxFailCount;
    pAd->Mlme.RxAntLightTraffic = sent <= light;
    VSMPSetTimer(&pAd->Mlme.RxAntEvalTimer, sent <= light ? light_ms : busy_ms);
}

void APAsicRxAntEvalTimeout(VSMP_ADAPTER *pAd)
{
    if (!ate_running(pAd))
        bbp_set_rxpath(pAd, pAd->Mlme.RxAntPath);
}
