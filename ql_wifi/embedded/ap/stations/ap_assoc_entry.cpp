#include "ql_wifi/embedded/ap/stations/ap_assoc_steps.h"

#include "ql_wifi/embedded/ap/ap_protection.h"
#include "ql_wifi/embedded/ap/stations/ap_dot1x.h"
#include "ql_wifi/embedded/common/beacon/bcn.h"
#include "ql_wifi/embedded/common/block_ack/ba_action.h"
#include "ql_wifi/embedded/common/channels/channel.h"
#include "ql_wifi/embedded/common/commands/cmm_cfg.h"
#include "ql_wifi/embedded/common/frames/action.h"
#include "ql_wifi/embedded/common/frames/frame_view.h"
#include "ql_wifi/embedded/common/hw_requests/hw_ctrl_req.h"
#include "ql_wifi/embedded/common/interfaces/wdev.h"
#include "ql_wifi/embedded/common/interfaces/wifi_sys.h"
#include "ql_wifi/embedded/common/interfaces/wifi_sys_req.h"
#include "ql_wifi/embedded/common/modes/ht_station.h"
#include "ql_wifi/embedded/common/power_save/uapsd.h"
#include "ql_wifi/embedded/common/transmit/tx_swq.h"
#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/embedded/security/wpa/wpa_handshake.h"
#include "ql_wifi/embedded/tx_rx/rx_defrag.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_mac.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_wtbl.h"
#include "ql_wifi/hw_ctrl/radio/rate_adapt.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"

void store_station_rates(AssocContext &j)
{
    const auto *ht = reinterpret_cast<const HT_CAPABILITY *>(j.info.HtCap);
    const auto *vht = reinterpret_cast<const VHT_CAPABILITY *>(j.info.VhtCap);
    const PEER_RATES rates{.SupRate = j.info.SupportedRates,
                           .SupRateLen = j.info.SupportedRatesLen,
                           .HtCapLen = j.info.HtCapLen,
                           .HtMcsSet = ht->MCSSet,
                           .VhtCapLen = j.info.VhtCapLen,
                           .VhtRxMcsMap = vht->RxMcsMap};
    j.pEntry->RateLen = j.info.SupportedRatesLen;
    VSMPSetSupportMCS(j.pAd, OPMODE_AP, j.pEntry, &rates);
}

// Closes the station's port and drops the frames of its previous association. Queued frames would now be sent
// unencrypted, and received fragments could be joined with those of another sender.
static void close_port_and_drop_frames(const AssocContext &j)
{
    BhOff guard;
    j.tr->PortSecured = PORT_NOT_SECURED;
    vsmp_tx_swq_exit(j.pAd, j.pEntry->wcid);
    discard_station_fragments(j.pAd, j.pEntry->wcid);
}

// Ends the handshake, the WPS exchange, the block-ack sessions and the 802.1X authentication of the station's previous
// association. The station's key stays in the chip until a new key replaces it. Without a key, the chip would send the
// frames that it still holds for the station unencrypted.
void end_previous_association(AssocContext &j, const SavedSecurity &before)
{
    stop_handshake_and_clear_ptk(&j.pEntry->SecConfig);
    j.pEntry->SecConfig.Handshake.GroupKeyState = 0;
    j.pEntry->WscPeer = 0;
    detach_wps_peer(j.mbss->WscControl, j.pEntry->Addr);
    if (j.pEntry->HTC_AAD_OM_Freeze == 1) {
        LOG(LOG_RX, LOG_ERROR, "@@@ %s(): ERROR! HTC_AAD_OM_Freeze is in Asso. stage, (wcid=%u)\n",
            "ap_cmm_peer_assoc_req_action", j.pEntry->wcid);
        j.pEntry->HTC_AAD_OM_Freeze = 0;
    }
    if (j.pEntry->Sst == SST_ASSOC) // otherwise the new authentication has already ended the sessions
        BASessionTearDownALL(j.pAd, j.pEntry->wcid);
    if (before.AuthMode && (before.AuthMode & AKM_KIND_8021X || j.wdev->SecConfig.IEEE8021X))
        DOT1X_InternalCmdAction(j.pAd, j.pEntry, 0);
}

static void init_handshake_state(AssocContext &j)
{
    const u32 mode = j.pEntry->SecConfig.AuthMode;
    SEC_HANDSHAKE &handshake = j.pEntry->SecConfig.Handshake;
    if (mode & AKM_KIND_PSK) {
        j.pEntry->HandshakeRunning = TRUE;
        handshake.WpaState = WPA_STATE_PMK_READY;
    } else if (mode & AKM_KIND_8021X || j.wdev->SecConfig.IEEE8021X) {
        j.pEntry->HandshakeRunning = TRUE;
        handshake.WpaState = WPA_STATE_REAUTH;
    } else {
        handshake.WpaState = WPA_STATE_NONE;
    }
}

bool opens_port_at_once(const AssocContext &j)
{
    const bool wpa = j.pEntry->SecConfig.AuthMode & AKM_KIND_WPA;
    const bool wps = j.pEntry->WscCapable && j.wdev->SecConfig.AuthMode & AKM_KIND_WPA;
    return !wpa && !wps && !j.wdev->SecConfig.IEEE8021X && !j.refused_by_acl;
}

bool uses_wep(const AssocContext &j) { return j.pEntry->SecConfig.PairwiseCipher & CIPHER_WEP; }

// Handles a station that forbids 40 MHz. On 2.4 GHz, its BSS changes to 20 MHz if bBssCoexEnable is set.
static void handle_40mhz_intolerant_station(AssocContext &j)
{
    VSMP_ADAPTER *pAd = j.pAd;
    WDEV *wdev = j.wdev;
    j.pEntry->FortyMhzIntolerant = TRUE;
    pAd->MacTab.fAnyStaFortyIntolerant = TRUE;
    const bool is_wide = wlan_config_get_ht_bw(wdev) == HT_BW_40M && wlan_operate_get_ht_bw(wdev) == HT_BW_40M &&
                         wlan_operate_get_ext_cha(wdev) != EXT_CHA_NONE;
    if (is_wide && !is_5g_channel(wdev->channel) && pAd->CommonCfg.bBssCoexEnable) {
        pAd->BSSCoexist2040 |= COEX_40M_INTOLERANT;
        wlan_operate_set_ht_bw(wdev, HT_BW_20M);
        wlan_operate_set_ext_cha(wdev, EXT_CHA_NONE);
        pAd->CoexFlags |= COEX_WIDTH_SETTLED;
        LOG(LOG_TMR, LOG_INFO, "%s, Update Beacon for mbss_idx:%d\n", "update_associated_mac_entry", wdev->func_idx);
        UpdateBeaconHandler(pAd, wdev, BCN_REASON_IE_CHANGE);
    }
    LOG(LOG_SEC, LOG_TRACE, "pEntry set 40MHz Intolerant as 1\n");
    Handle_BSS_Width_Trigger_Events(pAd, wdev->channel);
}

static void store_vht_capabilities(AssocContext &j)
{
    const auto &cap = reinterpret_cast<const VHT_CAPABILITY &>(j.info.VhtCap);
    const auto *op = j.info.VhtOpLen ? reinterpret_cast<const VHT_OPERATION *>(j.info.VhtOp) : nullptr;
    MAC_TABLE_ENTRY *pEntry = j.pEntry;
    vht_mode_adjust(j.pAd, pEntry, &cap, op);
    dot11_vht_mcs_to_internal_mcs(j.pAd, j.wdev, &cap, &pEntry->MaxHTPhyMode);
    const TX_RATE_WORD rate = pEntry->MaxHTPhyMode;
    LOG(LOG_SEC, LOG_INFO, "%s(): Peer's PhyCap=>Mode:%s, BW:%s, NSS:%d, MCS:%d\n", "update_associated_mac_entry",
        get_phymode_str(rate.MODE), get_bw_str(rate.BW), (rate.MCS >> 4) + 1, rate.MCS & 0xF);
    set_vht_cap(j.pAd, pEntry, &cap);
    pEntry->VhtCapInfo = cap.Info;
    pEntry->VhtRxMcsMap = cap.RxMcsMap;
    pEntry->VhtTxMcsMap = cap.TxMcsMap;
}

static bool uses_vht(const AssocContext &j)
{
    return j.wdev->PhyMode & WMODE_AC && is_5g_channel(j.wdev->channel) && j.info.VhtCapLen;
}

static void store_op_mode_notify(AssocContext &j)
{
    const u8 notify = j.info.OpModeNotify;
    if (!j.info.OpModeNotifyValid || notify >> 7) {
        j.pEntry->OpModeNotifyValid = FALSE;
        return;
    }
    store_operating_mode(j.pEntry, notify);
    LOG(LOG_SEC, LOG_OFF, "%s(): Peer's OperatingMode=>RxNssType: %d, RxNss: %d, ChBW: %d\n",
        "update_associated_mac_entry", 0, j.pEntry->OpModeRxNss, j.pEntry->OpModeChannelWidth);
}

static void store_ht_and_vht_capabilities(AssocContext &j)
{
    VSMP_ADAPTER *pAd = j.pAd;
    MAC_TABLE_ENTRY *pEntry = j.pEntry;
    const auto &cap = reinterpret_cast<const HT_CAPABILITY &>(j.info.HtCap);
    ht_mode_adjust(pAd, pEntry, std::span(j.info.SupportedCh).first(j.info.SupportedChLen), &cap,
                   &j.wdev->DesiredHtPhy);
    pEntry->BssCoexistSupport = j.info.ExtCapInfo[0] & 1;
    if (cap.Info & HT_CAP_INTOLERANT_40)
        handle_40mhz_intolerant_station(j);

    pEntry->MaxHTPhyMode.MCS = get_ht_max_mcs(pAd, j.wdev->DesiredHtPhyInfo.MCSSet, cap.MCSSet);
    os_move_mem(pEntry->HtMcsSet, cap.MCSSet, sizeof pEntry->HtMcsSet);
    const u8 wanted = usable_fixed_mcs(pAd, j.wdev, pEntry).mcs;
    if (wanted != MCS_AUTO) {
        LOG(LOG_SEC, LOG_TRACE, "@@@ IF-vn%d DesiredTransmitSetting.field.MCS = %d\n", j.wdev->func_idx, wanted);
        pEntry->MaxHTPhyMode.MCS = wanted & 0x3F;
        set_ht_fixed_mcs(pAd, pEntry, wanted, wanted);
    }
    set_sta_ht_cap(pAd, pEntry, &cap);
    pEntry->HtCapInfo = cap.Info;
    pEntry->HtTxBfCap = cap.TxBFCap;
    if (uses_vht(j))
        store_vht_capabilities(j);
    store_op_mode_notify(j);
}

static void mark_station_as_non_ht(AssocContext &j)
{
    MAC_TABLE_ENTRY *pEntry = j.pEntry;
    j.pAd->MacTab.fAnyStationIsLegacy[HcGetBandByWdev(j.wdev)] = TRUE;
    pEntry->HtCapInfo = 0;
    os_zero_mem(pEntry->HtMcsSet, sizeof pEntry->HtMcsSet);
    pEntry->HtTxBfCap = 0;
    pEntry->OpModeNotifyValid = FALSE;
}

static void store_station_capabilities(AssocContext &j)
{
    const u32 cipher = j.pEntry->SecConfig.PairwiseCipher;
    if (j.pAd->CommonCfg.HtDisallowTKIP && cipher & (CIPHER_WEP | CIPHER_TKIP) && !(cipher & CIPHER_CCMP128)) {
        j.info.HtCapLen = j.info.VhtCapLen = 0;
        LOG(LOG_SEC, LOG_TRACE, "%s : Force the STA as Non-HT mode\n", "update_associated_mac_entry");
    }
    if (j.info.HtCapLen && j.wdev->DesiredHtPhyInfo.HtEnable && j.wdev->PhyMode & (WMODE_GN | WMODE_AN))
        store_ht_and_vht_capabilities(j);
    else
        mark_station_as_non_ht(j);
}

static bool supports_explicit_beamforming(const AssocContext &j)
{
    const CHIP_OPS &ops = j.pAd->chipOps;
    if (uses_vht(j))
        return ops.ClientSupportsVhtETxBF && ops.ClientSupportsVhtETxBF(j.pAd, j.info.VhtCap);
    return j.info.HtCapLen && ops.ClientSupportsETxBF && ops.ClientSupportsETxBF(j.pAd, j.info.HtCap + 21);
}

static void set_tx_rate_and_beamforming(AssocContext &j)
{
    MAC_TABLE_ENTRY *pEntry = j.pEntry;
    pEntry->HTPhyMode = pEntry->MaxHTPhyMode;
    if (j.pAd->chipCap.txbf_support && j.pAd->chipOps.TxBFInit)
        j.pAd->chipOps.TxBFInit(j.pAd, pEntry, &j.info, supports_explicit_beamforming(j));
    apply_fixed_or_auto_rate(j.pAd, pEntry);
}

// Clears the capabilities from the station's previous association. The station may support less now, or another device
// may have used its address.
static void clear_station_capabilities(AssocContext &j)
{
    MAC_TABLE_ENTRY &entry = *j.pEntry;
    BhLock guard{j.pAd->MacTabLock};
    nonerp_sta_num(&entry, TRUE);
    entry.CapFlags = 0;
    entry.HTPhyMode = entry.MaxHTPhyMode = entry.MinHTPhyMode = {};
    entry.BssCoexistSupport = entry.FortyMhzIntolerant = entry.Is4x4Peer = entry.Support256QamOn24G = FALSE;
    entry.MmpsMode = entry.MpduDensity = entry.MaxRAmpduFactor = entry.AMsduSize = entry.AmsduEnable = 0;
    entry.MaxMpduLen = 0;
    entry.VhtCapInfo = entry.VhtRxMcsMap = entry.VhtTxMcsMap = 0;
    os_zero_mem(entry.ApsdTrigger, sizeof entry.ApsdTrigger);
    os_zero_mem(entry.ApsdDelivery, sizeof entry.ApsdDelivery);
    entry.MaxSPLength = entry.ApsdAllAC = 0;
    entry.MaxRxWidth = 0;
}

// Fills in the station's entry, and sends it to the firmware. False: the entry was deleted meanwhile.
bool associate_station(AssocContext &j)
{
    VSMP_ADAPTER *pAd = j.pAd;
    MAC_TABLE_ENTRY *pEntry = j.pEntry;
    reset_duplicate_detection(j.tr);
    clear_station_capabilities(j);
    os_move_mem(pEntry->RsnIe, j.info.RsnIe, j.info.RsnIeLen);
    pEntry->RsnIeLen = j.info.RsnIeLen;

    const u8 rate = highest_rate_index(j);
    pEntry->Sst = SST_ASSOC;
    pEntry->MaxSupportedRate = rate < j.wdev->MaxTxRate ? rate : j.wdev->MaxTxRate;
    MacTableSetEntryPhyCfg(pAd, pEntry);
    pEntry->CapabilityInfo = j.info.CapabilityInfo;
    init_handshake_state(j);
    MacTableSetEntryVnCap(pAd, pEntry, &j.info.VendorCap);
    if (opens_port_at_once(j) && !uses_wep(j))
        j.tr->PortSecured = PORT_SECURED;
    else
        close_port_and_drop_frames(j);
    if (j.wdev->bWmmCapable && j.info.bWmmCapable)
        pEntry->CapFlags |= STA_CAP_WMM;

    if (j.info.bWmmCapable)
        UAPSD_AssocParse(pAd, pEntry, &j.info.WmmQosInfo, j.mbss->UapsdCapable);
    store_station_capabilities(j);
    set_tx_rate_and_beamforming(j);
    if (VSMP_STA_ENTRY_ADD(pAd, pEntry->wcid, pEntry->Addr, FALSE, FALSE) != STATUS_OK)
        disconnect_refused_station(pAd, pEntry->wcid);
    if (!is_entry_still_valid(j))
        return false;
    QlAsicRcpiReset(pAd, pEntry->wcid);

    if (pEntry->MaxHTPhyMode.MODE < MODE_HTMIX)
        pAd->MacTab.fAnyStationIsLegacy[HcGetBandByWdev(j.wdev)] = TRUE;
    {
        BhLock guard{pAd->MacTabLock};
        nonerp_sta_num(pEntry, FALSE);
    }
    ApUpdateCapabilityAndErpIe(pAd, j.mbss);
    APUpdateOperationMode(pAd, j.wdev);
    WifiSysApPeerLinkUp(pAd, pEntry, &j.info);
    return true;
}
