#include "ql_wifi/embedded/ap/channel/ap_scan.h"

#include "ql_wifi/embedded/ap/channel/ap_auto_channel.h"
#include "ql_wifi/embedded/common/channels/bss_table.h"
#include "ql_wifi/embedded/common/channels/scan.h"
#include "ql_wifi/embedded/common/frames/sanity.h"
#include "ql_wifi/embedded/common/tasks/mlme.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/task.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/os/linux/timer.h"
#include "ql_wifi/records/adapter.h"

namespace {

constexpr u8 BSS_ANY = 2;

WDEV *main_wdev(VSMP_ADAPTER *pAd) { return &pAd->ApCfg.MBSSID[0].wdev; }
WDEV *scanning_wdev(VSMP_ADAPTER *pAd) { return pAd->ScanWdev ? pAd->ScanWdev : main_wdev(pAd); }

// True: the channel belongs to the interface's band. A scan skips other channels, since it uses only this band's radio.
bool is_channel_on_wdev_band(VSMP_ADAPTER *pAd, const WDEV *wdev, u8 channel)
{
    return HcGetBandByChannel(pAd, channel) == HcGetBandByWdev(wdev);
}

u8 take_next_scan_channel_on_band(VSMP_ADAPTER *pAd, const WDEV *wdev, u8 after)
{
    u8 channel = FindScanChannel(pAd, after);
    while (channel && !pAd->ScanCtrl.PartialScan.bScanning && !is_channel_on_wdev_band(pAd, wdev, channel))
        channel = FindScanChannel(pAd, channel);
    return channel;
}

// Returns the first channel to scan. A partial scan covers only one channel for each request. Channels of the other
// band are skipped.
u8 take_first_scan_channel(VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    PARTIAL_SCAN &partial = pAd->ScanCtrl.PartialScan;
    if (!partial.bScanning)
        return take_next_scan_channel_on_band(pAd, wdev, 0);
    u8 channel = FindPartialScanChannel(pAd);
    while (partial.bScanning && (!channel || !is_channel_on_wdev_band(pAd, wdev, channel))) {
        partial.NumOfChannels = 1;
        channel = FindPartialScanChannel(pAd);
    }
    return channel;
}

void post_ap_sync_message(VSMP_ADAPTER *pAd, u32 msg)
{
    MlmeEnqueue(pAd, AP_SYNC_STATE_MACHINE, msg, 0, nullptr, u32(scanning_wdev(pAd)->wdev_idx));
    MlmeWakeUp(pAd);
}

} // namespace

bool ApSiteSurvey(VSMP_ADAPTER *pAd, const SURVEY_SSID *ssid, u8 scan_type, u8 choose_channel)
{
    if (flags_any(&pAd->Flags, fVSMP_ADAPTER_SCAN_IN_PROGRESS)) {
        LOG(LOG_SEC, LOG_TRACE, "%s: Scanning now!", __func__);
        return false;
    }
    return ApSiteSurvey_by_wdev(pAd, ssid, scan_type, choose_channel, main_wdev(pAd));
}

bool ApSiteSurvey_by_wdev(VSMP_ADAPTER *pAd, const SURVEY_SSID *ssid, u8 scan_type, u8 choose_channel, WDEV *wdev)
{
    // Only one scan may run, none during a factory test, and none while the radio is off.
    if (ScanRunning(pAd) || ate_running(pAd) || IsHcRadioCurStatOffByWdev(wdev))
        return false;
    if (!choose_channel && is_other_partial_scan_running(pAd, wdev))
        return false;
    SCAN_REQ request;
    os_zero_mem(&request, sizeof request);
    request.BssType = BSS_ANY;
    request.ScanType = scan_type;
    if (ssid && ssid->Length >= 1 && ssid->Length <= SSID_LEN_MAX) {
        request.SsidLen = u8(ssid->Length);
        os_move_mem(request.Ssid, ssid->Ssid, request.SsidLen);
    }
    if (choose_channel) // ends a partial scan, since the channel selection has to measure all channels
        PartialScanInit(pAd);
    // Queues the request before the beacons are switched off: without a scan, nothing would switch them on again.
    if (!MlmeEnqueue(pAd, AP_SYNC_STATE_MACHINE, AP_SYNC_MSG_MLME_SCAN_REQ, sizeof request, &request,
                     u32(wdev->wdev_idx)))
        return false;
    pAd->ScanWdev = wdev;
    pAd->ApScanRunning = TRUE; // from here on, the state machine has to end the scan
    AsicDisableSync(pAd, HcGetBandByWdev(wdev));
    AsicDisableBcnSntReq(pAd, wdev);
    const PARTIAL_SCAN &partial = pAd->ScanCtrl.PartialScan;
    if (!partial.bScanning || !partial.LastScanChannel)
        BssTableInit(&pAd->ScanTab);
    pAd->Mlme.ApSyncMachine.CurrState = AP_SYNC_ST_IDLE;
    pAd->ApCfg.AutoChannelAtBootup = choose_channel;
    MlmeWakeUp(pAd);
    return true;
}

bool is_scanning_band_of(VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    return ScanRunning(pAd) && HcGetBandByWdev(scanning_wdev(pAd)) == HcGetBandByWdev(wdev);
}

// Sends the cancel message to both state machines that can scan, whatever their state: the scan request may still be in
// the queue. A state machine that is not scanning ignores the message.
bool ApCancelScan(VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    const WDEV *by_parts = pAd->ScanCtrl.PartialScan.pwdev;
    if (by_parts && HcGetBandByWdev(by_parts) == HcGetBandByWdev(wdev)) {
        // Ends a partial scan: the band is about to switch its channel or to stop, and the next step of the scan could
        // tune the radio back to the old channel.
        PartialScanInit(pAd);
        pAd->ScanCtrl.IsCancelled = TRUE;
    }
    if (!is_scanning_band_of(pAd, wdev))
        return false;
    pAd->ApCfg.AutoChannelAtBootup = 0; // an incomplete measurement must not select a channel
    MlmeEnqueue(pAd, AP_SYNC_STATE_MACHINE, AP_SYNC_MSG_SCAN_CNCL, 0, nullptr, 0);
    MlmeEnqueue(pAd, AUTO_CH_SEL_STATE_MACHINE, AUTO_CH_SEL_MSG_SCAN_CNCL, 0, nullptr, 0);
    MlmeWakeUp(pAd);
    return true;
}

void ApCancelScanAndWait(VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    constexpr u32 longest_ms = 1000;
    if (is_current(pAd->mlmeTask) || !ApCancelScan(pAd, wdev))
        return;
    poll_until(longest_ms, [pAd] { return !ScanRunning(pAd) && !pAd->Mlme.bRunning; });
}

void APMlmeScanReqAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    SCAN_CTRL &scan = pAd->ScanCtrl;
    WDEV *asking = wdev_at(pAd, Elem->Priv), *wdev = asking ? asking : main_wdev(pAd);
    SCAN_REQ request;
    if (!MlmeScanReqSanity(pAd, Elem->Msg, Elem->MsgLen, &request)) {
        LOG(LOG_SEC, LOG_ERROR, "AP SYNC - MlmeScanReqAction() sanity check fail. BUG!!!\n");
        scan_ch_restore(pAd, OPMODE_AP, wdev);
        return;
    }
    LOG(LOG_SEC, LOG_TRACE, "AP SYNC - MlmeScanReqAction\n");
    pAd->LastScanTime = VSMP_GetCurrentSystemTime(nullptr);
    VSMPCancelTimer(&scan.ScanTimer, nullptr);
    scan.IsCancelled = FALSE;
    scan.BssType = request.BssType;
    scan.ScanType = request.ScanType;
    scan.SsidLen = request.SsidLen;
    os_zero_mem(scan.Ssid, sizeof scan.Ssid);
    os_move_mem(scan.Ssid, request.Ssid, request.SsidLen);

    pAd->ScanWdev = wdev;
    scan.Channel = take_first_scan_channel(pAd, wdev);
    HcBbpSetBwByChannel(pAd, BW_20, scan.Channel);
    LOG(LOG_SEC, LOG_TRACE, "SYNC - BBP R4 to 20MHz.l\n");
    if (pAd->ApCfg.AutoChannelAtBootup == 1)
        APAutoChannelInit(pAd, wdev);
    ScanNextChannel(pAd, OPMODE_AP, wdev);
}

void APScanTimeout(void *, void *context, void *, void *)
{
    LOG(LOG_SEC, LOG_TRACE, "AP SYNC - Scan Timeout \n");
    post_ap_sync_message(static_cast<VSMP_ADAPTER *>(context), AP_SYNC_MSG_SCAN_TIMEOUT);
}

void APScanTimeoutAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *)
{
    WDEV *wdev = scanning_wdev(pAd);
    const u8 measured = pAd->ScanCtrl.Channel;
    pAd->ScanCtrl.Channel = take_next_scan_channel_on_band(pAd, wdev, measured);
    if (pAd->ApCfg.AutoChannelAtBootup == 1)
        UpdateChannelInfo(pAd, measured, pAd->ApCfg.AutoChannelAlg, wdev);
    ScanNextChannel(pAd, OPMODE_AP, wdev);
}

void APScanCnclAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *)
{
    VSMPCancelTimer(&pAd->ScanCtrl.ScanTimer, nullptr);
    pAd->ScanCtrl.Channel = 0;
    pAd->ScanCtrl.IsCancelled = TRUE;
    ScanNextChannel(pAd, OPMODE_AP, scanning_wdev(pAd));
}

void APInvalidStateWhenScan(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *)
{
    LOG(LOG_SEC, LOG_TRACE, "AYNC - InvalidStateWhenScan(state=%ld). Reset SYNC machine\n",
        pAd->Mlme.ApSyncMachine.CurrState);
}
