#include "ql_wifi/embedded/common/wps/wsc_config.h"

#include "ql_wifi/embedded/ap/commands/ap_cfg_bss.h"
#include "ql_wifi/embedded/common/tasks/cmd_queue.h"
#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/embedded/common/wps/wsc_end.h"
#include "ql_wifi/embedded/common/wps/wsc_peers.h"
#include "ql_wifi/embedded/common/wps/wsc_pin.h"
#include "ql_wifi/embedded/common/wps/wsc_timers.h"
#include "ql_wifi/embedded/common/wps/wsc_types.h"
#include "ql_wifi/embedded/security/sec_cmm.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>
#include <cstring>

namespace {

enum : u16 { // values of the WPS attributes Authentication Type and Encryption Type
    AUTH_OPEN = 0x01,
    AUTH_WPAPSK = 0x02,
    AUTH_WPA2PSK = 0x20,
    AUTH_BOTH = AUTH_WPAPSK | AUTH_WPA2PSK,
    AUTH_ANY_PSK = 0xA2,
    ENCR_NONE = 0x1,
    ENCR_WEP = 0x2,
    ENCR_TKIP = 0x4,
    ENCR_AES = 0x8,
    ENCR_BOTH = ENCR_TKIP | ENCR_AES,
};

MBSS_ENTRY &bss_of_wsc(VSMP_ADAPTER *pAd, const WSC_CTRL &wsc) { return pAd->ApCfg.MBSSID[wsc_interface_index(wsc)]; }

// --- from a credential to settings -----------------------------------------------------------------------------------
u32 ssid_len(const WSC_CREDENTIAL &network) { return std::min(network.SsidLength, SSID_LEN_MAX); }

// Returns the authentication type of a credential. An open network counts as WPA2-PSK if the credential has a key, and
// TKIP or AES: such a network isn't meant to be open.
u16 effective_auth_type(const WSC_CREDENTIAL &network)
{
    const bool has_key = network.KeyLength && network.EncrType & ENCR_BOTH;
    return network.AuthType == AUTH_OPEN && has_key ? u16(AUTH_WPA2PSK) : network.AuthType;
}

void replace_cipher_by_tkip(u16 *encr_type)
{
    LOG(LOG_CFG, LOG_TRACE,
        "AuthType is WPAPSK or WPA2PAK.\nGet illegal EncrType(%d) from External Registrar, set EncrType to TKIP\n",
        *encr_type);
    *encr_type = ENCR_TKIP;
}

} // namespace

void set_wps_passphrase(WSC_CTRL *wsc, const char *text)
{
    const u32 len = u32(std::strlen(text));
    os_zero_mem(wsc->WpaPsk, sizeof wsc->WpaPsk);
    wsc->WpaPskLen = is_passphrase_psk_or_empty(text, len) ? len : 0;
    os_move_mem(wsc->WpaPsk, text, wsc->WpaPskLen);
}

bool has_required_wpa_key(const WSC_CREDENTIAL &network)
{
    const bool is_good = network.KeyLength && network.KeyLength <= sizeof network.Key &&
                         is_passphrase_psk_or_empty(reinterpret_cast<const char *>(network.Key), network.KeyLength);
    const bool needs_one = effective_auth_type(network) & AUTH_ANY_PSK;
    if (is_good || !needs_one)
        return true;
    LOG(LOG_CFG, LOG_ERROR, "WPAPSK: Invalid Key Length (%d)\n", network.KeyLength);
    return false;
}

namespace {

// Sets the interface's passphrase to that of the credential. An invalid passphrase is ignored, and the interface keeps
// its old passphrase.
void apply_passphrase(SEC_CONFIG &sec, WSC_CTRL &wsc, const WSC_CREDENTIAL &network)
{
    char text[PASSPHRASE_LEN_MAX + 1];
    const u32 len = std::min<u32>(network.KeyLength, PASSPHRASE_LEN_MAX);
    os_zero_mem(text, sizeof text);
    os_move_mem(text, network.Key, len);
    if (network.KeyLength < PASSPHRASE_LEN_MIN || network.KeyLength > PASSPHRASE_LEN_MAX ||
        !is_passphrase_psk_or_empty(text, len)) {
        LOG(LOG_CFG, LOG_TRACE, "WPAPSK: Invalid Key Length (%d)\n", network.KeyLength);
    } else {
        store_or_clear_passphrase(&sec, text);
        set_wps_passphrase(&wsc, text);
        LOG(LOG_CFG, LOG_TRACE, "WpaPskLen = %d\n", len);
    }
    os_zero_mem(text, sizeof text);
}

// Sets the default WEP key, and stores its length in "cipher" as CIPHER_WEP40 or CIPHER_WEP104. A key with an invalid
// length is ignored.
void apply_wep_key(SEC_CONFIG &sec, u32 *cipher, const WSC_CREDENTIAL &network)
{
    const u16 len = network.KeyLength;
    const bool is_text = len == 5 || len == 13;
    if ((!is_text && len != 10 && len != 26) ||
        !ParseWebKey(&sec, reinterpret_cast<const char *>(network.Key), sec.DefaultKeyId, u8(len))) {
        LOG(LOG_CFG, LOG_TRACE, "WEP: Invalid Key Length (%d)\n", len);
        return;
    }
    const u32 bit = len == 5 || len == 10 ? CIPHER_WEP40 : CIPHER_WEP104;
    *cipher = is_text ? bit : *cipher | bit;
}

void copy_credential_ssid(char (&ssid)[SSID_LEN_MAX], u8 *len, const WSC_CREDENTIAL &network)
{
    os_zero_mem(ssid, sizeof ssid);
    *len = u8(ssid_len(network));
    os_move_mem(ssid, network.Ssid, *len);
}

} // namespace

void WscWriteConfToPortCfg(VSMP_ADAPTER *pAd, WSC_CTRL *wsc, const WSC_CREDENTIAL *network)
{
    LOG(LOG_CFG, LOG_TRACE, "-----> WscWriteConfToPortCfg\n");
    MBSS_ENTRY &bss = bss_of_wsc(pAd, *wsc);
    SEC_CONFIG &sec = bss.wdev.SecConfig;
    const u32 apidx = wsc_interface_index(*wsc);
    set_ssid_and_clear_pmks(pAd, &bss, network->Ssid, ssid_len(*network));

    u16 auth = effective_auth_type(*network), encr = network->EncrType;
    LOG(LOG_CFG, LOG_TRACE, "vn%d - AuthType: %u, EncrType: %u\n", apidx, auth, encr);
    if (auth & AUTH_ANY_PSK) {
        if (!(encr & ENCR_BOTH))
            replace_cipher_by_tkip(&encr);
        if (wsc->bEnableWpsV2 && auth == AUTH_WPAPSK)
            auth = AUTH_BOTH;
        if (wsc->bEnableWpsV2 && encr == ENCR_TKIP)
            encr = ENCR_BOTH;
    }
    apply_next_wep_keys(&sec); // WEP keys that still wait for the next start would later replace the new keys
    WscSetAuthMode(pAd, apidx, WscGetAuthTypeStr(auth));
    WscSetEncrypType(pAd, apidx, WscGetEncryTypeStr(encr));
    if (encr & ENCR_BOTH) {
        sec.DefaultKeyId = 1;
        apply_passphrase(sec, *wsc, *network);
    } else if (encr == ENCR_WEP) {
        const u8 key_idx = u8(network->KeyIndex - 1);
        sec.DefaultKeyId = key_idx < std::size(sec.WepKey) ? key_idx : u8(0);
        if (key_idx < std::size(sec.WepKey))
            apply_wep_key(sec, &sec.NextCipher, *network);
        else
            LOG(LOG_CFG, LOG_TRACE, "Unsupport default key index (%d)\n", key_idx);
    }
    LOG(LOG_CFG, LOG_TRACE, "<----- vn%d - WscWriteConfToPortCfg\n", apidx);
}

void WscWriteConfToApCliCfg(VSMP_ADAPTER *pAd, WSC_CTRL *wsc, const WSC_CREDENTIAL *network)
{
    constexpr u32 retry_after = 10000;
    const u32 idx = wsc_interface_index(*wsc);
    LOG(LOG_CLIENT, LOG_TRACE, "-----> WscWriteConfToApCliCfg (apcli%d)\n", idx);
    if (idx >= MAX_APCLI_NUM)
        return;
    APCLI_ENTRY &link = pAd->ApCfg.ApCliTab[idx];
    SEC_CONFIG &sec = link.wdev.SecConfig;
    wsc->HomeChannel = 0; // the band stays on the new network's channel
    copy_credential_ssid(link.WantedSsid, &link.WantedSsidLen, *network);
    os_zero_mem(link.WantedBssid, sizeof link.WantedBssid); // the old BSSID may belong to another network
    // Automatic connect has only candidates of the old network. If it is still scanning for a disconnected link, it
    // goes on: its candidates will be those of the new network, and the end of the scan enables the link again.
    if (!link.ScanPending || link.bValid)
        link.ApCliAutoConnectRunning = FALSE;

    const u16 auth = effective_auth_type(*network);
    u16 encr = network->EncrType;
    LOG(LOG_CLIENT, LOG_TRACE, "AuthType: %d, EncrType: %d\n", auth, encr);
    const bool is_psk = auth == AUTH_WPAPSK || auth == AUTH_WPA2PSK;
    if (is_psk && encr != ENCR_TKIP && encr != ENCR_AES)
        replace_cipher_by_tkip(&encr);
    apply_next_wep_keys(&sec);
    SetWdevAuthMode(&sec, WscGetAuthTypeStr(auth));
    SetWdevEncrypMode(&sec, WscGetEncryTypeStr(encr));
    if (encr & ENCR_BOTH) {
        sec.DefaultKeyId = 0;
        apply_passphrase(sec, *wsc, *network);
    } else if (encr == ENCR_WEP) {
        const u8 key_idx = u8(network->KeyIndex - 1);
        sec.DefaultKeyId = key_idx < std::size(sec.WepKey) ? key_idx : u8(0);
        if (key_idx != sec.DefaultKeyId)
            LOG(LOG_CLIENT, LOG_TRACE, "Unsupport default key index (%d), use key Index 1.\n", key_idx);
        apply_wep_key(sec, &sec.PairwiseCipher, *network);
    }
    if (wsc->WscProfile.ProfileCnt > 1) {
        VSMPModTimer(&wsc->WscProfileRetryTimer, retry_after);
        wsc->WscProfileRetryTimerRunning = TRUE;
    }
    WscQueueProfileWrite(pAd, WSC_PROFILE_FIRST_LINK + idx);
    LOG(LOG_CLIENT, LOG_TRACE, "<----- WscWriteConfToApCliCfg\n");
}

// --- from settings to a credential -----------------------------------------------------------------------------------
namespace {

struct SECURITY_TYPES {
    u16 auth, encr;
};
constexpr SECURITY_TYPES kSecurityModes[] = {
    // the index is WscSecurityMode
    {AUTH_WPA2PSK, ENCR_AES},
    {AUTH_WPA2PSK, ENCR_TKIP},
    {AUTH_WPAPSK, ENCR_AES},
    {AUTH_WPAPSK, ENCR_TKIP},
};

// Returns the authentication and encryption types for M8. WscSecurityMode selects them in kSecurityModes; values above
// 3 select the mixed types. If the BSS is already configured and uses AES or TKIP, the encryption type is this cipher,
// or AES if the BSS uses both.
SECURITY_TYPES security_types_for_m8(const WSC_CTRL &wsc, const SEC_CONFIG &sec)
{
    SECURITY_TYPES types = wsc.WscSecurityMode < std::size(kSecurityModes) ? kSecurityModes[wsc.WscSecurityMode]
                                                                           : SECURITY_TYPES{AUTH_BOTH, ENCR_BOTH};
    if (wsc.WscConfStatus == WSC_CONF_STATUS_CONFIGURED && sec.PairwiseCipher & CIPHER_TKIPCCMP128)
        types.encr = sec.PairwiseCipher & CIPHER_CCMP128 ? ENCR_AES : ENCR_TKIP;
    return types;
}

struct NETWORK_KEYS {
    std::span<const char> passphrase;
    u8 wep_id;
    const SEC_WEP_KEY &wep;
};
NETWORK_KEYS active_network_keys(const WSC_CTRL &wsc, const SEC_CONFIG &sec)
{
    const u8 id = sec.DefaultKeyId & 3;
    return {{wsc.WpaPsk, wsc.WpaPskLen}, id, sec.WepKey[id]};
}
NETWORK_KEYS configured_network_keys(const SEC_CONFIG &sec)
{
    const u8 id = wep_key_id_for_next_start(sec) & 3;
    return {{sec.PSK, std::strlen(sec.PSK)}, id, wep_key_for_next_start(sec, id)};
}

void set_credential_key(const NETWORK_KEYS &keys, WSC_CREDENTIAL *network)
{
    if (network->EncrType == ENCR_WEP) {
        network->KeyIndex = u8(keys.wep_id + 1);
        network->KeyLength = u16(write_hex_text({keys.wep.Key, keys.wep.KeyLen},
                                                {reinterpret_cast<char *>(network->Key), sizeof network->Key}));
    } else if (network->EncrType & ENCR_BOTH) {
        network->KeyLength = u16(std::min(keys.passphrase.size(), sizeof network->Key));
        os_move_mem(network->Key, keys.passphrase.data(), network->KeyLength);
    }
}

void set_credential_ssid(WSC_CREDENTIAL *network, const char *ssid, u32 len)
{
    network->SsidLength = std::min(len, SSID_LEN_MAX);
    os_move_mem(network->Ssid, ssid, network->SsidLength);
}

} // namespace

void WscCreateProfileFromCfg(VSMP_ADAPTER *pAd, u32 mode, WSC_CTRL *wsc, WSC_PROFILE *profile)
{
    const bool of_link = mode == WSC_PROFILE_OF_LINK, for_station = mode & WSC_PROFILE_FOR_M8;
    const bool is_new = wsc->WscConfStatus == WSC_CONF_STATUS_UNCONFIGURED;
    const u32 idx = wsc_interface_index(*wsc);
    if (of_link && idx >= MAX_APCLI_NUM)
        return;
    const APCLI_ENTRY *link = of_link ? &pAd->ApCfg.ApCliTab[idx] : nullptr;
    const MBSS_ENTRY &bss = pAd->ApCfg.MBSSID[idx];
    const SEC_CONFIG &sec = link ? link->wdev.SecConfig : bss.wdev.SecConfig;

    // A file gets the security settings that the BSS uses after its next start. A station or registrar gets the
    // settings that the BSS uses now. If the BSS is unconfigured, a station gets new settings.
    const bool for_later = mode == WSC_PROFILE_FOR_FILE;
    SECURITY_TYPES types{WscGetAuthType(for_later ? auth_mode_for_next_start(sec) : sec.AuthMode),
                         WscGetEncryType(for_later ? cipher_for_next_start(sec) : sec.PairwiseCipher)};
    if (for_station && (is_new || (sec.AuthMode & AKM_KIND_PSK) == AKM_KIND_PSK))
        types = security_types_for_m8(*wsc, sec);

    LOG(LOG_CFG, LOG_TRACE, "-----> WscGetDefaultProfileForM8\n");
    LOG(LOG_CFG, LOG_TRACE, "%s:: pWscControl->WscConfStatus  = %d, OpMode = %d\n", __func__, wsc->WscConfStatus, mode);
    WSC_CREDENTIAL *network = &profile->Profile[0];
    os_zero_mem(network, sizeof *network);
    profile->ProfileCnt = 1;
    network->AuthType = types.auth;
    network->EncrType = types.encr;
    network->KeyIndex = 1;
    if (for_station && is_new)
        WscGenRandomKey(pAd, wsc, network->Key, &network->KeyLength);
    else
        set_credential_key(for_later ? configured_network_keys(sec) : active_network_keys(*wsc, sec), network);

    if (link) {
        if (link->bValid && link->RootWcid < MAX_LEN_OF_MAC_TABLE)
            os_move_mem(network->MacAddr, pAd->MacTab.Content[link->RootWcid].Addr, ADDR_LEN);
        set_credential_ssid(network, link->WantedSsid, link->WantedSsidLen);
    } else {
        const NDIS_802_11_SSID &first = wsc->WscDefaultSSID;
        os_move_mem(network->MacAddr, bss.wdev.bssid, ADDR_LEN);
        if (is_new && first.SsidLength >= 1 && first.SsidLength <= SSID_LEN_MAX)
            set_credential_ssid(network, first.Ssid, first.SsidLength);
        else
            set_credential_ssid(network, bss.Ssid, bss.SsidLen);
    }
    if (wsc->bEnableWpsV2 && for_station)
        os_move_mem(network->MacAddr, wsc->EntryAddr, ADDR_LEN);
    LOG(LOG_CFG, LOG_TRACE, "<----- WscCreateProfileFromCfg\n");
}

// --- new settings after WPS ------------------------------------------------------------------------------------------
void WscQueueProfileWrite(VSMP_ADAPTER *pAd, u32 apidx)
{
    {
        const BhOff off;
        pAd->WriteWscCfgToDatFile |= 1u << apidx;
    }
    WscWakeTask(pAd);
}

static bool bss_matches_credential(const MBSS_ENTRY &bss, const WSC_CREDENTIAL &network)
{
    const SEC_CONFIG &sec = bss.wdev.SecConfig;
    const WSC_CTRL &wsc = bss.WscControl;
    const u32 auth_mode = WscGetAuthMode(network.AuthType), cipher = WscGetWepStatus(network.EncrType);
    const bool same_modes = sec.AuthMode == auth_mode && auth_mode_for_next_start(sec) == auth_mode &&
                            sec.PairwiseCipher == cipher && cipher_for_next_start(sec) == cipher;
    const auto is_key = [&](const char *text, std::size_t len) {
        return network.KeyLength == len && os_equal_mem(network.Key, text, u32(len));
    };
    const bool same_key =
        network.EncrType == ENCR_NONE || (is_key(wsc.WpaPsk, wsc.WpaPskLen) && is_key(sec.PSK, std::strlen(sec.PSK)));
    return same_modes && same_key && bss.SsidLen == network.SsidLength &&
           os_equal_mem(bss.Ssid, network.Ssid, bss.SsidLen);
}

// Stores the new settings in the BSS. The BSS's restart and the write to the profile are queued, because this function
// may run in a softirq.
static void apply_credential_to_bss(VSMP_ADAPTER *pAd, WSC_CTRL *wsc)
{
    constexpr u32 own_credential = 0x8000; // bit of ApplyProfileIdx: the BSS itself has created this credential
    constexpr u32 again_after = 1000;
    const u8 idx = wsc_interface_index(*wsc);
    const WSC_CREDENTIAL &network = wsc->WscProfile.Profile[0];
    wsc->WscUpdatePortCfgTimerRunning = FALSE;
    if (!bss_matches_credential(bss_of_wsc(pAd, *wsc), network)) {
        WscWriteConfToPortCfg(pAd, wsc, &network);
        wsc->WscProfile.ApplyProfileIdx &= ~own_credential;
        wsc->NeedsRestart = TRUE;
    }
    if (wsc->NeedsRestart) {
        const Status queued = VSEnqueueInternalCmd(pAd, CMDTHREAD_BSS_RESTART, &idx, sizeof idx);
        LOG(LOG_CFG, LOG_TRACE, "%s: en-queu CMDTHREAD_AP_RESTART - enq_rv = 0x%x\n", __func__, queued);
        wsc->NeedsRestart = queued == STATUS_NO_RESOURCE;
    }
    if (wsc->NeedsRestart)
        arm_timer(wsc->WscUpdatePortCfgTimer, &wsc->WscUpdatePortCfgTimerRunning, again_after);
    WscQueueProfileWrite(pAd, idx); // also needed if the settings are unchanged, because WscConfStatus may be new
}

static bool is_open_network(const MBSS_ENTRY &bss) { return cipher_for_next_start(bss.wdev.SecConfig) == CIPHER_NONE; }

// If an open BSS becomes encrypted, applies its new settings also to other open BSSs with the same SSID: a new router
// has one SSID on both bands, and its user presses one push button for both. A BSS keeps its settings if one of its own
// stations may already have received a key.
static void secure_bsss_with_same_ssid(VSMP_ADAPTER *pAd, const WSC_CTRL *wsc)
{
    const MBSS_ENTRY &bss = bss_of_wsc(pAd, *wsc);
    const WSC_CREDENTIAL &network = wsc->WscProfile.Profile[0];
    const bool stays_open = network.AuthType == AUTH_OPEN && network.EncrType == ENCR_NONE;
    if (!bss.SsidLen || !is_open_network(bss) || stays_open)
        return;
    for_each_wsc_bss([&](VSMP_ADAPTER *card, WSC_CTRL *other) {
        const MBSS_ENTRY &namesake = bss_of_wsc(card, *other);
        const bool may_have_own_key =
            !is_open_network(namesake) || awaits_response_to_m8(*other) || other->WscUpdatePortCfgTimerRunning;
        if (other == wsc || may_have_own_key || namesake.SsidLen != bss.SsidLen ||
            !os_equal_mem(namesake.Ssid, bss.Ssid, bss.SsidLen))
            return;
        other->WscProfile = wsc->WscProfile;
        other->WscConfStatus = WSC_CONF_STATUS_CONFIGURED;
        WscInit(card, FALSE, wsc_interface_index(*other)); // also updates the beacons of the other BSS
        apply_credential_to_bss(card, other);
    });
}

void WscUpdatePortCfgTimeout(VSMP_ADAPTER *pAd, WSC_CTRL *wsc)
{
    // The other BSSs come first: apply_credential_to_bss() may change the SSID by which these BSSs are found.
    secure_bsss_with_same_ssid(pAd, wsc);
    apply_credential_to_bss(pAd, wsc);
}
