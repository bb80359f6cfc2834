// What both sides of an exchange compute: a shared secret, and the keys that follow from it and the PIN.
#pragma once

#include "ql_wifi/records/wsc.h"

#include <span>

struct VSMP_ADAPTER;

extern const u8 WPS_DH_P_VALUE[WSC_PUBLIC_KEY_LEN];
extern const u8 WPS_DH_G_VALUE[1];

// Numbers in network order. The result is as long as it is; "len" is the room on the way in. FALSE: refused, and
// nothing was computed. Only the task of protected setup may call them.
[[nodiscard]] int DH_PublicKey_Generate(std::span<const u8> g, std::span<const u8> p, std::span<const u8> private_value,
                                        u8 *out, u32 *len);
[[nodiscard]] int DH_SecretKey_Generate(std::span<const u8> peer, std::span<const u8> p,
                                        std::span<const u8> private_value, u8 *out, u32 *len);

[[nodiscard]] int make_key_pair(VSMP_ADAPTER *, WSC_REG_DATA *, u8 (&public_key)[WSC_PUBLIC_KEY_LEN]);
// Session keys of the exchange whose nonces, address and peer's public key these are.
[[nodiscard]] int derive_session_keys(WSC_REG_DATA *, const u8 (&peer_key)[WSC_PUBLIC_KEY_LEN], const u8 *enrollee_mac);

int WscDeriveKey(std::span<const u8> key, std::span<const u8> label, u8 (&out)[80], u32 bits); // 0
void WscGenPSK1(VSMP_ADAPTER *, WSC_CTRL *, u8 (&out)[32]); // of the first half of the PIN
void WscGenPSK2(VSMP_ADAPTER *, WSC_CTRL *, u8 (&out)[32]); // of the other one
