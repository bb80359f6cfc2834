// The key hierarchy of WPA and WPA2: from a passphrase to the keys of a station and of a BSS.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

constexpr u32 LEN_PMK = 32, LEN_GTK = 32, LEN_NONCE = 32, LEN_PMKID = 16;
constexpr u32 LEN_PTK = 64;        // KCK 16, KEK 16, TK 16, the MIC keys of authenticator and supplicant 8 each
constexpr u32 LEN_PTK_SHA256 = 48; // without MIC keys
constexpr u32 PTK_KEK = 16, PTK_TK = 32;

// Both write exactly out_len bytes.
void PRF(const u8 *key, u32 key_len, const char *label, u32 label_len, const u8 *data, u32 data_len, u8 *out,
         u32 out_len);
void KDF(const u8 *key, u32 key_len, const char *label, u32 label_len, const u8 *context, u32 context_len, u8 *out,
         u32 out_len);

// Either side may be the authenticator: the result is the same.
void WpaDerivePTK(const u8 *pmk, const u8 *anonce, const u8 *aa, const u8 *snonce, const u8 *sa, u8 *ptk, u32 len);
void PMF_DerivePTK(const u8 *pmk, const u8 *anonce, const u8 *aa, const u8 *snonce, const u8 *sa, u8 *ptk, u32 len);
void WpaDeriveGTK(const u8 *gmk, const u8 *gnonce, const u8 *aa, u8 *gtk, u32 len);

void GenRandom(VSMP_ADAPTER *, const u8 *mac, u8 *out); // a nonce, or a group master key

int WPAPasswordHash(const char *passphrase, const u8 *ssid, u32 ssid_len, u8 *pmk); // 0: too long
// A passphrase of 8 to 63 characters, or the PMK itself as 64 hexadecimal digits. FALSE: it is neither, and the PMK
// stays as it was.
int SetWPAPSKKey(VSMP_ADAPTER *, const char *text, u32 len, const u8 *ssid, u32 ssid_len, u8 *pmk);
