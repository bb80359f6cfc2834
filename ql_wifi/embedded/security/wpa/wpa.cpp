#include "ql_wifi/embedded/security/wpa/wpa.h"

#include "ql_wifi/embedded/ap/stations/ap_counter_measure.h"
#include "ql_wifi/embedded/ap/stations/ap_dot1x.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/tasks/mlme.h"
#include "ql_wifi/embedded/common/tasks/state_machine.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/embedded/security/station_timers.h"
#include "ql_wifi/embedded/security/wpa/eapol_key.h"
#include "ql_wifi/embedded/security/wpa/wpa_frame.h"
#include "ql_wifi/embedded/security/wpa/wpa_handshake.h"
#include "ql_wifi/embedded/security/wpa/wpa_install.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/timer.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>

namespace {

constexpr char KEY_ACTION[] = "WpaEAPOLKeyAction";

// --- EAPOL-Start -----------------------------------------------------------------------------------------------------
bool can_use_wps(const MAC_TABLE_ENTRY *entry)
{
    return entry->pMbss && entry->pMbss->WscControl.WscConfMode && entry->SecConfig.AuthMode & AKM_KIND_PSK &&
           entry->WscCapable;
}

void WpaEAPOLStartAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    LOG(LOG_PMF, LOG_TRACE, "WpaEAPOLStartAction ===> \n");
    const bool internal = Elem->MsgLen == ADDR_LEN;
    if (!internal && Elem->MsgLen < ADDR2_AT + ADDR_LEN)
        return;
    MAC_TABLE_ENTRY *entry = MacTableLookup(pAd, internal ? Elem->Msg : Elem->Msg + ADDR2_AT);
    if (!entry || entry->EntryType != ENTRY_TYPE_STA_CLIENT) // only a station may request a handshake from us
        return;
    if (!internal && can_use_wps(entry)) {
        LOG(LOG_PMF, LOG_TRACE, "WPS enabled AP: Ignore EAPOL-Start frames received from clients.\n");
        return;
    }

    BhOff guard;
    SEC_CONFIG &sec = entry->SecConfig;
    const u8 port = pAd->MacTab.tr_entry[entry->wcid].PortSecured;
    LOG(LOG_PMF, LOG_TRACE, " PortSecured(%d), WpaState(%d), AKM(0x%x), PMKID_CacheIdx(%d) \n", port,
        sec.Handshake.WpaState, sec.AuthMode, sec.PmkidIdx);
    if (port != PORT_NOT_SECURED || sec.Handshake.WpaState >= WPA_STATE_MSG1_SENT)
        return;
    if (!(sec.AuthMode & AKM_KIND_PSK) && !(sec.AuthMode & AKM_WPA2 && sec.PmkidIdx != PMKID_CACHE_NONE))
        return;
    entry->HandshakeRunning = TRUE;
    os_zero_mem(sec.Handshake.ReplayCounter, sizeof sec.Handshake.ReplayCounter);
    sec.Handshake.MsgRetryCounter = 0;
    WPABuildPairMsg1(pAd, &sec, entry);
}

// --- EAPOL-Key -------------------------------------------------------------------------------------------------------
// True: the packet is complete, and its descriptor type is known. Every EAPOL version from 1 is accepted, because later
// versions only add to the format.
bool is_well_formed_key_frame(std::span<const u8> packet, const u8 *a)
{
    if (!is_complete_eapol_key(packet)) {
        LOG(LOG_PMF, LOG_ERROR, "The length of EAPoL packet is invalid from %pMD\n", a);
        return false;
    }
    const auto &key = *reinterpret_cast<const EapolKey *>(packet.data());
    const bool known = key.Descriptor == EAPOL_KEY_DESC_WPA || key.Descriptor == EAPOL_KEY_DESC_RSN ||
                       key.Descriptor == EAPOL_KEY_DESC_RSN_LATER;
    if (key.Version >= 1 && known)
        return true;
    LOG(LOG_PMF, LOG_ERROR, "Key descripter does not match with WPA rule from %pMD\n", a);
    return false;
}

MAC_TABLE_ENTRY *find_root_of_repeater_client(VSMP_ADAPTER *pAd, u32 client, const u8 *a)
{
    const bool exists = pAd->pRepeaterCliPool && client < pAd->chipCap.max_rept_num;
    const u32 wcid = exists ? pAd->pRepeaterCliPool[client].RootWcid : u32(WCID_NONE);
    if (wcid >= MAX_LEN_OF_MAC_TABLE) {
        LOG(LOG_PMF, LOG_ERROR, "%s: MacTabWCID = %d >= MAX_LEN_OF_MAC_TABLE(128)", KEY_ACTION, wcid);
        return nullptr;
    }
    MAC_TABLE_ENTRY *entry = &pAd->MacTab.Content[wcid];
    if (entry->EntryType == ENTRY_TYPE_REPEATER_CLI)
        return entry;
    LOG(LOG_PMF, LOG_ERROR, "%s:pEntry is not repeater ,wcid = %d, A2=%pMD\n", KEY_ACTION, wcid, a);
    return nullptr;
}

MAC_TABLE_ENTRY *find_eapol_peer(VSMP_ADAPTER *pAd, u32 priv, const u8 *a)
{
    if (priv >= REPT_PRIV_BASE)
        return find_root_of_repeater_client(pAd, priv - REPT_PRIV_BASE, a);
    MAC_TABLE_ENTRY *entry = MacTableLookup(pAd, a);
    if (!entry)
        LOG(LOG_PMF, LOG_ERROR, "MacTableLookup FAILE with A2 %pMD\n", a);
    return entry;
}

bool accepts_key_descriptor_version(const SEC_CONFIG &sec, u16 version, const u8 *a)
{
    constexpr u32 with_version_2 = CIPHER_TKIP | CIPHER_CCMP128 | CIPHER_CCMP256 | CIPHER_GCMP128 | CIPHER_GCMP256;
    if (sec.PairwiseCipher & CIPHER_TKIP && version != 1) {
        LOG(LOG_PMF, LOG_ERROR, "Key descripter version not match(TKIP) from %pMD \n", a);
        return false;
    }
    if (sec.PmfCfg.Sha256InUse && version != 3) {
        LOG(LOG_PMF, LOG_ERROR, "[PMF] Key descripter version not match(AES-128)\n");
    } else if (version == 2 && !(sec.PairwiseCipher & with_version_2)) {
        LOG(LOG_PMF, LOG_ERROR,
            "Key descripter version not match peerKeyInfo.KeyDescVer=%d, PairwiseCipher=0x%x  from %pMD \n", version,
            sec.PairwiseCipher, a);
        return false;
    }
    return true;
}

using KEY_FRAME_HANDLER = bool (*)(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, SEC_CONFIG *, MLME_QUEUE_ELEM *);

KEY_FRAME_HANDLER handler_of_authenticator_message(u16 info)
{
    constexpr u16 state_bits = KEY_INFO_MIC | KEY_INFO_SECURE | KEY_INFO_ERROR | KEY_INFO_REQUEST;
    const bool pairwise = info & KEY_INFO_PAIRWISE;
    if (pairwise && !(info & (KEY_INFO_ERROR | KEY_INFO_REQUEST)))
        return info & KEY_INFO_MIC ? PeerPairMsg3Action : PeerPairMsg1Action;
    if ((info & state_bits) == (KEY_INFO_MIC | KEY_INFO_SECURE))
        return pairwise ? PeerPairMsg3Action : PeerGroupMsg1Action;
    return nullptr;
}

KEY_FRAME_HANDLER handler_of_supplicant_message(const EapolKey &key, u8 answered)
{
    const u16 info = key.KeyInfo;
    const bool is_secure = info & KEY_INFO_SECURE;
    if ((info & (KEY_INFO_MIC | KEY_INFO_ERROR | KEY_INFO_REQUEST)) != KEY_INFO_MIC)
        return nullptr;
    if (!(info & KEY_INFO_PAIRWISE))
        return is_secure ? PeerGroupMsg2Action : nullptr;
    // Message 4 has no key data, or has the Secure bit. A station that repeats the handshake may set this bit in
    // message 2, too.
    const bool is_second = key.DataLen && (!is_secure || answered == EAPOL_PAIR_MSG_1);
    return is_second ? PeerPairMsg2Action : PeerPairMsg4Action;
}

// Handles a station's MIC failure report. Always false: the report does not complete a handshake.
bool handle_mic_failure_report(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, SEC_CONFIG *sec, MLME_QUEUE_ELEM *Elem)
{
    const bool uses_tkip = (sec->PairwiseCipher | sec->GroupCipher) & CIPHER_TKIP;
    // Without the check of the MIC, two forged reports would disconnect all stations.
    if (!uses_tkip || !is_valid_eapol_mic(eapol_packet_of(Elem), sec->PTK))
        return false;
    LOG(LOG_PMF, LOG_ERROR, "Received an Michael MIC Failure Report, active countermeasure \n");
    HandleCounterMeasure(pAd, entry);
    return false;
}

// Returns the handler of a message, or null if the peer may not send it. A station may not send the messages of an
// authenticator: it could then choose its keys itself. A root access point may not send the messages of a supplicant.
KEY_FRAME_HANDLER find_key_frame_handler(const MAC_TABLE_ENTRY &entry, const EapolKey &key)
{
    constexpr u16 mic_failure = KEY_INFO_MIC | KEY_INFO_ERROR | KEY_INFO_REQUEST;
    const u16 info = key.KeyInfo;
    const bool from_authenticator = info & KEY_INFO_ACK, is_station = entry.EntryType == ENTRY_TYPE_STA_CLIENT;
    if (from_authenticator == is_station)
        return nullptr;
    if (from_authenticator)
        return handler_of_authenticator_message(info);
    if ((info & mic_failure) == mic_failure)
        return handle_mic_failure_report;
    return handler_of_supplicant_message(key, entry.SecConfig.Handshake.MsgType);
}

// Queues an EAPOL-Key frame again that arrived before our link or repeater client was marked as associated. Does this
// for one frame only. Otherwise, another device could keep the management task busy with such frames.
void requeue_key_frame_once(VSMP_ADAPTER *pAd, SEC_HANDSHAKE *state, const MLME_QUEUE_ELEM *Elem)
{
    if (!state->WasRequeued)
        MlmeEnqueue(pAd, WPA_STATE_MACHINE, EAPOL_PACKET_KEY, Elem->MsgLen, Elem->Msg, Elem->Priv);
    state->WasRequeued = TRUE;
}

// True: the peer is associated and may send this frame now, because its PMK is ready, or because the frame is message 2
// of a group handshake. The descriptor version must also fit the peer's cipher.
bool is_expected_key_frame(const VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry, u16 info, const u8 *a)
{
    // Message 2 of a group handshake has none of these bits. A station may send it even while it repeats its 802.1X
    // authentication, before its new PMK is ready.
    constexpr u16 no_group_answer = KEY_INFO_PAIRWISE | KEY_INFO_ACK | KEY_INFO_ERROR | KEY_INFO_REQUEST;
    const SEC_CONFIG &sec = entry->SecConfig;
    if (!accepts_key_descriptor_version(sec, info & KEY_INFO_VERSION, a) || entry->Sst != SST_ASSOC)
        return false;
    return sec.Handshake.WpaState >= WPA_STATE_PMK_READY ||
           (!(info & no_group_answer) && has_open_port_and_key(pAd, entry));
}

// Handles an EAPOL-Key frame. Returns the peer if this frame completes its 4-way handshake, else null.
MAC_TABLE_ENTRY *handle_key_frame(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem, std::span<const u8> packet, const u8 *a)
{
    BhOff guard; // the retry timer must not change the nonces meanwhile
    MAC_TABLE_ENTRY *entry = find_eapol_peer(pAd, Elem->Priv, a);
    if (!entry || !entry->wdev)
        return nullptr;
    SEC_CONFIG &sec = entry->SecConfig;
    if (is_root_ap(entry) && entry->Sst != SST_ASSOC) {
        requeue_key_frame_once(pAd, &sec.Handshake, Elem);
        return nullptr;
    }
    sec.BssIdx = entry->wdev->bss_info_argument.BssIndex;
    if (entry->EntryType == ENTRY_TYPE_FREE) {
        LOG(LOG_PMF, LOG_ERROR, "%s:pEntry is none ,wcid = %d, A2=%pMD\n", KEY_ACTION, entry->wcid, a);
        return nullptr;
    }
    const auto &key = *reinterpret_cast<const EapolKey *>(packet.data());
    if (!is_expected_key_frame(pAd, entry, key.KeyInfo, a))
        return nullptr;
    const KEY_FRAME_HANDLER act = find_key_frame_handler(*entry, key);
    return act && act(pAd, entry, &sec, Elem) ? entry : nullptr;
}

void WpaEAPOLKeyAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    const u8 *a = Elem->Msg + ADDR2_AT;
    LOG(LOG_PMF, LOG_TRACE, "%s:Receive EAPoL-Key frame from %pMD\n", KEY_ACTION, a);
    const std::span<const u8> packet = eapol_packet_of(Elem);
    if (!is_well_formed_key_frame(packet, a))
        return;
    if (MAC_TABLE_ENTRY *entry = handle_key_frame(pAd, Elem, packet, a))
        open_port_when_chip_has_key(pAd, entry);
}

void deauth_after_handshake_timeout(MAC_TABLE_ENTRY *entry, const char *line)
{
    SEC_HANDSHAKE &state = entry->SecConfig.Handshake;
    state.WpaState = WPA_STATE_HS_TIMEOUT;
    state.GroupKeyState = GROUP_KEY_STATE_FAILED;
    const u8 *a = state.SAddr;
    LOG(LOG_SEC, LOG_TRACE, line, "WPAHandshakeMsgRetryExec", a);
    MlmeDeAuthAction(entry->pAd, entry, REASON_HANDSHAKE_TIMEOUT, FALSE); // deletes the entry and its timers
}

constexpr StateMachineRow kRows[] = {
    {0, EAPOL_PACKET_START, WpaEAPOLStartAction},
    {0, EAPOL_PACKET_KEY, WpaEAPOLKeyAction},
};

} // namespace

void WpaStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *machine, STATE_MACHINE_FUNC *table)
{
    init_state_machine(machine, table, 1, WPA_MSG_NUM, kRows);
}

// --- timers of a peer ------------------------------------------------------------------------------------------------
void WPAStartFor4WayExec(void *, void *context, void *, void *)
{
    auto *entry = static_cast<MAC_TABLE_ENTRY *>(context);
    if (!entry || entry->SecConfig.Handshake.WpaState >= WPA_STATE_MSG1_SENT)
        return;
    const u32 mode = entry->SecConfig.AuthMode;
    const u8 *a = entry->Addr;
    if (mode & AKM_KIND_PSK || entry->EnqueueEapolStartTimerRunning == 1) {
        LOG(LOG_PMF, LOG_TRACE, "Enqueue EAPoL-Start-PSK for sta(%pM) \n", a);
        MlmeEnqueue(entry->pAd, WPA_STATE_MACHINE, EAPOL_PACKET_START, ADDR_LEN, a, 0);
        MlmeWakeUp(entry->pAd);
    } else if (uses_dot1x(entry->pAd, entry)) {
        // With 802.1X, also for WEP, the daemon starts the authentication, because some stations do not.
        LOG(LOG_PMF, LOG_TRACE, "Enqueue EAPoL-Start-1X for sta(%pM) \n", a);
        DOT1X_EapTriggerAction(entry->pAd, entry);
    }
    entry->EnqueueEapolStartTimerRunning = FALSE;
}

void WPAStartFor2WayExec(void *, void *context, void *, void *)
{
    auto *entry = static_cast<MAC_TABLE_ENTRY *>(context);
    if (!entry || entry->EntryType == ENTRY_TYPE_FREE)
        return;
    constexpr u32 until_asked_again_ms = 500;
    SEC_HANDSHAKE &state = entry->SecConfig.Handshake;
    // True: a 4-way handshake is running. Its message 3 may contain the previous group key, so the station gets the new
    // key afterwards.
    const bool logs_in = state.WpaState == WPA_STATE_PTK_NEGOTIATING;
    // PortAwaitsKey: the chip does not have the station's pairwise key yet
    if (logs_in || entry->SecConfig.PortAwaitsKey)
        return VSMPModTimer(&entry->SecConfig.Start2WayTimer, until_asked_again_ms);
    // True: the station gets the new group key in message 3, because it repeats the 4-way handshake.
    // GROUP_KEY_STATE_NONE alone doesn't show this: a station that has not yet confirmed the previous group key has the
    // same state.
    const bool gets_it_with_message_3 =
        state.GroupKeyState == GROUP_KEY_STATE_NONE && state.MsgType != EAPOL_GROUP_MSG_1;
    if (gets_it_with_message_3 || entry->pAd->MacTab.tr_entry[entry->wcid].PortSecured != PORT_SECURED)
        return;
    state.MsgRetryCounter = 0;
    state.GroupKeyState = GROUP_KEY_STATE_NONE;
    WPABuildGroupMsg1(entry->pAd, &entry->SecConfig, entry);
}

void WPAHandshakeMsgRetryExec(void *, void *context, void *, void *)
{
    constexpr u8 pairwise_retries = 2, group_retries = 10;
    constexpr u32 until_back_ms = 60'000;
    auto *entry = static_cast<MAC_TABLE_ENTRY *>(context);
    if (!entry || entry->EntryType != ENTRY_TYPE_STA_CLIENT ||
        !(entry->SecConfig.AuthMode & (AKM_KIND_8021X | AKM_KIND_PSK)))
        return;
    SEC_CONFIG &sec = entry->SecConfig;
    SEC_HANDSHAKE &state = sec.Handshake;
    const u8 tries = ++state.MsgRetryCounter;
    LOG(LOG_SEC, LOG_TRACE, "%s---> WpaState=%d,  MsgType=%d\n", __func__, state.WpaState, state.MsgType);
    switch (state.MsgType) {
    case EAPOL_PAIR_MSG_1:
        if (tries > pairwise_retries)
            return deauth_after_handshake_timeout(entry, "%s::4Way-MSG1 timeout with %pMU\n");
        WPABuildPairMsg1(entry->pAd, &sec, entry);
        LOG(LOG_SEC, LOG_TRACE, "%s::ReTry MSG1 of 4-way Handshake, Counter=%d\n", __func__, tries);
        return;
    case EAPOL_PAIR_MSG_3:
        if (tries > pairwise_retries)
            return deauth_after_handshake_timeout(entry, "%s::4Way-MSG3 timeout with %pMU\n");
        WPABuildPairMsg3(entry->pAd, &sec, entry);
        LOG(LOG_SEC, LOG_TRACE, "%s::ReTry MSG3 of 4-way Handshake, Counter = %d\n", __func__, tries);
        return;
    case EAPOL_GROUP_MSG_1:
        if (tries > group_retries) {
            const u8 *a = entry->Addr;
            state.GroupKeyState = GROUP_KEY_STATE_FAILED;
            // Until the next attempt, the station can't decrypt group frames.
            VSMPModTimer(&sec.Start2WayTimer, until_back_ms);
            LOG(LOG_SEC, LOG_ERROR, "%s::Group rekey timeout from %pMU\n", __func__, a);
            return;
        }
        WPABuildGroupMsg1(entry->pAd, &sec, entry);
        LOG(LOG_SEC, LOG_TRACE, "%s::ReTry MSG1 of 2-way Handshake, Counter = %d\n", __func__, tries);
        return;
    }
}
