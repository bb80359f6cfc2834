#include "ql_wifi/embedded/security/wpa/eapol_key.h"

#include "ql_wifi/embedded/common/frames/frame_view.h"
#include "ql_wifi/embedded/security/crypto/crypt_aes.h"
#include "ql_wifi/embedded/security/crypto/crypt_hash.h"
#include "ql_wifi/embedded/security/crypto/crypt_wep_tkip.h"
#include "ql_wifi/embedded/security/pmf.h"
#include "ql_wifi/embedded/security/wpa/rsn_ie.h"
#include "ql_wifi/embedded/security/wpa/suites.h"
#include "ql_wifi/embedded/security/wpa/wpa_install.h"
#include "ql_wifi/embedded/security/wpa/wpa_keys.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/random.h"
#include "ql_wifi/records/adapter.h"

#include <iterator>

namespace {

constexpr u32 EAPOL_HEADER_LEN = 4, KEY_BODY_LEN = sizeof(EapolKey) - EAPOL_HEADER_LEN;
constexpr u32 KCK_LEN = 16, KEK_LEN = 16, MIC_LEN = 16;
constexpr u32 KEY_DATA_MAX = 255;
constexpr u8 GROUP_KEY_ID = 3;
enum : u8 { VERSION_RC4_MD5 = 1, VERSION_AES_SHA1 = 2, VERSION_AES_CMAC = 3 }; // values of KEY_INFO_VERSION

struct MSG_ROW {
    const char *name;
    u16 info, info_rsn; // bits of KeyInfo, and further bits that only WPA2 sets
    u8 (SEC_HANDSHAKE::*nonce)[32];
    // true: a WPA2 message contains the key length. A WPA message always contains the key length
    bool rsn_has_key_length;
    bool to_supplicant;
    u8 number; // number of the message in its handshake
};
constexpr MSG_ROW kMessages[] = {
    {"Pairwise Message 1", KEY_INFO_PAIRWISE | KEY_INFO_ACK, 0, &SEC_HANDSHAKE::ANonce, true, true, 1},
    {"Pairwise Message 2", KEY_INFO_PAIRWISE | KEY_INFO_MIC, 0, &SEC_HANDSHAKE::SNonce, false, false, 2},
    {"Pairwise Message 3", KEY_INFO_PAIRWISE | KEY_INFO_INSTALL | KEY_INFO_ACK | KEY_INFO_MIC,
     KEY_INFO_SECURE | KEY_INFO_ENCRYPTED, &SEC_HANDSHAKE::ANonce, true, true, 3},
    {"Pairwise Message 4", KEY_INFO_PAIRWISE | KEY_INFO_MIC, KEY_INFO_SECURE, nullptr, false, false, 4},
    {"Group Message 1", KEY_INFO_ACK | KEY_INFO_MIC | KEY_INFO_SECURE, KEY_INFO_ENCRYPTED, nullptr, false, true, 1},
    {"Group Message 2", KEY_INFO_MIC | KEY_INFO_SECURE, 0, nullptr, false, false, 2},
};
bool is_eapol_message(u8 msg) { return msg >= EAPOL_PAIR_MSG_1 && msg <= EAPOL_GROUP_MSG_2; }
const MSG_ROW &eapol_message_row(u8 msg) { return kMessages[msg - EAPOL_PAIR_MSG_1]; }
bool is_group_message(u8 msg) { return msg >= EAPOL_GROUP_MSG_1; }
// WPA2 already sends the group key with message 3, WPA only in the group handshake.
bool carries_group_key(u8 msg, bool wpa) { return msg == EAPOL_GROUP_MSG_1 || (msg == EAPOL_PAIR_MSG_3 && !wpa); }

bool uses_wpa1(const SEC_CONFIG *peer) { return peer->AuthMode & (AKM_WPA | AKM_WPAPSK); }

// Returns the PTK that protects a message. Messages 2 and 3 of the 4-way handshake use CandidatePTK if it exists: their
// MIC has to confirm this new key.
const u8 *ptk_for_message(const SEC_CONFIG *peer, u8 msg)
{
    const bool proves = msg == EAPOL_PAIR_MSG_2 || msg == EAPOL_PAIR_MSG_3;
    return proves && peer->HasCandidatePTK ? peer->CandidatePTK : peer->PTK;
}

u8 key_descriptor_version(const SEC_CONFIG *peer)
{
    constexpr u32 sha256_and_ft = 0xF00;
    if (peer->AuthMode & sha256_and_ft || peer->PmfCfg.Sha256InUse)
        return VERSION_AES_CMAC;
    return peer->PairwiseCipher & CIPHER_TKIP ? VERSION_RC4_MD5 : VERSION_AES_SHA1;
}

// Calculates the MIC of a packet. False: the version is unknown.
bool make_eapol_mic(u8 version, const u8 *kck, std::span<const u8> packet, u8 *mic)
{
    u32 mic_len = MIC_LEN;
    switch (version) {
    case VERSION_RC4_MD5:
        VS_HMAC_MD5(kck, KCK_LEN, packet.data(), u32(packet.size()), mic, MIC_LEN);
        return true;
    case VERSION_AES_SHA1:
        VS_HMAC_SHA1(kck, KCK_LEN, packet.data(), u32(packet.size()), mic, MIC_LEN);
        return true;
    case 0:
    case VERSION_AES_CMAC:
        AES_CMAC(packet.data(), u32(packet.size()), kck, KCK_LEN, mic, &mic_len);
        return true;
    }
    return false;
}

// --- building messages -----------------------------------------------------------------------------------------------
void append_own_security_element(const SEC_CONFIG *from, u32 type, u8 *data, u32 *len)
{
    for (u32 slot = 0; slot < std::size(from->RSNE_Type); slot++)
        if (from->RSNE_Type[slot] == type) {
            WPAInsertRSNIE(data, len, from->RSNE_Content[slot], from->RSNE_Len[slot], nullptr, 0);
            return;
        }
}

void append_group_keys(const MAC_TABLE_ENTRY *entry, const SEC_CONFIG *peer, const SEC_CONFIG *second, u8 *data,
                       u32 *len)
{
    const u8 gtk_len = cipher_key_length(second->GroupCipher);
    if (!uses_wpa1(peer)) {
        WPA_ConstructKdeHdr(KDE_GTK, u8(gtk_len + 2), data + *len);
        *len += KDE_HEADER_LEN;
        data[(*len)++] = second->GroupKeyId & GROUP_KEY_ID;
        data[(*len)++] = 0;
    }
    os_move_mem(data + *len, second->GTK, gtk_len);
    *len += gtk_len;
    if (!uses_wpa1(peer) && peer->PmfCfg.PmfInUse == 1)
        PMF_InsertIGTKKDE(entry->pAd, entry->func_tb_idx, data, len);
}

bool encrypt_key_data(u8 version, const u8 *kek, u8 *plain, u32 len, EAPOL_KEY_FRAME *frame)
{
    constexpr u32 unit = 8;
    if (version == VERSION_RC4_MD5) {
        TKIP_GTK_KEY_WRAP(kek, frame->key.Iv, plain, len, frame->data);
        frame->key.DataLen = u16(len);
        return true;
    }
    if (len % unit) {
        plain[len++] = IE_VENDOR; // padding: a vendor element ID, then zeros
        while (len % unit)
            plain[len++] = 0;
    }
    u32 wrapped = sizeof frame->data;
    if (AES_Key_Wrap(plain, len, kek, KEK_LEN, frame->data, &wrapped))
        return false;
    frame->key.DataLen = u16(wrapped);
    return true;
}

bool WPAConstructEapolKeyData(const MAC_TABLE_ENTRY *entry, u8 msg, u8 version, const SEC_CONFIG *peer,
                              const SEC_CONFIG *second, EAPOL_KEY_FRAME *frame)
{
    const bool wpa = uses_wpa1(peer);
    u8 plain[sizeof frame->data];
    u32 len = 0;
    if (msg == EAPOL_PAIR_MSG_2 || msg == EAPOL_PAIR_MSG_3)
        append_own_security_element(second, wpa ? 1 : 2, plain, &len);
    if (carries_group_key(msg, wpa)) {
        append_group_keys(entry, peer, second, plain, &len);
        if (!encrypt_key_data(version, ptk_for_message(peer, msg) + PTK_KEK, plain, len, frame))
            return false;
    } else {
        os_move_mem(frame->data, plain, len);
        frame->key.DataLen = u16(len);
    }
    frame->key.BodyLen = u16(KEY_BODY_LEN + frame->key.DataLen);
    return true;
}

// Sets the IV for encrypted key data. WPA2 with RC4 needs a new random IV for each message: message 3 begins with
// public data, which reveals the key stream of its IV. With WPA, each group key has its own IV.
void fill_eapol_key_iv(u8 msg, bool wpa, u8 version, const SEC_CONFIG *second, u8 *iv)
{
    constexpr u32 len = 16;
    if (wpa && msg == EAPOL_GROUP_MSG_1) {
        os_move_mem(iv, second->Handshake.GNonce + len, len);
        iv[len - 1] += 2;
    } else if (!wpa && version == VERSION_RC4_MD5 && carries_group_key(msg, wpa)) {
        os_random_bytes(iv, len);
    }
}

void WPACalculateMIC(u8 version, const u8 *ptk, EAPOL_KEY_FRAME *frame)
{
    u8 mic[MIC_LEN];
    if (make_eapol_mic(version, ptk, {&frame->key.Version, frame->length()}, mic))
        os_move_mem(frame->key.Mic, mic, MIC_LEN);
}

// --- checking messages -----------------------------------------------------------------------------------------------
bool equals(std::span<const u8> a, const u8 *b, u32 len) { return a.size() == len && os_equal_mem(a.data(), b, len); }

// True: the key data contains the WPA or RSN element that the peer sent before the handshake. If the two elements
// differ, the earlier one may have been forged to make both peers use a weaker cipher. Also true for a root access
// point that sent no element before.
bool has_announced_security_element(std::span<const u8> data, u8 msg, const MAC_TABLE_ENTRY *entry)
{
    if (!entry->RsnIeLen)
        return entry->EntryType != ENTRY_TYPE_STA_CLIENT;
    FrameView rest{data};
    for (FrameElement element = next_element(&rest); element.valid(); element = next_element(&rest))
        if (equals(element.whole, entry->RsnIe, entry->RsnIeLen))
            return true;
    LOG(LOG_PMF, LOG_ERROR, "The element in %s is not the one that was announced\n", GetEapolMsgType(msg));
    return false;
}

struct GROUP_KEYS { // group keys that a root access point has sent
    u8 gtk[LEN_GTK], gtk_len, key_id;
    u8 igtk[16], igtk_len, igtk_id, ipn[6];
};

bool store_gtk(GROUP_KEYS *keys, std::span<const u8> gtk, u8 key_id)
{
    constexpr u32 shortest = 5;
    if (gtk.size() < shortest || gtk.size() > sizeof keys->gtk) {
        LOG(LOG_PMF, LOG_ERROR, "ERROR: GTK Key length is too short (%d) \n", u32(gtk.size()));
        return false;
    }
    os_move_mem(keys->gtk, gtk.data(), u32(gtk.size()));
    keys->gtk_len = u8(gtk.size());
    keys->key_id = key_id;
    return true;
}

bool read_group_keys_from_kdes(std::span<const u8> data, GROUP_KEYS *keys)
{
    FrameView rest{data};
    for (FrameElement element = next_element(&rest); element.valid(); element = next_element(&rest)) {
        constexpr u32 type_at = 3, data_at = 4;
        const FrameView body{element.body};
        if (element.id != IE_VENDOR || !body.has(data_at) || !os_equal_mem(body.left.data(), rsn_suite(0).oui, 3))
            continue;
        const std::span<const u8> kde = body.left.subspan(data_at);
        if (body.byte(type_at) == KDE_GTK) {
            const u8 key_id = FrameView{kde}.byte(0) & GROUP_KEY_ID;
            if (!store_gtk(keys, FrameView{kde}.from(2).left, key_id))
                return false;
            LOG(LOG_PMF, LOG_TRACE, "GTK in KDE format ,DefaultKeyID=%d, KeyLen=%d \n", key_id, keys->gtk_len);
        } else if (body.byte(type_at) == KDE_IGTK && !PMF_ExtractIGTKKDE(kde.data(), u32(kde.size()), keys->igtk,
                                                                         &keys->igtk_len, keys->ipn, &keys->igtk_id)) {
            return false;
        }
    }
    return true;
}

// Installs the group keys of a root access point, unless they are already in use. Installing them again would reset the
// packet number of received frames, and old frames would be accepted again. False: the request could not be queued, and
// the access point has to send the message again.
bool install_root_ap_group_keys(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *root, const GROUP_KEYS &keys)
{
    SEC_CONFIG &sec = root->SecConfig;
    PMF_CONFIG &pmf = sec.PmfCfg;
    u8 *const igtk = pmf.IGTK[keys.igtk_id == 5];
    const bool same_igtk = !keys.igtk_len || os_equal_mem(igtk, keys.igtk, sizeof keys.igtk);
    if (sec.GtkInstalled && sec.GroupKeyId == keys.key_id && os_equal_mem(sec.GTK, keys.gtk, LEN_GTK) && same_igtk)
        return true;
    os_move_mem(sec.GTK, keys.gtk, LEN_GTK);
    sec.GroupKeyId = keys.key_id;

    SEC_KEY_REQUEST request{.Operation = SEC_KEY_OP_ADD_GROUP,
                            .Direction = SEC_KEY_DIR_RX,
                            .Cipher = sec.GroupCipher,
                            .Wcid = root->wdev->bss_info_argument.BcMcWlanIdx,
                            .KeyIdx = keys.key_id,
                            .IgtkLen = keys.igtk_len};
    os_move_mem(request.Key, sec.GTK, LEN_GTK);
    os_move_mem(request.PeerAddr, root->Addr, ADDR_LEN);
    if (keys.igtk_len) {
        pmf.IGTK_KeyIdx = keys.igtk_id;
        os_move_mem(igtk, keys.igtk, sizeof keys.igtk);
        os_move_mem(pmf.IPN[keys.igtk_id == 5], keys.ipn, sizeof keys.ipn);
        os_move_mem(request.Igtk, keys.igtk, sizeof keys.igtk);
    }
    sec.GtkInstalled = WPAInstallKey(pAd, &request, FALSE);
    return sec.GtkInstalled;
}

bool WPAParseEapolKeyData(VSMP_ADAPTER *pAd, std::span<const u8> data, u8 key_id, u8 msg, bool wpa,
                          MAC_TABLE_ENTRY *entry)
{
    if (msg == EAPOL_PAIR_MSG_2 || msg == EAPOL_PAIR_MSG_3) {
        if (!has_announced_security_element(data, msg, entry))
            return false;
        if (msg == EAPOL_PAIR_MSG_2 || wpa)
            return true;
        LOG(LOG_PMF, LOG_TRACE, "VSMPParseEapolKeyData ==> WPA2/WPA2PSK RSN IE matched in Msg 3, Length(%d) \n",
            u32(data.size()));
    } else {
        LOG(LOG_PMF, LOG_TRACE, "VSMPParseEapolKeyData ==> KeyDataLength %d without RSN_IE \n", u32(data.size()));
    }

    GROUP_KEYS keys{};
    if (wpa) {
        if (!store_gtk(&keys, data, key_id))
            return false;
        LOG(LOG_PMF, LOG_TRACE, "GTK without KDE, DefaultKeyID=%d, KeyLen=%d \n", key_id, keys.gtk_len);
    } else if (!read_group_keys_from_kdes(data, &keys) || !keys.gtk_len) {
        return false;
    }
    return entry->EntryType != ENTRY_TYPE_APCLI_ROOT || !entry->wdev || install_root_ap_group_keys(pAd, entry, keys);
}

// Decrypts the key data, and returns its length. 0: the key data is empty, or AES can't decrypt it with this key.
u32 decrypt_key_data(const EapolKey &key, const u8 *kek, const u8 *wrapped, u8 *data, u32 room)
{
    const u32 len = key.DataLen;
    if ((key.KeyInfo & KEY_INFO_VERSION) < VERSION_AES_SHA1) {
        TKIP_GTK_KEY_UNWRAP(kek, key.Iv, wrapped, len, data);
        return len;
    }
    return AES_Key_Unwrap(wrapped, len, kek, KEK_LEN, data, &room) ? 0 : room;
}

// Reads a message's key data, and installs the group keys that a root access point sends in it. False: the data is not
// valid, or a key could not be installed.
bool read_and_install_key_data(VSMP_ADAPTER *pAd, std::span<const u8> packet, u8 msg, const SEC_CONFIG *peer,
                               MAC_TABLE_ENTRY *entry)
{
    const auto &key = *reinterpret_cast<const EapolKey *>(packet.data());
    const std::span<const u8> data = packet.subspan(sizeof key, key.DataLen);
    const bool wpa = uses_wpa1(peer);
    const bool in_clear = msg == EAPOL_PAIR_MSG_2 || (msg == EAPOL_PAIR_MSG_3 && wpa);
    if (in_clear)
        return WPAParseEapolKeyData(pAd, data, 0, msg, wpa, entry);
    if (!carries_group_key(msg, wpa)) {
        if (!data.empty())
            LOG(LOG_PMF, LOG_INFO, "The Key Data Length should be zero !!!\n");
        return true;
    }
    u8 plain[KEY_DATA_MAX];
    const u32 len = decrypt_key_data(key, ptk_for_message(peer, msg) + PTK_KEK, data.data(), plain, sizeof plain);
    const u8 key_id = wpa ? u8((key.KeyInfo & KEY_INFO_INDEX) >> 4) : u8(0);
    return len && WPAParseEapolKeyData(pAd, {plain, len}, key_id, msg, wpa, entry);
}

} // namespace

const char *GetEapolMsgType(u8 msg) { return is_eapol_message(msg) ? eapol_message_row(msg).name : "Invalid Message"; }

void WPA_ConstructKdeHdr(u8 data_type, u8 data_len, u8 *out)
{
    constexpr u8 oui_and_type = 4;
    const SUITE name = rsn_suite(data_type);
    out[0] = IE_VENDOR;
    out[1] = data_len + oui_and_type;
    os_move_mem(out + 2, &name, sizeof name);
}

void WPAInsertRSNIE(u8 *buffer, u32 *len, const u8 *content, u8 content_len, const u8 *pmkids, u8 pmkids_len)
{
    // The OUI follows the version, which has 2 bytes.
    const bool rsn = content_len >= 5 && os_equal_mem(content + 2, rsn_suite(0).oui, 3);
    u8 *element = buffer + *len;
    element[0] = rsn ? IE_RSN : IE_VENDOR;
    element[1] = content_len;
    os_move_mem(element + 2, content, content_len);
    *len += 2u + content_len;
    if (!rsn || !pmkids_len || pmkids_len % LEN_PMKID) {
        LOG(LOG_PMF, LOG_TRACE, "%s : no PMKID-List included(%d).\n", __func__, pmkids_len);
        return;
    }
    const le16 count = u16(pmkids_len / LEN_PMKID);
    os_move_mem(buffer + *len, &count, sizeof count);
    os_move_mem(buffer + *len + sizeof count, pmkids, pmkids_len);
    element[1] += u8(sizeof count + pmkids_len);
    *len += u32(sizeof count) + pmkids_len;
}

bool WPAConstructEapolMsg(const MAC_TABLE_ENTRY *entry, u8 msg, const SEC_CONFIG *peer, const SEC_CONFIG *second,
                          EAPOL_KEY_FRAME *out)
{
    constexpr u8 eapol_version = 1, type_key = 3;
    const MSG_ROW &row = eapol_message_row(msg);
    const bool wpa = uses_wpa1(peer);
    const u8 version = key_descriptor_version(peer);
    const SEC_HANDSHAKE &state = peer->Handshake;

    os_zero_mem(out, sizeof *out);
    EapolKey &key = out->key;
    key.Version = eapol_version;
    key.Type = type_key;
    key.Descriptor = wpa ? u8(EAPOL_KEY_DESC_WPA) : u8(EAPOL_KEY_DESC_RSN);
    const u32 key_id = wpa && is_group_message(msg) ? second->GroupKeyId & GROUP_KEY_ID : 0;
    key.KeyInfo = u16(row.info | (wpa ? 0 : row.info_rsn) | version | key_id << 4);
    if (wpa || row.rsn_has_key_length)
        key.KeyLen = cipher_key_length(is_group_message(msg) ? second->GroupCipher : peer->PairwiseCipher);
    os_move_mem(key.ReplayCounter, state.ReplayCounter, sizeof key.ReplayCounter);
    if (row.nonce)
        os_move_mem(key.Nonce, state.*row.nonce, sizeof key.Nonce);
    else if (wpa && msg == EAPOL_GROUP_MSG_1)
        os_move_mem(key.Nonce, second->Handshake.GNonce, sizeof key.Nonce);
    fill_eapol_key_iv(msg, wpa, version, second, key.Iv);
    if (carries_group_key(msg, wpa))
        os_move_mem(key.Rsc, state.TxTsc, sizeof state.TxTsc);

    if (!WPAConstructEapolKeyData(entry, msg, version, peer, second, out))
        return false;
    if (row.info & KEY_INFO_MIC)
        WPACalculateMIC(version, ptk_for_message(peer, msg), out);
    LOG(LOG_PMF, LOG_INFO, "===> %s for %s %s\n", wpa ? "WPA" : "WPA2", __func__, GetEapolMsgType(msg));
    LOG(LOG_PMF, LOG_INFO, "\t     Body length = %d \n", u32(key.BodyLen));
    LOG(LOG_PMF, LOG_INFO, "\t     Key length  = %d \n", u32(key.KeyLen));
    return true;
}

bool is_complete_eapol_key(std::span<const u8> packet)
{
    if (packet.size() < sizeof(EapolKey))
        return false;
    const auto &key = *reinterpret_cast<const EapolKey *>(packet.data());
    const u32 body_len = key.BodyLen, data_len = key.DataLen;
    return body_len + EAPOL_HEADER_LEN <= packet.size() && body_len >= KEY_BODY_LEN + data_len &&
           data_len <= KEY_DATA_MAX;
}

bool is_valid_replay_counter(const EapolKey &key, u8 msg, const SEC_CONFIG *peer)
{
    const u8 *const current = peer->Handshake.ReplayCounter, *const received = key.ReplayCounter;
    constexpr u8 zero[sizeof key.ReplayCounter] = {};
    const int order = os_cmp_mem(received, current, sizeof zero);
    const bool fits =
        eapol_message_row(msg).to_supplicant ? order > 0 || os_equal_mem(received, zero, sizeof zero) : order == 0;
    if (fits)
        return true;
    LOG(LOG_PMF, LOG_ERROR,
        is_group_message(msg) ? "Replay Counter Different in group msg %d of 2-way handshake!\n"
                              : "Replay Counter Different in pairwise msg %d of 4-way handshake!\n",
        eapol_message_row(msg).number);
    hex_dump("Receive replay counter ", received, sizeof zero);
    hex_dump("Current replay counter ", current, sizeof zero);
    return false;
}

bool is_valid_eapol_mic(std::span<u8> packet, const u8 *ptk)
{
    auto &key = *reinterpret_cast<EapolKey *>(packet.data());
    u8 received[MIC_LEN], desired[MIC_LEN] = {};
    os_move_mem(received, key.Mic, MIC_LEN);
    os_zero_mem(key.Mic, MIC_LEN);
    const std::span<const u8> covered = packet.first(EAPOL_HEADER_LEN + key.BodyLen);
    const bool known = make_eapol_mic(key.KeyInfo & KEY_INFO_VERSION, ptk, covered, desired);
    os_move_mem(key.Mic, received, MIC_LEN); // restores the MIC, because the caller may check it with another key
    if (known && os_equal_mem(received, desired, MIC_LEN))
        return true;
    hex_dump("Received MIC", received, MIC_LEN);
    hex_dump("Desired  MIC", desired, MIC_LEN);
    return false;
}

bool WpaMessageSanity(VSMP_ADAPTER *pAd, std::span<u8> packet, u8 msg, SEC_CONFIG *peer, MAC_TABLE_ENTRY *entry)
{
    if (!is_eapol_message(msg)) {
        LOG(LOG_PMF, LOG_ERROR, "The message type is invalid(%d)! \n", msg);
        return false;
    }
    if (!is_complete_eapol_key(packet) ||
        !is_valid_replay_counter(*reinterpret_cast<const EapolKey *>(packet.data()), msg, peer))
        return false;
    if (msg != EAPOL_PAIR_MSG_1 && !is_valid_eapol_mic(packet, ptk_for_message(peer, msg))) {
        LOG(LOG_PMF, LOG_ERROR,
            is_group_message(msg) ? "MIC Different in group msg %d of 2-way handshake!\n"
                                  : "MIC Different in pairwise msg %d of 4-way handshake!\n",
            eapol_message_row(msg).number);
        return false;
    }
    return read_and_install_key_data(pAd, packet, msg, peer, entry);
}
