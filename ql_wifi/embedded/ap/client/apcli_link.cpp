#include "ql_wifi/embedded/ap/client/apcli_link.h"

#include "ql_wifi/embedded/ap/client/ap_repeater.h"
#include "ql_wifi/embedded/ap/client/apcli_conn.h"
#include "ql_wifi/embedded/ap/stations/ap_sync.h"
#include "ql_wifi/embedded/common/channels/bss_table.h"
#include "ql_wifi/embedded/common/channels/channel.h"
#include "ql_wifi/embedded/common/hw_requests/hw_ctrl_req.h"
#include "ql_wifi/embedded/common/interfaces/wifi_sys.h"
#include "ql_wifi/embedded/common/modes/ht_station.h"
#include "ql_wifi/embedded/common/modes/mlme_rates.h"
#include "ql_wifi/embedded/common/modes/peer_info.h"
#include "ql_wifi/embedded/common/power/tx_power.h"
#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/embedded/security/sec_cmm.h"
#include "ql_wifi/embedded/security/wpa/rsn_ie.h"
#include "ql_wifi/embedded/security/wpa/wpa_install.h"
#include "ql_wifi/embedded/security/wpa/wpa_keys.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/radio/rate_adapt.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/random.h"
#include "ql_wifi/os/linux/time.h"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace {

struct JoinContext {
    VSMP_ADAPTER *pAd;
    LinkOrClient who;
    WDEV *wdev;
    JOIN_RECORD *aux;
    MAC_TABLE_ENTRY *root;
    TR_ENTRY *tr;
};

// --- security ----------------------------------------------------------------------------------------------------
void copy_wep_keys(const JoinContext &context)
{
    SEC_CONFIG &sec = context.root->SecConfig, &own = context.wdev->SecConfig;
    os_move_mem(sec.WepKey, own.WepKey, sizeof sec.WepKey);
    own.GroupKeyId = sec.DefaultKeyId = own.DefaultKeyId;
}

void prepare_wpa_handshake(const JoinContext &context)
{
    SEC_CONFIG &sec = context.root->SecConfig;
    const SEC_CONFIG &own = context.wdev->SecConfig;
    if (context.who.client) { // copies the link's PMK, since deriving it takes 16,384 hashes
        os_move_mem(sec.PMK, context.pAd->MacTab.Content[context.who.link->RootWcid].SecConfig.PMK, sizeof sec.PMK);
    } else if (!(sec.AuthMode & AKM_KIND_PSK) ||
               !SetWPAPSKKey(context.pAd, own.PSK, u32(std::strlen(own.PSK)),
                             reinterpret_cast<const u8 *>(context.aux->Ssid), context.aux->SsidLen, sec.PMK)) {
        os_random_bytes(sec.PMK, sizeof sec.PMK); // without a passphrase, a random key makes every handshake fail
        if (sec.AuthMode & AKM_KIND_PSK)
            LOG(LOG_CLIENT, LOG_ERROR, "%s: (apcli%d) has no passphrase\n", "ApCliLinkUp", context.who.link->ifIndex);
    }
    SEC_HANDSHAKE &state = sec.Handshake;
    os_move_mem(state.AAddr, context.aux->Bssid, ADDR_LEN);
    os_move_mem(state.SAddr, context.who.own_addr(), ADDR_LEN);
    os_zero_mem(state.ReplayCounter, sizeof state.ReplayCounter);
    if (sec.AuthMode & AKM_KIND_WPA)
        state.WpaState = WPA_STATE_PMK_READY;
}

void set_root_ap_security_and_sst(const JoinContext &context)
{
    SEC_CONFIG &sec = context.root->SecConfig;
    // From now on, MFPC and MFPR contain the root access point's capabilities.
    sec.PmfCfg.MFPC = (context.aux->RsnCap & RSN_CAP_MFPC) != 0;
    sec.PmfCfg.MFPR = (context.aux->RsnCap & RSN_CAP_MFPR) != 0;
    if (sec.PairwiseCipher & CIPHER_WEP)
        copy_wep_keys(context);
    else
        prepare_wpa_handshake(context);
    sec.GroupKeyId = context.wdev->SecConfig.GroupKeyId;
    LOG(LOG_CLIENT, LOG_TRACE, "%s: (apcli%d) connect AKM(0x%x)=%s, PairwiseCipher(0x%x)=%s, GroupCipher(0x%x)=%s\n",
        "ApCliLinkUp", context.who.link->ifIndex, sec.AuthMode, GetAuthModeStr(sec.AuthMode), sec.PairwiseCipher,
        GetEncryModeStr(sec.PairwiseCipher), sec.GroupCipher, GetEncryModeStr(sec.GroupCipher));
    LOG(LOG_CLIENT, LOG_TRACE, "%s(): PairwiseKeyId=%d, GroupKeyId=%d\n", "ApCliLinkUp", sec.DefaultKeyId,
        sec.GroupKeyId);
    context.root->Sst = SST_ASSOC;
}

// Disconnects the link or repeater client if the firmware has refused an entry or a key for this connection, which
// would then receive nothing. A link joins again.
void disconnect_if_refused(const JoinContext &context, Status answer)
{
    if (answer != STATUS_OK)
        request_link_or_client_disconnect(context.pAd, context.who.Priv, APCLI_DISCONNECT_SUB_NONE);
}

void install_wep_keys_and_open_port(const JoinContext &context)
{
    const SEC_CONFIG &sec = context.root->SecConfig;
    const auto install = [&](u32 operation, u32 direction, u32 cipher, u8 wcid, u8 key_id) {
        const SEC_WEP_KEY &key = sec.WepKey[key_id & 3];
        SEC_KEY_REQUEST request{.Operation = operation,
                                .Direction = direction,
                                .Cipher = cipher,
                                .Wcid = wcid,
                                .BssIndex = u8(context.pAd->ApCfg.BssidNum + context.who.link->ifIndex),
                                .KeyIdx = key_id};
        os_move_mem(request.Key, key.Key, sizeof request.Key);
        request.KeyLen = key.KeyLen;
        os_move_mem(request.PeerAddr, context.root->Addr, ADDR_LEN);
        disconnect_if_refused(context, HW_ADDREMOVE_KEYTABLE(context.pAd, &request));
    };
    if (!context.who.client)
        install(SEC_KEY_OP_ADD_GROUP, SEC_KEY_DIR_RX, sec.GroupCipher, context.wdev->bss_info_argument.BcMcWlanIdx,
                sec.GroupKeyId);
    install(SEC_KEY_OP_ADD_PAIRWISE, SEC_KEY_DIR_BOTH, sec.PairwiseCipher, context.root->wcid, sec.DefaultKeyId);
    // Opens the port last: without the keys, data would be sent unencrypted.
    open_port_when_chip_has_key(context.pAd, context.root);
}

// --- the network, its power limit, and the port ------------------------------------------------------------------
void store_network_and_apply_power_limit(const JoinContext &context)
{
    APCLI_ENTRY &link = *context.who.link;
    if (link.SsidLen != context.aux->SsidLen || !os_equal_mem(link.Ssid, context.aux->Ssid, link.SsidLen))
        link.SharesRootNetwork = FALSE;
    os_move_mem(context.wdev->bssid, context.aux->Bssid, ADDR_LEN);
    os_zero_mem(link.Ssid, sizeof link.Ssid);
    os_move_mem(link.Ssid, context.aux->Ssid, context.aux->SsidLen);
    link.SsidLen = context.aux->SsidLen;
    link.CsaChannel = 0;
    apply_root_ap_power_limit(context.pAd, link, context.aux->CellPowerLimit);
}

void mark_repeater_client_entry(const JoinContext &context)
{
    const REPT_CLI_ENTRY &client = *context.who.client;
    MAC_TABLE_ENTRY *root = context.root;
    root->IsReptCli = TRUE;
    root->Activity = 0;
    os_move_mem(root->ProxyAddr, client.FakeMac, ADDR_LEN);
    root->ReptCliOnWire = client.bEth;
    root->ReptCliIsBridge = client.bEth && os_equal_mem(client.RealMac, context.pAd->BridgeAddr, ADDR_LEN);
}

void set_port_state_and_record_link_up(const JoinContext &context)
{
    APCLI_ENTRY &link = *context.who.link;
    // During WPS the root access point is not authenticated yet. The port stays closed, and lets only WPS messages
    // pass.
    const bool open = !(context.root->SecConfig.AuthMode & AKM_KIND_WPA) && !context.aux->ForWps;
    // With WEP, install_wep_keys_and_open_port() opens the port later: until then, data would be sent unencrypted.
    const bool awaits_key = context.root->SecConfig.PairwiseCipher & CIPHER_WEP;
    context.tr->PortSecured = open && !awaits_key ? PORT_SECURED : PORT_NOT_SECURED;
    if (context.who.client) {
        if (open)
            context.who.client->ConnectState = REPT_CONNECTED;
        return;
    }
    VSMP_GetCurrentSystemTime(&link.LinkUpTime);
    link.ScanAgain = FALSE;
    if (open && link.ApCliAutoConnectRunning) {
        LOG(LOG_CLIENT, LOG_TRACE, "ApCli auto connected: ApCliLinkUp()\n");
        link.ApCliAutoConnectRunning = FALSE;
    }
}

// --- capabilities that the link and the access point share -------------------------------------------------------
void set_root_ap_rates(const JoinContext &context)
{
    u8 rates[12], highest = 0;
    MAC_TABLE_ENTRY *root = context.root;
    root->RateLen = SupportRate(context.aux->SupRate, context.aux->SupRateLen, context.aux->ExtRate,
                                context.aux->ExtRateLen, rates, &highest);
    root->MaxSupportedRate = std::min(index_of_supported_rate(highest), context.wdev->MaxTxRate);
    MacTableSetEntryPhyCfg(context.pAd, root);
    root->CapabilityInfo = context.aux->CapabilityInfo;
    MacTableSetEntryVnCap(context.pAd, root, &context.aux->VendorCap);
}

void set_root_ap_vht(const JoinContext &context)
{
    const auto &cap = reinterpret_cast<const VHT_CAPABILITY &>(context.aux->VhtCap);
    const auto &op = reinterpret_cast<const VHT_OPERATION &>(context.aux->VhtOp);
    MAC_TABLE_ENTRY *root = context.root;
    vht_mode_adjust(context.pAd, root, &cap, &op);
    dot11_vht_mcs_to_internal_mcs(context.pAd, context.wdev, &cap, &root->MaxHTPhyMode);
    set_vht_cap(context.pAd, root, &cap);
    root->VhtCapInfo = cap.Info;
    root->VhtRxMcsMap = cap.RxMcsMap;
    root->VhtTxMcsMap = cap.TxMcsMap;
    assoc_vht_info_debugshow(context.pAd, root, &cap, &op);
}

void set_root_ap_ht(const JoinContext &context)
{
    const auto &cap = reinterpret_cast<const HT_CAPABILITY &>(context.aux->HtCap);
    MAC_TABLE_ENTRY *root = context.root;
    ht_mode_adjust(context.pAd, root, {}, &cap, &context.wdev->DesiredHtPhy);
    root->MaxHTPhyMode.MCS = get_ht_max_mcs(context.pAd, context.wdev->DesiredHtPhyInfo.MCSSet, cap.MCSSet);
    os_move_mem(root->HtMcsSet, context.aux->PeerMcsSet, sizeof root->HtMcsSet);
    const u8 wanted = usable_fixed_mcs(context.pAd, context.wdev, root).mcs;
    if (wanted != MCS_AUTO) {
        LOG(LOG_CLIENT, LOG_TRACE, "IF-apcli%d : Desired MCS = %d\n", context.who.link->ifIndex, wanted);
        root->MaxHTPhyMode.MCS = wanted & 0x3F;
        set_ht_fixed_mcs(context.pAd, root, wanted, wanted);
    }
    set_sta_ht_cap(context.pAd, root, &cap);
    root->HtCapInfo = cap.Info;
    root->HtTxBfCap = cap.TxBFCap;
    assoc_ht_info_debugshow(context.pAd, root, context.aux->HtCapLen, &cap);
}

// Sets the link's channel width. Not called for repeater clients, which use the width of their link.
void set_link_width(const JoinContext &context)
{
    const u8 bw = u8(context.root->MaxHTPhyMode.BW);
    if (bw >= BW_80)
        wlan_operate_set_vht_bw(context.wdev, bw == BW_160 ? VHT_BW_160M : VHT_BW_80M);
    wlan_operate_set_ht_bw(context.wdev, bw >= BW_40 ? HT_BW_40M : HT_BW_20M);
}

void set_root_ap_capabilities(const JoinContext &context)
{
    MAC_TABLE_ENTRY *root = context.root;
    set_root_ap_rates(context);
    if (context.aux->HtCapLen)
        set_root_ap_ht(context);
    else
        LOG(LOG_CLIENT, LOG_TRACE, "ApCliLinkUp - MaxSupRate=%d Mbps\n",
            RateIdToMbps[std::min<u8>(root->MaxSupportedRate, RATE_IDX_NUM - 1)]);
    if (context.aux->HtCapLen && context.aux->VhtCapLen && context.aux->VhtOpLen && context.wdev->PhyMode & WMODE_AC)
        set_root_ap_vht(context);
    if (!context.who.client)
        set_link_width(context);
    root->HTPhyMode = root->MaxHTPhyMode;
    context.tr->CurrTxRate = root->MaxSupportedRate;

    const auto &vht = reinterpret_cast<const VHT_CAPABILITY &>(context.aux->VhtCap);
    const PEER_RATES rates{.SupRate = context.aux->SupRate,
                           .SupRateLen = context.aux->SupRateLen,
                           .ExtRate = context.aux->ExtRate,
                           .ExtRateLen = context.aux->ExtRateLen,
                           .HtCapLen = context.aux->HtCapLen,
                           .HtMcsSet = reinterpret_cast<const HT_CAPABILITY &>(context.aux->HtCap).MCSSet,
                           .VhtCapLen = context.aux->VhtCapLen,
                           .VhtRxMcsMap = vht.RxMcsMap};
    VSMPSetSupportMCS(context.pAd, OPMODE_AP, root, &rates);
    if (context.aux->Edca.bValid || root->MaxHTPhyMode.MODE >= MODE_HTMIX)
        root->CapFlags |= STA_CAP_WMM;
    os_move_mem(root->ExtCapInfo, context.aux->ExtCap, sizeof root->ExtCapInfo);
}

// --- settings in the chip ----------------------------------------------------------------------------------------
void configure_chip_for_root_ap(const JoinContext &context)
{
    VSMP_ADAPTER *pAd = context.pAd;
    MAC_TABLE_ENTRY *root = context.root;
    WifiSysApCliLinkUp(pAd, context.wdev, context.who.client ? context.who.client->CliIdx : CLI_IDX_LINK, root);
    if (!context.who.client)
        disconnect_if_refused(context, VSMP_STA_ENTRY_ADD(pAd, context.wdev->bss_info_argument.BcMcWlanIdx,
                                                          context.aux->Bssid, TRUE, TRUE));
    disconnect_if_refused(context, VSMP_STA_ENTRY_ADD(pAd, root->wcid, root->Addr, FALSE, FALSE));
    apply_fixed_or_auto_rate(pAd, root);
    RAInit(pAd, root);
    if (HcIsBfCapSupport(context.wdev))
        HW_APCLI_BF_CAP_CONFIG(pAd, root);
    if (root->SecConfig.PairwiseCipher & CIPHER_WEP)
        install_wep_keys_and_open_port(context);
    if (root->CapFlags & STA_CAP_PIGGYBACK) {
        AsicSetPiggyBack(pAd, TRUE);
        LOG(LOG_CLIENT, LOG_TRACE, "Turn on Piggy-Back\n");
    }
    if (!context.who.client)
        return;
    const u8 cli_idx = context.who.client->CliIdx;
    disconnect_if_refused(context, AsicInsertRepeaterRootEntry(pAd, cli_idx, context.aux->Bssid, cli_idx));
    if (pAd->ClonedStaBfValid && pAd->ClonedStaBfCliIdx == cli_idx)
        HW_APCLI_BF_REPEATER_CONFIG(pAd, root);
}

void start_or_stop_wps_exchange(const JoinContext &context)
{
    WSC_CTRL &wsc = context.who.link->WscControl;
    if (wsc.WscConfMode != WSC_ENROLLEE || !wsc.bWscTrigger) {
        WscStop(context.pAd, TRUE, &wsc);
        return;
    }
    wsc.WscState = WSC_STATE_LINK_UP;
    wsc.WscStatus = WSC_STATUS_LINK_UP;
    wsc.WscConfStatus = WSC_CONF_STATUS_UNCONFIGURED;
    os_move_mem(wsc.EntryAddr, context.aux->Bssid, ADDR_LEN);
    WscSendEapolStart(context.pAd, context.root);
}

// --- reasons of a disconnection, for the log ---------------------------------------------------------------------
constexpr const char *kReasons[] = {
    "none",
    "send deauth req",
    "send deassociate req",
    "recv deassociate req",
    "got disconnect req",
    "recv deassociate resp",
};
constexpr const char *kSubReasons[] = {
    "none",
    "rept connect too long",
    "idle too long",
    "remove sta",
    "apcli if down",
    "beacon miss",
    "recv sta disassociate req",
    "recv sta deauth req",
    "manually del mac entry",
    "repter bind to other apcli",
    "apcli connect too long",
};

void log_link_down_reason(const LinkOrClient &who)
{
    const CLIENT_CONN &conn = *who.conn;
    const u32 link = who.link->ifIndex, sub = conn.DownSubReason;
    const char *reason = kReasons[conn.DownReason < std::size(kReasons) ? conn.DownReason : 0];
    const char *detail = kSubReasons[sub < std::size(kSubReasons) ? sub : 0];
    const bool by_peer = conn.DownReason == APCLI_LINKDOWN_RECV_DEASSOC; // sub is then an 802.11 reason code
    if (who.client && by_peer)
        LOG(LOG_CLIENT, LOG_ERROR, "!!! REPEATER CLI LINK DOWN - IF(apcli%d) Cli %d (Reason=%s,Reason code=%lu)!!!\n",
            link, who.client->CliIdx, reason, sub);
    else if (who.client)
        LOG(LOG_CLIENT, LOG_ERROR, "!!! REPEATER CLI LINK DOWN - IF(apcli%d) Cli %d (Reason=%s,sub=%s)!!!\n", link,
            who.client->CliIdx, reason, detail);
    else if (by_peer)
        LOG(LOG_CLIENT, LOG_ERROR, "!!! APCLI LINK DOWN - IF(apcli%d) (Reason=%s,Reason code=%lu)!!!\n", link, reason,
            sub);
    else
        LOG(LOG_CLIENT, LOG_ERROR, "!!! APCLI LINK DOWN - IF(apcli%d) (Reason=%s,sub=%s)!!!\n", link, reason, detail);
}

} // namespace

// Changes the transmit power only if there is a limit, or if a limit has just ended. Otherwise the power that the user
// has configured stays.
void apply_root_ap_power_limit(VSMP_ADAPTER *pAd, APCLI_ENTRY &link, u8 dbm)
{
    const bool is_limited = dbm != TX_POWER_UNLIMITED;
    const u8 band = HcGetBandByWdev(&link.wdev);
    u32 &percentage = pAd->CommonCfg.TxPowerPercentage[band];
    const u32 before = percentage;
    if (is_limited || link.HasPowerLimit)
        ChangeToCellPowerLimit(pAd, band, dbm);
    if (percentage != before && !apply_tx_power_by_channel_switch(pAd, &link.wdev)) {
        // Keeps the old value, so that the change is repeated: with the root access point's next beacon or, after a
        // disconnection, when the link connects again.
        percentage = before;
        return;
    }
    link.HasPowerLimit = is_limited;
}

void restore_configured_width(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    const u8 tuned = HcGetCentralChSide(pAd, wdev->channel);
    u8 side = EXT_CHA_NONE;
    // The secondary channel stays on the side that the radio uses.
    if (wlan_config_get_ht_bw(wdev) == HT_BW_40M)
        side = choose_secondary_channel_offset(pAd, wdev->channel,
                                               tuned == EXT_CHA_NONE ? wlan_config_get_ext_cha(wdev) : tuned);
    wlan_operate_set_ht_bw(wdev, side == EXT_CHA_NONE ? HT_BW_20M : HT_BW_40M);
    if (side != wlan_operate_get_ext_cha(wdev)) // the other 40 MHz interfaces on the channel adopt the new side
        wlan_operate_set_ext_cha(wdev, side);
    wlan_operate_set_vht_bw(wdev, wdev->PhyMode & WMODE_AC ? wlan_config_get_vht_bw(wdev) : u8(VHT_BW_20_40M));
}

bool ApCliLinkUp(VSMP_ADAPTER *pAd, u32 Priv)
{
    const LinkOrClient who = find_link_or_client(pAd, Priv);
    if (!who) {
        LOG(LOG_CLIENT, LOG_ERROR, "!!! ERROR : APCLI LINK UP - IF(apcli%d)!!!\n", Priv);
        return false;
    }
    if (!who.client)
        LOG(LOG_CLIENT, LOG_TRACE, "(%s) ifIndex = %d!!!\n", __func__, who.link->ifIndex);
    if (who.conn->bValid) {
        LOG(LOG_CLIENT, LOG_ERROR, "!!! ERROR : This link had existed - IF(apcli%d)!!!\n", who.link->ifIndex);
        return false;
    }
    const u8 wcid = who.conn->RootWcid;
    if (!who.conn->pre_entry_alloc || wcid >= MAX_LEN_OF_MAC_TABLE || !is_root_ap(&pAd->MacTab.Content[wcid])) {
        LOG(LOG_CLIENT, LOG_ERROR, " (%s) alloc mac entry fail!!!\n", __func__);
        return false;
    }
    if (who.client)
        LOG(LOG_CLIENT, LOG_TRACE, "(%s) ifIndex = %d, CliIdx = %d !!!\n", __func__, who.link->ifIndex,
            who.client->CliIdx);
    else if (pAd->ApCfg.RepeaterEnable)
        refill_repeater_ignore_table(pAd);

    const JoinContext context{pAd,
                              who,
                              &who.link->wdev,
                              &who.link->MlmeAux,
                              &pAd->MacTab.Content[wcid],
                              &pAd->MacTab.tr_entry[pAd->MacTab.Content[wcid].tr_tb_idx]};
    set_root_ap_security_and_sst(context);
    who.conn->bValid = TRUE;
    pAd->ApCfg.ApCliUpCount++; // counted before configure_chip_for_root_ap(): frames arrive while that function runs
    if (who.client)
        mark_repeater_client_entry(context);
    else
        store_network_and_apply_power_limit(context);
    set_port_state_and_record_link_up(context);
    set_root_ap_capabilities(context);
    VSMP_GetCurrentSystemTime(&who.link->BeaconRxTime);
    configure_chip_for_root_ap(context);
    if (!who.client)
        start_or_stop_wps_exchange(context);
    return true;
}

void ApCliLinkDown(VSMP_ADAPTER *pAd, u32 Priv)
{
    const LinkOrClient who = find_link_or_client(pAd, Priv);
    if (!who) {
        LOG(LOG_CLIENT, LOG_ERROR, "!!! ERROR : APCLI LINK DOWN - IF(apcli%d)!!!\n", Priv);
        return;
    }
    log_link_down_reason(who);
    CLIENT_CONN &conn = *who.conn;
    APCLI_ENTRY &link = *who.link;
    WDEV *wdev = &link.wdev;
    if (!conn.bValid)
        return;
    const u8 cli_idx = who.client ? who.client->CliIdx : CLI_IDX_LINK;
    pAd->ApCfg.ApCliUpCount--;
    delete_root_ap_entry(pAd, conn);
    conn.bValid = conn.pre_entry_alloc = FALSE;
    if (who.client) {
        conn.RootWcid = 255;
    } else {
        OS_SET_BIT(0, &wdev->ForbidTx);
        wdev->PortSecured = PORT_NOT_SECURED;
        apply_next_wep_keys(&wdev->SecConfig);
        HW_SET_DEL_ASIC_WCID(pAd, wdev->bss_info_argument.BcMcWlanIdx);
        BssTableDeleteEntry(&pAd->ScanTab, link.MlmeAux.Bssid, wdev->channel);
    }
    if (!who.client)
        apply_root_ap_power_limit(pAd, link, TX_POWER_UNLIMITED);
    link.PeerExist = FALSE;
    WifiSysApCliLinkDown(pAd, wdev, cli_idx);
    if (pAd->ClonedStaBfValid && pAd->ClonedStaBfCliIdx == cli_idx)
        pAd->ClonedStaBfValid = FALSE;
    if (who.client)
        return;
    os_zero_mem(wdev->bssid, sizeof wdev->bssid);
    restore_configured_width(pAd, wdev);
    complete(link.LinkDownDone);
}
