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

void store_station_rates(AssocContext &context)
{
    const auto *ht = reinterpret_cast<const HT_CAPABILITY *>(context.info.HtCap);
    const auto *vht = reinterpret_cast<const VHT_CAPABILITY *>(context.info.VhtCap);
    const PEER_RATES rates{.SupRate = context.info.SupportedRates,
                           .SupRateLen = context.info.SupportedRatesLen,
                           .HtCapLen = context.info.HtCapLen,
                           .HtMcsSet = ht->MCSSet,
                           .VhtCapLen = context.info.VhtCapLen,
                           .VhtRxMcsMap = vht->RxMcsMap};
    context.pEntry->RateLen = context.info.SupportedRatesLen;
    VSMPSetSupportMCS(context.pAd, OPMODE_AP, context.pEntry, &rates);
}

// Closes the station's port and drops the frames of its previous association. Queued frames would now be sent
// unencrypted, and received fragments could be joined with those of another sender.
static void close_port_and_drop_frames(const AssocContext &context)
{
    BhOff guard;
    context.tr->PortSecured = PORT_NOT_SECURED;
    vsmp_tx_swq_exit(context.pAd, context.pEntry->wcid);
    discard_station_fragments(context.pAd, context.pEntry->wcid);
}

// Ends the handshake, the WPS exchange, the block-ack sessions and the 802.1X authentication of the station's previous
// association. The station's key stays in the chip until a new key replaces it. Without a key, the chip would send the
// frames that it still holds for the station unencrypted, and any device can forge a request with the station's
// address.
void end_previous_association(AssocContext &context, const SavedSecurity &before)
{
    stop_handshake_and_clear_ptk(&context.pEntry->SecConfig);
    context.pEntry->SecConfig.Handshake.GroupKeyState = 0;
    context.pEntry->WscPeer = 0;
    detach_wps_peer(context.mbss->WscControl, context.pEntry->Addr);
    if (context.pEntry->HTC_AAD_OM_Freeze == 1) {
        LOG(LOG_RX, LOG_ERROR, "@@@ %s(): ERROR! HTC_AAD_OM_Freeze is in Asso. stage, (wcid=%u)\n",
            "ap_cmm_peer_assoc_req_action", context.pEntry->wcid);
        context.pEntry->HTC_AAD_OM_Freeze = 0;
    }
    if (context.pEntry->Sst == SST_ASSOC) // otherwise the new authentication has already ended the sessions
        BASessionTearDownALL(context.pAd, context.pEntry->wcid);
    if (before.AuthMode && (before.AuthMode & AKM_KIND_8021X || context.wdev->SecConfig.IEEE8021X))
        DOT1X_InternalCmdAction(context.pAd, context.pEntry, 0);
}

static void init_handshake_state(AssocContext &context)
{
    const u32 mode = context.pEntry->SecConfig.AuthMode;
    SEC_HANDSHAKE &handshake = context.pEntry->SecConfig.Handshake;
    if (mode & AKM_KIND_PSK) {
        context.pEntry->HandshakeRunning = TRUE;
        handshake.WpaState = WPA_STATE_PMK_READY;
    } else if (mode & AKM_KIND_8021X || context.wdev->SecConfig.IEEE8021X) {
        context.pEntry->HandshakeRunning = TRUE;
        handshake.WpaState = WPA_STATE_REAUTH;
    } else {
        handshake.WpaState = WPA_STATE_NONE;
    }
}

bool opens_port_at_once(const AssocContext &context)
{
    const bool wpa = context.pEntry->SecConfig.AuthMode & AKM_KIND_WPA;
    const bool wps = context.pEntry->WscCapable && context.wdev->SecConfig.AuthMode & AKM_KIND_WPA;
    return !wpa && !wps && !context.wdev->SecConfig.IEEE8021X && !context.refused_by_acl;
}

bool uses_wep(const AssocContext &context) { return context.pEntry->SecConfig.PairwiseCipher & CIPHER_WEP; }

// Handles a station that forbids 40 MHz. On 2.4 GHz, its BSS changes to 20 MHz if bBssCoexEnable is set.
static void handle_40mhz_intolerant_station(AssocContext &context)
{
    VSMP_ADAPTER *pAd = context.pAd;
    WDEV *wdev = context.wdev;
    context.pEntry->FortyMhzIntolerant = TRUE;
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

static void store_vht_capabilities(AssocContext &context)
{
    const auto &cap = reinterpret_cast<const VHT_CAPABILITY &>(context.info.VhtCap);
    const auto *op = context.info.VhtOpLen ? reinterpret_cast<const VHT_OPERATION *>(context.info.VhtOp) : nullptr;
    MAC_TABLE_ENTRY *pEntry = context.pEntry;
    vht_mode_adjust(context.pAd, pEntry, &cap, op);
    dot11_vht_mcs_to_internal_mcs(context.pAd, context.wdev, &cap, &pEntry->MaxHTPhyMode);
    const TX_RATE_WORD rate = pEntry->MaxHTPhyMode;
    LOG(LOG_SEC, LOG_INFO, "%s(): Peer's PhyCap=>Mode:%s, BW:%s, NSS:%d, MCS:%d\n", "update_associated_mac_entry",
        get_phymode_str(rate.MODE), get_bw_str(rate.BW), (rate.MCS >> 4) + 1, rate.MCS & 0xF);
    set_vht_cap(context.pAd, pEntry, &cap);
    pEntry->VhtCapInfo = cap.Info;
    pEntry->VhtRxMcsMap = cap.RxMcsMap;
    pEntry->VhtTxMcsMap = cap.TxMcsMap;
}

static bool uses_vht(const AssocContext &context)
{
    return context.wdev->PhyMode & WMODE_AC && is_5g_channel(context.wdev->channel) && context.info.VhtCapLen;
}

static void store_op_mode_notify(AssocContext &context)
{
    const u8 notify = context.info.OpModeNotify;
    if (!context.info.OpModeNotifyValid || notify >> 7) {
        context.pEntry->OpModeNotifyValid = FALSE;
        return;
    }
    store_operating_mode(context.pEntry, notify);
    LOG(LOG_SEC, LOG_OFF, "%s(): Peer's OperatingMode=>RxNssType: %d, RxNss: %d, ChBW: %d\n",
        "update_associated_mac_entry", 0, context.pEntry->OpModeRxNss, context.pEntry->OpModeChannelWidth);
}

static void store_ht_and_vht_capabilities(AssocContext &context)
{
    VSMP_ADAPTER *pAd = context.pAd;
    MAC_TABLE_ENTRY *pEntry = context.pEntry;
    const auto &cap = reinterpret_cast<const HT_CAPABILITY &>(context.info.HtCap);
    ht_mode_adjust(pAd, pEntry, std::span(context.info.SupportedCh).first(context.info.SupportedChLen), &cap,
                   &context.wdev->DesiredHtPhy);
    pEntry->BssCoexistSupport = context.info.ExtCapInfo[0] & 1;
    if (cap.Info & HT_CAP_INTOLERANT_40)
        handle_40mhz_intolerant_station(context);

    pEntry->MaxHTPhyMode.MCS = get_ht_max_mcs(pAd, context.wdev->DesiredHtPhyInfo.MCSSet, cap.MCSSet);
    os_move_mem(pEntry->HtMcsSet, cap.MCSSet, sizeof pEntry->HtMcsSet);
    const u8 wanted = usable_fixed_mcs(pAd, context.wdev, pEntry).mcs;
    if (wanted != MCS_AUTO) {
        LOG(LOG_SEC, LOG_TRACE, "@@@ IF-vn%d DesiredTransmitSetting.field.MCS = %d\n", context.wdev->func_idx, wanted);
        pEntry->MaxHTPhyMode.MCS = wanted & 0x3F;
        set_ht_fixed_mcs(pAd, pEntry, wanted, wanted);
    }
    set_sta_ht_cap(pAd, pEntry, &cap);
    pEntry->HtCapInfo = cap.Info;
    pEntry->HtTxBfCap = cap.TxBFCap;
    if (uses_vht(context))
        store_vht_capabilities(context);
    store_op_mode_notify(context);
}

static void mark_station_as_non_ht(AssocContext &context)
{
    MAC_TABLE_ENTRY *pEntry = context.pEntry;
    context.pAd->MacTab.fAnyStationIsLegacy[HcGetBandByWdev(context.wdev)] = TRUE;
    pEntry->HtCapInfo = 0;
    os_zero_mem(pEntry->HtMcsSet, sizeof pEntry->HtMcsSet);
    pEntry->HtTxBfCap = 0;
    pEntry->OpModeNotifyValid = FALSE;
}

static void store_station_capabilities(AssocContext &context)
{
    const u32 cipher = context.pEntry->SecConfig.PairwiseCipher;
    if (context.pAd->CommonCfg.HtDisallowTKIP && cipher & (CIPHER_WEP | CIPHER_TKIP) && !(cipher & CIPHER_CCMP128)) {
        context.info.HtCapLen = context.info.VhtCapLen = 0;
        LOG(LOG_SEC, LOG_TRACE, "%s : Force the STA as Non-HT mode\n", "update_associated_mac_entry");
    }
    if (context.info.HtCapLen && context.wdev->DesiredHtPhyInfo.HtEnable &&
        context.wdev->PhyMode & (WMODE_GN | WMODE_AN))
        store_ht_and_vht_capabilities(context);
    else
        mark_station_as_non_ht(context);
}

static bool supports_explicit_beamforming(const AssocContext &context)
{
    const CHIP_OPS &ops = context.pAd->chipOps;
    if (uses_vht(context))
        return ops.ClientSupportsVhtETxBF && ops.ClientSupportsVhtETxBF(context.pAd, context.info.VhtCap);
    return context.info.HtCapLen && ops.ClientSupportsETxBF &&
           ops.ClientSupportsETxBF(context.pAd, context.info.HtCap + 21);
}

static void set_tx_rate_and_beamforming(AssocContext &context)
{
    MAC_TABLE_ENTRY *pEntry = context.pEntry;
    pEntry->HTPhyMode = pEntry->MaxHTPhyMode;
    if (context.pAd->chipCap.txbf_support && context.pAd->chipOps.TxBFInit)
        context.pAd->chipOps.TxBFInit(context.pAd, pEntry, &context.info, supports_explicit_beamforming(context));
    apply_fixed_or_auto_rate(context.pAd, pEntry);
}

// Clears the capabilities from the station's previous association. The station may support less now, or another device
// may have used its address.
static void clear_station_capabilities(AssocContext &context)
{
    MAC_TABLE_ENTRY &entry = *context.pEntry;
    BhLock guard{context.pAd->MacTabLock};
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
bool associate_station(AssocContext &context)
{
    VSMP_ADAPTER *pAd = context.pAd;
    MAC_TABLE_ENTRY *pEntry = context.pEntry;
    reset_duplicate_detection(context.tr);
    clear_station_capabilities(context);
    os_move_mem(pEntry->RsnIe, context.info.RsnIe, context.info.RsnIeLen);
    pEntry->RsnIeLen = context.info.RsnIeLen;

    const u8 rate = highest_rate_index(context);
    pEntry->Sst = SST_ASSOC;
    pEntry->ConnectSeconds = 0;
    pEntry->MaxSupportedRate = rate < context.wdev->MaxTxRate ? rate : context.wdev->MaxTxRate;
    MacTableSetEntryPhyCfg(pAd, pEntry);
    pEntry->CapabilityInfo = context.info.CapabilityInfo;
    init_handshake_state(context);
    MacTableSetEntryVnCap(pAd, pEntry, &context.info.VendorCap);
    if (opens_port_at_once(context) && !uses_wep(context))
        context.tr->PortSecured = PORT_SECURED;
    else
        close_port_and_drop_frames(context);
    if (context.wdev->bWmmCapable && context.info.bWmmCapable)
        pEntry->CapFlags |= STA_CAP_WMM;

    if (context.info.bWmmCapable)
        UAPSD_AssocParse(pAd, pEntry, &context.info.WmmQosInfo, context.mbss->UapsdCapable);
    store_station_capabilities(context);
    set_tx_rate_and_beamforming(context);
    if (VSMP_STA_ENTRY_ADD(pAd, pEntry->wcid, pEntry->Addr, FALSE, FALSE) != STATUS_OK)
        disconnect_refused_station(pAd, pEntry->wcid);
    if (!is_entry_still_valid(context))
        return false;
    QlAsicRcpiReset(pAd, pEntry->wcid);

    if (pEntry->MaxHTPhyMode.MODE < MODE_HTMIX)
        pAd->MacTab.fAnyStationIsLegacy[HcGetBandByWdev(context.wdev)] = TRUE;
    {
        BhLock guard{pAd->MacTabLock};
        nonerp_sta_num(pEntry, FALSE);
    }
    ApUpdateCapabilityAndErpIe(pAd, context.mbss);
    APUpdateOperationMode(pAd, context.wdev);
    WifiSysApPeerLinkUp(pAd, pEntry, &context.info);
    return true;
}
