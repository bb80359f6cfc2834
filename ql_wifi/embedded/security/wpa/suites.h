// Cipher suites and AKM suites in WPA and RSN elements, and the CIPHER_* and AKM_* bits for them.
#pragma once

#include "ql_wifi/records/security.h"

struct SUITE { // a suite selector in a WPA or RSN element
    u8 oui[3], type;
    bool operator==(const SUITE &) const = default;
};
WIRE_SIZE(SUITE, 4);

constexpr SUITE wpa_suite(u8 type) { return {{0x00, 0x50, 0xF2}, type}; }
constexpr SUITE rsn_suite(u8 type) { return {{0x00, 0x0F, 0xAC}, type}; }

constexpr SUITE OUI_WPA_VERSION = wpa_suite(1); // OUI and type at the start of a WPA element

constexpr SUITE OUI_WPA_WEP40 = wpa_suite(1), OUI_WPA_WEP104 = wpa_suite(5);
constexpr SUITE OUI_WPA_TKIP = wpa_suite(2), OUI_WPA_CCMP = wpa_suite(4);
constexpr SUITE OUI_WPA_NONE_AKM = wpa_suite(0), OUI_WPA_8021X_AKM = wpa_suite(1), OUI_WPA_PSK_AKM = wpa_suite(2);

constexpr SUITE OUI_WPA2_CIPHER_WEP40 = rsn_suite(1), OUI_WPA2_CIPHER_WEP104 = rsn_suite(5);
constexpr SUITE OUI_WPA2_CIPHER_TKIP = rsn_suite(2), OUI_WPA2_CIPHER_CCMP128 = rsn_suite(4);
constexpr SUITE OUI_WPA2_CIPHER_CCMP256 = rsn_suite(10);
constexpr SUITE OUI_WPA2_CIPHER_GCMP128 = rsn_suite(8), OUI_WPA2_CIPHER_GCMP256 = rsn_suite(9);
constexpr SUITE OUI_PMF_BIP_CIPHER = rsn_suite(6); // cipher suite for group-addressed management frames

constexpr SUITE OUI_WPA2_AKM_8021X = rsn_suite(1), OUI_WPA2_AKM_PSK = rsn_suite(2);
constexpr SUITE OUI_WPA2_AKM_FT_8021X = rsn_suite(3), OUI_WPA2_AKM_FT_PSK = rsn_suite(4);
constexpr SUITE OUI_WPA2_AKM_8021X_SHA256 = rsn_suite(5), OUI_WPA2_AKM_PSK_SHA256 = rsn_suite(6);
constexpr SUITE OUI_WPA2_AKM_TDLS = rsn_suite(7);
constexpr SUITE OUI_WPA2_AKM_SAE_SHA256 = rsn_suite(8), OUI_WPA2_AKM_FT_SAE_SHA256 = rsn_suite(9);
constexpr SUITE OUI_WPA2_AKM_SUITEB_SHA256 = rsn_suite(11), OUI_WPA2_AKM_SUITEB_SHA384 = rsn_suite(12);
constexpr SUITE OUI_WPA2_AKM_FT_8021X_SHA384 = rsn_suite(13);

struct SUITE_BIT {
    SUITE suite;
    u32 bit;
};

// The order of kWpaCiphers and kRsnCiphers matters: if several group ciphers are configured, a BSS uses the first of
// them in the table.
constexpr SUITE_BIT kWpaCiphers[] = {
    {OUI_WPA_WEP40, CIPHER_WEP40},
    {OUI_WPA_WEP104, CIPHER_WEP104},
    {OUI_WPA_TKIP, CIPHER_TKIP},
    {OUI_WPA_CCMP, CIPHER_CCMP128},
};
constexpr SUITE_BIT kRsnCiphers[] = {
    {OUI_WPA2_CIPHER_WEP40, CIPHER_WEP40},     {OUI_WPA2_CIPHER_WEP104, CIPHER_WEP104},
    {OUI_WPA2_CIPHER_TKIP, CIPHER_TKIP},       {OUI_WPA2_CIPHER_CCMP128, CIPHER_CCMP128},
    {OUI_WPA2_CIPHER_CCMP256, CIPHER_CCMP256}, {OUI_WPA2_CIPHER_GCMP128, CIPHER_GCMP128},
    {OUI_WPA2_CIPHER_GCMP256, CIPHER_GCMP256},
};
constexpr SUITE_BIT kWpaAkms[] = {
    {OUI_WPA_8021X_AKM, AKM_WPA},
    {OUI_WPA_PSK_AKM, AKM_WPAPSK},
    {OUI_WPA_NONE_AKM, AKM_WPANONE},
};
constexpr SUITE_BIT kRsnAkms[] = {
    {OUI_WPA2_AKM_8021X, AKM_WPA2},
    {OUI_WPA2_AKM_PSK, AKM_WPA2PSK},
    {OUI_WPA2_AKM_8021X_SHA256, AKM_WPA2},
    {OUI_WPA2_AKM_PSK_SHA256, AKM_WPA2PSK},
    {OUI_WPA2_AKM_TDLS, AKM_TDLS},
    {OUI_WPA2_AKM_SAE_SHA256, AKM_SAE_SHA256},
    {OUI_WPA2_AKM_FT_SAE_SHA256, AKM_FT_SAE_SHA256},
    {OUI_WPA2_AKM_SUITEB_SHA256, AKM_SUITEB_SHA256},
    {OUI_WPA2_AKM_SUITEB_SHA384, AKM_SUITEB_SHA384},
    {OUI_WPA2_AKM_FT_8021X_SHA384, AKM_FT_8021X_SHA384},
};

constexpr u32 PAIRWISE_CIPHERS = ~u32(CIPHER_WEP); // with WPA, WEP can only be the group cipher

inline SUITE suite_at(const u8 *element) { return *reinterpret_cast<const SUITE *>(element); }

// Returns the first row whose bit is in "bits", or null.
inline const SUITE_BIT *find_first_matching_suite(std::span<const SUITE_BIT> table, u32 bits)
{
    for (const SUITE_BIT &row : table)
        if (row.bit & bits)
            return &row;
    return nullptr;
}
// Returns the bit of a suite, or 0 for an unknown suite.
inline u32 bit_of_suite(std::span<const SUITE_BIT> table, SUITE suite)
{
    for (const SUITE_BIT &row : table)
        if (row.suite == suite)
            return row.bit;
    return 0;
}
inline u32 bits_of_suites(std::span<const SUITE_BIT> table, const u8 *list, u32 count)
{
    u32 bits = 0;
    for (; count; count--, list += sizeof(SUITE))
        bits |= bit_of_suite(table, suite_at(list));
    return bits;
}
