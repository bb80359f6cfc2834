#include "ql_wifi/embedded/common/block_ack/ba_action.h"

#include "ql_wifi/embedded/common/frames/action.h"
#include "ql_wifi/embedded/common/frames/frame_header.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/frames/mgmt_frame.h"
#include "ql_wifi/embedded/common/frames/sanity.h"
#include "ql_wifi/embedded/common/hw_requests/hw_ctrl_req.h"
#include "ql_wifi/embedded/common/modes/mlme_rates.h"
#include "ql_wifi/embedded/common/tasks/mlme.h"
#include "ql_wifi/embedded/common/transmit/air_time.h"
#include "ql_wifi/embedded/common/transmit/mgmt_tx.h"
#include "ql_wifi/embedded/security/pmf.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/timer.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/ate.h"

#include <algorithm>

namespace {

// Number of TIDs that can have a session. The TID field in the frames has room for 16 TIDs.
constexpr u32 TID_NUM = 8;
constexpr u32 MAX_SESSIONS = BA_ENTRY_NUM - 1;
constexpr u8 MAX_ADDBA_REQUESTS = 7;
constexpr u32 ADDBA_RETRY_MS = 2000, DELAY_AFTER_DECLINE_MS = 3000;

enum : u8 { ADDBA_REQUEST = 0, ADDBA_RESPONSE = 1, DELBA = 2 };
enum : u16 { ACCEPTED = 0, FAILED = 1, DECLINED = 37, INVALID_PARAMETERS = 38 };

// The field Block Ack Parameter Set contains A-MSDU support, immediate policy, TID and window size.
enum : u16 { BA_PARAM_AMSDU = 0x1, BA_PARAM_IMMEDIATE = 0x2 };
u16 ba_parameters(bool amsdu, u8 tid, u8 window) { return u16(amsdu | BA_PARAM_IMMEDIATE | tid << 2 | window << 6); }
u8 tid_of_ba_parameters(u16 ba_params) { return ba_params >> 2 & 0xF; }
// Returns the window size that the peer allows, at most 255: the field has ten bits, but the chip supports only eight.
// A peer without a limit sends 0, and so does a peer with a window of 1024.
u8 window_of_ba_parameters(u16 ba_params)
{
    const u32 window = ba_params >> 6;
    return window && window < 0xFF ? u8(window) : u8(0xFF);
}

// Bodies of the block-ack action frames, without the bytes for category and action.
struct AddbaRequest {
    u8 token;
    le16 ba_params, timeout, start;
};
WIRE_SIZE(AddbaRequest, 7);
struct AddbaResponse {
    u8 token;
    le16 status, ba_params, timeout;
};
WIRE_SIZE(AddbaResponse, 7);
struct Delba {
    le16 tid_and_initiator; // bit 11: the sender was the originator; bits 12 to 15: TID
    le16 reason;
};
WIRE_SIZE(Delba, 4);

struct BlockAckRequest {
    u8 fc0, fc1;
    le16 duration;
    u8 receiver[ADDR_LEN], sender[ADDR_LEN];
    le16 control, start;
};
WIRE_SIZE(BlockAckRequest, 20);

// Returns the body of a block-ack action frame. Bytes that the frame lacks are 0.
template <Wire Body>
Body read_ba_action_body(const MLME_QUEUE_ELEM *elem)
{
    constexpr u32 at = 26;
    Body body;
    os_zero_mem(&body, sizeof body);
    if (elem->MsgLen > at)
        os_move_mem(&body, elem->Msg + at, std::min<u32>(elem->MsgLen - at, sizeof body));
    return body;
}

u8 max_rx_ba_window(const VSMP_ADAPTER *pAd) { return u8(pAd->CommonCfg.BACapability & BA_CAP_RX_WINDOW); }
u8 max_tx_ba_window(const VSMP_ADAPTER *pAd) { return u8((pAd->CommonCfg.BACapability & BA_CAP_TX_WINDOW) >> 8); }
bool may_send_amsdu(const VSMP_ADAPTER *pAd)
{
    return (pAd->CommonCfg.BACapability & BA_CAP_AMSDU_ENABLE) && pAd->chipCap.hw_amsdu;
}
u16 next_tid_sequence_number(VSMP_ADAPTER *pAd, u8 wcid, u8 tid) { return AsicGetTidSn(pAd, wcid, tid) & 0xFFF; }

bool is_port_authorized(const VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry)
{
    return pAd->MacTab.tr_entry[entry->wcid].PortSecured == PORT_SECURED;
}

void send_delba(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry, u8 tid, bool as_originator, const char *no_memory,
                const char *caller)
{
    const Delba body{.tid_and_initiator = u16(tid << 12 | as_originator << 11), .reason = REASON_TIMEOUT};
    if (send_action_frame(pAd, entry, CATEGORY_BLOCK_ACK, DELBA, body) == STATUS_NO_RESOURCE)
        LOG(LOG_MGMT, LOG_ERROR, no_memory, caller);
}
constexpr const char *NO_MEMORY = "%s():alloc memory failed!";

// --- session table; the caller holds BATableLock --------------------------------------------------------------------
BAOriEntry *BATableAllocOriEntry(VSMP_ADAPTER *pAd, u16 *idx)
{
    BA_TABLE &table = pAd->BATable;
    for (u16 i = 1; table.numAsOriginator < MAX_SESSIONS && i < BA_ENTRY_NUM; i++) {
        BAOriEntry &ba = table.BAOriEntry[i];
        if (ba.ORI_BA_Status != ORI_BA_NONE)
            continue;
        ba.ORI_BA_Status = ORI_BA_ALLOCATED;
        ba.pAdapter = pAd;
        table.numAsOriginator++;
        *idx = i;
        return &ba;
    }
    return nullptr;
}

BARecEntry *BATableAllocRecEntry(VSMP_ADAPTER *pAd, u16 *idx)
{
    BA_TABLE &table = pAd->BATable;
    if (table.numAsRecipient >= MAX_SESSIONS) {
        LOG(LOG_MGMT, LOG_ERROR, "BA Recipeint Session (%ld) > %d", table.numAsRecipient, MAX_SESSIONS);
        return nullptr;
    }
    for (u16 i = 1; i < BA_ENTRY_NUM; i++) {
        BARecEntry &ba = table.BARecEntry[i];
        if (ba.REC_BA_Status != REC_BA_NONE)
            continue;
        ba.REC_BA_Status = REC_BA_ALLOCATED;
        ba.pAdapter = pAd;
        table.numAsRecipient++;
        *idx = i;
        return &ba;
    }
    return nullptr;
}

// Deletes a session for frames that we send. The callback of the session's SetupTimer may call this function.
void BATableFreeOriEntry(VSMP_ADAPTER *pAd, u16 idx)
{
    if (idx == 0 || idx >= BA_ENTRY_NUM)
        return;
    BA_TABLE &table = pAd->BATable;
    BAOriEntry &ba = table.BAOriEntry[idx];
    MAC_TABLE_ENTRY &peer = pAd->MacTab.Content[ba.Wcid];
    if (peer.BAOriWcidArray[ba.TID] == idx)
        peer.BAOriWcidArray[ba.TID] = 0;
    if (ba.ORI_BA_Status == ORI_BA_DONE) {
        table.numDoneOriginator--;
        peer.TXBAbitmap &= u16(~(1 << ba.TID));
    }
    VSMPReleaseTimer(&ba.SetupTimer, nullptr);
    ASSERT_TEXT(table.numAsOriginator, "pAd->BATable.numAsOriginator != 0");
    if (table.numAsOriginator)
        table.numAsOriginator--;
    ba.ORI_BA_Status = ORI_BA_NONE;
    ba.Token = 0;
}

void BATableFreeRecEntry(VSMP_ADAPTER *pAd, u16 idx)
{
    if (idx == 0 || idx >= BA_ENTRY_NUM)
        return;
    BA_TABLE &table = pAd->BATable;
    BARecEntry &ba = table.BARecEntry[idx];
    MAC_TABLE_ENTRY &peer = pAd->MacTab.Content[ba.Wcid];
    if (peer.BARecWcidArray[ba.TID] == idx)
        peer.BARecWcidArray[ba.TID] = 0;
    ASSERT_TEXT(table.numAsRecipient, "pAd->BATable.numAsRecipient != 0");
    if (table.numAsRecipient)
        table.numAsRecipient--;
    else
        LOG(LOG_MGMT, LOG_ERROR,
            "Idx = %lu, REC_BA_Status = %d, Wcid(pBAEntry) = %d,\t\t\t\tWcid(pEntry) = %d, Tid = %d", idx,
            ba.REC_BA_Status, ba.Wcid, peer.wcid, ba.TID);
    ba.REC_BA_Status = REC_BA_NONE;
}

} // namespace

void BATableInit(VSMP_ADAPTER *pAd)
{
    os_zero_mem(&pAd->BATable, sizeof pAd->BATable);
    pAd->ba_flush_pending = FALSE;
}

// --- ADDBA requests that we send ------------------------------------------------------------------------------------
static void BAOriSessionSetupTimeout(void *, void *context, void *, void *)
{
    BAOriEntry &ba = *static_cast<BAOriEntry *>(context);
    VSMP_ADAPTER *pAd = ba.pAdapter;
    if (ate_running(pAd))
        return;
    // The lock covers the check of the status and the deletion of the session. Otherwise an ADDBA response could start
    // the session in between.
    BhLock guard{pAd->BATableLock};
    if (ba.ORI_BA_Status != ORI_BA_WAIT_RSP)
        return;
    if (ba.Token > MAX_ADDBA_REQUESTS) {
        BATableFreeOriEntry(pAd, u16(&ba - pAd->BATable.BAOriEntry));
        return;
    }
    ADDBA_REQ_MSG request{.Wcid = ba.Wcid, .BaBufSize = max_rx_ba_window(pAd), .TID = ba.TID, .Token = ba.Token};
    os_move_mem(request.Addr, pAd->MacTab.Content[ba.Wcid].Addr, ADDR_LEN);
    MlmeEnqueue(pAd, ACTION_STATE_MACHINE, ACT_MSG_MLME_ADDBA, sizeof request, &request, 0);
    MlmeWakeUp(pAd);
    LOG(LOG_MGMT, LOG_TRACE, "BA Ori Session Timeout(%d) : Send ADD BA again", ba.Token);
    ba.Token++;
    VSMPSetTimer(&ba.SetupTimer, ADDBA_RETRY_MS);
}

void BAOriSessionSetUp(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *pEntry, u8 tid, u16 timeout, u32 delay_ms, u8 forced)
{
    ASSERT_TEXT(tid < TID_NUM, "TID < NUM_OF_TID");
    if (tid >= TID_NUM) {
        LOG(LOG_MGMT, LOG_ERROR, "Wrong TID %d!", tid);
        return;
    }
    if ((!forced && !(pAd->CommonCfg.BACapability & BA_CAP_AUTO)) || VSMPStaFixedTxMode(pAd, pEntry))
        return;

    BhLock guard{pAd->BATableLock};
    u16 &idx = pEntry->BAOriWcidArray[tid];
    // If idx is not 0, the TID already has a session, which is active or waits for the ADDBA response.
    if (!is_active_peer(pEntry) || idx)
        return;
    BAOriEntry *ba = BATableAllocOriEntry(pAd, &idx);
    if (!ba) {
        LOG(LOG_MGMT, LOG_ERROR, "%s(): alloc BA session failed", __func__);
        return;
    }
    ba->ORI_BA_Status = ORI_BA_WAIT_RSP;
    ba->Wcid = pEntry->wcid;
    ba->TID = tid;
    ba->BAWinSize = max_tx_ba_window(pAd);
    ba->Sequence = next_tid_sequence_number(pAd, pEntry->wcid, tid);
    ba->TimeOutValue = timeout;
    ba->Token = 1;
    ba->AMSDUCap = FALSE;
    VSMPInitTimer(pAd, &ba->SetupTimer, vsmp_timer_callback<BAOriSessionSetupTimeout>, ba, FALSE);
    if (!ba->SetupTimer.Valid) { // without the timer, no ADDBA request would be sent
        BATableFreeOriEntry(pAd, idx);
        return;
    }
    const bool has_declined = pEntry->BADeclineBitmap >> tid & 1;
    VSMPSetTimer(&ba->SetupTimer, has_declined && !forced ? DELAY_AFTER_DECLINE_MS : delay_ms);
}

void MlmeADDBAAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *elem)
{
    if (!MlmeAddBAReqSanity(pAd, elem->Msg, elem->MsgLen))
        return;
    ADDBA_REQ_MSG request;
    os_move_mem(&request, elem->Msg, sizeof request);
    const MAC_TABLE_ENTRY *entry = &pAd->MacTab.Content[request.Wcid];
    if (request.TID >= TID_NUM || !is_active_peer(entry) || !os_equal_mem(entry->Addr, request.Addr, ADDR_LEN))
        return;
    if (entry->SecConfig.PmfCfg.PmfInUse && !is_port_authorized(pAd, entry)) {
        LOG(LOG_PMF, LOG_ERROR, "%s: PMF connection, Ignore AddBaReq Send DUE TO NOT IN PORTSECURED", __func__);
        return;
    }
    if (!entry->BAOriWcidArray[request.TID]) {
        LOG(LOG_MGMT, LOG_ERROR, "BA - MlmeADDBAAction() can't find BAOriEntry ");
        return;
    }
    const AddbaRequest body{.token = request.Token,
                            .ba_params = ba_parameters(may_send_amsdu(pAd), request.TID, request.BaBufSize),
                            .timeout = request.TimeOutValue,
                            .start = u16(next_tid_sequence_number(pAd, request.Wcid, request.TID) << 4)};
    if (send_action_frame(pAd, entry, {CATEGORY_BLOCK_ACK, ADDBA_REQUEST, &body, sizeof body, MM_QUEUE_DATA_RING}) ==
        STATUS_NO_RESOURCE)
        LOG(LOG_MGMT, LOG_ERROR, "BA - MlmeADDBAAction() allocate memory failed ");
}

static bool BAOriSessionAdd(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *pEntry, const AddbaResponse &answer)
{
    const u8 tid = tid_of_ba_parameters(answer.ba_params);
    {
        BhLock guard{pAd->BATableLock};
        BAOriEntry &ba = pAd->BATable.BAOriEntry[pEntry->BAOriWcidArray[tid] % BA_ENTRY_NUM];
        if (!pEntry->BAOriWcidArray[tid] || ba.TID != tid || ba.ORI_BA_Status != ORI_BA_WAIT_RSP)
            return false;
        ba.BAWinSize = std::min(ba.BAWinSize, window_of_ba_parameters(answer.ba_params));
        ba.TimeOutValue = answer.timeout;
        ba.AMSDUCap = answer.ba_params & BA_PARAM_AMSDU && may_send_amsdu(pAd);
        ba.ORI_BA_Status = ORI_BA_DONE;
        ba.Sequence = next_tid_sequence_number(pAd, pEntry->wcid, tid);
        pAd->BATable.numDoneOriginator++;
        pEntry->TXBAbitmap |= u16(1 << tid);
        VSMPCancelTimer(&ba.SetupTimer, nullptr);
        if (HW_SET_BA_REC(pAd, pEntry->wcid, tid, ba.Sequence, ba.BAWinSize, TRUE, BA_SESSION_ORIGINATOR) == STATUS_OK)
            return true;
    }
    // Ends the session by a DELBA, because the peer has accepted the session, but the firmware has refused its record.
    BAOriSessionTearDown(pAd, pEntry->wcid, tid, FALSE, FALSE);
    return false;
}

void PeerAddBARspAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *elem)
{
    MAC_TABLE_ENTRY *entry = find_action_sender(pAd, elem);
    if (!entry || !PeerAddBARspActionSanity(pAd, elem->Msg, elem->MsgLen))
        return;
    const auto answer = read_ba_action_body<AddbaResponse>(elem);
    const u8 tid = tid_of_ba_parameters(answer.ba_params);
    if (tid >= TID_NUM)
        return;
    if (answer.status != ACCEPTED)
        BAOriSessionTearDown(pAd, entry->wcid, tid, TRUE, FALSE);
    else if (BAOriSessionAdd(pAd, entry, answer))
        SendRefreshBAR(pAd, entry);
    if (answer.status == DECLINED)
        entry->BADeclineBitmap |= u16(1 << tid);
}

void SendRefreshBAR(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *pEntry)
{
    constexpr u16 compressed = 0x4, sifs = 16;
    constexpr u32 answer_len = 28;
    const FrameSender from = find_own_addresses_for_peer(pAd, pEntry);
    if (!from.addr)
        return;
    for (u8 tid = 0; tid < TID_NUM; tid++) {
        const u16 idx = pEntry->BAOriWcidArray[tid];
        if (!idx || pAd->BATable.BAOriEntry[idx % BA_ENTRY_NUM].ORI_BA_Status != ORI_BA_DONE)
            continue;
        BlockAckRequest frame{.fc0 = FC_BAR,
                              .fc1 = 0,
                              .duration = u16(VSMPCalcDuration(pAd, 0, answer_len) + sifs),
                              .control = u16(compressed | tid << 12),
                              .start = u16(next_tid_sequence_number(pAd, pEntry->wcid, tid) << 4)};
        os_move_mem(frame.receiver, pEntry->Addr, ADDR_LEN);
        os_move_mem(frame.sender, from.addr, ADDR_LEN);
        if (build_and_send_mgmt_frame(pAd, MM_QUEUE_DATA_RING, {{&frame, sizeof frame}}) == STATUS_NO_RESOURCE) {
            LOG(LOG_MGMT, LOG_ERROR, "BA - MlmeADDBAAction() allocate memory failed ");
            return;
        }
    }
}

void ORIBATimerTimeout(VSMP_ADAPTER *pAd)
{
    if (ate_running(pAd))
        return;
    const u32 end = std::min<u32>(BA_ENTRY_NUM, TID_NUM * pAd->MacTab.Size + 1);
    for (u32 i = 1; i < end; i++) {
        const BAOriEntry &ba = pAd->BATable.BAOriEntry[i];
        ASSERT_TEXT(ba.ORI_BA_Status != ORI_BA_DONE || ba.Wcid < HcGetMaxStaNum(pAd), "pBAEntry->Wcid < MaxWcidNum");
    }
}

// --- ADDBA requests of peers ----------------------------------------------------------------------------------------
static bool may_request_ba_session(const VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry)
{
    if (entry->EntryType != ENTRY_TYPE_STA_CLIENT)
        return true;
    if (entry->Sst != SST_ASSOC) {
        LOG(LOG_MGMT, LOG_ERROR, "peer entry is not in association state");
        return false;
    }
    if (!entry->SecConfig.PmfCfg.PmfInUse || is_port_authorized(pAd, entry))
        return true;
    LOG(LOG_PMF, LOG_ERROR, "%s: PMF Connection IGNORE THIS PKT DUE TO NOT IN PORTSECURED", "PeerAddBAReqAction");
    return false;
}

// True: the station uses PMF, but this frame is not protected, so any device may have sent it.
static bool lacks_required_frame_protection(const MAC_TABLE_ENTRY *entry, const MLME_QUEUE_ELEM *elem)
{
    return entry->EntryType == ENTRY_TYPE_STA_CLIENT && entry->SecConfig.PmfCfg.PmfInUse &&
           !(elem->Msg[1] & FC1_PROTECTED);
}

static bool BARecSessionAdd(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *pEntry, const AddbaRequest &wish)
{
    const u8 tid = tid_of_ba_parameters(wish.ba_params),
             window = std::min(max_rx_ba_window(pAd), window_of_ba_parameters(wish.ba_params));
    BhLock guard{pAd->BATableLock};
    if (!is_active_peer(pEntry))
        return false;
    u16 &idx = pEntry->BARecWcidArray[tid];
    const bool renews = idx;
    BARecEntry *ba = renews ? &pAd->BATable.BARecEntry[idx % BA_ENTRY_NUM] : BATableAllocRecEntry(pAd, &idx);
    if (!ba) {
        LOG(LOG_MGMT, LOG_ERROR, "Can't Accept ADDBA for %pM TID = %d", pEntry->Addr, tid);
        return false;
    }
    ba_flush_session(pAd, ba);
    ba->REC_BA_Status = REC_BA_ACCEPTED;
    // A repeated ADDBA request never makes the window smaller. Another device may have forged the request, and late
    // frames would then be dropped as too old.
    ba->BAWinSize = std::max(window, renews ? ba->BAWinSize : u8(0));
    ba->Wcid = pEntry->wcid;
    ba->TID = tid;
    ba->TimeOutValue = wish.timeout;
    ba->PrevSN = wrap_sequence_number((wish.start >> 4) - 1u);
    ba->PrevAmsduState = 0;
    ba->MissCheck = TRUE;
    LOG(LOG_MGMT, LOG_TRACE, "Start Seq = %08x", wish.start >> 4);

    pEntry->RXBAbitmap |= u16(1 << tid);
    pEntry->BADeclineBitmap &= u16(~(1 << tid));
    if (HW_SET_BA_REC(pAd, pEntry->wcid, tid, ba->LastIndSeq, ba->BAWinSize, TRUE, BA_SESSION_RECIPIENT) != STATUS_OK) {
        pEntry->RXBAbitmap &= u16(~(1 << tid));
        BATableFreeRecEntry(pAd, idx);
        return false;
    }
    LOG(LOG_MGMT, LOG_TRACE, "MACEntry[%d]RXBAbitmap = 0x%x. BARecWcidArray=%d", pEntry->wcid, pEntry->RXBAbitmap, idx);
    return true;
}

static u16 accept_or_decline_addba_request(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, const MLME_QUEUE_ELEM *elem,
                                           const AddbaRequest &wish)
{
    u8 sender[ADDR_LEN];
    if (!PeerAddBAReqActionSanity(pAd, elem->Msg, elem->MsgLen, sender))
        return FAILED;
    if (pAd->CommonCfg.BADecline || entry->MaxHTPhyMode.MODE < MODE_HTMIX)
        return DECLINED;
    return tid_of_ba_parameters(wish.ba_params) < TID_NUM && BARecSessionAdd(pAd, entry, wish) ? ACCEPTED
                                                                                               : INVALID_PARAMETERS;
}

void PeerAddBAReqAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *elem)
{
    MAC_TABLE_ENTRY *entry = find_action_sender(pAd, elem);
    if (!entry || !may_request_ba_session(pAd, entry))
        return;
    if (lacks_required_frame_protection(entry, elem)) {
        LOG(LOG_PMF, LOG_ERROR, "%s: PMF CONNECTION BUT RECV WEP=0 ACTION, ACTIVE THE SA QUERY", __func__);
        PMF_MlmeSAQueryReq(pAd, entry);
        return;
    }
    const auto wish = read_ba_action_body<AddbaRequest>(elem);
    const u16 status = accept_or_decline_addba_request(pAd, entry, elem, wish);
    const u8 window = std::min(max_rx_ba_window(pAd), window_of_ba_parameters(wish.ba_params));
    const bool amsdu = status == ACCEPTED && wish.ba_params & BA_PARAM_AMSDU && pAd->chipCap.hw_amsdu;
    const AddbaResponse answer{.token = wish.token,
                               .status = status,
                               .ba_params = ba_parameters(amsdu, tid_of_ba_parameters(wish.ba_params), window),
                               .timeout = 0};
    if (send_action_frame(pAd, entry, CATEGORY_BLOCK_ACK, ADDBA_RESPONSE, answer) == STATUS_NO_RESOURCE)
        LOG(LOG_MGMT, LOG_ERROR, "ACTION - PeerBAAction() allocate memory failed ");
}

// --- end of sessions ------------------------------------------------------------------------------------------------
void PeerDelBAAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *elem)
{
    const MAC_TABLE_ENTRY *entry = find_action_sender(pAd, elem);
    if (!entry || !PeerDelBAActionSanity(pAd, elem->Wcid, elem->Msg, elem->MsgLen))
        return;
    const auto end = read_ba_action_body<Delba>(elem);
    const u8 tid = u8(end.tid_and_initiator >> 12);
    if (end.tid_and_initiator >> 11 & 1) {
        BARecSessionTearDown(pAd, entry->wcid, tid, TRUE);
    } else {
        LOG(LOG_MGMT, LOG_TRACE, "%s():DELBA reason = %d", __func__, u16(end.reason));
        BAOriSessionTearDown(pAd, entry->wcid, tid, TRUE, FALSE);
    }
}

void MlmeDELBAAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *elem)
{
    if (!MlmeDelBAReqSanity(pAd, elem->Msg, elem->MsgLen))
        return;
    DELBA_REQ_MSG request;
    os_move_mem(&request, elem->Msg, sizeof request);
    const MAC_TABLE_ENTRY *entry = &pAd->MacTab.Content[request.Wcid];
    if (!entry->wdev)
        LOG(LOG_MGMT, LOG_ERROR, "%s():No binding wdev for wcid(%d)", __func__, request.Wcid);
    else
        send_delba(pAd, entry, request.TID, request.Initiator, NO_MEMORY, __func__);
}

// Deletes the firmware's record of a session. If this fails, the record stays until the TID's next session replaces it.
static void delete_ba_record(VSMP_ADAPTER *pAd, u8 wcid, u8 tid, u32 session_type)
{
    ignore_failure(HW_SET_BA_REC(pAd, wcid, tid, 0, 0, FALSE, session_type));
}

void BAOriSessionTearDown(VSMP_ADAPTER *pAd, u8 wcid, u8 tid, u8 passive, u8 force_send)
{
    if (wcid >= HcGetMaxStaNum(pAd) || tid >= TID_NUM)
        return;
    const MAC_TABLE_ENTRY *entry = &pAd->MacTab.Content[wcid];
    bool was_there, peer_knows;
    {
        BhLock guard{pAd->BATableLock};
        const u16 idx = entry->BAOriWcidArray[tid] % BA_ENTRY_NUM;
        const BAOriEntry &ba = pAd->BATable.BAOriEntry[idx];
        was_there = idx != 0;
        peer_knows = was_there && ba.TID == tid && ba.ORI_BA_Status == ORI_BA_DONE;
        if (was_there)
            delete_ba_record(pAd, wcid, tid, BA_SESSION_ORIGINATOR);
        BATableFreeOriEntry(pAd, idx);
    }
    if (peer_knows && !passive)
        send_delba(pAd, entry, tid, true, NO_MEMORY, __func__);
    else if (!was_there && force_send)
        send_delba(pAd, entry, tid, true, "%s(bForceSend):alloc memory failed!", __func__);
}

void BARecSessionTearDown(VSMP_ADAPTER *pAd, u8 wcid, u8 tid, u8 passive)
{
    if (wcid >= HcGetMaxStaNum(pAd) || tid >= TID_NUM)
        return;
    MAC_TABLE_ENTRY *entry = &pAd->MacTab.Content[wcid];
    {
        BhLock guard{pAd->BATableLock};
        const u16 idx = entry->BARecWcidArray[tid] % BA_ENTRY_NUM;
        BARecEntry &ba = pAd->BATable.BARecEntry[idx];
        if (!idx || ba.TID != tid)
            return;
        ba_flush_session(pAd, &ba);
        entry->RXBAbitmap &= u16(~(1 << tid));
        delete_ba_record(pAd, wcid, tid, BA_SESSION_RECIPIENT);
        BATableFreeRecEntry(pAd, idx);
    }
    if (!passive)
        send_delba(pAd, entry, tid, false, NO_MEMORY, __func__);
}

void BASessionTearDownALL(VSMP_ADAPTER *pAd, u8 wcid)
{
    for (u8 tid = 0; tid < TID_NUM; tid++) {
        BAOriSessionTearDown(pAd, wcid, tid, FALSE, FALSE);
        BARecSessionTearDown(pAd, wcid, tid, FALSE);
    }
}
