// Security settings of an interface: modes and ciphers by keyword, WEP keys and passphrases, and the commands that set
// them.
#pragma once

#include "ql_wifi/records/netdev.h"

struct SEC_CONFIG;
struct SEC_WEP_KEY;

// These four functions store the mode or cipher that a keyword stands for. Upper and lower case and blanks around the
// keyword make no difference. False: the text is no such keyword, and nothing has changed.
bool SetWdevAuthMode(SEC_CONFIG *, const char *text);
bool SetWdevEncrypMode(SEC_CONFIG *, const char *text);
bool parse_auth_mode(const char *text, u32 *auth_mode); // stores AKM_* in *auth_mode
bool parse_cipher(const char *text, u32 *cipher);
// True: the text is "NONE". The setting "WpaMixPairCipher" ignores this value, so "NONE" does not switch encryption
// off.
bool is_mixed_cipher_none(const char *text);

// The ..._for_next_start() functions return settings that an interface uses after its next start. A running BSS or an
// associated link may still use other settings.
u32 auth_mode_for_next_start(const SEC_CONFIG &);
u32 cipher_for_next_start(const SEC_CONFIG &);
void apply_next_auth_mode_and_cipher(SEC_CONFIG *); // puts the configured mode and cipher in use
const SEC_WEP_KEY &wep_key_for_next_start(const SEC_CONFIG &, u32 idx);
u8 wep_key_id_for_next_start(const SEC_CONFIG &);
void apply_next_wep_keys(SEC_CONFIG *); // puts the configured WEP keys in use

const char *GetAuthModeStr(u32 auth_mode); // AKM_*
const char *GetEncryModeStr(u32 cipher);   // CIPHER_*

// These functions convert authentication modes and ciphers between the numbers in ioctls ("old") and AKM_* or CIPHER_*
// ("new").
u32 SecAuthModeOldToNew(u32 old_mode_number);
u32 SecEncryModeOldToNew(u32 old_mode_number);
u32 SecAuthModeNewToOld(u32 auth_mode);

// Stores a WEP key: 5, 13 or 16 characters, or twice as many hexadecimal digits. len: the length of the text, or 0 to
// count it. False: the text is not such a key.
bool ParseWebKey(SEC_CONFIG *, const char *text, u8 key_idx, u8 len);

constexpr u32 PASSPHRASE_LEN_MIN = 8, PASSPHRASE_LEN_MAX = 64;
bool is_passphrase_psk_or_empty(const char *text, std::size_t len);
// Stores a passphrase. A running BSS and its WPS use the passphrase after the next start.
bool Set_SecWPAPSK_Proc(VSMP_ADAPTER *, char *passphrase);
bool Set_SecAuthMode_Proc(VSMP_ADAPTER *, char *keyword); // a running BSS uses the new mode after its next start
bool Set_SecEncrypType_Proc(VSMP_ADAPTER *, char *keyword);
// Stores a passphrase; an empty text deletes it. False: the text is too long, and the passphrase is now empty.
bool store_or_clear_passphrase(SEC_CONFIG *, const char *text);
