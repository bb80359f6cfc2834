// The control machine takes a client link or repeater client through the stages of a join: search, authentication,
// association. It also ends the connections.
#include "ql_wifi/embedded/ap/channel/ap_scan.h"
#include "ql_wifi/embedded/ap/client/ap_apcli_machines.h"
#include "ql_wifi/embedded/ap/client/ap_repeater.h"
#include "ql_wifi/embedded/ap/client/apcli_auto_connect.h"
#include "ql_wifi/embedded/ap/client/apcli_conn.h"
#include "ql_wifi/embedded/ap/client/apcli_link.h"
#include "ql_wifi/embedded/common/channels/bss_table.h"
#include "ql_wifi/embedded/common/channels/scan.h"
#include "ql_wifi/embedded/common/frames/elements.h"
#include "ql_wifi/embedded/common/frames/ethernet.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/frames/mgmt_frame.h"
#include "ql_wifi/embedded/common/frames/sanity.h"
#include "ql_wifi/embedded/common/tasks/mlme.h"
#include "ql_wifi/embedded/common/tasks/state_machine.h"
#include "ql_wifi/embedded/common/wps/wsc_pbc.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/embedded/security/crypto/crypt_hash.h"
#include "ql_wifi/embedded/security/pmf.h"
#include "ql_wifi/embedded/security/wpa/wpa_handshake.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/timer.h"

namespace {

constexpr u32 RESPONSE_TIMEOUT_MS = 300;
constexpr u16 LISTEN_INTERVAL = 5;

void clear_chosen_root_ap(const LinkOrClient &who)
{
    if (who.client) // a repeater client uses the access point that its link has chosen
        return;
    JOIN_RECORD &aux = who.link->MlmeAux;
    os_zero_mem(aux.Bssid, sizeof aux.Bssid);
    os_zero_mem(aux.Ssid, sizeof aux.Ssid);
    aux.SsidLen = 0;
    aux.Rssi = 0;
}

// Ends a join attempt that has failed. While automatic connect runs, the link then tries the next network.
void end_join_and_try_next_candidate(VSMP_ADAPTER *pAd, const LinkOrClient &who)
{
    who.conn->CtrlState = APCLI_LINK_IDLE;
    if (!who.client && who.link->ApCliAutoConnectRunning)
        ApCliSwitchCandidateAP(pAd, &who.link->wdev);
}

// Remembers the chosen access point, since the link could not join it. The next search prefers any other access point
// of the wanted network.
void note_failed_root_ap(APCLI_ENTRY &link)
{
    if (!is_zero_addr(link.MlmeAux.Bssid))
        os_move_mem(link.LastFailedBssid, link.MlmeAux.Bssid, ADDR_LEN);
}

// Sends the request for the next stage to another state machine. If the message can't be queued, the connection becomes
// idle.
template <class Request>
void request_join_stage(VSMP_ADAPTER *pAd, const LinkOrClient &who, u32 state, u32 machine, u32 msg,
                        const Request &request)
{
    const bool asked = MlmeEnqueue(pAd, machine, msg, sizeof request, &request, who.Priv);
    who.conn->CtrlState = asked ? state : u32(APCLI_LINK_IDLE);
}

APCLI_RESULT join_result_of_message(const MLME_QUEUE_ELEM *Elem)
{
    APCLI_RESULT result{.Status = MLME_STATUS_SANITY_FAIL, .CliIdx = CLI_IDX_NONE};
    if (Elem->MsgLen >= sizeof result)
        os_move_mem(&result, Elem->Msg, sizeof result);
    return result;
}

// --- requests to the other state machines ------------------------------------------------------------------------
void request_probe(VSMP_ADAPTER *pAd, const LinkOrClient &who)
{
    const WANTED_NETWORK wanted = wanted_network(*who.link);
    APCLI_PROBE_REQ request{.SsidLen = wanted.ssid_len};
    os_move_mem(request.Ssid, wanted.ssid, wanted.ssid_len);
    if (wanted.bssid)
        os_move_mem(request.Bssid, wanted.bssid, ADDR_LEN);
    LOG(LOG_CLIENT, LOG_TRACE, "(%s) Probe Ssid=%s, Bssid=%pM\n", "ApCliCtrlJoinReqAction",
        SSID_TEXT(wanted.ssid, wanted.ssid_len).text, request.Bssid);
    request_join_stage(pAd, who, APCLI_LINK_PROBING, APCLI_SYNC_STATE_MACHINE, APCLI_SYNC_MSG_MLME_PROBE_REQ, request);
}

void request_authentication(VSMP_ADAPTER *pAd, const LinkOrClient &who, u32 state, u16 alg)
{
    AUTH_REQ request{.Alg = alg, .Timeout = RESPONSE_TIMEOUT_MS};
    os_move_mem(request.Addr, who.link->MlmeAux.Bssid, ADDR_LEN);
    if (who.client)
        LOG(LOG_CLIENT, LOG_TRACE, "(authenticate) Repeater Cli Trigger Auth Req ifIndex = %d, CliIdx = %d !!!\n",
            who.link->ifIndex, who.client->CliIdx);
    request_join_stage(pAd, who, state, APCLI_AUTH_STATE_MACHINE, APCLI_AUTH_MSG_MLME_AUTH_REQ, request);
}

void request_association(VSMP_ADAPTER *pAd, const LinkOrClient &who)
{
    const JOIN_RECORD &aux = who.link->MlmeAux;
    MLME_ASSOC_REQ request;
    AssocParmFill(pAd, &request, aux.Bssid, aux.CapabilityInfo, RESPONSE_TIMEOUT_MS, LISTEN_INTERVAL);
    request_join_stage(pAd, who, APCLI_LINK_ASSOCIATING, APCLI_ASSOC_STATE_MACHINE, APCLI_ASSOC_MSG_MLME_ASSOC_REQ,
                       request);
}

// --- ending a connection -----------------------------------------------------------------------------------------
// True: a deauthentication from this repeater client could disconnect its host. The client uses the host's address, and
// the host may have joined the root access point itself. With PMF, the root access point can tell their frames apart.
bool would_deauth_host(VSMP_ADAPTER *pAd, const LinkOrClient &who)
{
    const bool has_left = who.client && who.conn->DownSubReason == APCLI_DISCONNECT_SUB_REMOVE_STA;
    return has_left && os_equal_mem(who.client->FakeMac, who.client->RealMac, ADDR_LEN) &&
           !(who.conn->RootWcid < MAX_LEN_OF_MAC_TABLE && is_pmf_active(pAd, &pAd->MacTab.Content[who.conn->RootWcid]));
}

// Sends a deauthentication or disassociation, unless it could disconnect the client's host. Call it while the key is
// still installed: with PMF, the root access point ignores an unprotected frame.
void send_deauth_or_disassoc_to_root_ap(VSMP_ADAPTER *pAd, const LinkOrClient &who, FrameKind kind, u16 reason)
{
    if (would_deauth_host(pAd, who))
        return;
    const u8 *root = who.link->MlmeAux.Bssid;
    send_deauth_or_disassoc_frame(pAd, {kind, root, {who.own_addr(), root}, reason, 0});
}

// Ends a repeater client in any state, and queues a request that frees its slot.
void disconnect_and_remove_repeater_client(VSMP_ADAPTER *pAd, const LinkOrClient &who, u32 reason)
{
    CLIENT_CONN &conn = *who.conn;
    VSMPCancelTimer(&conn.AuthTimer, nullptr);
    VSMPCancelTimer(&conn.AssocTimer, nullptr);
    conn.DownReason = reason;
    if (conn.bValid)
        ApCliLinkDown(pAd, who.Priv);
    else
        delete_reserved_root_ap_entry(pAd, who);
    queue_repeater_client_removal(pAd, who.client);
    conn.CtrlState = APCLI_LINK_IDLE;
    conn.AuthState = APCLI_AUTH_ST_IDLE;
    conn.AssocState = APCLI_ASSOC_ST_IDLE;
}

// Called when the root access point has refused the link or a repeater client, or has not answered. A link begins again
// with a search. A repeater client is removed, and its host gets no new client until a link joins again.
void handle_root_ap_refusal(VSMP_ADAPTER *pAd, const LinkOrClient &who)
{
    if (who.client) {
        InsertIgnoreAsRepeaterEntryTable(pAd, who.client->RealMac);
        return disconnect_and_remove_repeater_client(pAd, who, who.conn->DownReason);
    }
    note_failed_root_ap(*who.link);
    clear_chosen_root_ap(who);
    end_join_and_try_next_candidate(pAd, who);
}

// Ends the repeater clients over the link, then the link.
void end_link_and_repeater_clients(VSMP_ADAPTER *pAd, const LinkOrClient &who, u32 reason)
{
    const bool was_joining = who.conn->CtrlState != APCLI_LINK_PROBING && !who.link->MlmeAux.ForWps;
    if (was_joining && !is_authorized(pAd, *who.link)) // the link was not authorized: its join has failed
        note_failed_root_ap(*who.link);
    for_each_repeater_client_of_link(pAd, *who.link, [&](const LinkOrClient &client) {
        // Without a deauthentication, a root access point with PMF would at first refuse the client's next association.
        if (client.conn->bValid)
            send_deauth_or_disassoc_to_root_ap(pAd, client, FrameKind::Deauth, REASON_LEAVING);
        disconnect_and_remove_repeater_client(pAd, client, reason);
    });
    if (who.conn->bValid) {
        who.conn->DownReason = reason;
        ApCliLinkDown(pAd, who.Priv);
    }
    who.conn->bValid = FALSE;
    clear_chosen_root_ap(who);
    who.conn->CtrlState = APCLI_LINK_IDLE;
}

void end_connection(VSMP_ADAPTER *pAd, const LinkOrClient &who, u32 reason)
{
    if (who.client)
        disconnect_and_remove_repeater_client(pAd, who, reason);
    else
        end_link_and_repeater_clients(pAd, who, reason);
}

// --- join --------------------------------------------------------------------------------------------------------
// True: the message reports the end of an earlier search. A new search is running, and has cleared the join record that
// contained the earlier result.
bool is_probe_result_outdated(const LinkOrClient &who)
{
    return !who.client && who.link->SyncState != APCLI_SYNC_ST_IDLE;
}

// Returns the network that the link joins for WPS by PIN, as the last scan found it. The network may be on any channel.
// Null: no scan has found it.
const BSS_ENTRY *find_wps_pin_network(VSMP_ADAPTER *pAd, const APCLI_ENTRY &link)
{
    const NDIS_802_11_SSID &ssid = link.WscControl.WscSsid;
    const s32 index = BssSsidTableSearchBySSID(pAd, &link.wdev, ssid.Ssid, u8(ssid.SsidLength));
    return index == BSS_NOT_FOUND ? nullptr : &pAd->ScanTab.BssEntry[index];
}

// Starts a scan for the network that the link joins for WPS by PIN. Between two scans, 5 join requests pass without a
// scan: no link can join during a scan, so other links get time to join.
void scan_for_wps_pin_network_unless_paused(VSMP_ADAPTER *pAd, APCLI_ENTRY &link)
{
    constexpr u8 skipped_joins = 5;
    WSC_CTRL &wsc = link.WscControl;
    if (wsc.ScanPause) {
        wsc.ScanPause--;
        return;
    }
    wsc.ScanPause = skipped_joins;
    link.ScanPending = ApSiteSurvey_by_wdev(pAd, nullptr, SCAN_WSC_ACTIVE, FALSE, &link.wdev);
}

// Switches the band to the channel of the network that the link joins for WPS by PIN. If the switch can't be queued,
// the next join request tries again.
void switch_to_wps_pin_channel(VSMP_ADAPTER *pAd, APCLI_ENTRY &link, u8 channel)
{
    constexpr u32 pin_join_after_switch = 39; // value of WscStatus
    if (switch_to_wps_channel(pAd, link, channel) != STATUS_OK)
        return;
    WSC_CTRL &wsc = link.WscControl;
    wsc.WscState = WSC_STATE_PBC_SCAN; // a scan for WPS by PIN has no state of its own
    wsc.WscStatus = pin_join_after_switch;
}

void ApCliCtrlJoinReqAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    const LinkOrClient who = find_link_or_client(pAd, Elem->Priv);
    LOG(LOG_CLIENT, LOG_TRACE, "(%s) Start Probe Req.\n", __func__);
    if (!who || who.client || ScanRunning(pAd))
        return;
    APCLI_ENTRY &link = *who.link;
    // A join would tune the radio to the link's channel, and the coexistence scan would miss neighbouring networks.
    if (pAd->bBssCoexScanning && !is_5g_channel(link.wdev.channel))
        return;
    const WSC_CTRL &wsc = link.WscControl;
    // With WPS by PIN, the network may be on any channel: a scan finds it, and the band switches to its channel.
    if (is_wps_window_open(wsc) && wsc.WscMode == WSC_PIN_MODE && wsc.WscSsid.SsidLength) {
        if (wsc.WscApCliScanMode && link.ScanPending)
            return;
        const BSS_ENTRY *network = find_wps_pin_network(pAd, link);
        if (!network)
            return scan_for_wps_pin_network_unless_paused(pAd, link);
        if (network->Channel != link.wdev.channel)
            return switch_to_wps_pin_channel(pAd, link, network->Channel);
    }
    who.conn->DownReason = APCLI_LINKDOWN_NONE;
    request_probe(pAd, who);
}

void ApCliCtrlProbeRspAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    const APCLI_RESULT result = join_result_of_message(Elem);
    const bool for_client = result.CliIdx != CLI_IDX_NONE; // true: a connected link has requested a new repeater client
    const LinkOrClient who = find_link_or_client(pAd, for_client ? REPT_PRIV_BASE + result.CliIdx : Elem->Priv);
    if (!who) {
        LOG(LOG_CLIENT, LOG_ERROR, "%s, wrong ifIndex:%d\n", __func__, Elem->Priv);
        return;
    }
    if (is_probe_result_outdated(who) ||
        (for_client && (who.conn->CtrlState != APCLI_LINK_IDLE || who.client->RemovalQueued)))
        return;
    if (result.Status != 0) {
        LOG(LOG_CLIENT, LOG_TRACE, "(%s) Probe respond fail.\n", __func__);
        end_join_and_try_next_candidate(pAd, who);
        return;
    }
    const JOIN_RECORD &aux = who.link->MlmeAux;
    LOG(LOG_CLIENT, LOG_TRACE, "%s():ProbeResp success. SSID=%s, Bssid=%pM\n", __func__,
        SSID_TEXT(aux.Ssid, aux.SsidLen).text, aux.Bssid);
    who.conn->AuthRetryCnt = 0;
    if (!who.client)
        who.link->ProbeReqCnt = 0;
    request_authentication(pAd, who, APCLI_LINK_AUTHENTICATING,
                           aux.AKMMap & (AKM_SHARED | AKM_WEPAUTO) ? ALG_SHARED : ALG_OPEN);
}

void ApCliCtrlJoinReqTimeoutAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    constexpr u16 windows_max = 8;
    const LinkOrClient who = find_link_or_client(pAd, Elem->Priv);
    LOG(LOG_CLIENT, LOG_TRACE, "(%s) Probe Req Timeout.\n", __func__);
    if (!who || who.client || is_probe_result_outdated(who))
        return;
    APCLI_ENTRY &link = *who.link;
    if (ScanRunning(pAd)) {
        link.CtrlState = APCLI_LINK_IDLE;
        return;
    }
    link.ProbeReqCnt++;
    LOG(LOG_CLIENT, LOG_TRACE, "(%s) Probe Req Timeout. ProbeReqCnt=%d\n", __func__, link.ProbeReqCnt);
    if (link.ProbeReqCnt < windows_max) {
        LOG(LOG_CLIENT, LOG_TRACE, "(%s) Retry Probe Req.\n", __func__);
        request_probe(pAd, who);
        return;
    }
    link.ProbeReqCnt = 0;
    clear_chosen_root_ap(who);
    end_join_and_try_next_candidate(pAd, who);
    // Scans only after the last candidate. Otherwise, the link would try the strongest candidate again and again.
    if (!link.ApCliAutoConnectRunning && (link.AutoConnectMode == 1 || link.ScanAgain))
        start_auto_connect_scan(pAd, link);
}

// --- authentication ----------------------------------------------------------------------------------------------
void ApCliCtrlAuthRspAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    const LinkOrClient who = find_link_or_client(pAd, Elem->Priv);
    if (!who)
        return;
    if (join_result_of_message(Elem).Status == 0) {
        LOG(LOG_CLIENT, LOG_TRACE, "(%s) Auth Rsp Success.\n", __func__);
        who.conn->AssocRetryCnt = 0;
        request_association(pAd, who);
    } else if (who.link->wdev.SecConfig.AuthMode & AKM_WEPAUTO) {
        LOG(LOG_CLIENT, LOG_TRACE, "(%s) Shared Auth Rsp Failure.\n", __func__);
        LOG(LOG_CLIENT, LOG_TRACE, "(%s) IN WEPAUTO Mode, Start Second Auth Req with OPEN.\n", __func__);
        request_authentication(pAd, who, APCLI_LINK_AUTH_RETRY, ALG_OPEN);
    } else {
        who.conn->AuthRetryCnt = 0;
        handle_root_ap_refusal(pAd, who);
    }
}

void ApCliCtrlAuth2RspAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    const LinkOrClient who = find_link_or_client(pAd, Elem->Priv);
    if (!who)
        return;
    if (join_result_of_message(Elem).Status == 0) {
        LOG(LOG_CLIENT, LOG_TRACE, "(%s) Auth2 Rsp Success.\n", __func__);
        who.conn->AssocRetryCnt = 0;
        request_association(pAd, who);
        return;
    }
    LOG(LOG_CLIENT, LOG_TRACE, "(%s) Apcli Auth Rsp Failure.\n", __func__);
    handle_root_ap_refusal(pAd, who);
}

// Authentication and association requests are sent again up to 5 times if the root access point doesn't answer.
constexpr u16 RETRIES_MAX = 5;

// Ends a join attempt after RETRIES_MAX retries. A link starts again with a search, and a repeater client is removed.
void end_join_after_retries(VSMP_ADAPTER *pAd, const LinkOrClient &who, u16 &count, const char *text,
                            const char *caller)
{
    if (who.client)
        LOG(LOG_CLIENT, LOG_TRACE, text, caller, who.client->CliIdx);
    count = 0;
    handle_root_ap_refusal(pAd, who);
}

// Sends the authentication request again with the same algorithm, or ends the join attempt after RETRIES_MAX retries.
// During the retries, the state stays the same: AUTHENTICATING, or AUTH_RETRY.
void ApCliCtrlAuthReqTimeoutAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    const LinkOrClient who = find_link_or_client(pAd, Elem->Priv);
    LOG(LOG_CLIENT, LOG_TRACE, "(%s) Auth Req Timeout.\n", __func__);
    if (!who)
        return;
    u16 &retries = who.conn->AuthRetryCnt;
    if (++retries > RETRIES_MAX)
        return end_join_after_retries(pAd, who, retries, "(%s) Rept CliIdx:%d Auth Req Timeout over 5 times.\n",
                                      __func__);
    LOG(LOG_CLIENT, LOG_TRACE, "(%s) Retry Auth Req.\n", __func__);
    request_authentication(pAd, who, who.conn->CtrlState, who.link->MlmeAux.Alg);
}

// --- association -------------------------------------------------------------------------------------------------
void ApCliCtrlAssocRspAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    const LinkOrClient who = find_link_or_client(pAd, Elem->Priv);
    if (!who)
        return;
    const u8 link = who.link->ifIndex;
    const u16 status = join_result_of_message(Elem).Status;
    // With STATUS_TRY_LATER, the root access point is still checking whether the old association is in use. This counts
    // as a refusal only after RETRIES_MAX such responses in a row.
    const bool must_try_again = status == STATUS_TRY_LATER && who.conn->TryLaterCnt < RETRIES_MAX;
    who.conn->TryLaterCnt = must_try_again ? u8(who.conn->TryLaterCnt + 1) : u8(0);
    if (status != 0) {
        LOG(LOG_CLIENT, LOG_TRACE, "(%s) apCliIf = %d, Receive Assoc Rsp Failure.\n", __func__, link);
    } else {
        LOG(LOG_CLIENT, LOG_TRACE, "(%s) apCliIf = %d, Receive Assoc Rsp Success.\n", __func__, link);
        if (ApCliLinkUp(pAd, who.Priv)) {
            who.conn->CtrlState = APCLI_LINK_CONNECTED;
            return;
        }
        LOG(LOG_CLIENT, LOG_ERROR, "(%s) apCliIf = %d, Insert Remote AP to MacTable failed.\n", __func__, link);
    }
    who.conn->bValid = FALSE;
    delete_reserved_root_ap_entry(pAd, who);
    if (must_try_again)
        who.conn->CtrlState = APCLI_LINK_IDLE;
    else
        handle_root_ap_refusal(pAd, who);
}

void ApCliCtrlAssocReqTimeoutAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    const LinkOrClient who = find_link_or_client(pAd, Elem->Priv);
    LOG(LOG_CLIENT, LOG_TRACE, "(%s) Assoc Req Timeout.\n", __func__);
    if (!who)
        return;
    u16 &retries = who.conn->AssocRetryCnt;
    if (++retries > RETRIES_MAX)
        return end_join_after_retries(pAd, who, retries, "(%s) Rept CliIdx:%d, Assoc Req Timeout over 5 times\n",
                                      __func__);
    LOG(LOG_CLIENT, LOG_TRACE, "(%s) Retry Association Req.\n", __func__);
    request_association(pAd, who);
}

// --- disconnecting the link or a repeater client -----------------------------------------------------------------
void ApCliCtrlDisconnectReqAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    const LinkOrClient who = find_link_or_client(pAd, Elem->Priv);
    LOG(LOG_CLIENT, LOG_TRACE, "(%s) MLME Request disconnect.\n", __func__);
    if (!who)
        return;
    if (who.client)
        LOG(LOG_CLIENT, LOG_TRACE, "(%s) 2. Before do ApCliLinkDown. ifIndex = %d, CliIdx = %d, bValid = %d\n",
            __func__, who.link->ifIndex, who.client->CliIdx, who.conn->bValid);
    else
        LOG(LOG_CLIENT, LOG_TRACE, "(%s) 2. Before do ApCliLinkDown. ifIndex = %d, bValid = %d\n", __func__,
            who.link->ifIndex, who.conn->bValid);
    end_connection(pAd, who, APCLI_LINKDOWN_GOT_DISCONNECT);
}

// Handles a disconnect request in the idle state. Does nothing for a link. A repeater client is removed, because it
// still occupies its slot in pRepeaterCliPool.
void end_unconnected_repeater_client(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    if (const LinkOrClient who = find_link_or_client(pAd, Elem->Priv); who && who.client)
        disconnect_and_remove_repeater_client(pAd, who, APCLI_LINKDOWN_GOT_DISCONNECT);
}

void ApCliCtrlDeAssocAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    const LinkOrClient who = find_link_or_client(pAd, Elem->Priv);
    LOG(LOG_CLIENT, LOG_TRACE, "(%s) MLME Request Disconnect.\n", __func__);
    if (!who)
        return;
    // Sends the disassociation of a repeater client here. The association machine would be too late: the client would
    // be gone before that machine handled the request.
    if (who.client) {
        send_deauth_or_disassoc_to_root_ap(pAd, who, FrameKind::Disassoc, REASON_SENDER_LEFT);
        disconnect_and_remove_repeater_client(pAd, who, APCLI_LINKDOWN_SEND_DEASSOC);
        return;
    }
    MLME_DISASSOC_REQ request;
    DisassocParmFill(pAd, &request, who.link->MlmeAux.Bssid, REASON_SENDER_LEFT);
    const bool asked = MlmeEnqueue(pAd, APCLI_ASSOC_STATE_MACHINE, APCLI_ASSOC_MSG_MLME_DISASSOC_REQ, sizeof request,
                                   &request, who.Priv);
    end_link_and_repeater_clients(pAd, who, APCLI_LINKDOWN_SEND_DEASSOC);
    if (asked)
        who.conn->CtrlState = APCLI_LINK_DISASSOCIATING;
}

// Ends the connection after the association machine has handled a request for a disassociation. Such a request also
// comes from an SA query that the root access point has left unanswered.
void ApCliCtrlDeAssocRspAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    const LinkOrClient who = find_link_or_client(pAd, Elem->Priv);
    if (!who)
        return;
    LOG(LOG_CLIENT, LOG_TRACE,
        join_result_of_message(Elem).Status == 0 ? "(%s) Receive DeAssoc Rsp Success.\n"
                                                 : "(%s) Receive DeAssoc Rsp Failure.\n",
        __func__);
    end_connection(pAd, who, APCLI_LINKDOWN_RECV_DEASSOC_RSP);
}

void ApCliCtrlDeAuthAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    const LinkOrClient who = find_link_or_client(pAd, Elem->Priv);
    LOG(LOG_CLIENT, LOG_TRACE, "(%s) MLME Request Disconnect.\n", __func__);
    if (!who)
        return;
    send_deauth_or_disassoc_to_root_ap(pAd, who, FrameKind::Deauth, REASON_LEAVING);
    end_connection(pAd, who, APCLI_LINKDOWN_SEND_DEAUTH);
    // True: the root access point has not completed the handshake.
    if (who.conn->DownSubReason == APCLI_DISCONNECT_SUB_APCLI_CONNECT_TOO_LONG)
        end_join_and_try_next_candidate(pAd, who);
}

// --- the root access point disconnects ---------------------------------------------------------------------------
void ApCliCtrlPeerDeAssocReqAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    const LinkOrClient who = find_link_or_client(pAd, Elem->Priv);
    LOG(LOG_CLIENT, LOG_TRACE, "(%s) Peer DeAssoc Req.\n", __func__);
    if (!who)
        return;
    const bool was_in = is_authorized(pAd, *who.link);
    end_connection(pAd, who, APCLI_LINKDOWN_RECV_DEASSOC);
    if (!who.client && !was_in)
        end_join_and_try_next_candidate(pAd, who);
}

// --- TKIP: reports of MIC failures -------------------------------------------------------------------------------
void increment_replay_counter(u8 (&counter)[8])
{
    for (u32 i = sizeof counter; i > 0 && ++counter[i - 1] == 0; i--)
        continue;
}

void ApCliWpaMicFailureReportFrame(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    constexpr u8 eapol_version = 1, type_key = 3;
    constexpr u16 version_sha1 = 2, version_md5 = 1;
    constexpr u32 kck_len = 16;
    LOG(LOG_CLIENT, LOG_TRACE, "%s ----->\n", __func__);
    const LinkOrClient who = find_link_or_client(pAd, Elem->Priv);
    if (!who || who.client)
        return;
    MAC_TABLE_ENTRY *root = root_ap_of(pAd, *who.link);
    if (!root || root->EntryType != ENTRY_TYPE_APCLI_ROOT) {
        LOG(LOG_CLIENT, LOG_ERROR, "(%s) pMacEntry is not ApCli Entry\n", __func__);
        return;
    }
    const bool sha1 = root->SecConfig.PairwiseCipher & CIPHER_CCMP128;
    const bool unicast = Elem->MsgLen && Elem->Msg[0] == 1;
    EapolKey frame;
    os_zero_mem(&frame, sizeof frame);
    frame.Version = eapol_version;
    frame.Type = type_key;
    frame.BodyLen = sizeof frame - 4;
    frame.Descriptor = EAPOL_KEY_DESC_WPA;
    frame.KeyInfo = u16((sha1 ? version_sha1 : version_md5) | (unicast ? KEY_INFO_PAIRWISE : 0) | KEY_INFO_MIC |
                        KEY_INFO_ERROR | KEY_INFO_REQUEST);
    os_move_mem(frame.ReplayCounter, who.link->ReplayCounter, sizeof frame.ReplayCounter);
    increment_replay_counter(who.link->ReplayCounter);
    u8 mic[sizeof frame.Mic];
    (sha1 ? VS_HMAC_SHA1 : VS_HMAC_MD5)(root->SecConfig.PTK, kck_len, &frame, sizeof frame, mic, sizeof mic);
    os_move_mem(frame.Mic, mic, sizeof mic);

    struct {
        u8 to[ADDR_LEN], from[ADDR_LEN];
        be16 type;
    } header{.type = u16(ETHER_EAPOL)};
    os_move_mem(header.to, root->Addr, ADDR_LEN);
    os_move_mem(header.from, who.link->wdev.if_addr, ADDR_LEN);
    VSMPToWirelessSta(pAd, root, header.to, sizeof header, &frame.Version, sizeof frame, FALSE);
    LOG(LOG_CLIENT, LOG_TRACE, "%s <-----\n", __func__);
}

constexpr StateMachineRow kRows[] = {
    {APCLI_LINK_IDLE, APCLI_CTRL_MSG_JOIN_REQ, ApCliCtrlJoinReqAction},
    {APCLI_LINK_IDLE, APCLI_CTRL_MSG_DISCONNECT_REQ, end_unconnected_repeater_client},
    {APCLI_LINK_PROBING, APCLI_CTRL_MSG_PROBE_RSP, ApCliCtrlProbeRspAction},
    {APCLI_LINK_PROBING, APCLI_CTRL_MSG_JOIN_REQ_TIMEOUT, ApCliCtrlJoinReqTimeoutAction},
    {APCLI_LINK_PROBING, APCLI_CTRL_MSG_DISCONNECT_REQ, ApCliCtrlDisconnectReqAction},
    {APCLI_LINK_AUTHENTICATING, APCLI_CTRL_MSG_AUTH_RSP, ApCliCtrlAuthRspAction},
    {APCLI_LINK_AUTHENTICATING, APCLI_CTRL_MSG_AUTH_REQ_TIMEOUT, ApCliCtrlAuthReqTimeoutAction},
    {APCLI_LINK_AUTHENTICATING, APCLI_CTRL_MSG_DISCONNECT_REQ, ApCliCtrlDisconnectReqAction},
    {APCLI_LINK_AUTHENTICATING, APCLI_CTRL_MSG_PEER_DEASSOC_REQ, ApCliCtrlPeerDeAssocReqAction},
    {APCLI_LINK_AUTH_RETRY, APCLI_CTRL_MSG_AUTH_RSP, ApCliCtrlAuth2RspAction},
    {APCLI_LINK_AUTH_RETRY, APCLI_CTRL_MSG_AUTH_REQ_TIMEOUT, ApCliCtrlAuthReqTimeoutAction},
    {APCLI_LINK_AUTH_RETRY, APCLI_CTRL_MSG_DISCONNECT_REQ, ApCliCtrlDisconnectReqAction},
    {APCLI_LINK_AUTH_RETRY, APCLI_CTRL_MSG_PEER_DEASSOC_REQ, ApCliCtrlPeerDeAssocReqAction},
    {APCLI_LINK_ASSOCIATING, APCLI_CTRL_MSG_ASSOC_RSP, ApCliCtrlAssocRspAction},
    {APCLI_LINK_ASSOCIATING, APCLI_CTRL_MSG_ASSOC_REQ_TIMEOUT, ApCliCtrlAssocReqTimeoutAction},
    {APCLI_LINK_ASSOCIATING, APCLI_CTRL_MSG_DISCONNECT_REQ, ApCliCtrlDeAssocAction},
    {APCLI_LINK_ASSOCIATING, APCLI_CTRL_MSG_PEER_DEASSOC_REQ, ApCliCtrlPeerDeAssocReqAction},
    {APCLI_LINK_DISASSOCIATING, APCLI_CTRL_MSG_DEASSOC_RSP, ApCliCtrlDeAssocRspAction},
    {APCLI_LINK_CONNECTED, APCLI_CTRL_MSG_DISCONNECT_REQ, ApCliCtrlDeAuthAction},
    {APCLI_LINK_CONNECTED, APCLI_CTRL_MSG_DEASSOC_RSP, ApCliCtrlDeAssocRspAction},
    {APCLI_LINK_CONNECTED, APCLI_CTRL_MSG_PEER_DEASSOC_REQ, ApCliCtrlPeerDeAssocReqAction},
    {APCLI_LINK_CONNECTED, APCLI_CTRL_MSG_REPT_CONNECT_REQ, ApCliCtrlProbeRspAction},
    {APCLI_LINK_CONNECTED, APCLI_CTRL_MSG_MIC_FAILURE_REPORT, ApCliWpaMicFailureReportFrame},
};

} // namespace

void queue_link_ctrl_message(VSMP_ADAPTER *pAd, const LinkOrClient &who, u32 msg)
{
    MlmeEnqueue(pAd, APCLI_CTRL_STATE_MACHINE, msg, 0, nullptr, who.Priv);
}

void queue_link_ctrl_message(VSMP_ADAPTER *pAd, const LinkOrClient &who, u32 msg, u16 status)
{
    const APCLI_RESULT result{.Status = status, .ifIndex = who.link->ifIndex, .CliIdx = who.cli_idx()};
    MlmeEnqueue(pAd, APCLI_CTRL_STATE_MACHINE, msg, sizeof result, &result, who.Priv);
}

// Initializes the control machine, and sets all links to idle: the card may have been closed while a link was joining.
void ApCliCtrlStateMachineInit(VSMP_ADAPTER *pAd, STATE_MACHINE *machine, STATE_MACHINE_FUNC *table)
{
    init_state_machine(machine, table, APCLI_LINK_STATE_NUM, APCLI_CTRL_MSG_NUM, kRows);
    pAd->ApCfg.ApCliUpCount = 0;
    for (APCLI_ENTRY &link : pAd->ApCfg.ApCliTab) {
        link.CtrlState = link.SyncState = link.AuthState = link.AssocState = 0;
        link.bValid = link.RootWcid = link.pre_entry_alloc = link.Holds = 0;
        link.AuthRetryCnt = link.AssocRetryCnt = link.TryLaterCnt = link.ProbeReqCnt = 0;
        link.DownReason = link.DownSubReason = 0;
        if (is_auto_connect_scanning(link))
            link.Enable = 1;
        link.ApCliAutoConnectRunning = link.ScanPending = link.ScanAgain = link.CsaChannel = link.PeerExist = 0;
    }
}
