#include "ql_wifi/embedded/security/dot1x.h"

#include "ql_wifi/embedded/ap/stations/ap_security.h"
#include "ql_wifi/embedded/common/frames/ethernet.h"
#include "ql_wifi/embedded/common/frames/frame_view.h"
#include "ql_wifi/embedded/common/hw_requests/hw_ctrl_req.h"
#include "ql_wifi/embedded/common/profile/multi_profile.h"
#include "ql_wifi/embedded/common/profile/profile_file.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/embedded/security/wpa/wpa_install.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/user.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>
#include <iterator>

namespace {

struct Server {
    u8 ip[4]; // network byte order
    le32 port;
    u8 key[64], key_len;
};
struct BssRadiusConfig {
    u8 server_num;
    Server server[2];
    u8 uses_wep, key_idx, key_len, key[13];
    u8 nas_id[16], nas_id_len;
};
WIRE_SIZE(BssRadiusConfig, 180);

struct RadiusConfig {
    u8 reserved[4], bss_num;
    u8 own_ip[4]; // network byte order
    le32 reserved9, session_timeout, quiet_interval;
    u8 eap_name[MAX_MBSSID_NUM][16], eap_name_len[MAX_MBSSID_NUM];
    u8 preauth_name[MAX_MBSSID_NUM][16], preauth_name_len[MAX_MBSSID_NUM];
    BssRadiusConfig bss[MAX_MBSSID_NUM];
};
WIRE_SIZE(RadiusConfig, 3445);

struct KeyFromDaemon {
    u8 unread[4], station[ADDR_LEN], unread10[2];
    le32 index; // key index; with GROUP_KEY_FLAG for a group key
    le32 length;
    u8 key[64];
};
WIRE_SIZE(KeyFromDaemon, 84);
constexpr u32 GROUP_KEY_FLAG = 1u << 31, KEY_INDEX = 0x0FFFFFFF;

bool is_wep_key_length(u32 len) { return len == 5 || len == 13 || len == 16; }

MBSS_ENTRY *bss_of_dot1x_request(VSMP_ADAPTER *pAd, const char *who) // null: the BSS of the request does not exist
{
    const u32 idx = pAd->OS_Handle->ioctl_if;
    if (idx < pAd->ApCfg.BssidNum && idx < MAX_MBSSID_NUM)
        return &pAd->ApCfg.MBSSID[idx];
    if (who)
        LOG(LOG_CFG, LOG_ERROR, "%s():Invalid MBSSID index(%d)!\n", who, idx);
    return nullptr;
}

void fill_bss_radius_config(const SEC_CONFIG &sec, BssRadiusConfig *out)
{
    out->server_num = sec.radius_srv_num;
    for (u32 i = 0; i < std::size(out->server); i++) {
        const RADIUS_SRV_INFO &server = sec.radius_srv_info[i];
        if (!server.radius_ip)
            continue;
        os_move_mem(out->server[i].ip, &server.radius_ip, sizeof out->server[i].ip);
        out->server[i].port = server.radius_port;
        os_move_mem(out->server[i].key, server.radius_key, sizeof server.radius_key);
        out->server[i].key_len = server.radius_key_len;
    }
    os_move_mem(out->nas_id, sec.NasId, sizeof out->nas_id);
    out->nas_id_len = sec.NasId_len;
    if (!sec.IEEE8021X)
        return;
    out->uses_wep = TRUE;
    const SEC_WEP_KEY &key = sec.WepKey[sec.DefaultKeyId % std::size(sec.WepKey)];
    if (key.KeyLen != 5 && key.KeyLen != 13)
        return;
    out->key_idx = sec.DefaultKeyId;
    out->key_len = key.KeyLen;
    os_move_mem(out->key, key.Key, key.KeyLen);
}

void fill_radius_config(const AP_CFG &cfg, u32 first, u32 end, RadiusConfig *out)
{
    const SEC_CONFIG &sec = cfg.MBSSID[first].wdev.SecConfig;
    out->bss_num = u8(end - first);
    os_move_mem(out->own_ip, &sec.own_ip_addr, sizeof out->own_ip);
    out->session_timeout = sec.session_timeout_interval;
    out->quiet_interval = sec.quiet_interval;
    for (u32 i = first; i < end; i++) {
        const SEC_CONFIG &its = cfg.MBSSID[i].wdev.SecConfig;
        const u32 slot = i - first;
        os_move_mem(out->eap_name[slot], its.EAPifname, sizeof its.EAPifname);
        out->eap_name_len[slot] = its.EAPifname_len;
        os_move_mem(out->preauth_name[slot], its.PreAuthifname, sizeof its.PreAuthifname);
        out->preauth_name_len[slot] = its.PreAuthifname_len;
        fill_bss_radius_config(its, &out->bss[slot]);
    }
}

// --- WEP keys --------------------------------------------------------------------------------------------------------
void store_wep_key(SEC_WEP_KEY *slot, const KeyFromDaemon &key)
{
    os_zero_mem(slot, sizeof *slot);
    os_move_mem(slot->Key, key.key, key.length);
    slot->KeyLen = u8(key.length);
}

u32 wep_cipher_for_length(u32 key_len) { return key_len == 5 ? CIPHER_WEP40 : CIPHER_WEP104; }

bool queue_wep_key(VSMP_ADAPTER *pAd, SEC_KEY_REQUEST request, const SEC_WEP_KEY &key)
{
    os_move_mem(request.Key, key.Key, sizeof request.Key);
    request.KeyLen = key.KeyLen;
    return HW_ADDREMOVE_KEYTABLE(pAd, &request) == STATUS_OK;
}

void store_and_install_group_wep_key(VSMP_ADAPTER *pAd, WDEV *wdev, const KeyFromDaemon &key)
{
    SEC_CONFIG &sec = wdev->SecConfig;
    sec.GroupKeyId = u8(key.index & KEY_INDEX);
    store_wep_key(&sec.WepKey[sec.GroupKeyId], key);
    sec.GroupCipher |= wep_cipher_for_length(key.length);
    install_wep_group_key(pAd, wdev);
    APStartRekeyTimer(pAd, wdev); // the timer installs the key again if the request could not be queued
}

void install_wep_key_and_open_port(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry)
{
    const SEC_CONFIG &sec = entry->SecConfig;
    SEC_KEY_REQUEST request{.Operation = SEC_KEY_OP_ADD_PAIRWISE,
                            .Direction = SEC_KEY_DIR_BOTH,
                            .Cipher = sec.PairwiseCipher,
                            .Wcid = entry->wcid,
                            .BssIndex = entry->func_tb_idx,
                            .KeyIdx = sec.DefaultKeyId};
    os_move_mem(request.PeerAddr, entry->Addr, ADDR_LEN);
    if (queue_wep_key(pAd, request, sec.WepKey[sec.DefaultKeyId % std::size(sec.WepKey)]))
        open_port_when_chip_has_key(pAd, entry);
}

// Returns the length of a frame from the daemon, with its Ethernet header. For an EAPOL packet, the length in the
// packet counts: the daemon may pass its whole buffer, and the bytes after the packet must not be sent.
u32 dot1x_daemon_frame_length(std::span<const u8> frame)
{
    constexpr u32 type_at = 2 * ADDR_LEN, body_len_at = ETH_HEADER_LEN + 2, body_at = ETH_HEADER_LEN + 4;
    const FrameView view{frame};
    return view.get_be16(type_at) == ETHER_EAPOL ? body_at + view.get_be16(body_len_at) : view.size();
}

MAC_TABLE_ENTRY *find_station_in_bss(VSMP_ADAPTER *pAd, const u8 *addr, WDEV *wdev)
{
    MAC_TABLE_ENTRY *entry = MacTableLookup2(pAd, addr, wdev);
    return entry && entry->EntryType == ENTRY_TYPE_STA_CLIENT ? entry : nullptr;
}

} // namespace

void Dot1xIoctlQueryRadiusConf(VSMP_ADAPTER *pAd, IOCTL_REQ_DATA *req)
{
    LOG(LOG_CFG, LOG_TRACE, "%s==>\n", __func__);
    const u32 first = pAd->OS_Handle->ioctl_if;
    u32 end = pAd->ApCfg.BssidNum;
    if (first == 0 && is_multi_profile_enable(pAd))
        end = std::min<u32>(end, multi_profile_get_pf1_num(pAd)); // BSSs of the other band have a daemon of their own
    if (!bss_of_dot1x_request(pAd, __func__))
        return;
    RadiusConfig *out = os_alloc_zeroed<RadiusConfig>(pAd);
    if (!out) {
        LOG(LOG_CFG, LOG_ERROR, "!!!%s: out of resource!!!\n", __func__);
        return;
    }
    fill_radius_config(pAd->ApCfg, first, end, out);
    req->length = sizeof *out;
    if (!copy_to_user(req->pointer, out, sizeof *out))
        LOG(LOG_CFG, LOG_ERROR, "%s: copy_to_user() fail\n", __func__);
    os_zero_mem(out, sizeof *out); // clears the keys of the RADIUS servers
    os_free_mem(out);
}

void Dot1xIoctlRadiusData(VSMP_ADAPTER *pAd, IOCTL_REQ_DATA *req)
{
    constexpr u32 longest = ETH_HEADER_LEN + 2304; // an 802.11 frame carries at most 2,304 bytes of data
    MBSS_ENTRY *bss = bss_of_dot1x_request(pAd, __func__);
    if (!bss)
        return;
    LOG(LOG_CFG, LOG_TRACE, "%s, IF(vn%d)\n", __func__, bss->wdev.func_idx);
    const SEC_CONFIG &sec = bss->wdev.SecConfig;
    if (!(sec.AuthMode & AKM_KIND_8021X) && sec.IEEE8021X != 1)
        return;
    const SecretText payload(pAd, longest);
    u8 *frame = reinterpret_cast<u8 *>(+payload);
    if (!frame) {
        LOG(LOG_CFG, LOG_ERROR, "!!!%s: out of resource!!!\n", __func__);
        return;
    }
    const u32 declared = std::min<u32>(req->length, longest);
    if (!copy_from_user(frame, req->pointer, declared))
        return;
    const u32 len = dot1x_daemon_frame_length({frame, declared});
    if (len > longest)
        LOG(LOG_CFG, LOG_ERROR, "%s: a packet of %d bytes does not fit into a frame\n", __func__, len);
    else
        WpaSend(pAd, &bss->wdev, frame, std::min(len, declared));
}

void Dot1xIoctlAddWPAKey(VSMP_ADAPTER *pAd, IOCTL_REQ_DATA *req)
{
    constexpr u32 shortest_pmk = 32, longest_pmk = 64;
    MBSS_ENTRY *bss = bss_of_dot1x_request(pAd, nullptr);
    if (!bss)
        return;
    LOG(LOG_CFG, LOG_TRACE, "%s-IF(vn%d)\n", __func__, bss->wdev.func_idx);
    KeyFromDaemon key{};
    const u32 declared = std::min<u32>(req->length, sizeof key);
    const u32 key_at = sizeof key - sizeof key.key;
    // The request must contain the whole key: the missing bytes would be zeros.
    if (!copy_from_user(&key, req->pointer, declared) || declared < key_at || key.length > declared - key_at)
        return;

    SEC_CONFIG &sec = bss->wdev.SecConfig;
    MAC_TABLE_ENTRY *entry = find_station_in_bss(pAd, key.station, &bss->wdev);
    if (sec.AuthMode & AKM_KIND_8021X) {
        if ((key.length != shortest_pmk && key.length != longest_pmk) || !entry)
            return;
        os_move_mem(sec.PMK, key.key, sizeof sec.PMK);
        // The station needs its own copy: before its handshake starts, another station's PMK may replace the BSS's PMK.
        os_move_mem(entry->SecConfig.PMK, key.key, sizeof sec.PMK);
        return;
    }
    const u32 idx = key.index & KEY_INDEX;
    if (!is_wep_key_length(key.length) || idx >= std::size(sec.WepKey))
        return;
    if (key.index & GROUP_KEY_FLAG) {
        store_and_install_group_wep_key(pAd, &bss->wdev, key);
    } else if (entry) {
        entry->SecConfig.DefaultKeyId = u8(idx);
        store_wep_key(&entry->SecConfig.WepKey[idx], key);
        entry->SecConfig.PairwiseCipher |= wep_cipher_for_length(key.length);
        install_wep_key_and_open_port(pAd, entry);
    }
}

void Dot1xIoctlStaticWepCopy(VSMP_ADAPTER *pAd, IOCTL_REQ_DATA *req)
{
    MBSS_ENTRY *bss = bss_of_dot1x_request(pAd, nullptr);
    if (!bss)
        return;
    LOG(LOG_CFG, LOG_TRACE, "VSMPIoctlStaticWepCopy-IF(vn%d)\n", bss->wdev.func_idx);
    if (req->length != ADDR_LEN) {
        LOG(LOG_CFG, LOG_ERROR, "VSMPIoctlStaticWepCopy: the length isn't match (%d)\n", req->length);
        return;
    }
    u8 addr[ADDR_LEN];
    if (!copy_from_user(addr, req->pointer, sizeof addr))
        return;
    MAC_TABLE_ENTRY *entry = find_station_in_bss(pAd, addr, &bss->wdev);
    if (!entry) {
        LOG(LOG_CFG, LOG_ERROR, "VSMPIoctlStaticWepCopy: the mac address isn't match\n");
        return;
    }
    const SEC_CONFIG &sec = bss->wdev.SecConfig;
    entry->SecConfig.DefaultKeyId = sec.DefaultKeyId;
    entry->SecConfig.PairwiseCipher = sec.PairwiseCipher;
    os_move_mem(entry->SecConfig.WepKey, sec.WepKey, sizeof sec.WepKey);
    install_wep_key_and_open_port(pAd, entry);
}
