// The key hierarchy of WPA and WPA2: from a passphrase to the keys of a station and of a BSS.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

constexpr u32 LEN_PMK = 32, LEN_GTK = 32, LEN_NONCE = 32, LEN_PMKID = 16;
constexpr u32 LEN_PTK = 64; // KCK, KEK and TK of 16 bytes each, and two MIC keys of 8 bytes: authenticator, supplicant
constexpr u32 LEN_PTK_SHA256 = 48; // KCK, KEK and TK, without MIC keys
constexpr u32 PTK_KEK = 16, PTK_TK = 32;

// PRF() and KDF() expand a key to exactly out_len bytes. PRF() uses HMAC-SHA1, and KDF() uses HMAC-SHA256.
void PRF(const u8 *key, u32 key_len, const char *label, u32 label_len, const u8 *data, u32 data_len, u8 *out,
         u32 out_len);
void KDF(const u8 *key, u32 key_len, const char *label, u32 label_len, const u8 *context, u32 context_len, u8 *out,
         u32 out_len);

// WpaDerivePTK() uses PRF(), and PMF_DerivePTK() uses KDF(), for AKMs with SHA-256. The order of the two addresses and
// the order of the two nonces do not matter.
void WpaDerivePTK(const u8 *pmk, const u8 *anonce, const u8 *aa, const u8 *snonce, const u8 *sa, u8 *ptk, u32 len);
void PMF_DerivePTK(const u8 *pmk, const u8 *anonce, const u8 *aa, const u8 *snonce, const u8 *sa, u8 *ptk, u32 len);
void WpaDeriveGTK(const u8 *gmk, const u8 *gnonce, const u8 *aa, u8 *gtk, u32 len);

// Writes 32 random bytes, for a nonce or a group master key. "mac" is ignored.
void GenRandom(VSMP_ADAPTER *, const u8 *mac, u8 *out);

// Calculates the PMK from a passphrase. False: the passphrase or the SSID is too long.
bool WPAPasswordHash(const char *passphrase, const u8 *ssid, u32 ssid_len, u8 *pmk);
// Converts a passphrase of 8 to 63 characters to a PMK, or reads the PMK itself from 64 hexadecimal digits. False: the
// text is neither, and the PMK is unchanged.
bool SetWPAPSKKey(VSMP_ADAPTER *, const char *text, u32 len, const u8 *ssid, u32 ssid_len, u8 *pmk);
