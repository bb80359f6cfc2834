#include "ql_wifi/embedded/common/tasks/mlme_periodic.h"

#include "ql_wifi/embedded/ap/ap_periodic.h"
#include "ql_wifi/embedded/ap/channel/ap_bgndscan.h"
#include "ql_wifi/embedded/ap/channel/ap_scan.h"
#include "ql_wifi/embedded/common/beacon/bcn.h"
#include "ql_wifi/embedded/common/block_ack/ba_action.h"
#include "ql_wifi/embedded/common/block_ack/ba_reorder.h"
#include "ql_wifi/embedded/common/channels/scan.h"
#include "ql_wifi/embedded/common/hw_requests/hw_ctrl_req.h"
#include "ql_wifi/embedded/common/interfaces/peer_removal.h"
#include "ql_wifi/embedded/common/modes/ht.h"
#include "ql_wifi/embedded/common/power/radio_power.h"
#include "ql_wifi/embedded/common/power/rssi.h"
#include "ql_wifi/embedded/common/rings/dma_watchdog.h"
#include "ql_wifi/embedded/common/tasks/mlme.h"
#include "ql_wifi/embedded/common/transmit/wmm_tuning.h"
#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/asic/cmm_phy.h"
#include "ql_wifi/hw_ctrl/radio/rate_adapt.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/mac/mib.h"
#include "ql_wifi/mcu/cmd_cr4.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/os/linux/timer.h"
#include "ql_wifi/records/ate.h"

#include <algorithm>

static constexpr u32 TICK_MS = 100, TICKS_PER_SECOND = 10;

// --- work that is due every 100 ms or 500 ms ----------------------------------------------------------------------
static void check_beacon_transmission(VSMP_ADAPTER *pAd)
{
    BcnCheck(pAd, 0);
    if (pAd->CommonCfg.dbdc_mode)
        BcnCheck(pAd, 1);
}

static void adjust_carrier_sense(VSMP_ADAPTER *pAd) { Smart_Carrier_Sense(pAd); }

static void check_firmware_heart_beat(VSMP_ADAPTER *pAd)
{
    if (pAd->chipOps.HeartBeatCheck)
        pAd->chipOps.HeartBeatCheck(pAd);
}

static void run_dma_watchdogs(VSMP_ADAPTER *pAd)
{
    if (pAd->PDMAMonitorEn)
        PDMAWatchDog(pAd);
    if (pAd->PSEMonitorEn)
        PSEWatchDog(pAd);
}

static void update_station_tx_counters(VSMP_ADAPTER *pAd)
{
    for (u8 wcid = 1; wcid < std::min<u32>(HcGetMaxStaNum(pAd), MAX_LEN_OF_MAC_TABLE); wcid++) {
        const MAC_TABLE_ENTRY &entry = pAd->MacTab.Content[wcid];
        if (entry.EntryType == ENTRY_TYPE_FREE || (is_peer_type(entry.EntryType) && entry.Sst != SST_ASSOC))
            continue;
        TX_CNT_INFO count;
        AsicTxCntUpdate(pAd, wcid, &count);
    }
}

static void adapt_rates_or_update_counters(VSMP_ADAPTER *pAd)
{
    const u32 ms = pAd->RateAdaptInterval;
    if (ms == 0 || pAd->Mlme.PeriodicRound % std::max(ms / TICK_MS, 1u))
        return;
    if (!VSMPAutoRateSwitchCheck(pAd))
        update_station_tx_counters(pAd);
    else if (!pAd->chipCap.fw_rate_adapt)
        APMlmeDynamicTxRateSwitching(pAd);
}

// --- work that is due every second --------------------------------------------------------------------------------
static void update_mlme_clock(VSMP_ADAPTER *pAd)
{
    pAd->Mlme.OneSecPeriodicRound++;
    VSMP_GetCurrentSystemTime(&pAd->Mlme.Now32);
}

static void adjust_best_effort_bursts(VSMP_ADAPTER *pAd)
{
    constexpr u32 every_bss = 0x80FFFFFF, threshold = 50;
    if (pAd->chipCap.asic_feature_flags & ASIC_CAP_WMM_DETECT)
        ignore_failure(QlCmdCr4QueryBssAcQPktNum(pAd, every_bss)); // the query is repeated after a second
    else
        ql_dynamic_wmm_be_tx_op(pAd, threshold);
}

static void evaluate_rx_antennas(VSMP_ADAPTER *pAd)
{
    constexpr u32 busy = 51, often = 3, seldom = 10;
    const u32 sent = pAd->OneSecTxNoRetryOkCount + pAd->OneSecTxRetryOkCount + pAd->OneSecTxFailCount;
    if (pAd->Mlme.RxAntEvalEnable && pAd->Mlme.OneSecPeriodicRound % (sent < busy ? often : seldom) == 0)
        AsicEvaluateRxAnt(pAd);
}

static void start_background_scan_if_due(VSMP_ADAPTER *pAd)
{
    if (pAd->BgndScanCtrl.BgndScanSupport)
        ChannelQualityDetection(pAd);
}

// --- scans and the WPS button, due every 100 ms -------------------------------------------------------------------
static bool is_wps_window_open_on_link(const WDEV *wdev)
{
    if (wdev->wdev_type != WDEV_TYPE_APCLI || wdev->func_idx >= MAX_APCLI_NUM)
        return false;
    return is_wps_window_open(static_cast<const APCLI_ENTRY *>(wdev->func_dev)->WscControl);
}

static void continue_partial_scan(VSMP_ADAPTER *pAd)
{
    constexpr u32 ticks = 4;
    PARTIAL_SCAN &part = pAd->ScanCtrl.PartialScan;
    if (!part.bScanning || part.TickCount++ % ticks || ScanRunning(pAd) || !part.pwdev)
        return;
    ApSiteSurvey_by_wdev(pAd, nullptr, is_wps_window_open_on_link(part.pwdev) ? SCAN_WSC_ACTIVE : SCAN_ACTIVE, FALSE,
                         part.pwdev);
}

static void poll_wps_button(VSMP_ADAPTER *pAd)
{
    if (pAd->WscHdrPshBtnEn)
        WSC_HDR_BTN_CheckHandler(pAd);
}

struct PERIODIC_ROW {
    u32 ticks; // number of 100 ms ticks between two runs
    void (*run)(VSMP_ADAPTER *);
};
static constexpr PERIODIC_ROW kPeriodicWork[] = {
    {1, check_beacon_transmission},
    {5, Update_Mib_Bucket_500Ms},
    {5, adjust_carrier_sense},
    {1, check_firmware_heart_beat},
    {1, ba_timeout_monitor},
    {1, run_dma_watchdogs},
    {1, finish_due_peer_removals},
    {1, adapt_rates_or_update_counters},
    {TICKS_PER_SECOND, update_mlme_clock},
    {TICKS_PER_SECOND, adjust_best_effort_bursts},
    {TICKS_PER_SECOND, VSMP_UPDATE_RAW_COUNTER},
    {TICKS_PER_SECOND, ORIBATimerTimeout},
    {TICKS_PER_SECOND, evaluate_rx_antennas},
    {TICKS_PER_SECOND, Update_Mib_Bucket_One_Sec},
    {TICKS_PER_SECOND, APMlmePeriodicExec},
    {TICKS_PER_SECOND, start_background_scan_if_due},
    {TICKS_PER_SECOND, CCI_ACI_scenario_maintain},
    {TICKS_PER_SECOND, Mumimo_scenario_maintain},
    {TICKS_PER_SECOND, MlmeResetVesnorCounters},
    {TICKS_PER_SECOND, MlmeWakeUp}, // handles messages that were queued without a wake-up
    {1, continue_partial_scan},
    {1, poll_wps_button},
};

void MlmePeriodicExec(void *, VSMP_ADAPTER *pAd)
{
    VSMP_SET_UPDATE_RSSI(pAd);
    if (flags_any(&pAd->Flags, fVSMP_ADAPTER_GONE) || IsHcAllSupportedBandsRadioOff(pAd) ||
        !flags_any(&pAd->Flags, fVSMP_ADAPTER_START_UP))
        return;
    const u32 round = ++pAd->Mlme.PeriodicRound;
    for (const PERIODIC_ROW &row : kPeriodicWork)
        if (round % row.ticks == 0)
            row.run(pAd);
}

void MlmeResetVesnorCounters(VSMP_ADAPTER *pAd)
{
    if (ate_running(pAd))
        return;
    pAd->OneSecTxNoRetryOkCount = pAd->OneSecTxRetryOkCount = pAd->OneSecTxFailCount = 0;
    pAd->OneSecRxFcsErrCnt = pAd->OneSecRxFrameCnt = 0;
}

// --- timers -------------------------------------------------------------------------------------------------------
void MlmePeriodicStart(VSMP_ADAPTER *pAd) { VSMPSetTimer(&pAd->Mlme.PeriodicTimer, TICK_MS); }

void MlmePeriodicStop(VSMP_ADAPTER *pAd) { VSMPCancelTimer(&pAd->Mlme.PeriodicTimer, nullptr); }

void MlmePeriodicExecTimer(void *, void *context, void *, void *)
{
    MlmePeriodicExec(nullptr, static_cast<VSMP_ADAPTER *>(context));
}

void APSDPeriodicExec(void *, void *, void *, void *) {}

// --- receive antennas ---------------------------------------------------------------------------------------------
static bool may_evaluate_rx_antennas(VSMP_ADAPTER *pAd, u32 forbidden)
{
    return !ate_running(pAd) && !flags_any(&pAd->Flags, forbidden) && !IsHcAllSupportedBandsRadioOff(pAd);
}

void AsicEvaluateRxAnt(VSMP_ADAPTER *pAd)
{
    if (may_evaluate_rx_antennas(pAd, fVSMP_ADAPTER_GONE | fVSMP_ADAPTER_SCAN_IN_PROGRESS) &&
        pAd->chipCap.hif_type != HIF_QL && pAd->MacTab.Size)
        APAsicEvaluateRxAnt(pAd);
}

void AsicRxAntEvalTimeout(void *, void *context, void *, void *)
{
    VSMP_ADAPTER *pAd = static_cast<VSMP_ADAPTER *>(context);
    if (may_evaluate_rx_antennas(pAd, fVSMP_ADAPTER_GONE))
        APAsicRxAntEvalTimeout(pAd);
}

// --- signal strength and channel quality --------------------------------------------------------------------------
static u32 rx_paths(const VSMP_ADAPTER *pAd) { return pAd->Antenna & 0xF; }

s8 VSMPMaxRssi(VSMP_ADAPTER *pAd, s8 rssi0, s8 rssi1, s8 rssi2, s8 rssi3)
{
    constexpr s8 none = -127;
    const u32 paths = rx_paths(pAd);
    s8 largest = none;
    if (paths == 1 && rssi0)
        largest = rssi0;
    if (paths >= 2 && rssi1)
        largest = std::max(rssi0, rssi1);
    if (paths >= 3 && rssi2)
        largest = std::max(largest, rssi2);
    if (paths >= 4 && rssi3)
        largest = std::max(largest, rssi3);
    return largest == none ? 0 : largest;
}

s8 VSMPMinRssi(VSMP_ADAPTER *pAd, s8 rssi0, s8 rssi1, s8 rssi2, s8 rssi3)
{
    // dBm: value for a station that has sent nothing since it joined. A lower value would lower the OFDM threshold of
    // smart carrier sense each time that a station joins. The default threshold is 10 dB below this value.
    constexpr s8 assumed = -88;
    const s8 rssi[] = {rssi0, rssi1, rssi2, rssi3};
    s8 smallest = 0;
    for (u32 path = 0; path < std::min<u32>(rx_paths(pAd), std::size(rssi)); path++)
        if (rssi[path] > RSSI_NOTHING_HEARD)
            smallest = std::min(smallest, rssi[path]);
    return smallest ? smallest : assumed;
}

s8 VSMPAvgRssi(VSMP_ADAPTER *pAd, const WDEV *wdev, const s8 *rssi)
{
    const u32 paths = rx_path_num_of_wdev(pAd, wdev);
    // The chip may report the two chains of the second band as the last two of four.
    if (paths == 2 && std::max(rssi[0], rssi[1]) <= RSSI_NOTHING_HEARD)
        rssi += 2;
    switch (paths) {
    case 4:
        return s8((rssi[0] + rssi[1] + rssi[2] + rssi[3]) >> 2);
    case 3:
        return s8((rssi[0] + rssi[1] + rssi[2]) / 3);
    case 2:
        return s8((rssi[0] + rssi[1]) >> 1);
    default:
        return rssi[0];
    }
}

s8 VSMPMinSnr(VSMP_ADAPTER *pAd, s8 snr0, s8 snr1) { return rx_paths(pAd) >= 2 && snr1 ? std::min(snr0, snr1) : snr0; }

static u32 percent_failed(u32 failed, u32 total)
{
    constexpr u32 too_few = 5;
    return total < too_few ? 0 : u32(div64_u64(u64(failed) * 100, total));
}

static s32 signal_quality_percent(s32 rssi)
{
    constexpr s32 best = -39, worst = -90;
    return rssi >= best ? 100 : rssi < worst ? 0 : (rssi - worst) * 2;
}

void MlmeCalculateChannelQuality(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry)
{
    const auto tx_failed = [](const auto *from) {
        const u32 failed = from->OneSecTxRetryOkCount + from->OneSecTxFailCount;
        return percent_failed(failed, from->OneSecTxNoRetryOkCount + failed);
    };
    const s32 tx = s32(entry ? tx_failed(entry) : tx_failed(pAd));
    const u32 errors = pAd->OneSecRxFcsErrCnt; // counted on the first band only
    const bool counted = !entry || HcGetBandByWdev(entry->wdev) == 0;
    const s32 rx = counted ? s32(percent_failed(errors, errors + pAd->OneSecRxFrameCnt)) : 0;
    const s8 *rssi = (entry ? entry : &pAd->MacTab.Content[0])->LastRssi;
    const s32 signal = signal_quality_percent(VSMPMaxRssi(pAd, rssi[0], rssi[1], rssi[2], rssi[3]));

    const u32 quality = u32(signal * 50 - tx * 30 - rx * 20 + 5000) / 100;
    LOG(LOG_MGMT, LOG_INFO, "%s(line:%d), ChannelQuality(%lu)\n", __func__, __LINE__, quality);
    if (pAd->OpMode == OPMODE_AP && entry)
        entry->ChannelQuality = u8(std::min(quality, 100u));
}

// --- rates --------------------------------------------------------------------------------------------------------
bool VSMPAutoRateSwitchCheck(VSMP_ADAPTER *pAd)
{
    for (const MBSS_ENTRY &bss : bss_list(pAd))
        if (bss.wdev.bAutoTxRateSwitch)
            return true;
    for (const APCLI_ENTRY &link : pAd->ApCfg.ApCliTab)
        if (link.wdev.bAutoTxRateSwitch)
            return true;
    return false;
}

bool VSMPCheckEntryEnableAutoRateSwitch(VSMP_ADAPTER *, const MAC_TABLE_ENTRY *entry)
{
    if (entry && entry->wdev)
        return entry->wdev->bAutoTxRateSwitch;
    LOG(LOG_MGMT, LOG_ERROR, "%s(): entry(%p) or wdev(%p) is NULL!\n", __func__, entry, entry ? entry->wdev : nullptr);
    return false;
}

// --- the radio's power states -------------------------------------------------------------------------------------
// Sets radio_on in all interfaces of a band, and stops or wakes the network queues of those that are up. of: an
// interface of the band, whose queue is stopped or woken even if the interface is down.
template <void (*Do)(NetDevice *)>
static void set_radio_state_and_tx_queues(VSMP_ADAPTER *pAd, const WDEV *of, u8 radio_on)
{
    const u8 band = HcGetBandByWdev(of);
    for (WDEV *wdev : pAd->wdev_list) {
        if (!wdev || HcGetBandByWdev(wdev) != band)
            continue;
        wdev->radio_on = radio_on;
        if (wdev->if_dev && (wdev->if_up_down_state || wdev == of))
            Do(wdev->if_dev);
    }
}

Status MlmeRadioOff(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    set_radio_state_and_tx_queues<queue_stop>(pAd, wdev, FALSE);
    return QLRadioOff(pAd, wdev);
}

Status MlmeRadioOn(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    const Status status = QLRadioOn(pAd, wdev);
    set_radio_state_and_tx_queues<queue_wake>(pAd, wdev, TRUE);
    return status;
}

static bool is_pci(const VSMP_ADAPTER *pAd) { return pAd->infType == INF_TYPE_PCI || pAd->infType == INF_TYPE_PCIE; }

void MlmeLpEnter(VSMP_ADAPTER *pAd)
{
    if (is_pci(pAd))
        QLMlmeLpEnter(pAd, &pAd->ApCfg.MBSSID[0].wdev);
}

bool MlmeLpExit(VSMP_ADAPTER *pAd) { return end_low_power_and_start_bsses(pAd); }
