#include "ql_wifi/embedded/ap/stations/ap_assoc.h"

#include "ql_wifi/embedded/ap/ap.h"
#include "ql_wifi/embedded/ap/ap_protection.h"
#include "ql_wifi/embedded/ap/channel/ap_greenap.h"
#include "ql_wifi/embedded/ap/client/ap_repeater.h"
#include "ql_wifi/embedded/ap/stations/ap_acl.h"
#include "ql_wifi/embedded/ap/stations/ap_assoc_parse.h"
#include "ql_wifi/embedded/ap/stations/ap_assoc_rsp.h"
#include "ql_wifi/embedded/ap/stations/ap_auth.h"
#include "ql_wifi/embedded/ap/stations/ap_dot1x.h"
#include "ql_wifi/embedded/ap/stations/ap_pmkid.h"
#include "ql_wifi/embedded/common/beacon/bcn.h"
#include "ql_wifi/embedded/common/block_ack/ba_action.h"
#include "ql_wifi/embedded/common/channels/channel.h"
#include "ql_wifi/embedded/common/commands/cmm_cfg.h"
#include "ql_wifi/embedded/common/frames/action.h"
#include "ql_wifi/embedded/common/frames/elements.h"
#include "ql_wifi/embedded/common/frames/ethernet.h"
#include "ql_wifi/embedded/common/frames/frame_view.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/frames/mgmt_frame.h"
#include "ql_wifi/embedded/common/interfaces/wdev.h"
#include "ql_wifi/embedded/common/modes/ht_station.h"
#include "ql_wifi/embedded/common/modes/mlme_rates.h"
#include "ql_wifi/embedded/common/modes/vht.h"
#include "ql_wifi/embedded/common/power/signal.h"
#include "ql_wifi/embedded/common/power_save/uapsd.h"
#include "ql_wifi/embedded/common/tasks/mlme_periodic.h"
#include "ql_wifi/embedded/common/tasks/state_machine.h"
#include "ql_wifi/embedded/common/transmit/tx_swq.h"
#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/embedded/common/wps/wsc_peers.h"
#include "ql_wifi/embedded/mgmt/dismiss.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/embedded/security/pmf.h"
#include "ql_wifi/embedded/security/wpa/rsn_ie.h"
#include "ql_wifi/embedded/security/wpa/wpa_frame.h"
#include "ql_wifi/embedded/security/wpa/wpa_handshake.h"
#include "ql_wifi/embedded/security/wpa/wpa_install.h"
#include "ql_wifi/embedded/tx_rx/rx_defrag.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_mac.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_wtbl.h"
#include "ql_wifi/hw_ctrl/hw_ctrl_req.h"
#include "ql_wifi/hw_ctrl/links/wifi_sys.h"
#include "ql_wifi/hw_ctrl/links/wifi_sys_req.h"
#include "ql_wifi/hw_ctrl/links/wlan_config.h"
#include "ql_wifi/hw_ctrl/radio/rate_adapt.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/os/linux/timer.h"

#include <algorithm>

namespace {

enum : u16 {
    STATUS_OK_TO_JOIN = 0,
    STATUS_REFUSED = 1,
    STATUS_NO_SECURITY_ELEMENT = 12,
    STATUS_NO_ROOM = 17,
    STATUS_RATES = 18,
    STATUS_TRY_LATER = 30, // a protected station is asked first whether it really wants to join anew
};
constexpr u8 MODE_G_ONLY = WMODE_G;  // among all but GN
constexpr u32 HANDSHAKE_DELAY = 100; // ms from the answer to the first message
constexpr u32 DISASSOC_LEN = 26;

struct Joining {
    VSMP_ADAPTER *pAd;
    MBSS_ENTRY *mbss;
    WDEV *wdev;
    MAC_TABLE_ENTRY *pEntry;
    TR_ENTRY *tr;
    bool is_reassoc, only_b;
    bool only_for_setup; // the access list would refuse it
    ASSOC_REQ_INFO info;
};

const char *name(const Joining &j) { return j.is_reassoc ? "ReASSOC" : "ASSOC"; }

bool still_here(const Joining &j)
{
    return j.pEntry->EntryType == ENTRY_TYPE_STA_CLIENT && os_equal_mem(j.pEntry->Addr, j.info.Addr2, ADDR_LEN);
}

// --- who knocks, and where -------------------------------------------------------------------------------------------

bool find_station_and_bss(Joining &j)
{
    const u8 *a = j.info.Addr2;
    j.pEntry = MacTableLookup(j.pAd, a);
    if (!j.pEntry) {
        LOG(LOG_SEC, LOG_ERROR, "NoAuth MAC - %pM\n", a);
        return false;
    }
    if (j.pEntry->EntryType != ENTRY_TYPE_STA_CLIENT)
        return false;
    if (j.pEntry->func_tb_idx >= MAX_MBSSID_NUM) {
        LOG(LOG_SEC, LOG_ERROR, "%s():pEntry bounding invalid wdev(apidx=%d)\n", "ap_cmm_peer_assoc_req_action",
            j.pEntry->func_tb_idx);
        return false;
    }
    LOG(LOG_SEC, LOG_INFO, "%s():pEntry->func_tb_idx=%d\n", "ap_cmm_peer_assoc_req_action", j.pEntry->func_tb_idx);

    // A protected station that has moved to another BSS is asked first; all others must have authenticated there.
    j.wdev = WdevSearchByAddress(j.pAd, j.info.Addr1);
    const bool is_here =
        j.wdev && j.wdev->wdev_type == WDEV_TYPE_AP && (j.wdev == j.pEntry->wdev || is_protected(j.pAd, j.pEntry));
    if (!is_here) {
        a = j.info.Addr1;
        LOG(LOG_SEC, LOG_ERROR, "Wrong Addr1 - %pM\n", a);
        return false;
    }
    j.mbss = bss_of(j.wdev);
    j.tr = &j.pAd->MacTab.tr_entry[j.pEntry->tr_tb_idx];
    if (!j.wdev->bss_ready) {
        LOG(LOG_SEC, LOG_ERROR, "%s(): AP is not ready, disallow new Association\n", "ap_cmm_peer_assoc_req_action");
        return false;
    }
    return true;
}

bool offers_only_b(const ASSOC_REQ_INFO &info)
{
    for (u32 i = 0; i < info.SupportedRatesLen; i++) {
        const u8 rate = info.SupportedRates[i] & 0x7F;
        if (rate != 2 && rate != 4 && rate != 11 && rate != 22)
            return false;
    }
    return true;
}

bool names_this_ssid(const Joining &j)
{
    return j.info.SsidLen == j.mbss->SsidLen && os_equal_mem(j.info.Ssid, j.mbss->Ssid, j.info.SsidLen);
}

void begin_wps(Joining &j)
{
    WSC_CTRL &wsc = j.mbss->WscControl;
    j.pEntry->WscPeer = 0;
    j.info.bWscCapable = j.info.bWscCapable && wsc.WscConfMode && wps_usable(wsc); // else it is a station like others
    j.pEntry->WscCapable = j.info.bWscCapable;
    if (!wps_usable(wsc))
        return;
    // A request for another network is dropped, and ends nothing here.
    if (names_this_ssid(j))
        forget_setup_peer(wsc, j.info.Addr2);
    if (!j.info.RsnIeLen && j.wdev->SecConfig.AuthMode & AKM_KIND_WPA && wsc.WscConfMode)
        j.pEntry->WscCapable = j.info.bWscCapable = TRUE;
}

bool is_admitted(const Joining &j)
{
    const WSC_CTRL &wsc = j.mbss->WscControl;
    const bool comes_for_wps = j.pEntry->WscCapable && wsc.WscConfMode && wsc.bEnableWpsV2 && wsc.bWpsEnable &&
                               may_take_turn(wsc, j.info.Addr2);
    return comes_for_wps || !j.only_for_setup;
}

bool is_heard_well(const Joining &j, const MLME_QUEUE_ELEM *Elem)
{
    s8 rssi[3];
    for (u8 chain = 0; chain < 3; chain++)
        rssi[chain] = ConvertToRssi(j.pAd, Elem->RxSignal, chain, Elem->Channel);
    const s8 strongest = VSMPMaxRssi(j.pAd, rssi[0], rssi[1], rssi[2]);
    const s8 threshold = j.mbss->AssocReqRssiThres;
    LOG(LOG_SEC, LOG_INFO, "vn[%d] ASSOC_REQ Threshold = %d, PktMaxRssi=%d\n", j.wdev->func_idx, threshold, strongest);
    if (!threshold || strongest >= threshold)
        return true;
    LOG(LOG_SEC, LOG_TRACE, "Reject this ASSOC_REQ due to Weak Signal.\n");
    return false;
}

// --- whether it may join -----------------------------------------------------------------------------------------

u8 highest_rate(const Joining &j)
{
    u8 highest = 0;
    for (u32 i = 0; i < j.info.SupportedRatesLen; i++)
        if ((j.info.SupportedRates[i] & 0x7F) > (highest & 0x7F))
            highest = j.info.SupportedRates[i];
    return rate_index_of(highest);
}

void take_rates(Joining &j)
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

bool rates_suffice(const Joining &j)
{
    const u8 mode = j.wdev->PhyMode;
    const bool needs_g = (mode & ~WMODE_GN) == MODE_G_ONLY;
    const bool needs_ht = !(mode & (WMODE_A | WMODE_B | WMODE_G));
    const bool needs_vht = mode & WMODE_AC && is_5g_channel(j.wdev->channel) && j.pAd->CommonCfg.bNonVhtDisallow;
    if (needs_g && highest_rate(j) < 4)
        return false;
    return !(needs_ht && !j.info.HtCapLen) && !(needs_vht && !j.info.VhtCapLen);
}

// What WPAValidateRSNIE writes, so that a refusal leaves an associated station as it was.
struct SuitesBefore {
    u32 AuthMode, PairwiseCipher, GroupCipher;
    u8 PmfInUse, Sha256InUse, WscCapable;

    explicit SuitesBefore(const MAC_TABLE_ENTRY *pEntry)
        : AuthMode(pEntry->SecConfig.AuthMode), PairwiseCipher(pEntry->SecConfig.PairwiseCipher),
          GroupCipher(pEntry->SecConfig.GroupCipher), PmfInUse(pEntry->SecConfig.PmfCfg.PmfInUse),
          Sha256InUse(pEntry->SecConfig.PmfCfg.Sha256InUse), WscCapable(pEntry->WscCapable)
    {
    }
    void put_back(MAC_TABLE_ENTRY *pEntry) const
    {
        pEntry->SecConfig.AuthMode = AuthMode;
        pEntry->SecConfig.PairwiseCipher = PairwiseCipher;
        pEntry->SecConfig.GroupCipher = GroupCipher;
        pEntry->SecConfig.PmfCfg.PmfInUse = PmfInUse;
        pEntry->SecConfig.PmfCfg.Sha256InUse = Sha256InUse;
        pEntry->WscCapable = WscCapable;
    }
};

bool is_wps_client(const Joining &j)
{
    return j.mbss->WscControl.WscConfMode && j.pEntry->WscCapable && wps_usable(j.mbss->WscControl);
}

// Whoever comes for a setup may bring a security element as well. If it fits, the handshake begins. Else it counts as
// none, and so does that of somebody whom the access list keeps out, whatever he knows.
u16 judge_element(Joining &j)
{
    const bool may_be_set_up = j.pEntry->WscCapable;
    if (j.only_for_setup)
        j.info.RsnIeLen = 0;
    if (may_be_set_up && !j.info.RsnIeLen)
        return STATUS_OK_TO_JOIN;
    const u16 status = u16(WPAValidateRSNIE(&j.wdev->SecConfig, &j.pEntry->SecConfig, j.info.RsnIe, j.info.RsnIeLen));
    if (status == STATUS_OK_TO_JOIN) {
        if (j.pEntry->SecConfig.AuthMode & AKM_KIND_8021X) // a log-in speaks EAP as well: it is no setup's
            j.pEntry->WscCapable = j.info.bWscCapable = FALSE;
        return status;
    }
    LOG(LOG_SEC, LOG_ERROR, "%s : invalid status code(%d) !!!\n", "APBuildAssociation", status);
    if (!may_be_set_up)
        return status;
    j.info.RsnIeLen = 0;
    return STATUS_OK_TO_JOIN;
}

u16 judge_security(Joining &j)
{
    SEC_CONFIG &sec = j.pEntry->SecConfig;
    const bool bss_is_wpa = j.wdev->SecConfig.AuthMode & AKM_KIND_WPA;
    if (bss_is_wpa && !j.info.RsnIeLen && !is_wps_client(j)) {
        LOG(LOG_SEC, LOG_TRACE, "ASSOC - WSC_STATE_MACHINE is OFF.<WscConfMode = %d, apidx =%d>\n",
            j.mbss->WscControl.WscConfMode, j.wdev->func_idx);
        return STATUS_NO_SECURITY_ELEMENT;
    }
    if (const u16 status = judge_element(j))
        return status;
    // Also for a client of protected setup on a BSS with a key: with the BSS's mode it could open its port itself. With
    // WEP it may have the key, and hears nothing else without it.
    if (!sec.AuthMode || (bss_is_wpa && j.pEntry->WscCapable && !j.info.RsnIeLen)) {
        sec.AuthMode = AKM_OPEN;
        sec.PairwiseCipher = sec.GroupCipher = CIPHER_NONE;
    }
    LOG(LOG_SEC, LOG_TRACE, "%s : (AID#%d AKM=0x%x, PairwiseCipher=0x%x)\n", "APBuildAssociation", j.pEntry->Aid,
        sec.AuthMode, sec.PairwiseCipher);
    return STATUS_OK_TO_JOIN;
}

u16 judge(Joining &j)
{
    if (!rates_suffice(j))
        return STATUS_RATES;
    if ((j.pEntry->Sst != SST_AUTH && j.pEntry->Sst != SST_ASSOC) || !j.pEntry->Aid)
        return STATUS_NO_ROOM;
    return judge_security(j);
}

// --- the station's entry -----------------------------------------------------------------------------------------

// What waits belongs to the last association: it would leave in clear now, or be joined with what others send.
void close_port(const Joining &j)
{
    BhOff guard;
    j.tr->PortSecured = PORT_NOT_SECURED;
    vsmp_tx_swq_exit(j.pAd, j.pEntry->wcid);
    forget_fragments(j.pAd, j.pEntry->wcid);
}

// What a station agreed on in its last association ends, but for its key in the chip, which stays until the next one is
// written over it: anybody can send this request in a station's name, and the chip may still have frames for it.
void forget_last_association(Joining &j, const SuitesBefore &before)
{
    end_handshake(&j.pEntry->SecConfig);
    j.pEntry->SecConfig.Handshake.GroupKeyState = 0;
    if (j.pEntry->Sst == SST_ASSOC) // else its authentication has ended them
        BASessionTearDownALL(j.pAd, j.pEntry->wcid);
    if (before.AuthMode && (before.AuthMode & AKM_KIND_8021X || j.wdev->SecConfig.IEEE8021X))
        DOT1X_InternalCmdAction(j.pAd, j.pEntry, 0);
}

void begin_handshake_state(Joining &j)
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

bool begins_secured(const Joining &j)
{
    const bool wpa = j.pEntry->SecConfig.AuthMode & AKM_KIND_WPA;
    const bool wps = j.pEntry->WscCapable && j.wdev->SecConfig.AuthMode & AKM_KIND_WPA;
    return !wpa && !wps && !j.wdev->SecConfig.IEEE8021X && !j.only_for_setup;
}

bool uses_wep(const Joining &j) { return j.pEntry->SecConfig.PairwiseCipher & CIPHER_WEP; }

// One station that can't bear 40 MHz narrows its BSS.
void heed_intolerance(Joining &j)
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

void take_vht(Joining &j)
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

bool speaks_vht(const Joining &j)
{
    return j.wdev->PhyMode & WMODE_AC && is_5g_channel(j.wdev->channel) && j.info.VhtCapLen;
}

void take_op_mode_notify(Joining &j)
{
    const u8 notify = j.info.OpModeNotify;
    j.pEntry->OpModeNotifyValid = j.info.OpModeNotifyValid && !(notify >> 7);
    if (!j.pEntry->OpModeNotifyValid)
        return;
    j.pEntry->OpModeChannelWidth = notify & 3;
    j.pEntry->OpModeRxNss = notify >> 4 & 7;
    j.pEntry->OpModeRxNssType = 0;
    LOG(LOG_SEC, LOG_OFF, "%s(): Peer's OperatingMode=>RxNssType: %d, RxNss: %d, ChBW: %d\n",
        "update_associated_mac_entry", 0, j.pEntry->OpModeRxNss, j.pEntry->OpModeChannelWidth);
}

void take_ht(Joining &j)
{
    VSMP_ADAPTER *pAd = j.pAd;
    MAC_TABLE_ENTRY *pEntry = j.pEntry;
    const auto &cap = reinterpret_cast<const HT_CAPABILITY &>(j.info.HtCap);
    ht_mode_adjust(pAd, pEntry, std::span(j.info.SupportedCh).first(j.info.SupportedChLen), &cap,
                   &j.wdev->DesiredHtPhy);
    pEntry->BssCoexistSupport = j.info.ExtCapInfo[0] & 1;
    if (cap.Info & HT_CAP_INTOLERANT_40)
        heed_intolerance(j);

    pEntry->MaxHTPhyMode.MCS = get_ht_max_mcs(pAd, j.wdev->DesiredHtPhyInfo.MCSSet, cap.MCSSet);
    os_move_mem(pEntry->HtMcsSet, cap.MCSSet, sizeof pEntry->HtMcsSet);
    const u8 wanted = usable_mcs(pAd, j.wdev, pEntry).mcs;
    if (wanted != MCS_AUTO) {
        LOG(LOG_SEC, LOG_TRACE, "@@@ IF-vn%d DesiredTransmitSetting.field.MCS = %d\n", j.wdev->func_idx, wanted);
        pEntry->MaxHTPhyMode.MCS = wanted & 0x3F;
        set_ht_fixed_mcs(pAd, pEntry, wanted, wanted);
    }
    set_sta_ht_cap(pAd, pEntry, &cap);
    pEntry->HtCapInfo = cap.Info;
    pEntry->HtTxBfCap = cap.TxBFCap;
    if (speaks_vht(j))
        take_vht(j);
    take_op_mode_notify(j);
}

void forget_ht(Joining &j)
{
    MAC_TABLE_ENTRY *pEntry = j.pEntry;
    j.pAd->MacTab.fAnyStationIsLegacy[HcGetBandByWdev(j.wdev)] = TRUE;
    pEntry->HtCapInfo = 0;
    os_zero_mem(pEntry->HtMcsSet, sizeof pEntry->HtMcsSet);
    pEntry->HtTxBfCap = 0;
    pEntry->OpModeNotifyValid = FALSE;
}

void take_capabilities(Joining &j)
{
    const u32 cipher = j.pEntry->SecConfig.PairwiseCipher;
    if (j.pAd->CommonCfg.HtDisallowTKIP && cipher & (CIPHER_WEP | CIPHER_TKIP) && !(cipher & CIPHER_CCMP128)) {
        j.info.HtCapLen = j.info.VhtCapLen = 0;
        LOG(LOG_SEC, LOG_TRACE, "%s : Force the STA as Non-HT mode\n", "update_associated_mac_entry");
    }
    if (j.info.HtCapLen && j.wdev->DesiredHtPhyInfo.HtEnable && j.wdev->PhyMode & (WMODE_GN | WMODE_AN))
        take_ht(j);
    else
        forget_ht(j);
}

u8 beamforming_of(const Joining &j)
{
    const CHIP_OPS &ops = j.pAd->chipOps;
    if (speaks_vht(j))
        return ops.ClientSupportsVhtETxBF && ops.ClientSupportsVhtETxBF(j.pAd, j.info.VhtCap);
    return j.info.HtCapLen && ops.ClientSupportsETxBF && ops.ClientSupportsETxBF(j.pAd, j.info.HtCap + 21);
}

void choose_tx_rate(Joining &j)
{
    MAC_TABLE_ENTRY *pEntry = j.pEntry;
    pEntry->HTPhyMode = pEntry->MaxHTPhyMode;
    if (j.pAd->chipCap.txbf_support && j.pAd->chipOps.TxBFInit)
        j.pAd->chipOps.TxBFInit(j.pAd, pEntry, &j.info, beamforming_of(j));
    take_fixed_rate(j.pAd, pEntry);
}

// Whoever comes again is taken as a newcomer: the same computer may be able to do less, or somebody else spoke in its
// name.
void forget_capabilities(Joining &j)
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
    entry.HearsAtMost = 0;
}

// The entry as the firmware, the rate adaptation and the data path are to see it. False: it went away meanwhile.
bool associate(Joining &j)
{
    VSMP_ADAPTER *pAd = j.pAd;
    MAC_TABLE_ENTRY *pEntry = j.pEntry;
    forget_received(j.tr);
    forget_capabilities(j);
    os_move_mem(pEntry->RsnIe, j.info.RsnIe, j.info.RsnIeLen);
    pEntry->RsnIeLen = j.info.RsnIeLen;

    const u8 rate = highest_rate(j);
    pEntry->Sst = SST_ASSOC;
    pEntry->MaxSupportedRate = rate < j.wdev->MaxTxRate ? rate : j.wdev->MaxTxRate;
    MacTableSetEntryPhyCfg(pAd, pEntry);
    pEntry->CapabilityInfo = j.info.CapabilityInfo;
    begin_handshake_state(j);
    MacTableSetEntryVnCap(pAd, pEntry, &j.info.VendorCap);
    if (begins_secured(j) && !uses_wep(j))
        j.tr->PortSecured = PORT_SECURED;
    else
        close_port(j);
    if (j.wdev->bWmmCapable && j.info.bWmmCapable)
        pEntry->CapFlags |= STA_CAP_WMM;

    if (j.info.bWmmCapable)
        UAPSD_AssocParse(pAd, pEntry, &j.info.WmmQosInfo, j.mbss->UapsdCapable);
    take_capabilities(j);
    choose_tx_rate(j);
    if (VSMP_STA_ENTRY_ADD(pAd, pEntry->wcid, pEntry->Addr, FALSE, FALSE) != STATUS_OK)
        refuse_station(pAd, pEntry->wcid);
    if (!still_here(j))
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

// --- after the answer --------------------------------------------------------------------------------------------

void take_addresses(Joining &j)
{
    SEC_HANDSHAKE &handshake = j.pEntry->SecConfig.Handshake;
    os_move_mem(handshake.AAddr, j.wdev->bssid, ADDR_LEN);
    os_move_mem(handshake.SAddr, j.pEntry->Addr, ADDR_LEN);
}

void arm_handshake(const Joining &j) { VSMPModTimer(&j.pEntry->SecConfig.Start4WayTimer, HANDSHAKE_DELAY); }

// TRUE: the station and this BSS share a key from an earlier log-in.
bool knows_key_of_last_time(Joining &j)
{
    u32 count = 0;
    const u8 *ids = WPA_ExtractSuiteFromRSNIE(j.info.RsnIe, j.info.RsnIeLen, RSNIE_PMKID_LIST, &count);
    for (u32 i = 0; ids && i < count && i < 4; i++) {
        const s32 index = VSMPValidatePMKIDCache(j.pAd, u8(j.wdev->func_idx), j.pEntry->Addr, ids + 16 * i);
        if (index < 0)
            continue;
        j.pEntry->PMKIDCacheIdx = u32(index);
        return true;
    }
    return false;
}

void start_keys(Joining &j)
{
    MAC_TABLE_ENTRY *pEntry = j.pEntry;
    SEC_CONFIG &sec = pEntry->SecConfig;
    pEntry->PMKIDCacheIdx = PMKID_CACHE_NONE;
    if (sec.AuthMode & AKM_KIND_PSK || (pEntry->WscCapable && j.wdev->SecConfig.AuthMode & AKM_KIND_PSK)) {
        if (!pEntry->RsnIeLen) {
            LOG(LOG_SEC, LOG_TRACE, "ASSOC - IF(vn%d) This is a WPS Client.\n\n", j.wdev->func_idx);
            return;
        }
        pEntry->WscPeer = pEntry->WscCapable ? 0 : 3; // it may yet begin a setup, which ends the handshake
        forget_setup_peer(j.mbss->WscControl, pEntry->Addr);
        take_addresses(j);
        os_move_mem(sec.PMK, j.wdev->SecConfig.PMK, sizeof sec.PMK);
        arm_handshake(j);
        return;
    }
    if (sec.AuthMode & AKM_WPA2 && pEntry->RsnIeLen) {
        if (knows_key_of_last_time(j)) {
            if (!pEntry->EnqueueEapolStartTimerRunning && !pEntry->WscCapable) {
                pEntry->EnqueueEapolStartTimerRunning = 1;
                sec.Handshake.WpaState = WPA_STATE_PMK_READY;
                take_addresses(j);
                arm_handshake(j);
                LOG(LOG_SEC, LOG_ERROR, "ASSOC - 2.PMKID matched and start key cache algorithm\n");
            }
            return;
        }
        LOG(LOG_SEC, LOG_ERROR, "ASSOC - 2.PMKID not found \n");
    }
    if (sec.AuthMode & AKM_KIND_8021X || (j.wdev->SecConfig.IEEE8021X && !pEntry->WscCapable)) {
        if (!pEntry->EnqueueEapolStartTimerRunning) {
            pEntry->EnqueueEapolStartTimerRunning = 2;
            arm_handshake(j);
        }
    } else if (uses_wep(j)) {
        const u8 idx = j.wdev->SecConfig.DefaultKeyId;
        SEC_KEY_REQUEST request{.Operation = SEC_KEY_OP_ADD_PAIRWISE,
                                .Direction = SEC_KEY_DIR_BOTH,
                                .Cipher = sec.PairwiseCipher,
                                .Wcid = pEntry->wcid,
                                .BssIndex = u8(j.wdev->func_idx),
                                .KeyIdx = idx};
        os_move_mem(request.Key, sec.WepKey[idx & 3].Key, sizeof request.Key);
        request.KeyLen = sec.WepKey[idx & 3].KeyLen;
        os_move_mem(request.PeerAddr, pEntry->Addr, ADDR_LEN);
        if (HW_ADDREMOVE_KEYTABLE(j.pAd, &request) != STATUS_OK)
            refuse_station(j.pAd, pEntry->wcid);
    }
}

void welcome(Joining &j)
{
    VSMP_ADAPTER *pAd = j.pAd;
    MAC_TABLE_ENTRY *pEntry = j.pEntry;
    pEntry->EnqueueEapolStartTimerRunning = 0;
    j.wdev->ForbidTx &= ~u32(FORBID_TX_NOT_READY);
    if (j.tr->PortSecured == PORT_SECURED) // else it has to prove first that the address is its own
        welcome_to_house(pAd, pEntry);
    pEntry->IsReassocSta = j.is_reassoc;

    if (pEntry->MaxHTPhyMode.MODE >= MODE_HTMIX) {
        pEntry->CapFlags |= STA_CAP_WMM;
        const bool has_partner = wlan_operate_get_ext_cha(j.wdev) != EXT_CHA_NONE;
        if (!is_5g_channel(j.wdev->channel) && has_partner && pEntry->HtCapInfo & HT_CAP_WIDTH_40)
            SendBeaconRequest(pAd, pEntry->wcid);
        VSMP_BASetup(pAd, j.tr, 5);
    }
    start_keys(j);
    if (greenap_get_capability(&pAd->GreenAp) && pAd->GreenAp.greenap_allow)
        greenap_check_peer_connection_at_link_up_down(pAd, j.wdev, &pAd->GreenAp);
    if (begins_secured(j))
        open_port(pAd, pEntry);
}

void refuse(Joining &j)
{
    LOG(LOG_SEC, LOG_TRACE, "%s - Send %s response (Status=%d)...\n", name(j), name(j), STATUS_REFUSED);
    send_assoc_refusal(j.pAd, j.wdev, j.pEntry, &j.info, {j.is_reassoc, j.only_b, STATUS_REFUSED});
    MacTableDeleteEntry(j.pAd, j.pEntry->wcid, j.info.Addr2);
}

void answer(Joining &j, u16 status)
{
    LOG(LOG_SEC, LOG_TRACE, "%s - Send %s response (Status=%d)...\n", name(j), name(j), status);
    send_assoc_response(j.pAd, j.wdev, j.pEntry, &j.info, {j.is_reassoc, j.only_b, status});
}

// Whoever was told to ask again does so without another authentication. When nobody has answered its query, as after a
// walk out of reach, its entry is gone by then.
void take_back(VSMP_ADAPTER *pAd, const MLME_QUEUE_ELEM *Elem)
{
    const u8 *to = &Elem->Msg[4], *from = &Elem->Msg[10];
    const u32 idx = get_apidx_by_addr(pAd, to);
    if (Elem->MsgLen < DISASSOC_LEN || idx >= pAd->ApCfg.BssidNum || idx >= MAX_MBSSID_NUM || is_zero_addr(from))
        return;
    MBSS_ENTRY &bss = pAd->ApCfg.MBSSID[idx];
    const bool wants_proof = bss.wdev.SecConfig.AuthMode & AKM_SHARED; // that it has the key
    const auto was_told = [&](const ASKS_AGAIN &who) { return who.BssIndex == idx && same_address(from, who.Addr); };
    if (!bss.wdev.bss_ready || wants_proof || MacTableLookup(pAd, from) ||
        std::ranges::none_of(pAd->ApCfg.AsksAgain, was_told))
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
    take_back(pAd, Elem);
    Joining j;
    os_zero_mem(&j, sizeof j);
    j.pAd = pAd;
    j.is_reassoc = is_reassoc;
    if (!PeerAssocReqCmmSanity(pAd, is_reassoc, Elem, Elem->MsgLen, &j.info) || !find_station_and_bss(j))
        return;
    if (j.pEntry->HTC_AAD_OM_Freeze == 1) {
        LOG(LOG_RX, LOG_ERROR, "@@@ %s(): ERROR! HTC_AAD_OM_Freeze is in Asso. stage, (wcid=%u)\n",
            "ap_cmm_peer_assoc_req_action", j.pEntry->wcid);
        j.pEntry->HTC_AAD_OM_Freeze = 0;
    }
    j.only_b = offers_only_b(j.info);
    if (is_protected(pAd, j.pEntry)) {
        answer(j, STATUS_TRY_LATER);
        ASKS_AGAIN &who = pAd->ApCfg.AsksAgain[j.pEntry->wcid]; // a family comes home together
        who.BssIndex = j.wdev->func_idx;
        os_move_mem(who.Addr, j.info.Addr2, ADDR_LEN);
        PMF_MlmeSAQueryReq(pAd, j.pEntry);
        return;
    }

    const SuitesBefore before{j.pEntry};
    begin_wps(j);
    if (!names_this_ssid(j)) {
        before.put_back(j.pEntry);
        return;
    }
    j.only_for_setup = !ApCheckAccessControlList(pAd, j.info.Addr2, u8(j.wdev->func_idx));
    if (!is_admitted(j) || !is_heard_well(j, Elem)) {
        refuse(j);
        return;
    }
    LOG(LOG_SEC, LOG_TRACE, "%s - MBSS(%d), receive %s request from %pM\n", name(j), j.wdev->func_idx, name(j),
        j.info.Addr2);

    const u16 status = judge(j);
    if (status != STATUS_OK_TO_JOIN) {
        before.put_back(j.pEntry);
        answer(j, status);
        return;
    }
    forget_last_association(j, before);
    take_rates(j);
    if (!associate(j))
        return;
    if (j.info.VhtCapLen && j.wdev->PhyMode & WMODE_AC) {
        LOG(LOG_SEC, LOG_INFO, "%s():Peer is VHT capable device!\n", "ap_cmm_peer_assoc_req_action");
        os_move_mem(j.pEntry->ExtCapInfo, j.info.ExtCapInfo, sizeof j.pEntry->ExtCapInfo);
        LOG(LOG_SEC, LOG_INFO, "\tOperatingModeNotification=%d\n", j.info.ExtCapInfo[7] >> 6 & 1);
    }
    answer(j, status);
    welcome(j);
}

void APPeerAssocReqAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem) { ap_cmm_peer_assoc_req_action(pAd, Elem, false); }
void APPeerReassocReqAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem) { ap_cmm_peer_assoc_req_action(pAd, Elem, true); }

// --- leaving -----------------------------------------------------------------------------------------------------

void APMlmeDisassocReqAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    if (Elem->MsgLen < sizeof(DEAUTH_REQ))
        return;
    DEAUTH_REQ request;
    os_move_mem(&request, Elem->Msg, sizeof request);
    const MAC_TABLE_ENTRY *pEntry = MacTableLookup(pAd, request.Addr);
    if (pEntry)
        APMlmeKickOutSta(pAd, request.Addr, pEntry->wcid, request.Reason);
}

void APPeerDisassocReqAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    const FrameView frame{
        std::span(Elem->Msg).first(Elem->MsgLen < sizeof Elem->Msg ? Elem->MsgLen : sizeof Elem->Msg)};
    if (!frame.has(DISASSOC_LEN))
        return;
    const u8 *addr1 = &frame.left[4], *a = &frame.left[10];
    LOG(LOG_SEC, LOG_TRACE, "ASSOC - 1 receive DIS-ASSOC request \n");
    LOG(LOG_SEC, LOG_TRACE, "ASSOC - receive DIS-ASSOC(seq-%d) request from %pM, reason=%d\n", frame.get_le16(22) >> 4,
        a, frame.get_le16(24));

    MAC_TABLE_ENTRY *pEntry = MacTableLookup(pAd, a);
    if (!pEntry || pEntry->EntryType != ENTRY_TYPE_STA_CLIENT || Elem->Wcid >= HcGetMaxStaNum(pAd))
        return;
    if (!os_equal_mem(addr1, pEntry->wdev->if_addr, ADDR_LEN)) {
        LOG(LOG_SEC, LOG_TRACE, "ASSOC - The DA of this DIS-ASSOC request is %pM, ignore.\n", addr1);
        return;
    }
    if (uses_dot1x(pAd, pEntry))
        DOT1X_InternalCmdAction(pAd, pEntry, 0);
    MacTableDeleteEntry(pAd, pEntry->wcid, a);
}

constexpr StateRow kRows[] = {
    {0, AP_ASSOC_MSG_MLME_DISASSOC_REQ, APMlmeDisassocReqAction},
    {0, AP_ASSOC_MSG_PEER_DISASSOC_REQ, APPeerDisassocReqAction},
    {0, AP_ASSOC_MSG_PEER_ASSOC_REQ, APPeerAssocReqAction},
    {0, AP_ASSOC_MSG_PEER_REASSOC_REQ, APPeerReassocReqAction},
};

} // namespace

void APAssocStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *machine, STATE_MACHINE_FUNC table[])
{
    make_machine(machine, table, 1, AP_ASSOC_MSG_NUM, kRows);
}

static void tell_the_bridge(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *pEntry)
{
    const u8 *a = pEntry->Addr;
    NDIS_PACKET *pkt = VsmpOsPktIappMakeUp(pEntry->wdev->if_dev, a);
    if (!pkt)
        return;
    announce_802_3_packet(pAd, pkt, OPMODE_AP);
    LOG(LOG_SEC, LOG_TRACE, "####### Send L2 Frame Mac=%pM\n", a);
}

// It may come from next door, where its client has lost its keys: its next packet over a link makes a new one.
void welcome_to_house(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *pEntry)
{
    pEntry->IsNextDoor = FALSE;
    end_proxy_client(pAd, pEntry->Addr, APCLI_DISCONNECT_SUB_REMOVE_STA);
    end_namesake(pAd, pEntry->Addr);
    tell_the_bridge(pAd, pEntry);
}

void APMlmeKickOutSta(VSMP_ADAPTER *pAd, const u8 *addr, u8 wcid, u16 reason)
{
    MAC_TABLE_ENTRY *pEntry = MacTableLookup(pAd, addr);
    if (!pEntry || pEntry->EntryType != ENTRY_TYPE_STA_CLIENT || wcid >= HcGetMaxStaNum(pAd))
        return;
    if (pEntry->func_tb_idx >= pAd->ApCfg.BssidNum) {
        LOG(LOG_SEC, LOG_ERROR, "%s: Invalid Apidx=%d\n", __func__, pEntry->func_tb_idx);
        return;
    }
    LOG(LOG_SEC, LOG_TRACE, "ASSOC - MLME disassociates %pM; Send DISASSOC request\n", addr);
    dismiss(pAd, pEntry, FrameKind::Disassoc, reason);
}

void MbssKickOutStas(VSMP_ADAPTER *pAd, u32 bss_idx, u16 reason)
{
    if (!pAd) {
        LOG(LOG_SEC, LOG_ERROR, "%s():Unexpected pAd NULL!\n", __func__);
        return;
    }
    each_station(pAd, [&](const MAC_TABLE_ENTRY &station) {
        if (station.func_tb_idx == bss_idx)
            APMlmeKickOutSta(pAd, station.Addr, station.wcid, reason);
    });
}

void APMlmeKickOutAllSta(VSMP_ADAPTER *pAd, u8 bss_idx, u16 reason)
{
    if (bss_idx >= pAd->ApCfg.BssidNum)
        return;
    struct {
        u8 id, length, zeros[16];
    } const mic{76, 16, {}};
    const WDEV &wdev = pAd->ApCfg.MBSSID[bss_idx].wdev;
    const le16 body = reason;
    LOG(LOG_SEC, LOG_ERROR, "Send DISASSOC Broadcast frame(%d) with vn%d \n", reason, bss_idx);
    const bool is_robust = wdev.SecConfig.PmfCfg.MFPC == 1;
    if (is_robust)
        LOG(LOG_SEC, LOG_WARN, "[PMF]: This is a Broadcast Robust management frame, Add 0x4C(76) EID\n");
    FrameHeader header;
    MgtMacHeaderInit(pAd, &header, FrameKind::Disassoc, FALSE, BROADCAST_ADDR, wdev.bssid, wdev.bssid);
    send_frame(pAd, 0, {{&header, sizeof header}, {&body, sizeof body}, {&mic, is_robust ? u32(sizeof mic) : 0}});
}

void APCls3errAction(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk)
{
    const u8 *a = pRxBlk->Addr2;
    if (pRxBlk->wcid < HcGetMaxStaNum(pAd))
        MacTableDeleteEntry(pAd, pRxBlk->wcid, a);
    LOG(LOG_SEC, LOG_TRACE, "ASSOC - Class 3 Error, Send DISASSOC frame to %pM\n", a);
    send_farewell(pAd, {FrameKind::Disassoc, a, {pRxBlk->Addr1, pRxBlk->Addr1}, REASON_CLASS_3, 0});
}
