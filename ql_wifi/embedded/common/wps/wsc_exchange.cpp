#include "ql_wifi/embedded/common/wps/wsc_exchange.h"

#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/embedded/common/wps/wsc_daemon.h"
#include "ql_wifi/embedded/common/wps/wsc_ends.h"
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

struct INCOMING {
    MLME_QUEUE_ELEM *elem; // its Msg is the body
    std::span<const u8> body;
    u8 msg_type;
    bool from_daemon;
    MAC_TABLE_ENTRY *entry; // null: the daemon
    WSC_CTRL *wsc;
};

// False: the message was ignored, and gives the peer no more time to answer.
using TAKE = bool (*)(VSMP_ADAPTER *, const INCOMING &);

void as_enrollee(VSMP_ADAPTER *pAd, const INCOMING &in, u8 msg_type)
{
    in.wsc->WscActionMode = WSC_ENROLLEE;
    in.wsc->WscUseUPnP = in.from_daemon;
    WscEapEnrolleeAction(pAd, in.elem, msg_type, in.entry, in.wsc);
}

void as_registrar(VSMP_ADAPTER *pAd, const INCOMING &in)
{
    in.wsc->WscActionMode = WSC_REGISTRAR;
    if (in.entry)
        WscEapRegistrarAction(pAd, in.elem, in.msg_type, in.entry, in.wsc);
}

void as_proxy(VSMP_ADAPTER *pAd, const INCOMING &in)
{
    in.wsc->WscActionMode = WSC_PROXY;
    WscEapApProxyAction(pAd, in.elem, in.msg_type, in.entry, in.wsc);
}

bool daemon_is_served(const INCOMING &in, const char *line)
{
    if (in.from_daemon || !in.wsc->bUPnPExchangeActive)
        return false;
    LOG(LOG_CFG, LOG_TRACE, line);
    return true;
}

bool names_our_nonce(const INCOMING &in, bool as_that_registrar)
{
    return WscCheckNonce(in.body, as_that_registrar, *in.wsc);
}

// Notes that a station has sent its identity in this exchange. False: it has done so before, and the frame is ignored.
bool take_identity(const INCOMING &in)
{
    if (!is_station(in.entry))
        return true;
    if (in.entry->WscPeer & SAID_IDENTITY && in.wsc->WscState >= WSC_STATE_SENT_M1) {
        LOG(LOG_CFG, LOG_TRACE, "WscEAPAction: Already receive EAP_RSP(Identitry) from this STA, ignore it.\n");
        return false;
    }
    in.entry->WscPeer |= SAID_IDENTITY;
    return true;
}

// Stops the timers that would begin a WPA handshake with the peer while it is being set up.
void WscDelWPARetryTimer(MAC_TABLE_ENTRY *peer)
{
    SEC_CONFIG &sec = peer->SecConfig;
    for (VSMP_TIMER *timer : {&sec.Handshake.MsgRetryTimer, &sec.Start4WayTimer, &sec.Start2WayTimer})
        VSMPCancelTimer(timer, nullptr);
}

bool meet_registrar(VSMP_ADAPTER *pAd, const INCOMING &in)
{
    const u32 roles = in.wsc->WscConfMode;
    if (!take_identity(in) || daemon_is_served(in, "UPnP Registrar is working now, ignore EAP Identity.\n") ||
        !(roles & WSC_ENROLLEE || (roles & WSC_PROXY && in.from_daemon)))
        return true;
    if (is_station(in.entry))
        WscDelWPARetryTimer(in.entry);
    as_enrollee(pAd, in, WSC_MSG_EAP_RSP_ID);
    return true;
}

// Sets WscPBCOverlap if another station has pushed its button, too, so that it is unclear which one the owner wants to
// let in. A single one with a UUID doesn't count yet: it may be this station under another address, and message 1
// tells.
void update_overlap(VSMP_ADAPTER *pAd, const WSC_CTRL &wsc)
{
    WscPBCSessionOverlapCheck(pAd);
    const WSC_PEER_LIST &pushed = pAd->WscPBCStations;
    if (pushed.Num == 1 && !has_uuid(pushed.Entry[0].Uuid) &&
        !os_equal_mem(pushed.Entry[0].MacAddr, wsc.EntryAddr, ADDR_LEN))
        pAd->WscPBCOverlap = TRUE;
}

void report_overlap(const VSMP_ADAPTER *pAd, WSC_CTRL &wsc)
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

bool meet_enrollee(VSMP_ADAPTER *pAd, const INCOMING &in)
{
    WSC_CTRL &wsc = *in.wsc;
    if (!take_identity(in) || daemon_is_served(in, "UPnP Registrar is working now, ignore EAP Identity.\n"))
        return true;
    LOG(LOG_CFG, LOG_TRACE, "WscEAPAction: Rx Identity\n");
    wsc.WscActionMode = WSC_REGISTRAR;
    if (!is_station(in.entry))
        return true;
    if (wsc.WscMode != WSC_PIN_MODE) {
        update_overlap(pAd, wsc);
        if (pAd->WscPBCOverlap) {
            report_overlap(pAd, wsc);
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

bool answer_identity_request(VSMP_ADAPTER *pAd, const INCOMING &in)
{
    WSC_CTRL &wsc = *in.wsc;
    LOG(LOG_CFG, LOG_TRACE, "Receive EAP_Req/Identity from WPS AP or WCN\n");
    if (in.from_daemon) {
        if (wsc.WscConfMode == WSC_ENROLLEE)
            as_enrollee(pAd, in, WSC_MSG_WSC_START);
        return true;
    }
    WscSendEapRspId(pAd, in.entry, &wsc);
    if (wsc.WscState < WSC_STATE_WAIT_M1 || wsc.WscState > WSC_STATE_SENT_DONE)
        wsc.WscState = WSC_STATE_WAIT_START;
    return true;
}

bool start(VSMP_ADAPTER *pAd, const INCOMING &in)
{
    WSC_CTRL &wsc = *in.wsc;
    LOG(LOG_CFG, LOG_TRACE, "Receive EAP_Req(Wsc_Start) from WPS AP\n");
    if (wsc.WscConfMode != WSC_ENROLLEE) {
        LOG(LOG_CFG, LOG_TRACE, "Ignore EAP_Req(Wsc_Start) from WPS AP\n");
        return true;
    }
    as_enrollee(pAd, in, WSC_MSG_WSC_START);
    if (!wsc.EapolTimerRunning)
        arm_timer(wsc.EapolTimer, &wsc.EapolTimerRunning, ANSWER_TIME);
    return true;
}

bool end_of_exchange(VSMP_ADAPTER *pAd, const INCOMING &in) // EAP-Fail also ends a successful one
{
    WSC_CTRL &wsc = *in.wsc;
    const u32 state = wsc.WscState;
    LOG(LOG_CFG, LOG_TRACE, "Receive EAP_Fail from WPS AP\n");
    const bool is_done = state >= WSC_STATE_WAIT_EAPFAIL, is_far = state >= 10 && state != WSC_STATE_RX_M2D;
    if (!is_done && !is_far && state != WSC_STATE_READY)
        return true;
    if (!is_done)
        wsc.WscStatus = WSC_STATUS_FAIL;
    wsc.WscState = WSC_STATE_OFF;
    wsc.WscConfMode = 0;
    if (!is_root(in.entry))
        return true;
    forget_exchange(&wsc);
    if (APCLI_ENTRY &link = pAd->ApCfg.ApCliTab[index_of(wsc)]; link.Enable)
        rejoin(pAd, link);
    return true;
}

bool take_m1(VSMP_ADAPTER *pAd, const INCOMING &in)
{
    WSC_CTRL &wsc = *in.wsc;
    if (wsc.WscConfMode & WSC_REGISTRAR) {
        if (daemon_is_served(in, "UPnP Registrar is working now, ignore EAP M1.\n"))
            return false;
        as_registrar(pAd, in);
        if (wsc.WscState == WSC_STATE_OFF) // refused: the daemon's registrar doesn't get it either
            return true;
    }
    if (!(wsc.WscConfMode & WSC_PROXY)) {
        if (!wsc.bWscTrigger)
            LOG(LOG_CFG, LOG_TRACE, "WscTrigger is FALSE, ignore EAP M1.\n");
    } else if (!in.from_daemon && (!wsc.bWscTrigger || wsc.WscState < WSC_STATE_SENT_M2)) {
        as_proxy(pAd, in);
    }
    return true;
}

bool hear_enrollee(VSMP_ADAPTER *pAd, const INCOMING &in) // M3, M5, M7 and DONE
{
    const WSC_CTRL &wsc = *in.wsc;
    if (wsc.WscConfMode & WSC_REGISTRAR && wsc.bWscTrigger && names_our_nonce(in, true)) {
        if (daemon_is_served(in, "UPnP Registrar is working now, ignore EAP Messages.\n"))
            return false;
        as_registrar(pAd, in);
    } else if (wsc.WscConfMode & WSC_PROXY && !in.from_daemon && wsc.WscState < WSC_STATE_SENT_M2) {
        as_proxy(pAd, in); // we sent no M2: the station's registrar is the daemon's
    }
    return true;
}

void begin_as_enrollee(VSMP_ADAPTER *pAd, const INCOMING &in)
{
    WSC_CTRL &wsc = *in.wsc;
    // Begins no run while the daemon's registrar is selected: the end of the run would take that registrar out of the
    // beacons, where its station looks for it.
    if (!wsc.bWscTrigger && !wsc.WscSelReg)
        WscGetConfWithoutTrigger(pAd, &wsc, FALSE);
    expect_own_password(&wsc);
    LOG(LOG_CFG, LOG_TRACE, "(%d) the PIN is that of the interface\n", wsc.WscEnrolleePinCodeLen);
}

bool hear_registrar(VSMP_ADAPTER *pAd, const INCOMING &in) // M2, M2D, M4, M6 and M8
{
    const WSC_CTRL &wsc = *in.wsc;
    if (wsc.WscConfMode & WSC_ENROLLEE && names_our_nonce(in, false)) {
        if (in.msg_type == WSC_MSG_M2)
            begin_as_enrollee(pAd, in);
        if (daemon_is_served(in, "UPnP Registrar is working now, ignore EAP Messages.\n"))
            return false;
        as_enrollee(pAd, in, in.msg_type);
    } else if (wsc.WscConfMode & WSC_PROXY && in.from_daemon) {
        as_proxy(pAd, in);
    }
    return true;
}

bool take_ack(VSMP_ADAPTER *pAd, const INCOMING &in)
{
    WSC_CTRL &wsc = *in.wsc;
    LOG(LOG_CFG, LOG_TRACE, "WscState: %d\n", wsc.WscState);
    if (wsc.WscConfMode & WSC_REGISTRAR && wsc.M2DTimerRunning && names_our_nonce(in, true)) {
        wsc.M2DAckBalance -= wsc.M2DAckBalance > 0;
        wsc.WscState = WSC_STATE_M2D_ACKED;
        wsc.EapMsgRunning = FALSE;
        stop_timer(wsc.EapolTimer, &wsc.EapolTimerRunning); // M2DTimer ends it, if no registrar comes
    } else if (wsc.WscConfMode & WSC_ENROLLEE && names_our_nonce(in, false)) {
        as_enrollee(pAd, in, in.msg_type);
    } else if (wsc.WscConfMode & WSC_PROXY) {
        as_proxy(pAd, in);
    }
    return true;
}

// --- refusals --------------------------------------------------------------------------------------------------------
void take_daemon_nack(VSMP_ADAPTER *pAd, const INCOMING &in)
{
    WSC_CTRL &wsc = *in.wsc;
    if (wsc.WscState == WSC_STATE_SENT_M7 && is_configured(wsc) && !waits_for_guest(wsc)) { // it only read our settings
        wsc.bWscTrigger = FALSE;
        wsc.WscStatus = WSC_STATUS_CONFIGURED;
        WscAnnounce(pAd, &wsc);
    }
    send_built(pAd, &wsc, BuildMessageNACK, [&](std::span<const u8> message) {
        WscSendUPnPMessage(pAd, wsc.EntryIfIdx, answer_to_daemon(pAd, in.elem), message);
    });
    end_with_daemon(&wsc);
}

// Handles a peer's refusal (NACK). It may end the run, and not only this exchange.
void apply_nack(VSMP_ADAPTER *pAd, WSC_CTRL *wsc, u16 error)
{
    constexpr u16 setup_locked = 15;
    const u32 state = wsc->WscState;
    const bool has_wep = !is_link(*wsc) && pAd->ApCfg.MBSSID[index_of(*wsc)].wdev.SecConfig.PairwiseCipher & CIPHER_WEP;
    const bool is_guest = wsc->WscActionMode == WSC_REGISTRAR;
    if (waits_for_guest(*wsc) && (!is_guest || (wsc->WscMode == WSC_PBC_MODE) == comes_with_pin(*wsc)))
        return; // the run was begun for another station
    if (state >= WSC_STATE_SENT_M4 && error != setup_locked) {
        give_up_pin(wsc);
        if (state <= WSC_STATE_SENT_M6) {
            wsc->WscStatus = WSC_STATUS_FAIL;
            return end_run(pAd, wsc);
        }
    }
    if (state == WSC_STATE_SENT_M7 && is_configured(*wsc)) {
        wsc->WscStatus = WSC_STATUS_CONFIGURED;
        wsc->WscPinFailed = FALSE;
        return end_run(pAd, wsc);
    }
    if (state == WSC_STATE_SENT_M8 && is_configured(*wsc) && has_wep) {
        wsc->WscStatus = WSC_STATUS_FAIL;
        return end_run(pAd, wsc);
    }
    // After an overlap of two buttons the run goes on: the other one may expire in time.
    const u16 own_error = wsc->RegData.SelfInfo.ConfigError;
    if (state == WSC_STATE_OFF && own_error && own_error != WSC_ERR_TWO_BUTTONS)
        end_run(pAd, wsc);
}

bool take_nack(VSMP_ADAPTER *pAd, const INCOMING &in)
{
    WSC_CTRL &wsc = *in.wsc;
    if (in.from_daemon) {
        take_daemon_nack(pAd, in);
        return true;
    }
    if (!names_our_nonce(in, false) && !names_our_nonce(in, true))
        return true;
    LOG(LOG_CFG, LOG_TRACE, "Receive NACK from WPS client.\n");
    apply_nack(pAd, &wsc, WscGetConfigErrFromNack(in.body));
    wsc.WscState = WSC_STATE_READY;
    wsc.RegData.ReComputePke = TRUE;
    if (is_root(in.entry)) { // the root access point ends the exchange
        WscSendNACK(pAd, &wsc);
        arm_timer(wsc.EapolTimer, &wsc.EapolTimerRunning, LAST_WORD_TIME);
        return true;
    }
    WscSendEapFail(pAd, &wsc, TRUE);
    forget_exchange(&wsc);
    return true;
}

bool send_next_piece(VSMP_ADAPTER *pAd, const INCOMING &in)
{
    if (in.entry)
        WscSendEapFragData(pAd, in.wsc);
    return true;
}

struct ROW {
    u8 msg_type;
    TAKE take;
};
constexpr ROW kMessages[] = {
    {WSC_MSG_WSC_FRAG_ACK, send_next_piece},
    {WSC_MSG_EAP_RSP_ID_REGISTRAR, meet_registrar},
    {WSC_MSG_EAP_RSP_ID_ENROLLEE, meet_enrollee},
    {WSC_MSG_EAP_REQ_ID, answer_identity_request},
    {WSC_MSG_WSC_START, start},
    {WSC_MSG_EAP_FAIL, end_of_exchange},
    {WSC_MSG_M1, take_m1},
    {WSC_MSG_M2, hear_registrar},
    {WSC_MSG_M2D, hear_registrar},
    {WSC_MSG_M3, hear_enrollee},
    {WSC_MSG_M4, hear_registrar},
    {WSC_MSG_M5, hear_enrollee},
    {WSC_MSG_M6, hear_registrar},
    {WSC_MSG_M7, hear_enrollee},
    {WSC_MSG_M8, hear_registrar},
    {WSC_MSG_WSC_DONE, hear_enrollee},
    {WSC_MSG_WSC_ACK, take_ack},
    {WSC_MSG_WSC_NACK, take_nack},
};

bool take(VSMP_ADAPTER *pAd, const INCOMING &in)
{
    for (const ROW &row : kMessages)
        if (row.msg_type == in.msg_type)
            return row.take(pAd, in);
    LOG(LOG_CFG, LOG_TRACE, "Unsupported Msg Type (%02X)\n", in.msg_type);
    if (in.from_daemon) // an exchange with a station isn't affected
        return true;
    in.wsc->WscStatus = WSC_STATUS_FAIL;
    in.wsc->RegData.SelfInfo.ConfigError = 0;
    WscSendNACK(pAd, in.wsc);
    return true;
}

void extend_answer_time(VSMP_ADAPTER *pAd, const INCOMING &in, bool is_wanted)
{
    WSC_CTRL &wsc = *in.wsc;
    if (in.from_daemon) {
        if (wsc.bUPnPMsgTimerRunning)
            VSMPModTimer(&wsc.UPnPMsgTimer, DAEMON_TIME);
        if (wsc.EapolTimerRunning && wsc.WscActionMode == WSC_PROXY)
            VSMPModTimer(&wsc.EapolTimer, ANSWER_TIME);
        wsc.bUPnPMsgTimerPending = FALSE;
    } else if (is_wanted && wsc.EapMsgRunning && !flags_any(&pAd->Flags, fVSMP_ADAPTER_GONE)) {
        arm_timer(wsc.EapolTimer, &wsc.EapolTimerRunning, ANSWER_TIME);
    }
}

// True: the daemon's message would disturb the exchange with a station, whose nonces and keys are in the same record.
// During such an exchange the daemon only gets through with messages that are relayed to the station.
bool disturbs_station(const INCOMING &in)
{
    const WSC_CTRL &wsc = *in.wsc;
    if (!in.from_daemon || !is_serving(wsc) || wsc.bUPnPExchangeActive)
        return false;
    return wsc.WscActionMode != WSC_PROXY || in.msg_type == WSC_MSG_EAP_RSP_ID_REGISTRAR ||
           in.msg_type == WSC_MSG_EAP_REQ_ID || names_our_nonce(in, false);
}

WSC_CTRL *record_of_bss(VSMP_ADAPTER *pAd, const u8 *addr) // the first BSS's, if none has this address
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
    INCOMING in{elem, body, WscRxMsgType(body), elem->MsgType == WSC_MSG_UPNP_EAP};
    LOG(LOG_CFG, LOG_TRACE, "WscEAPAction: Addr: %pM, MsgType: 0x%02X, bUPnPMsg: %s\n", a, in.msg_type,
        in.from_daemon ? "TRUE" : "FALSE");
    in.entry = in.from_daemon ? nullptr : setup_sender(pAd, elem, a);
    in.wsc = in.from_daemon ? record_of_bss(pAd, a) : in.entry ? setup_record(pAd, in.entry) : nullptr;
    if (!in.wsc) {
        LOG(LOG_CFG, LOG_TRACE, "WscEAPAction: pEntry is NULL.\n");
        return;
    }
    if (disturbs_station(in)) {
        LOG(LOG_CFG, LOG_TRACE, "WscEAPAction: a station is being served, ignore the UPnP message.\n");
        return;
    }
    if (is_station(in.entry))
        LOG(LOG_CFG, LOG_TRACE, "WscEAPAction: apidex=%d.\n", index_of(*in.wsc));
    if (in.from_daemon)
        in.wsc->bUPnPMsgTimerPending = TRUE;
    in.wsc->EapolTimerPending = TRUE;
    extend_answer_time(pAd, in, take(pAd, in));
    in.wsc->EapolTimerPending = FALSE;
    LOG(LOG_CFG, LOG_TRACE, "<----- WscEAPAction\n");
}

void WscEAPOLStartAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *elem)
{
    constexpr u32 addr2_at = 10;
    MAC_TABLE_ENTRY *entry = setup_sender(pAd, elem, elem->Msg + addr2_at);
    WSC_CTRL *wsc = is_station(entry) ? setup_record(pAd, entry) : nullptr;
    if (!wsc) {
        LOG(LOG_CFG, LOG_TRACE, "pEntry is NULL.\n");
        return;
    }
    const u8 *a = entry->Addr;
    WscInsertPeerEntryByMAC(pAd, &wsc->WscPeerList, a);
    LOG(LOG_CFG, LOG_TRACE, "WscState = %d\n", wsc->WscState);
    if (entry->WscPeer && is_serving(*wsc) && wsc->WscState > WSC_STATE_SENT_EAPOL_START) {
        LOG(LOG_CFG, LOG_TRACE, "Ignore EAPOL-Start.\n");
        return;
    }
    LOG(LOG_CFG, LOG_TRACE, "WscEAPOLStartAction - receive EAPOL-Start from %pM\n", a);
    if (wsc->EapolTimerRunning && !setup_peer(pAd, *wsc)) // the last peer has left, and its exchange hasn't ended yet
        peer_left(pAd, wsc);
    WscTakeUpNow(pAd, wsc);
    wsc->WscActionMode = 0;
    wsc->RegData.SelfInfo.ConfigError = 0; // that of the last peer
    wsc->WscRxBufLen = wsc->WscTxBufLen = 0;
    if (!wsc->bUPnPExchangeActive)
        wsc->WscState = WSC_STATE_OFF;
    wsc->EapMsgRunning = TRUE;
    os_move_mem(wsc->EntryAddr, a, ADDR_LEN);
    entry->WscPeer |= SAID_START;
    entry->WscCapable = TRUE;
    LOG(LOG_CFG, LOG_TRACE, "WscEAPOLStartAction(vn%d) - send EAP-Req(Id) to %pM\n", index_of(*wsc), a);
    WscSendEapReqId(pAd, entry);
    if (!wsc->EapolTimerRunning)
        arm_timer(wsc->EapolTimer, &wsc->EapolTimerRunning, ANSWER_TIME);
}

void WscInformFromWPA(MAC_TABLE_ENTRY *entry)
{
    LOG(LOG_CFG, LOG_TRACE, "-----> WscInformFromWPA\n");
    WSC_CTRL *wsc = is_station(entry) && entry->pMbss ? &entry->pMbss->WscControl : nullptr;
    if (wsc && os_equal_mem(wsc->EntryAddr, entry->Addr, ADDR_LEN)) {
        forget_exchange(wsc);
        entry->WscCapable = FALSE;
        wsc->WscState = WSC_STATE_CONFIGURED;
    }
    LOG(LOG_CFG, LOG_TRACE, "<----- WscInformFromWPA\n");
}
