#include "ql_wifi/embedded/common/wps/wsc_end.h"

#include "ql_wifi/embedded/ap/client/ap_apcli_inf.h"
#include "ql_wifi/embedded/common/tasks/cmd_queue.h"
#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/embedded/common/wps/wsc_frame.h"
#include "ql_wifi/embedded/common/wps/wsc_peers.h"
#include "ql_wifi/embedded/common/wps/wsc_timeout.h"
#include "ql_wifi/embedded/common/wps/wsc_timers.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

void end_external_registrar_exchange(WSC_CTRL *wsc)
{
    stop_timer(wsc->UPnPMsgTimer, &wsc->bUPnPMsgTimerRunning);
    // an exchange with a station may be running, and still needs WscActionMode and WscState
    if (!wsc->bUPnPExchangeActive)
        return;
    wsc->bUPnPExchangeActive = FALSE;
    wsc->WscActionMode = 0;
    wsc->WscState = WSC_STATE_OFF;
}

void begin_wps_exchange(WSC_CTRL *wsc, u32 role)
{
    stop_timer(wsc->M2DTimer, &wsc->M2DTimerRunning);
    wsc->RegistrarID = 0;
    wsc->M2DAckBalance = 0;
    wsc->RelayedMsgType = 0;
    wsc->WscActionMode = role;
}

void clear_wps_exchange(WSC_CTRL *wsc)
{
    if (!is_enrollee_of_external_registrar(*wsc))
        wsc->WscActionMode = 0;
    VSMPCancelTimer(&wsc->EapolTimer, nullptr);
    stop_timer(wsc->M2DTimer, &wsc->M2DTimerRunning);
    wsc->EapolTimerRunning = wsc->EapMsgRunning = wsc->EapolRetryCount = FALSE;
    wsc->WscRxBufLen = wsc->WscTxBufLen = 0;
    os_zero_mem(wsc->EntryAddr, ADDR_LEN);
}

bool awaits_response_to_m8(const WSC_CTRL &wsc) { return wsc.WscState == WSC_STATE_SENT_M8 && wsc.EapolTimerRunning; }

void detach_wps_peer(WSC_CTRL &wsc, const u8 *addr)
{
    if (!os_equal_mem(wsc.EntryAddr, addr, ADDR_LEN))
        return;
    if (awaits_response_to_m8(wsc)) // lets another station begin WPS before EapolTimer closes the WPS window
        os_zero_mem(wsc.EntryAddr, ADDR_LEN);
    else
        clear_wps_exchange(&wsc);
}

void abort_wps_exchange(VSMP_ADAPTER *pAd, WSC_CTRL *wsc)
{
    if (!is_link(*wsc) && awaits_response_to_m8(*wsc))
        WscTimeOutProcess(pAd, find_wsc_peer(pAd, *wsc), WSC_STATE_SENT_M8, wsc);
    else if (!is_link(*wsc) && is_wps_exchange_running(*wsc))
        WscSendEapFail(pAd, wsc, TRUE);
    clear_wps_exchange(wsc);
}

void close_wps_window_keep_beacon(WSC_CTRL *wsc)
{
    if (is_link(*wsc) && wsc->bWscTrigger) // the link no longer avoids the access point with which WPS has failed
        os_zero_mem(wsc->pAd->ApCfg.ApCliTab[wsc_interface_index(*wsc)].LastFailedBssid, ADDR_LEN);
    wsc->bWscTrigger = FALSE;
    wsc->WscSelReg = 0;
    stop_timer(wsc->Wsc2MinsTimer, &wsc->Wsc2MinsTimerRunning);
}

void close_wps_window(VSMP_ADAPTER *pAd, WSC_CTRL *wsc)
{
    close_wps_window_keep_beacon(wsc);
    WscUpdateBeacon(pAd, wsc);
}

void close_wps_windows_after_success(VSMP_ADAPTER *pAd, WSC_CTRL *wsc)
{
    const bool by_button = is_pbc_window_open(*wsc);
    // If the WPS window is already closed, WscPinCode and WscMode may already be set for the next window.
    if (is_wps_window_open(*wsc)) {
        wsc->WscPinCode = 0;
        wsc->WscMode = WSC_PIN_MODE;
    }
    close_wps_window(pAd, wsc);
    WscClearPeerList(pAd, &pAd->WscPBCStations);
    for (MBSS_ENTRY &bss : bss_list(pAd)) {
        WSC_CTRL &other = bss.WscControl;
        if (!by_button || !is_pbc_window_open(other))
            continue;
        WscStop(pAd, FALSE, &other);
        other.WscMode = WSC_PIN_MODE; // with WSC_PBC_MODE, the next PIN for this BSS would open a push button window
        WscUpdateBeacon(pAd, &other);
    }
}

void discard_wps_pin_and_mark_disclosed(WSC_CTRL *wsc)
{
    if (wsc->WscMode == WSC_PIN_MODE && wsc->WscActionMode == WSC_REGISTRAR && wsc->WscState != WSC_STATE_SENT_M8)
        wsc->WscPinFailed = TRUE;
    wsc->WscPinCode = 0;
}

// --- a client link leaves the association that it used for WPS -------------------------------------------------------
void disconnect_link_for_rejoin(VSMP_ADAPTER *pAd, APCLI_ENTRY &link)
{
    link.Holds++;
    ApCliIfDown(pAd);
    link.Holds--;
}

bool WscApCliLinkDownById(VSMP_ADAPTER *pAd, u8 idx)
{
    if (idx >= MAX_APCLI_NUM)
        return false;
    APCLI_ENTRY &link = pAd->ApCfg.ApCliTab[idx];
    WSC_CTRL &wsc = link.WscControl;
    LOG(LOG_CLIENT, LOG_TRACE, "-----> WscApCliLinkDownById, apidx=%u, apcliEn=%d\n", idx, link.Enable);
    os_move_mem(wsc.RegData.SelfInfo.MacAddr, link.wdev.if_addr, ADDR_LEN);
    const bool tries_again = wsc.WscConfMode && wsc.Wsc2MinsTimerRunning; // until the WPS window closes
    if (tries_again) // makes the link prefer another access point of the same network
        os_move_mem(link.LastFailedBssid, link.MlmeAux.Bssid, ADDR_LEN);
    if (link.Enable)
        disconnect_link_for_rejoin(pAd, link);
    if (tries_again) {
        wsc.WscStatus = WSC_STATUS_TRIGGERED;
        wsc.bWscTrigger = TRUE;
    }
    return true;
}

bool WscApCliLinkDown(VSMP_ADAPTER *pAd, const WSC_CTRL &wsc)
{
    const u8 idx = wsc_interface_index(wsc);
    return VSEnqueueInternalCmd(pAd, CMDTHREAD_WSC_APCLI_LINK_DOWN, &idx, sizeof idx) == STATUS_OK;
}

void handle_wps_peer_left(VSMP_ADAPTER *pAd, WSC_CTRL *wsc)
{
    const u32 state = wsc->WscState;
    // True: M8, which contains the settings, was already sent or received.
    if (state == WSC_STATE_SENT_M8 || state == WSC_STATE_SENT_DONE) {
        wsc->WscStatus = WSC_STATUS_CONFIGURED;
        wsc->RegData.ReComputePke = TRUE;
        state == WSC_STATE_SENT_M8 ? close_wps_windows_after_success(pAd, wsc) : close_wps_window(pAd, wsc);
        WscTimeOutProcess(pAd, nullptr, state, wsc); // this call also clears the exchange
    } else {
        clear_wps_exchange(wsc);
    }
    LOG(LOG_CFG, LOG_TRACE, "sta is left.\n");
}
