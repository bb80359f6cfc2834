#include "ql_wifi/embedded/common/wps/wsc_timeout.h"

#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/embedded/common/wps/wsc_config.h"
#include "ql_wifi/embedded/common/wps/wsc_end.h"
#include "ql_wifi/embedded/common/wps/wsc_exchange.h"
#include "ql_wifi/embedded/common/wps/wsc_frame.h"
#include "ql_wifi/embedded/common/wps/wsc_peers.h"
#include "ql_wifi/embedded/common/wps/wsc_timers.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>

namespace {

enum class RESEND { NOTHING, EAPOL_START, START, MESSAGE };
struct TIMEOUT_ROW {
    u32 state;
    u8 retries_max;
    u32 wait;
    RESEND resend;
    u32 as_role; // for RESEND::MESSAGE: role that the interface must have to send its last message again
    u32 end;     // state at the timeout, for WscTimeOutProcess(): WSC_STATE_*, BEFORE_START or SENT_M1
};
constexpr u32 BEFORE_START = 10, SENT_M1 = 15; // only for TIMEOUT_ROW::end and WscTimeOutProcess(), never in WscState
constexpr TIMEOUT_ROW kTimeouts[] = {
    {WSC_STATE_SENT_EAPOL_START, 2, WPS_RESPONSE_TIMEOUT_MS, RESEND::EAPOL_START, 0, WSC_STATE_SENT_EAPOL_START},
    {WSC_STATE_WAIT_START, 2, WPS_RESPONSE_TIMEOUT_MS, RESEND::NOTHING, 0, WSC_STATE_WAIT_START},
    {WSC_STATE_WAIT_M1, 2, WPS_RESPONSE_TIMEOUT_MS, RESEND::START, 0, WSC_STATE_WAIT_M1},
    {WSC_STATE_SENT_M1, 2, WPS_RESPONSE_TIMEOUT_MS, RESEND::MESSAGE, WSC_ENROLLEE, SENT_M1},
    {WSC_STATE_RX_M2D, 2, WPS_RESPONSE_TIMEOUT_MS, RESEND::NOTHING, 0, WSC_STATE_RX_M2D},
    {WSC_STATE_SENT_M2, 2, WPS_RESPONSE_TIMEOUT_MS, RESEND::MESSAGE, WSC_REGISTRAR, WSC_STATE_SENT_M2},
    {WSC_STATE_SENT_M3, 2, WPS_RESPONSE_TIMEOUT_MS, RESEND::MESSAGE, WSC_ENROLLEE, WSC_STATE_SENT_M3},
    {WSC_STATE_SENT_M4, 2, WPS_RESPONSE_TIMEOUT_MS, RESEND::MESSAGE, WSC_REGISTRAR, WSC_STATE_SENT_M4},
    {WSC_STATE_SENT_M5, 2, WPS_RESPONSE_TIMEOUT_MS, RESEND::MESSAGE, WSC_ENROLLEE, WSC_STATE_SENT_M5},
    {WSC_STATE_SENT_M6, 2, WPS_RESPONSE_TIMEOUT_MS, RESEND::MESSAGE, WSC_REGISTRAR, WSC_STATE_SENT_M6},
    {WSC_STATE_SENT_M7, 2, WPS_RESPONSE_TIMEOUT_MS, RESEND::MESSAGE, WSC_ENROLLEE, WSC_STATE_SENT_M7},
    {WSC_STATE_SENT_M8, 2, WPS_RESPONSE_TIMEOUT_MS, RESEND::MESSAGE, WSC_REGISTRAR, WSC_STATE_SENT_M8},
    {WSC_STATE_SENT_DONE, 0, 0, RESEND::NOTHING, 0, WSC_STATE_SENT_DONE},
    {WSC_STATE_WAIT_EAPFAIL, 1, WPS_FINAL_TIMEOUT_MS, RESEND::NOTHING, 0, WSC_STATE_WAIT_EAPFAIL},
};

void resend_wps_frame_after_timeout(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, WSC_CTRL *wsc, const TIMEOUT_ROW &row)
{
    const WSC_MSG_BUF &last = wsc->RegData.LastTx;
    if (row.resend == RESEND::EAPOL_START)
        WscSendEapolStart(pAd, entry);
    else if (row.resend == RESEND::START)
        WscResendLastFrame(pAd, wsc, WSC_OPCODE_START, {});
    else if (row.resend == RESEND::MESSAGE && wsc->WscActionMode == row.as_role)
        WscResendLastFrame(pAd, wsc, WSC_OPCODE_MSG, {last.Data, last.Length});
}

u32 wsc_state_after_timeout(const WSC_CTRL &wsc, u32 end)
{
    if (end == WSC_STATE_SENT_DONE)
        return WSC_STATE_CONFIGURED;
    const bool is_over = end == BEFORE_START || end == WSC_STATE_WAIT_EAPFAIL;
    return is_over || (end != WSC_STATE_RX_M2D && wsc.WscActionMode == WSC_PROXY) ? WSC_STATE_OFF : WSC_STATE_READY;
}

} // namespace

void WscEAPOLTimeOutAction(VSMP_ADAPTER *pAd, WSC_CTRL *wsc)
{
    MAC_TABLE_ENTRY *entry = find_wsc_peer(pAd, *wsc);
    if (!entry)
        return handle_wps_peer_left(pAd, wsc);
    if (!wsc->EapolTimerRunning) {
        wsc->EapolRetryCount = 0;
        return;
    }
    if (wsc->EapolTimerPending) { // a message of the peer is being handled
        VSMPModTimer(&wsc->EapolTimer, WPS_RESPONSE_TIMEOUT_MS);
        LOG(LOG_CFG, LOG_TRACE, "EapolTimer Pending......\n");
        return;
    }
    // Ends the station's exchange, but not the exchange in which an external registrar configures this access point.
    if (is_enrollee_of_external_registrar(*wsc)) {
        WscSendEapFail(pAd, wsc, TRUE);
        clear_wps_exchange(wsc);
        return;
    }
    if (wsc->M2DTimerRunning) { // M2DTimer ends the exchange if no other registrar responds
        wsc->EapolTimerRunning = FALSE;
        return;
    }
    if (wsc->WscState < WSC_STATE_LINK_UP)
        return WscTimeOutProcess(pAd, entry, BEFORE_START, wsc);
    LOG(LOG_CFG, LOG_TRACE, "WscState = %d\n", wsc->WscState);
    const TIMEOUT_ROW *row = std::find_if(std::begin(kTimeouts), std::end(kTimeouts),
                                          [wsc](const TIMEOUT_ROW &silence) { return silence.state == wsc->WscState; });
    if (row == std::end(kTimeouts))
        return;
    if (wsc->EapolRetryCount >= row->retries_max)
        return WscTimeOutProcess(pAd, entry, row->end, wsc);
    wsc->EapolRetryCount++;
    resend_wps_frame_after_timeout(pAd, entry, wsc, *row);
    arm_timer(wsc->EapolTimer, &wsc->EapolTimerRunning, row->wait);
}

void WscTimeOutProcess(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, u32 end, WSC_CTRL *wsc)
{
    const bool has_network = end == WSC_STATE_SENT_M8 || end == WSC_STATE_SENT_DONE;
    // If there is no memory to queue the disconnect, the timer tries again after 1 s.
    if (is_root_ap_entry(entry) && !WscApCliLinkDown(pAd, *wsc)) {
        arm_timer(wsc->EapolTimer, &wsc->EapolTimerRunning, WPS_FINAL_TIMEOUT_MS);
        return;
    }
    wsc->WscState = wsc_state_after_timeout(*wsc, end);
    if (end == WSC_STATE_WAIT_EAPFAIL) {
        wsc->WscStatus = WSC_STATUS_CONFIGURED;
        wsc->WscConfMode = 0;
    }
    if (end == WSC_STATE_SENT_M7 && !awaits_enrollee(*wsc)) {
        wsc->bWscTrigger = FALSE;
        WscUpdateBeacon(pAd, wsc);
    }
    // The peer may already have the new settings, so the BSS applies them, too.
    if (has_network && !is_wps_state_configured(*wsc)) {
        wsc->WscConfStatus = WSC_CONF_STATUS_CONFIGURED;
        wsc->WscStatus = WSC_STATUS_CONFIGURED;
        close_wps_windows_after_success(pAd, wsc);
        WscUpdatePortCfgTimeout(pAd, wsc);
    } else if (is_station(entry)) {
        entry->WscCapable = FALSE;
        // Some stations send EAPOL-Start, but don't want WPS. They stay connected.
        const bool is_connected = end == BEFORE_START && pAd->MacTab.tr_entry[entry->wcid].PortSecured == PORT_SECURED;
        WscSendEapFail(pAd, wsc, !is_connected);
    }
    clear_wps_exchange(wsc);
    LOG(LOG_CFG, LOG_TRACE, "WscTimeOutProcess\n");
}
