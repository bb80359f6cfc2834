// Security settings of an interface: modes and ciphers by keyword, WEP keys and passphrases, and the commands that set
// them.
#pragma once

#include "ql_wifi/records/netdev.h"

struct SEC_CONFIG;
struct SEC_WEP_KEY;

// By keyword, whatever its case and the blanks around it. False: it is none, and nothing has changed.
bool SetWdevAuthMode(SEC_CONFIG *, const char *text);
bool SetWdevEncrypMode(SEC_CONFIG *, const char *text);
bool parse_auth_mode(const char *text, u32 *auth_mode); // into a field of the caller's choice, such as NextAuthMode
bool parse_cipher(const char *text, u32 *cipher);
bool is_mixed_cipher_none(const char *text); // as "WpaMixPairCipher": it takes no cipher away

// What an interface is to use; a BSS that runs, or a link that is up, may still use another.
u32 auth_mode_for_next_start(const SEC_CONFIG &);
u32 cipher_for_next_start(const SEC_CONFIG &);
void apply_next_auth_mode_and_cipher(SEC_CONFIG *); // the configured ones come into force
const SEC_WEP_KEY &wep_key_for_next_start(const SEC_CONFIG &, u32 idx);
u8 wep_key_id_for_next_start(const SEC_CONFIG &);
void apply_next_wep_keys(SEC_CONFIG *); // the configured ones come into force

const char *GetAuthModeStr(u32 auth_mode); // AKM_*
const char *GetEncryModeStr(u32 cipher);   // CIPHER_*

// The numbers of the query and set information codes.
u32 SecAuthModeOldToNew(u32 old_mode);
u32 SecEncryModeOldToNew(u32 old_mode);
u32 SecAuthModeNewToOld(u32 auth_mode);

// 5, 13 or 16 characters, or twice as many hexadecimal digits. "len" 0: the text's own. FALSE: no key.
int ParseWebKey(SEC_CONFIG *, const char *text, u8 key_idx, u8 len);

constexpr u32 PASSPHRASE_LEN_MIN = 8, PASSPHRASE_LEN_MAX = 64;
bool is_passphrase_psk_or_empty(const char *text, std::size_t len); // or none at all
int Set_SecWPAPSK_Proc(VSMP_ADAPTER *, char *passphrase); // of the request's interface, its protected setup too
int Set_SecAuthMode_Proc(VSMP_ADAPTER *, char *keyword);  // a BSS that runs takes it up when it starts anew
int Set_SecEncrypType_Proc(VSMP_ADAPTER *, char *keyword);
bool store_or_clear_passphrase(SEC_CONFIG *, const char *text); // false: too long, and there is none now
