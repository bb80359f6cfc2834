#include "ql_wifi/embedded/ap/stations/ap_security.h"

#include "ql_wifi/embedded/ap/stations/ap_pmkid.h"
#include "ql_wifi/embedded/common/frames/ethernet.h"
#include "ql_wifi/embedded/common/frames/frame_view.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/hw_requests/hw_ctrl_req.h"
#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/embedded/common/wps/wsc_config.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/embedded/security/pmf.h"
#include "ql_wifi/embedded/security/random_byte.h"
#include "ql_wifi/embedded/security/sec_cmm.h"
#include "ql_wifi/embedded/security/wpa/rsn_ie.h"
#include "ql_wifi/embedded/security/wpa/wpa.h"
#include "ql_wifi/embedded/security/wpa/wpa_frame.h"
#include "ql_wifi/embedded/security/wpa/wpa_handshake.h"
#include "ql_wifi/embedded/security/wpa/wpa_install.h"
#include "ql_wifi/embedded/security/wpa/wpa_keys.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/random.h"
#include "ql_wifi/os/linux/timer.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/private_commands.h"

#include <cstring>

// --- security settings when a BSS starts ----------------------------------------------------------------------------
static void APPMFInit(const WDEV *wdev, SEC_CONFIG &sec)
{
    PMF_CONFIG &pmf = sec.PmfCfg;
    const bool possible =
        sec.AuthMode & AKM_KIND_RSN && sec.PairwiseCipher & CIPHER_CCMP128 && sec.GroupCipher & CIPHER_CCMP128;
    const bool wanted = possible && pmf.Desired_MFPC;
    if (pmf.Desired_MFPC && !possible)
        LOG(LOG_SEC, LOG_ERROR, "[PMF]%s:: Security is not WPA2/WPA2PSK AES\n", __func__);
    pmf.MFPC = wanted;
    pmf.MFPR = wanted ? pmf.Desired_MFPR : u8(FALSE);
    pmf.PMFSHA256 = wanted && (pmf.Desired_PMFSHA256 || pmf.Desired_MFPR);
    LOG(LOG_SEC, LOG_ERROR, "[PMF]%s:: apidx=%d, MFPC=%d, MFPR=%d, SHA256=%d\n", __func__, wdev->func_idx, pmf.MFPC,
        pmf.MFPR, pmf.PMFSHA256);
}

void APSecInit(VSMP_ADAPTER *, WDEV *wdev)
{
    SEC_CONFIG &sec = wdev->SecConfig;
    apply_next_auth_mode_and_cipher(&sec);
    apply_next_wep_keys(&sec);

    const bool is_wpa = sec.AuthMode & AKM_KIND_WPA;
    if (sec.AuthMode & (AKM_OPEN | AKM_SHARED) && sec.PairwiseCipher & CIPHER_WEP) {
        sec.GroupCipher = sec.PairwiseCipher;
        sec.GroupKeyId = sec.DefaultKeyId;
    } else if (is_wpa && sec.PairwiseCipher & CIPHER_TKIP) {
        sec.GroupCipher = CIPHER_TKIP; // stations that use CCMP can decrypt TKIP, too
    } else {
        sec.GroupCipher = sec.PairwiseCipher;
    }
    if (is_wpa)
        sec.GroupKeyId = 1;
    APPMFInit(wdev, sec);
    WPAMakeRSNIE(wdev->wdev_type, &sec);
}

// --- port for group frames ------------------------------------------------------------------------------------------
static constexpr u32 CIPHERS_WITH_HANDSHAKE =
                         CIPHER_TKIP | CIPHER_CCMP128 | CIPHER_CCMP256 | CIPHER_GCMP128 | CIPHER_GCMP256,
                     GROUP_CIPHERS = CIPHER_WEP | CIPHERS_WITH_HANDSHAKE;

static bool has_authorized_station(VSMP_ADAPTER *pAd, const WDEV *wdev, const MAC_TABLE_ENTRY *except)
{
    for (u32 wcid = 1; wcid < HcGetMaxStaNum(pAd); wcid++) {
        const MAC_TABLE_ENTRY &entry = pAd->MacTab.Content[wcid];
        if (&entry != except && entry.EntryType == ENTRY_TYPE_STA_CLIENT && entry.wdev == wdev &&
            entry.Sst == SST_ASSOC && pAd->MacTab.tr_entry[wcid].PortSecured == PORT_SECURED)
            return true;
    }
    return false;
}

static void update_group_port(VSMP_ADAPTER *pAd, WDEV *wdev, bool has_listener)
{
    if (wdev->tr_tb_idx >= MAX_LEN_OF_TR_TABLE)
        return;
    const SEC_CONFIG &sec = wdev->SecConfig;
    const bool in_clear = sec.GroupCipher & GROUP_CIPHERS && !sec.HasGroupKey;
    const u8 port = has_listener && !in_clear ? PORT_SECURED : PORT_NOT_SECURED;
    if (port == wdev->PortSecured)
        return;
    const u8 wcid = wdev->tr_tb_idx;
    pAd->MacTab.tr_entry[wcid].PortSecured = wdev->PortSecured = port;
    LOG(LOG_SEC, LOG_TRACE, "%s: bss_index = %d, wcid = %d, PortSecured = %d\n", __func__, wdev->func_idx, wcid, port);
}

void CheckBMCPortSecured(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, u8 secured)
{
    WDEV *wdev = entry->wdev;
    if (wdev && wdev->wdev_type == WDEV_TYPE_AP)
        update_group_port(pAd, wdev, secured || has_authorized_station(pAd, wdev, entry));
}

// --- group keys ------------------------------------------------------------------------------------------------------
static SEC_KEY_REQUEST make_group_key_request(WDEV *wdev)
{
    SEC_KEY_REQUEST request{.Operation = SEC_KEY_OP_ADD_GROUP,
                            .Direction = SEC_KEY_DIR_TX,
                            .Cipher = wdev->SecConfig.GroupCipher,
                            .Wcid = wdev->bss_info_argument.BcMcWlanIdx,
                            .BssIndex = wdev->func_idx,
                            .KeyIdx = wdev->SecConfig.GroupKeyId};
    os_fill_mem(request.PeerAddr, ADDR_LEN, 0xFF);
    request.Number = ++wdev->SecConfig.GroupKeysSent;
    return request;
}

// Repeats the installation of a group key at the timer's next tick if the request could not be queued.
static void retry_group_key_install_unless_queued(SEC_CONFIG &sec, bool queued)
{
    if (!queued)
        sec.GtkInstallDelay = 1;
}

void install_wep_group_key(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    SEC_CONFIG &sec = wdev->SecConfig;
    sec.GtkInstalled = FALSE;
    const u32 idx = sec.GroupKeyId % std::size(sec.WepKey);
    for (u8 &byte : sec.WepIv[idx])
        byte = RandomByte(pAd);
    SEC_KEY_REQUEST request = make_group_key_request(wdev);
    os_move_mem(request.Key, sec.WepKey[idx].Key, sizeof request.Key);
    request.KeyLen = sec.WepKey[idx].KeyLen;
    if (request.KeyLen)
        retry_group_key_install_unless_queued(sec, HW_ADDREMOVE_KEYTABLE(pAd, &request) == STATUS_OK);
}

// Installs the group key (GTK) together with the key for management frames (IGTK), because the chip always replaces
// both.
static void install_group_keys(VSMP_ADAPTER *pAd, WDEV *wdev, SEC_CONFIG &sec)
{
    sec.GtkInstalled = FALSE;
    SEC_KEY_REQUEST request = make_group_key_request(wdev);
    os_move_mem(request.Key, sec.GTK, sizeof sec.GTK);
    if (const PMF_CONFIG &pmf = sec.PmfCfg; pmf.MFPC) {
        request.IgtkLen = sizeof pmf.IGTK[0];
        os_move_mem(request.Igtk, pmf.IGTK[pmf.IGTK_KeyIdx == 5], request.IgtkLen);
    }
    retry_group_key_install_unless_queued(sec, WPAInstallKey(pAd, &request, TRUE));
}

static void finish_group_key_install(VSMP_ADAPTER *pAd, WDEV *wdev, const SEC_KEY_REQUEST &key, bool taken)
{
    SEC_CONFIG &sec = wdev->SecConfig;
    if (key.Number != sec.GroupKeysSent || key.KeyIdx != sec.GroupKeyId || !HcIsRadioAcq(wdev))
        return; // a newer key has been sent since, or the BSS is down
    sec.GtkInstalled = taken;
    if (!taken)
        return;
    sec.HasGroupKey = TRUE;
    update_group_port(pAd, wdev, has_authorized_station(pAd, wdev, nullptr));
}

void handle_group_key_result(VSMP_ADAPTER *pAd, const SEC_KEY_REQUEST &key, bool taken)
{
    if (key.Direction == SEC_KEY_DIR_TX && key.BssIndex < MAX_MBSSID_NUM)
        return finish_group_key_install(pAd, &pAd->ApCfg.MBSSID[key.BssIndex].wdev, key, taken);
    for (MAC_TABLE_ENTRY &root : pAd->MacTab.Content)
        if (!taken && root.EntryType == ENTRY_TYPE_APCLI_ROOT && root.wdev &&
            root.wdev->bss_info_argument.BcMcWlanIdx == key.Wcid && os_equal_mem(root.Addr, key.PeerAddr, ADDR_LEN)) {
            root.SecConfig.GtkInstalled = FALSE;
            close_port_and_queue_disconnect(pAd, root.wcid, root.Addr);
        }
}

static void renew_gtk(VSMP_ADAPTER *pAd, const WDEV *wdev, SEC_CONFIG &sec)
{
    GenRandom(pAd, wdev->bssid, sec.Handshake.GNonce);
    WpaDeriveGTK(sec.GMK, sec.Handshake.GNonce, wdev->bssid, sec.GTK, sizeof sec.GTK);
}

static void make_bss_keys(VSMP_ADAPTER *pAd, WDEV *wdev, SEC_CONFIG &sec)
{
    MBSS_ENTRY &bss = *bss_of(wdev);
    const bool known =
        sec.AuthMode & AKM_KIND_PSK && SetWPAPSKKey(pAd, sec.PSK, u32(std::strlen(sec.PSK)),
                                                    reinterpret_cast<const u8 *>(bss.Ssid), bss.SsidLen, sec.PMK);
    if (!known) // without a PSK, the PMK is random, so that no station can guess it
        os_random_bytes(sec.PMK, sizeof sec.PMK);
    set_wps_passphrase(&bss.WscControl, sec.PSK);
    GenRandom(pAd, wdev->bssid, sec.GMK);
    renew_gtk(pAd, wdev, sec);
    if (PMF_CONFIG &pmf = sec.PmfCfg; pmf.MFPC) {
        pmf.IGTK_KeyIdx = 4;
        PMF_DeriveIGTK(pAd, pmf.IGTK[0]);
        os_zero_mem(pmf.IPN, sizeof pmf.IPN);
    }
}

// --- renewal of group keys -------------------------------------------------------------------------------------------
// RekeyCounter is the number of seconds since the last renewal. With REKEY_METHOD_PKT, it is the value that TxCount had
// at the last renewal.
static void reset_rekey_counter(WDEV *wdev, SEC_CONFIG &sec)
{
    sec.RekeyCounter = sec.RekeyMethod == REKEY_METHOD_PKT ? bss_of(wdev)->counters.TxCount : 0;
}

static bool is_rekey_due(WDEV *wdev, const SEC_CONFIG &sec)
{
    switch (sec.RekeyMethod) {
    case REKEY_METHOD_TIME:
        return sec.RekeyCounter > sec.RekeyInterval;
    case REKEY_METHOD_PKT:
        return (bss_of(wdev)->counters.TxCount - sec.RekeyCounter) / 1000 > sec.RekeyInterval;
    default:
        return false;
    }
}

// Starts a group key handshake with each authorized station. Includes stations that are in their four-way handshake,
// because its message 3 may contain the old key. False: there is no such station.
static bool start_group_handshakes(VSMP_ADAPTER *pAd, const WDEV *wdev, const SEC_CONFIG &sec)
{
    constexpr u32 delay_ms = 500;
    bool found = false;
    for (MAC_TABLE_ENTRY &entry : pAd->MacTab.Content) {
        if (entry.EntryType != ENTRY_TYPE_STA_CLIENT || entry.wdev != wdev || entry.Leaving ||
            (entry.SecConfig.Handshake.WpaState < WPA_STATE_PTK_NEGOTIATING && !has_open_port_and_key(pAd, &entry)))
            continue;
        found = true;
        VSMPModTimer(&entry.SecConfig.Start2WayTimer, delay_ms);
        LOG(LOG_SEC, LOG_TRACE, "Rekey interval excess, Update Group Key for  %pMU , DefaultKeyId= %x \n", entry.Addr,
            sec.GroupKeyId);
    }
    return found;
}

static bool is_rekeying_enabled(const SEC_CONFIG &sec)
{
    const bool counts = sec.RekeyMethod == REKEY_METHOD_TIME || sec.RekeyMethod == REKEY_METHOD_PKT;
    return sec.GroupCipher & CIPHERS_WITH_HANDSHAKE && sec.RekeyInterval && counts;
}

static void GroupRekeyExec(void *, void *context, void *, void *)
{
    auto *wdev = static_cast<WDEV *>(context);
    VSMP_ADAPTER *pAd = wdev->sys_handle;
    SEC_CONFIG &sec = wdev->SecConfig;
    if (!HcIsRadioAcq(wdev))
        return APStopRekeyTimer(pAd, wdev);
    if (!sec.GtkInstalled && sec.GtkInstallDelay && --sec.GtkInstallDelay == 0)
        return sec.GroupCipher & CIPHER_WEP ? install_wep_group_key(pAd, wdev) : install_group_keys(pAd, wdev, sec);
    if (!is_rekeying_enabled(sec)) // the timer was only needed to install the first keys
        return APStopRekeyTimer(pAd, wdev);
    if (sec.RekeyMethod == REKEY_METHOD_TIME)
        sec.RekeyCounter++;
    if (!is_rekey_due(wdev, sec))
        return;
    sec.GroupKeyId = sec.GroupKeyId == 1 ? 2 : 1;
    reset_rekey_counter(wdev, sec);
    sec.GtkInstalled = FALSE;
    renew_gtk(pAd, wdev, sec);
    if (start_group_handshakes(pAd, wdev, sec))
        sec.GtkInstallDelay = 1;
    else
        install_group_keys(pAd, wdev, sec);
}

void APKeyTableInit(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    if (!wdev)
        return;
    SEC_CONFIG &sec = wdev->SecConfig;
    VSMPInitTimer(pAd, &sec.GroupRekeyTimer, vsmp_timer_callback<GroupRekeyExec>, wdev, TRUE);
    if (sec.AuthMode & AKM_KIND_WPA)
        sec.GroupKeyId = 1;
    wdev->PortSecured = PORT_NOT_SECURED;
    sec.HasGroupKey = sec.GtkInstalled = FALSE;
    sec.GtkInstallDelay = 0;
    if (wdev->tr_tb_idx < MAX_LEN_OF_TR_TABLE)
        pAd->MacTab.tr_entry[wdev->tr_tb_idx].PortSecured = PORT_NOT_SECURED;
    if (sec.GroupCipher & CIPHER_WEP) {
        install_wep_group_key(pAd, wdev);
    } else if (sec.GroupCipher & CIPHERS_WITH_HANDSHAKE) {
        make_bss_keys(pAd, wdev, sec);
        install_group_keys(pAd, wdev, sec);
    }
    LOG(LOG_SEC, LOG_TRACE, "### BSS(%d) AKM=0x%x, PairwiseCipher=0x%x, GroupCipher=0x%x \n", wdev->func_idx,
        sec.AuthMode, sec.PairwiseCipher, sec.GroupCipher);
}

static void WPAGroupRekeyByWdev(WDEV *wdev)
{
    constexpr u32 tick_ms = 1000;
    SEC_CONFIG &sec = wdev->SecConfig;
    if (!is_rekeying_enabled(sec) && !sec.GtkInstallDelay)
        return;
    reset_rekey_counter(wdev, sec);
    VSMPModTimer(&sec.GroupRekeyTimer, tick_ms);
    LOG(LOG_SEC, LOG_TRACE, " %s : Group rekey method= %d , interval = 0x%lx\n", __func__, sec.RekeyMethod,
        sec.RekeyInterval);
}

void APStartRekeyTimer(VSMP_ADAPTER *, WDEV *wdev)
{
    if (HcIsRadioAcq(wdev))
        WPAGroupRekeyByWdev(wdev);
}

void APStopRekeyTimer(VSMP_ADAPTER *, WDEV *wdev) { VSMPCancelTimer(&wdev->SecConfig.GroupRekeyTimer, nullptr); }

void APReleaseRekeyTimer(VSMP_ADAPTER *, WDEV *wdev) { VSMPReleaseTimer(&wdev->SecConfig.GroupRekeyTimer, nullptr); }

// --- frames of the 802.1X daemon ------------------------------------------------------------------------------------
static void start_handshake_after_eap(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry)
{
    constexpr u8 none[sizeof SEC_CONFIG::PMK] = {};
    SEC_CONFIG &sec = entry->SecConfig;
    const WDEV *wdev = entry->wdev;
    // The handshake uses the PMK of this 802.1X authentication, not a cached one.
    entry->PMKIDCacheIdx = PMKID_CACHE_NONE;
    sec.Handshake.WpaState = WPA_STATE_EAP_SUCCESS;
    sec.Handshake.MsgRetryCounter = 0;
    os_move_mem(sec.Handshake.AAddr, wdev->bssid, ADDR_LEN);
    os_move_mem(sec.Handshake.SAddr, entry->Addr, ADDR_LEN);
    if (os_equal_mem(sec.PMK, none, sizeof none)) // a station without a PMK of its own uses the PMK of its BSS
        os_move_mem(sec.PMK, wdev->SecConfig.PMK, sizeof sec.PMK);
    WPABuildPairMsg1(pAd, &sec, entry);
}

// Completes the 802.1X authentication of a station without WPA. True: the station's port may be opened now. False: the
// network uses WEP, and the port opens when the chip has the station's key.
static bool complete_dot1x_without_wpa(MAC_TABLE_ENTRY *entry)
{
    entry->SecConfig.Handshake.WpaState = WPA_STATE_PTK_DONE;
    if (entry->pMbss->WscControl.WscConfMode)
        WscInformFromWPA(entry);
    LOG(LOG_SEC, LOG_TRACE, "IEEE8021X-WEP : Send EAP_CODE_SUCCESS\n\n");
    return !(entry->wdev->SecConfig.PairwiseCipher & CIPHER_WEP);
}

// Handles a frame of the daemon for a station. Returns the station if its port may be opened now, otherwise null.
static MAC_TABLE_ENTRY *handle_dot1x_daemon_frame(VSMP_ADAPTER *pAd, WDEV *wdev, const u8 *frame, u32 len)
{
    enum : u8 { EAP_REQUEST = 1, EAP_SUCCESS = 3, EAP_FAILURE = 4 };
    constexpr u32 packet_type_at = ETH_HEADER_LEN + 1, eap_code_at = ETH_HEADER_LEN + 4;
    BhOff guard;
    MAC_TABLE_ENTRY *entry = MacTableLookup2(pAd, frame, wdev); // also null if the station is now in another BSS
    if (!entry || entry->EntryType != ENTRY_TYPE_STA_CLIENT || !entry->pMbss) {
        LOG(LOG_SEC, LOG_INFO, "WpaSend - No such MAC - %pM\n", frame);
        return nullptr;
    }
    const FrameView view{{frame, len}};
    const u8 packet_type = view.byte(packet_type_at);
    const u8 code = packet_type == EAPOL_PACKET_EAP ? view.byte(eap_code_at) : u8(0);
    const bool is_wpa = entry->SecConfig.AuthMode & AKM_KIND_WPA, uses_wep = entry->wdev->SecConfig.IEEE8021X == 1;
    u8 &state = entry->SecConfig.Handshake.WpaState;

    if ((is_wpa && packet_type != EAPOL_PACKET_KEY) || uses_wep)
        VSMPToWirelessSta(pAd, entry, frame, ETH_HEADER_LEN, frame + ETH_HEADER_LEN, len - ETH_HEADER_LEN,
                          pAd->MacTab.tr_entry[entry->wcid].PortSecured != PORT_SECURED);
    LOG(LOG_SEC, LOG_TRACE, "relay(%d), pEapHdr->code=%d, pEntry->SecConfig.Handshake.WpaState=%d\n", __LINE__, code,
        state);
    const bool is_disconnect_request = view.get_be16(2 * ADDR_LEN) != ETHER_EAPOL;
    // Deletes the station's cached PMK. With this PMK, the station could return without an 802.1X authentication.
    if (is_disconnect_request || code == EAP_FAILURE)
        VSMPDeletePMKIDCache(pAd, wdev->func_idx, VSMPSearchPMKIDCache(pAd, wdev->func_idx, entry->Addr));
    if (is_disconnect_request) {
        LOG(LOG_SEC, LOG_TRACE, "Send Deauth, Reason : REASON_NO_LONGER_VALID\n");
        MlmeDeAuthAction(pAd, entry, REASON_NO_LONGER_VALID, FALSE);
        return nullptr;
    }
    if (code == EAP_REQUEST && state >= WPA_STATE_PTK_DONE) {
        state = WPA_STATE_REAUTH;
        LOG(LOG_SEC, LOG_TRACE, "Start to re-authentication by 802.1x daemon\n");
    } else if (code == EAP_SUCCESS && is_wpa) {
        LOG(LOG_SEC, LOG_TRACE, "Send EAP_CODE_SUCCESS\n\n");
        if (entry->Sst == SST_ASSOC)
            start_handshake_after_eap(pAd, entry);
    } else if (code == EAP_SUCCESS && uses_wep) {
        return complete_dot1x_without_wpa(entry) ? entry : nullptr;
    }
    return nullptr;
}

void WpaSend(VSMP_ADAPTER *pAd, WDEV *wdev, const u8 *frame, u32 len)
{
    MAC_TABLE_ENTRY *admitted = len < ETH_HEADER_LEN ? nullptr : handle_dot1x_daemon_frame(pAd, wdev, frame, len);
    if (admitted)
        open_port_when_chip_has_key(pAd, admitted);
}

// --- private command "show secinfo" ----------------------------------------------------------------------------------
static const char *port_state_text(const VSMP_ADAPTER *pAd, u32 wcid)
{
    constexpr const char *texts[] = {"NONE", "PORT_SECURED", "NOT_SECURED"};
    const u8 port = wcid < MAX_LEN_OF_TR_TABLE ? pAd->MacTab.tr_entry[wcid].PortSecured : u8(0);
    return texts[port < std::size(texts) ? port : 0];
}

static void show_peer_security(const VSMP_ADAPTER *pAd, const char *title, bool stations)
{
    LOG(LOG_CFG, LOG_OFF, "\n");
    LOG(LOG_CFG, LOG_OFF, title);
    LOG(LOG_CFG, LOG_OFF, "BSS\t\t\tAID\tWCID\tAuthMode\tPairwiseCipher\tPortSecured\n");
    for (const MAC_TABLE_ENTRY &entry : pAd->MacTab.Content) {
        if (entry.Sst != SST_ASSOC || !(stations ? entry.EntryType == ENTRY_TYPE_STA_CLIENT : is_root_ap(&entry)))
            continue;
        LOG(LOG_CFG, LOG_OFF, "%pMU\t%d\t%d\t%s\t\t%s\t\t%s\n", entry.Addr, entry.Aid, entry.wcid,
            GetAuthModeStr(entry.SecConfig.AuthMode), GetEncryModeStr(entry.SecConfig.PairwiseCipher),
            port_state_text(pAd, entry.wcid));
    }
}

static bool Show_APSecurityInfo_Proc(VSMP_ADAPTER *pAd, char *)
{
    LOG(LOG_CFG, LOG_OFF, "Security Infomation: AP\n");
    LOG(LOG_CFG, LOG_OFF, "BSS\tWCID\tAuthMode\tPairwiseCipher\tGroupCipher\tGroupKeyId\tPortSecured\n");
    for (u32 i = 0; i < pAd->ApCfg.BssidNum; i++) {
        const WDEV &wdev = pAd->ApCfg.MBSSID[i].wdev;
        const SEC_CONFIG &sec = wdev.SecConfig;
        LOG(LOG_CFG, LOG_OFF, " %d\t%d\t%s\t\t%s\t\t%s\t\t%d\t\t%s\n", i, wdev.tr_tb_idx, GetAuthModeStr(sec.AuthMode),
            GetEncryModeStr(sec.PairwiseCipher), GetEncryModeStr(sec.GroupCipher), sec.GroupKeyId,
            port_state_text(pAd, wdev.tr_tb_idx));
    }

    LOG(LOG_CFG, LOG_OFF, "\n");
    LOG(LOG_CFG, LOG_OFF, "Security Infomation: AP Client\n");
    LOG(LOG_CFG, LOG_OFF, "BSS\tWCID\tAuthMode\tPairwiseCipher\tPortSecured\n");
    for (u32 i = 0; i < MAX_APCLI_NUM; i++) {
        const APCLI_ENTRY &link = pAd->ApCfg.ApCliTab[i];
        if (link.bValid)
            LOG(LOG_CFG, LOG_OFF, " %d\t%d\t%s\t\t%s\t\t%s\n", i, link.RootWcid,
                GetAuthModeStr(link.wdev.SecConfig.AuthMode), GetEncryModeStr(link.wdev.SecConfig.PairwiseCipher),
                port_state_text(pAd, link.RootWcid));
    }
    show_peer_security(pAd, "Security Infomation: STA\n", true);
    show_peer_security(pAd, "Security Infomation: ApCli/Repeater\n", false);
    return true;
}

static constexpr PRIV_CMD_ENTRY kShow[] = {{"secinfo", Show_APSecurityInfo_Proc}};
const COMMAND_FILE ap_security_cmds{.show = kShow};
