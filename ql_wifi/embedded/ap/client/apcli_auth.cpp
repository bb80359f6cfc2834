// The authentication machine: authenticates a client link or repeater client at the root access point, by open system
// or with a shared WEP key.
#include "ql_wifi/embedded/ap/client/ap_apcli_machines.h"
#include "ql_wifi/embedded/ap/client/apcli_frame.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/frames/sanity.h"
#include "ql_wifi/embedded/common/tasks/mlme.h"
#include "ql_wifi/embedded/common/tasks/state_machine.h"
#include "ql_wifi/embedded/security/crypto/crypt_wep_tkip.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/timer.h"

namespace {

constexpr u32 RESPONSE_TIMEOUT_MS = 300;

void finish_authentication_attempt(VSMP_ADAPTER *pAd, const LinkOrClient &who, u16 status)
{
    who.conn->AuthState = APCLI_AUTH_ST_IDLE;
    queue_link_ctrl_message(pAd, who, APCLI_CTRL_MSG_AUTH_RSP, status);
}

void enter_auth_wait_state(const LinkOrClient &who, u32 state)
{
    VSMPModTimer(&who.conn->AuthTimer, RESPONSE_TIMEOUT_MS);
    who.conn->AuthState = state;
}

// --- the authentication request ----------------------------------------------------------------------------------
void ApCliMlmeAuthReqAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    const LinkOrClient who = find_link_or_client(pAd, Elem->Priv);
    if (!who)
        return;
    AUTH_REQ request;
    if (!MlmeAuthReqSanity(pAd, Elem->Msg, Elem->MsgLen, &request)) {
        LOG(LOG_CLIENT, LOG_ERROR, "APCLI AUTH - MlmeAuthReqAction() sanity check failed. BUG!!!!!\n");
        finish_authentication_attempt(pAd, who, MLME_STATUS_SANITY_FAIL);
        return;
    }
    VSMPCancelTimer(&who.conn->AuthTimer, nullptr);
    who.link->MlmeAux.Alg = request.Alg;
    ClientFrame frame(pAd, who, FrameKind::Auth, request.Addr, who.link->MlmeAux.Bssid);
    if (!frame) {
        LOG(LOG_CLIENT, LOG_ERROR, "APCLI AUTH - MlmeAuthReqAction() allocate memory failed\n");
        finish_authentication_attempt(pAd, who, MLME_STATUS_NO_RESOURCE);
        return;
    }
    LOG(LOG_CLIENT, LOG_TRACE, "APCLI AUTH - Send AUTH request seq#1 (Alg=%d)...\n", request.Alg);
    for (const u16 number : {request.Alg, u16(1), u16(0)}) // algorithm, transaction sequence number, status code
        frame.add(le16(number));
    frame.send();
    enter_auth_wait_state(who, APCLI_AUTH_ST_WAIT_SEQ2);
}

// --- responses of the root access point --------------------------------------------------------------------------
bool is_from_root_ap(const LinkOrClient &who, const u8 *sender)
{
    return os_equal_mem(sender, who.link->MlmeAux.Bssid, ADDR_LEN);
}

// Builds the third message of a shared-key authentication: the challenge, encrypted with the link's WEP key. False: the
// link has no key.
bool build_challenge_response(const LinkOrClient &who, const PEER_AUTH &auth, ClientFrame &frame)
{
    struct {
        le16 alg, sequence, status;
        u8 id, len, challenge[sizeof auth.Challenge];
        u8 icv[WEP_ICV_LEN];
    } body{.alg = auth.Alg, .sequence = 3, .status = 0, .id = IE_CHALLENGE, .len = sizeof auth.Challenge};
    os_move_mem(body.challenge, auth.Challenge, sizeof body.challenge);

    SEC_CONFIG &sec = who.link->wdev.SecConfig;
    const u8 key_id = sec.DefaultKeyId & 3;
    u8 *iv = sec.WepIv[key_id]; // incremented for each frame: a repeated IV would reveal the key stream
    for (u32 i = 0; i < WEP_IV_LEN && ++iv[i] == 0; i++)
        continue;
    u8 iv_header[WEP_IV_HDR_LEN];
    VSMPConstructWEPIVHdr(key_id, iv, iv_header);
    if (!VSMPSoftEncryptWEP(iv, &sec.WepKey[key_id], body.alg.byte, sizeof body - WEP_ICV_LEN))
        return false;
    frame.header()->fc1 |= FC1_PROTECTED;
    frame.add(iv_header, sizeof iv_header);
    frame.add(body.alg.byte, sizeof body);
    return true;
}

void ApCliPeerAuthRspAtSeq2Action(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    const LinkOrClient who = find_link_or_client(pAd, Elem->Priv);
    PEER_AUTH auth;
    if (!who)
        return;
    if (!PeerAuthSanity(pAd, Elem->Msg, Elem->MsgLen, &auth)) {
        LOG(LOG_CLIENT, LOG_ERROR, "APCLI AUTH - PeerAuthSanity() sanity check fail\n");
        return;
    }
    if (!is_from_root_ap(who, auth.Addr2) || auth.Seq != 2)
        return;
    LOG(LOG_CLIENT, LOG_TRACE,
        who.client ? "AUTH - Repeater Cli Receive AUTH_RSP seq#2 to me (Alg=%d, Status=%d)\n"
                   : "APCLI AUTH - Receive AUTH_RSP seq#2 to me (Alg=%d, Status=%d)\n",
        auth.Alg, auth.Status);
    VSMPCancelTimer(&who.conn->AuthTimer, nullptr);
    // An open-system response contains no challenge text. It may come although MlmeAux.Alg is ALG_SHARED, because
    // another repeater client of the link has sent its request meanwhile. A challenge that nobody has asked for is not
    // encrypted: the result would reveal key stream.
    if (auth.Status != 0 || auth.Alg == ALG_OPEN || who.link->MlmeAux.Alg == ALG_OPEN) {
        finish_authentication_attempt(pAd, who, auth.Status);
        return;
    }
    ClientFrame frame(pAd, who, FrameKind::Auth, auth.Addr2, who.link->MlmeAux.Bssid);
    if (!frame) {
        LOG(LOG_CLIENT, LOG_ERROR, "AUTH - ApCliPeerAuthRspAtSeq2Action allocate memory fail\n");
        finish_authentication_attempt(pAd, who, MLME_STATUS_NO_RESOURCE);
        return;
    }
    LOG(LOG_CLIENT, LOG_TRACE,
        who.client ? "AUTH - Repeater Cli Send AUTH request seq#3...\n" : "AUTH - Send AUTH request seq#3...\n");
    if (!build_challenge_response(who, auth, frame)) {
        finish_authentication_attempt(pAd, who, MLME_STATUS_NO_RESOURCE);
        return;
    }
    frame.send();
    enter_auth_wait_state(who, APCLI_AUTH_ST_WAIT_SEQ4);
}

void ApCliPeerAuthRspAtSeq4Action(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    const LinkOrClient who = find_link_or_client(pAd, Elem->Priv);
    PEER_AUTH auth;
    if (!who)
        return;
    if (!PeerAuthSanity(pAd, Elem->Msg, Elem->MsgLen, &auth)) {
        LOG(LOG_CLIENT, LOG_ERROR, "APCLI - PeerAuthRspAtSeq4Action() sanity check fail\n");
        return;
    }
    if (!is_from_root_ap(who, auth.Addr2) || auth.Seq != 4)
        return;
    LOG(LOG_CLIENT, LOG_TRACE,
        who.client ? "AUTH - Repeater Cli Receive AUTH_RSP seq#4 to me\n"
                   : "APCLI AUTH - Receive AUTH_RSP seq#4 to me\n");
    VSMPCancelTimer(&who.conn->AuthTimer, nullptr);
    finish_authentication_attempt(pAd, who, auth.Status);
}

void ApCliAuthTimeoutAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    const LinkOrClient who = find_link_or_client(pAd, Elem->Priv);
    if (!who)
        return;
    LOG(LOG_CLIENT, LOG_TRACE, "APCLI AUTH - AuthTimeoutAction\n");
    who.conn->AuthState = APCLI_AUTH_ST_IDLE;
    queue_link_ctrl_message(pAd, who, APCLI_CTRL_MSG_AUTH_REQ_TIMEOUT);
}

void ApCliInvalidStateWhenAuth(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    const LinkOrClient who = find_link_or_client(pAd, Elem->Priv);
    if (!who)
        return;
    LOG(LOG_CLIENT, LOG_TRACE, "APCLI AUTH - InvalidStateWhenAuth (state=%ld), reset AUTH state machine\n",
        who.conn->AuthState);
    finish_authentication_attempt(pAd, who, MLME_STATUS_REJECTED);
}

// --- deauthentication --------------------------------------------------------------------------------------------
void ApCliMlmeDeauthReqAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    const LinkOrClient who = find_link_or_client(pAd, Elem->Priv);
    MLME_DISASSOC_REQ request; // a deauthentication request has the same format
    if (!who || Elem->MsgLen < sizeof request)
        return;
    os_move_mem(&request, Elem->Msg, sizeof request);
    LOG(LOG_CLIENT, LOG_TRACE, "APCLI AUTH - ApCliMlmeAuthReqAction (state=%ld), reset AUTH state machine\n",
        who.conn->AuthState);
    who.conn->AuthState = APCLI_AUTH_ST_IDLE;
    LOG(LOG_CLIENT, LOG_TRACE, "AUTH - Send DE-AUTH request (Reason=%d)...\n", request.Reason);
    send_deauth_or_disassoc_frame(pAd,
                                  {FrameKind::Deauth, request.Addr, {who.own_addr(), request.Addr}, request.Reason, 0});
}

void ApCliPeerDeauthAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    const LinkOrClient who = find_link_or_client(pAd, Elem->Priv);
    PEER_DEAUTH deauth;
    if (!who)
        return;
    if (!PeerDeauthSanity(pAd, Elem->Msg, Elem->MsgLen, &deauth)) {
        LOG(LOG_CLIENT, LOG_ERROR, "APCLI AUTH_RSP - ApCliPeerDeauthAction() sanity check fail\n");
        return;
    }
    if (!is_from_root_ap(who, deauth.Addr2))
        return;
    LOG(LOG_CLIENT, LOG_TRACE, "APCLI AUTH_RSP - receive DE-AUTH from our AP\n");
    who.conn->AuthState = APCLI_AUTH_ST_IDLE;
    who.conn->DownSubReason = deauth.Reason;
    queue_link_ctrl_message(pAd, who, APCLI_CTRL_MSG_PEER_DEASSOC_REQ);
}

void queue_link_auth_timeout(void *, void *context, void *, void *)
{
    const auto *link = static_cast<APCLI_ENTRY *>(context);
    LOG(LOG_CLIENT, LOG_TRACE, "%s():AuthTimeout\n", "ApCliAuthTimeout");
    MlmeEnqueue(link->pAd, APCLI_AUTH_STATE_MACHINE, APCLI_AUTH_MSG_AUTH_TIMEOUT, 0, nullptr, link->ifIndex);
    MlmeWakeUp(link->pAd);
}

constexpr StateMachineRow kRows[] = {
    {ANY_STATE, APCLI_AUTH_MSG_MLME_DEAUTH_REQ, ApCliMlmeDeauthReqAction},
    {ANY_STATE, APCLI_AUTH_MSG_PEER_DEAUTH, ApCliPeerDeauthAction},
    {APCLI_AUTH_ST_IDLE, APCLI_AUTH_MSG_MLME_AUTH_REQ, ApCliMlmeAuthReqAction},
    {APCLI_AUTH_ST_WAIT_SEQ2, APCLI_AUTH_MSG_MLME_AUTH_REQ, ApCliInvalidStateWhenAuth},
    {APCLI_AUTH_ST_WAIT_SEQ2, APCLI_AUTH_MSG_PEER_AUTH_RSP, ApCliPeerAuthRspAtSeq2Action},
    {APCLI_AUTH_ST_WAIT_SEQ2, APCLI_AUTH_MSG_AUTH_TIMEOUT, ApCliAuthTimeoutAction},
    {APCLI_AUTH_ST_WAIT_SEQ4, APCLI_AUTH_MSG_MLME_AUTH_REQ, ApCliInvalidStateWhenAuth},
    {APCLI_AUTH_ST_WAIT_SEQ4, APCLI_AUTH_MSG_PEER_AUTH_RSP, ApCliPeerAuthRspAtSeq4Action},
    {APCLI_AUTH_ST_WAIT_SEQ4, APCLI_AUTH_MSG_AUTH_TIMEOUT, ApCliAuthTimeoutAction},
};

} // namespace

void ApCliAuthStateMachineInit(VSMP_ADAPTER *pAd, STATE_MACHINE *machine, STATE_MACHINE_FUNC *table)
{
    init_state_machine(machine, table, APCLI_AUTH_ST_NUM, APCLI_AUTH_MSG_NUM, kRows);
    for (APCLI_ENTRY &link : pAd->ApCfg.ApCliTab)
        VSMPInitTimer(pAd, &link.AuthTimer, vsmp_timer_callback<queue_link_auth_timeout>, &link, FALSE);
}
