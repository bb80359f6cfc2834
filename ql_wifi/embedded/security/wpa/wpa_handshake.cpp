#include "ql_wifi/embedded/security/wpa/wpa_handshake.h"

#include "ql_wifi/embedded/ap/stations/ap_dot1x.h"
#include "ql_wifi/embedded/ap/stations/ap_pmkid.h"
#include "ql_wifi/embedded/common/frames/ethernet.h"
#include "ql_wifi/embedded/common/transmit/wdev_tx.h"
#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/embedded/security/crypto/crypt_hash.h"
#include "ql_wifi/embedded/security/sec_cmm.h"
#include "ql_wifi/embedded/security/wpa/eapol_key.h"
#include "ql_wifi/embedded/security/wpa/wpa.h"
#include "ql_wifi/embedded/security/wpa/wpa_install.h"
#include "ql_wifi/embedded/security/wpa/wpa_keys.h"
#include "ql_wifi/embedded/tx_rx/rx_defrag.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/os/linux/timer.h"

#include <algorithm>
#include <utility>

std::span<u8> eapol_packet_of(MLME_QUEUE_ELEM *Elem)
{
    const u32 len = std::min<u32>(Elem->MsgLen, sizeof Elem->Msg);
    return len < EAPOL_AT ? std::span<u8>{} : std::span(Elem->Msg).subspan(EAPOL_AT, len - EAPOL_AT);
}

namespace {

constexpr u32 RETRY_MS = 1000, GROUP_RETRY_PAUSE_MS = 60000, GROUP_HANDSHAKE_DELAY_MS = 500;
constexpr u8 GROUP_TRIES = 11;

// --- sending ---------------------------------------------------------------------------------------------------------
void send_eapol_key_message(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, const u8 *to, const u8 *from,
                            const EAPOL_KEY_FRAME &frame, bool in_clear)
{
    u8 header[ETH_HEADER_LEN] = {};
    os_move_mem(header, to, ADDR_LEN);
    os_move_mem(header + ADDR_LEN, from, ADDR_LEN);
    header[12] = u8(ETHER_EAPOL >> 8);
    header[13] = u8(ETHER_EAPOL);
    VSMPToWirelessSta(pAd, entry, header, sizeof header, &frame.key.Version, frame.length(), in_clear);
}

bool is_port_secured(const VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry)
{
    return pAd->MacTab.tr_entry[entry->wcid].PortSecured == PORT_SECURED;
}

void increment_replay_counter(u8 (&counter)[8])
{
    for (u32 i = sizeof counter; i-- > 0 && ++counter[i] == 0;) {}
}

// --- keys ------------------------------------------------------------------------------------------------------------
// Derives CandidatePTK from nonces that no valid MIC has confirmed yet. The current PTK stays in use.
void derive_candidate_ptk(SEC_CONFIG *sec, const u8 *anonce, const u8 *snonce)
{
    const SEC_HANDSHAKE &state = sec->Handshake;
    os_zero_mem(sec->CandidatePTK, sizeof sec->CandidatePTK);
    if (sec->PmfCfg.Sha256InUse)
        PMF_DerivePTK(sec->PMK, anonce, state.AAddr, snonce, state.SAddr, sec->CandidatePTK, LEN_PTK_SHA256);
    else
        WpaDerivePTK(sec->PMK, anonce, state.AAddr, snonce, state.SAddr, sec->CandidatePTK, LEN_PTK);
    sec->HasCandidatePTK = TRUE;
}

void adopt_or_discard_candidate_ptk(SEC_CONFIG *sec, bool proved)
{
    if (proved && sec->HasCandidatePTK)
        os_move_mem(sec->PTK, sec->CandidatePTK, sizeof sec->PTK);
    os_zero_mem(sec->CandidatePTK, sizeof sec->CandidatePTK);
    sec->HasCandidatePTK = FALSE;
}

// Queues the TK for the chip. Does nothing if the same TK is already queued or installed. False: the TK could not be
// queued.
bool install_pairwise_key(VSMP_ADAPTER *pAd, SEC_CONFIG *sec, const MAC_TABLE_ENTRY *entry, bool is_authenticator)
{
    const u8 *const key = sec->PTK + PTK_TK;
    if (sec->HasInstalledTK && os_equal_mem(sec->InstalledTK, key, sizeof sec->InstalledTK))
        return true; // installing the same key again would restart its packet numbers
    SEC_KEY_REQUEST request{.Operation = SEC_KEY_OP_ADD_PAIRWISE,
                            .Direction = SEC_KEY_DIR_BOTH,
                            .Cipher = sec->PairwiseCipher,
                            .Wcid = entry->wcid,
                            .BssIndex = entry->func_tb_idx,
                            .KeyIdx = sec->DefaultKeyId};
    os_move_mem(request.Key, key, sizeof sec->InstalledTK);
    os_move_mem(request.PeerAddr, entry->Addr, ADDR_LEN);
    // Fragments that were encrypted with the old key must not be combined with later fragments.
    discard_station_fragments(pAd, entry->wcid);
    sec->HasInstalledTK = WPAInstallKey(pAd, &request, is_authenticator);
    os_move_mem(sec->InstalledTK, key, sizeof sec->InstalledTK);
    return sec->HasInstalledTK;
}

void calculate_pmkid(const SEC_CONFIG *sec, u8 *pmkid)
{
    constexpr char label[] = "PMK Name";
    constexpr u32 label_len = sizeof label - 1;
    u8 text[label_len + 2 * ADDR_LEN];
    os_move_mem(text, label, label_len);
    os_move_mem(text + label_len, sec->Handshake.AAddr, ADDR_LEN);
    os_move_mem(text + label_len + ADDR_LEN, sec->Handshake.SAddr, ADDR_LEN);
    const auto hmac = sec->PmfCfg.Sha256InUse ? VS_HMAC_SHA256 : VS_HMAC_SHA1;
    hmac(sec->PMK, sizeof sec->PMK, text, sizeof text, pmkid, LEN_PMKID);
}

// --- message 1 -------------------------------------------------------------------------------------------------------
bool may_start_handshake(const VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry)
{
    constexpr char who[] = "WPABuildPairMsg1";
    if (flags_any(&pAd->Flags, fVSMP_ADAPTER_HALT_IN_PROGRESS)) {
        LOG(LOG_PMF, LOG_ERROR, "[ERROR]%s : The interface is closed...\n", who);
        return false;
    }
    if (!entry || entry->EntryType == ENTRY_TYPE_FREE) {
        LOG(LOG_PMF, LOG_ERROR, "[ERROR]%s : The entry doesn't exist.\n", who);
        return false;
    }
    const WDEV *const owner = entry->pMbss ? &entry->pMbss->wdev : entry->pApCli ? &entry->pApCli->wdev : nullptr;
    if (!entry->wdev || entry->wdev != owner) {
        LOG(LOG_PMF, LOG_ERROR, "[ERROR]%s : cannot get binding wdev(%p).\n", who, entry->wdev);
        return false;
    }
    const u8 state = entry->SecConfig.Handshake.WpaState;
    if (state < WPA_STATE_EAP_SUCCESS || state > WPA_STATE_MSG1_SENT) {
        LOG(LOG_PMF, LOG_ERROR, "[ERROR]%s : Not expect calling\n", who);
        return false;
    }
    return true;
}

bool is_in_wps_exchange(const MAC_TABLE_ENTRY *entry)
{
    const WSC_CTRL *wsc = entry->pMbss ? &entry->pMbss->WscControl : nullptr;
    return wsc && wsc->EapMsgRunning && same_address(wsc->EntryAddr, entry->Addr);
}

// Loads the PMK of a station that associated with a cached PMK. False: the cache no longer contains this station's PMK,
// and a new 802.1X authentication starts.
bool load_cached_pmk_or_reauthenticate(VSMP_ADAPTER *pAd, SEC_CONFIG *sec, MAC_TABLE_ENTRY *entry)
{
    if (!(sec->AuthMode & AKM_WPA2) || entry->PMKIDCacheIdx == PMKID_CACHE_NONE)
        return true;
    const PMKID_CACHE_ENTRY *cached =
        entry->PMKIDCacheIdx < MAX_PMKID_CACHE ? &pAd->ApCfg.PMKIDCache[entry->PMKIDCacheIdx] : nullptr;
    if (cached && cached->Valid && cached->BssIndex == entry->func_tb_idx && same_address(cached->MAC, entry->Addr)) {
        os_move_mem(sec->PMK, cached->PMK, sizeof sec->PMK);
        return true;
    }
    entry->PMKIDCacheIdx = PMKID_CACHE_NONE;
    sec->Handshake.WpaState = WPA_STATE_REAUTH;
    DOT1X_EapTriggerAction(pAd, entry);
    return false;
}

// Adds the PMKID to message 1 if the station associated with a cached PMK. With a passphrase, no PMKID is sent: any
// device can request message 1, and could test guesses of the passphrase against the PMKID.
void add_cached_pmkid(const VSMP_ADAPTER *pAd, const SEC_CONFIG *sec, const MAC_TABLE_ENTRY *entry,
                      EAPOL_KEY_FRAME *frame)
{
    if (!(sec->AuthMode & AKM_WPA2) || entry->PMKIDCacheIdx == PMKID_CACHE_NONE)
        return;
    LOG(LOG_PMF, LOG_TRACE, "===> %s      Add PMKID\n", "WPABuildPairMsg1");
    u8 *const kde = frame->data;
    os_move_mem(kde + KDE_HEADER_LEN, pAd->ApCfg.PMKIDCache[entry->PMKIDCacheIdx].PMKID, LEN_PMKID);
    WPA_ConstructKdeHdr(KDE_PMKID, LEN_PMKID, kde);
    frame->key.DataLen = KDE_HEADER_LEN + LEN_PMKID;
    frame->key.BodyLen = u16(frame->key.BodyLen + frame->key.DataLen);
}

// Reads the current packet number of the group key for a message that contains this key. The station drops group frames
// up to this number. The number is 0 until the chip has the key, because the chip starts at 0.
void copy_group_key_pn_to_handshake(VSMP_ADAPTER *pAd, WDEV *wdev, SEC_HANDSHAKE *state)
{
    os_zero_mem(state->TxTsc, sizeof state->TxTsc);
    if (wdev->SecConfig.GtkInstalled)
        AsicGetTxTsc(pAd, wdev, state->TxTsc);
}

// --- received messages -----------------------------------------------------------------------------------------------
const EapolKey &eapol_key_of(std::span<const u8> packet) { return *reinterpret_cast<const EapolKey *>(packet.data()); }

void stop_retry_timer(SEC_HANDSHAKE *state) { VSMPCancelTimer(&state->MsgRetryTimer, nullptr); }

void log_port_update(const char *who, const MAC_TABLE_ENTRY *entry)
{
    LOG(LOG_CLIENT, LOG_TRACE, "===> WifiSysUpdatePortSecur called by (%s), wcid=%d, PortSecured=%d\n", who,
        entry->wcid, STA_REC_STATE_PORT_SECURE);
}

void cache_pmk(VSMP_ADAPTER *pAd, const SEC_CONFIG *sec, const MAC_TABLE_ENTRY *entry)
{
    u8 pmkid[LEN_PMKID];
    calculate_pmkid(sec, pmkid);
    VSMPAddPMKIDCache(pAd, entry->func_tb_idx, entry->Addr, pmkid, sec->PMK);
    LOG(LOG_PMF, LOG_TRACE, "Calc PMKID=%pM\n", pmkid);
}

} // namespace

void VSMPToWirelessSta(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, const u8 *header, u32 header_len, const u8 *data,
                       u32 len, u8 in_clear)
{
    WDEV *wdev = entry ? entry->wdev : nullptr;
    if (!wdev || !is_peer_type(entry->EntryType))
        return;
    if (is_tx_paused_by_csa_or_cac(pAd, wdev))
        return;
    NDIS_PACKET *pkt;
    if (VSMPAllocateNdisPacket(pAd, &pkt, header, header_len, data, len) != STATUS_OK)
        return;
    PacketControlBlock &marks = packet_control_block(pkt);
    marks.clear_frame = in_clear != 0;
    marks.wcid = entry->wcid;
    marks.wdev_idx = u8(wdev->wdev_idx);

    BhOff guard;
    if (send_packet_to_known_wcid(pAd, wdev, pkt, PacketSource::Host) &&
        !flags_any(&pAd->Flags, fVSMP_ADAPTER_SCAN_IN_PROGRESS))
        dequeue_all_tx_queues(pAd);
}

void stop_handshake_and_clear_ptk(SEC_CONFIG *sec)
{
    BhOff guard;
    stop_retry_timer(&sec->Handshake);
    VSMPCancelTimer(&sec->Start2WayTimer, nullptr);
    adopt_or_discard_candidate_ptk(sec, false);
    os_zero_mem(sec->PTK, sizeof sec->PTK);
    os_zero_mem(sec->InstalledTK, sizeof sec->InstalledTK);
    sec->HasInstalledTK = sec->PortAwaitsKey = FALSE;
}

// --- as authenticator ------------------------------------------------------------------------------------------------
void WPABuildPairMsg1(VSMP_ADAPTER *pAd, SEC_CONFIG *sec, MAC_TABLE_ENTRY *entry)
{
    LOG(LOG_PMF, LOG_TRACE, "===> %s\n", __func__);
    if (!may_start_handshake(pAd, entry))
        return;
    SEC_HANDSHAKE &state = sec->Handshake;
    if (is_in_wps_exchange(entry)) {
        state.WpaState = WPA_STATE_NONE;
        LOG(LOG_PMF, LOG_TRACE, "This is a WSC-Enrollee. Not expect calling WPAStart4WayHS here \n");
        return;
    }
    if (!load_cached_pmk_or_reauthenticate(pAd, sec, entry))
        return;

    increment_replay_counter(state.ReplayCounter);
    GenRandom(pAd, state.AAddr, state.ANonce);
    state.MsgType = EAPOL_PAIR_MSG_1;
    EAPOL_KEY_FRAME frame;
    WPAConstructEapolMsg(entry, EAPOL_PAIR_MSG_1, sec, &entry->wdev->SecConfig, &frame);
    add_cached_pmkid(pAd, sec, entry, &frame);

    state.WpaState = WPA_STATE_MSG1_SENT;
    state.GroupKeyState = GROUP_KEY_STATE_NONE;
    VSMPModTimer(&state.MsgRetryTimer, RETRY_MS);
    send_eapol_key_message(pAd, entry, state.SAddr, state.AAddr, frame, !is_port_secured(pAd, entry));
    LOG(LOG_PMF, LOG_TRACE, "<=== %s: send Msg1 of 4-way \n", __func__);
}

bool PeerPairMsg2Action(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, SEC_CONFIG *sec, MLME_QUEUE_ELEM *Elem)
{
    LOG(LOG_PMF, LOG_TRACE, "===> %s \n", __func__);
    SEC_HANDSHAKE &state = sec->Handshake;
    const std::span<u8> packet = eapol_packet_of(Elem);
    if (state.WpaState < WPA_STATE_MSG1_SENT || !is_complete_eapol_key(packet) ||
        !is_valid_replay_counter(eapol_key_of(packet), EAPOL_PAIR_MSG_2, sec))
        return false;
    derive_candidate_ptk(sec, state.ANonce, eapol_key_of(packet).Nonce);
    const bool proved = WpaMessageSanity(pAd, packet, EAPOL_PAIR_MSG_2, sec, entry);
    adopt_or_discard_candidate_ptk(sec, proved);
    if (!proved)
        return false;
    os_move_mem(state.SNonce, eapol_key_of(packet).Nonce, sizeof state.SNonce);
    stop_retry_timer(&state);
    state.MsgRetryCounter = 0;
    state.WpaState = WPA_STATE_PTK_NEGOTIATING;
    WPABuildPairMsg3(pAd, sec, entry);
    return false;
}

void WPABuildPairMsg3(VSMP_ADAPTER *pAd, SEC_CONFIG *sec, MAC_TABLE_ENTRY *entry)
{
    LOG(LOG_PMF, LOG_TRACE, "===> %s\n", __func__);
    SEC_HANDSHAKE &state = sec->Handshake;
    increment_replay_counter(state.ReplayCounter);
    copy_group_key_pn_to_handshake(pAd, entry->wdev, &state);
    state.MsgType = EAPOL_PAIR_MSG_3;
    VSMPModTimer(&state.MsgRetryTimer, RETRY_MS);
    EAPOL_KEY_FRAME frame;
    // True: the station repeats the handshake. Message 3 is then encrypted with the old key, and the new key is
    // installed after message 4.
    const bool has_link = has_open_port_and_key(pAd, entry);
    if ((!has_link && !install_pairwise_key(pAd, sec, entry, true)) ||
        !WPAConstructEapolMsg(entry, EAPOL_PAIR_MSG_3, sec, &entry->wdev->SecConfig, &frame))
        return;
    send_eapol_key_message(pAd, entry, state.SAddr, state.AAddr, frame, !is_port_secured(pAd, entry));
    LOG(LOG_PMF, LOG_TRACE, "<=== %s: send Msg3 of 4-way \n", __func__);
}

bool PeerPairMsg4Action(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, SEC_CONFIG *sec, MLME_QUEUE_ELEM *Elem)
{
    LOG(LOG_PMF, LOG_TRACE, "===> %s\n", __func__);
    SEC_HANDSHAKE &state = sec->Handshake;
    // Only the first message 4 of a handshake is handled. It may be unencrypted, so any device could repeat it and keep
    // the firmware busy.
    if (state.WpaState != WPA_STATE_PTK_NEGOTIATING || !sec->HasInstalledTK || entry->func_tb_idx >= MAX_MBSSID_NUM ||
        !entry->pMbss || !WpaMessageSanity(pAd, eapol_packet_of(Elem), EAPOL_PAIR_MSG_4, sec, entry) ||
        !install_pairwise_key(pAd, sec, entry, true)) // installs the key if WPABuildPairMsg3() has not done so
        return false;
    // True: the PMK does not come from the cache. Only such a PMK is added to the cache below. Adding a cached PMK
    // again would renew its lifetime, and the station would never have to authenticate again.
    const bool has_new_pmk = entry->PMKIDCacheIdx == PMKID_CACHE_NONE;
    stop_retry_timer(&state);
    state.WpaState = WPA_STATE_PTK_DONE;
    state.GroupKeyState = GROUP_KEY_STATE_DONE;
    entry->PMKIDCacheIdx = PMKID_CACHE_NONE; // the next 802.1X authentication creates a new PMK
    log_port_update(__func__, entry);
    if (entry->pMbss->WscControl.WscConfMode)
        WscInformFromWPA(entry);

    if (!(sec->AuthMode & AKM_KIND_RSN)) {
        VSMPSetTimer(&sec->Start2WayTimer, GROUP_HANDSHAKE_DELAY_MS);
        return true;
    }
    if (sec->AuthMode & AKM_WPA2 && has_new_pmk)
        cache_pmk(pAd, sec, entry);
    const u8 *a = entry->Addr;
    LOG(LOG_PMF, LOG_OFF, "AP SETKEYS DONE - AKMMap=%s, PairwiseCipher=%s, GroupCipher=%s, wcid=%d from %pMU\n\n",
        GetAuthModeStr(sec->AuthMode), GetEncryModeStr(sec->PairwiseCipher), GetEncryModeStr(sec->GroupCipher),
        entry->wcid, a);
    return true;
}

void WPABuildGroupMsg1(VSMP_ADAPTER *pAd, SEC_CONFIG *sec, MAC_TABLE_ENTRY *entry)
{
    LOG(LOG_PMF, LOG_TRACE, "===> %s\n", __func__);
    SEC_HANDSHAKE &state = sec->Handshake;
    increment_replay_counter(state.ReplayCounter);
    copy_group_key_pn_to_handshake(pAd, entry->wdev, &state);
    state.MsgType = EAPOL_GROUP_MSG_1;
    VSMPModTimer(&state.MsgRetryTimer, state.MsgRetryCounter < GROUP_TRIES ? RETRY_MS : GROUP_RETRY_PAUSE_MS);
    EAPOL_KEY_FRAME frame;
    if (!WPAConstructEapolMsg(entry, EAPOL_GROUP_MSG_1, sec, &entry->wdev->SecConfig, &frame))
        return;
    send_eapol_key_message(pAd, entry, state.SAddr, state.AAddr, frame, false);
    LOG(LOG_PMF, LOG_TRACE, "<=== %s : send out Group Message 1 \n", __func__);
}

bool PeerGroupMsg2Action(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, SEC_CONFIG *sec, MLME_QUEUE_ELEM *Elem)
{
    SEC_HANDSHAKE &state = sec->Handshake;
    const bool is_in = state.WpaState == WPA_STATE_PTK_DONE || has_open_port_and_key(pAd, entry);
    const bool was_asked = state.MsgType == EAPOL_GROUP_MSG_1; // false if a 4-way handshake has begun meanwhile
    if (!is_in || !was_asked || !WpaMessageSanity(pAd, eapol_packet_of(Elem), EAPOL_GROUP_MSG_2, sec, entry))
        return false;
    stop_retry_timer(&state);
    state.GroupKeyState = GROUP_KEY_STATE_DONE;
    const u8 *a = entry->Addr;
    LOG(LOG_PMF, LOG_OFF, "AP SETKEYS DONE - AKMMap=%s, PairwiseCipher=%s, GroupCipher=%s from %pMU\n\n",
        GetAuthModeStr(sec->AuthMode), GetEncryModeStr(sec->PairwiseCipher), GetEncryModeStr(sec->GroupCipher), a);
    return false;
}

// --- as supplicant ---------------------------------------------------------------------------------------------------
// Handles message 1 of the 4-way handshake. Any device can send this message, because it has no MIC. So the keys in use
// don't change until the MIC of message 3 has confirmed the new nonces. Until then, each further message 1 is answered
// with the same SNonce.
bool PeerPairMsg1Action(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, SEC_CONFIG *sec, MLME_QUEUE_ELEM *Elem)
{
    LOG(LOG_PMF, LOG_TRACE, "===> %s \n", __func__);
    SEC_HANDSHAKE &state = sec->Handshake;
    const std::span<u8> packet = eapol_packet_of(Elem);
    if (!WpaMessageSanity(pAd, packet, EAPOL_PAIR_MSG_1, sec, entry))
        return false;
    if (!sec->HasCandidatePTK)
        GenRandom(pAd, state.SAddr, state.SNonce);
    derive_candidate_ptk(sec, eapol_key_of(packet).Nonce, state.SNonce);
    if (state.WpaState < WPA_STATE_PTK_NEGOTIATING)
        state.WpaState = WPA_STATE_PTK_NEGOTIATING;

    u8 proved[sizeof state.ReplayCounter];
    os_move_mem(proved, state.ReplayCounter, sizeof proved);
    // Message 2 repeats the replay counter of message 1.
    os_move_mem(state.ReplayCounter, eapol_key_of(packet).ReplayCounter, sizeof proved);
    WPABuildPairMsg2(pAd, sec, entry);
    os_move_mem(state.ReplayCounter, proved, sizeof proved);
    return false;
}

void WPABuildPairMsg2(VSMP_ADAPTER *pAd, SEC_CONFIG *sec, MAC_TABLE_ENTRY *entry)
{
    EAPOL_KEY_FRAME frame;
    WPAConstructEapolMsg(entry, EAPOL_PAIR_MSG_2, sec, sec, &frame);
    send_eapol_key_message(pAd, entry, sec->Handshake.AAddr, sec->Handshake.SAddr, frame, true);
    LOG(LOG_PMF, LOG_TRACE, "<=== %s: send Msg2 of 4-way \n", __func__);
}

// Derives the PTK from the nonce in message 3, and puts the PTK in use. False: the message is not valid with this PTK,
// or there was no message 1 before.
static bool accept_message_3_key(VSMP_ADAPTER *pAd, std::span<u8> packet, SEC_CONFIG *sec, MAC_TABLE_ENTRY *entry)
{
    if (!sec->HasCandidatePTK) // without a message 1 before, message 3 does not belong to a new handshake
        return false;
    const u8 *const nonce = eapol_key_of(packet).Nonce;
    derive_candidate_ptk(sec, nonce, sec->Handshake.SNonce);
    if (!WpaMessageSanity(pAd, packet, EAPOL_PAIR_MSG_3, sec, entry))
        return false;
    os_move_mem(sec->Handshake.ANonce, nonce, sizeof sec->Handshake.ANonce);
    os_move_mem(sec->PTK, sec->CandidatePTK, sizeof sec->PTK);
    return true;
}

// True: this is a valid retransmission of message 3 for the PTK in use. The access point sends it if message 4 was
// lost.
static bool accept_retransmitted_message_3(VSMP_ADAPTER *pAd, std::span<u8> packet, SEC_CONFIG *sec,
                                           MAC_TABLE_ENTRY *entry)
{
    if (!sec->HasInstalledTK ||
        !os_equal_mem(eapol_key_of(packet).Nonce, sec->Handshake.ANonce, sizeof sec->Handshake.ANonce))
        return false;
    const u8 candidate = std::exchange(sec->HasCandidatePTK, u8(FALSE));
    const bool fits = WpaMessageSanity(pAd, packet, EAPOL_PAIR_MSG_3, sec, entry);
    sec->HasCandidatePTK = candidate;
    return fits;
}

bool PeerPairMsg3Action(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, SEC_CONFIG *sec, MLME_QUEUE_ELEM *Elem)
{
    LOG(LOG_PMF, LOG_TRACE, "===> %s\n", __func__);
    SEC_HANDSHAKE &state = sec->Handshake;
    const std::span<u8> packet = eapol_packet_of(Elem);
    if (state.WpaState < WPA_STATE_PTK_NEGOTIATING || !is_complete_eapol_key(packet))
        return false;
    const bool is_new = accept_message_3_key(pAd, packet, sec, entry);
    if (!is_new && !accept_retransmitted_message_3(pAd, packet, sec, entry))
        return false;
    os_move_mem(state.ReplayCounter, eapol_key_of(packet).ReplayCounter, sizeof state.ReplayCounter);
    WPABuildPairMsg4(pAd, sec, entry);
    // If the key could not be queued, the candidate is kept: the access point will send message 3 again.
    if (is_new && sec->HasInstalledTK)
        adopt_or_discard_candidate_ptk(sec, false);
    return sec->HasInstalledTK;
}

void WPABuildPairMsg4(VSMP_ADAPTER *pAd, SEC_CONFIG *sec, MAC_TABLE_ENTRY *entry)
{
    LOG(LOG_PMF, LOG_TRACE, "===> %s\n", __func__);
    EAPOL_KEY_FRAME frame;
    WPAConstructEapolMsg(entry, EAPOL_PAIR_MSG_4, sec, sec, &frame);
    if (!install_pairwise_key(pAd, sec, entry, false))
        return; // the access point will send message 3 again
    sec->Handshake.WpaState = WPA_STATE_PTK_DONE;
    send_eapol_key_message(pAd, entry, sec->Handshake.AAddr, sec->Handshake.SAddr, frame, true);
    log_port_update(__func__, entry);
    LOG(LOG_PMF, LOG_TRACE, "<=== %s: send Msg4 of 4-way \n", __func__);
    APCLI_ENTRY *link = entry->EntryType == ENTRY_TYPE_APCLI_ROOT ? entry->pApCli : nullptr;
    if (!link || !link->ApCliAutoConnectRunning)
        return;
    link->ApCliAutoConnectRunning = FALSE; // the link is connected, so the automatic connection attempt ends
    LOG(LOG_CLIENT, LOG_TRACE, "Apcli auto connected:WPABuildPairMsg4(),pAd->ApCfg.ApCliAutoConnectRunning[%d]=%d\n",
        link->ifIndex, link->ApCliAutoConnectRunning);
}

bool PeerGroupMsg1Action(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, SEC_CONFIG *sec, MLME_QUEUE_ELEM *Elem)
{
    LOG(LOG_PMF, LOG_TRACE, "===> %s\n", __func__);
    const std::span<u8> packet = eapol_packet_of(Elem);
    if (sec->Handshake.WpaState != WPA_STATE_PTK_DONE || !WpaMessageSanity(pAd, packet, EAPOL_GROUP_MSG_1, sec, entry))
        return false;
    os_move_mem(sec->Handshake.ReplayCounter, eapol_key_of(packet).ReplayCounter, sizeof sec->Handshake.ReplayCounter);
    WPABuildGroupMsg2(pAd, sec, entry);
    return false;
}

void WPABuildGroupMsg2(VSMP_ADAPTER *pAd, SEC_CONFIG *sec, MAC_TABLE_ENTRY *entry)
{
    EAPOL_KEY_FRAME frame;
    WPAConstructEapolMsg(entry, EAPOL_GROUP_MSG_2, sec, sec, &frame);
    send_eapol_key_message(pAd, entry, sec->Handshake.AAddr, sec->Handshake.SAddr, frame, false);
    LOG(LOG_PMF, LOG_TRACE, "<=== %s : send out Group Message 2 \n", __func__);
}
