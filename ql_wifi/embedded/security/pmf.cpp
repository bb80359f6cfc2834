#include "ql_wifi/embedded/security/pmf.h"

#include "ql_wifi/embedded/ap/client/apcli_conn.h"
#include "ql_wifi/embedded/common/frames/elements.h"
#include "ql_wifi/embedded/common/frames/frame_view.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/frames/mgmt_frame.h"
#include "ql_wifi/embedded/common/tasks/mlme.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/embedded/security/crypto/crypt_aes.h"
#include "ql_wifi/embedded/security/random_byte.h"
#include "ql_wifi/embedded/security/station_timers.h"
#include "ql_wifi/embedded/security/wpa/eapol_key.h"
#include "ql_wifi/embedded/security/wpa/wpa_frame.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/hw_ctrl/resources/wdev_list.h"
#include "ql_wifi/mac/ql_dmac.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/timer.h"

namespace {

constexpr u32 HEADER_LEN = sizeof(FrameHeader);

struct Mmie { // management MIC element, at the end of a protected group-addressed management frame
    u8 id, length;
    le16 key_id;
    u8 ipn[6], mic[8];
};
WIRE_SIZE(Mmie, 18);

struct IgtkKde { // key data element with an IGTK, without its header of 6 bytes
    le16 key_id;
    u8 ipn[6], igtk[16];
};
WIRE_SIZE(IgtkKde, 24);

u32 igtk_slot(u8 key_id) { return key_id == 5; }

// --- frames that need protection -------------------------------------------------------------------------------------
enum RobustClass {
    PMF_FRAME_NOT_ROBUST = 0,
    PMF_FRAME_ERROR = 1,
    PMF_FRAME_GROUP_NO_MMIE = 2,
    PMF_FRAME_UNICAST_UNPROTECTED = 3,
    PMF_FRAME_UNICAST_ROBUST = 4,
    PMF_FRAME_GROUP_ROBUST = 5,
};

bool is_robust_category(u8 category)
{
    constexpr u8 first_unused = 10, last_unused = 125, vendor = 127;
    return category != CATEGORY_PUBLIC && category != CATEGORY_HT &&
           !(category >= first_unused && category <= last_unused) && category < vendor;
}

bool is_robust_frame(const FrameHeader &header, std::span<const u8> body, bool received)
{
    switch (FrameKind(header.subtype())) {
    case FrameKind::Action:
    case FrameKind::ActionNoAck: // receivers handle this frame like an Action frame
        return (received && header.fc1 & FC1_PROTECTED) || is_robust_category(body[0]);
    case FrameKind::Disassoc:
    case FrameKind::Deauth:
        return true;
    default:
        return false;
    }
}

const Mmie &mmie_of(std::span<const u8> body)
{
    return *reinterpret_cast<const Mmie *>(body.last(sizeof(Mmie)).data());
}

bool ends_with_mmie(std::span<const u8> body)
{
    if (body.size() <= sizeof(Mmie))
        return false;
    const Mmie &mmie = mmie_of(body);
    return mmie.id == IE_MMIE && mmie.length == sizeof mmie - 2;
}

RobustClass PMF_RobustFrameClassify(const FrameHeader &header, std::span<const u8> body, const MAC_TABLE_ENTRY *peer,
                                    bool received)
{
    if (header.type() != FRAME_TYPE_MGMT || body.empty() || !is_robust_frame(header, body, received))
        return PMF_FRAME_NOT_ROBUST;
    if (header.is_group_addressed())
        return ends_with_mmie(body) ? PMF_FRAME_GROUP_ROBUST : PMF_FRAME_GROUP_NO_MMIE;
    const u8 in_use = peer ? peer->SecConfig.PmfCfg.PmfInUse : u8(0);
    if (!in_use)
        return PMF_FRAME_NOT_ROBUST;
    if (!received || header.fc1 & FC1_PROTECTED)
        return PMF_FRAME_UNICAST_ROBUST;
    return in_use == 1 ? PMF_FRAME_UNICAST_UNPROTECTED : PMF_FRAME_ERROR;
}

bool is_deauth_or_disassoc(const FrameHeader &header)
{
    const FrameKind kind = FrameKind(header.subtype());
    return header.type() == FRAME_TYPE_MGMT && (kind == FrameKind::Disassoc || kind == FrameKind::Deauth);
}

// Fills in the management MIC element that the caller has put at the end of a group-addressed frame. The chip
// calculates the MIC. False: the frame is too short, or the sending interface does not use PMF.
bool PMF_AddMMIE(VSMP_ADAPTER *pAd, FrameHeader *header, u32 len)
{
    if (len <= HEADER_LEN + sizeof(Mmie)) {
        LOG(LOG_PMF, LOG_ERROR, "[PMF]%s : the total length(%d) is too short\n", __func__, len - HEADER_LEN);
        return false;
    }
    WDEV *own = WdevSearchByAddress(pAd, header->addr2);
    if (!own || !own->SecConfig.PmfCfg.MFPC) {
        LOG(LOG_PMF, LOG_ERROR, "[PMF]%s : PMF is disabled \n", __func__);
        return false;
    }
    PMF_CONFIG &pmf = own->SecConfig.PmfCfg;
    u8(&number)[6] = pmf.IPN[igtk_slot(pmf.IGTK_KeyIdx)];
    for (u32 i = 0; i < sizeof number && ++number[i] == 0; i++) {}
    auto *mmie = reinterpret_cast<Mmie *>(&header->fc0 + len - sizeof(Mmie));
    mmie->key_id = pmf.IGTK_KeyIdx;
    os_move_mem(mmie->ipn, number, sizeof number);
    os_zero_mem(mmie->mic, sizeof mmie->mic);
    header->fc1 &= u8(~FC1_PROTECTED);
    return true;
}

bool is_newer_pn(const u8 (&number)[6], const u8 (&last)[6])
{
    u32 i = sizeof number - 1;
    while (i && number[i] == last[i])
        i--;
    return number[i] > last[i];
}

// True: a group-addressed management frame of a root access point has a new packet number and a valid MIC. The MIC is
// calculated with the IGTK that the access point has sent to our link in the handshake.
bool has_valid_mmie(VSMP_ADAPTER *pAd, const FrameHeader &header, std::span<const u8> body, const PMF_CONFIG &pmf)
{
    constexpr u8 no_key[sizeof pmf.IGTK[0]] = {}, changing = FC1_RETRY | FC1_POWER_MGMT | FC1_MORE_DATA;
    const Mmie &mmie = mmie_of(body);
    const u32 slot = igtk_slot(u8(mmie.key_id));
    if (os_equal_mem(pmf.IGTK[slot], no_key, sizeof no_key) || !is_newer_pn(mmie.ipn, pmf.IPN[slot]))
        return false;

    constexpr u32 kind_len = 2, addresses_len = 3 * ADDR_LEN;
    const u32 len = kind_len + addresses_len + u32(body.size());
    u8 *covered;
    if (os_alloc_mem(pAd, &covered, len) != STATUS_OK)
        return false;
    covered[0] = header.fc0;
    covered[1] = u8(header.fc1 & ~changing);
    os_move_mem(covered + kind_len, header.addr1, addresses_len);
    os_move_mem(covered + kind_len + addresses_len, body.data(), u32(body.size()));
    os_zero_mem(covered + len - sizeof mmie.mic, sizeof mmie.mic);
    u8 mic[16];
    u32 mic_len = sizeof mic;
    AES_CMAC(covered, len, pmf.IGTK[slot], sizeof pmf.IGTK[slot], mic, &mic_len);
    os_free_mem(covered);
    return os_equal_mem(mic, mmie.mic, sizeof mmie.mic);
}

void store_igtk_pn(PMF_CONFIG *pmf, const Mmie &mmie)
{
    os_move_mem(pmf->IPN[igtk_slot(u8(mmie.key_id))], mmie.ipn, sizeof mmie.ipn);
}

// --- SA queries ------------------------------------------------------------------------------------------------------
enum : u8 { SA_QUERY_REQUEST = 0, SA_QUERY_RESPONSE = 1 };
constexpr u32 SA_QUERY_TIMEOUT_MS = 1000, SA_QUERY_RETRY_MS = 200;

struct SaQuery {
    FrameHeader header;
    u8 category, action;
    le16 id;
};
WIRE_SIZE(SaQuery, 28);

void log_pmf_message(u32 level, const char *line, const char *who, const u8 *a) { LOG(LOG_PMF, level, line, who, a); }

void stop_sa_query(PMF_CONFIG *pmf)
{
    pmf->SAQueryState = PMF_SA_QUERY_IDLE;
    VSMPCancelTimer(&pmf->SAQueryTimer, nullptr);
    VSMPCancelTimer(&pmf->SAQueryConfirmTimer, nullptr);
}

// Returns the entry of the peer that sent the SA Query frame. Null: there is no entry, or the peer doesn't use PMF. The
// WCID selects the entry, because the address is not enough: any device can send with it, and a link and its repeater
// clients have an entry each for the same root access point.
MAC_TABLE_ENTRY *find_pmf_peer(VSMP_ADAPTER *pAd, u32 wcid, const SaQuery &query, const char *who)
{
    const u8 *a = query.header.addr2;
    MAC_TABLE_ENTRY *entry = wcid < MAX_LEN_OF_MAC_TABLE ? &pAd->MacTab.Content[wcid] : nullptr;
    if (!entry || entry->EntryType == ENTRY_TYPE_FREE || !os_equal_mem(entry->Addr, a, ADDR_LEN)) {
        log_pmf_message(LOG_ERROR, "[PMF]%s : Entry is not found, STA(%pM)\n", who, a);
        return nullptr;
    }
    if (!entry->SecConfig.PmfCfg.PmfInUse) {
        log_pmf_message(LOG_ERROR, "[PMF]%s : Entry is not PMF capable, STA(%pM)\n", who, a);
        return nullptr;
    }
    return entry;
}

// True: this repeater client must not respond to SA Queries, because its host is no longer our station, or has not sent
// for 2 s. The host may now be associating with the root access point with the same address, and a response of our
// client would keep it out. False for a host on the wire.
bool has_station_left_repeater(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry)
{
    constexpr u32 lately_s = 2;
    if (entry->EntryType != ENTRY_TYPE_REPEATER_CLI || entry->ReptCliOnWire || !pAd->pRepeaterCliPool)
        return false;
    const MAC_TABLE_ENTRY *station = MacTableLookup(pAd, pAd->pRepeaterCliPool[entry->ReptCliIdx].RealMac);
    const bool is_here = station && station->EntryType == ENTRY_TYPE_STA_CLIENT &&
                         (station->OneSecRxBytes || station->SilentSeconds < lately_s);
    return !is_here;
}

void PMF_PeerSAQueryReqAction(VSMP_ADAPTER *pAd, u32 wcid, const SaQuery &query)
{
    LOG(LOG_PMF, LOG_ERROR, "[PMF]%s : Receive SA Query Request\n", __func__);
    const MAC_TABLE_ENTRY *entry = find_pmf_peer(pAd, wcid, query, __func__);
    if (!entry || has_station_left_repeater(pAd, entry))
        return;
    const u8 *a = query.header.addr2;
    if (!(query.header.fc1 & FC1_PROTECTED)) {
        log_pmf_message(LOG_ERROR, "[PMF]%s : un-Protected SA Query Req.!!! Drop it!!, STA(%pM)\n", __func__, a);
        return;
    }
    // If there is no response, the peer repeats its query.
    ignore_failure(
        send_action_frame(pAd, entry, {CATEGORY_SA_QUERY, SA_QUERY_RESPONSE, &query.id, sizeof query.id, QID_MGMT}));
    log_pmf_message(LOG_ERROR, "[PMF]%s - Send SA Query Response to STA(%pM)\n", __func__, a);
}

void PMF_PeerSAQueryRspAction(VSMP_ADAPTER *pAd, u32 wcid, const SaQuery &query)
{
    LOG(LOG_PMF, LOG_ERROR, "[PMF]%s : Receive SA Query Response\n", __func__);
    MAC_TABLE_ENTRY *entry = find_pmf_peer(pAd, wcid, query, __func__);
    if (!entry)
        return;
    BhOff guard;
    PMF_CONFIG &pmf = entry->SecConfig.PmfCfg;
    // A response to any request of this query is valid: a peer in power save may respond late, to an earlier request.
    const u16 id = query.id, first = pmf.FirstTransactionID;
    const bool was_asked = u16(id - first) <= u16(pmf.TransactionID - first);
    if (!was_asked || !(query.header.fc1 & FC1_PROTECTED)) {
        log_pmf_message(LOG_ERROR, "[PMF]%s - Compare TransactionID wrong, STA(%pM)\n", __func__, entry->Addr);
        return;
    }
    stop_sa_query(&pmf);
    log_pmf_message(LOG_ERROR, "[PMF]%s - Compare TransactionID correctly, STA(%pM)\n", __func__, entry->Addr);
}

} // namespace

bool is_pmf_active(const VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry)
{
    return entry->SecConfig.PmfCfg.PmfInUse && pAd->MacTab.tr_entry[entry->wcid].PortSecured == PORT_SECURED;
}

void PMF_PerformTxFrameAction(VSMP_ADAPTER *pAd, u8 *bytes, u32 len, u8 descriptor_len, u8 *prot)
{
    auto *header = reinterpret_cast<FrameHeader *>(bytes);
    if (header->type() != FRAME_TYPE_MGMT || len <= descriptor_len + HEADER_LEN)
        return;
    const u32 frame_len = len - descriptor_len;
    const MAC_TABLE_ENTRY *peer = header->is_group_addressed() ? nullptr : MacTableLookup(pAd, header->addr1);
    switch (PMF_RobustFrameClassify(*header, {bytes + HEADER_LEN, frame_len - HEADER_LEN}, peer, false)) {
    case PMF_FRAME_UNICAST_ROBUST:
        if (!is_pmf_active(pAd, peer)) // without the key, the peer could not decrypt the frame
            break;
        *prot = PROT_PAIRWISE;
        header->fc1 |= FC1_PROTECTED;
        break;
    case PMF_FRAME_GROUP_ROBUST:
        if (PMF_AddMMIE(pAd, header, frame_len))
            *prot = PROT_GROUP_MGMT;
        LOG(LOG_TX, LOG_OFF, "%s, PMF GROUP ROBUST \n", __func__);
        break;
    default:
        break;
    }
}

bool PMF_PerformRxFrameAction(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk)
{
    if (pRxBlk->DataSize <= HEADER_LEN)
        return true;
    FrameHeader header = *reinterpret_cast<const FrameHeader *>(pRxBlk->pHeader);
    // CipherMis: the chip has not decrypted the frame. The Protected bit is ignored then, as any device can set it.
    if (pRxBlk->CipherMis)
        header.fc1 &= u8(~FC1_PROTECTED);
    MAC_TABLE_ENTRY *peer = pRxBlk->wcid < HcGetMaxStaNum(pAd) ? &pAd->MacTab.Content[pRxBlk->wcid] : nullptr;
    MAC_TABLE_ENTRY *sender = header.is_group_addressed() ? MacTableLookup(pAd, header.addr2) : peer;
    if (header.is_group_addressed() && is_deauth_or_disassoc(header) && (!sender || !sender->SecConfig.PmfCfg.PmfInUse))
        return true;
    const bool uses_pmf = peer && peer->SecConfig.PmfCfg.PmfInUse == 1;
    if (!header.is_group_addressed() && uses_pmf && !pRxBlk->CipherMis)
        return true;

    const bool from_root = peer && is_root_ap(peer);
    const std::span<const u8> body{pRxBlk->pHeader + HEADER_LEN, pRxBlk->DataSize - HEADER_LEN};
    switch (PMF_RobustFrameClassify(header, body, peer, true)) {
    case PMF_FRAME_NOT_ROBUST:
    case PMF_FRAME_UNICAST_ROBUST:
        return true;
    case PMF_FRAME_GROUP_ROBUST:
        if (sender && is_root_ap(sender) && sender->SecConfig.PmfCfg.PmfInUse) {
            if (!has_valid_mmie(pAd, header, body, sender->SecConfig.PmfCfg))
                return false;
            store_igtk_pn(&sender->SecConfig.PmfCfg, mmie_of(body));
        }
        pRxBlk->DataSize -= u16(sizeof(Mmie));
        return true;
    case PMF_FRAME_GROUP_NO_MMIE:
        return from_root && uses_pmf ? false : true;
    case PMF_FRAME_UNICAST_UNPROTECTED:
        // Any device can forge this frame: the SA Query tests whether the association still exists.
        if (from_root && is_deauth_or_disassoc(header)) {
            PMF_MlmeSAQueryReq(pAd, peer);
            return false;
        }
        break;
    case PMF_FRAME_ERROR:
        break;
    }
    LOG(LOG_PMF, LOG_ERROR, "[PMF]%s: ERROR FRAME, FC->SubType=%d\n", __func__, header.subtype());
    return false;
}

// --- keys ------------------------------------------------------------------------------------------------------------
void PMF_DeriveIGTK(VSMP_ADAPTER *pAd, u8 *igtk)
{
    for (u32 i = 0; i < sizeof IgtkKde::igtk; i++)
        igtk[i] = RandomByte(pAd);
}

void PMF_InsertIGTKKDE(VSMP_ADAPTER *pAd, u32 apidx, u8 *out, u32 *len)
{
    const PMF_CONFIG &pmf = pAd->ApCfg.MBSSID[apidx].wdev.SecConfig.PmfCfg;
    const u32 slot = igtk_slot(pmf.IGTK_KeyIdx);
    IgtkKde kde{.key_id = pmf.IGTK_KeyIdx};
    os_move_mem(kde.ipn, pmf.IPN[slot], sizeof kde.ipn);
    os_move_mem(kde.igtk, pmf.IGTK[slot], sizeof kde.igtk);
    WPA_ConstructKdeHdr(KDE_IGTK, sizeof kde, out + *len);
    os_move_mem(out + *len + KDE_HEADER_LEN, &kde, sizeof kde);
    *len += KDE_HEADER_LEN + u32(sizeof kde);
}

bool PMF_ExtractIGTKKDE(const u8 *bytes, u32 len, u8 *igtk, u8 *igtk_len, u8 *ipn, u8 *key_id)
{
    if (len != sizeof(IgtkKde)) {
        LOG(LOG_PMF, LOG_ERROR, "%s : the IGTK length(%d) is invalid\n", __func__, s32(len) - 8);
        return false;
    }
    const auto &kde = *reinterpret_cast<const IgtkKde *>(bytes);
    *key_id = u8(kde.key_id);
    os_move_mem(ipn, kde.ipn, sizeof kde.ipn);
    os_move_mem(igtk, kde.igtk, sizeof kde.igtk);
    *igtk_len = sizeof kde.igtk;
    LOG(LOG_PMF, LOG_TRACE, "[PMF]%s : IGTK_Key_ID=%d, IGTK length=%d\n", __func__, *key_id, *igtk_len);
    return true;
}

// --- SA queries ------------------------------------------------------------------------------------------------------
void PMF_MlmeSAQueryReq(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry)
{
    if (!entry) {
        LOG(LOG_PMF, LOG_ERROR, "[PMF]%s : Entry is NULL\n", __func__);
        return;
    }
    PMF_CONFIG &pmf = entry->SecConfig.PmfCfg;
    if (!pmf.PmfInUse) {
        log_pmf_message(LOG_ERROR, "[PMF]%s : Entry is not PMF capable, STA(%pM)\n", __func__, entry->Addr);
        return;
    }
    BhOff guard;
    if (pmf.SAQueryState == PMF_SA_QUERY_SENT)
        return;
    const le16 id = ++pmf.TransactionID;
    if (pmf.SAQueryState == PMF_SA_QUERY_IDLE) {
        pmf.FirstTransactionID = id;
        VSMPModTimer(&pmf.SAQueryTimer, SA_QUERY_TIMEOUT_MS);
        LOG(LOG_PMF, LOG_ERROR, "[PMF]%s -- SAQueryTimer\n", __func__);
    }
    pmf.SAQueryState = PMF_SA_QUERY_SENT;
    VSMPModTimer(&pmf.SAQueryConfirmTimer, SA_QUERY_RETRY_MS);
    const ActionFrame request{CATEGORY_SA_QUERY, SA_QUERY_REQUEST, &id, sizeof id, QID_MGMT};
    if (send_action_frame(pAd, entry, request) == STATUS_NO_RESOURCE)
        return; // SAQueryConfirmTimer sends the next request
    log_pmf_message(LOG_ERROR, "[PMF]%s - Send SA Query Request to STA(%pM)\n", __func__, entry->Addr);
}

void PMF_PeerAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    const auto &query = *reinterpret_cast<const SaQuery *>(Elem->Msg);
    if (Elem->MsgLen < sizeof query)
        return;
    LOG(LOG_PMF, LOG_WARN, "[PMF]%s : PMF_PeerAction Action=%d\n", __func__, query.action);
    if (query.action == SA_QUERY_REQUEST)
        PMF_PeerSAQueryReqAction(pAd, Elem->Wcid, query);
    else if (query.action == SA_QUERY_RESPONSE)
        PMF_PeerSAQueryRspAction(pAd, Elem->Wcid, query);
}

void PMF_SAQueryConfirmTimeOut(void *, void *context, void *, void *)
{
    auto *entry = static_cast<MAC_TABLE_ENTRY *>(context);
    log_pmf_message(LOG_ERROR, "[PMF]%s - STA(%pM)\n", __func__, entry->Addr);
    entry->SecConfig.PmfCfg.SAQueryState = PMF_SA_QUERY_RESEND;
    PMF_MlmeSAQueryReq(entry->pAd, entry);
}

void PMF_SAQueryTimeOut(void *, void *context, void *, void *)
{
    auto *entry = static_cast<MAC_TABLE_ENTRY *>(context);
    VSMP_ADAPTER *pAd = entry->pAd;
    log_pmf_message(LOG_ERROR, "[PMF]%s - STA(%pM)\n", __func__, entry->Addr);
    // Deletes the station's entry, and sends a deauthentication. The station may still be there: it may have missed the
    // SA Query requests in power save or on another channel.
    if (!is_root_ap(entry))
        return MlmeDeAuthAction(pAd, entry, REASON_NO_LONGER_VALID, FALSE);
    stop_sa_query(&entry->SecConfig.PmfCfg);
    const u32 priv = priv_of_root_ap_entry(entry);
    if (CLIENT_CONN *conn = find_connection_by_priv(pAd, priv))
        conn->DownSubReason = APCLI_DISCONNECT_SUB_BEACON_MISS;
    MLME_DISASSOC_REQ request;
    DisassocParmFill(pAd, &request, entry->Addr, REASON_SENDER_LEFT);
    MlmeEnqueue(pAd, APCLI_ASSOC_STATE_MACHINE, APCLI_ASSOC_MSG_MLME_DISASSOC_REQ, sizeof request, &request, priv);
    MlmeWakeUp(pAd);
}
