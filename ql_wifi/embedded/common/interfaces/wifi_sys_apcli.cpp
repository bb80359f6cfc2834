// The functions of wifi_sys.h for client links and their repeater clients.
#include "ql_wifi/embedded/common/interfaces/bss_record.h"
#include "ql_wifi/embedded/common/interfaces/wifi_sys.h"
#include "ql_wifi/embedded/common/interfaces/wifi_sys_records.h"
#include "ql_wifi/embedded/common/interfaces/wifi_sys_req.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wmm.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"

#include <utility>

static u8 link_peer_record_state(const SEC_CONFIG &sec)
{
    const bool open = (sec.AuthMode & AKM_OPEN) && (sec.PairwiseCipher & CIPHER_NONE);
    return open || (sec.PairwiseCipher & CIPHER_WEP) ? STA_REC_STATE_PORT_SECURE : STA_REC_STATE_CONNECT;
}

static u32 link_peer_record_features(const CHIP_CAP &cap, const MAC_TABLE_ENTRY *peer)
{
    u32 features = STA_IDENTITY | rate_and_amsdu_features(cap);
    if (peer->CapFlags & STA_CAP_HT)
        features |= STA_REC_HT_INFO;
    if (peer->CapFlags & STA_CAP_VHT)
        features |= STA_REC_VHT_INFO;
    return features;
}

static bool may_use_beamforming(const VSMP_ADAPTER *pAd, const WDEV *wdev, const MAC_TABLE_ENTRY *peer, bool is_link)
{
    constexpr u32 STATION_BIT = 0x2;
    const bool accepted =
        is_root_ap(peer) || peer->EntryType & STATION_BIT || (peer->EntryType == ENTRY_TYPE_STA_CLIENT && !is_link);
    return accepted && is_wdev_beamforming_enabled(pAd, wdev);
}

static void activate_client_link_bss(VSMP_ADAPTER *pAd, WDEV *wdev, BSS_INFO_ARGUMENT *snapshot)
{
    APCLI_ENTRY &link = pAd->ApCfg.ApCliTab[wdev->func_idx];
    BSS_INFO_ARGUMENT &bss = wdev->bss_info_argument;
    HcAcquiredEdca(pAd, wdev, &link.MlmeAux.Edca);
    BssInfoArgumentLinker(pAd, wdev);
    OS_CLEAR_BIT(0, &wdev->ForbidTx);
    wdev->PortSecured = PORT_SECURED;
    bss.State = BSS_INFO_STATE_ACTIVE;
    bss.PeerWlanIdx = link.RootWcid;
    bss.BssInfoFeature = BSS_IDENTITY | BSS_INFO_BROADCAST_INFO | BSS_INFO_SYNC_MODE;
    WifiSysUpdateBssInfo(pAd, wdev, snapshot);
}

static bool is_valid_client_idx(const VSMP_ADAPTER *pAd, const char *caller, u8 cli_idx)
{
    if (cli_idx == CLI_IDX_LINK || cli_idx < pAd->chipCap.max_rept_num)
        return true;
    LOG(LOG_OS, LOG_ERROR, "(%s) CliIdx:%d is incorrect index.", caller, cli_idx);
    return false;
}

void WifiSysApCliLinkUp(VSMP_ADAPTER *pAd, WDEV *wdev, u8 cli_idx, MAC_TABLE_ENTRY *peer)
{
    if (!is_valid_client_idx(pAd, __func__, cli_idx))
        return;
    const bool is_link = cli_idx == CLI_IDX_LINK;
    TR_ENTRY &tr = tr_entry_of(pAd, peer);
    WIFISYS_REQ req{.pWdev = wdev};
    if (is_link && wdev->bss_info_argument.State == BSS_INFO_STATE_NONE)
        activate_client_link_bss(pAd, wdev, &req.BssInfo);

    u32 features = link_peer_record_features(pAd->chipCap, peer);
    if (may_use_beamforming(pAd, wdev, peer, is_link)) {
        // The peer of a client link gets beamforming each time the link connects. The peer of a repeater client gets it
        // only if ApCliBfValid is not set yet. The first link or repeater client with beamforming sets this flag, and a
        // disconnect doesn't clear it.
        const bool is_first = !std::exchange(pAd->WifiSysInfo.ApCliBfValid, TRUE);
        if (is_link || is_first)
            features |= STA_REC_BF;
    }
    req.StaRec = {.BssIndex = wdev->bss_info_argument.BssIndex,
                  .WlanIdx = peer->wcid,
                  .ConnectionType = CONN_TYPE_INFRA_AP,
                  .ConnectionState = link_peer_record_state(peer->SecConfig),
                  .EnableFeature = features,
                  .IsNewSta = TRUE};
    WifiSysUpdateStaRec(pAd, &tr, req.StaRec);
    LOG(LOG_OS, LOG_TRACE, "===> AsicStaRecUpdate called by (%s), wcid=%d, PortSecured=%d", __func__, peer->wcid,
        tr.PortSecured);
    if (HW_WIFISYS_LINKUP(pAd, &req) != STATUS_OK)
        disconnect_refused_station(pAd, peer->wcid);
}

// Returns the station entry for the root access point of a client link or of a repeater client. Null: the entry was
// already deleted, and with it the peer's record (StaRec).
static TR_ENTRY *find_link_or_client_peer(VSMP_ADAPTER *pAd, const WDEV *wdev, u8 cli_idx)
{
    if (cli_idx == CLI_IDX_LINK) {
        const u8 root = pAd->ApCfg.ApCliTab[wdev->func_idx].RootWcid;
        return root < MAX_LEN_OF_TR_TABLE ? &pAd->MacTab.tr_entry[root] : nullptr;
    }
    for (const MAC_TABLE_ENTRY &entry : pAd->MacTab.Content)
        if (entry.EntryType == ENTRY_TYPE_REPEATER_CLI && entry.ReptCliIdx == cli_idx)
            return &tr_entry_of(pAd, &entry);
    return nullptr;
}

void WifiSysApCliLinkDown(VSMP_ADAPTER *pAd, WDEV *wdev, u8 cli_idx)
{
    if (!is_valid_client_idx(pAd, __func__, cli_idx))
        return;
    const bool is_link = cli_idx == CLI_IDX_LINK;
    BSS_INFO_ARGUMENT &bss = wdev->bss_info_argument;
    WIFISYS_REQ req{.pWdev = wdev, .SkipTxBurst = !is_link};
    if (is_link && bss.State == BSS_INFO_STATE_NONE) {
        HW_WIFISYS_LINKDOWN(pAd, &req); // the request only ends the link's TX burst
        return;
    }

    TR_ENTRY *peer = find_link_or_client_peer(pAd, wdev, cli_idx);
    if (peer && peer->StaRec.ConnectionState != STA_REC_STATE_DISCONNECT) {
        req.StaRec = {.BssIndex = bss.BssIndex,
                      .WlanIdx = peer->wcid,
                      .ConnectionType = CONN_TYPE_INFRA_AP,
                      .EnableFeature = STA_REC_BASIC};
        WifiSysDelStaRec(pAd, peer);
    }
    if (is_link) {
        bss.State = BSS_INFO_STATE_INACTIVE;
        bss.BssInfoFeature = BSS_INFO_OWN_MAC | BSS_INFO_BASIC | BSS_INFO_SYNC_MODE;
        WifiSysUpdateBssInfo(pAd, wdev, &req.BssInfo);
    }
    HW_WIFISYS_LINKDOWN(pAd, &req);
}
