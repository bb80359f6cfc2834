#include "ql_wifi/embedded/common/wps/wsc_exchange.h"

#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/embedded/common/wps/wsc_daemon.h"
#include "ql_wifi/embedded/common/wps/wsc_end.h"
#include "ql_wifi/embedded/common/wps/wsc_frame.h"
#include "ql_wifi/embedded/common/wps/wsc_messages.h"
#include "ql_wifi/embedded/common/wps/wsc_peers.h"
#include "ql_wifi/embedded/common/wps/wsc_pin.h"
#include "ql_wifi/embedded/common/wps/wsc_roles.h"
#include "ql_wifi/embedded/common/wps/wsc_timers.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/adapter.h"

// --- roles -----------------------------------------------------------------------------------------------------------
namespace {

struct RECEIVED_MESSAGE {
    MLME_QUEUE_ELEM *elem; // elem->Msg contains the body
    std::span<const u8> body;
    u8 msg_type;
    bool from_daemon;
    MAC_TABLE_ENTRY *entry; // the sender. Null: the daemon
    WSC_CTRL *wsc;
};
using MESSAGE_HANDLER = void (*)(VSMP_ADAPTER *, const RECEIVED_MESSAGE &);

void handle_as_enrollee(VSMP_ADAPTER *pAd, const RECEIVED_MESSAGE &in)
{
    WSC_CTRL &wsc = *in.wsc;
    if (in.msg_type == WSC_MSG_M2) {
        // Opens no WPS window while an external registrar is selected (WscSelReg): the end of the window would deselect
        // it.
        if (!wsc.bWscTrigger && !wsc.WscSelReg)
            WscGetConfWithoutTrigger(pAd, &wsc, FALSE);
        set_required_registrar_pin(&wsc);
        LOG(LOG_CFG, LOG_TRACE, "(%d) the PIN is that of the interface\n", wsc.WscEnrolleePinCodeLen);
    }
    WscEapEnrolleeAction(pAd, in.elem, in.msg_type, in.entry, &wsc);
}

void handle_as_registrar(VSMP_ADAPTER *pAd, const RECEIVED_MESSAGE &in)
{
    WscEapRegistrarAction(pAd, in.elem, in.msg_type, in.entry, in.wsc);
}

void relay_message(VSMP_ADAPTER *pAd, const RECEIVED_MESSAGE &in)
{
    WscEapApProxyAction(pAd, in.elem, in.msg_type, in.entry, in.wsc);
}

// --- messages that begin or end an exchange --------------------------------------------------------------------------
// Stops the timers that would begin or continue a WPA handshake with the peer during its WPS exchange.
void WscDelWPARetryTimer(MAC_TABLE_ENTRY *peer)
{
    SEC_CONFIG &sec = peer->SecConfig;
    for (VSMP_TIMER *timer : {&sec.Handshake.MsgRetryTimer, &sec.Start4WayTimer, &sec.Start2WayTimer})
        VSMPCancelTimer(timer, nullptr);
}

void handle_registrar_identity(VSMP_ADAPTER *pAd, const RECEIVED_MESSAGE &in)
{
    const u32 roles = in.wsc->WscConfMode;
    if (!(roles & WSC_ENROLLEE || (roles & WSC_PROXY && in.from_daemon)))
        return;
    if (in.entry)
        WscDelWPARetryTimer(in.entry);
    WscEapEnrolleeAction(pAd, in.elem, WSC_MSG_EAP_RSP_ID, in.entry, in.wsc);
}

// Sets WscPBCOverlap if another station has also requested WPS by push button: it is then unclear which station the
// user wants to admit.
void update_pbc_overlap(VSMP_ADAPTER *pAd, const WSC_CTRL &wsc)
{
    WscPBCSessionOverlapCheck(pAd);
    const WSC_PEER_LIST &pushed = pAd->WscPBCStations;
    if (pushed.Num == 1 && !os_equal_mem(pushed.Entry[0].MacAddr, wsc.EntryAddr, ADDR_LEN))
        pAd->WscPBCOverlap = TRUE;
}

void set_pbc_overlap_status(const VSMP_ADAPTER *pAd, WSC_CTRL &wsc)
{
    const WSC_PEER_LIST &pushed = pAd->WscPBCStations;
    hex_dump("EntryAddr", wsc.EntryAddr, ADDR_LEN);
    for (u32 i = 0; i < pushed.Num; i++) {
        char title[16];
        os_format(title, "StaMacAddr%d", i);
        hex_dump(title, pushed.Entry[i].MacAddr, ADDR_LEN);
    }
    wsc.WscStatus = WSC_STATUS_PBC_SESSION_OVERLAP;
    LOG(LOG_CFG, LOG_TRACE, "WscEAPAction: PBC Session Overlap!\n");
}

void handle_enrollee_identity(VSMP_ADAPTER *pAd, const RECEIVED_MESSAGE &in)
{
    WSC_CTRL &wsc = *in.wsc;
    LOG(LOG_CFG, LOG_TRACE, "WscEAPAction: Rx Identity\n");
    if (wsc.WscMode != WSC_PIN_MODE) {
        update_pbc_overlap(pAd, wsc);
        if (pAd->WscPBCOverlap)
            return set_pbc_overlap_status(pAd, wsc);
    }
    if (!(wsc.WscConfMode & (WSC_REGISTRAR | WSC_PROXY)))
        return;
    LOG(LOG_CFG, LOG_TRACE, "%s: pEntry->Addr=%pM\n", "WscEAPAction", in.entry->Addr);
    WscDelWPARetryTimer(in.entry);
    begin_wps_exchange(&wsc, wsc.WscConfMode & WSC_REGISTRAR ? WSC_REGISTRAR : WSC_PROXY);
    wsc.EapMsgRunning = TRUE;
    wsc.WscState = WSC_STATE_WAIT_M1;
    WscSendMessage(pAd, &wsc, WSC_OPCODE_START, {});
}

void answer_identity_request(VSMP_ADAPTER *pAd, const RECEIVED_MESSAGE &in)
{
    WSC_CTRL &wsc = *in.wsc;
    LOG(LOG_CFG, LOG_TRACE, "Receive EAP_Req/Identity from WPS AP or WCN\n");
    if (in.from_daemon) {
        if (wsc.WscConfMode == WSC_ENROLLEE)
            WscEapEnrolleeAction(pAd, in.elem, WSC_MSG_WSC_START, nullptr, &wsc);
        return;
    }
    WscSendEapRspId(pAd, in.entry, &wsc);
    if (wsc.WscState < WSC_STATE_WAIT_M1 || wsc.WscState > WSC_STATE_SENT_DONE)
        wsc.WscState = WSC_STATE_WAIT_START;
}

void handle_wsc_start(VSMP_ADAPTER *pAd, const RECEIVED_MESSAGE &in)
{
    WSC_CTRL &wsc = *in.wsc;
    LOG(LOG_CFG, LOG_TRACE, "Receive EAP_Req(Wsc_Start) from WPS AP\n");
    if (wsc.WscConfMode != WSC_ENROLLEE) {
        LOG(LOG_CFG, LOG_TRACE, "Ignore EAP_Req(Wsc_Start) from WPS AP\n");
        return;
    }
    handle_as_enrollee(pAd, in);
    if (!wsc.EapolTimerRunning)
        arm_timer(wsc.EapolTimer, &wsc.EapolTimerRunning, WPS_RESPONSE_TIMEOUT_MS);
}

void handle_eap_fail(VSMP_ADAPTER *pAd, const RECEIVED_MESSAGE &in) // EAP-Failure also ends a successful WPS exchange
{
    WSC_CTRL &wsc = *in.wsc;
    const u32 state = wsc.WscState;
    LOG(LOG_CFG, LOG_TRACE, "Receive EAP_Fail from WPS AP\n");
    const bool is_done = state >= WSC_STATE_WAIT_EAPFAIL, has_begun_exchange = state >= 10 && state != WSC_STATE_RX_M2D;
    if (!is_done && !has_begun_exchange && state != WSC_STATE_READY)
        return;
    if (!is_done)
        wsc.WscStatus = WSC_STATUS_FAIL;
    wsc.WscState = WSC_STATE_OFF;
    wsc.WscConfMode = 0;
    clear_wps_exchange(&wsc);
    if (APCLI_ENTRY &link = pAd->ApCfg.ApCliTab[wsc_interface_index(wsc)]; link.Enable)
        disconnect_link_for_rejoin(pAd, link);
}

// Handles M1 as registrar. If this access point refuses the station (M2D), an external registrar gets M1, too, and may
// admit the station.
void handle_m1(VSMP_ADAPTER *pAd, const RECEIVED_MESSAGE &in)
{
    const WSC_CTRL &wsc = *in.wsc;
    handle_as_registrar(pAd, in);
    if (!(wsc.WscConfMode & WSC_PROXY)) {
        if (!wsc.bWscTrigger)
            LOG(LOG_CFG, LOG_TRACE, "WscTrigger is FALSE, ignore EAP M1.\n");
    } else if (wsc.WscState == WSC_STATE_SENT_M2D) {
        relay_message(pAd, in);
    }
}

void handle_m2d_ack(VSMP_ADAPTER *, const RECEIVED_MESSAGE &in)
{
    WSC_CTRL &wsc = *in.wsc;
    LOG(LOG_CFG, LOG_TRACE, "WscState: %d\n", wsc.WscState);
    wsc.M2DAckBalance -= wsc.M2DAckBalance > 0;
    if (!wsc.M2DTimerRunning || !WscCheckNonce(in.body, TRUE, wsc)) {
        // The station has acknowledged the M2D of an external registrar, or an external registrar has already sent M2.
        LOG(LOG_CFG, LOG_TRACE, "WscEapApProxyAction: Rx WSC_ACK from EAP\n");
        return;
    }
    wsc.WscState = WSC_STATE_M2D_ACKED;
    wsc.EapMsgRunning = FALSE;
    stop_timer(wsc.EapolTimer, &wsc.EapolTimerRunning); // M2DTimer ends the exchange if no registrar responds
}

void handle_daemon_nack(VSMP_ADAPTER *pAd, const RECEIVED_MESSAGE &in)
{
    WSC_CTRL &wsc = *in.wsc;
    if (wsc.WscState == WSC_STATE_SENT_M7 && is_wps_state_configured(wsc) &&
        !awaits_enrollee(wsc)) { // the registrar has only read the BSS's settings
        wsc.bWscTrigger = FALSE;
        wsc.WscStatus = WSC_STATUS_CONFIGURED;
        WscUpdateBeacon(pAd, &wsc);
    }
    const auto send = [&](std::span<const u8> message) {
        WscSendUPnPMessage(pAd, wsc.EntryIfIdx, make_response_event_for_daemon(pAd, in.elem), message);
    };
    ignore_failure(build_and_send_wps_message(pAd, &wsc, BuildMessageNACK, send)); // the exchange ends in any case
    end_external_registrar_exchange(&wsc);
}

// Handles a NACK from a peer. Depending on the state of the exchange, also discards the PIN and closes the WPS window.
void update_wps_window_after_nack(VSMP_ADAPTER *pAd, WSC_CTRL *wsc, u16 error)
{
    constexpr u16 setup_locked = 15;
    const u32 state = wsc->WscState;
    const bool has_wep =
        !is_link(*wsc) && pAd->ApCfg.MBSSID[wsc_interface_index(*wsc)].wdev.SecConfig.PairwiseCipher & CIPHER_WEP;
    const bool is_from_enrollee = wsc->WscActionMode == WSC_REGISTRAR;
    if (awaits_enrollee(*wsc) && (!is_from_enrollee || (wsc->WscMode == WSC_PBC_MODE) == peer_uses_pin(*wsc)))
        return; // the user has opened the WPS window for another station
    if (state >= WSC_STATE_SENT_M4 && error != setup_locked) {
        discard_wps_pin_and_mark_disclosed(wsc);
        if (state <= WSC_STATE_SENT_M6) {
            wsc->WscStatus = WSC_STATUS_FAIL;
            return close_wps_window(pAd, wsc);
        }
    }
    if (state == WSC_STATE_SENT_M7 && is_wps_state_configured(*wsc)) {
        wsc->WscStatus = WSC_STATUS_CONFIGURED;
        return close_wps_window(pAd, wsc);
    }
    if (state == WSC_STATE_SENT_M8 && is_wps_state_configured(*wsc) && has_wep) {
        wsc->WscStatus = WSC_STATUS_FAIL;
        return close_wps_window(pAd, wsc);
    }
    // The peer confirms that we have aborted the exchange. The window stays open if another station can still use the
    // user's PIN or push button, or if the user has selected an external registrar.
    if (state == WSC_STATE_OFF && wsc->RegData.SelfInfo.ConfigError && !may_admit_enrollee(*wsc) && !wsc->WscSelReg)
        close_wps_window(pAd, wsc);
}

void handle_wsc_nack(VSMP_ADAPTER *pAd, const RECEIVED_MESSAGE &in)
{
    WSC_CTRL &wsc = *in.wsc;
    LOG(LOG_CFG, LOG_TRACE, "Receive NACK from WPS client.\n");
    update_wps_window_after_nack(pAd, &wsc, WscGetConfigErrFromNack(in.body));
    wsc.WscState = WSC_STATE_READY;
    wsc.RegData.ReComputePke = TRUE;
    if (is_root_ap_entry(in.entry)) { // the root access point ends the exchange with EAP-Failure
        WscSendNACK(pAd, &wsc);
        arm_timer(wsc.EapolTimer, &wsc.EapolTimerRunning, WPS_FINAL_TIMEOUT_MS);
        return;
    }
    WscSendEapFail(pAd, &wsc, TRUE);
    clear_wps_exchange(&wsc);
}

void send_next_fragment(VSMP_ADAPTER *pAd, const RECEIVED_MESSAGE &in) { WscSendEapFragData(pAd, in.wsc); }

void refuse_unknown_message(VSMP_ADAPTER *pAd, const RECEIVED_MESSAGE &in)
{
    LOG(LOG_CFG, LOG_TRACE, "Unsupported Msg Type (%02X)\n", in.msg_type);
    if (in.from_daemon) // the daemon's message does not affect an exchange with a station
        return;
    in.wsc->WscStatus = WSC_STATUS_FAIL;
    in.wsc->RegData.SelfInfo.ConfigError = 0;
    WscSendNACK(pAd, in.wsc);
}

// --- which messages are accepted -------------------------------------------------------------------------------------
enum : u8 { STATION = 1, ROOT_AP = 2, DAEMON = 4, ANYONE = 7 };
enum CHECK : u8 {
    NO_CHECK,
    ENROLLEE_NONCE,  // the message contains the nonce that we have sent as enrollee, or zeros
    REGISTRAR_NONCE, // the message contains our nonce as registrar, or zeros. The WPS window must be open
    ANY_NONCE,       // the message contains one of these nonces
    FRAGMENT_LEFT,   // the next fragment of our message was not sent yet
    NO_RELAYED_M2,   // the station has received no M2 of an external registrar yet
    RELAYED_M6,      // the station has received M6 or M8 of an external registrar
    RELAYED_M8,      // the station has received M8 of an external registrar
};
constexpr u32 in_states(auto... states) { return ((1u << states) | ...); }

// Only a message that fits a row is accepted. Any other message of a known type is ignored. An accepted message may be
// stored before its authenticator is checked. If the check fails, the exchange ends, and the stored values are not
// used.
struct ROW {
    u8 msg_type;
    u8 senders;
    u32 roles; // WscActionMode must be one of these roles, and WscConfMode must allow it. 0: neither matters
    CHECK check;
    MESSAGE_HANDLER handle_wps_message;
    u32 states; // in_states(WscState...). 0: any state
};
constexpr ROW kMessages[] = {
    // A station begins with EAPOL-Start, which sets WSC_STATE_OFF, and then sends its identity. Only the first identity
    // is accepted. If the station misses our response, EapolTimer sends the response again.
    {WSC_MSG_EAP_RSP_ID_REGISTRAR, STATION, 0, NO_CHECK, handle_registrar_identity, in_states(WSC_STATE_OFF)},
    {WSC_MSG_EAP_RSP_ID_REGISTRAR, DAEMON, 0, NO_CHECK, handle_registrar_identity},
    {WSC_MSG_EAP_RSP_ID_ENROLLEE, STATION, 0, NO_CHECK, handle_enrollee_identity, in_states(WSC_STATE_OFF)},
    // A client link that has received its settings begins no second exchange.
    {WSC_MSG_EAP_REQ_ID, ROOT_AP | DAEMON, 0, NO_CHECK, answer_identity_request, ~in_states(WSC_STATE_WAIT_EAPFAIL)},
    {WSC_MSG_WSC_START, ROOT_AP | DAEMON, 0, NO_CHECK, handle_wsc_start, ~in_states(WSC_STATE_WAIT_EAPFAIL)},
    {WSC_MSG_EAP_FAIL, ROOT_AP, 0, NO_CHECK, handle_eap_fail},
    {WSC_MSG_WSC_NACK, STATION | ROOT_AP, 0, ANY_NONCE, handle_wsc_nack},
    {WSC_MSG_WSC_NACK, DAEMON, 0, NO_CHECK, handle_daemon_nack},
    {WSC_MSG_WSC_FRAG_ACK, STATION | ROOT_AP, 0, FRAGMENT_LEFT, send_next_fragment},

    {WSC_MSG_M1, STATION, WSC_REGISTRAR, NO_CHECK, handle_m1, in_states(WSC_STATE_WAIT_M1)},
    {WSC_MSG_M3, STATION, WSC_REGISTRAR, REGISTRAR_NONCE, handle_as_registrar, in_states(WSC_STATE_SENT_M2)},
    {WSC_MSG_M5, STATION, WSC_REGISTRAR, REGISTRAR_NONCE, handle_as_registrar, in_states(WSC_STATE_SENT_M4)},
    {WSC_MSG_M7, STATION, WSC_REGISTRAR, REGISTRAR_NONCE, handle_as_registrar, in_states(WSC_STATE_SENT_M6)},
    {WSC_MSG_WSC_DONE, STATION, WSC_REGISTRAR, REGISTRAR_NONCE, handle_as_registrar, in_states(WSC_STATE_SENT_M8)},

    {WSC_MSG_M2, ANYONE, WSC_ENROLLEE, ENROLLEE_NONCE, handle_as_enrollee,
     in_states(WSC_STATE_SENT_M1, WSC_STATE_RX_M2D)},
    {WSC_MSG_M2D, STATION | ROOT_AP, WSC_ENROLLEE, ENROLLEE_NONCE, handle_as_enrollee,
     in_states(WSC_STATE_SENT_M1, WSC_STATE_RX_M2D)},
    {WSC_MSG_M4, ANYONE, WSC_ENROLLEE, ENROLLEE_NONCE, handle_as_enrollee, in_states(WSC_STATE_SENT_M3)},
    {WSC_MSG_M6, ANYONE, WSC_ENROLLEE, ENROLLEE_NONCE, handle_as_enrollee, in_states(WSC_STATE_SENT_M5)},
    {WSC_MSG_M8, ANYONE, WSC_ENROLLEE, ENROLLEE_NONCE, handle_as_enrollee, in_states(WSC_STATE_SENT_M7)},
    {WSC_MSG_WSC_ACK, STATION, WSC_ENROLLEE, ENROLLEE_NONCE, handle_as_enrollee, in_states(WSC_STATE_SENT_DONE)},

    // messages between a station and an external registrar, which this interface relays
    {WSC_MSG_WSC_ACK, STATION, WSC_REGISTRAR | WSC_PROXY, NO_CHECK, handle_m2d_ack,
     in_states(WSC_STATE_SENT_M2D, WSC_STATE_SENT_M1, WSC_STATE_M2D_ACKED)},
    {WSC_MSG_M1, STATION, WSC_PROXY, NO_CHECK, relay_message},
    {WSC_MSG_M2, DAEMON, WSC_PROXY, NO_CHECK, relay_message},
    {WSC_MSG_M2D, DAEMON, WSC_PROXY, NO_RELAYED_M2, relay_message}, // ignored after the M2 of another registrar
    {WSC_MSG_M3, STATION, WSC_PROXY, NO_CHECK, relay_message},
    {WSC_MSG_M4, DAEMON, WSC_PROXY, NO_CHECK, relay_message},
    {WSC_MSG_M5, STATION, WSC_PROXY, NO_CHECK, relay_message},
    {WSC_MSG_M6, DAEMON, WSC_PROXY, NO_CHECK, relay_message},
    {WSC_MSG_M7, STATION, WSC_PROXY, NO_CHECK, relay_message},
    {WSC_MSG_M8, DAEMON, WSC_PROXY, RELAYED_M6, relay_message}, // a late M8 may be for the previous station
    {WSC_MSG_WSC_DONE, STATION, WSC_PROXY, RELAYED_M8, relay_message},
};

bool passes_check(const RECEIVED_MESSAGE &in, CHECK check)
{
    const WSC_CTRL &wsc = *in.wsc;
    switch (check) {
    case NO_CHECK:
        return true;
    case ENROLLEE_NONCE:
        return WscCheckNonce(in.body, FALSE, wsc);
    case REGISTRAR_NONCE:
        return wsc.bWscTrigger && WscCheckNonce(in.body, TRUE, wsc);
    case ANY_NONCE:
        return WscCheckNonce(in.body, FALSE, wsc) || WscCheckNonce(in.body, TRUE, wsc);
    case FRAGMENT_LEFT:
        return wsc.WscTxPos < wsc.WscTxBufLen;
    case NO_RELAYED_M2:
        return !wsc.RelayedMsgType || wsc.RelayedMsgType == WSC_MSG_M2D;
    case RELAYED_M6:
        return wsc.RelayedMsgType >= WSC_MSG_M6;
    case RELAYED_M8:
        return wsc.RelayedMsgType == WSC_MSG_M8;
    }
    return false;
}

bool message_matches_row(const RECEIVED_MESSAGE &in, const ROW &row)
{
    const WSC_CTRL &wsc = *in.wsc;
    const u8 sender = in.from_daemon ? DAEMON : is_station(in.entry) ? STATION : ROOT_AP;
    const bool has_role = !row.roles || row.roles & wsc.WscActionMode & wsc.WscConfMode;
    const bool is_other_registrar =
        row.roles == WSC_ENROLLEE && in.from_daemon != is_enrollee_of_external_registrar(wsc);
    return row.senders & sender && has_role && !is_other_registrar &&
           (!row.states || row.states & in_states(wsc.WscState)) && passes_check(in, row.check);
}

// Returns null if the message is not accepted.
MESSAGE_HANDLER find_message_handler(const RECEIVED_MESSAGE &in)
{
    bool is_known = false;
    for (const ROW &row : kMessages) {
        if (row.msg_type != in.msg_type)
            continue;
        if (message_matches_row(in, row))
            return row.handle_wps_message;
        is_known = true;
    }
    return is_known ? nullptr : refuse_unknown_message;
}

void log_ignored_message(const RECEIVED_MESSAGE &in)
{
    const WSC_CTRL &wsc = *in.wsc;
    if (in.msg_type == WSC_MSG_EAP_RSP_ID_REGISTRAR || in.msg_type == WSC_MSG_EAP_RSP_ID_ENROLLEE)
        LOG(LOG_CFG, LOG_TRACE, "WscEAPAction: Already receive EAP_RSP(Identitry) from this STA, ignore it.\n");
    else if (wsc.WscActionMode == WSC_ENROLLEE)
        LOG(LOG_CFG, LOG_TRACE,
            "EarlyCheckFailed: pWscControl->WscActionMode=%d, Configured=%d, WscUseUPnP=%d, pEntry=%p!\n",
            wsc.WscActionMode, wsc.WscConfStatus, wsc.WscUseUPnP, in.entry);
    else if (wsc.WscActionMode != WSC_PROXY)
        LOG(LOG_CFG, LOG_TRACE, "EarlyCheckFailed: gWscActionMode=%d, pEntry=%p!\n", wsc.WscActionMode, in.entry);
    else if (in.from_daemon)
        LOG(LOG_CFG, LOG_TRACE, "Recv WscMsg(%d) from UPnP, request EventID=%d! drop it!\n", in.msg_type,
            u32(in.elem->TimeStamp));
    else
        LOG(LOG_CFG, LOG_TRACE, "Recv WSC Msg(%d) from EAP , it's impossible, drop it!\n", in.msg_type);
}

void extend_response_timeout(VSMP_ADAPTER *pAd, const RECEIVED_MESSAGE &in)
{
    WSC_CTRL &wsc = *in.wsc;
    if (in.from_daemon) {
        if (wsc.bUPnPMsgTimerRunning)
            VSMPModTimer(&wsc.UPnPMsgTimer, WPS_DAEMON_TIMEOUT_MS);
        if (wsc.EapolTimerRunning && wsc.WscActionMode == WSC_PROXY)
            VSMPModTimer(&wsc.EapolTimer, WPS_RESPONSE_TIMEOUT_MS);
    } else if (wsc.EapMsgRunning && !flags_any(&pAd->Flags, fVSMP_ADAPTER_GONE)) {
        arm_timer(wsc.EapolTimer, &wsc.EapolTimerRunning, WPS_RESPONSE_TIMEOUT_MS);
    }
}

// True: a station sends a message while an external registrar configures this access point.
bool disturbs_external_registrar_exchange(const RECEIVED_MESSAGE &in)
{
    if (in.from_daemon || !is_enrollee_of_external_registrar(*in.wsc))
        return false;
    LOG(LOG_CFG, LOG_TRACE,
        in.msg_type == WSC_MSG_M1 ? "UPnP Registrar is working now, ignore EAP M1.\n"
                                  : "UPnP Registrar is working now, ignore EAP Messages.\n");
    return true;
}

// True: the daemon's message must be ignored, because it would replace the nonces and keys of a running WPS exchange
// with a station.
bool disturbs_station_exchange(const RECEIVED_MESSAGE &in)
{
    const WSC_CTRL &wsc = *in.wsc;
    // True: the message is meant for the station, and this access point only relays it.
    const bool is_relayed = wsc.WscActionMode == WSC_PROXY && in.msg_type != WSC_MSG_EAP_RSP_ID_REGISTRAR &&
                            !WscCheckNonce(in.body, FALSE, wsc);
    // An external registrar that has begun before the station may continue.
    return in.from_daemon && is_wps_exchange_running(wsc) && !is_enrollee_of_external_registrar(wsc) && !is_relayed;
}

// Returns the WPS record of the BSS with this address, or of the first BSS if no BSS has this address.
WSC_CTRL *find_wsc_of_bss_or_first(VSMP_ADAPTER *pAd, const u8 *addr)
{
    for (MBSS_ENTRY &bss : pAd->ApCfg.MBSSID)
        if (os_equal_mem(bss.wdev.if_addr, addr, ADDR_LEN))
            return &bss.WscControl;
    return &pAd->ApCfg.MBSSID[0].WscControl;
}

} // namespace

void WscEAPAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *elem)
{
    LOG(LOG_CFG, LOG_TRACE, "-----> WscEAPAction\n");
    u8 a[ADDR_LEN];
    if (elem->MsgLen < sizeof a)
        return;
    elem->MsgLen -= u32(sizeof a);
    os_move_mem(a, elem->Msg, ADDR_LEN);
    os_move_mem(elem->Msg, elem->Msg + ADDR_LEN, elem->MsgLen);
    const std::span<const u8> body{elem->Msg, elem->MsgLen};
    hex_dump("(WscEAPAction)Elem->MsgLen", elem->Msg, elem->MsgLen);
    RECEIVED_MESSAGE in{elem, body, WscRxMsgType(body), elem->MsgType == WSC_MSG_UPNP_EAP};
    LOG(LOG_CFG, LOG_TRACE, "WscEAPAction: Addr: %pM, MsgType: 0x%02X, bUPnPMsg: %s\n", a, in.msg_type,
        in.from_daemon ? "TRUE" : "FALSE");
    in.entry = in.from_daemon ? nullptr : find_wsc_sender(pAd, elem, a);
    in.wsc = in.from_daemon ? find_wsc_of_bss_or_first(pAd, a)
             : in.entry     ? find_wsc_record_of_peer(pAd, in.entry)
                            : nullptr;
    if (!in.wsc) {
        LOG(LOG_CFG, LOG_TRACE, "WscEAPAction: pEntry is NULL.\n");
        return;
    }
    if (in.from_daemon && !is_wps_allowed(*in.wsc))
        return;
    if (disturbs_external_registrar_exchange(in))
        return;
    if (disturbs_station_exchange(in)) {
        LOG(LOG_CFG, LOG_TRACE, "WscEAPAction: a station is being served, ignore the UPnP message.\n");
        return;
    }
    if (is_station(in.entry))
        LOG(LOG_CFG, LOG_TRACE, "WscEAPAction: apidex=%d.\n", wsc_interface_index(*in.wsc));
    const MESSAGE_HANDLER handle_wps_message = find_message_handler(in);
    if (!handle_wps_message)
        return log_ignored_message(in);
    in.wsc->bUPnPMsgTimerPending = in.from_daemon;
    in.wsc->EapolTimerPending = TRUE;
    handle_wps_message(pAd, in);
    extend_response_timeout(pAd, in);
    in.wsc->bUPnPMsgTimerPending = in.wsc->EapolTimerPending = FALSE;
    LOG(LOG_CFG, LOG_TRACE, "<----- WscEAPAction\n");
}

void WscEAPOLStartAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *elem)
{
    constexpr u32 addr2_at = 10;
    MAC_TABLE_ENTRY *entry = find_wsc_sender(pAd, elem, elem->Msg + addr2_at);
    WSC_CTRL *wsc = is_station(entry) ? find_wsc_record_of_peer(pAd, entry) : nullptr;
    if (!wsc) {
        LOG(LOG_CFG, LOG_TRACE, "pEntry is NULL.\n");
        return;
    }
    const u8 *a = entry->Addr;
    WscInsertPeerEntryByMAC(pAd, &wsc->WscPeerList, a);
    LOG(LOG_CFG, LOG_TRACE, "WscState = %d\n", wsc->WscState);
    if (entry->WscPeer && is_wps_exchange_running(*wsc) && wsc->WscState > WSC_STATE_SENT_EAPOL_START) {
        LOG(LOG_CFG, LOG_TRACE, "Ignore EAPOL-Start.\n");
        return;
    }
    LOG(LOG_CFG, LOG_TRACE, "WscEAPOLStartAction - receive EAPOL-Start from %pM\n", a);
    // Ends the exchange of a previous peer that is no longer in the station table.
    if (wsc->EapolTimerRunning && !find_wsc_peer(pAd, *wsc))
        handle_wps_peer_left(pAd, wsc);
    WscApplyPendingSettings(pAd, wsc);
    wsc->RegData.SelfInfo.ConfigError = 0; // clears the error of the previous peer
    wsc->WscRxBufLen = wsc->WscTxBufLen = 0;
    if (!wsc->bUPnPExchangeActive) {
        wsc->WscActionMode = 0;
        wsc->WscState = WSC_STATE_OFF;
    }
    // Stations that don't want WPS may also send EAPOL-Start. WPS begins when the station answers with its identity.
    // Until then, the station may begin the WPA handshake.
    wsc->EapMsgRunning = FALSE;
    os_move_mem(wsc->EntryAddr, a, ADDR_LEN);
    entry->WscPeer = TRUE;
    entry->WscCapable = TRUE;
    LOG(LOG_CFG, LOG_TRACE, "WscEAPOLStartAction(vn%d) - send EAP-Req(Id) to %pM\n", wsc_interface_index(*wsc), a);
    WscSendEapReqId(pAd, entry);
    if (!wsc->EapolTimerRunning)
        arm_timer(wsc->EapolTimer, &wsc->EapolTimerRunning, WPS_RESPONSE_TIMEOUT_MS);
}

void WscInformFromWPA(MAC_TABLE_ENTRY *entry)
{
    LOG(LOG_CFG, LOG_TRACE, "-----> WscInformFromWPA\n");
    WSC_CTRL *wsc = is_station(entry) && entry->pMbss ? &entry->pMbss->WscControl : nullptr;
    if (wsc && os_equal_mem(wsc->EntryAddr, entry->Addr, ADDR_LEN)) {
        clear_wps_exchange(wsc);
        entry->WscCapable = FALSE;
        if (!is_enrollee_of_external_registrar(*wsc)) // otherwise, the registrar's exchange still needs the state
            wsc->WscState = WSC_STATE_CONFIGURED;
    }
    LOG(LOG_CFG, LOG_TRACE, "<----- WscInformFromWPA\n");
}
