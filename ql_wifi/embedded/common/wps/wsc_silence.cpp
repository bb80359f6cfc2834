#include "ql_wifi/embedded/common/wps/wsc_silence.h"

#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/embedded/common/wps/wsc_config.h"
#include "ql_wifi/embedded/common/wps/wsc_ends.h"
#include "ql_wifi/embedded/common/wps/wsc_exchange.h"
#include "ql_wifi/embedded/common/wps/wsc_frame.h"
#include "ql_wifi/embedded/common/wps/wsc_timers.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>

namespace {

enum class AGAIN { NOTHING, EAPOL_START, START, MESSAGE };
struct SILENCE {
    u32 state;
    u8 retries_max;
    u32 wait;
    AGAIN again;
    u32 as_role; // that repeats it
    u32 end;     // for WscTimeOutProcess
};
constexpr u32 BEFORE_START = 10, SENT_M1 = 15; // values of "end" that are no WscState
constexpr SILENCE kSilences[] = {
    {WSC_STATE_SENT_EAPOL_START, 2, ANSWER_TIME, AGAIN::EAPOL_START, 0, WSC_STATE_SENT_EAPOL_START},
    {WSC_STATE_WAIT_START, 2, ANSWER_TIME, AGAIN::NOTHING, 0, WSC_STATE_WAIT_START},
    {WSC_STATE_WAIT_M1, 2, ANSWER_TIME, AGAIN::START, 0, WSC_STATE_WAIT_M1},
    {WSC_STATE_SENT_M1, 2, ANSWER_TIME, AGAIN::MESSAGE, WSC_ENROLLEE, SENT_M1},
    {WSC_STATE_RX_M2D, 2, ANSWER_TIME, AGAIN::NOTHING, 0, WSC_STATE_RX_M2D},
    {WSC_STATE_SENT_M2, 2, ANSWER_TIME, AGAIN::MESSAGE, WSC_REGISTRAR, WSC_STATE_SENT_M2},
    {WSC_STATE_SENT_M3, 2, ANSWER_TIME, AGAIN::MESSAGE, WSC_ENROLLEE, WSC_STATE_SENT_M3},
    {WSC_STATE_SENT_M4, 2, ANSWER_TIME, AGAIN::MESSAGE, WSC_REGISTRAR, WSC_STATE_SENT_M4},
    {WSC_STATE_SENT_M5, 2, ANSWER_TIME, AGAIN::MESSAGE, WSC_ENROLLEE, WSC_STATE_SENT_M5},
    {WSC_STATE_SENT_M6, 2, ANSWER_TIME, AGAIN::MESSAGE, WSC_REGISTRAR, WSC_STATE_SENT_M6},
    {WSC_STATE_SENT_M7, 2, ANSWER_TIME, AGAIN::MESSAGE, WSC_ENROLLEE, WSC_STATE_SENT_M7},
    {WSC_STATE_SENT_M8, 2, ANSWER_TIME, AGAIN::MESSAGE, WSC_REGISTRAR, WSC_STATE_SENT_M8},
    {WSC_STATE_SENT_DONE, 0, 0, AGAIN::NOTHING, 0, WSC_STATE_SENT_DONE},
    {WSC_STATE_WAIT_EAPFAIL, 1, LAST_WORD_TIME, AGAIN::NOTHING, 0, WSC_STATE_WAIT_EAPFAIL},
};

void repeat(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, WSC_CTRL *wsc, const SILENCE &row)
{
    const WSC_MSG_BUF &last = wsc->RegData.LastTx;
    if (row.again == AGAIN::EAPOL_START)
        WscSendEapolStart(pAd, entry);
    else if (row.again == AGAIN::START)
        WscSendAgain(pAd, wsc, WSC_OPCODE_START, {});
    else if (row.again == AGAIN::MESSAGE && wsc->WscActionMode == row.as_role)
        WscSendAgain(pAd, wsc, WSC_OPCODE_MSG, {last.Data, last.Length});
}

u32 state_after(const WSC_CTRL &wsc, u32 end)
{
    if (end == WSC_STATE_SENT_DONE)
        return WSC_STATE_CONFIGURED;
    const bool is_over = end == BEFORE_START || end == WSC_STATE_WAIT_EAPFAIL;
    return is_over || (end != WSC_STATE_RX_M2D && wsc.WscActionMode == WSC_PROXY) ? WSC_STATE_OFF : WSC_STATE_READY;
}

} // namespace

void WscEAPOLTimeOutAction(VSMP_ADAPTER *pAd, WSC_CTRL *wsc)
{
    MAC_TABLE_ENTRY *entry = setup_peer(pAd, *wsc);
    if (!entry)
        return peer_left(pAd, wsc);
    if (!wsc->EapolTimerRunning) {
        wsc->EapolRetryCount = 0;
        return;
    }
    if (wsc->EapolTimerPending) { // its message is being handled
        VSMPModTimer(&wsc->EapolTimer, ANSWER_TIME);
        LOG(LOG_CFG, LOG_TRACE, "EapolTimer Pending......\n");
        return;
    }
    const bool with_daemon = wsc->WscUseUPnP && wsc->WscActionMode == WSC_ENROLLEE;
    if (with_daemon || wsc->bUPnPExchangeActive) { // the state is that of the daemon's exchange
        WscSendEapFail(pAd, wsc, TRUE);
        forget_exchange(wsc);
        return;
    }
    if (wsc->M2DTimerRunning) { // that one ends the exchange if no registrar answers
        wsc->EapolTimerRunning = FALSE;
        return;
    }
    if (wsc->WscState < WSC_STATE_LINK_UP)
        return WscTimeOutProcess(pAd, entry, BEFORE_START, wsc);
    LOG(LOG_CFG, LOG_TRACE, "WscState = %d\n", wsc->WscState);
    const SILENCE *row = std::find_if(std::begin(kSilences), std::end(kSilences),
                                      [wsc](const SILENCE &silence) { return silence.state == wsc->WscState; });
    if (row == std::end(kSilences))
        return;
    if (wsc->EapolRetryCount >= row->retries_max)
        return WscTimeOutProcess(pAd, entry, row->end, wsc);
    wsc->EapolRetryCount++;
    repeat(pAd, entry, wsc, *row);
    arm_timer(wsc->EapolTimer, &wsc->EapolTimerRunning, row->wait);
}

void WscTimeOutProcess(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, u32 end, WSC_CTRL *wsc)
{
    const bool has_network = end == WSC_STATE_SENT_M8 || end == WSC_STATE_SENT_DONE;
    if (is_root(entry) && !WscApCliLinkDown(pAd, *wsc)) { // without memory: again in a second
        arm_timer(wsc->EapolTimer, &wsc->EapolTimerRunning, LAST_WORD_TIME);
        return;
    }
    wsc->WscState = state_after(*wsc, end);
    if (end == WSC_STATE_WAIT_EAPFAIL) {
        wsc->WscStatus = WSC_STATUS_CONFIGURED;
        wsc->WscConfMode = 0;
    }
    if (end == WSC_STATE_SENT_M7 && !waits_for_guest(*wsc)) {
        wsc->bWscTrigger = FALSE;
        WscAnnounce(pAd, wsc);
    }
    if (has_network && !is_configured(*wsc)) { // the peer may have the new settings: so the BSS takes them
        wsc->WscConfStatus = WSC_CONF_STATUS_CONFIGURED;
        wsc->WscStatus = WSC_STATUS_CONFIGURED;
        end_run_with_guest(pAd, wsc);
        WscUpdatePortCfgTimeout(pAd, wsc);
    } else if (is_station(entry)) {
        entry->WscCapable = FALSE;
        WscSendEapFail(pAd, wsc, TRUE);
    }
    forget_exchange(wsc);
    LOG(LOG_CFG, LOG_TRACE, "WscTimeOutProcess\n");
}
