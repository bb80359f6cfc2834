// The sync machine searches for the network that a client link is to join. It sends a probe request, receives beacons
// and probe responses for one second (the probe window), and remembers the best access point.
//
// Why does a link not join? Most reasons leave no log line at the default level. This list follows the steps of a join:
// - ApCliIfUp (ap_apcli_inf.cpp): the link's network device is down, its radio is off, or its channel is being checked
//   for radar (CAC). Or the link is disabled: by the user, or for a moment by a command or by WPS (Holds).
// - ApCliCtrlJoinReqAction (apcli_ctrl.cpp): a scan is running, on any band. Or WPS by PIN is searching other channels.
// - is_wanted_root_ap: the access point has another SSID or BSSID than the user has configured. Or automatic connect
//   tries another access point first. Or the access point belongs to this system (is_local_netdev_address), and its
//   BSSID is not configured. Or its card has joined one of our BSSs, and frames would loop (has_ap_card_joined_us,
//   apcli_loop.cpp).
// - find_common_security: the link and the access point have no authentication mode or no cipher in common. Or the link
//   requires protected management frames, which the access point does not support.
// - consider_root_ap: the access point is on another channel than the link. Only automatic connect and WPS search other
//   channels. Automatic connect chooses by is_root_ap_candidate (apcli_auto_connect.cpp).
// - The access point refuses the authentication or association, or does not answer (apcli_auth.cpp, apcli_assoc.cpp).
// - The passphrase is wrong: the most frequent reason. The link is associated, but the access point rejects message 2
//   of the 4-way handshake, and then deauthenticates the link. The log has a line "APCLI LINK DOWN" with the access
//   point's reason code, usually "Reason code=15" (handshake timeout). The link joins again, and the line is repeated.
//   If the access point does not deauthenticate the link, the link disconnects after 30 s. The line then has "sub=apcli
//   connect too long", and the log also reports missing beacons, although beacons arrive (apcli_monitor.cpp).
#include "ql_wifi/embedded/ap/client/apcli_sync.h"
#include "ql_wifi/hw_ctrl/resources/wdev_list.h"

#include "ql_wifi/embedded/ap/ap_radio.h"
#include "ql_wifi/embedded/ap/client/ap_apcli_machines.h"
#include "ql_wifi/embedded/ap/client/ap_apcli_pmf.h"
#include "ql_wifi/embedded/ap/client/apcli_auto_connect.h"
#include "ql_wifi/embedded/ap/client/apcli_conn.h"
#include "ql_wifi/embedded/ap/client/apcli_frame.h"
#include "ql_wifi/embedded/ap/client/apcli_link.h"
#include "ql_wifi/embedded/ap/client/apcli_loop.h"
#include "ql_wifi/embedded/ap/radar/ap_channel_switch.h"
#include "ql_wifi/embedded/ap/radar/ap_dfs.h"
#include "ql_wifi/embedded/ap/stations/ap_sync.h"
#include "ql_wifi/embedded/common/channels/bss_table.h"
#include "ql_wifi/embedded/common/channels/set_channel.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/frames/sanity.h"
#include "ql_wifi/embedded/common/modes/ht.h"
#include "ql_wifi/embedded/common/modes/mlme_rates.h"
#include "ql_wifi/embedded/common/modes/phy_mode.h"
#include "ql_wifi/embedded/common/modes/vht_elements.h"
#include "ql_wifi/embedded/common/tasks/mlme.h"
#include "ql_wifi/embedded/common/tasks/state_machine.h"
#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/embedded/security/sec_cmm.h"
#include "ql_wifi/embedded/security/wpa/rsn_ie.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/mac_address.h"
#include "ql_wifi/os/linux/timer.h"

#include <algorithm>
#include <iterator>

namespace {

constexpr u32 PROBE_WINDOW_MS = 1000;
constexpr s32 NO_RSSI_YET = -9999;
constexpr u8 BW_CHANGES_MAX = 3;
constexpr u8 WMODE_HT = WMODE_GN | WMODE_AN;
constexpr u16 STATION_CAPABILITIES = 0x0533; // capabilities of the access point that the association request may repeat

// Returns the link that the message is for. The result is empty for a repeater client: it joins the root access point
// of its link, and never searches.
LinkOrClient link_of_message(VSMP_ADAPTER *pAd, const MLME_QUEUE_ELEM *Elem)
{
    const LinkOrClient who = find_link_or_client(pAd, Elem->Priv);
    return who.client ? LinkOrClient{} : who;
}

// --- a probe window begins ---------------------------------------------------------------------------------------
void ApCliEnqueueProbeRequest(VSMP_ADAPTER *pAd, const LinkOrClient &who, const APCLI_PROBE_REQ &wanted)
{
    constexpr u8 ROLE_CLIENT = 2;
    APCLI_ENTRY &link = *who.link;
    const u8 *to = is_zero_addr(wanted.Bssid) ? BROADCAST_ADDR : wanted.Bssid;
    ClientFrame frame(pAd, who, FrameKind::ProbeReq, to, to);
    if (!frame) {
        LOG(LOG_CLIENT, LOG_ERROR, "EnqueueProbeRequest() allocate memory fail\n");
        return;
    }
    const JOIN_RECORD &aux = link.MlmeAux;
    frame.add_element(IE_SSID, wanted.Ssid, std::min<u32>(wanted.SsidLen, SSID_LEN_MAX));
    frame.add_element(IE_RATES, aux.SupRate, aux.SupRateLen);
    if (aux.ExtRateLen)
        frame.add_element(IE_EXT_RATES, aux.ExtRate, aux.ExtRateLen);
    frame.advance_length(
        build_vht_ies({pAd, &link.wdev, FrameKind::ProbeReq, link.wdev.channel, nullptr}, frame.room()));
    if (is_wps_window_open(link.WscControl))
        frame.advance_length(WscBuildProbeReqIE(pAd, ROLE_CLIENT, link.ifIndex, frame.room()));
    frame.send();
}

// Clears the join record. Otherwise, the access point that was chosen in the last probe window would still be the
// choice in the new window.
void reset_join_record(APCLI_ENTRY &link)
{
    JOIN_RECORD &aux = link.MlmeAux;
    const WDEV &wdev = link.wdev;
    os_zero_mem(&aux, sizeof aux);
    aux.Rssi = NO_RSSI_YET;
    aux.Channel = wdev.channel;
    aux.SupRateLen = wdev.SupRateLen;
    aux.ExtRateLen = wdev.ExtRateLen;
    os_move_mem(aux.SupRate, wdev.SupRate, sizeof aux.SupRate);
    os_move_mem(aux.ExtRate, wdev.ExtRate, sizeof aux.ExtRate);
}

void apply_security_and_pmf_settings(SEC_CONFIG &sec)
{
    apply_next_auth_mode_and_cipher(&sec);
    apply_pmf_settings(sec); // the PMF settings depend on the authentication mode, which may have changed
}

void ApCliMlmeProbeReqAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    const LinkOrClient who = link_of_message(pAd, Elem);
    if (!who || Elem->MsgLen < sizeof(APCLI_PROBE_REQ))
        return;
    if (who.link->CtrlState != APCLI_LINK_PROBING)
        return; // the link no longer searches, and may need the join record that is cleared below
    const auto &wanted = *reinterpret_cast<const APCLI_PROBE_REQ *>(Elem->Msg);
    const SSID_TEXT ssid(wanted.Ssid, wanted.SsidLen);
    LOG(LOG_CLIENT, LOG_TRACE, "ApCli SYNC - ApCliMlmeProbeReqAction(Ssid %s)\n", ssid.text);
    APCLI_ENTRY &link = *who.link;
    apply_security_and_pmf_settings(link.wdev.SecConfig);
    reset_join_record(link);
    // Sets the link's HT settings again: they depend on the cipher, which may have changed.
    VSMPSetIndividualHT(pAd, APCLI_IDX_BASE + link.ifIndex, link.wdev.channel);
    VSMPModTimer(&link.ProbeTimer, PROBE_WINDOW_MS);
    ApCliEnqueueProbeRequest(pAd, who, wanted);
    LOG(LOG_CLIENT, LOG_TRACE, "ApCli SYNC - Start Probe the SSID %s on channel =%d\n", ssid.text, link.wdev.channel);
    link.SyncState = APCLI_SYNC_ST_WAIT_PROBE_RSP;
}

void ApCliInvalidStateWhenJoin(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    const LinkOrClient who = link_of_message(pAd, Elem);
    if (!who)
        return;
    LOG(LOG_CLIENT, LOG_TRACE, "APCLI_AYNC - ApCliInvalidStateWhenJoin(state=%ld). Reset SYNC machine\n",
        who.conn->SyncState);
    who.conn->SyncState = APCLI_SYNC_ST_IDLE;
    queue_link_ctrl_message(pAd, who, APCLI_CTRL_MSG_PROBE_RSP, MLME_STATUS_REJECTED);
}

// --- does the access point suit the link? ------------------------------------------------------------------------
bool is_wanted_root_ap(const APCLI_ENTRY &link, const BCN_IE_LIST &list)
{
    const WANTED_NETWORK wanted = wanted_network(link);
    if (wanted.bssid && !os_equal_mem(wanted.bssid, list.Bssid, ADDR_LEN)) {
        LOG(LOG_CLIENT, LOG_TRACE, "ERROR: AP BSSID not equal\n");
        return false;
    }
    // Automatic connect tries one network after the other. The last network in its table is the one to try now. While
    // the WPS window is open, the link joins the network of WPS instead.
    const CANDIDATE_TABLE &candidates = link.CandidateTab;
    if (link.ApCliAutoConnectRunning && candidates.Nr && !is_wps_window_open(link.WscControl) &&
        !os_equal_mem(candidates.Entry[candidates.Nr - 1].Bssid, list.Bssid, ADDR_LEN))
        return false;
    const bool same_ssid = has_wanted_ssid(list, wanted);
    const bool any = is_wps_window_open(link.WscControl) && !wanted.bssid && !wanted.ssid_len;
    LOG(LOG_CLIENT, LOG_TRACE, "SYNC - bssidEqualFlag=%d, ssidEqualFlag=%d, matchFlag=%d\n", wanted.bssid != nullptr,
        same_ssid, same_ssid || any);
    return (same_ssid || any) && (wanted.bssid || !is_local_netdev_address(list.Bssid)) &&
           !has_ap_card_joined_us(link.pAd, &link.wdev, list.Bssid);
}

struct SECURITY_SUITES {
    u32 AKMMap, PairwiseCipher, GroupCipher;
};

bool uses_no_security(const SEC_CONFIG &own) { return own.AuthMode & AKM_OPEN && own.PairwiseCipher & CIPHER_NONE; }

// Returns the authentication mode and cipher for a network without security elements: open or, if the network has the
// privacy bit set, WEP. The result is empty if the link's settings do not fit.
SECURITY_SUITES suites_without_rsn(const SEC_CONFIG &own, bool privacy)
{
    if (!privacy)
        return uses_no_security(own) ? SECURITY_SUITES{AKM_OPEN, CIPHER_NONE, CIPHER_NONE} : SECURITY_SUITES{};
    if (own.AuthMode == AKM_OPEN && own.PairwiseCipher == CIPHER_NONE)
        return {};
    u32 akm = AKM_OPEN;
    if (own.AuthMode & AKM_WEPAUTO)
        akm = AKM_WEPAUTO;
    else if (!(own.AuthMode & AKM_OPEN) && own.AuthMode & AKM_SHARED)
        akm = AKM_SHARED;
    return {akm, CIPHER_WEP, CIPHER_WEP};
}

void drop_older_suite(u32 *set, u32 newer, u32 older)
{
    if (*set & newer)
        *set &= ~older;
}

bool pmf_fits(const PMF_CONFIG &own, const BSS_ENTRY &bss) { return !own.MFPR || bss.RsnCapability & RSN_CAP_MFPC; }

// Finds the authentication mode and cipher that the link and the access point both support, and prefers the newer of
// two. False: they have none in common, or the link requires PMF and the access point does not support it.
bool ApCliValidateRSNIE(const SEC_CONFIG &own, const BSS_ENTRY &bss, SECURITY_SUITES *both)
{
    if (uses_no_security(own) == (bss.Privacy != 0)) // only one of the two uses security
        return false;
    if (uses_no_security(own)) {
        *both = {AKM_OPEN, CIPHER_NONE, CIPHER_NONE};
        return true;
    }
    if (!(bss.AKMMap & ~u32(AKM_OPEN | AKM_SHARED)))
        *both = suites_without_rsn(own, true);
    else
        *both = {bss.AKMMap, bss.PairwiseCipher, bss.GroupCipher};
    both->AKMMap &= own.AuthMode;
    both->PairwiseCipher &= own.PairwiseCipher;
    if (!both->AKMMap || !both->PairwiseCipher || !pmf_fits(own.PmfCfg, bss))
        return false;
    drop_older_suite(&both->AKMMap, AKM_WPA2, AKM_WPA);
    drop_older_suite(&both->AKMMap, AKM_WPA2PSK, AKM_WPAPSK);
    drop_older_suite(&both->PairwiseCipher, CIPHER_CCMP128, CIPHER_TKIP);
    return true;
}

void log_suites(const char *who, const SECURITY_SUITES &s)
{
    LOG(LOG_CLIENT, LOG_TRACE, "%s(): Candidate Security AKMMap=%s, PairwiseCipher=%s, GroupCipher=%s\n", who,
        GetAuthModeStr(s.AKMMap), GetEncryModeStr(s.PairwiseCipher), GetEncryModeStr(s.GroupCipher));
}

// Stores in "both" the authentication mode and cipher that the link and the access point have in common. False: the
// link must not join this access point. If the network has no security elements, "both" may be empty although the
// function returns true. The link then tries to join.
bool find_common_security(const APCLI_ENTRY &link, const BSS_ENTRY &bss, SECURITY_SUITES *both)
{
    const SEC_CONFIG &own = link.wdev.SecConfig;
    *both = {AKM_OPEN, CIPHER_NONE, CIPHER_NONE};
    // While its WPS window is open, the link joins without security: it receives the network's settings by WPS.
    if (is_wps_window_open(link.WscControl))
        return true;
    if (!bss.VarIELen) {
        if (own.AuthMode & AKM_KIND_WPA) {
            LOG(LOG_CLIENT, LOG_ERROR, "ERROR: The received Probe-resp has empty RSN IE !!!!!!!!!! \n");
            return false;
        }
        *both = suites_without_rsn(own, bss.Privacy);
        log_suites("ApCliPeerProbeRspAtJoinAction", *both);
        return true;
    }
    if (!ApCliValidateRSNIE(own, bss, both)) {
        LOG(LOG_CLIENT, LOG_ERROR, "ERROR: The RSN IE of this received Probe-resp is dis-match !!!!!!!!!! \n");
        return false;
    }
    log_suites("ApCliValidateRSNIE", *both);
    return true;
}

// Updates the network's entry in the scan table from this frame, since its security may have changed. Null: the table
// has no room.
const BSS_ENTRY *update_scan_entry(VSMP_ADAPTER *pAd, const MLME_QUEUE_ELEM *Elem, const BCN_IE_LIST &list,
                                   std::span<const u8> elements)
{
    const s32 known = BssTableSearch(&pAd->ScanTab, list.Bssid, list.Channel);
    const s8 rssi = known == BSS_NOT_FOUND ? RSSI_NOT_MEASURED : pAd->ScanTab.BssEntry[known].Rssi;
    s32 index = BssTableSetEntry(pAd, &pAd->ScanTab, &list, rssi, elements);
    if (index == BSS_NOT_FOUND) {
        LOG(LOG_CLIENT, LOG_ERROR, "ERROR: Driver ScanTable Full In Apcli ProbeRsp Join\n");
        BssTableDeleteOldest(&pAd->ScanTab);
        index = BssTableSetEntry(pAd, &pAd->ScanTab, &list, rssi, elements);
    }
    if (index == BSS_NOT_FOUND)
        return nullptr;
    BSS_ENTRY &entry = pAd->ScanTab.BssEntry[index];
    os_move_mem(&entry.TimeStampLow, list.TimeStamp, sizeof entry.TimeStampLow);
    entry.LocalTimeLow = u32(Elem->TimeStamp);
    return &entry;
}

// --- the join record ---------------------------------------------------------------------------------------------
// Returns on which side of the primary channel the access point has its secondary channel (EXT_CHA_*). op may be null.
u8 secondary_channel_offset(const HT_OPERATION *op) { return op ? op->Info1 & HT_OP_OFFSET : u8(EXT_CHA_NONE); }

void store_peer_rates(VSMP_ADAPTER *pAd, JOIN_RECORD &aux, const BCN_IE_LIST &list, u8 phy_mode)
{
    aux.SupRateLen = list.SupRateLen;
    aux.ExtRateLen = list.ExtRateLen;
    os_move_mem(aux.SupRate, list.SupRate, sizeof aux.SupRate);
    os_move_mem(aux.ExtRate, list.ExtRate, sizeof aux.ExtRate);
    VSMPCheckRates(pAd, aux.SupRate, &aux.SupRateLen, phy_mode);
    VSMPCheckRates(pAd, aux.ExtRate, &aux.ExtRateLen, phy_mode);
}

void store_peer_ht(VSMP_ADAPTER *pAd, APCLI_ENTRY &link, const BCN_IE_LIST &list)
{
    JOIN_RECORD &aux = link.MlmeAux;
    const bool both = list.HtCapabilityLen && link.wdev.DesiredHtPhyInfo.HtEnable && link.wdev.PhyMode & WMODE_HT;
    os_zero_mem(aux.HtCap, sizeof aux.HtCap);
    os_zero_mem(aux.HtOp, sizeof aux.HtOp);
    os_zero_mem(aux.PeerMcsSet, sizeof aux.PeerMcsSet);
    aux.HtCapLen = both ? sizeof aux.HtCap : 0;
    if (!both)
        return;
    const auto &cap = *reinterpret_cast<const HT_CAPABILITY *>(list.HtCapability);
    const auto *op = list.AddHtInfoLen ? reinterpret_cast<const HT_OPERATION *>(list.AddHtInfo) : nullptr;
    aux.ExtChOffset = secondary_channel_offset(op);
    ApCliCheckHt(pAd, link, cap, op);
    if (op) {
        os_move_mem(aux.HtOp, op, sizeof aux.HtOp);
        LOG(LOG_CLIENT, LOG_TRACE, "PeerBeaconAtJoinAction HT===>CentralCh = %d, ControlCh = %d\n",
            get_cent_ch_by_htinfo(pAd, op, &cap), op->Channel);
    }
}

void store_peer_qos(JOIN_RECORD &aux, const BCN_IE_LIST &list, bool uses_ht)
{
    os_zero_mem(&aux.Edca, sizeof aux.Edca);
    os_zero_mem(&aux.Qbss, sizeof aux.Qbss);
    os_zero_mem(aux.QosCap, sizeof aux.QosCap);
    if (!uses_ht)
        return;
    aux.Edca = list.EdcaParm;
    aux.Qbss = list.QbssLoad;
}

// --- the rate of management frames -------------------------------------------------------------------------------
struct MGMT_RATE_ROW {
    u8 modes[9]; // PhyMode values to which the row applies; unused elements are 0
    u8 proper;   // RATE_IDX_*. It is only logged, as ProperMlmeRate
    u8 with_11b; // logged instead of "proper" if the root access point has only four rates, as with 802.11b
    bool legacy; // true: the lowest rate on 2.4 GHz is 1 Mbit/s, and not 6 Mbit/s
};
constexpr u8 ALL_PHY_MODES = WMODE_2G | WMODE_5G;
constexpr MGMT_RATE_ROW kMgmtRates[] = {
    {{WMODE_A, WMODE_GN, WMODE_G | WMODE_GN, WMODE_AN, WMODE_A | WMODE_AN, WMODE_A | WMODE_G | WMODE_GN | WMODE_AN,
      WMODE_AC, WMODE_AN | WMODE_AC, WMODE_A | WMODE_AN | WMODE_AC},
     RATE_IDX_24M,
     RATE_IDX_24M,
     false},
    {{WMODE_B}, RATE_IDX_11M, RATE_IDX_11M, true},
    {{WMODE_A | WMODE_B | WMODE_G}, RATE_IDX_24M, RATE_IDX_24M, true},
    {{WMODE_B | WMODE_G, WMODE_2G, WMODE_2G | WMODE_A | WMODE_AN, ALL_PHY_MODES}, RATE_IDX_24M, RATE_IDX_11M, true},
};

bool supports_rate(const JOIN_RECORD &aux, u8 rate_idx)
{
    const auto is_it = [rate_idx](u8 rate) { return (rate & 0x7F) == RateIdTo500Kbps[rate_idx]; };
    return std::any_of(aux.SupRate, aux.SupRate + aux.SupRateLen, is_it) ||
           std::any_of(aux.ExtRate, aux.ExtRate + aux.ExtRateLen, is_it);
}

// Sets the link's management frames to the lowest rate: 6 Mbit/s or, on 2.4 GHz with 802.11b, 1 Mbit/s. The BSSs of the
// band keep their own rate. The log also shows a higher rate from kMgmtRates, which is not used.
void ApCliUpdateMlmeRate(APCLI_ENTRY &link)
{
    const JOIN_RECORD &aux = link.MlmeAux;
    const u8 mode = link.wdev.PhyMode;
    const MGMT_RATE_ROW *row =
        std::find_if(std::begin(kMgmtRates), std::end(kMgmtRates), [mode](const MGMT_RATE_ROW &r) {
            return std::find(std::begin(r.modes), std::end(r.modes), mode) != std::end(r.modes);
        });
    const bool known = row != std::end(kMgmtRates);
    const bool is_5g = is_5g_channel(link.wdev.channel);
    const u8 least = is_5g || (known && !row->legacy) ? RATE_IDX_6M : u8(0);
    const bool is_11b = aux.SupRateLen == 4 && !aux.ExtRateLen;
    u8 proper = !known ? least : is_11b ? row->with_11b : row->proper;
    if (!supports_rate(aux, proper))
        proper = least;
    link.wdev.MgmtTxRate.MODE = least == RATE_IDX_6M ? MODE_OFDM : MODE_CCK;
    link.wdev.MgmtTxRate.MCS = 0;
    LOG(LOG_CLIENT, LOG_TRACE, "%s():=>MlmeTransmit=0x%x, MinimumRate=%d, ProperMlmeRate=%d\n", __func__,
        link.wdev.MgmtTxRate.MODE, least, proper);
}

// --- the channel width of the radio -------------------------------------------------------------------------------
// True: the radio may be widened without a CAC. Also true while a channel switch is announced, because the switch ends
// by setting the radio to its full width.
bool may_widen_radio(VSMP_ADAPTER *pAd, const WDEV &wdev)
{
    return !is_5g_channel(wdev.channel) || is_channel_switch_announced(pAd) || !DfsRadarChannelCheck(pAd);
}

// Sets the link to its configured width. If the radio is narrower and can't be widened, the link uses 40 or 20 MHz
// instead: it must not announce a width that the radio can't receive.
void restore_width_within_radio(VSMP_ADAPTER *pAd, WDEV &wdev)
{
    restore_configured_width(pAd, &wdev);
    const u8 heard = HcGetBw(pAd, &wdev);
    if (heard >= wlan_operate_get_bw(&wdev) || may_widen_radio(pAd, wdev))
        return;
    wlan_operate_set_vht_bw(&wdev, VHT_BW_20_40M);
    if (heard == BW_20)
        wlan_operate_set_ht_bw(&wdev, HT_BW_20M);
}

// Widens a radio that is narrower than the link, if the wider channel needs no radar check (CAC). Otherwise the radio
// would not receive the width that the link announces.
void widen_radio_to_link_width(VSMP_ADAPTER *pAd, const WDEV &wdev)
{
    const bool is_5g = is_5g_channel(wdev.channel), is_narrow = HcGetBw(pAd, &wdev) < wlan_operate_get_bw(&wdev);
    if (is_narrow && may_widen_radio(pAd, wdev) && !(is_5g && is_channel_switch_announced(pAd)))
        ap_phy_rrm_init_byRf(pAd, is_5g ? RF_CAP_5G : RF_CAP_2G);
}

// --- a probe window ends -----------------------------------------------------------------------------------------
// Lets automatic connect adapt the band's width to the chosen access point. True: the join has to start again.
bool switch_band_to_root_ap_width(VSMP_ADAPTER *pAd, const LinkOrClient &who)
{
    APCLI_ENTRY &link = *who.link;
    if (!link.ApCliAutoConnectRunning || link.BwAdjustCnt >= BW_CHANGES_MAX || !link.MlmeAux.HtCapLen)
        return false;
    const s32 index = BssTableSearch(&pAd->ScanTab, link.MlmeAux.Bssid, link.wdev.channel);
    if (index == BSS_NOT_FOUND) {
        LOG(LOG_CLIENT, LOG_ERROR, "%s[%d]Can not find BssEntry\n", __func__, __LINE__);
        return true;
    }
    const BSS_ENTRY &entry = pAd->ScanTab.BssEntry[index];
    LOG(LOG_CLIENT, LOG_TRACE, "%s[%d]Bssidx:%lu\n", __func__, __LINE__, u32(index));
    if (entry.SsidLen)
        LOG(LOG_CLIENT, LOG_TRACE, "Root AP SSID: %s\n", SSID_TEXT(entry.Ssid, entry.SsidLen).text);
    const CANDIDATE root = make_root_ap_candidate(entry);
    if (!ApCliAutoConnectBWAdjust(pAd, &link.wdev, &root))
        return false;
    link.BwAdjustCnt++;
    LOG(LOG_CLIENT, LOG_TRACE, "Switch to channel :%d\n", entry.Channel);
    // Queues the switch for the command task. The switch stops the band, and for that it waits for the management task,
    // on which this function runs. If the switch can't be queued, the link joins again on the present channel.
    ignore_failure(queue_channel_switch(pAd, &link.wdev, entry.Channel));
    return true;
}

void end_probe_window_and_continue_join(VSMP_ADAPTER *pAd, const LinkOrClient &who)
{
    widen_radio_to_link_width(pAd, who.link->wdev);
    who.conn->SyncState = APCLI_SYNC_ST_IDLE;
    if (switch_band_to_root_ap_width(pAd, who))
        queue_link_ctrl_message(pAd, who, APCLI_CTRL_MSG_JOIN_REQ_TIMEOUT);
    else
        queue_link_ctrl_message(pAd, who, APCLI_CTRL_MSG_PROBE_RSP, 0);
}

// True: the user has changed the security settings since the link chose its access point, and the access point no
// longer fits them. Without this check, the link could join an open access point although a key is now configured.
bool has_security_changed_since_choice(const APCLI_ENTRY &link)
{
    const JOIN_RECORD &aux = link.MlmeAux;
    const u32 mode = auth_mode_for_next_start(link.wdev.SecConfig), cipher = cipher_for_next_start(link.wdev.SecConfig);
    // A link with CIPHER_NONE may also have chosen a WEP network: see suites_without_rsn().
    return !aux.ForWps && aux.AKMMap &&
           (!(aux.AKMMap & mode) || (cipher != CIPHER_NONE && !(aux.PairwiseCipher & cipher)));
}

void ApCliProbeTimeoutAtJoinAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    const LinkOrClient who = link_of_message(pAd, Elem);
    if (!who)
        return;
    const u8 *b = who.link->MlmeAux.Bssid;
    LOG(LOG_CLIENT, LOG_TRACE, "APCLI_SYNC - ProbeTimeoutAtJoinAction\n");
    LOG(LOG_CLIENT, LOG_TRACE, "APCLI_SYNC - MlmeAux.Bssid=%pM\n", b);
    if (!is_zero_addr(b) && !has_security_changed_since_choice(*who.link)) {
        end_probe_window_and_continue_join(pAd, who);
        return;
    }
    who.conn->SyncState = APCLI_SYNC_ST_IDLE;
    queue_link_ctrl_message(pAd, who, APCLI_CTRL_MSG_JOIN_REQ_TIMEOUT);
}

// --- beacons and probe responses during the window ---------------------------------------------------------------
// True: the access point is better than the link's choice so far. The stronger signal is better, but the access point
// with which the last join failed comes last. level: signal in dBm.
bool is_best_root_ap(const APCLI_ENTRY &link, const BCN_IE_LIST &list, s32 level)
{
    const JOIN_RECORD &aux = link.MlmeAux;
    LOG(LOG_CLIENT, LOG_TRACE, "SYNC - previous Rssi = %ld current Rssi=%ld\n", aux.Rssi, level);
    const bool has_failed = os_equal_mem(link.LastFailedBssid, list.Bssid, ADDR_LEN),
               best_has_failed = os_equal_mem(link.LastFailedBssid, aux.Bssid, ADDR_LEN);
    const bool has_rival = aux.Rssi != NO_RSSI_YET;
    return !has_rival || has_failed < best_has_failed || (has_failed == best_has_failed && level >= aux.Rssi);
}

void store_chosen_root_ap(VSMP_ADAPTER *pAd, APCLI_ENTRY &link, const BCN_IE_LIST &list, const BSS_ENTRY &entry,
                          const SECURITY_SUITES &both)
{
    JOIN_RECORD &aux = link.MlmeAux;
    aux.AKMMap = both.AKMMap;
    aux.PairwiseCipher = both.PairwiseCipher;
    aux.GroupCipher = both.GroupCipher;
    aux.RsnCap = entry.RsnCapability;
    aux.OffersSha256 = entry.IsSupportSHA256KeyDerivation;
    aux.ForWps = is_wps_window_open(link.WscControl);
    aux.RsnIeLen = aux.ForWps ? 0 : entry.VarIELen;
    os_move_mem(aux.RsnIe, entry.VarIEs, aux.RsnIeLen);

    os_zero_mem(aux.Ssid, sizeof aux.Ssid);
    aux.SsidLen = std::min<u8>(list.SsidLen, SSID_LEN_MAX);
    os_move_mem(aux.Ssid, list.Ssid, aux.SsidLen);
    os_move_mem(aux.Bssid, list.Bssid, ADDR_LEN);
    aux.CapabilityInfo = list.CapabilityInfo & STATION_CAPABILITIES;
    aux.BssType = list.BssType;
    aux.BeaconPeriod = list.BeaconPeriod;
    aux.Channel = list.Channel;
    aux.CfParm = list.CfParm;
    aux.AtimWin = list.AtimWin;
    os_zero_mem(aux.ExtCap, sizeof aux.ExtCap);
    os_move_mem(aux.ExtCap, list.ExtCapInfo, sizeof list.ExtCapInfo);
    aux.VendorCap = list.vendor_ie;
    store_peer_rates(pAd, aux, list, link.wdev.PhyMode);
    // Restores the width of the link: an access point that was chosen earlier in this probe window may have reduced it.
    restore_width_within_radio(pAd, link.wdev);
    store_peer_ht(pAd, link, list);
    ApCliUpdateMlmeRate(link);
    store_peer_qos(aux, list, link.wdev.PhyMode & WMODE_HT);
    LOG(LOG_CLIENT, LOG_TRACE, "APCLI SYNC - after JOIN, SupRateLen=%d, ExtRateLen=%d\n", aux.SupRateLen,
        aux.ExtRateLen);
    aux.CellPowerLimit = list.AironetCellPowerLimit;
}

// True: the link joins for WPS, and the access point's secondary channel is on the other side than the link's.
bool needs_other_secondary_channel(const APCLI_ENTRY &link, const HT_OPERATION *op)
{
    const u8 side = secondary_channel_offset(op);
    return is_wps_window_open(link.WscControl) && wlan_config_get_ht_bw(&link.wdev) == HT_BW_40M &&
           side != EXT_CHA_NONE && op->Info1 & HT_OP_STA_WIDTH && side != wlan_config_get_ext_cha(&link.wdev);
}

void change_secondary_channel(VSMP_ADAPTER *pAd, WDEV *wdev, u8 side)
{
    wlan_operate_set_ht_bw(wdev, HT_BW_40M); // a link at 20 MHz would leave the BSSs on their old secondary channel
    set_extcha_for_wdev(pAd, wdev, side == EXT_CHA_ABOVE);
    if (!is_5g_channel(wdev->channel)) // only 2.4 GHz channels can have the secondary channel on either side
        ap_phy_rrm_init_byRf(pAd, RF_CAP_2G);
}

struct ParsedBeacon {
    BCN_IE_LIST list;
    u16 len;
    u8 elements[MAX_VIE_LEN];
};

void ApCliPeerProbeRspAtJoinAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    const LinkOrClient who = link_of_message(pAd, Elem);
    if (!who)
        return;
    auto *parsed = os_alloc_zeroed<ParsedBeacon>(pAd);
    if (!parsed) {
        LOG(LOG_CLIENT, LOG_ERROR, "%s: Allocate ie_list fail!!!\n", __func__);
        return;
    }
    if (PeerBeaconAndProbeRspSanity(pAd, Elem, Elem->MsgLen, Elem->Channel, &parsed->list, &parsed->len,
                                    parsed->elements))
        consider_root_ap(pAd, *who.link, Elem, parsed->list, std::span(parsed->elements).first(parsed->len));
    os_free_mem(parsed);
}

void queue_link_probe_timeout(void *, void *context, void *, void *)
{
    auto *link = static_cast<APCLI_ENTRY *>(context);
    LOG(LOG_CLIENT, LOG_TRACE, "ApCli_SYNC - ProbeReqTimeout\n");
    MlmeEnqueue(link->pAd, APCLI_SYNC_STATE_MACHINE, APCLI_SYNC_MSG_PROBE_TIMEOUT, 0, nullptr, link->ifIndex);
    MlmeWakeUp(link->pAd);
}

constexpr StateMachineRow kRows[] = {
    {APCLI_SYNC_ST_IDLE, APCLI_SYNC_MSG_MLME_PROBE_REQ, ApCliMlmeProbeReqAction},
    {APCLI_SYNC_ST_WAIT_PROBE_RSP, APCLI_SYNC_MSG_MLME_PROBE_REQ, ApCliInvalidStateWhenJoin},
    {APCLI_SYNC_ST_WAIT_PROBE_RSP, APCLI_SYNC_MSG_PEER_PROBE_RSP, ApCliPeerProbeRspAtJoinAction},
    {APCLI_SYNC_ST_WAIT_PROBE_RSP, APCLI_SYNC_MSG_PEER_BEACON, ApCliPeerProbeRspAtJoinAction},
    {APCLI_SYNC_ST_WAIT_PROBE_RSP, APCLI_SYNC_MSG_PROBE_TIMEOUT, ApCliProbeTimeoutAtJoinAction},
};

} // namespace

void consider_root_ap(VSMP_ADAPTER *pAd, APCLI_ENTRY &link, const MLME_QUEUE_ELEM *Elem, const BCN_IE_LIST &list,
                      std::span<const u8> elements)
{
    if (!is_wanted_root_ap(link, list))
        return;
    // The user may have changed the settings during the probe window.
    apply_security_and_pmf_settings(link.wdev.SecConfig);
    const BSS_ENTRY *entry = update_scan_entry(pAd, Elem, list, elements);
    SECURITY_SUITES both;
    if (!entry || !find_common_security(link, *entry, &both))
        return;
    LOG(LOG_CLIENT, LOG_TRACE, "SYNC - receive desired PROBE_RSP at JoinWaitProbeRsp... Channel = %d\n", list.Channel);
    // Ignores a frame from a neighbouring channel, since the link joins only on its present channel. To join on another
    // channel, automatic connect and WPS switch the band first.
    if (list.Channel != link.wdev.channel) {
        LOG(LOG_CLIENT, LOG_TRACE, "SYNC - current ie channel=%d, apcli channel=%d!\n", list.Channel,
            link.wdev.channel);
        return;
    }
    const bool has_wanted_bssid = wanted_network(link).bssid;
    if (!has_wanted_bssid) {
        const s32 level = strongest_rssi(pAd, Elem);
        if (!is_best_root_ap(link, list, level))
            return;
        link.MlmeAux.Rssi = level;
    }
    store_chosen_root_ap(pAd, link, list, *entry, both);
    const auto *op = list.AddHtInfoLen ? reinterpret_cast<const HT_OPERATION *>(list.AddHtInfo) : nullptr;
    if (needs_other_secondary_channel(link, op)) {
        // The link does not join yet. It adapts its HT settings to the new secondary channel when it receives the next
        // beacon or probe response of the access point.
        change_secondary_channel(pAd, &link.wdev, secondary_channel_offset(op));
        return;
    }
    if (!has_wanted_bssid)
        return;
    VSMPCancelTimer(&link.ProbeTimer, nullptr);
    end_probe_window_and_continue_join(pAd, find_link_or_client(pAd, link.ifIndex));
}

void ApCliCheckHt(VSMP_ADAPTER *pAd, APCLI_ENTRY &link, const HT_CAPABILITY &peer, const HT_OPERATION *op)
{
    WDEV *wdev = &link.wdev;
    const COMMON_CONFIG &cfg = pAd->CommonCfg;
    const DESIRED_HT_PHY &own = wdev->DesiredHtPhy;
    JOIN_RECORD &aux = link.MlmeAux;
    HT_CAPABILITY both{};
    for (u32 stream = 0; stream < 4; stream++)
        both.MCSSet[stream] = stream < std::max<u8>(wlan_config_get_rx_stream(wdev), 1) ? peer.MCSSet[stream] : 0;
    both.MCSSet[4] = 1; // MCS 32
    os_move_mem(aux.PeerMcsSet, peer.MCSSet, sizeof aux.PeerMcsSet);

    bool wide = op && op->Info1 & HT_OP_STA_WIDTH && wlan_operate_get_ht_bw(wdev) == HT_BW_40M;
    const u8 side = secondary_channel_offset(op), own_side = wlan_operate_get_ext_cha(wdev);
    if (side != own_side) {
        if (is_5g_channel(wdev->channel))
            LOG(LOG_CLIENT, LOG_TRACE, "ApCliCheckHt :  channel=%u,  my extcha=%u, root ap extcha=%u, inconsistent!!\n",
                wdev->channel, own_side, side);
        wide = false;
        wlan_operate_set_ht_bw(wdev, HT_BW_20M);
        wlan_operate_set_ext_cha(wdev, EXT_CHA_NONE);
    }

    const u32 theirs = peer.Info;
    const struct {
        bool has;
        u16 flag;
    } flags[] = {
        {wide, HT_CAP_WIDTH_40},
        {own.GF && theirs & HT_CAP_GREENFIELD, HT_CAP_GREENFIELD},
        {own.AmsduSize != 0, HT_CAP_AMSDU_SIZE},
        {own.ShortGI20 && theirs & HT_CAP_SGI20, HT_CAP_SGI20},
        {own.ShortGI40 && theirs & HT_CAP_SGI40, HT_CAP_SGI40},
        {own.TxSTBC && theirs & HT_CAP_RX_STBC, HT_CAP_TX_STBC},
        {own.RxSTBC && theirs & HT_CAP_TX_STBC, 0x0100}, // receives STBC with one spatial stream
        {wide && theirs & HT_CAP_DSSS_40, HT_CAP_DSSS_40},
        {theirs & HT_CAP_LDPC && wlan_config_get_ht_ldpc(wdev) && pAd->chipCap.phy_feature_flags & PHY_CAP_LDPC,
         HT_CAP_LDPC},
    };
    u32 info = theirs & HT_CAP_SMPS;
    for (const auto &row : flags)
        info |= row.has ? row.flag : 0u;
    both.Info = u16(info);
    both.Parm = u8((own.MaxRAmpduFactor & HT_PARM_MAX_AMPDU) | (peer.Parm & HT_PARM_MPDU_DENSITY));
    both.ExtInfo = u16(peer.ExtInfo & (HT_EXT_HTC | (cfg.HtRdg ? HT_EXT_RD_RESPONDER : 0)));
    os_move_mem(aux.HtCap, &both, sizeof both);
}

void ApCliSyncStateMachineInit(VSMP_ADAPTER *pAd, STATE_MACHINE *machine, STATE_MACHINE_FUNC *table)
{
    init_state_machine(machine, table, APCLI_SYNC_ST_NUM, APCLI_SYNC_MSG_NUM, kRows);
    for (APCLI_ENTRY &link : pAd->ApCfg.ApCliTab)
        VSMPInitTimer(pAd, &link.ProbeTimer, vsmp_timer_callback<queue_link_probe_timeout>, &link, FALSE);
}
