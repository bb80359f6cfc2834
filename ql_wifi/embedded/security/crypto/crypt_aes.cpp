#include "ql_wifi/embedded/security/crypto/crypt_aes.h"

#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"

#include <algorithm>

using Block = u8[AES_BLOCK_SIZE];

static constexpr u8 xtime(u8 a) { return u8(a << 1 ^ (a & 0x80 ? 0x1B : 0)); }

struct Boxes {
    u8 forward[256], inverse[256];
};

// The S-box and its inverse. The loop multiplies p by 3 in GF(2^8), so that p has each value except 0 once. q is always
// the multiplicative inverse of p.
static constexpr Boxes kBoxes = [] {
    Boxes box{};
    u8 p = 1, q = 1;
    do {
        p ^= xtime(p);
        q ^= u8(q << 1);
        q ^= u8(q << 2);
        q ^= u8(q << 4);
        q ^= q & 0x80 ? 0x09 : 0;
        box.forward[p] = u8(q ^ std::rotl(q, 1) ^ std::rotl(q, 2) ^ std::rotl(q, 3) ^ std::rotl(q, 4) ^ 0x63);
    } while (p != 1);
    box.forward[0] = 0x63;
    for (u32 i = 0; i < 256; i++)
        box.inverse[box.forward[i]] = u8(i);
    return box;
}();

void VS_AES_KeyExpansion(const u8 *key, u32 key_len, AES_KEY *aes)
{
    u8 *const words = aes->Round[0];
    aes->Rounds = key_len / 4 + 6;
    os_move_mem(words, key, key_len);

    u8 constant = 1;
    for (u32 at = key_len; at < (aes->Rounds + 1) * AES_BLOCK_SIZE; at += 4) {
        u8 word[4];
        os_move_mem(word, words + at - 4, sizeof word);
        if (at % key_len == 0) {
            std::rotate(word, word + 1, word + 4);
            for (u8 &byte : word)
                byte = kBoxes.forward[byte];
            word[0] ^= constant;
            constant = xtime(constant);
        } else if (key_len == 32 && at % key_len == 16) {
            for (u8 &byte : word)
                byte = kBoxes.forward[byte];
        }
        for (u32 i = 0; i < 4; i++)
            words[at + i] = words[at + i - key_len] ^ word[i];
    }
}

static void xor_block(Block &to, const u8 *other)
{
    for (u32 i = 0; i < AES_BLOCK_SIZE; i++)
        to[i] ^= other[i];
}

static void mix_columns(Block &state)
{
    for (u8 *c = state; c < state + AES_BLOCK_SIZE; c += 4) {
        const u8 first = c[0], all = c[0] ^ c[1] ^ c[2] ^ c[3];
        for (u32 i = 0; i < 4; i++)
            c[i] ^= all ^ xtime(c[i] ^ (i < 3 ? c[i + 1] : first));
    }
}

static void invert_mix_columns(Block &state)
{
    for (u8 *c = state; c < state + AES_BLOCK_SIZE; c += 4) {
        const u8 even = xtime(xtime(c[0] ^ c[2])), odd = xtime(xtime(c[1] ^ c[3]));
        c[0] ^= even;
        c[1] ^= odd;
        c[2] ^= even;
        c[3] ^= odd;
    }
    mix_columns(state);
}

static void encrypt_aes_block(const AES_KEY &aes, Block &state)
{
    xor_block(state, aes.Round[0]);
    for (u32 round = 1; round <= aes.Rounds; round++) {
        Block next;
        for (u32 i = 0; i < AES_BLOCK_SIZE; i++) // ShiftRows: row r moves r columns to the left
            next[i] = kBoxes.forward[state[(i + 4 * (i % 4)) % AES_BLOCK_SIZE]];
        if (round < aes.Rounds)
            mix_columns(next);
        xor_block(next, aes.Round[round]);
        os_move_mem(state, next, sizeof next);
    }
}

static void decrypt_aes_block(const AES_KEY &aes, Block &state)
{
    for (u32 round = aes.Rounds; round > 0; round--) {
        xor_block(state, aes.Round[round]);
        if (round < aes.Rounds)
            invert_mix_columns(state);
        Block next;
        for (u32 i = 0; i < AES_BLOCK_SIZE; i++)
            next[(i + 4 * (i % 4)) % AES_BLOCK_SIZE] = kBoxes.inverse[state[i]];
        os_move_mem(state, next, sizeof next);
    }
    xor_block(state, aes.Round[0]);
}

// False: the key length is not valid for AES.
static bool expand_aes_key(const char *caller, const u8 *key, u32 key_len, AES_KEY *aes)
{
    if (key_len != 16 && key_len != 24 && key_len != 32) {
        LOG(LOG_SEC, LOG_ERROR, "%s: key length is %d bytes, it must be %d, %d, or %d bytes(128, 192, or 256 bits).\n",
            caller, key_len, 16, 24, 32);
        return false;
    }
    VS_AES_KeyExpansion(key, key_len, aes);
    return true;
}

static bool expand_128_bit_key(const char *caller, const u8 *key, u32 key_len, AES_KEY *aes)
{
    if (key_len != 16) {
        LOG(LOG_SEC, LOG_ERROR, "%s: key length is %d bytes, it must be %d bytes(128 bits).\n", caller, key_len, 16);
        return false;
    }
    VS_AES_KeyExpansion(key, key_len, aes);
    return true;
}

static void log_invalid_block_length(const char *caller, const char *which, u32 len)
{
    LOG(LOG_SEC, LOG_ERROR, "%s: %s block size is %d bytes, it must be %d bytes(128 bits).\n", caller, which, len,
        AES_BLOCK_SIZE);
}

void VS_AES_Encrypt(const u8 *plain, u32 len, const u8 *key, u32 key_len, u8 *cipher, u32 *cipher_len)
{
    AES_KEY aes;
    if (len != AES_BLOCK_SIZE)
        return log_invalid_block_length(__func__, "plain", len);
    if (!expand_aes_key(__func__, key, key_len, &aes))
        return;
    if (*cipher_len < AES_BLOCK_SIZE)
        return log_invalid_block_length(__func__, "cipher", *cipher_len);

    Block state;
    os_move_mem(state, plain, sizeof state);
    encrypt_aes_block(aes, state);
    os_move_mem(cipher, state, sizeof state);
    *cipher_len = AES_BLOCK_SIZE;
}

void VS_AES_Decrypt(const u8 *cipher, u32 len, const u8 *key, u32 key_len, u8 *plain, u32 *plain_len)
{
    AES_KEY aes;
    if (*plain_len < AES_BLOCK_SIZE)
        return log_invalid_block_length(__func__, "plain", *plain_len);
    if (!expand_aes_key(__func__, key, key_len, &aes))
        return;
    if (len != AES_BLOCK_SIZE)
        return log_invalid_block_length(__func__, "cipher", len);

    Block state;
    os_move_mem(state, cipher, sizeof state);
    decrypt_aes_block(aes, state);
    os_move_mem(plain, state, sizeof state);
    *plain_len = AES_BLOCK_SIZE;
}

// --- CBC ---------------------------------------------------------------------------------------------------

static bool is_valid_iv_length(const char *caller, u32 iv_len)
{
    if (iv_len == AES_BLOCK_SIZE)
        return true;
    LOG(LOG_SEC, LOG_ERROR, "%s: IV length is %d bytes, it must be %d bytes(128bits).\n", caller, iv_len,
        AES_BLOCK_SIZE);
    return false;
}

void AES_CBC_Encrypt(const u8 *plain, u32 len, const u8 *key, u32 key_len, const u8 *iv, u32 iv_len, u8 *cipher,
                     u32 *cipher_len)
{
    const u32 padding = AES_BLOCK_SIZE - len % AES_BLOCK_SIZE;
    AES_KEY aes;
    if (*cipher_len < len + padding) {
        LOG(LOG_SEC, LOG_ERROR,
            "AES_CBC_Encrypt: cipher text length is %d bytes < (plain text length %d bytes + padding size %d bytes).\n",
            *cipher_len, len, padding);
        return;
    }
    if (!expand_aes_key(__func__, key, key_len, &aes) || !is_valid_iv_length(__func__, iv_len))
        return;

    Block state;
    os_move_mem(state, iv, sizeof state);
    for (u32 at = 0; at < len + padding; at += AES_BLOCK_SIZE) {
        Block next;
        const u32 piece = std::min(AES_BLOCK_SIZE, len - at);
        os_fill_mem(next, sizeof next, u8(padding));
        os_move_mem(next, plain + at, piece);
        xor_block(state, next);
        encrypt_aes_block(aes, state);
        os_move_mem(cipher + at, state, sizeof state);
    }
    *cipher_len = len + padding;
}

void AES_CBC_Decrypt(const u8 *cipher, u32 len, const u8 *key, u32 key_len, const u8 *iv, u32 iv_len, u8 *plain,
                     u32 *plain_len)
{
    AES_KEY aes;
    if (len == 0 || len % AES_BLOCK_SIZE != 0) {
        LOG(LOG_SEC, LOG_ERROR,
            "AES_CBC_Decrypt: cipher text length is %d bytes, it can't be divided with no remainder by block "
            "size(%d).\n",
            len, AES_BLOCK_SIZE);
        return;
    }
    if (!expand_aes_key(__func__, key, key_len, &aes) || !is_valid_iv_length(__func__, iv_len))
        return;
    if (*plain_len < len) {
        LOG(LOG_SEC, LOG_ERROR, "AES_CBC_Decrypt: plain text length is %d bytes < cipher text length %d bytes.\n",
            *plain_len, len);
        return;
    }

    // Decrypts the last block first: if its padding is invalid, nothing is written.
    Block state, before;
    const auto open = [&](u32 at) {
        os_move_mem(state, cipher + at, sizeof state);
        decrypt_aes_block(aes, state);
        os_move_mem(before, at ? cipher + at - AES_BLOCK_SIZE : iv, sizeof before);
        xor_block(state, before);
    };
    open(len - AES_BLOCK_SIZE);
    const u32 padding = state[AES_BLOCK_SIZE - 1];
    if (padding == 0 || padding > AES_BLOCK_SIZE) {
        LOG(LOG_SEC, LOG_ERROR, "AES_CBC_Decrypt: the padding is broken.\n");
        return;
    }
    for (u32 at = len; at > 0; at -= AES_BLOCK_SIZE) { // from the end, because both buffers may be the same
        open(at - AES_BLOCK_SIZE);
        os_move_mem(plain + at - AES_BLOCK_SIZE, state, sizeof state);
    }
    *plain_len = len - padding;
}

// --- CMAC --------------------------------------------------------------------------------------------------

static void derive_cmac_sub_key(const Block &from, u8 *to)
{
    for (u32 i = 0; i < AES_BLOCK_SIZE; i++)
        to[i] = u8(from[i] << 1 | (i + 1 < AES_BLOCK_SIZE ? from[i + 1] >> 7 : 0));
    to[AES_BLOCK_SIZE - 1] ^= from[0] & 0x80 ? 0x87 : 0;
}

static void make_cmac_sub_keys(const AES_KEY &aes, Block &k1, Block &k2)
{
    Block zero = {};
    encrypt_aes_block(aes, zero);
    derive_cmac_sub_key(zero, k1);
    derive_cmac_sub_key(k1, k2);
}

void AES_CMAC_GenerateSubKey(const u8 *key, u32 key_len, u8 *k1, u8 *k2)
{
    AES_KEY aes;
    if (!expand_128_bit_key(__func__, key, key_len, &aes))
        return;

    Block first, second;
    make_cmac_sub_keys(aes, first, second);
    os_move_mem(k1, first, sizeof first);
    os_move_mem(k2, second, sizeof second);
}

void AES_CMAC(const u8 *message, u32 len, const u8 *key, u32 key_len, u8 *mac, u32 *mac_len)
{
    AES_KEY aes;
    if (*mac_len < AES_BLOCK_SIZE) {
        LOG(LOG_SEC, LOG_ERROR, "AES_CMAC: MAC text length is less than %d bytes).\n", AES_BLOCK_SIZE);
        return;
    }
    if (!expand_128_bit_key(__func__, key, key_len, &aes))
        return;

    Block k1, k2, state = {};
    make_cmac_sub_keys(aes, k1, k2);
    for (; len > AES_BLOCK_SIZE; len -= AES_BLOCK_SIZE, message += AES_BLOCK_SIZE) {
        xor_block(state, message);
        encrypt_aes_block(aes, state);
    }
    for (u32 i = 0; i < len; i++)
        state[i] ^= message[i];
    if (len < AES_BLOCK_SIZE)
        state[len] ^= 0x80;
    xor_block(state, len < AES_BLOCK_SIZE ? k2 : k1);
    encrypt_aes_block(aes, state);
    os_move_mem(mac, state, sizeof state);
    *mac_len = AES_BLOCK_SIZE;
}

// --- key wrap ----------------------------------------------------------------------------------------------

constexpr u32 WRAP_PASSES = 6;
constexpr u8 kWrapCheck[8] = {0xA6, 0xA6, 0xA6, 0xA6, 0xA6, 0xA6, 0xA6, 0xA6};

static void xor_step_number(Block &state, u32 step)
{
    for (u32 i = 0; i < 4; i++)
        state[7 - i] ^= u8(step >> 8 * i);
}

int AES_Key_Wrap(const u8 *data, u32 len, const u8 *kek, u32 kek_len, u8 *wrapped, u32 *wrapped_len)
{
    AES_KEY aes;
    if (!expand_aes_key(__func__, kek, kek_len, &aes))
        return -1;
    if (len < 16 || len % 8 != 0)
        return -3;

    Block state; // the check value, then the 8 bytes that are being encrypted
    os_move_mem(wrapped + AES_KEY_WRAP_GROWTH, data, len);
    os_move_mem(state, kWrapCheck, sizeof kWrapCheck);
    for (u32 step = 1; step <= WRAP_PASSES * (len / 8); step++) {
        u8 *const part = wrapped + 8 * ((step - 1) % (len / 8) + 1);
        os_move_mem(state + 8, part, 8);
        encrypt_aes_block(aes, state);
        xor_step_number(state, step);
        os_move_mem(part, state + 8, 8);
    }
    os_move_mem(wrapped, state, 8);
    *wrapped_len = len + AES_KEY_WRAP_GROWTH;
    return 0;
}

int AES_Key_Unwrap(const u8 *wrapped, u32 len, const u8 *kek, u32 kek_len, u8 *data, u32 *data_len)
{
    AES_KEY aes;
    if (!expand_aes_key(__func__, kek, kek_len, &aes))
        return -1;
    if (len < 24 || len % 8 != 0)
        return -3;

    Block state;
    const u32 plain_len = len - AES_KEY_WRAP_GROWTH;
    os_move_mem(state, wrapped, 8);
    os_move_mem(data, wrapped + AES_KEY_WRAP_GROWTH, plain_len);
    for (u32 step = WRAP_PASSES * (plain_len / 8); step > 0; step--) {
        u8 *const part = data + 8 * ((step - 1) % (plain_len / 8));
        os_move_mem(state + 8, part, 8);
        xor_step_number(state, step);
        decrypt_aes_block(aes, state);
        os_move_mem(part, state + 8, 8);
    }
    if (!os_equal_mem(state, kWrapCheck, sizeof kWrapCheck)) { // wrapped with another key, or damaged
        os_zero_mem(data, plain_len);
        return -4;
    }
    *data_len = plain_len;
    return 0;
}

// --- CCM ---------------------------------------------------------------------------------------------------

struct CcmNonce {
    const u8 *nonce;
    u32 len;

    void fill_ccm_block(u8 flags, u32 number, Block &out) const
    {
        out[0] = flags | u8(14 - len);
        os_move_mem(out + 1, nonce, len);
        for (u32 i = 15; i > len; i--, number >>= 8)
            out[i] = u8(number);
    }
};

// Adds data to the CBC-MAC, beginning at byte "at" of the current block. The last block is padded with zeros.
static void update_ccm_mac(const AES_KEY &aes, Block &state, u32 at, const u8 *data, u32 len)
{
    for (; len; len--) {
        state[at++] ^= *data++;
        if (at == AES_BLOCK_SIZE || len == 1) {
            encrypt_aes_block(aes, state);
            at = 0;
        }
    }
}

static void AES_CCM_MAC(const AES_KEY &aes, const CcmNonce &nonce, const u8 *data, u32 len, const u8 *aad, u32 aad_len,
                        u32 mac_len, Block &mac)
{
    nonce.fill_ccm_block(u8((aad_len ? 0x40 : 0) | (mac_len - 2) / 2 << 3), len, mac);
    encrypt_aes_block(aes, mac);
    if (aad_len) {
        const bool is_long = aad_len >= 0xFF00;
        const u8 head[] = {0xFF, 0xFE, u8(aad_len >> 24), u8(aad_len >> 16), u8(aad_len >> 8), u8(aad_len)};
        const u8 *const used = is_long ? head : head + 4;
        const u32 head_len = is_long ? 6 : 2;
        for (u32 i = 0; i < head_len; i++)
            mac[i] ^= used[i];
        update_ccm_mac(aes, mac, head_len, aad, aad_len);
    }
    update_ccm_mac(aes, mac, 0, data, len);
}

// Encrypts or decrypts data in counter mode. Counter value 0 is used for the MIC.
static void apply_ccm_key_stream(const AES_KEY &aes, const CcmNonce &nonce, const u8 *in, u32 len, u8 *out, Block &mac)
{
    Block stream;
    nonce.fill_ccm_block(0, 0, stream);
    encrypt_aes_block(aes, stream);
    xor_block(mac, stream);
    for (u32 i = 0; i < len; i++) {
        if (i % AES_BLOCK_SIZE == 0) {
            nonce.fill_ccm_block(0, i / AES_BLOCK_SIZE + 1, stream);
            encrypt_aes_block(aes, stream);
        }
        out[i] = in[i] ^ stream[i % AES_BLOCK_SIZE];
    }
}

static int check_ccm_lengths(const char *caller, u32 key_len, u32 nonce_len, u32 mac_len)
{
    if (key_len != 16) {
        LOG(LOG_SEC, LOG_ERROR, "%s: The key length must be %d bytes\n", caller, 16);
        return -1;
    }
    if (nonce_len < 7 || nonce_len > 13) {
        LOG(LOG_SEC, LOG_ERROR, "%s: A valid nonce length is 7-13 bytes\n", caller);
        return -2;
    }
    if (mac_len < 4 || mac_len > 16 || mac_len % 2 != 0) {
        LOG(LOG_SEC, LOG_ERROR, "%s: The MAC length  must be 4, 6, 8, 10, 12, 14, or 16 bytes\n", caller);
        return -3;
    }
    return 0;
}

int AES_CCM_Encrypt(const u8 *plain, u32 len, const u8 *key, u32 key_len, const u8 *nonce, u32 nonce_len, const u8 *aad,
                    u32 aad_len, u32 mac_len, u8 *cipher, u32 *cipher_len)
{
    if (const int refused = check_ccm_lengths(__func__, key_len, nonce_len, mac_len))
        return refused;
    if (*cipher_len < len + mac_len) {
        LOG(LOG_SEC, LOG_ERROR, "AES_CCM_Encrypt: The CipherTextLength is not enough.\n");
        return -4;
    }

    AES_KEY aes;
    Block mac;
    const CcmNonce used{nonce, nonce_len};
    VS_AES_KeyExpansion(key, key_len, &aes);
    AES_CCM_MAC(aes, used, plain, len, aad, aad_len, mac_len, mac);
    apply_ccm_key_stream(aes, used, plain, len, cipher, mac);
    os_move_mem(cipher + len, mac, mac_len);
    *cipher_len = len + mac_len;
    return 0;
}

int AES_CCM_Decrypt(const u8 *cipher, u32 len, const u8 *key, u32 key_len, const u8 *nonce, u32 nonce_len,
                    const u8 *aad, u32 aad_len, u32 mac_len, u8 *plain, u32 *plain_len)
{
    if (const int refused = check_ccm_lengths(__func__, key_len, nonce_len, mac_len))
        return refused;
    if (len < mac_len) {
        LOG(LOG_SEC, LOG_ERROR, "AES_CCM_Decrypt: The MIC does not match.\n");
        return -5;
    }
    const u32 text_len = len - mac_len;
    if (*plain_len < text_len) {
        LOG(LOG_SEC, LOG_ERROR, "AES_CCM_Decrypt: The PlainTextLength is not enough.\n");
        return -4;
    }

    AES_KEY aes;
    Block sent = {}, mac;
    const CcmNonce used{nonce, nonce_len};
    VS_AES_KeyExpansion(key, key_len, &aes);
    os_move_mem(sent, cipher + text_len, mac_len);
    apply_ccm_key_stream(aes, used, cipher, text_len, plain, sent);
    AES_CCM_MAC(aes, used, plain, text_len, aad, aad_len, mac_len, mac);
    if (!os_equal_mem(sent, mac, mac_len)) {
        os_zero_mem(plain, text_len);
        LOG(LOG_SEC, LOG_ERROR, "AES_CCM_Decrypt: The MIC does not match.\n");
        return -5;
    }
    *plain_len = text_len;
    return 0;
}
