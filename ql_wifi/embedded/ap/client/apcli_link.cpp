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
void copy_wep_keys(const JoinContext &j)
{
    SEC_CONFIG &sec = j.root->SecConfig, &own = j.wdev->SecConfig;
    os_move_mem(sec.WepKey, own.WepKey, sizeof sec.WepKey);
    own.GroupKeyId = sec.DefaultKeyId = own.DefaultKeyId;
}

void prepare_wpa_handshake(const JoinContext &j)
{
    SEC_CONFIG &sec = j.root->SecConfig;
    const SEC_CONFIG &own = j.wdev->SecConfig;
    if (j.who.client) { // copies the link's PMK, since deriving it takes 16,384 hashes
        os_move_mem(sec.PMK, j.pAd->MacTab.Content[j.who.link->RootWcid].SecConfig.PMK, sizeof sec.PMK);
    } else if (!(sec.AuthMode & AKM_KIND_PSK) ||
               !SetWPAPSKKey(j.pAd, own.PSK, u32(std::strlen(own.PSK)), reinterpret_cast<const u8 *>(j.aux->Ssid),
                             j.aux->SsidLen, sec.PMK)) {
        os_random_bytes(sec.PMK, sizeof sec.PMK); // without a passphrase, a random key makes every handshake fail
        if (sec.AuthMode & AKM_KIND_PSK)
            LOG(LOG_CLIENT, LOG_ERROR, "%s: (apcli%d) has no passphrase\n", "ApCliLinkUp", j.who.link->ifIndex);
    }
    SEC_HANDSHAKE &state = sec.Handshake;
    os_move_mem(state.AAddr, j.aux->Bssid, ADDR_LEN);
    os_move_mem(state.SAddr, j.who.own_addr(), ADDR_LEN);
    os_zero_mem(state.ReplayCounter, sizeof state.ReplayCounter);
    if (sec.AuthMode & AKM_KIND_WPA)
        state.WpaState = WPA_STATE_PMK_READY;
}

void set_root_ap_security_and_sst(const JoinContext &j)
{
    SEC_CONFIG &sec = j.root->SecConfig;
    // From now on, MFPC and MFPR contain the root access point's capabilities.
    sec.PmfCfg.MFPC = (j.aux->RsnCap & RSN_CAP_MFPC) != 0;
    sec.PmfCfg.MFPR = (j.aux->RsnCap & RSN_CAP_MFPR) != 0;
    if (sec.PairwiseCipher & CIPHER_WEP)
        copy_wep_keys(j);
    else
        prepare_wpa_handshake(j);
    sec.GroupKeyId = j.wdev->SecConfig.GroupKeyId;
    LOG(LOG_CLIENT, LOG_TRACE, "%s: (apcli%d) connect AKM(0x%x)=%s, PairwiseCipher(0x%x)=%s, GroupCipher(0x%x)=%s\n",
        "ApCliLinkUp", j.who.link->ifIndex, sec.AuthMode, GetAuthModeStr(sec.AuthMode), sec.PairwiseCipher,
        GetEncryModeStr(sec.PairwiseCipher), sec.GroupCipher, GetEncryModeStr(sec.GroupCipher));
    LOG(LOG_CLIENT, LOG_TRACE, "%s(): PairwiseKeyId=%d, GroupKeyId=%d\n", "ApCliLinkUp", sec.DefaultKeyId,
        sec.GroupKeyId);
    j.root->Sst = SST_ASSOC;
}

// Disconnects the link or repeater client if the firmware has refused an entry or a key for this connection, which
// would then receive nothing. A link joins again.
void disconnect_if_refused(const JoinContext &j, Status answer)
{
    if (answer != STATUS_OK)
        request_link_or_client_disconnect(j.pAd, j.who.Priv, APCLI_DISCONNECT_SUB_NONE);
}

void install_wep_keys_and_open_port(const JoinContext &j)
{
    const SEC_CONFIG &sec = j.root->SecConfig;
    const auto install = [&](u32 operation, u32 direction, u32 cipher, u8 wcid, u8 key_id) {
        const SEC_WEP_KEY &key = sec.WepKey[key_id & 3];
        SEC_KEY_REQUEST request{.Operation = operation,
                                .Direction = direction,
                                .Cipher = cipher,
                                .Wcid = wcid,
                                .BssIndex = u8(j.pAd->ApCfg.BssidNum + j.who.link->ifIndex),
                                .KeyIdx = key_id};
        os_move_mem(request.Key, key.Key, sizeof request.Key);
        request.KeyLen = key.KeyLen;
        os_move_mem(request.PeerAddr, j.root->Addr, ADDR_LEN);
        disconnect_if_refused(j, HW_ADDREMOVE_KEYTABLE(j.pAd, &request));
    };
    if (!j.who.client)
        install(SEC_KEY_OP_ADD_GROUP, SEC_KEY_DIR_RX, sec.GroupCipher, j.wdev->bss_info_argument.BcMcWlanIdx,
                sec.GroupKeyId);
    install(SEC_KEY_OP_ADD_PAIRWISE, SEC_KEY_DIR_BOTH, sec.PairwiseCipher, j.root->wcid, sec.DefaultKeyId);
    // Opens the port last: without the keys, data would be sent unencrypted.
    open_port_when_chip_has_key(j.pAd, j.root);
}

// --- the network, its power limit, and the port ------------------------------------------------------------------
void store_network_and_apply_power_limit(const JoinContext &j)
{
    APCLI_ENTRY &link = *j.who.link;
    if (link.SsidLen != j.aux->SsidLen || !os_equal_mem(link.Ssid, j.aux->Ssid, link.SsidLen))
        link.SharesRootNetwork = FALSE;
    os_move_mem(j.wdev->bssid, j.aux->Bssid, ADDR_LEN);
    os_zero_mem(link.Ssid, sizeof link.Ssid);
    os_move_mem(link.Ssid, j.aux->Ssid, j.aux->SsidLen);
    link.SsidLen = j.aux->SsidLen;
    link.CsaChannel = 0;
    apply_root_ap_power_limit(j.pAd, link, j.aux->CellPowerLimit);
}

void mark_repeater_client_entry(const JoinContext &j)
{
    const REPT_CLI_ENTRY &client = *j.who.client;
    MAC_TABLE_ENTRY *root = j.root;
    root->IsReptCli = TRUE;
    root->Activity = 0;
    os_move_mem(root->ProxyAddr, client.FakeMac, ADDR_LEN);
    root->ReptCliOnWire = client.bEth;
    root->ReptCliIsBridge = client.bEth && os_equal_mem(client.RealMac, j.pAd->BridgeAddr, ADDR_LEN);
}

void set_port_state_and_record_link_up(const JoinContext &j)
{
    APCLI_ENTRY &link = *j.who.link;
    // During WPS the root access point is not authenticated yet. The port stays closed, and lets only WPS messages
    // pass.
    const bool open = !(j.root->SecConfig.AuthMode & AKM_KIND_WPA) && !j.aux->ForWps;
    // With WEP, install_wep_keys_and_open_port() opens the port later: until then, data would be sent unencrypted.
    const bool awaits_key = j.root->SecConfig.PairwiseCipher & CIPHER_WEP;
    j.tr->PortSecured = open && !awaits_key ? PORT_SECURED : PORT_NOT_SECURED;
    if (j.who.client) {
        if (open)
            j.who.client->ConnectState = REPT_CONNECTED;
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
void set_root_ap_rates(const JoinContext &j)
{
    u8 rates[12], highest = 0;
    MAC_TABLE_ENTRY *root = j.root;
    root->RateLen = SupportRate(j.aux->SupRate, j.aux->SupRateLen, j.aux->ExtRate, j.aux->ExtRateLen, rates, &highest);
    root->MaxSupportedRate = std::min(index_of_supported_rate(highest), j.wdev->MaxTxRate);
    MacTableSetEntryPhyCfg(j.pAd, root);
    root->CapabilityInfo = j.aux->CapabilityInfo;
    MacTableSetEntryVnCap(j.pAd, root, &j.aux->VendorCap);
}

void set_root_ap_vht(const JoinContext &j)
{
    const auto &cap = reinterpret_cast<const VHT_CAPABILITY &>(j.aux->VhtCap);
    const auto &op = reinterpret_cast<const VHT_OPERATION &>(j.aux->VhtOp);
    MAC_TABLE_ENTRY *root = j.root;
    vht_mode_adjust(j.pAd, root, &cap, &op);
    dot11_vht_mcs_to_internal_mcs(j.pAd, j.wdev, &cap, &root->MaxHTPhyMode);
    set_vht_cap(j.pAd, root, &cap);
    root->VhtCapInfo = cap.Info;
    root->VhtRxMcsMap = cap.RxMcsMap;
    root->VhtTxMcsMap = cap.TxMcsMap;
    assoc_vht_info_debugshow(j.pAd, root, &cap, &op);
}

void set_root_ap_ht(const JoinContext &j)
{
    const auto &cap = reinterpret_cast<const HT_CAPABILITY &>(j.aux->HtCap);
    MAC_TABLE_ENTRY *root = j.root;
    ht_mode_adjust(j.pAd, root, {}, &cap, &j.wdev->DesiredHtPhy);
    root->MaxHTPhyMode.MCS = get_ht_max_mcs(j.pAd, j.wdev->DesiredHtPhyInfo.MCSSet, cap.MCSSet);
    os_move_mem(root->HtMcsSet, j.aux->PeerMcsSet, sizeof root->HtMcsSet);
    const u8 wanted = usable_fixed_mcs(j.pAd, j.wdev, root).mcs;
    if (wanted != MCS_AUTO) {
        LOG(LOG_CLIENT, LOG_TRACE, "IF-apcli%d : Desired MCS = %d\n", j.who.link->ifIndex, wanted);
        root->MaxHTPhyMode.MCS = wanted & 0x3F;
        set_ht_fixed_mcs(j.pAd, root, wanted, wanted);
    }
    set_sta_ht_cap(j.pAd, root, &cap);
    root->HtCapInfo = cap.Info;
    root->HtTxBfCap = cap.TxBFCap;
    assoc_ht_info_debugshow(j.pAd, root, j.aux->HtCapLen, &cap);
}

// Sets the link's channel width. Not called for repeater clients, which use the width of their link.
void set_link_width(const JoinContext &j)
{
    const u8 bw = u8(j.root->MaxHTPhyMode.BW);
    if (bw >= BW_80)
        wlan_operate_set_vht_bw(j.wdev, bw == BW_160 ? VHT_BW_160M : VHT_BW_80M);
    wlan_operate_set_ht_bw(j.wdev, bw >= BW_40 ? HT_BW_40M : HT_BW_20M);
}

void set_root_ap_capabilities(const JoinContext &j)
{
    MAC_TABLE_ENTRY *root = j.root;
    set_root_ap_rates(j);
    if (j.aux->HtCapLen)
        set_root_ap_ht(j);
    else
        LOG(LOG_CLIENT, LOG_TRACE, "ApCliLinkUp - MaxSupRate=%d Mbps\n",
            RateIdToMbps[std::min<u8>(root->MaxSupportedRate, RATE_IDX_NUM - 1)]);
    if (j.aux->HtCapLen && j.aux->VhtCapLen && j.aux->VhtOpLen && j.wdev->PhyMode & WMODE_AC)
        set_root_ap_vht(j);
    if (!j.who.client)
        set_link_width(j);
    root->HTPhyMode = root->MaxHTPhyMode;
    j.tr->CurrTxRate = root->MaxSupportedRate;

    const auto &vht = reinterpret_cast<const VHT_CAPABILITY &>(j.aux->VhtCap);
    const PEER_RATES rates{.SupRate = j.aux->SupRate,
                           .SupRateLen = j.aux->SupRateLen,
                           .ExtRate = j.aux->ExtRate,
                           .ExtRateLen = j.aux->ExtRateLen,
                           .HtCapLen = j.aux->HtCapLen,
                           .HtMcsSet = reinterpret_cast<const HT_CAPABILITY &>(j.aux->HtCap).MCSSet,
                           .VhtCapLen = j.aux->VhtCapLen,
                           .VhtRxMcsMap = vht.RxMcsMap};
    VSMPSetSupportMCS(j.pAd, OPMODE_AP, root, &rates);
    if (j.aux->Edca.bValid || root->MaxHTPhyMode.MODE >= MODE_HTMIX)
        root->CapFlags |= STA_CAP_WMM;
    os_move_mem(root->ExtCapInfo, j.aux->ExtCap, sizeof root->ExtCapInfo);
}

// --- settings in the chip ----------------------------------------------------------------------------------------
void configure_chip_for_root_ap(const JoinContext &j)
{
    VSMP_ADAPTER *pAd = j.pAd;
    MAC_TABLE_ENTRY *root = j.root;
    WifiSysApCliLinkUp(pAd, j.wdev, j.who.client ? j.who.client->CliIdx : CLI_IDX_LINK, root);
    if (!j.who.client)
        disconnect_if_refused(j,
                              VSMP_STA_ENTRY_ADD(pAd, j.wdev->bss_info_argument.BcMcWlanIdx, j.aux->Bssid, TRUE, TRUE));
    disconnect_if_refused(j, VSMP_STA_ENTRY_ADD(pAd, root->wcid, root->Addr, FALSE, FALSE));
    apply_fixed_or_auto_rate(pAd, root);
    RAInit(pAd, root);
    if (HcIsBfCapSupport(j.wdev))
        HW_APCLI_BF_CAP_CONFIG(pAd, root);
    if (root->SecConfig.PairwiseCipher & CIPHER_WEP)
        install_wep_keys_and_open_port(j);
    if (root->CapFlags & STA_CAP_PIGGYBACK) {
        AsicSetPiggyBack(pAd, TRUE);
        LOG(LOG_CLIENT, LOG_TRACE, "Turn on Piggy-Back\n");
    }
    if (!j.who.client)
        return;
    const u8 cli_idx = j.who.client->CliIdx;
    disconnect_if_refused(j, AsicInsertRepeaterRootEntry(pAd, cli_idx, j.aux->Bssid, cli_idx));
    if (pAd->ClonedStaBfValid && pAd->ClonedStaBfCliIdx == cli_idx)
        HW_APCLI_BF_REPEATER_CONFIG(pAd, root);
}

void start_or_stop_wps_exchange(const JoinContext &j)
{
    WSC_CTRL &wsc = j.who.link->WscControl;
    if (wsc.WscConfMode != WSC_ENROLLEE || !wsc.bWscTrigger) {
        WscStop(j.pAd, TRUE, &wsc);
        return;
    }
    wsc.WscState = WSC_STATE_LINK_UP;
    wsc.WscStatus = WSC_STATUS_LINK_UP;
    wsc.WscConfStatus = WSC_CONF_STATUS_UNCONFIGURED;
    os_move_mem(wsc.EntryAddr, j.aux->Bssid, ADDR_LEN);
    WscSendEapolStart(j.pAd, j.root);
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

    const JoinContext j{pAd,
                        who,
                        &who.link->wdev,
                        &who.link->MlmeAux,
                        &pAd->MacTab.Content[wcid],
                        &pAd->MacTab.tr_entry[pAd->MacTab.Content[wcid].tr_tb_idx]};
    set_root_ap_security_and_sst(j);
    who.conn->bValid = TRUE;
    pAd->ApCfg.ApCliUpCount++; // counted before configure_chip_for_root_ap(): frames arrive while that function runs
    if (who.client)
        mark_repeater_client_entry(j);
    else
        store_network_and_apply_power_limit(j);
    set_port_state_and_record_link_up(j);
    set_root_ap_capabilities(j);
    VSMP_GetCurrentSystemTime(&who.link->BeaconRxTime);
    configure_chip_for_root_ap(j);
    if (!who.client)
        start_or_stop_wps_exchange(j);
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
