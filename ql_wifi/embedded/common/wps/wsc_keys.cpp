#include "ql_wifi/embedded/common/wps/wsc_keys.h"

#include "ql_wifi/embedded/common/wps/big_integer.h"
#include "ql_wifi/embedded/security/crypto/crypt_hash.h"
#include "ql_wifi/embedded/security/random_byte.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"

#include <algorithm>

static constexpr u8 WPS_DH_G_VALUE[] = {2};

// --- Diffie-Hellman keys ---------------------------------------------------------------------------------------------
namespace {

struct DH_LOG_LINES {
    const char *no_base, *no_modulus, *no_private, *no_room, *even;
};

bool has_valid_dh_input(const DH_LOG_LINES &log, std::span<const u8> base, std::span<const u8> p,
                        std::span<const u8> private_value, u32 room)
{
    const struct {
        const char *line;
        std::span<const u8> value;
    } needed[] = {{log.no_base, base}, {log.no_modulus, p}, {log.no_private, private_value}};
    for (const auto &input : needed)
        if (input.value.empty()) {
            LOG(LOG_SEC, LOG_ERROR, input.line, 0);
            return false;
        }
    if (room < p.size()) {
        LOG(LOG_SEC, LOG_ERROR, log.no_room, room, u32(p.size()));
        return false;
    }
    if (!(p.back() & 1))
        LOG(LOG_SEC, LOG_ERROR, log.even);
    return p.back() & 1;
}

// These numbers are on the heap, because a kernel stack has only 8 KB.
struct DH_NUMBERS {
    BIG_INTEGER base, modulus, exponent, result;
};

bool compute_dh_power(VSMP_ADAPTER *pAd, std::span<const u8> base, std::span<const u8> p,
                      std::span<const u8> private_value, u8 *out, u32 *len)
{
    DH_NUMBERS *n = os_alloc_zeroed<DH_NUMBERS>(pAd);
    if (!n) {
        LOG(LOG_SEC, LOG_ERROR, "%s():Alloc memory failed\n", __func__);
        return false;
    }
    const bool done = BigInteger_Bin2BI(base, &n->base) && BigInteger_Bin2BI(p, &n->modulus) &&
                      BigInteger_Bin2BI(private_value, &n->exponent) &&
                      BigInteger_Montgomery_ExpMod(pAd, n->base, n->exponent, n->modulus, &n->result);
    if (done)
        BigInteger_BI2Bin(n->result, out, len);
    os_zero_mem(n, sizeof *n);
    os_free_mem(n);
    return done;
}

void pad_with_zeros(const char *caller, u8 (&number)[WSC_PUBLIC_KEY_LEN], u32 len) // adds leading zeros
{
    if (len == sizeof number)
        return;
    LOG(LOG_SEC, LOG_TRACE, "%s: Do zero padding!\n", caller);
    os_move_mem(number + sizeof number - len, number, len);
    os_zero_mem(number, sizeof number - len);
}

} // namespace

bool DH_PublicKey_Generate(VSMP_ADAPTER *pAd, std::span<const u8> g, std::span<const u8> p,
                           std::span<const u8> private_value, u8 *out, u32 *len)
{
    static constexpr DH_LOG_LINES log{
        "DH_PublicKey_Generate: G length is (%d)\n", "DH_PublicKey_Generate: P length is (%d)\n",
        "DH_PublicKey_Generate: private key length is (%d)\n",
        "DH_PublicKey_Generate: public key length(%d) must be large or equal than P length(%d)\n",
        "DH_PublicKey_Generate: P value must be odd\n"};
    return has_valid_dh_input(log, g, p, private_value, *len) && compute_dh_power(pAd, g, p, private_value, out, len);
}

// False: the peer's public key is 0 or 1, or at least the modulus - 1. With such a key, an attacker would know the
// shared secret, because all powers of 0, 1 and the modulus - 1 are known.
static bool is_valid_dh_public_key(std::span<const u8> peer, std::span<const u8> p)
{
    while (peer.size() > 1 && peer[0] == 0)
        peer = peer.subspan(1);
    if (peer.size() != p.size())
        return peer.size() < p.size() && (peer.size() > 1 || peer[0] > 1);
    // The modulus is odd, so the modulus - 1 differs from it only in the last byte.
    const int order = os_cmp_mem(peer.data(), p.data(), u32(p.size() - 1));
    return order < 0 || (order == 0 && peer.back() < p.back() - 1);
}

bool DH_SecretKey_Generate(VSMP_ADAPTER *pAd, std::span<const u8> peer, std::span<const u8> p,
                           std::span<const u8> private_value, u8 *out, u32 *len)
{
    static constexpr DH_LOG_LINES log{
        "DH_SecretKey_Generate: public key length is (%d)\n", "DH_SecretKey_Generate: P length is (%d)\n",
        "DH_SecretKey_Generate: private key length is (%d)\n",
        "DH_SecretKey_Generate: secret key length(%d) must be large or equal than P length(%d)\n",
        "DH_SecretKey_Generate: P value must be odd\n"};
    return has_valid_dh_input(log, peer, p, private_value, *len) && is_valid_dh_public_key(peer, p) &&
           compute_dh_power(pAd, peer, p, private_value, out, len);
}

bool make_dh_key_pair(VSMP_ADAPTER *pAd, WSC_REG_DATA *data, u8 (&public_key)[WSC_PUBLIC_KEY_LEN])
{
    for (u8 &byte : data->DhRandom)
        byte = RandomByte(pAd);
    u32 len = sizeof public_key;
    if (!DH_PublicKey_Generate(pAd, WPS_DH_G_VALUE, WPS_DH_P_VALUE, data->DhRandom, public_key, &len))
        return false;
    pad_with_zeros(__func__, public_key, len);
    return true;
}

bool make_shared_secret(VSMP_ADAPTER *pAd, WSC_REG_DATA *data, const u8 (&peer_key)[WSC_PUBLIC_KEY_LEN])
{
    u32 len = sizeof data->SecretKey;
    if (!DH_SecretKey_Generate(pAd, peer_key, WPS_DH_P_VALUE, data->DhRandom, data->SecretKey, &len))
        return false;
    pad_with_zeros(__func__, data->SecretKey, len);
    return true;
}

// --- session keys and keys from the PIN ------------------------------------------------------------------------------
void derive_session_keys(WSC_REG_DATA *data, const u8 *enrollee_mac)
{
    static constexpr char label[] = "Wi-Fi Easy and Secure Key Derivation";
    struct {
        u8 enrollee_nonce[WSC_NONCE_LEN], mac[ADDR_LEN], registrar_nonce[WSC_NONCE_LEN];
    } seed;
    os_move_mem(seed.enrollee_nonce, data->EnrolleeNonce, sizeof seed.enrollee_nonce);
    os_move_mem(seed.mac, enrollee_mac, sizeof seed.mac);
    os_move_mem(seed.registrar_nonce, data->RegistrarNonce, sizeof seed.registrar_nonce);

    u8 secret[SHA256_DIGEST_SIZE], kdk[SHA256_DIGEST_SIZE];
    VS_SHA256(data->SecretKey, sizeof data->SecretKey, secret);
    VS_HMAC_SHA256(secret, sizeof secret, &seed, sizeof seed, kdk, sizeof kdk);

    u8 keys[80];
    WscDeriveKey(kdk, {label, sizeof label - 1}, keys, 8 * sizeof keys);
    os_move_mem(data->AuthKey, keys, 32);
    os_move_mem(data->KeyWrapKey, keys + 32, 16);
    os_move_mem(data->Emsk, keys + 48, 32);
    for (std::span<u8> key : {std::span<u8>{secret}, std::span<u8>{kdk}, std::span<u8>{keys}})
        os_zero_mem(key.data(), u32(key.size()));
}

void WscDeriveKey(std::span<const u8> key, std::span<const char> label, u8 (&out)[80], u32 bits)
{
    constexpr u32 rounds_max = 4;
    const u32 rounds = std::min((bits / 8 + SHA256_DIGEST_SIZE - 1) / SHA256_DIGEST_SIZE, rounds_max);
    u8 result[rounds_max * SHA256_DIGEST_SIZE];
    os_zero_mem(result, sizeof result);
    HMAC_KEY<SHA256_CTX> hmac;
    init_hmac(&hmac, key.data(), u32(key.size()));
    const be32 length{bits};
    for (u32 i = 0; i < rounds; i++) {
        const be32 round{i + 1};
        SHA256_CTX message = hmac.inner;
        VS_SHA256_Append(&message, &round, sizeof round);
        VS_SHA256_Append(&message, label.data(), u32(label.size()));
        VS_SHA256_Append(&message, &length, sizeof length);
        finish_hmac(hmac, &message, result + i * SHA256_DIGEST_SIZE);
    }
    os_move_mem(out, result, sizeof out);
}

void WscGenPSK1(const WSC_REG_DATA &data, u8 (&psk)[16])
{
    VS_HMAC_SHA256(data.AuthKey, sizeof data.AuthKey, data.PIN, data.PinLen / 2, psk, sizeof psk);
}

void WscGenPSK2(const WSC_REG_DATA &data, u8 (&psk)[16])
{
    const u32 half = data.PinLen / 2;
    VS_HMAC_SHA256(data.AuthKey, sizeof data.AuthKey, data.PIN + half, half, psk, sizeof psk);
}
