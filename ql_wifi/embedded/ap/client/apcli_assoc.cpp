// The association machine: sends the association request of a client link or repeater client, and handles the response.
// Before the request, it reserves a station table entry for the root access point.
#include "ql_wifi/embedded/ap/client/ap_apcli_machines.h"
#include "ql_wifi/embedded/ap/client/apcli_frame.h"
#include "ql_wifi/embedded/ap/client/apcli_sync.h"
#include "ql_wifi/embedded/common/frames/frame_view.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/frames/sanity.h"
#include "ql_wifi/embedded/common/frames/vendor_ie.h"
#include "ql_wifi/embedded/common/modes/mlme_rates.h"
#include "ql_wifi/embedded/common/modes/vht_elements.h"
#include "ql_wifi/embedded/common/tasks/mlme.h"
#include "ql_wifi/embedded/common/tasks/state_machine.h"
#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/embedded/security/wpa/rsn_ie.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/timer.h"
#include "ql_wifi/txbf/cmm_txbf_ql.h"

namespace {

constexpr u8 WMODE_HT = WMODE_GN | WMODE_AN;
constexpr u16 STATION_CAPABILITIES = 0x0533;
enum : u8 { IE_HT_CAP_OLD = 52, IE_ADD_HT_OLD = 53 };

void finish_association_attempt(VSMP_ADAPTER *pAd, const LinkOrClient &who, u16 status)
{
    who.conn->AssocState = APCLI_ASSOC_ST_IDLE;
    queue_link_ctrl_message(pAd, who, APCLI_CTRL_MSG_ASSOC_RSP, status);
}

// --- the root access point's station table entry -----------------------------------------------------------------
// Decides whether management frames are protected (PMF), and builds the RSN or WPA element of the link or repeater
// client. PMF is used if the link and the access point both support it, and the network uses WPA2. The element is sent
// in the association request, and again in message 2 of the handshake.
void set_pmf_and_build_rsne(const LinkOrClient &who, MAC_TABLE_ENTRY *root)
{
    const JOIN_RECORD &aux = who.link->MlmeAux;
    const PMF_CONFIG &own = who.link->wdev.SecConfig.PmfCfg;
    PMF_CONFIG &pmf = root->SecConfig.PmfCfg;
    pmf.MFPC = own.MFPC;
    pmf.MFPR = own.MFPR;
    pmf.PmfInUse = own.MFPC && aux.RsnCap & RSN_CAP_MFPC && aux.AKMMap & AKM_KIND_RSN;
    pmf.Sha256InUse = pmf.PmfInUse && aux.OffersSha256;
    WPAMakeRSNIE(WDEV_TYPE_APCLI, &root->SecConfig);
}

// Deletes a station of ours whose MAC address is the root access point's BSSID. Otherwise, handshake messages from the
// root access point would be handled as messages from the station.
void delete_station_with_bssid(VSMP_ADAPTER *pAd, const u8 *bssid)
{
    const MAC_TABLE_ENTRY *namesake = MacTableLookup(pAd, bssid);
    if (namesake && namesake->EntryType == ENTRY_TYPE_STA_CLIENT)
        MacTableDeleteEntry(pAd, namesake->wcid, bssid);
}

MAC_TABLE_ENTRY *reserve_root_ap_entry(VSMP_ADAPTER *pAd, const LinkOrClient &who)
{
    delete_reserved_root_ap_entry(pAd, who);
    delete_station_with_bssid(pAd, who.link->MlmeAux.Bssid);
    const u32 type = who.client ? ENTRY_TYPE_REPEATER_CLI : ENTRY_TYPE_APCLI_ROOT;
    MAC_TABLE_ENTRY *root = MacTableInsertEntry(pAd, who.link->MlmeAux.Bssid, &who.link->wdev, type, who.cli_idx());
    if (!root) {
        LOG(LOG_CLIENT, LOG_ERROR, who.client ? "repeater pEntry insert fail\n" : "apcli pEntry insert fail\n");
        return nullptr;
    }
    who.conn->pre_entry_alloc = TRUE;
    who.conn->RootWcid = root->wcid;
    set_pmf_and_build_rsne(who, root);
    return root;
}

// --- the association request -------------------------------------------------------------------------------------
// Returns the beamforming role for the association request, as a value of ETxBfEnCond. With the repeater function on,
// only one repeater client (ClonedStaBfCliIdx) announces that the root access point may sound it. This is the first
// client whose host is one of our stations, on a BSS with beamforming.
u32 reserve_beamforming_role(VSMP_ADAPTER *pAd, const LinkOrClient &who)
{
    constexpr u32 not_sounded = 2, sounded = 1;
    const WDEV &wdev = who.link->wdev;
    if (!HcIsBfCapSupport(&wdev))
        return 0;
    if (!pAd->ApCfg.RepeaterEnable)
        return pAd->CommonCfg.ETxBfEnCond;
    if (!who.client || (pAd->ClonedStaBfValid && pAd->ClonedStaBfCliIdx != who.client->CliIdx))
        return not_sounded;
    const u8 *a = who.client->RealMac;
    LOG(LOG_CLIENT, LOG_TRACE, "%s : OriginalAddress[0~5] = %x:%x:%x:%x:%x:%x\n", "ApCliMlmeAssocReqAction", a[0], a[1],
        a[2], a[3], a[4], a[5]);
    const MAC_TABLE_ENTRY *station = MacTableLookup(pAd, a);
    if (!station || station->EntryType != ENTRY_TYPE_STA_CLIENT || !HcIsBfCapSupport(station->wdev)) {
        LOG(LOG_CLIENT, LOG_TRACE, "%s : HT This entry isn't belong to cloned STA!!!=============== \n",
            "ApCliMlmeAssocReqAction");
        return not_sounded;
    }
    pAd->ClonedStaBfValid = TRUE;
    pAd->ClonedStaBfCliIdx = who.client->CliIdx;
    return sounded;
}

bool must_disable_ht(VSMP_ADAPTER *pAd, const JOIN_RECORD &aux)
{
    if (!pAd->CommonCfg.HtDisallowTKIP || !(aux.PairwiseCipher & (CIPHER_WEP | CIPHER_TKIP)) ||
        aux.PairwiseCipher & CIPHER_CCMP128)
        return false;
    LOG(LOG_CLIENT, LOG_TRACE, "%s : Force AP-client as Non-HT mode\n", "ApCliMlmeAssocReqAction");
    return true;
}

void add_ht_and_vht_elements(VSMP_ADAPTER *pAd, const LinkOrClient &who, ClientFrame &frame)
{
    WDEV *wdev = &who.link->wdev;
    HT_CAPABILITY cap;
    os_move_mem(&cap, who.link->MlmeAux.HtCap, sizeof cap);
    const u32 condition = reserve_beamforming_role(pAd, who);
    if (pAd->chipCap.txbf_support)
        ql_WrapSetETxBFCap(pAd, wdev, condition, &cap.TxBFCap);
    frame.add_element(IE_HT_CAP, &cap, sizeof cap);

    // build_vht_ies() reads the beamforming role from ETxBfEnCond, which therefore changes for this call. Bottom halves
    // are disabled meanwhile, so that no beacon is built with this role.
    BhOff guard;
    const u32 of_card = pAd->CommonCfg.ETxBfEnCond;
    pAd->CommonCfg.ETxBfEnCond = condition;
    frame.advance_length(build_vht_ies({pAd, wdev, FrameKind::AssocReq, wdev->channel, nullptr}, frame.room()));
    pAd->CommonCfg.ETxBfEnCond = of_card;
}

void add_security_elements(const SEC_CONFIG &sec, ClientFrame &frame)
{
    for (u32 i = 0; i < std::size(sec.RSNE_Type); i++)
        if (sec.RSNE_Type[i])
            frame.add_element(sec.RSNE_EID[i], sec.RSNE_Content[i], sec.RSNE_Len[i]);
}

void add_assoc_request_elements(VSMP_ADAPTER *pAd, const LinkOrClient &who, const MAC_TABLE_ENTRY *root,
                                ClientFrame &frame)
{
    constexpr u8 wmm_information[] = {0x00, 0x50, 0xF2, 2, 0, 1, 0}; // no U-APSD: a client link never sleeps
    constexpr u32 vendor_len_max = 44;
    const APCLI_ENTRY &link = *who.link;
    JOIN_RECORD &aux = who.link->MlmeAux;
    frame.add_element(IE_SSID, aux.Ssid, aux.SsidLen);
    frame.add_element(IE_RATES, aux.SupRate, aux.SupRateLen);
    if (aux.ExtRateLen)
        frame.add_element(IE_EXT_RATES, aux.ExtRate, aux.ExtRateLen);
    if (must_disable_ht(pAd, aux))
        aux.HtCapLen = 0; // leaves the HT elements out of the request, and ignores those of the response
    if (aux.HtCapLen && link.wdev.PhyMode & WMODE_HT)
        add_ht_and_vht_elements(pAd, who, frame);
    if (frame.room().size() >= vendor_len_max)
        frame.advance_length(build_vendor_ie(pAd, &link.wdev, frame.room().data()));
    if (aux.Edca.bValid)
        frame.add_element(IE_VENDOR, wmm_information, sizeof wmm_information);
    if (is_wps_window_open(link.WscControl))
        frame.advance_length(WscBuildAssocReqIE(pAd, link.ifIndex, frame.room()));
    else if (aux.AKMMap & AKM_KIND_PSK)
        add_security_elements(root->SecConfig, frame);
}

void ApCliMlmeAssocReqAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    const LinkOrClient who = find_link_or_client(pAd, Elem->Priv);
    // Ignores the request if the connection has ended: nothing would free the station entry that is reserved below.
    if (!who || who.conn->CtrlState != APCLI_LINK_ASSOCIATING)
        return;
    MLME_ASSOC_REQ request;
    if (!MlmeAssocReqSanity(pAd, Elem->Msg, Elem->MsgLen, &request)) {
        LOG(LOG_CLIENT, LOG_ERROR, "APCLI_ASSOC - ApCliMlmeAssocReqAction() sanity check failed. BUG!!!!!! \n");
        finish_association_attempt(pAd, who, MLME_STATUS_SANITY_FAIL);
        return;
    }
    VSMPCancelTimer(&who.conn->AssocTimer, nullptr);
    ClientFrame frame(pAd, who, FrameKind::AssocReq, request.Addr, request.Addr);
    const MAC_TABLE_ENTRY *root = frame ? reserve_root_ap_entry(pAd, who) : nullptr;
    if (!root) {
        if (!frame)
            LOG(LOG_CLIENT, LOG_ERROR, "APCLI_ASSOC - ApCliMlmeAssocReqAction() allocate memory failed \n");
        finish_association_attempt(pAd, who, MLME_STATUS_NO_RESOURCE);
        return;
    }
    LOG(LOG_CLIENT, LOG_TRACE, "APCLI_ASSOC - Send ASSOC request...\n");
    frame.add(le16(request.CapabilityInfo));
    frame.add(le16(request.ListenIntv));
    add_assoc_request_elements(pAd, who, root, frame);
    frame.send();
    VSMPModTimer(&who.conn->AssocTimer, request.Timeout);
    who.conn->AssocState = APCLI_ASSOC_ST_WAIT_RSP;
}

// --- the association response ------------------------------------------------------------------------------------
struct AssocResponse {
    u8 sender[ADDR_LEN];
    u16 capability, status, aid;
    u8 rates[12], rates_len, more_rates[12], more_rates_len;
    u8 ht_cap[26], ht_cap_len, ht_op[22], ht_op_len;
    u8 vht_cap[12], vht_cap_len, vht_op[5], vht_op_len;
    EDCA_SET edca;
};

void parse_assoc_response_element(AssocResponse *rsp, const FrameElement &element)
{
    constexpr u8 any = 0; // value of "length": the element may be longer than the part that is stored
    const struct {
        u8 id, other_id, length;
        u8 *to, *to_len;
        u8 most;
        const char *wrong;
    } rows[] = {
        {IE_HT_CAP, IE_HT_CAP_OLD, any, rsp->ht_cap, &rsp->ht_cap_len, sizeof rsp->ht_cap, "%s():wrong IE_HT_CAP\n"},
        {IE_HT_OPERATION, IE_ADD_HT_OLD, any, rsp->ht_op, &rsp->ht_op_len, sizeof rsp->ht_op, "%s():wrong IE_ADD_HT\n"},
        {IE_VHT_CAP, IE_VHT_CAP, sizeof rsp->vht_cap, rsp->vht_cap, &rsp->vht_cap_len, sizeof rsp->vht_cap,
         "%s():wrong IE_VHT_CAP\n"},
        {IE_VHT_OPERATION, IE_VHT_OPERATION, sizeof rsp->vht_op, rsp->vht_op, &rsp->vht_op_len, sizeof rsp->vht_op,
         "%s():wrong IE_VHT_OP\n"},
    };
    constexpr char who[] = "ApCliPeerAssocRspSanity";
    const u32 len = u32(element.body.size());
    for (const auto &row : rows) {
        if (element.id != row.id && element.id != row.other_id)
            continue;
        if (len < row.most || (row.length != any && len != row.length)) {
            LOG(LOG_CLIENT, LOG_ERROR, row.wrong, who);
            return;
        }
        os_move_mem(row.to, element.body.data(), row.most);
        *row.to_len = row.most;
        return;
    }
    if (element.id == IE_EXT_RATES) {
        if (len > sizeof rsp->more_rates)
            return;
        os_move_mem(rsp->more_rates, element.body.data(), len);
        rsp->more_rates_len = u8(len);
    } else if (element.id == IE_SECONDARY_CHANNEL) {
        if (len != 1)
            LOG(LOG_CLIENT, LOG_ERROR, "%s():wrong IE_SECONDARY_CH_OFFSET\n", who);
    } else if (element.id == IE_VENDOR && len == 24 && starts_with_bytes(element.body, OUI_WMM_PARM)) {
        parse_wmm_parameters(&rsp->edca, element.body);
    } else {
        LOG(LOG_CLIENT, LOG_TRACE, "%s():ignore unrecognized EID = %d\n", who, element.id);
    }
}

// False: the response is too short, or contains no valid rates. A response that refuses the association may end after
// its status code.
bool ApCliPeerAssocRspSanity(const MLME_QUEUE_ELEM *Elem, AssocResponse *rsp)
{
    constexpr u32 sender_at = 10, body_at = 24, status_end = 28, rates_at = 30;
    const FrameView frame{
        std::span(Elem->Msg).first(Elem->MsgLen < sizeof Elem->Msg ? Elem->MsgLen : sizeof Elem->Msg)};
    os_zero_mem(rsp, sizeof *rsp);
    if (!frame.has(status_end))
        return false;
    os_move_mem(rsp->sender, &frame.left[sender_at], ADDR_LEN);
    rsp->capability = frame.get_le16(body_at);
    rsp->status = frame.get_le16(body_at + 2);
    if (rsp->status != 0)
        return true;
    rsp->aid = frame.get_le16(body_at + 4) & 0x3FFF;
    FrameView view = frame.from(rates_at);
    const FrameElement rates = next_element(&view);
    if (!rates.valid() || rates.id != IE_RATES || rates.body.size() > sizeof rsp->rates) {
        LOG(LOG_CLIENT, LOG_ERROR, "%s(): fail - wrong SupportedRates IE\n", __func__);
        return false;
    }
    rsp->rates_len = u8(rates.body.size());
    os_move_mem(rsp->rates, rates.body.data(), rsp->rates_len);
    for (FrameElement element = next_element(&view); element.valid(); element = next_element(&view))
        parse_assoc_response_element(rsp, element);
    return true;
}

void apply_assoc_response_ht(VSMP_ADAPTER *pAd, APCLI_ENTRY &link, const AssocResponse &rsp)
{
    constexpr u16 for_all = HT_OP_PROTECTION | HT_OP_NON_GF;
    JOIN_RECORD &aux = link.MlmeAux;
    const auto *op = rsp.ht_op_len ? reinterpret_cast<const HT_OPERATION *>(rsp.ht_op) : nullptr;
    auto &in_force = reinterpret_cast<HT_OPERATION &>(aux.HtOp);
    if (op)
        in_force.Info2 = u16((in_force.Info2 & ~for_all) | (op->Info2 & for_all));
    ApCliCheckHt(pAd, link, reinterpret_cast<const HT_CAPABILITY &>(rsp.ht_cap), op);
    if (HT_OPERATION *operates = wlan_operate_get_addht(&link.wdev))
        os_move_mem(operates, &in_force, sizeof *operates);
}

// Stores the contents of the response in the link's join record. Call it only for the link itself: responses to
// repeater clients don't change the record.
void ApCliAssocPostProc(VSMP_ADAPTER *pAd, APCLI_ENTRY &link, const AssocResponse &rsp)
{
    constexpr u8 infrastructure = 1;
    JOIN_RECORD &aux = link.MlmeAux;
    const u8 mode = link.wdev.PhyMode;
    aux.BssType = infrastructure;
    aux.CapabilityInfo = rsp.capability & STATION_CAPABILITIES;
    aux.Aid = rsp.aid;
    aux.Edca = rsp.edca;
    aux.SupRateLen = rsp.rates_len;
    aux.ExtRateLen = rsp.more_rates_len;
    os_move_mem(aux.SupRate, rsp.rates, sizeof aux.SupRate);
    os_move_mem(aux.ExtRate, rsp.more_rates, sizeof aux.ExtRate);
    VSMPCheckRates(pAd, aux.SupRate, &aux.SupRateLen, mode);
    VSMPCheckRates(pAd, aux.ExtRate, &aux.ExtRateLen, mode);

    const bool ht = rsp.ht_cap_len && mode & WMODE_HT && aux.HtCapLen;
    LOG(LOG_CLIENT, LOG_TRACE, ht ? "%s===> 11n HT STA\n" : "%s===> legacy STA\n", __func__);
    if (ht)
        apply_assoc_response_ht(pAd, link, rsp);
    else
        aux.HtCapLen = 0;

    aux.VhtCapLen = aux.VhtOpLen = 0;
    if (!(mode & WMODE_AC) || !ht || !rsp.vht_cap_len || !rsp.vht_op_len)
        return;
    LOG(LOG_CLIENT, LOG_TRACE, "There is vht le at Assoc Rsp ifIndex=%d vht_cap_len=%d\n", link.ifIndex,
        rsp.vht_cap_len);
    aux.VhtCapLen = rsp.vht_cap_len;
    aux.VhtOpLen = rsp.vht_op_len;
    os_move_mem(aux.VhtCap, rsp.vht_cap, sizeof aux.VhtCap);
    os_move_mem(aux.VhtOp, rsp.vht_op, sizeof aux.VhtOp);
}

void ApCliPeerAssocRspAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    const LinkOrClient who = find_link_or_client(pAd, Elem->Priv);
    AssocResponse rsp;
    if (!who)
        return;
    if (!ApCliPeerAssocRspSanity(Elem, &rsp)) {
        LOG(LOG_CLIENT, LOG_ERROR, "APCLI_ASSOC - ApCliPeerAssocRspAction() sanity check fail\n");
        return;
    }
    if (!os_equal_mem(rsp.sender, who.link->MlmeAux.Bssid, ADDR_LEN))
        return;
    LOG(LOG_CLIENT, LOG_TRACE, "APCLI_ASSOC - receive ASSOC_RSP to me (status=%d)\n", rsp.status);
    VSMPCancelTimer(&who.conn->AssocTimer, nullptr);
    if (rsp.status != 0)
        delete_reserved_root_ap_entry(pAd, who);
    else if (!who.client)
        ApCliAssocPostProc(pAd, *who.link, rsp);
    finish_association_attempt(pAd, who, rsp.status);
}

// --- timeouts and disassociation ---------------------------------------------------------------------------------
void ApCliAssocTimeoutAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    const LinkOrClient who = find_link_or_client(pAd, Elem->Priv);
    if (!who)
        return;
    LOG(LOG_CLIENT, LOG_TRACE, "APCLI_ASSOC - ApCliAssocTimeoutAction\n");
    delete_reserved_root_ap_entry(pAd, who);
    who.conn->AssocState = APCLI_ASSOC_ST_IDLE;
    queue_link_ctrl_message(pAd, who, APCLI_CTRL_MSG_ASSOC_REQ_TIMEOUT);
}

void ApCliInvalidStateWhenAssoc(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    const LinkOrClient who = find_link_or_client(pAd, Elem->Priv);
    if (!who)
        return;
    LOG(LOG_CLIENT, LOG_TRACE, "APCLI_ASSOC - ApCliInvalidStateWhenAssoc(state=%ld), reset APCLI_ASSOC state machine\n",
        who.conn->AssocState);
    delete_reserved_root_ap_entry(pAd, who);
    finish_association_attempt(pAd, who, MLME_STATUS_REJECTED);
}

void ApCliInvalidStateWhenDisassoc(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    const LinkOrClient who = find_link_or_client(pAd, Elem->Priv);
    if (!who)
        return;
    delete_reserved_root_ap_entry(pAd, who);
    LOG(LOG_CLIENT, LOG_TRACE,
        "APCLI_ASSOC - InvalidStateWhenApCliDisassoc(state=%ld), reset APCLI_ASSOC state machine\n",
        who.conn->AssocState);
    who.conn->AssocState = APCLI_ASSOC_ST_IDLE;
    queue_link_ctrl_message(pAd, who, APCLI_CTRL_MSG_DEASSOC_RSP, MLME_STATUS_REJECTED);
}

void ApCliMlmeDisassocReqAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    const LinkOrClient who = find_link_or_client(pAd, Elem->Priv);
    MLME_DISASSOC_REQ request;
    if (!who || Elem->MsgLen < sizeof request)
        return;
    os_move_mem(&request, Elem->Msg, sizeof request);
    delete_reserved_root_ap_entry(pAd, who);
    const u8 *a = request.Addr;
    LOG(LOG_CLIENT, LOG_TRACE, "APCLI_ASSOC - Send DISASSOC request [BSSID::%pM] \n", a);
    const Status status =
        queue_deauth_or_disassoc_frame(pAd, {FrameKind::Disassoc, a, {who.own_addr(), a}, request.Reason, 0});
    if (status == STATUS_NO_RESOURCE)
        LOG(LOG_CLIENT, LOG_ERROR, "APCLI_ASSOC - ApCliMlmeDisassocReqAction() allocate memory failed\n");
    who.conn->AssocState = APCLI_ASSOC_ST_IDLE;
    queue_link_ctrl_message(pAd, who, APCLI_CTRL_MSG_DEASSOC_RSP,
                            status == STATUS_NO_RESOURCE ? u16(MLME_STATUS_NO_RESOURCE) : u16(0));
}

void ApCliPeerDisassocAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    const LinkOrClient who = find_link_or_client(pAd, Elem->Priv);
    PEER_DEAUTH disassoc;
    if (!who)
        return;
    if (!PeerDisassocSanity(pAd, Elem->Msg, Elem->MsgLen, &disassoc)) {
        LOG(LOG_CLIENT, LOG_ERROR, "APCLI_ASSOC - ApCliPeerDisassocAction() sanity check fail\n");
        return;
    }
    if (!os_equal_mem(disassoc.Addr2, who.link->MlmeAux.Bssid, ADDR_LEN))
        return;
    delete_reserved_root_ap_entry(pAd, who);
    who.conn->AssocState = APCLI_ASSOC_ST_IDLE;
    who.conn->DownSubReason = disassoc.Reason;
    queue_link_ctrl_message(pAd, who, APCLI_CTRL_MSG_PEER_DEASSOC_REQ);
}

void queue_link_assoc_timeout(void *, void *context, void *, void *)
{
    const auto *link = static_cast<APCLI_ENTRY *>(context);
    LOG(LOG_CLIENT, LOG_TRACE, "APCLI_ASSOC - enqueue APCLI_MT2_ASSOC_TIMEOUT \n");
    MlmeEnqueue(link->pAd, APCLI_ASSOC_STATE_MACHINE, APCLI_ASSOC_MSG_TIMEOUT, 0, nullptr, link->ifIndex);
    MlmeWakeUp(link->pAd);
}

constexpr StateMachineRow kRows[] = {
    {APCLI_ASSOC_ST_IDLE, APCLI_ASSOC_MSG_MLME_ASSOC_REQ, ApCliMlmeAssocReqAction},
    {APCLI_ASSOC_ST_IDLE, APCLI_ASSOC_MSG_MLME_DISASSOC_REQ, ApCliMlmeDisassocReqAction},
    {APCLI_ASSOC_ST_IDLE, APCLI_ASSOC_MSG_PEER_DISASSOC_REQ, ApCliPeerDisassocAction},
    {APCLI_ASSOC_ST_WAIT_RSP, APCLI_ASSOC_MSG_MLME_ASSOC_REQ, ApCliInvalidStateWhenAssoc},
    {APCLI_ASSOC_ST_WAIT_RSP, APCLI_ASSOC_MSG_MLME_DISASSOC_REQ, ApCliInvalidStateWhenDisassoc},
    {APCLI_ASSOC_ST_WAIT_RSP, APCLI_ASSOC_MSG_PEER_DISASSOC_REQ, ApCliPeerDisassocAction},
    {APCLI_ASSOC_ST_WAIT_RSP, APCLI_ASSOC_MSG_PEER_ASSOC_RSP, ApCliPeerAssocRspAction},
    {APCLI_ASSOC_ST_WAIT_RSP, APCLI_ASSOC_MSG_TIMEOUT, ApCliAssocTimeoutAction},
};

} // namespace

void delete_reserved_root_ap_entry(VSMP_ADAPTER *pAd, const LinkOrClient &who)
{
    CLIENT_CONN &conn = *who.conn;
    if (conn.bValid)
        return;
    if (conn.pre_entry_alloc)
        delete_root_ap_entry(pAd, conn);
    conn.pre_entry_alloc = FALSE;
    conn.RootWcid = who.client ? 255 : 0;
}

void ApCliAssocStateMachineInit(VSMP_ADAPTER *pAd, STATE_MACHINE *machine, STATE_MACHINE_FUNC *table)
{
    init_state_machine(machine, table, APCLI_ASSOC_ST_NUM, APCLI_ASSOC_MSG_NUM, kRows);
    for (APCLI_ENTRY &link : pAd->ApCfg.ApCliTab)
        VSMPInitTimer(pAd, &link.AssocTimer, vsmp_timer_callback<queue_link_assoc_timeout>, &link, FALSE);
}
