#include "ql_wifi/embedded/security/wpa/rsn_ie.h"

#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/records/wdev.h"
#include "tests/fixtures/bytes.h"

#include <gtest/gtest.h>

namespace {

Bytes securityElementInSlot(const SEC_CONFIG &sec, u32 slot)
{
    if (sec.RSNE_Type[slot] == 0)
        return {};
    EXPECT_EQ(slot + 1, sec.RSNE_Type[slot]);
    const u8 *content = sec.RSNE_Content[slot];
    return Bytes{sec.RSNE_EID[slot], sec.RSNE_Len[slot]} + Bytes(content, content + sec.RSNE_Len[slot]);
}

constexpr PMF_CONFIG CAPABLE = {.MFPC = 1}, REQUIRED = {.MFPC = 1, .MFPR = 1, .PMFSHA256 = 1},
                     SHA256 = {.MFPC = 1, .PMFSHA256 = 1}, PEER_SHA256 = {.PmfInUse = 1, .Sha256InUse = 1};

} // namespace

TEST(RsnElement, ElementListsConfiguredCiphersAndAkms)
{
    DebugLevel = LOG_OFF;
    const struct {
        u32 type, auth_mode, pairwise, group;
        PMF_CONFIG pmf;
        const char *wpa, *rsn;
    } cases[] = {
        {WDEV_TYPE_AP, AKM_OPEN, CIPHER_NONE, CIPHER_NONE, {}, "", ""},
        {WDEV_TYPE_AP,
         AKM_WPA2PSK,
         CIPHER_CCMP128,
         CIPHER_CCMP128,
         {},
         "",
         "30 14 0100 000FAC04 0100 000FAC04 0100 000FAC02 0000"},
        {WDEV_TYPE_AP,
         AKM_WPAPSKWPA2PSK,
         CIPHER_TKIPCCMP128,
         CIPHER_TKIP,
         {},
         "DD 1A 0050F201 0100 0050F202 0200 0050F202 0050F204 0100 0050F202",
         "30 18 0100 000FAC02 0200 000FAC02 000FAC04 0100 000FAC02 0000"},
        {WDEV_TYPE_AP,
         AKM_WPA1WPA2,
         CIPHER_CCMP256,
         CIPHER_CCMP256,
         {},
         "",
         "30 14 0100 000FAC0A 0100 000FAC0A 0100 000FAC01 0000"},
        {WDEV_TYPE_AP, AKM_WPA2PSK, CIPHER_CCMP128, CIPHER_CCMP128, CAPABLE, "",
         "30 1A 0100 000FAC04 0100 000FAC04 0100 000FAC02 8000 0000 000FAC06"},
        {WDEV_TYPE_AP, AKM_WPA2, CIPHER_CCMP128, CIPHER_CCMP128, SHA256, "",
         "30 1E 0100 000FAC04 0100 000FAC04 0200 000FAC01 000FAC05 8000 0000 000FAC06"},
        {WDEV_TYPE_AP, AKM_WPA2PSK, CIPHER_CCMP128, CIPHER_CCMP128, REQUIRED, "",
         "30 1A 0100 000FAC04 0100 000FAC04 0100 000FAC06 C000 0000 000FAC06"},
        {WDEV_TYPE_APCLI, AKM_WPA2, CIPHER_CCMP128, CIPHER_CCMP128, {}, "", ""},
        {WDEV_TYPE_APCLI, AKM_WPA2PSK, CIPHER_CCMP128, CIPHER_CCMP128, PEER_SHA256, "",
         "30 14 0100 000FAC04 0100 000FAC04 0100 000FAC06 0000"},
        {WDEV_TYPE_AP, AKM_WPA2PSK, CIPHER_CCMP128, CIPHER_NONE, {}, "", ""},
    };
    for (const auto &c : cases) {
        SEC_CONFIG sec = {
            .AuthMode = c.auth_mode, .PairwiseCipher = c.pairwise, .GroupCipher = c.group, .PmfCfg = c.pmf};
        sec.RSNE_Type[0] = sec.RSNE_Type[1] = 2; // an element from the previous configuration, which must be removed
        WPAMakeRSNIE(c.type, &sec);
        EXPECT_EQ(parseHex(c.wpa), securityElementInSlot(sec, 0)) << c.auth_mode << " " << c.pairwise;
        EXPECT_EQ(parseHex(c.rsn), securityElementInSlot(sec, 1)) << c.auth_mode << " " << c.pairwise;
    }

    SEC_CONFIG sec = {
        .AuthMode = AKM_WPA2, .PairwiseCipher = CIPHER_CCMP128, .GroupCipher = CIPHER_CCMP128, .PreAuth = 1};
    WPAMakeRSNIE(WDEV_TYPE_AP, &sec);
    EXPECT_EQ(1, sec.RSNE_Content[1][18]);
}

// Searches for each field in a complete element, in an element cut off after any number of bytes, and in an element
// with a wrong number of suites. The parser may return only complete fields.
TEST(RsnElement, ParserReadsNothingBeyondElementEnd)
{
    DebugLevel = LOG_OFF;
    const Bytes whole = parseHex("30 2E 0100 000FAC04 0200 000FAC02 000FAC04 0100 000FAC02 8000 0100"
                                 "0102030405060708090A0B0C0D0E0F10 000FAC06");
    const struct {
        u32 part, at, count, needs;
    } parts[] = {{0, 4, 1, 18}, {1, 10, 2, 18}, {2, 20, 1, 24}, {3, 24, 1, 26}, {4, 28, 1, 44}, {5, 44, 1, 48}};
    for (const auto &p : parts) {
        for (u32 len = 0; len <= whole.size(); len++) {
            Bytes cut(whole.begin(), whole.begin() + len);
            if (len > 1)
                cut[1] = u8(len - 2);
            u32 count = 77;
            const u8 *found = WPA_ExtractSuiteFromRSNIE(cut.data(), len, p.part, &count);
            EXPECT_EQ(len >= p.needs ? cut.data() + p.at : nullptr, found) << p.part << " of " << len;
            EXPECT_EQ(len >= p.needs ? p.count : 0, count) << p.part << " of " << len;
        }
        for (const u32 lying : {8, 18, 26}) {
            Bytes cut = whole;
            cut[lying] = 0xFF;
            cut[lying + 1] = 0xFF;
            u32 count;
            const u8 *found = WPA_ExtractSuiteFromRSNIE(cut.data(), u32(cut.size()), p.part, &count);
            EXPECT_EQ(p.at < lying && p.part != 0 ? cut.data() + p.at
                      : p.part == 0 && lying > 8  ? cut.data() + 4
                                                  : nullptr,
                      found);
        }
    }

    const Bytes wpa = parseHex("DD 16 0050F201 0100 0050F202 0100 0050F204 0100 0050F202");
    u32 count;
    EXPECT_EQ(wpa.data() + 8, WPA_ExtractSuiteFromRSNIE(wpa.data(), 24, RSNIE_GROUP_CIPHER, &count));
    EXPECT_EQ(wpa.data() + 20, WPA_ExtractSuiteFromRSNIE(wpa.data(), 24, RSNIE_AKM_LIST, &count));
    EXPECT_EQ(nullptr, WPA_ExtractSuiteFromRSNIE(wpa.data(), 24, RSNIE_CAPABILITIES, &count));
}

TEST(RsnElement, StationElementMustMatchBss)
{
    DebugLevel = LOG_OFF;
    const SEC_CONFIG ccmp = {.AuthMode = AKM_WPA2PSK, .PairwiseCipher = CIPHER_CCMP128, .GroupCipher = CIPHER_CCMP128};
    const SEC_CONFIG mixed = {
        .AuthMode = AKM_WPAPSKWPA2PSK, .PairwiseCipher = CIPHER_TKIPCCMP128, .GroupCipher = CIPHER_TKIP};
    SEC_CONFIG capable = ccmp, required = ccmp;
    capable.PmfCfg = CAPABLE;
    required.PmfCfg = REQUIRED;

    const struct {
        const char *what;
        const SEC_CONFIG &bss;
        const char *element;
        u16 status;
        u32 auth_mode, pairwise, group;
        u8 pmf, sha256;
    } cases[] = {
        {"as announced", ccmp, "30 14 0100 000FAC04 0100 000FAC04 0100 000FAC02 0000", 0, AKM_WPA2PSK, 0x20, 0x20, 0,
         0},
        {"without capabilities", ccmp, "30 12 0100 000FAC04 0100 000FAC04 0100 000FAC02", 0, AKM_WPA2PSK, 0x20, 0x20, 0,
         0},
        {"more ciphers than the BSS", ccmp, "30 18 0100 000FAC04 0200 000FAC02 000FAC04 0100 000FAC02 0000", 0,
         AKM_WPA2PSK, 0x20, 0x20, 0, 0},
        {"TKIP alone", ccmp, "30 14 0100 000FAC04 0100 000FAC02 0100 000FAC02 0000", 42, 0, 0, 0x20, 0, 0},
        {"another group cipher", ccmp, "30 14 0100 000FAC02 0100 000FAC04 0100 000FAC02 0000", 41, 0, 0, 0, 0, 0},
        {"FT alone", ccmp, "30 14 0100 000FAC04 0100 000FAC04 0100 000FAC04 0000", 43, 0, 0x20, 0x20, 0, 0},
        {"802.1X at a BSS with a passphrase", ccmp, "30 14 0100 000FAC04 0100 000FAC04 0100 000FAC01 0000", 43, 0, 0x20,
         0x20, 0, 0},
        {"a WPA element where there is none", ccmp, "DD 16 0050F201 0100 0050F204 0100 0050F204 0100 0050F202", 43, 0,
         0x20, 0x20, 0, 0},
        {"WPA", mixed, "DD 16 0050F201 0100 0050F202 0100 0050F202 0100 0050F202", 0, AKM_WPAPSK, 0x10, 0x10, 0, 0},
        {"WPA2 beside it", mixed, "30 14 0100 000FAC02 0100 000FAC04 0100 000FAC02 0000", 0, AKM_WPA2PSK, 0x20, 0x10, 0,
         0},
        {"15 bytes", ccmp, "30 0F 0100 000FAC04 0100 000FAC04 0100 00", 42, 0, 0, 0x20, 0, 0},
        {"cut within its group cipher", ccmp, "30 05 0100 000FAC", 41, 0, 0, 0, 0, 0},
        {"a length that lies", ccmp, "30 15 0100 000FAC04 0100 000FAC04 0100 000FAC02 0000", 1, 0x800000, 0x800000,
         0x800000, 1, 1},
        {"nothing at all", ccmp, "", 0, 0x800000, 0x800000, 0x800000, 1, 1},
        {"PMF that the BSS lacks", ccmp, "30 14 0100 000FAC04 0100 000FAC04 0100 000FAC02 8000", 0, AKM_WPA2PSK, 0x20,
         0x20, 0, 0},
        {"PMF", capable, "30 14 0100 000FAC04 0100 000FAC04 0100 000FAC02 8000", 0, AKM_WPA2PSK, 0x20, 0x20, 1, 0},
        {"no PMF", capable, "30 14 0100 000FAC04 0100 000FAC04 0100 000FAC02 0000", 0, AKM_WPA2PSK, 0x20, 0x20, 0, 0},
        {"PMF required and not capable", capable, "30 14 0100 000FAC04 0100 000FAC04 0100 000FAC02 4000", 31,
         AKM_WPA2PSK, 0x20, 0x20, 0, 0},
        {"PMF with SHA-256", required, "30 14 0100 000FAC04 0100 000FAC04 0100 000FAC06 C000", 0, AKM_WPA2PSK, 0x20,
         0x20, 1, 1},
        {"no PMF where it has to be", required, "30 14 0100 000FAC04 0100 000FAC04 0100 000FAC02 0000", 31, AKM_WPA2PSK,
         0x20, 0x20, 0, 0},
        {"no capabilities where it has to be", required, "30 12 0100 000FAC04 0100 000FAC04 0100 000FAC02", 31,
         AKM_WPA2PSK, 0x20, 0x20, 0, 0},
    };
    for (const auto &c : cases) {
        const Bytes sent = parseHex(c.element);
        SEC_CONFIG peer = {
            .AuthMode = 0x800000, .PairwiseCipher = 0x800000, .GroupCipher = 0x800000, .PmfCfg = PEER_SHA256};
        EXPECT_EQ(c.status, WPAValidateRSNIE(&c.bss, &peer, sent.data(), u32(sent.size()))) << c.what;
        EXPECT_EQ(c.auth_mode, peer.AuthMode) << c.what;
        EXPECT_EQ(c.pairwise, peer.PairwiseCipher) << c.what;
        EXPECT_EQ(c.group, peer.GroupCipher) << c.what;
        EXPECT_EQ(c.pmf, peer.PmfCfg.PmfInUse) << c.what;
        EXPECT_EQ(c.sha256, peer.PmfCfg.Sha256InUse) << c.what;
    }
}
