#include "ql_wifi/embedded/ap/stations/ap_assoc.h"

#include "ql_wifi/embedded/ap/ap.h"
#include "ql_wifi/embedded/ap/channel/ap_greenap.h"
#include "ql_wifi/embedded/ap/client/ap_repeater.h"
#include "ql_wifi/embedded/ap/stations/ap_acl.h"
#include "ql_wifi/embedded/ap/stations/ap_assoc_parse.h"
#include "ql_wifi/embedded/ap/stations/ap_assoc_rsp.h"
#include "ql_wifi/embedded/ap/stations/ap_assoc_steps.h"
#include "ql_wifi/embedded/ap/stations/ap_disconnect.h"
#include "ql_wifi/embedded/ap/stations/ap_pmkid.h"
#include "ql_wifi/embedded/common/block_ack/ba_action.h"
#include "ql_wifi/embedded/common/frames/action.h"
#include "ql_wifi/embedded/common/frames/frame_view.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/hw_requests/hw_ctrl_req.h"
#include "ql_wifi/embedded/common/interfaces/wifi_sys_req.h"
#include "ql_wifi/embedded/common/tasks/state_machine.h"
#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/embedded/security/pmf.h"
#include "ql_wifi/embedded/security/wpa/rsn_ie.h"
#include "ql_wifi/embedded/security/wpa/wpa_install.h"
#include "ql_wifi/embedded/tx_rx/rx_indicate.h"
#include "ql_wifi/hw_ctrl/resources/wdev_list.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/mac_address.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/os/linux/timer.h"

#include <algorithm>

namespace {

constexpr u32 HANDSHAKE_DELAY_MS = 100; // from the association response to the first message of the handshake

const char *assoc_request_name(const AssocContext &context) { return context.is_reassoc ? "ReASSOC" : "ASSOC"; }

bool find_station_and_bss(AssocContext &context)
{
    const u8 *a = context.info.Addr2;
    context.pEntry = MacTableLookup(context.pAd, a);
    if (!context.pEntry) {
        LOG(LOG_SEC, LOG_ERROR, "NoAuth MAC - %pM\n", a);
        return false;
    }
    if (context.pEntry->EntryType != ENTRY_TYPE_STA_CLIENT)
        return false;
    if (context.pEntry->func_tb_idx >= MAX_MBSSID_NUM) {
        LOG(LOG_SEC, LOG_ERROR, "%s():pEntry bounding invalid wdev(apidx=%d)\n", "ap_cmm_peer_assoc_req_action",
            context.pEntry->func_tb_idx);
        return false;
    }
    LOG(LOG_SEC, LOG_INFO, "%s():pEntry->func_tb_idx=%d\n", "ap_cmm_peer_assoc_req_action",
        context.pEntry->func_tb_idx);

    // The station must have authenticated with the BSS to which it sends the request. An exception is a station with
    // management frame protection in another BSS: it first gets an SA query.
    context.wdev = WdevSearchByAddress(context.pAd, context.info.Addr1);
    const bool is_here = context.wdev && context.wdev->wdev_type == WDEV_TYPE_AP &&
                         (context.wdev == context.pEntry->wdev || is_pmf_active(context.pAd, context.pEntry));
    if (!is_here) {
        a = context.info.Addr1;
        LOG(LOG_SEC, LOG_ERROR, "Wrong Addr1 - %pM\n", a);
        return false;
    }
    context.mbss = bss_of(context.wdev);
    context.tr = &context.pAd->MacTab.tr_entry[context.pEntry->tr_tb_idx];
    if (!context.wdev->bss_ready) {
        LOG(LOG_SEC, LOG_ERROR, "%s(): AP is not ready, disallow new Association\n", "ap_cmm_peer_assoc_req_action");
        return false;
    }
    return true;
}

// --- after the association response ------------------------------------------------------------------------------

void set_handshake_addresses(AssocContext &context)
{
    SEC_HANDSHAKE &handshake = context.pEntry->SecConfig.Handshake;
    os_move_mem(handshake.AAddr, context.wdev->bssid, ADDR_LEN);
    os_move_mem(handshake.SAddr, context.pEntry->Addr, ADDR_LEN);
}

void schedule_handshake(const AssocContext &context)
{
    VSMPModTimer(&context.pEntry->SecConfig.Start4WayTimer, HANDSHAKE_DELAY_MS);
}

// Selects the PMK that the station and this BSS share from an earlier 802.1X authentication. False: the cache has none
// of the PMKs that the request names.
bool select_cached_pmk(AssocContext &context)
{
    u32 count = 0;
    const u8 *ids = WPA_ExtractSuiteFromRSNIE(context.info.RsnIe, context.info.RsnIeLen, RSNIE_PMKID_LIST, &count);
    for (u32 i = 0; ids && i < count && i < 4; i++) {
        const s32 index =
            VSMPValidatePMKIDCache(context.pAd, u8(context.wdev->func_idx), context.pEntry->Addr, ids + 16 * i);
        if (index < 0)
            continue;
        context.pEntry->PMKIDCacheIdx = u32(index);
        return true;
    }
    return false;
}

void start_station_key_setup(AssocContext &context)
{
    MAC_TABLE_ENTRY *pEntry = context.pEntry;
    SEC_CONFIG &sec = pEntry->SecConfig;
    pEntry->PMKIDCacheIdx = PMKID_CACHE_NONE;
    if (sec.AuthMode & AKM_KIND_PSK || (pEntry->WscCapable && context.wdev->SecConfig.AuthMode & AKM_KIND_PSK)) {
        if (!pEntry->RsnIeLen) {
            LOG(LOG_SEC, LOG_TRACE, "ASSOC - IF(vn%d) This is a WPS Client.\n\n", context.wdev->func_idx);
            return;
        }
        // With WscPeer 1, an EAPOL-Start of the station does not restart a running WPS exchange.
        pEntry->WscPeer = !pEntry->WscCapable;
        detach_wps_peer(context.mbss->WscControl, pEntry->Addr);
        set_handshake_addresses(context);
        os_move_mem(sec.PMK, context.wdev->SecConfig.PMK, sizeof sec.PMK);
        schedule_handshake(context);
        return;
    }
    if (sec.AuthMode & AKM_WPA2 && pEntry->RsnIeLen) {
        if (select_cached_pmk(context)) {
            if (!pEntry->EnqueueEapolStartTimerRunning && !pEntry->WscCapable) {
                pEntry->EnqueueEapolStartTimerRunning = 1;
                sec.Handshake.WpaState = WPA_STATE_PMK_READY;
                set_handshake_addresses(context);
                schedule_handshake(context);
                LOG(LOG_SEC, LOG_ERROR, "ASSOC - 2.PMKID matched and start key cache algorithm\n");
            }
            return;
        }
        LOG(LOG_SEC, LOG_ERROR, "ASSOC - 2.PMKID not found \n");
    }
    if (sec.AuthMode & AKM_KIND_8021X || (context.wdev->SecConfig.IEEE8021X && !pEntry->WscCapable)) {
        if (!pEntry->EnqueueEapolStartTimerRunning) {
            pEntry->EnqueueEapolStartTimerRunning = 2;
            schedule_handshake(context);
        }
    } else if (uses_wep(context)) {
        const u8 idx = context.wdev->SecConfig.DefaultKeyId;
        SEC_KEY_REQUEST request{.Operation = SEC_KEY_OP_ADD_PAIRWISE,
                                .Direction = SEC_KEY_DIR_BOTH,
                                .Cipher = sec.PairwiseCipher,
                                .Wcid = pEntry->wcid,
                                .BssIndex = u8(context.wdev->func_idx),
                                .KeyIdx = idx};
        os_move_mem(request.Key, sec.WepKey[idx & 3].Key, sizeof request.Key);
        request.KeyLen = sec.WepKey[idx & 3].KeyLen;
        os_move_mem(request.PeerAddr, pEntry->Addr, ADDR_LEN);
        if (HW_ADDREMOVE_KEYTABLE(context.pAd, &request) != STATUS_OK)
            disconnect_refused_station(context.pAd, pEntry->wcid);
    }
}

void complete_association(AssocContext &context)
{
    VSMP_ADAPTER *pAd = context.pAd;
    MAC_TABLE_ENTRY *pEntry = context.pEntry;
    pEntry->EnqueueEapolStartTimerRunning = 0;
    context.wdev->ForbidTx &= ~u32(FORBID_TX_NOT_READY);
    // With WPA, handle_authorized_station() is called after the handshake, which proves that the station owns its
    // address.
    if (context.tr->PortSecured == PORT_SECURED)
        handle_authorized_station(pAd, pEntry);
    pEntry->IsReassocSta = context.is_reassoc;

    if (pEntry->MaxHTPhyMode.MODE >= MODE_HTMIX) {
        pEntry->CapFlags |= STA_CAP_WMM;
        const bool has_partner = wlan_operate_get_ext_cha(context.wdev) != EXT_CHA_NONE;
        if (!is_5g_channel(context.wdev->channel) && has_partner && pEntry->HtCapInfo & HT_CAP_WIDTH_40)
            SendBeaconRequest(pAd, pEntry->wcid);
        VSMP_BASetup(pAd, context.tr, 5);
    }
    start_station_key_setup(context);
    if (greenap_get_capability(&pAd->GreenAp) && pAd->GreenAp.greenap_allow)
        greenap_check_peer_connection_at_link_up_down(pAd, context.wdev, &pAd->GreenAp);
    if (opens_port_at_once(context))
        open_port_when_chip_has_key(pAd, pEntry);
}

void refuse_and_delete_station(AssocContext &context)
{
    LOG(LOG_SEC, LOG_TRACE, "%s - Send %s response (Status=%d)...\n", assoc_request_name(context),
        assoc_request_name(context), STATUS_UNSPECIFIED);
    send_minimal_assoc_response(context.pAd, context.wdev, context.pEntry, &context.info,
                                {context.is_reassoc, context.only_b, STATUS_UNSPECIFIED});
    MacTableDeleteEntry(context.pAd, context.pEntry->wcid, context.info.Addr2);
}

void send_assoc_status(AssocContext &context, u16 status)
{
    LOG(LOG_SEC, LOG_TRACE, "%s - Send %s response (Status=%d)...\n", assoc_request_name(context),
        assoc_request_name(context), status);
    send_assoc_response(context.pAd, context.wdev, context.pEntry, &context.info,
                        {context.is_reassoc, context.only_b, status});
}

// Creates a new entry for a station that was told to associate again later (STATUS_TRY_LATER). Its old entry was
// deleted because the station didn't respond to the SA query. Such a station doesn't authenticate again.
void restore_deleted_station_entry(VSMP_ADAPTER *pAd, const MLME_QUEUE_ELEM *Elem)
{
    const u8 *to = &Elem->Msg[4], *from = &Elem->Msg[10];
    const u32 idx = get_apidx_by_addr(pAd, to);
    if (Elem->MsgLen < DISASSOC_LEN || idx >= pAd->ApCfg.BssidNum || idx >= MAX_MBSSID_NUM || is_zero_addr(from))
        return;
    MBSS_ENTRY &bss = pAd->ApCfg.MBSSID[idx];
    // With AKM_SHARED, only a new authentication can prove that the station has the WEP key.
    const bool needs_authentication = bss.wdev.SecConfig.AuthMode & AKM_SHARED;
    const auto was_told = [&](const ASSOC_COMEBACK &who) {
        return who.BssIndex == idx && same_address(from, who.Addr);
    };
    if (!bss.wdev.bss_ready || needs_authentication || MacTableLookup(pAd, from) ||
        std::ranges::none_of(pAd->ApCfg.AssocComeback, was_told))
        return;
    if (MAC_TABLE_ENTRY *pEntry = MacTableInsertEntry(pAd, from, &bss.wdev, ENTRY_TYPE_STA_CLIENT))
        pEntry->Sst = SST_AUTH;
}

void ap_cmm_peer_assoc_req_action(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem, bool is_reassoc)
{
    if (pAd->ApCfg.CmAssocBlocked == 1) {
        LOG(LOG_SEC, LOG_TRACE, "Disallow new Association\n");
        return;
    }
    restore_deleted_station_entry(pAd, Elem);
    AssocContext context;
    os_zero_mem(&context, sizeof context);
    context.pAd = pAd;
    context.is_reassoc = is_reassoc;
    if (!PeerAssocReqCmmSanity(pAd, is_reassoc, Elem, Elem->MsgLen, &context.info) || !find_station_and_bss(context))
        return;
    context.only_b = has_only_11b_rates(context.info);
    if (is_pmf_active(pAd, context.pEntry)) {
        send_assoc_status(context, STATUS_TRY_LATER);
        // One record for each WCID, since several stations may have to associate again later.
        ASSOC_COMEBACK &who = pAd->ApCfg.AssocComeback[context.pEntry->wcid];
        who.BssIndex = context.wdev->func_idx;
        os_move_mem(who.Addr, context.info.Addr2, ADDR_LEN);
        PMF_MlmeSAQueryReq(pAd, context.pEntry);
        return;
    }

    const SavedSecurity before{context.pEntry};
    update_station_wps_capability(context);
    if (!has_ssid_of_bss(context)) {
        before.restore_security(context.pEntry);
        return;
    }
    context.refused_by_acl = !ApCheckAccessControlList(pAd, context.info.Addr2, u8(context.wdev->func_idx));
    if (!is_admitted_by_acl_or_wps(context) || !has_sufficient_rssi(context, Elem)) {
        refuse_and_delete_station(context);
        return;
    }
    LOG(LOG_SEC, LOG_TRACE, "%s - MBSS(%d), receive %s request from %pM\n", assoc_request_name(context),
        context.wdev->func_idx, assoc_request_name(context), context.info.Addr2);

    const u16 status = check_assoc_and_store_security(context);
    if (status != STATUS_OK_TO_JOIN) {
        before.restore_security(context.pEntry);
        send_assoc_status(context, status);
        return;
    }
    end_previous_association(context, before);
    store_station_rates(context);
    if (!associate_station(context))
        return;
    if (context.info.VhtCapLen && context.wdev->PhyMode & WMODE_AC) {
        LOG(LOG_SEC, LOG_INFO, "%s():Peer is VHT capable device!\n", "ap_cmm_peer_assoc_req_action");
        os_move_mem(context.pEntry->ExtCapInfo, context.info.ExtCapInfo, sizeof context.pEntry->ExtCapInfo);
        LOG(LOG_SEC, LOG_INFO, "\tOperatingModeNotification=%d\n", context.info.ExtCapInfo[7] >> 6 & 1);
    }
    send_assoc_status(context, status);
    complete_association(context);
}

void APPeerAssocReqAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem) { ap_cmm_peer_assoc_req_action(pAd, Elem, false); }
void APPeerReassocReqAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem) { ap_cmm_peer_assoc_req_action(pAd, Elem, true); }

constexpr StateMachineRow kRows[] = {
    {0, AP_ASSOC_MSG_MLME_DISASSOC_REQ, APMlmeDisassocReqAction},
    {0, AP_ASSOC_MSG_PEER_DISASSOC_REQ, APPeerDisassocReqAction},
    {0, AP_ASSOC_MSG_PEER_ASSOC_REQ, APPeerAssocReqAction},
    {0, AP_ASSOC_MSG_PEER_REASSOC_REQ, APPeerReassocReqAction},
};

} // namespace

void APAssocStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *machine, STATE_MACHINE_FUNC table[])
{
    init_state_machine(machine, table, 1, AP_ASSOC_MSG_NUM, kRows);
}

static void announce_station_to_bridge(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *pEntry)
{
    const u8 *a = pEntry->Addr;
    NDIS_PACKET *pkt = VsmpOsPktIappMakeUp(pEntry->wdev->if_dev, a);
    if (!pkt)
        return;
    announce_802_3_packet(pAd, pkt, OPMODE_AP);
    LOG(LOG_SEC, LOG_TRACE, "####### Send L2 Frame Mac=%pM\n", a);
}

// Ends a repeater client that was started for the station earlier. Its keys may be invalid, because the station may
// have joined the root access point itself since then. The station's next packet over a link starts a new client.
void handle_authorized_station(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *pEntry)
{
    pEntry->IsBehindNeighbourAp = FALSE;
    disconnect_repeater_client(pAd, pEntry->Addr, APCLI_DISCONNECT_SUB_REMOVE_STA);
    disconnect_repeater_client_by_fake_mac(pAd, pEntry->Addr);
    announce_station_to_bridge(pAd, pEntry);
}
