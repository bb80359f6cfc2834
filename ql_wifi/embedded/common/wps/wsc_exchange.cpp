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

// --- messages --------------------------------------------------------------------------------------------------------
namespace {

struct RECEIVED_MESSAGE {
    MLME_QUEUE_ELEM *elem; // elem->Msg contains the body
    std::span<const u8> body;
    u8 msg_type;
    bool from_daemon;
    MAC_TABLE_ENTRY *entry; // the sender. Null: the daemon
    WSC_CTRL *wsc;
};

// Handles a message. False: the message was ignored, and does not restart the timeout for the peer's response
// (EapolTimer).
using MESSAGE_HANDLER = bool (*)(VSMP_ADAPTER *, const RECEIVED_MESSAGE &);

void handle_message_as_enrollee(VSMP_ADAPTER *pAd, const RECEIVED_MESSAGE &in, u8 msg_type)
{
    in.wsc->WscActionMode = WSC_ENROLLEE;
    in.wsc->WscUseUPnP = in.from_daemon;
    WscEapEnrolleeAction(pAd, in.elem, msg_type, in.entry, in.wsc);
}

void handle_message_as_registrar(VSMP_ADAPTER *pAd, const RECEIVED_MESSAGE &in)
{
    in.wsc->WscActionMode = WSC_REGISTRAR;
    if (in.entry)
        WscEapRegistrarAction(pAd, in.elem, in.msg_type, in.entry, in.wsc);
}

void relay_message_as_proxy(VSMP_ADAPTER *pAd, const RECEIVED_MESSAGE &in)
{
    in.wsc->WscActionMode = WSC_PROXY;
    WscEapApProxyAction(pAd, in.elem, in.msg_type, in.entry, in.wsc);
}

bool disturbs_external_registrar_exchange(const RECEIVED_MESSAGE &in, const char *line)
{
    if (in.from_daemon || !in.wsc->bUPnPExchangeActive)
        return false;
    LOG(LOG_CFG, LOG_TRACE, line);
    return true;
}

bool has_own_or_zero_nonce(const RECEIVED_MESSAGE &in, bool check_registrar_nonce)
{
    return WscCheckNonce(in.body, check_registrar_nonce, *in.wsc);
}

// Stores that a station has sent its identity in this exchange. False: the station has repeated its identity after M1,
// and the frame is ignored.
bool accept_first_identity(const RECEIVED_MESSAGE &in)
{
    if (!is_station(in.entry))
        return true;
    if (in.entry->WscPeer & WSC_PEER_SENT_IDENTITY && in.wsc->WscState >= WSC_STATE_SENT_M1) {
        LOG(LOG_CFG, LOG_TRACE, "WscEAPAction: Already receive EAP_RSP(Identitry) from this STA, ignore it.\n");
        return false;
    }
    in.entry->WscPeer |= WSC_PEER_SENT_IDENTITY;
    return true;
}

// Stops the timers that would begin or continue a WPA handshake with the peer during its WPS exchange.
void WscDelWPARetryTimer(MAC_TABLE_ENTRY *peer)
{
    SEC_CONFIG &sec = peer->SecConfig;
    for (VSMP_TIMER *timer : {&sec.Handshake.MsgRetryTimer, &sec.Start4WayTimer, &sec.Start2WayTimer})
        VSMPCancelTimer(timer, nullptr);
}

bool handle_registrar_identity(VSMP_ADAPTER *pAd, const RECEIVED_MESSAGE &in)
{
    const u32 roles = in.wsc->WscConfMode;
    if (!accept_first_identity(in) ||
        disturbs_external_registrar_exchange(in, "UPnP Registrar is working now, ignore EAP Identity.\n") ||
        !(roles & WSC_ENROLLEE || (roles & WSC_PROXY && in.from_daemon)))
        return true;
    if (is_station(in.entry))
        WscDelWPARetryTimer(in.entry);
    handle_message_as_enrollee(pAd, in, WSC_MSG_EAP_RSP_ID);
    return true;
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

bool handle_enrollee_identity(VSMP_ADAPTER *pAd, const RECEIVED_MESSAGE &in)
{
    WSC_CTRL &wsc = *in.wsc;
    if (!accept_first_identity(in) ||
        disturbs_external_registrar_exchange(in, "UPnP Registrar is working now, ignore EAP Identity.\n"))
        return true;
    LOG(LOG_CFG, LOG_TRACE, "WscEAPAction: Rx Identity\n");
    wsc.WscActionMode = WSC_REGISTRAR;
    if (!is_station(in.entry))
        return true;
    if (wsc.WscMode != WSC_PIN_MODE) {
        update_pbc_overlap(pAd, wsc);
        if (pAd->WscPBCOverlap) {
            set_pbc_overlap_status(pAd, wsc);
            return true;
        }
    }
    if (!(wsc.WscConfMode & (WSC_REGISTRAR | WSC_PROXY)))
        return true;
    LOG(LOG_CFG, LOG_TRACE, "%s: pEntry->Addr=%pM\n", "WscEAPAction", in.entry->Addr);
    stop_timer(wsc.M2DTimer, &wsc.M2DTimerRunning);
    wsc.RegistrarID = 0;
    wsc.M2DAckBalance = 0;
    WscDelWPARetryTimer(in.entry);
    wsc.EapMsgRunning = TRUE;
    wsc.WscState = WSC_STATE_WAIT_M1;
    WscSendMessage(pAd, &wsc, WSC_OPCODE_START, {});
    return true;
}

bool answer_identity_request(VSMP_ADAPTER *pAd, const RECEIVED_MESSAGE &in)
{
    WSC_CTRL &wsc = *in.wsc;
    LOG(LOG_CFG, LOG_TRACE, "Receive EAP_Req/Identity from WPS AP or WCN\n");
    if (in.from_daemon) {
        if (wsc.WscConfMode == WSC_ENROLLEE)
            handle_message_as_enrollee(pAd, in, WSC_MSG_WSC_START);
        return true;
    }
    WscSendEapRspId(pAd, in.entry, &wsc);
    if (wsc.WscState < WSC_STATE_WAIT_M1 || wsc.WscState > WSC_STATE_SENT_DONE)
        wsc.WscState = WSC_STATE_WAIT_START;
    return true;
}

bool handle_wsc_start(VSMP_ADAPTER *pAd, const RECEIVED_MESSAGE &in)
{
    WSC_CTRL &wsc = *in.wsc;
    LOG(LOG_CFG, LOG_TRACE, "Receive EAP_Req(Wsc_Start) from WPS AP\n");
    if (wsc.WscConfMode != WSC_ENROLLEE) {
        LOG(LOG_CFG, LOG_TRACE, "Ignore EAP_Req(Wsc_Start) from WPS AP\n");
        return true;
    }
    handle_message_as_enrollee(pAd, in, WSC_MSG_WSC_START);
    if (!wsc.EapolTimerRunning)
        arm_timer(wsc.EapolTimer, &wsc.EapolTimerRunning, WPS_RESPONSE_TIMEOUT_MS);
    return true;
}

bool handle_eap_fail(VSMP_ADAPTER *pAd, const RECEIVED_MESSAGE &in) // EAP-Failure also ends a successful WPS exchange
{
    WSC_CTRL &wsc = *in.wsc;
    const u32 state = wsc.WscState;
    LOG(LOG_CFG, LOG_TRACE, "Receive EAP_Fail from WPS AP\n");
    const bool is_done = state >= WSC_STATE_WAIT_EAPFAIL, has_begun_exchange = state >= 10 && state != WSC_STATE_RX_M2D;
    if (!is_done && !has_begun_exchange && state != WSC_STATE_READY)
        return true;
    if (!is_done)
        wsc.WscStatus = WSC_STATUS_FAIL;
    wsc.WscState = WSC_STATE_OFF;
    wsc.WscConfMode = 0;
    if (!is_root_ap_entry(in.entry))
        return true;
    clear_wps_exchange(&wsc);
    if (APCLI_ENTRY &link = pAd->ApCfg.ApCliTab[wsc_interface_index(wsc)]; link.Enable)
        disconnect_link_for_rejoin(pAd, link);
    return true;
}

bool handle_m1(VSMP_ADAPTER *pAd, const RECEIVED_MESSAGE &in)
{
    WSC_CTRL &wsc = *in.wsc;
    if (wsc.WscConfMode & WSC_REGISTRAR) {
        if (disturbs_external_registrar_exchange(in, "UPnP Registrar is working now, ignore EAP M1.\n"))
            return false;
        handle_message_as_registrar(pAd, in);
        if (wsc.WscState == WSC_STATE_OFF) // M1 was refused, and is not relayed to an external registrar either
            return true;
    }
    if (!(wsc.WscConfMode & WSC_PROXY)) {
        if (!wsc.bWscTrigger)
            LOG(LOG_CFG, LOG_TRACE, "WscTrigger is FALSE, ignore EAP M1.\n");
    } else if (!in.from_daemon && (!wsc.bWscTrigger || wsc.WscState < WSC_STATE_SENT_M2)) {
        relay_message_as_proxy(pAd, in);
    }
    return true;
}

bool handle_enrollee_message(VSMP_ADAPTER *pAd, const RECEIVED_MESSAGE &in) // handles M3, M5, M7 and Done
{
    const WSC_CTRL &wsc = *in.wsc;
    if (wsc.WscConfMode & WSC_REGISTRAR && wsc.bWscTrigger && has_own_or_zero_nonce(in, true)) {
        if (disturbs_external_registrar_exchange(in, "UPnP Registrar is working now, ignore EAP Messages.\n"))
            return false;
        handle_message_as_registrar(pAd, in);
    } else if (wsc.WscConfMode & WSC_PROXY && !in.from_daemon && wsc.WscState < WSC_STATE_SENT_M2) {
        relay_message_as_proxy(pAd, in); // the station's registrar is external: this access point has sent no M2
    }
    return true;
}

void open_wps_window_and_set_pin(VSMP_ADAPTER *pAd, const RECEIVED_MESSAGE &in)
{
    WSC_CTRL &wsc = *in.wsc;
    // Opens no WPS window while an external registrar is selected. The end of the window would remove this registrar
    // from the beacons, and the registrar's station could no longer find the BSS for WPS.
    if (!wsc.bWscTrigger && !wsc.WscSelReg)
        WscGetConfWithoutTrigger(pAd, &wsc, FALSE);
    set_required_registrar_pin(&wsc);
    LOG(LOG_CFG, LOG_TRACE, "(%d) the PIN is that of the interface\n", wsc.WscEnrolleePinCodeLen);
}

bool handle_registrar_message(VSMP_ADAPTER *pAd, const RECEIVED_MESSAGE &in) // handles M2, M2D, M4, M6 and M8
{
    const WSC_CTRL &wsc = *in.wsc;
    if (wsc.WscConfMode & WSC_ENROLLEE && has_own_or_zero_nonce(in, false)) {
        if (in.msg_type == WSC_MSG_M2)
            open_wps_window_and_set_pin(pAd, in);
        if (disturbs_external_registrar_exchange(in, "UPnP Registrar is working now, ignore EAP Messages.\n"))
            return false;
        handle_message_as_enrollee(pAd, in, in.msg_type);
    } else if (wsc.WscConfMode & WSC_PROXY && in.from_daemon) {
        relay_message_as_proxy(pAd, in);
    }
    return true;
}

bool handle_wsc_ack(VSMP_ADAPTER *pAd, const RECEIVED_MESSAGE &in)
{
    WSC_CTRL &wsc = *in.wsc;
    LOG(LOG_CFG, LOG_TRACE, "WscState: %d\n", wsc.WscState);
    if (wsc.WscConfMode & WSC_REGISTRAR && wsc.M2DTimerRunning && has_own_or_zero_nonce(in, true)) {
        wsc.M2DAckBalance -= wsc.M2DAckBalance > 0;
        wsc.WscState = WSC_STATE_M2D_ACKED;
        wsc.EapMsgRunning = FALSE;
        stop_timer(wsc.EapolTimer, &wsc.EapolTimerRunning); // M2DTimer ends the exchange if no registrar responds
    } else if (wsc.WscConfMode & WSC_ENROLLEE && has_own_or_zero_nonce(in, false)) {
        handle_message_as_enrollee(pAd, in, in.msg_type);
    } else if (wsc.WscConfMode & WSC_PROXY) {
        relay_message_as_proxy(pAd, in);
    }
    return true;
}

// --- NACK, and the table of all messages -----------------------------------------------------------------------------
void handle_daemon_nack(VSMP_ADAPTER *pAd, const RECEIVED_MESSAGE &in)
{
    WSC_CTRL &wsc = *in.wsc;
    if (wsc.WscState == WSC_STATE_SENT_M7 && is_wps_state_configured(wsc) &&
        !awaits_enrollee(wsc)) { // the registrar has only read the BSS's settings
        wsc.bWscTrigger = FALSE;
        wsc.WscStatus = WSC_STATUS_CONFIGURED;
        WscUpdateBeacon(pAd, &wsc);
    }
    build_and_send_wps_message(pAd, &wsc, BuildMessageNACK, [&](std::span<const u8> message) {
        WscSendUPnPMessage(pAd, wsc.EntryIfIdx, make_response_event_for_daemon(pAd, in.elem), message);
    });
    end_external_registrar_exchange(&wsc);
}

// Handles a NACK from a peer. Depending on the state of the exchange, also discards the PIN and closes the WPS window.
void apply_nack(VSMP_ADAPTER *pAd, WSC_CTRL *wsc, u16 error)
{
    constexpr u16 setup_locked = 15;
    const u32 state = wsc->WscState;
    const bool has_wep =
        !is_link(*wsc) && pAd->ApCfg.MBSSID[wsc_interface_index(*wsc)].wdev.SecConfig.PairwiseCipher & CIPHER_WEP;
    const bool is_guest = wsc->WscActionMode == WSC_REGISTRAR;
    if (awaits_enrollee(*wsc) && (!is_guest || (wsc->WscMode == WSC_PBC_MODE) == peer_uses_pin(*wsc)))
        return; // the user has opened the WPS window for another station
    if (state >= WSC_STATE_SENT_M4 && error != setup_locked) {
        discard_wps_pin(wsc);
        if (state <= WSC_STATE_SENT_M6) {
            wsc->WscStatus = WSC_STATUS_FAIL;
            return close_wps_window(pAd, wsc);
        }
    }
    if (state == WSC_STATE_SENT_M7 && is_wps_state_configured(*wsc)) {
        wsc->WscStatus = WSC_STATUS_CONFIGURED;
        wsc->WscPinFailed = FALSE;
        return close_wps_window(pAd, wsc);
    }
    if (state == WSC_STATE_SENT_M8 && is_wps_state_configured(*wsc) && has_wep) {
        wsc->WscStatus = WSC_STATUS_FAIL;
        return close_wps_window(pAd, wsc);
    }
    if (state == WSC_STATE_OFF && wsc->RegData.SelfInfo.ConfigError)
        close_wps_window(pAd, wsc);
}

bool handle_wsc_nack(VSMP_ADAPTER *pAd, const RECEIVED_MESSAGE &in)
{
    WSC_CTRL &wsc = *in.wsc;
    if (in.from_daemon) {
        handle_daemon_nack(pAd, in);
        return true;
    }
    if (!has_own_or_zero_nonce(in, false) && !has_own_or_zero_nonce(in, true))
        return true;
    LOG(LOG_CFG, LOG_TRACE, "Receive NACK from WPS client.\n");
    apply_nack(pAd, &wsc, WscGetConfigErrFromNack(in.body));
    wsc.WscState = WSC_STATE_READY;
    wsc.RegData.ReComputePke = TRUE;
    if (is_root_ap_entry(in.entry)) { // the root access point ends the exchange with EAP-Failure
        WscSendNACK(pAd, &wsc);
        arm_timer(wsc.EapolTimer, &wsc.EapolTimerRunning, WPS_FINAL_TIMEOUT_MS);
        return true;
    }
    WscSendEapFail(pAd, &wsc, TRUE);
    clear_wps_exchange(&wsc);
    return true;
}

bool send_next_fragment(VSMP_ADAPTER *pAd, const RECEIVED_MESSAGE &in)
{
    if (in.entry)
        WscSendEapFragData(pAd, in.wsc);
    return true;
}

struct ROW {
    u8 msg_type;
    MESSAGE_HANDLER handle_wps_message;
};
constexpr ROW kMessages[] = {
    {WSC_MSG_WSC_FRAG_ACK, send_next_fragment},
    {WSC_MSG_EAP_RSP_ID_REGISTRAR, handle_registrar_identity},
    {WSC_MSG_EAP_RSP_ID_ENROLLEE, handle_enrollee_identity},
    {WSC_MSG_EAP_REQ_ID, answer_identity_request},
    {WSC_MSG_WSC_START, handle_wsc_start},
    {WSC_MSG_EAP_FAIL, handle_eap_fail},
    {WSC_MSG_M1, handle_m1},
    {WSC_MSG_M2, handle_registrar_message},
    {WSC_MSG_M2D, handle_registrar_message},
    {WSC_MSG_M3, handle_enrollee_message},
    {WSC_MSG_M4, handle_registrar_message},
    {WSC_MSG_M5, handle_enrollee_message},
    {WSC_MSG_M6, handle_registrar_message},
    {WSC_MSG_M7, handle_enrollee_message},
    {WSC_MSG_M8, handle_registrar_message},
    {WSC_MSG_WSC_DONE, handle_enrollee_message},
    {WSC_MSG_WSC_ACK, handle_wsc_ack},
    {WSC_MSG_WSC_NACK, handle_wsc_nack},
};

bool handle_wps_message(VSMP_ADAPTER *pAd, const RECEIVED_MESSAGE &in)
{
    for (const ROW &row : kMessages)
        if (row.msg_type == in.msg_type)
            return row.handle_wps_message(pAd, in);
    LOG(LOG_CFG, LOG_TRACE, "Unsupported Msg Type (%02X)\n", in.msg_type);
    if (in.from_daemon) // the daemon's message does not affect an exchange with a station
        return true;
    in.wsc->WscStatus = WSC_STATUS_FAIL;
    in.wsc->RegData.SelfInfo.ConfigError = 0;
    WscSendNACK(pAd, in.wsc);
    return true;
}

void extend_response_timeout(VSMP_ADAPTER *pAd, const RECEIVED_MESSAGE &in, bool is_wanted)
{
    WSC_CTRL &wsc = *in.wsc;
    if (in.from_daemon) {
        if (wsc.bUPnPMsgTimerRunning)
            VSMPModTimer(&wsc.UPnPMsgTimer, WPS_DAEMON_TIMEOUT_MS);
        if (wsc.EapolTimerRunning && wsc.WscActionMode == WSC_PROXY)
            VSMPModTimer(&wsc.EapolTimer, WPS_RESPONSE_TIMEOUT_MS);
        wsc.bUPnPMsgTimerPending = FALSE;
    } else if (is_wanted && wsc.EapMsgRunning && !flags_any(&pAd->Flags, fVSMP_ADAPTER_GONE)) {
        arm_timer(wsc.EapolTimer, &wsc.EapolTimerRunning, WPS_RESPONSE_TIMEOUT_MS);
    }
}

// True: the daemon's message would change the nonces and keys of an exchange with a station, because they are in the
// same record. Messages that are relayed to the station (WSC_PROXY) don't change them. An answer to our own M1 isn't
// relayed: it contains our nonce. If the daemon's registrar has begun its own exchange before the station, this
// exchange continues.
bool disturbs_station_exchange(const RECEIVED_MESSAGE &in)
{
    const WSC_CTRL &wsc = *in.wsc;
    const bool is_relayed = wsc.WscActionMode == WSC_PROXY && in.msg_type != WSC_MSG_EAP_RSP_ID_REGISTRAR &&
                            !has_own_or_zero_nonce(in, false);
    return in.from_daemon && is_wps_exchange_running(wsc) && !wsc.bUPnPExchangeActive && !is_relayed;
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
    if (disturbs_station_exchange(in)) {
        LOG(LOG_CFG, LOG_TRACE, "WscEAPAction: a station is being served, ignore the UPnP message.\n");
        return;
    }
    if (is_station(in.entry))
        LOG(LOG_CFG, LOG_TRACE, "WscEAPAction: apidex=%d.\n", wsc_interface_index(*in.wsc));
    if (in.from_daemon)
        in.wsc->bUPnPMsgTimerPending = TRUE;
    in.wsc->EapolTimerPending = TRUE;
    extend_response_timeout(pAd, in, handle_wps_message(pAd, in));
    in.wsc->EapolTimerPending = FALSE;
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
    wsc->WscActionMode = 0;
    wsc->RegData.SelfInfo.ConfigError = 0; // clears the error of the previous peer
    wsc->WscRxBufLen = wsc->WscTxBufLen = 0;
    if (!wsc->bUPnPExchangeActive)
        wsc->WscState = WSC_STATE_OFF;
    wsc->EapMsgRunning = TRUE;
    os_move_mem(wsc->EntryAddr, a, ADDR_LEN);
    entry->WscPeer |= WSC_PEER_SENT_START;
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
        wsc->WscState = WSC_STATE_CONFIGURED;
    }
    LOG(LOG_CFG, LOG_TRACE, "<----- WscInformFromWPA\n");
}
