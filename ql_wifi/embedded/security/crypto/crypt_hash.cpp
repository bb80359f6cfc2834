#include "ql_wifi/embedded/security/crypto/crypt_hash.h"

#include "ql_wifi/os/linux/memory.h"

#include <algorithm>

template <class Word>
static const Word *words_of(const u8 *bytes)
{
    return reinterpret_cast<const Word *>(bytes);
}
template <class Word>
static Word *words_of(u8 *bytes)
{
    return reinterpret_cast<Word *>(bytes);
}

// Initial values and compression functions of MD5, SHA-1 and SHA-256.

static constexpr u32 kMd5Sines[64] = {
    0xD76AA478, 0xE8C7B756, 0x242070DB, 0xC1BDCEEE, 0xF57C0FAF, 0x4787C62A, 0xA8304613, 0xFD469501,
    0x698098D8, 0x8B44F7AF, 0xFFFF5BB1, 0x895CD7BE, 0x6B901122, 0xFD987193, 0xA679438E, 0x49B40821,
    0xF61E2562, 0xC040B340, 0x265E5A51, 0xE9B6C7AA, 0xD62F105D, 0x02441453, 0xD8A1E681, 0xE7D3FBC8,
    0x21E1CDE6, 0xC33707D6, 0xF4D50D87, 0x455A14ED, 0xA9E3E905, 0xFCEFA3F8, 0x676F02D9, 0x8D2A4C8A,
    0xFFFA3942, 0x8771F681, 0x6D9D6122, 0xFDE5380C, 0xA4BEEA44, 0x4BDECFA9, 0xF6BB4B60, 0xBEBFBC70,
    0x289B7EC6, 0xEAA127FA, 0xD4EF3085, 0x04881D05, 0xD9D4D039, 0xE6DB99E5, 0x1FA27CF8, 0xC4AC5665,
    0xF4292244, 0x432AFF97, 0xAB9423A7, 0xFC93A039, 0x655B59C3, 0x8F0CCC92, 0xFFEFF47D, 0x85845DD1,
    0x6FA87E4F, 0xFE2CE6E0, 0xA3014314, 0x4E0811A1, 0xF7537E82, 0xBD3AF235, 0x2AD7D2BB, 0xEB86D391,
};
static constexpr u8 kMd5Turns[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};

static void start_hash(MD5_CTX *ctx) { *ctx = {.HashValue = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476}}; }

static void compress_hash_block(u32 (&hash)[4], const u8 *block)
{
    u32 a = hash[0], b = hash[1], c = hash[2], d = hash[3];
    for (u32 i = 0; i < 64; i++) {
        const u32 mixed[] = {(b & c) | (~b & d), (d & b) | (~d & c), b ^ c ^ d, c ^ (b | ~d)};
        const u32 word[] = {i, 5 * i + 1, 3 * i + 5, 7 * i};
        const u32 round = i / 16;
        const u32 sum = a + mixed[round] + kMd5Sines[i] + words_of<le32>(block)[word[round] % 16];
        a = d;
        d = c;
        c = b;
        b += std::rotl(sum, kMd5Turns[round][i % 4]);
    }
    hash[0] += a;
    hash[1] += b;
    hash[2] += c;
    hash[3] += d;
}

static void start_hash(SHA1_CTX *ctx)
{
    *ctx = {.HashValue = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476, 0xC3D2E1F0}};
}

static void compress_hash_block(u32 (&hash)[5], const u8 *block)
{
    u32 w[80];
    for (u32 i = 0; i < 80; i++)
        w[i] = i < 16 ? u32(words_of<be32>(block)[i]) : std::rotl(w[i - 3] ^ w[i - 8] ^ w[i - 14] ^ w[i - 16], 1);

    u32 a = hash[0], b = hash[1], c = hash[2], d = hash[3], e = hash[4];
    const auto round = [&](u32 mixed, u32 constant, u32 word) {
        const u32 next = std::rotl(a, 5) + mixed + e + constant + word;
        e = d;
        d = c;
        c = std::rotl(b, 30);
        b = a;
        a = next;
    };
    for (u32 i = 0; i < 20; i++)
        round((b & c) | (~b & d), 0x5A827999, w[i]);
    for (u32 i = 20; i < 40; i++)
        round(b ^ c ^ d, 0x6ED9EBA1, w[i]);
    for (u32 i = 40; i < 60; i++)
        round((b & c) | (b & d) | (c & d), 0x8F1BBCDC, w[i]);
    for (u32 i = 60; i < 80; i++)
        round(b ^ c ^ d, 0xCA62C1D6, w[i]);
    hash[0] += a;
    hash[1] += b;
    hash[2] += c;
    hash[3] += d;
    hash[4] += e;
}

static constexpr u32 kSha256Roots[64] = {
    0x428A2F98, 0x71374491, 0xB5C0FBCF, 0xE9B5DBA5, 0x3956C25B, 0x59F111F1, 0x923F82A4, 0xAB1C5ED5,
    0xD807AA98, 0x12835B01, 0x243185BE, 0x550C7DC3, 0x72BE5D74, 0x80DEB1FE, 0x9BDC06A7, 0xC19BF174,
    0xE49B69C1, 0xEFBE4786, 0x0FC19DC6, 0x240CA1CC, 0x2DE92C6F, 0x4A7484AA, 0x5CB0A9DC, 0x76F988DA,
    0x983E5152, 0xA831C66D, 0xB00327C8, 0xBF597FC7, 0xC6E00BF3, 0xD5A79147, 0x06CA6351, 0x14292967,
    0x27B70A85, 0x2E1B2138, 0x4D2C6DFC, 0x53380D13, 0x650A7354, 0x766A0ABB, 0x81C2C92E, 0x92722C85,
    0xA2BFE8A1, 0xA81A664B, 0xC24B8B70, 0xC76C51A3, 0xD192E819, 0xD6990624, 0xF40E3585, 0x106AA070,
    0x19A4C116, 0x1E376C08, 0x2748774C, 0x34B0BCB5, 0x391C0CB3, 0x4ED8AA4A, 0x5B9CCA4F, 0x682E6FF3,
    0x748F82EE, 0x78A5636F, 0x84C87814, 0x8CC70208, 0x90BEFFFA, 0xA4506CEB, 0xBEF9A3F7, 0xC67178F2,
};

static void start_hash(SHA256_CTX *ctx)
{
    *ctx = {.HashValue = {
                0x6A09E667,
                0xBB67AE85,
                0x3C6EF372,
                0xA54FF53A,
                0x510E527F,
                0x9B05688C,
                0x1F83D9AB,
                0x5BE0CD19,
            }};
}

static void compress_hash_block(u32 (&hash)[8], const u8 *block)
{
    u32 w[64];
    for (u32 i = 0; i < 16; i++)
        w[i] = words_of<be32>(block)[i];
    for (u32 i = 16; i < 64; i++) {
        const u32 s0 = std::rotr(w[i - 15], 7) ^ std::rotr(w[i - 15], 18) ^ w[i - 15] >> 3;
        const u32 s1 = std::rotr(w[i - 2], 17) ^ std::rotr(w[i - 2], 19) ^ w[i - 2] >> 10;
        w[i] = w[i - 16] + s0 + w[i - 7] + s1;
    }

    u32 v[8]; // the variables a to h of SHA-256
    os_move_mem(v, hash, sizeof v);
    for (u32 i = 0; i < 64; i++) {
        const u32 s0 = std::rotr(v[0], 2) ^ std::rotr(v[0], 13) ^ std::rotr(v[0], 22);
        const u32 s1 = std::rotr(v[4], 6) ^ std::rotr(v[4], 11) ^ std::rotr(v[4], 25);
        const u32 majority = (v[0] & v[1]) ^ (v[0] & v[2]) ^ (v[1] & v[2]);
        const u32 choice = (v[4] & v[5]) ^ (~v[4] & v[6]);
        const u32 sum = v[7] + s1 + choice + kSha256Roots[i] + w[i];
        os_move_mem(v + 1, v, 7 * sizeof *v);
        v[4] += sum;
        v[0] = sum + s0 + majority;
    }
    for (u32 i = 0; i < 8; i++)
        hash[i] += v[i];
}

// Functions that MD5, SHA-1 and SHA-256 share.

template <u32 WORDS>
static void hash_block(HASH_CTX<WORDS> *ctx)
{
    compress_hash_block(ctx->HashValue, ctx->Block);
    os_zero_mem(ctx->Block, sizeof ctx->Block);
    ctx->BlockLen = 0;
}

template <u32 WORDS>
static void append_hash_data(HASH_CTX<WORDS> *ctx, const void *data, u32 len)
{
    const u8 *next = static_cast<const u8 *>(data);
    ctx->MessageLen += len;
    while (len) {
        const u32 piece = std::min(len, HASH_BLOCK_SIZE - ctx->BlockLen);
        os_move_mem(ctx->Block + ctx->BlockLen, next, piece);
        ctx->BlockLen += piece;
        next += piece;
        len -= piece;
        if (ctx->BlockLen == HASH_BLOCK_SIZE)
            hash_block(ctx);
    }
}

template <u32 WORDS>
static void finish_hash(HASH_CTX<WORDS> *ctx, u8 *digest)
{
    constexpr bool little = WORDS == 4; // only MD5 is little-endian
    const u64 bits = ctx->MessageLen * 8;

    ctx->Block[ctx->BlockLen++] = 0x80;
    if (ctx->BlockLen > HASH_BLOCK_SIZE - sizeof bits)
        hash_block(ctx);
    *words_of<std::conditional_t<little, le64, be64>>(ctx->Block + HASH_BLOCK_SIZE - sizeof bits) = bits;
    hash_block(ctx);
    for (u32 i = 0; i < WORDS; i++)
        words_of<std::conditional_t<little, le32, be32>>(digest)[i] = ctx->HashValue[i];
}

template <class Context>
static void compute_digest(const void *data, u32 len, u8 *digest)
{
    Context ctx;
    start_hash(&ctx);
    append_hash_data(&ctx, data, len);
    finish_hash(&ctx, digest);
}

template <class Context>
static void set_hmac_key(HMAC_KEY<Context> *hmac, const void *key, u32 key_len)
{
    u8 block[HASH_BLOCK_SIZE] = {};
    if (key_len > sizeof block)
        compute_digest<Context>(key, key_len, block);
    else
        os_move_mem(block, key, key_len);

    for (u8 &byte : block)
        byte ^= 0x36;
    start_hash(&hmac->inner);
    append_hash_data(&hmac->inner, block, sizeof block);
    for (u8 &byte : block)
        byte ^= 0x36 ^ 0x5C;
    start_hash(&hmac->outer);
    append_hash_data(&hmac->outer, block, sizeof block);
}

template <class Context>
static void end_hmac(const HMAC_KEY<Context> &hmac, Context *message, u8 *mac)
{
    u8 digest[sizeof message->HashValue];
    finish_hash(message, digest);
    Context outer = hmac.outer;
    append_hash_data(&outer, digest, sizeof digest);
    finish_hash(&outer, mac);
}

template <class Context>
static void compute_hmac(const void *key, u32 key_len, const void *message, u32 len, u8 *mac, u32 mac_len)
{
    HMAC_KEY<Context> hmac;
    set_hmac_key(&hmac, key, key_len);
    append_hash_data(&hmac.inner, message, len);
    u8 whole[sizeof hmac.inner.HashValue];
    end_hmac(hmac, &hmac.inner, whole);
    os_move_mem(mac, whole, std::min<u32>(mac_len, sizeof whole));
}

void VS_MD5_Init(MD5_CTX *ctx) { start_hash(ctx); }
void VS_MD5_Hash(MD5_CTX *ctx) { hash_block(ctx); }
void VS_MD5_Append(MD5_CTX *ctx, const void *data, u32 len) { append_hash_data(ctx, data, len); }
void VS_MD5_End(MD5_CTX *ctx, u8 *digest) { finish_hash(ctx, digest); }
void VS_MD5(const void *data, u32 len, u8 *digest) { compute_digest<MD5_CTX>(data, len, digest); }

void VS_SHA1_Init(SHA1_CTX *ctx) { start_hash(ctx); }
void VS_SHA1_Hash(SHA1_CTX *ctx) { hash_block(ctx); }
void VS_SHA1_Append(SHA1_CTX *ctx, const void *data, u32 len) { append_hash_data(ctx, data, len); }
void VS_SHA1_End(SHA1_CTX *ctx, u8 *digest) { finish_hash(ctx, digest); }
void VS_SHA1(const void *data, u32 len, u8 *digest) { compute_digest<SHA1_CTX>(data, len, digest); }

void VS_SHA256_Init(SHA256_CTX *ctx) { start_hash(ctx); }
void VS_SHA256_Hash(SHA256_CTX *ctx) { hash_block(ctx); }
void VS_SHA256_Append(SHA256_CTX *ctx, const void *data, u32 len) { append_hash_data(ctx, data, len); }
void VS_SHA256_End(SHA256_CTX *ctx, u8 *digest) { finish_hash(ctx, digest); }
void VS_SHA256(const void *data, u32 len, u8 *digest) { compute_digest<SHA256_CTX>(data, len, digest); }

void VS_HMAC_MD5(const void *key, u32 key_len, const void *message, u32 len, u8 *mac, u32 mac_len)
{
    compute_hmac<MD5_CTX>(key, key_len, message, len, mac, mac_len);
}
void VS_HMAC_SHA1(const void *key, u32 key_len, const void *message, u32 len, u8 *mac, u32 mac_len)
{
    compute_hmac<SHA1_CTX>(key, key_len, message, len, mac, mac_len);
}
void VS_HMAC_SHA256(const void *key, u32 key_len, const void *message, u32 len, u8 *mac, u32 mac_len)
{
    compute_hmac<SHA256_CTX>(key, key_len, message, len, mac, mac_len);
}

void init_hmac(HMAC_KEY<SHA1_CTX> *hmac, const void *key, u32 key_len) { set_hmac_key(hmac, key, key_len); }
void init_hmac(HMAC_KEY<SHA256_CTX> *hmac, const void *key, u32 key_len) { set_hmac_key(hmac, key, key_len); }
void finish_hmac(const HMAC_KEY<SHA1_CTX> &hmac, SHA1_CTX *message, u8 *mac) { end_hmac(hmac, message, mac); }
void finish_hmac(const HMAC_KEY<SHA256_CTX> &hmac, SHA256_CTX *message, u8 *mac) { end_hmac(hmac, message, mac); }
