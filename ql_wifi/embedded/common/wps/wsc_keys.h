// Keys of a WPS exchange. Enrollee and registrar compute the same Diffie-Hellman secret, and derive the session keys
// from it. They derive two more keys from the halves of the PIN.
#pragma once

#include "ql_wifi/records/wsc.h"

#include <span>

struct VSMP_ADAPTER;

// These functions compute a Diffie-Hellman public key, or the shared secret. Numbers are in network byte order. Before
// the call, *len is the size of "out". After the call, *len is the length of the result without leading zeros. False:
// nothing was computed.
[[nodiscard]] bool DH_PublicKey_Generate(VSMP_ADAPTER *, std::span<const u8> g, std::span<const u8> p,
                                         std::span<const u8> private_value, u8 *out, u32 *len);
[[nodiscard]] bool DH_SecretKey_Generate(VSMP_ADAPTER *, std::span<const u8> peer, std::span<const u8> p,
                                         std::span<const u8> private_value, u8 *out, u32 *len);

// Generates a private value (DhRandom) and its public key.
[[nodiscard]] bool make_dh_key_pair(VSMP_ADAPTER *, WSC_REG_DATA *, u8 (&public_key)[WSC_PUBLIC_KEY_LEN]);
[[nodiscard]] bool make_shared_secret(VSMP_ADAPTER *, WSC_REG_DATA *, const u8 (&peer_key)[WSC_PUBLIC_KEY_LEN]);
// Derives AuthKey, KeyWrapKey and Emsk from the shared secret, both nonces and the enrollee's MAC address.
void derive_session_keys(WSC_REG_DATA *, const u8 *enrollee_mac);

// Derives key material from a key and a label. "bits" is the length of the key material.
void WscDeriveKey(std::span<const u8> key, std::span<const char> label, u8 (&out)[80], u32 bits);
void WscGenPSK1(const WSC_REG_DATA &, u8 (&psk)[16]); // derives PSK1 from the first half of the PIN
void WscGenPSK2(const WSC_REG_DATA &, u8 (&psk)[16]); // derives PSK2 from the second half of the PIN
