#include "ql_wifi/embedded/security/wpa/wpa_keys.h"

#include "ql_wifi/embedded/security/crypto/crypt_hash.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/random.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/adapter_flags.h"

#include <algorithm>
#include <cstring>

void PRF(const u8 *key, u32 key_len, const char *label, u32 label_len, const u8 *data, u32 data_len, u8 *out,
         u32 out_len)
{
    HMAC_KEY<SHA1_CTX> hmac;
    init_hmac(&hmac, key, key_len);
    for (u8 counter = 0; out_len; counter++) {
        constexpr u8 separator = 0;
        u8 block[SHA1_DIGEST_SIZE];
        SHA1_CTX message = hmac.inner;
        VS_SHA1_Append(&message, label, label_len);
        VS_SHA1_Append(&message, &separator, 1);
        VS_SHA1_Append(&message, data, data_len);
        VS_SHA1_Append(&message, &counter, 1);
        finish_hmac(hmac, &message, block);

        const u32 piece = std::min<u32>(out_len, sizeof block);
        os_move_mem(out, block, piece);
        out += piece;
        out_len -= piece;
    }
}

void KDF(const u8 *key, u32 key_len, const char *label, u32 label_len, const u8 *context, u32 context_len, u8 *out,
         u32 out_len)
{
    const le16 bits = u16(out_len * 8);
    HMAC_KEY<SHA256_CTX> hmac;
    init_hmac(&hmac, key, key_len);
    for (u16 counter = 1; out_len; counter++) {
        const le16 number = counter;
        u8 block[SHA256_DIGEST_SIZE];
        SHA256_CTX message = hmac.inner;
        VS_SHA256_Append(&message, &number, sizeof number);
        VS_SHA256_Append(&message, label, label_len);
        VS_SHA256_Append(&message, context, context_len);
        VS_SHA256_Append(&message, &bits, sizeof bits);
        finish_hmac(hmac, &message, block);

        const u32 piece = std::min<u32>(out_len, sizeof block);
        os_move_mem(out, block, piece);
        out += piece;
        out_len -= piece;
    }
}

constexpr char kPairwiseLabel[] = "Pairwise key expansion", kGroupLabel[] = "Group key expansion";

struct PairwiseSeed {
    u8 low_addr[ADDR_LEN], high_addr[ADDR_LEN];
    u8 low_nonce[LEN_NONCE], high_nonce[LEN_NONCE];
};
WIRE_SIZE(PairwiseSeed, 76);

template <u32 N>
static void copy_lower_and_higher(const u8 *a, const u8 *b, u8 (&low)[N], u8 (&high)[N])
{
    if (os_cmp_mem(a, b, N) > 0)
        std::swap(a, b);
    os_move_mem(low, a, N);
    os_move_mem(high, b, N);
}

static PairwiseSeed make_ptk_seed(const u8 *anonce, const u8 *aa, const u8 *snonce, const u8 *sa)
{
    PairwiseSeed seed;
    copy_lower_and_higher(aa, sa, seed.low_addr, seed.high_addr);
    copy_lower_and_higher(anonce, snonce, seed.low_nonce, seed.high_nonce);
    return seed;
}

void WpaDerivePTK(const u8 *pmk, const u8 *anonce, const u8 *aa, const u8 *snonce, const u8 *sa, u8 *ptk, u32 len)
{
    const PairwiseSeed seed = make_ptk_seed(anonce, aa, snonce, sa);
    PRF(pmk, LEN_PMK, kPairwiseLabel, sizeof kPairwiseLabel - 1, seed.low_addr, sizeof seed, ptk, len);
}

void PMF_DerivePTK(const u8 *pmk, const u8 *anonce, const u8 *aa, const u8 *snonce, const u8 *sa, u8 *ptk, u32 len)
{
    const PairwiseSeed seed = make_ptk_seed(anonce, aa, snonce, sa);
    KDF(pmk, LEN_PMK, kPairwiseLabel, sizeof kPairwiseLabel - 1, seed.low_addr, sizeof seed, ptk, len);
}

void WpaDeriveGTK(const u8 *gmk, const u8 *gnonce, const u8 *aa, u8 *gtk, u32 len)
{
    u8 seed[ADDR_LEN + LEN_NONCE];
    os_move_mem(seed, aa, ADDR_LEN);
    os_move_mem(seed + ADDR_LEN, gnonce, LEN_NONCE);
    PRF(gmk, LEN_PMK, kGroupLabel, sizeof kGroupLabel - 1, seed, sizeof seed, gtk, len);
}

void GenRandom(VSMP_ADAPTER *, const u8 *, u8 *out) { os_random_bytes(out, LEN_NONCE); }

bool WPAPasswordHash(const char *passphrase, const u8 *ssid, u32 ssid_len, u8 *pmk)
{
    constexpr u32 ROUNDS = 4096;
    const u32 len = u32(std::strlen(passphrase));
    if (len >= 64 || ssid_len > SSID_LEN_MAX)
        return false;

    HMAC_KEY<SHA1_CTX> hmac;
    init_hmac(&hmac, passphrase, len);
    for (u32 done = 0, number = 1; done < LEN_PMK; done += SHA1_DIGEST_SIZE, number++) {
        const be32 index = number;
        u8 round[SHA1_DIGEST_SIZE], sum[SHA1_DIGEST_SIZE];
        SHA1_CTX message = hmac.inner;
        VS_SHA1_Append(&message, ssid, ssid_len);
        VS_SHA1_Append(&message, &index, sizeof index);
        finish_hmac(hmac, &message, round);
        os_move_mem(sum, round, sizeof sum);
        for (u32 i = 1; i < ROUNDS; i++) {
            message = hmac.inner;
            VS_SHA1_Append(&message, round, sizeof round);
            finish_hmac(hmac, &message, round);
            for (u32 k = 0; k < sizeof sum; k++)
                sum[k] ^= round[k];
        }
        os_move_mem(pmk + done, sum, std::min<u32>(LEN_PMK - done, sizeof sum));
    }
    return true;
}

bool SetWPAPSKKey(VSMP_ADAPTER *, const char *text, u32 len, const u8 *ssid, u32 ssid_len, u8 *pmk)
{
    constexpr u32 SHORTEST = 8, DIGITS = 2 * LEN_PMK;
    if (len < SHORTEST || len > DIGITS) {
        LOG(LOG_CFG, LOG_ERROR, "WPAPSK: %d characters are no key, it has to have %d to %d\n", len, SHORTEST, DIGITS);
        return false;
    }
    if (len < DIGITS) {
        char passphrase[DIGITS] = {};
        os_move_mem(passphrase, text, len);
        return WPAPasswordHash(passphrase, ssid, ssid_len, pmk);
    }
    if (!starts_with_hex_digits(text, DIGITS)) {
        LOG(LOG_CFG, LOG_ERROR, "WPAPSK: %d characters have to be hexadecimal digits\n", DIGITS);
        return false;
    }
    AtoH(text, pmk, LEN_PMK);
    return true;
}
