#include "ql_wifi/embedded/security/wpa/rsn_ie.h"

#include "ql_wifi/embedded/common/frames/frame_view.h"
#include "ql_wifi/embedded/security/wpa/suites.h"
#include "ql_wifi/embedded/security/wpa/wpa_keys.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/wdev.h"

enum : u32 { RSNE_NONE = 0, RSNE_WPA = 1, RSNE_RSN = 2 }; // values of RSNE_Type

constexpr u32 AKM_BSS_WITH_ELEMENT = 0xC00D8;

// --- elements that an interface sends ------------------------------------------------------------------------

// An element's content while it is built. There is no check for its size: all possible suites together need 62 of the
// 255 bytes.
struct Content {
    u8 *bytes;
    u32 len;

    void put(const void *data, u32 size)
    {
        os_move_mem(bytes + len, data, size);
        len += size;
    }
    void put(le16 number) { put(&number, sizeof number); }
    void put(SUITE suite) { put(&suite, sizeof suite); }
};

static void append_pairwise_ciphers(Content &content, std::span<const SUITE_BIT> table, u32 ciphers)
{
    Content list = {content.bytes, content.len + 2};
    u16 count = 0;
    for (const SUITE_BIT &row : table) {
        if (row.bit & ciphers & PAIRWISE_CIPHERS) {
            list.put(row.suite);
            count++;
        }
    }
    content.put(count);
    content.len = list.len;
}

static bool fill_wpa_element(const SEC_CONFIG &sec, Content &content)
{
    content.put(OUI_WPA_VERSION);
    content.put(le16(1));
    const SUITE_BIT *const group = find_first_matching_suite(kWpaCiphers, sec.GroupCipher);
    if (!group) {
        LOG(LOG_PMF, LOG_ERROR, "==> %s not support group cipher on WPA1 (GroupCipher=0x%x)\n", "WPAMakeRSNIE",
            sec.GroupCipher);
        return false;
    }
    content.put(group->suite);
    append_pairwise_ciphers(content, kWpaCiphers, sec.PairwiseCipher);
    const SUITE_BIT *const akm = find_first_matching_suite(kWpaAkms, sec.AuthMode);
    if (!akm) {
        LOG(LOG_PMF, LOG_ERROR, "==> %s not support AKM on WPA1\n", "WPAMakeRSNIE");
        return false;
    }
    content.put(le16(1));
    content.put(akm->suite);
    return true;
}

static void append_akms(const SEC_CONFIG &sec, u32 wdev_type, Content &content)
{
    const struct {
        u32 mode, sha256_mode;
        SUITE plain, sha256;
    } kinds[] = {
        {AKM_WPA2, AKM_WPA2_SHA256, OUI_WPA2_AKM_8021X, OUI_WPA2_AKM_8021X_SHA256},
        {AKM_WPA2PSK, AKM_WPA2PSK_SHA256, OUI_WPA2_AKM_PSK, OUI_WPA2_AKM_PSK_SHA256},
    };
    const PMF_CONFIG &pmf = sec.PmfCfg;
    const bool is_bss = wdev_type == WDEV_TYPE_AP;
    const bool sha256 = is_bss ? pmf.PMFSHA256 : pmf.PmfInUse && pmf.Sha256InUse;
    const bool plain = !sha256 || (is_bss && !pmf.MFPR);

    Content list = {content.bytes, content.len + 2};
    u16 count = 0;
    const auto add = [&](SUITE suite) {
        list.put(suite);
        count++;
    };
    for (const auto &kind : kinds) {
        if (sec.AuthMode & kind.mode && plain)
            add(kind.plain);
        if (sec.AuthMode & kind.mode && sha256)
            add(kind.sha256);
    }
    for (const auto &kind : kinds)
        if (sec.AuthMode & kind.sha256_mode)
            add(kind.sha256);
    content.put(count);
    content.len = list.len;
}

void PMF_MakeRsnIeGMgmtCipher(SEC_CONFIG *sec, u32 slot, u32 *len)
{
    Content content = {sec->RSNE_Content[slot], *len};
    content.put(OUI_PMF_BIP_CIPHER);
    *len = content.len;
    LOG(LOG_PMF, LOG_ERROR, "[PMF]%s: Insert BIP to the group management cipher of RSNIE\n", __func__);
}

static bool fill_rsn_element(SEC_CONFIG &sec, u32 wdev_type, Content &content)
{
    content.put(le16(1));
    const SUITE_BIT *const group = find_first_matching_suite(kRsnCiphers, sec.GroupCipher);
    if (!group) {
        LOG(LOG_PMF, LOG_ERROR, "==> %s not support group cipher on WPA2 (GroupCipher=0x%x)\n", "WPAMakeRSNIE",
            sec.GroupCipher);
        return false;
    }
    content.put(group->suite);
    append_pairwise_ciphers(content, kRsnCiphers, sec.PairwiseCipher);
    append_akms(sec, wdev_type, content);

    const PMF_CONFIG &pmf = sec.PmfCfg;
    content.put(le16(
        u16((sec.PreAuth == 1 ? RSN_CAP_PREAUTH : 0) | (pmf.MFPR ? RSN_CAP_MFPR : 0) | (pmf.MFPC ? RSN_CAP_MFPC : 0))));
    LOG(LOG_PMF, LOG_ERROR, "[PMF]%s: RSNIE Capability MFPC=%d, MFPR=%d\n", "WPAMakeRSNIE", pmf.MFPC, pmf.MFPR);
    if (pmf.MFPC) {
        content.put(le16(0)); // no PMKIDs
        PMF_MakeRsnIeGMgmtCipher(&sec, 1, &content.len);
    }
    return true;
}

void WPAMakeRSNIE(u32 wdev_type, SEC_CONFIG *sec)
{
    os_zero_mem(sec->RSNE_Type, sizeof sec->RSNE_Type);
    os_zero_mem(sec->RSNE_Len, sizeof sec->RSNE_Len);
    os_zero_mem(sec->RSNE_Content, sizeof sec->RSNE_Content);
    if (wdev_type == WDEV_TYPE_AP) {
        if (!(sec->AuthMode & AKM_BSS_WITH_ELEMENT))
            return;
        LOG(LOG_PMF, LOG_TRACE, "==> %s(AP)\n", __func__);
    } else if (wdev_type == WDEV_TYPE_APCLI) {
        if (!(sec->AuthMode & AKM_KIND_PSK))
            return;
        LOG(LOG_PMF, LOG_TRACE, "==> %s(ApCli)\n", __func__);
    }

    const struct {
        u32 modes, type;
        u8 id;
    } slots[] = {{AKM_WPA | AKM_WPAPSK | AKM_WPANONE, RSNE_WPA, IE_VENDOR}, {AKM_KIND_RSN, RSNE_RSN, IE_RSN}};
    for (u32 i = 0; i < std::size(slots); i++) {
        Content content = {sec->RSNE_Content[i], 0};
        if (!(sec->AuthMode & slots[i].modes))
            continue;
        if (!(i == 0 ? fill_wpa_element(*sec, content) : fill_rsn_element(*sec, wdev_type, content))) {
            os_zero_mem(content.bytes, content.len); // an incomplete element must not be sent
            continue;
        }
        sec->RSNE_Type[i] = slots[i].type;
        sec->RSNE_EID[i] = slots[i].id;
        sec->RSNE_Len[i] = u8(content.len);
        hex_dump("The RSNE", content.bytes, content.len);
    }
}

// --- reading the parts of a peer's element -------------------------------------------------------------------

static const u8 *find_security_element_part(const u8 *element, u32 len, u32 part, u32 *count)
{
    constexpr const char *WHO = "WPA_ExtractSuiteFromRSNIE";
    if (len <= 2 || len != 2u + element[1]) {
        LOG(LOG_PMF, LOG_ERROR, "%s : The length is invalid\n", WHO);
        return nullptr;
    }

    const bool is_wpa = element[0] == IE_VENDOR;
    if (!is_wpa && element[0] != IE_RSN) {
        LOG(LOG_PMF, LOG_ERROR, "%s : Unknown IE (%d)\n", WHO, element[0]);
        return nullptr;
    }
    if (element[1] < (is_wpa ? 16 : 12)) {
        LOG(LOG_PMF, LOG_ERROR,
            is_wpa ? "%s : The length is too short for WPA\n" : "%s : The length is too short for WPA2\n", WHO);
        return nullptr;
    }

    const u32 group_at = is_wpa ? 8 : 4, pairwise_at = group_at + sizeof(SUITE);
    FrameView rest = FrameView{{element, len}}.from(pairwise_at);
    const u32 pairwise_count = rest.get_le16(0);
    if (2 + pairwise_count * sizeof(SUITE) > rest.size()) {
        LOG(LOG_PMF, LOG_ERROR,
            is_wpa ? "%s : The expected lenght(%d) exceed the remaining length(%d) for WPA-RSN \n"
                   : "%s : The expected lenght(%d) exceed the remaining length(%d) for WPA2-RSN \n",
            WHO, pairwise_at + pairwise_count * u32(sizeof(SUITE)), element[1]);
        return nullptr;
    }
    if (part == RSNIE_GROUP_CIPHER) {
        *count = 1;
        return element + group_at;
    }
    const u8 *const pairwise = rest.consume_bytes(2 + pairwise_count * sizeof(SUITE)).data() + 2;
    if (part == RSNIE_PAIRWISE_LIST) {
        *count = pairwise_count;
        LOG(LOG_PMF, LOG_TRACE, "%s : The count of pairwise cipher is %d\n", WHO, pairwise_count);
        return pairwise;
    }

    const u32 akm_count = rest.get_le16(0);
    if (!rest.has(2 + sizeof(SUITE))) {
        LOG(LOG_PMF, LOG_ERROR, "%s : The length of AKM of RSN is too short\n", WHO);
        return nullptr;
    }
    if (!rest.has(2 + akm_count * sizeof(SUITE))) {
        LOG(LOG_PMF, LOG_ERROR, "%s : The expected lenght(%d) exceed the remaining length(%d) for AKM \n", WHO,
            2 + akm_count * u32(sizeof(SUITE)), rest.size());
        return nullptr;
    }
    const u8 *const akms = rest.consume_bytes(2 + akm_count * sizeof(SUITE)).data() + 2;
    if (part == RSNIE_AKM_LIST) {
        *count = akm_count;
        LOG(LOG_PMF, LOG_TRACE, "%s : The count of AKM is %d\n", WHO, akm_count);
        return akms;
    }
    if (is_wpa) {
        LOG(LOG_PMF, LOG_TRACE, "%s : The remaining shall be ignored in WPA mode\n", WHO);
        return nullptr;
    }

    if (!rest.has(2)) {
        LOG(LOG_PMF, LOG_TRACE, "%s : The peer RSNIE doesn't include RSN-Cap\n", WHO);
        return nullptr;
    }
    const u8 *const capabilities = rest.consume_bytes(2).data();
    if (part == RSNIE_CAPABILITIES) {
        *count = 1;
        LOG(LOG_PMF, LOG_TRACE, "%s : Extract RSN Capabilities\n", WHO);
        return capabilities;
    }

    if (!rest.has(2)) {
        LOG(LOG_PMF, LOG_TRACE, "%s : The peer RSNIE doesn't include PMKID list Count\n", WHO);
        return nullptr;
    }
    const u32 pmkid_count = rest.get_le16(0);
    if (!rest.has(2 + pmkid_count * LEN_PMKID)) {
        LOG(LOG_PMF, LOG_ERROR, "%s : The expected lenght(%d) exceed the remaining length(%d) in PMKID-field \n", WHO,
            2 + pmkid_count * LEN_PMKID, rest.size());
        return nullptr;
    }
    const u8 *const pmkids = rest.consume_bytes(2 + pmkid_count * LEN_PMKID).data() + 2;
    if (part == RSNIE_PMKID_LIST) {
        *count = pmkid_count;
        return pmkid_count ? pmkids : nullptr;
    }

    if (!rest.has(sizeof(SUITE))) {
        LOG(LOG_PMF, LOG_TRACE, "[PMF]%s : The peer RSNIE doesn't include Group_mgmt_cipher_suite\n", WHO);
        return nullptr;
    }
    if (part != RSNIE_GROUP_MGMT_CIPHER)
        return nullptr;
    *count = 1;
    return rest.left.data();
}

const u8 *WPA_ExtractSuiteFromRSNIE(const u8 *element, u32 len, u32 part, u32 *count)
{
    *count = 0;
    return find_security_element_part(element, len, part, count);
}

// --- checking a peer's element -------------------------------------------------------------------------------

// An element whose length byte is lower than this is refused, because it can't contain both a cipher and an AKM list.
constexpr u32 SHORTEST_LISTS = 16;

static bool has_sha256_akm(const u8 *akms, u32 count)
{
    for (; count; count--, akms += sizeof(SUITE))
        if (suite_at(akms) == OUI_WPA2_AKM_8021X_SHA256 || suite_at(akms) == OUI_WPA2_AKM_PSK_SHA256)
            return true;
    return false;
}

bool WPACheckGroupCipher(const SEC_CONFIG *bss, SEC_CONFIG *peer, const u8 *element)
{
    const bool is_wpa = element[0] == IE_VENDOR;
    const u32 at = is_wpa ? 8 : 4;
    peer->GroupCipher = 0;
    if ((!is_wpa && element[0] != IE_RSN) || 2u + element[1] < at + sizeof(SUITE))
        return false;

    const SUITE_BIT *const used = is_wpa ? find_first_matching_suite(kWpaCiphers, bss->GroupCipher & PAIRWISE_CIPHERS)
                                         : find_first_matching_suite(kRsnCiphers, bss->GroupCipher);
    if (!used || used->suite != suite_at(element + at))
        return false;
    peer->GroupCipher = used->bit;
    return true;
}

bool WPACheckUcast(const SEC_CONFIG *bss, SEC_CONFIG *peer, const u8 *element)
{
    peer->PairwiseCipher = 0;
    if (element[1] < SHORTEST_LISTS) {
        LOG(LOG_SEC, LOG_ERROR, "[ERROR]%s : the length is too short(%d) \n", __func__, element[1]);
        return false;
    }
    if (element[0] != IE_VENDOR && element[0] != IE_RSN) {
        LOG(LOG_SEC, LOG_ERROR, "[ERROR]%s : invalid IE=%d\n", __func__, element[0]);
        return false;
    }

    u32 count;
    const u8 *const list = WPA_ExtractSuiteFromRSNIE(element, 2u + element[1], RSNIE_PAIRWISE_LIST, &count);
    const u32 ciphers =
        element[0] == IE_VENDOR ? bits_of_suites(kWpaCiphers, list, count) : bits_of_suites(kRsnCiphers, list, count);
    peer->PairwiseCipher = ciphers & PAIRWISE_CIPHERS & bss->PairwiseCipher;
    return peer->PairwiseCipher != 0;
}

bool WPACheckAKM(const SEC_CONFIG *bss, SEC_CONFIG *peer, const u8 *element)
{
    peer->AuthMode = 0;
    if (element[1] < SHORTEST_LISTS) {
        LOG(LOG_SEC, LOG_ERROR, "%s ==> WPAIE len is too short(%d) \n", __func__, element[1]);
        return false;
    }
    if (element[0] != IE_VENDOR && element[0] != IE_RSN) {
        LOG(LOG_SEC, LOG_ERROR, "%s ==> Unknown WPAIE, WPAIE=%d\n", __func__, element[0]);
        return false;
    }

    u32 count;
    const u8 *const list = WPA_ExtractSuiteFromRSNIE(element, 2u + element[1], RSNIE_AKM_LIST, &count);
    if (element[0] == IE_VENDOR) {
        peer->AuthMode = bits_of_suites(kWpaAkms, list, count) & ~AKM_WPANONE & bss->AuthMode;
        return peer->AuthMode != 0;
    }
    peer->AuthMode = bits_of_suites(kRsnAkms, list, count) & bss->AuthMode;
    if (has_sha256_akm(list, count))
        peer->PmfCfg.Sha256InUse = 1;
    return peer->AuthMode != 0;
}

bool PMF_RsnCapableValidation(const u8 *element, u32 len, u8 mfpc, u8 mfpr, SEC_CONFIG *peer)
{
    if (mfpc != 1)
        return false;

    u32 count;
    const u8 *const field = WPA_ExtractSuiteFromRSNIE(element, len, RSNIE_CAPABILITIES, &count);
    const u16 capabilities = field ? u16(*reinterpret_cast<const le16 *>(field)) : 0;
    if (!field) {
        LOG(LOG_PMF, LOG_ERROR, "[PMF]%s : Peer's MPFC isn't used.\n", __func__);
        if (mfpr) {
            LOG(LOG_PMF, LOG_ERROR, "[PMF]%s : PMF policy violation.\n", __func__);
            return true;
        }
    } else if (capabilities & RSN_CAP_MFPC) {
        LOG(LOG_PMF, LOG_ERROR, "[PMF]%s: PMF Connection \n", __func__);
        peer->PmfCfg.PmfInUse = 1;
    } else if (capabilities & RSN_CAP_MFPR) {
        LOG(LOG_PMF, LOG_ERROR, "[PMF]%s : PMF policy violation for case 7\n", __func__);
        return true;
    } else if (mfpr) {
        LOG(LOG_PMF, LOG_ERROR, "[PMF]%s : PMF policy violation for case 4\n", __func__);
        return true;
    }

    const u8 *const akms = WPA_ExtractSuiteFromRSNIE(element, len, RSNIE_AKM_LIST, &count);
    if (has_sha256_akm(akms, count)) {
        peer->PmfCfg.Sha256InUse = 1;
        LOG(LOG_PMF, LOG_ERROR, "[PMF]%s : SHA256 Support\n", __func__);
    }
    return false;
}

u16 WPAValidateRSNIE(const SEC_CONFIG *bss, SEC_CONFIG *peer, const u8 *element, u32 len)
{
    enum : u16 { SUCCESS = 0, FAILURE = 1, ROBUST_MGMT_POLICY = 31, GROUP_CIPHER = 41, PAIRWISE_CIPHER = 42, AKM = 43 };

    peer->IEEE8021X = bss->IEEE8021X;
    if (len == 0) // the BSS does not use WPA, or the caller ignores the station's element
        return SUCCESS;
    if (len < 2 || len != 2u + element[1]) {
        LOG(LOG_SEC, LOG_ERROR, "[ERROR]%s : the len is invalid !!!\n", __func__);
        return FAILURE;
    }

    // Clears the settings of an earlier association.
    peer->AuthMode = peer->PairwiseCipher = peer->GroupCipher = 0;
    peer->PmfCfg.PmfInUse = peer->PmfCfg.Sha256InUse = 0;
    if (!WPACheckGroupCipher(bss, peer, element)) {
        LOG(LOG_SEC, LOG_ERROR, "[ERROR]%s : invalid group cipher !!!\n", __func__);
        return GROUP_CIPHER;
    }
    if (!WPACheckUcast(bss, peer, element)) {
        LOG(LOG_SEC, LOG_ERROR, "[ERROR]%s : invalid pairwise cipher !!!\n", __func__);
        return PAIRWISE_CIPHER;
    }
    if (!WPACheckAKM(bss, peer, element)) {
        LOG(LOG_SEC, LOG_ERROR, "[ERROR]%s : invalid AKM !!!\n", __func__);
        return AKM;
    }
    if (PMF_RsnCapableValidation(element, len, bss->PmfCfg.MFPC, bss->PmfCfg.MFPR, peer)) {
        LOG(LOG_SEC, LOG_ERROR, "[PMF]%s : Invalid PMF Capability !!!\n", __func__);
        return ROBUST_MGMT_POLICY;
    }
    return SUCCESS;
}

void WpaShowAllsuite(const u8 *element, u32 len)
{
    const struct {
        u32 part, size;
        const char *title;
    } shown[] = {
        {RSNIE_GROUP_CIPHER, sizeof(SUITE), "group cipher"},
        {RSNIE_PAIRWISE_LIST, sizeof(SUITE), "pairwise ciphers"},
        {RSNIE_AKM_LIST, sizeof(SUITE), "key management"},
        {RSNIE_PMKID_LIST, LEN_PMKID, "PMKID"},
    };
    hex_dump("RSNIE", element, len);
    for (const auto &row : shown) {
        u32 count;
        if (const u8 *const found = WPA_ExtractSuiteFromRSNIE(element, len, row.part, &count))
            hex_dump(row.title, found, row.part == RSNIE_PMKID_LIST ? row.size : row.size * count);
    }
}
