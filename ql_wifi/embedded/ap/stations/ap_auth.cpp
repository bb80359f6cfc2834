#include "ql_wifi/embedded/ap/stations/ap_auth.h"

#include "ql_wifi/embedded/ap/ap.h"
#include "ql_wifi/embedded/ap/radar/ap_dfs.h"
#include "ql_wifi/embedded/ap/stations/ap_acl.h"
#include "ql_wifi/embedded/ap/stations/ap_dot1x.h"
#include "ql_wifi/embedded/common/block_ack/ba_action.h"
#include "ql_wifi/embedded/common/frames/elements.h"
#include "ql_wifi/embedded/common/frames/frame_view.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/frames/mgmt_frame.h"
#include "ql_wifi/embedded/common/tasks/state_machine.h"
#include "ql_wifi/embedded/common/transmit/mgmt_tx.h"
#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/embedded/mgmt/disconnect_station.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/embedded/security/pmf.h"
#include "ql_wifi/embedded/security/random_byte.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/hw_ctrl/resources/wdev_list.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/mac_address.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/records/adapter.h"

namespace {

enum : u32 { AUTH_STATE_OPEN_DONE = 1, AUTH_STATE_SHARED_DONE = 2, AUTH_STATE_CHALLENGE_SENT = 3 };
constexpr u8 FC1_PROTECTED = 0x40;
constexpr u32 AUTH_LEN = 30, CHALLENGE_AT = 32, DEAUTH_LEN = 26;

struct AuthFrame {
    const u8 *Addr1, *Addr2;
    u16 alg, seq, status;
    const u8 *challenge; // the challenge text in the frame; null: the frame has none
};

struct AuthBody {
    le16 alg, seq, status;
};
WIRE_SIZE(AuthBody, 6);

struct ChallengeElement {
    u8 id, length;
    u8 text[128];
};
WIRE_SIZE(ChallengeElement, 130);

FrameView frame_of(const MLME_QUEUE_ELEM *Elem)
{
    return {std::span(Elem->Msg).first(Elem->MsgLen < sizeof Elem->Msg ? Elem->MsgLen : sizeof Elem->Msg)};
}

bool APPeerAuthSanity(const MLME_QUEUE_ELEM *Elem, AuthFrame *auth)
{
    const FrameView frame = frame_of(Elem);
    if (!frame.has(AUTH_LEN))
        return false;
    *auth = {&frame.left[4], &frame.left[10], frame.get_le16(24), frame.get_le16(26), frame.get_le16(28), nullptr};
    if (auth->alg != ALG_OPEN && auth->alg != ALG_SHARED) {
        LOG(LOG_SEC, LOG_TRACE, "%s(): fail - wrong algorithm (=%d)\n", __func__, auth->alg);
        return false;
    }
    const u16 last = auth->alg == ALG_OPEN ? 2 : 4;
    if (auth->seq < 1 || auth->seq > last) {
        LOG(LOG_SEC, LOG_TRACE, "%s(): fail - wrong Seg# (=%d)\n", __func__, auth->seq);
        return false;
    }
    if (auth->alg == ALG_SHARED && (auth->seq == 2 || auth->seq == 3)) {
        if (!frame.has(CHALLENGE_AT + sizeof(ChallengeElement::text)))
            return false;
        auth->challenge = &frame.left[CHALLENGE_AT];
    }
    return true;
}

void APPeerAuthSimpleRspGenAndSend(VSMP_ADAPTER *pAd, const u8 *own, const u8 *peer, u16 alg, u16 seq, u16 status)
{
    if (status == 0)
        LOG(LOG_SEC, LOG_TRACE, "AUTH_RSP - Send AUTH response (SUCCESS)...\n");
    else
        LOG(LOG_SEC, LOG_TRACE, "AUTH_RSP - Peer AUTH fail (Status = %d)...\n", status);
    struct {
        FrameHeader header;
        AuthBody body;
    } frame{.body = {alg, seq, status}};
    MgtMacHeaderInit(pAd, &frame.header, FrameKind::Auth, FALSE, peer, own, own);
    MiniportMMRequest(pAd, 0, &frame, sizeof frame);
}

bool is_bridge_address(const u8 *addr)
{
    BhOff guard; // keeps the list of network devices unchanged
    for (NetDevice *dev = netdev_next(nullptr); dev; dev = netdev_next(dev))
        if (is_bridge(dev) && os_equal_mem(dev->dev_addr, addr, ADDR_LEN))
            return true;
    return false;
}

// False for these addresses:
// - a group address, because our authentication response would reach all stations
// - the address of zeros, which means "no station" in records of the driver
// - the address of one of the driver's own interfaces or of a bridge, because the station would receive the frames that
//   others send to the router. The address of another network device is allowed: many routers give their WAN port the
//   address of the owner's PC.
bool can_be_station(VSMP_ADAPTER *pAd, const u8 *addr)
{
    return !(addr[0] & 1) && !is_zero_addr(addr) && !WdevSearchByAddress(pAd, addr) && !is_bridge_address(addr);
}

// Returns the BSS with this address. Null: there is none, and the reason was logged.
MBSS_ENTRY *find_bss(VSMP_ADAPTER *pAd, const u8 *bssid)
{
    const u32 apidx = get_apidx_by_addr(pAd, bssid);
    if (apidx >= pAd->ApCfg.BssidNum) {
        LOG(LOG_SEC, LOG_TRACE, "AUTH - Bssid not found\n");
        return nullptr;
    }
    if (apidx >= MAX_MBSSID_NUM) {
        LOG(LOG_SEC, LOG_TRACE, "Index out of bound\n");
        return nullptr;
    }
    return &pAd->ApCfg.MBSSID[apidx];
}

bool is_net_device_up(const WDEV &wdev)
{
    if (wdev.if_dev && VsmpOSNetDevIsUp(wdev.if_dev))
        return true;
    LOG(LOG_SEC, LOG_TRACE, "AUTH - Bssid IF didn't up yet.\n");
    return false;
}

void log_received_auth(const MBSS_ENTRY *mbss, const AuthFrame &auth, u8 wcid)
{
    LOG(LOG_SEC, LOG_TRACE, "AUTH - MBSS(%d), Rcv AUTH seq#%d, Alg=%d, Status=%d from [wcid=%d]%pM\n",
        mbss->wdev.func_idx, auth.seq, auth.alg, auth.status, wcid, auth.Addr2);
}

// Handles an authentication frame from a station that already has an entry. If the frame is for the same BSS, the
// station keeps its entry, but its block-ack sessions end. If it is for another BSS, the entry is deleted, and the
// function returns null.
MAC_TABLE_ENTRY *reset_or_delete_known_station(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *pEntry, const AuthFrame &auth)
{
    if (os_equal_mem(auth.Addr1, pAd->ApCfg.MBSSID[pEntry->func_tb_idx].wdev.bssid, ADDR_LEN)) {
        BASessionTearDownALL(pAd, pEntry->wcid);
        if (pAd->vow_cfg.vow_watf_en) // a command may have changed the airtime share since the entry was created
            MacTableSetAirtimeShare(pAd, pEntry);
        return pEntry;
    }
    MacTableDeleteEntry(pAd, pEntry->wcid, pEntry->Addr);
    LOG(LOG_SEC, LOG_WARN, "AUTH - Bssid does not match\n");
    return nullptr;
}

void refuse_auth_and_delete_if_unprotected(VSMP_ADAPTER *pAd, const AuthFrame &auth, MAC_TABLE_ENTRY *pEntry,
                                           u16 status)
{
    APPeerAuthSimpleRspGenAndSend(pAd, auth.Addr1, auth.Addr2, auth.alg, auth.seq + 1, status);
    if (pEntry && !is_pmf_active(pAd, pEntry)) // an unprotected frame must not end a protected association
        MacTableDeleteEntry(pAd, pEntry->wcid, pEntry->Addr);
}

bool is_auth_admitted_by_acl_or_wps(VSMP_ADAPTER *pAd, const MBSS_ENTRY *mbss, const u8 *addr)
{
    const WSC_CTRL &wsc = mbss->WscControl;
    const bool wps_is_active = wsc.WscConfMode && wsc.bEnableWpsV2 && wsc.bWpsEnable;
    if (wps_is_active && mbss->AccessControlList.Policy == ACL_POLICY_ONLY_LISTED)
        return true;
    return ApCheckAccessControlList(pAd, addr, u8(mbss->wdev.func_idx));
}

void send_challenge(VSMP_ADAPTER *pAd, MBSS_ENTRY *mbss, MAC_TABLE_ENTRY *pEntry, const AuthFrame &auth)
{
    pEntry->AuthState = AUTH_STATE_CHALLENGE_SENT;
    pEntry->Sst = SST_NOT_AUTH;

    for (u8 &byte : pEntry->Challenge)
        byte = RandomByte(pAd);

    LOG(LOG_SEC, LOG_TRACE, "AUTH - Send AUTH seq#2 (Challenge)\n");
    struct {
        FrameHeader header;
        AuthBody body;
        ChallengeElement element;
    } frame{.body = {ALG_SHARED, u16(auth.seq + 1), 0},
            .element = {.id = IE_CHALLENGE, .length = sizeof ChallengeElement::text}};
    os_move_mem(frame.element.text, pEntry->Challenge, sizeof frame.element.text);
    MgtMacHeaderInit(pAd, &frame.header, FrameKind::Auth, FALSE, auth.Addr2, mbss->wdev.bssid, mbss->wdev.bssid);
    MiniportMMRequest(pAd, 0, &frame, sizeof frame);
}

void APPeerAuthSeq1Action(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    if (pAd->ApCfg.CmAssocBlocked == 1) {
        LOG(LOG_SEC, LOG_TRACE, "Disallow new Association\n");
        return;
    }
    AuthFrame auth;
    if (!APPeerAuthSanity(Elem, &auth) || !can_be_station(pAd, auth.Addr2))
        return;
    MBSS_ENTRY *mbss = find_bss(pAd, auth.Addr1);
    if (!mbss)
        return;
    WDEV *wdev = &mbss->wdev;
    ASSERT_TEXT(mbss == &pAd->ApCfg.MBSSID[u8(wdev->func_idx)], "wdev->func_idx == apidx");
    if (!wdev->bss_ready) {
        LOG(LOG_SEC, LOG_ERROR, "AP is not ready, disallow new Association\n");
        return;
    }
    if (!is_net_device_up(*wdev))
        return;

    MAC_TABLE_ENTRY *pEntry = MacTableLookup(pAd, auth.Addr2);
    if (pEntry && pEntry->EntryType != ENTRY_TYPE_STA_CLIENT)
        return; // the address belongs to a root access point: this frame must not end the client link
    const bool keeps_association = pEntry && is_pmf_active(pAd, pEntry);
    if (pEntry && !keeps_association)
        pEntry = reset_or_delete_known_station(pAd, pEntry, auth);
    log_received_auth(mbss, auth, pEntry ? pEntry->wcid : Elem->Wcid);

    if (!is_auth_admitted_by_acl_or_wps(pAd, mbss, auth.Addr2)) {
        ASSERT_TEXT(auth.seq == 1, "auth_info.auth_seq == 1");
        ASSERT_TEXT(pEntry == nullptr, "pEntry == NULL");
        refuse_auth_and_delete_if_unprotected(pAd, auth, pEntry, STATUS_UNSPECIFIED);
        LOG(LOG_SEC, LOG_TRACE, "Failed in ACL checking => send an AUTH seq#2 with Status code = %d\n",
            STATUS_UNSPECIFIED);
        return;
    }

    const u32 modes = wdev->SecConfig.AuthMode;
    const bool by_challenge = auth.alg == ALG_SHARED && modes & (AKM_SHARED | AKM_WEPAUTO);
    const bool open = auth.alg == ALG_OPEN && !(modes & AKM_SHARED);
    if (!by_challenge && !open) {
        refuse_auth_and_delete_if_unprotected(pAd, auth, pEntry, STATUS_ALG_NOT_SUPPORTED);
        LOG(LOG_SEC, LOG_TRACE, "AUTH - Alg=%d, Seq=%d\n", auth.alg, auth.seq);
        return;
    }
    if (!pEntry)
        pEntry = MacTableInsertEntry(pAd, auth.Addr2, wdev, ENTRY_TYPE_STA_CLIENT);
    if (!pEntry)
        return;
    pEntry->IdleSeconds = keeps_association ? pEntry->IdleSeconds : 0; // the time limit for the association begins now
    if (by_challenge) {
        if (keeps_association)
            // If the station doesn't respond to the SA query, its entry is deleted, and it may authenticate again.
            PMF_MlmeSAQueryReq(pAd, pEntry);
        else
            send_challenge(pAd, mbss, pEntry, auth);
        return;
    }
    if (!keeps_association) {
        pEntry->AuthState = AUTH_STATE_OPEN_DONE;
        pEntry->Sst = SST_AUTH;
    }
    APPeerAuthSimpleRspGenAndSend(pAd, auth.Addr1, auth.Addr2, auth.alg, auth.seq + 1, 0);
}

void copy_bss_security(SEC_CONFIG *of, const SEC_CONFIG &from)
{
    of->AuthMode = from.AuthMode;
    of->PairwiseCipher = from.PairwiseCipher;
    of->GroupCipher = from.GroupCipher;
    of->DefaultKeyId = from.DefaultKeyId;
    os_move_mem(of->WepKey, from.WepKey, sizeof of->WepKey);
}

void APPeerAuthSeq3Action(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    AuthFrame auth;
    if (!APPeerAuthSanity(Elem, &auth))
        return;
    MBSS_ENTRY *mbss = find_bss(pAd, auth.Addr1);
    if (!mbss || !is_net_device_up(mbss->wdev))
        return;
    if (Elem->Wcid >= HcGetMaxStaNum(pAd)) {
        LOG(LOG_SEC, LOG_ERROR, "AUTH - Invalid wcid (%d).\n", Elem->Wcid);
        return;
    }
    MAC_TABLE_ENTRY *pEntry = &pAd->MacTab.Content[Elem->Wcid];
    // The sender may have left since the frame arrived, and another station may now have its entry.
    if (pEntry->EntryType != ENTRY_TYPE_STA_CLIENT || !os_equal_mem(pEntry->Addr, auth.Addr2, ADDR_LEN))
        pEntry = nullptr;
    const bool keeps_association = pEntry && is_pmf_active(pAd, pEntry);
    if (pEntry && !keeps_association)
        pEntry = reset_or_delete_known_station(pAd, pEntry, auth);
    log_received_auth(mbss, auth, Elem->Wcid);

    if (!pEntry || keeps_association || pEntry->AuthState != AUTH_STATE_CHALLENGE_SENT) {
        refuse_auth_and_delete_if_unprotected(pAd, auth, pEntry, STATUS_UNSPECIFIED);
        return;
    }
    const bool is_encrypted = Elem->Msg[1] & FC1_PROTECTED;
    if (!is_encrypted || !auth.challenge ||
        !os_equal_mem(auth.challenge, pEntry->Challenge, sizeof pEntry->Challenge)) {
        refuse_auth_and_delete_if_unprotected(pAd, auth, pEntry, STATUS_CHALLENGE_FAILED);
        LOG(LOG_SEC, LOG_TRACE, is_encrypted ? "challenge text is not equal" : "wep bit is not set");
        return;
    }
    copy_bss_security(&pEntry->SecConfig, mbss->wdev.SecConfig);
    APPeerAuthSimpleRspGenAndSend(pAd, auth.Addr1, auth.Addr2, auth.alg, auth.seq + 1, 0);
    pEntry->AuthState = AUTH_STATE_SHARED_DONE; // a second response to this challenge is refused
    pEntry->Sst = SST_AUTH;
}

// Deletes the entry of a station that has sent a deauthentication. False: the frame was addressed to another BSS, and
// the entry stays.
bool delete_deauthenticated_station(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *pEntry, const u8 *addr1)
{
    const u8 *bssid = pAd->ApCfg.MBSSID[pEntry->func_tb_idx].wdev.bssid;
    if (!os_equal_mem(addr1, bssid, ADDR_LEN)) {
        LOG(LOG_SEC, LOG_TRACE,
            "da not match bssid,bssid:0x%02x%02x%02x%02x%02x%02x, addr1:0x%02x%02x%02x%02x%02x%02x\n", bssid[0],
            bssid[1], bssid[2], bssid[3], bssid[4], bssid[5], addr1[0], addr1[1], addr1[2], addr1[3], addr1[4],
            addr1[5]);
        return false;
    }
    LOG(LOG_SEC, LOG_TRACE, "da match,0x%02x%02x%02x%02x%02x%02x\n", addr1[0], addr1[1], addr1[2], addr1[3], addr1[4],
        addr1[5]);
    if (uses_dot1x(pAd, pEntry))
        DOT1X_InternalCmdAction(pAd, pEntry, 0);
    if (pEntry->MicFailFlag == 1)
        pAd->ApCfg.MicFailTime = pAd->ApCfg.PrevMicFailTime;
    MacTableDeleteEntry(pAd, pEntry->wcid, pEntry->Addr);
    return true;
}

void APPeerDeauthReqAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    const FrameView frame = frame_of(Elem);
    if (!frame.has(DEAUTH_LEN) || Elem->Wcid >= HcGetMaxStaNum(pAd))
        return;
    const u8 *addr1 = &frame.left[4], *addr2 = &frame.left[10];
    MAC_TABLE_ENTRY *pEntry = &pAd->MacTab.Content[Elem->Wcid];
    // If this frame is a retransmission, the station's entry may already be free, or belong to another station.
    if (pEntry->EntryType && os_equal_mem(pEntry->Addr, addr2, ADDR_LEN)) {
        if (pEntry->EntryType != ENTRY_TYPE_STA_CLIENT)
            LOG(LOG_SEC, LOG_TRACE, "%s: receive not client de-auth ###\n", __func__);
        else if (!delete_deauthenticated_station(pAd, pEntry, addr1))
            return;
    }
    LOG(LOG_SEC, LOG_TRACE, "AUTH - receive DE-AUTH(seq-%d) from %pM, reason=%d\n", frame.get_le16(22) >> 4, addr2,
        frame.get_le16(24));
}

void APMlmeDeauthReqAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    if (!pAd) {
        LOG(LOG_SEC, LOG_ERROR, "%s():Unexpected pAd NULL!\n", __func__);
        return;
    }
    if (Elem->MsgLen < sizeof(DEAUTH_REQ))
        return;
    DEAUTH_REQ request;
    os_move_mem(&request, Elem->Msg, sizeof request);
    MAC_TABLE_ENTRY *pEntry = MacTableLookup(pAd, request.Addr);
    if (!pEntry || pEntry->EntryType != ENTRY_TYPE_STA_CLIENT)
        return;
    LOG(LOG_SEC, LOG_TRACE, "AUTH - Send DE-AUTH req to %pM\n", request.Addr);
    disconnect_and_delete_station(pAd, pEntry, FrameKind::Deauth, request.Reason);
}

constexpr StateMachineRow kRows[] = {
    {0, AP_AUTH_MSG_MLME_DEAUTH_REQ, APMlmeDeauthReqAction},
    {0, AP_AUTH_MSG_PEER_DEAUTH_REQ, APPeerDeauthReqAction},
    {0, AP_AUTH_MSG_PEER_AUTH_REQ, APPeerAuthSeq1Action},
    {0, AP_AUTH_MSG_PEER_AUTH_CONFIRM, APPeerAuthSeq3Action},
};

} // namespace

void APAuthStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *machine, STATE_MACHINE_FUNC table[])
{
    init_state_machine(machine, table, 1, AP_AUTH_MSG_NUM, kRows);
}

void APCls2errAction(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk)
{
    const u8 *a = pRxBlk->Addr2;
    if (!can_be_station(pAd, a))
        return;
    const u32 apidx = get_apidx_by_addr(pAd, pRxBlk->Addr1);
    if (pRxBlk->wcid < HcGetMaxStaNum(pAd) && pAd->MacTab.Content[pRxBlk->wcid].EntryType == ENTRY_TYPE_STA_CLIENT) {
        MacTableDeleteEntry(pAd, pRxBlk->wcid, a);
    } else if (apidx >= pAd->ApCfg.BssidNum) {
        LOG(LOG_SEC, LOG_TRACE, "AUTH - Class 2 error but not my bssid %pM\n", pRxBlk->Addr1);
        return;
    }
    const bool has_radar = apidx < MAX_MBSSID_NUM && is_5g_channel(pAd->ApCfg.MBSSID[apidx].wdev.channel);
    if (has_radar && DfsIsClass2DeauthDisable(pAd)) {
        LOG(LOG_SEC, LOG_OFF, "Do not send Class 2 Deauth under DFS Radar Detected scenario.\n");
        return;
    }
    LOG(LOG_SEC, LOG_TRACE, "AUTH - Class 2 error, Send DEAUTH frame to %pM\n", a);
    send_deauth_or_disassoc_frame(pAd, {FrameKind::Deauth, a, {pRxBlk->Addr1, pRxBlk->Addr1}, REASON_CLASS_2, 0});
}
