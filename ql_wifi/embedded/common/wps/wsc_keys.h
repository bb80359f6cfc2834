// What both sides of an exchange compute: a shared secret, and the keys that follow from it and the PIN.
#pragma once

#include "ql_wifi/records/wsc.h"

#include <span>

struct VSMP_ADAPTER;

// Numbers are in network order. "len" is the room for the result, and then its length without leading zeros. FALSE:
// nothing was computed.
[[nodiscard]] int DH_PublicKey_Generate(VSMP_ADAPTER *, std::span<const u8> g, std::span<const u8> p,
                                        std::span<const u8> private_value, u8 *out, u32 *len);
[[nodiscard]] int DH_SecretKey_Generate(VSMP_ADAPTER *, std::span<const u8> peer, std::span<const u8> p,
                                        std::span<const u8> private_value, u8 *out, u32 *len);

// A new private value, and the public key that belongs to it.
[[nodiscard]] int make_dh_key_pair(VSMP_ADAPTER *, WSC_REG_DATA *, u8 (&public_key)[WSC_PUBLIC_KEY_LEN]);
[[nodiscard]] int make_shared_secret(VSMP_ADAPTER *, WSC_REG_DATA *, const u8 (&peer_key)[WSC_PUBLIC_KEY_LEN]);
// AuthKey, KeyWrapKey and Emsk, from the secret, both nonces and the enrollee's address.
void derive_session_keys(WSC_REG_DATA *, const u8 *enrollee_mac);

int WscDeriveKey(std::span<const u8> key, std::span<const char> label, u8 (&out)[80], u32 bits); // always 0
void WscGenPSK1(const WSC_REG_DATA &, u8 (&psk)[16]);                                            // of half the PIN
void WscGenPSK2(const WSC_REG_DATA &, u8 (&psk)[16]);                                            // of the other half
