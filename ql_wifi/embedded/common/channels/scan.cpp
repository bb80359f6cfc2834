#include "ql_wifi/embedded/common/channels/scan.h"

#include "ql_wifi/embedded/ap/channel/ap_auto_channel.h"
#include "ql_wifi/embedded/ap/channel/ap_zero_wait.h"
#include "ql_wifi/embedded/ap/client/apcli_auto_connect.h"
#include "ql_wifi/embedded/ap/client/apcli_conn.h"
#include "ql_wifi/embedded/ap/radar/ap_channel_switch.h"
#include "ql_wifi/embedded/ap/radar/ap_dfs.h"
#include "ql_wifi/embedded/common/channels/channel.h"
#include "ql_wifi/embedded/common/channels/set_channel.h"
#include "ql_wifi/embedded/common/frames/elements.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/frames/mgmt_frame.h"
#include "ql_wifi/embedded/common/modes/ht.h"
#include "ql_wifi/embedded/common/modes/vht_elements.h"
#include "ql_wifi/embedded/common/tasks/cmd_queue.h"
#include "ql_wifi/embedded/common/transmit/mgmt_tx.h"
#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/radio/wmode.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/mac_address.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/os/linux/timer.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/ate.h"

#include <algorithm>

namespace {

constexpr u8 SCAN_REFUSED = 0x85, PASSIVE_BIT = 0x80;
constexpr u32 PROBE_REQ_MAX = 1600;

bool requires_radar_detection(VSMP_ADAPTER *pAd, u8 channel)
{
    return is_5g_channel(channel) && pAd->CommonCfg.IEEE80211H && RadarChannelCheck(pAd, channel);
}

// Returns the scan type for a channel. The scan is passive, without probe requests, if the channel requires radar
// detection or if the region demands it. It is also passive on 5 GHz during a CAC, because the chip would hold probe
// requests back until the CAC ends.
u8 scan_type_for_channel(VSMP_ADAPTER *pAd, u8 channel)
{
    const CHANNEL_ENTRY *entry = find_channel_entry(pAd, channel);
    const bool is_silent = is_5g_channel(channel) && pAd->Dot11_H.RDMode == RD_SILENCE_MODE;
    if (is_silent || requires_radar_detection(pAd, channel) || (entry && entry->Flags & CHANNEL_PASSIVE_SCAN))
        return SCAN_PASSIVE;
    return pAd->ScanCtrl.ScanType;
}

u32 scan_dwell_time(VSMP_ADAPTER *pAd, const WDEV *wdev, u8 channel, u8 type)
{
    if (type == SCAN_FAST_ACTIVE)
        return 30;
    if (pAd->ApCfg.AutoChannelAtBootup == 1)
        return 400;
    if (!(wdev->PhyMode & WMODE_2G) || !(wdev->PhyMode & WMODE_5G))
        return 140;
    return !is_5g_channel(channel) || requires_radar_detection(pAd, channel) ? 110 : 90;
}

struct ProbeRequest {
    u8 *at, *end;

    std::span<u8> room() const { return {at, end}; }
    void add_element_if_fits(u8 id, const void *body, u32 len)
    {
        if (u32(end - at) < len + 2)
            return;
        at[0] = id;
        at[1] = u8(len);
        os_move_mem(at + 2, body, len);
        at += len + 2;
    }
};

void add_probe_capabilities_and_wps(VSMP_ADAPTER *pAd, WDEV *wdev, u8 type, ProbeRequest *request)
{
    constexpr u8 ROLE_ENROLLEE = 2;
    const u8 channel = pAd->ScanCtrl.Channel;
    const FrameContext context{pAd, wdev, FrameKind::ProbeReq, channel, nullptr};
    request->at += write_ht_capability_element(context, request->room());
    if (!is_5g_channel(channel) && pAd->CommonCfg.bBssCoexEnable == 1)
        request->add_element_if_fits(IE_EXT_CAPABILITY, &pAd->CommonCfg.ExtCapability, 1);
    if (type == SCAN_WSC_ACTIVE && wdev->wdev_type == WDEV_TYPE_APCLI)
        request->at += WscBuildProbeReqIE(pAd, ROLE_ENROLLEE, u8(wdev->func_idx), request->room());
    request->at += build_vht_ies(context, request->room());
}

const char *band_name(const WDEV *wdev) { return is_5g_channel(wdev->channel) ? "5G" : "2G"; }

void expire_pbc_timer_after_scan(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    if (wdev->wdev_type != WDEV_TYPE_APCLI || wdev->func_idx >= MAX_APCLI_NUM)
        return;
    WSC_CTRL &wsc = pAd->ApCfg.ApCliTab[wdev->func_idx].WscControl;
    const PARTIAL_SCAN &partial = pAd->ScanCtrl.PartialScan;
    // The scan was not for a WPS push button of this link, or it is a partial scan that continues.
    if (!wsc.WscPBCTimerRunning || partial.bScanning || partial.LastScanChannel)
        return;
    if (wsc.WscApCliScanMode)
        LOG(LOG_SEC, LOG_TRACE, "[%s] %s AP-Client WPS Partial Scan done!!!\n", __func__, band_name(wdev));
    constexpr u32 at_once = 1; // ms. The timer's handler must run before the scan of another link replaces the results
    VSMPModTimer(&wsc.WscPBCTimer, at_once);
}

// Selects the best channel after a scan, and queues a restart of the band on this channel. False: the band keeps its
// old channel, because a client link needs it, or because the queue refused the command.
bool queue_restart_on_best_channel(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    const u8 best = SelectBestChannel(pAd, pAd->ApCfg.AutoChannelAlg, wdev);
    pAd->ApCfg.AutoChannelAtBootup = 0;
    if (must_keep_link_channel(pAd, HcGetBandByWdev(wdev)))
        return false;
    clear_zero_wait_request(pAd);
    const u8 old = wdev->channel, rf = wmode_2_rfic(wdev->PhyMode);
    replace_channel_before_start(pAd, wdev->PhyMode, best);
    const bool restarts = VSEnqueueInternalCmd(pAd, CMDTHREAD_AP_SOFT_RESTART, &rf, sizeof rf) == STATUS_OK;
    if (!restarts)
        replace_channel_before_start(pAd, wdev->PhyMode, old);
    return restarts;
}

} // namespace

// Returns the radio to the channel and width that it had before it visited other channels. If the firmware refuses the
// command, the driver repeats it for about 200 ms. Data frames of the band wait meanwhile, because they would be sent
// on a wrong channel.
void return_to_operating_channel(VSMP_ADAPTER *pAd, u8 band)
{
    constexpr u32 longest_ms = 200;
    CHANNEL_SWITCH_CFG radio = pAd->Operating[band];
    LOG(LOG_SEC, LOG_TRACE, "%s,central ch=%d,bw=%d\n\r", "scan_ch_restore", radio.CentralChannel, radio.Bw);
    ASSERT(radio.CentralChannel != 0);
    radio.bDnlCal = DfsSwitchCheck(pAd, radio.ControlChannel);
    HcSuspendMSDUTxByChannel(pAd, radio.ControlChannel);
    poll_until(longest_ms, [&] {
        pAd->archOps.archSwitchChannel(pAd, radio);
        return !pAd->LastSwitch[band].bScan;
    });
    HcUpdateMSDUTxAllowByChannel(pAd, radio.ControlChannel);
    LOG(LOG_SEC, LOG_TRACE, "SYNC - End of SCAN, restore to %dMHz channel %d, Total BSS[%02d]\n",
        20 << std::min<u8>(radio.Bw, BW_160), radio.CentralChannel, pAd->ScanTab.BssNr);
}

void PartialScanInit(VSMP_ADAPTER *pAd)
{
    os_zero_mem(&pAd->ScanCtrl.PartialScan, sizeof pAd->ScanCtrl.PartialScan);
    pAd->ScanCtrl.PartialScan.NumOfChannels = 1;
}

bool is_other_partial_scan_running(const VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    const PARTIAL_SCAN &partial = pAd->ScanCtrl.PartialScan;
    return partial.bScanning && partial.pwdev != wdev;
}

bool ScanRunning(const VSMP_ADAPTER *pAd) { return pAd->ApScanRunning == 1; }

u8 FindPartialScanChannel(VSMP_ADAPTER *pAd)
{
    PARTIAL_SCAN &partial = pAd->ScanCtrl.PartialScan;
    u8 channel = 0;
    if (partial.NumOfChannels > 0) {
        partial.NumOfChannels--;
        channel = partial.LastScanChannel ? NextChannel(pAd, partial.LastScanChannel) : FirstChannel(pAd);
        partial.LastScanChannel = channel;
        if (!channel)
            PartialScanInit(pAd);
    } else {
        partial.NumOfChannels = 1;
    }
    LOG(LOG_SEC, LOG_TRACE, "%s, %u, scan_channel = %u, NumOfChannels = %u, LastScanChannel = %u, bScanning = %u\n",
        __func__, __LINE__, channel, partial.NumOfChannels, partial.LastScanChannel, partial.bScanning);
    return channel;
}

u8 FindScanChannel(VSMP_ADAPTER *pAd, u8 channel)
{
    if (pAd->ScanCtrl.PartialScan.bScanning == 1)
        return FindPartialScanChannel(pAd);
    return channel ? NextChannel(pAd, channel) : FirstChannel(pAd);
}

bool scan_active(VSMP_ADAPTER *pAd, u8 type, WDEV *wdev)
{
    const SCAN_CTRL &scan = pAd->ScanCtrl;
    u8 *frame;
    if (os_alloc_mem(pAd, &frame, PROBE_REQ_MAX) != STATUS_OK) {
        LOG(LOG_SEC, LOG_TRACE, "%s():allocate memory fail\n", __func__);
        return false;
    }
    if (type == SCAN_2040_BSS_COEXIST)
        LOG(LOG_SEC, LOG_INFO, "SYNC - SCAN_2040_BSS_COEXIST !! Prepare to send Probe Request\n");
    const WDEV *known = type == SCAN_WSC_ACTIVE ? nullptr : first_open_bss(pAd, HcGetBandByWdev(wdev));
    MgtMacHeaderInitExt(pAd, reinterpret_cast<FrameHeader *>(frame), FrameKind::ProbeReq, 0, BROADCAST_ADDR,
                        known ? known->if_addr : wdev->if_addr, BROADCAST_ADDR);

    ProbeRequest request{frame + 24, frame + PROBE_REQ_MAX};
    const bool by_name = type == SCAN_ACTIVE || type == SCAN_FAST_ACTIVE;
    request.add_element_if_fits(IE_SSID, scan.Ssid, by_name ? scan.SsidLen : 0);
    request.add_element_if_fits(IE_RATES, wdev->SupRate, wdev->SupRateLen);
    if (wdev->ExtRateLen)
        request.add_element_if_fits(IE_EXT_RATES, wdev->ExtRate, wdev->ExtRateLen);
    if (wdev->PhyMode & (WMODE_GN | WMODE_AN))
        add_probe_capabilities_and_wps(pAd, wdev, type, &request);

    MiniportMMRequest(pAd, 0, frame, u32(request.at - frame));
    os_free_mem(frame);
    return true;
}

static bool is_auto_connecting(const WDEV *wdev)
{
    return wdev->wdev_type == WDEV_TYPE_APCLI && static_cast<APCLI_ENTRY *>(wdev->func_dev)->ApCliAutoConnectRunning;
}

// Sends one more probe request for each SSID that a client link is configured to join.
static void probe_ssids_wanted_by_links(VSMP_ADAPTER *pAd, u8 type, WDEV *wdev)
{
    SCAN_CTRL &scan = pAd->ScanCtrl;
    char ssid[sizeof scan.Ssid];
    const u8 len = scan.SsidLen;
    os_move_mem(ssid, scan.Ssid, sizeof ssid);
    for (const APCLI_ENTRY &link : pAd->ApCfg.ApCliTab) {
        if (!link.WantedSsidLen)
            continue;
        os_move_mem(scan.Ssid, link.WantedSsid, link.WantedSsidLen);
        scan.SsidLen = link.WantedSsidLen;
        scan_active(pAd, type, wdev);
    }
    os_move_mem(scan.Ssid, ssid, sizeof ssid);
    scan.SsidLen = len;
}

void ScanNextChannel(VSMP_ADAPTER *pAd, u8 op_mode, WDEV *wdev)
{
    SCAN_CTRL &scan = pAd->ScanCtrl;
    if (ate_running(pAd))
        return;
    if (op_mode != OPMODE_AP || scan.ScanType == SCAN_REFUSED) {
        LOG(LOG_SEC, LOG_ERROR, "%s():Incorrect ScanType!\n", __func__);
        return;
    }
    if (!wdev)
        wdev = &pAd->ApCfg.MBSSID[0].wdev;
    if (scan.Channel == 0) {
        scan_ch_restore(pAd, op_mode, wdev);
        return;
    }
    AsicSwitchChannel(pAd, scan.Channel, TRUE);
    AsicLockChannel(pAd, scan.Channel);

    const u8 type = scan_type_for_channel(pAd, scan.Channel);
    VSMPSetTimer(&scan.ScanTimer, scan_dwell_time(pAd, wdev, scan.Channel, type));
    // From now on, the handler of ScanTimer ends the scan, even if a later step fails.
    pAd->ApScanRunning = TRUE;
    pAd->Mlme.ApSyncMachine.CurrState = AP_SYNC_ST_SCANNING;
    // If the firmware has refused the channel, the radio is still on another channel, which may need a CAC. No probe
    // requests are sent then.
    const bool is_tuned = pAd->LastSwitch[HcGetBandByChannel(pAd, scan.Channel)].CentralChannel == scan.Channel;
    if (!is_tuned || type & PASSIVE_BIT || !scan_active(pAd, type, wdev))
        return;
    if (is_auto_connecting(wdev))
        probe_ssids_wanted_by_links(pAd, type, wdev);
}

void scan_ch_restore(VSMP_ADAPTER *pAd, u8 op_mode, WDEV *wdev)
{
    if (!wdev)
        wdev = &pAd->ApCfg.MBSSID[0].wdev;
    return_to_operating_channel(pAd, HcGetBandByWdev(wdev));
    pAd->Mlme.ApSyncMachine.CurrState = AP_SYNC_ST_IDLE;
    // ApScanRunning is cleared first, because the steps below may request another scan, which is refused while a scan
    // is running.
    pAd->ApScanRunning = FALSE;
    if (op_mode != OPMODE_AP)
        return;
    if (wdev->wdev_type == WDEV_TYPE_APCLI && !pAd->ScanCtrl.PartialScan.bScanning)
        static_cast<APCLI_ENTRY *>(wdev->func_dev)->ScanPending = FALSE;
    if (is_auto_connecting(wdev) && !pAd->ScanCtrl.PartialScan.bScanning && !ApCliAutoConnectExec(pAd, wdev))
        LOG(LOG_SEC, LOG_ERROR, "Error in  %s\n", __func__);

    if (pAd->ApCfg.AutoChannelAtBootup == 1 && queue_restart_on_best_channel(pAd, wdev))
        return;
    AsicSetSyncModeAndEnable(pAd, pAd->CommonCfg.BeaconPeriod, 0, OPMODE_AP);
    AsicEnableBcnSntReq(pAd, wdev);
    expire_pbc_timer_after_scan(pAd, wdev);
}
