// The hashes MD5, SHA-1 and SHA-256, and HMAC with each of them.
#pragma once

#include "ql_wifi/os/linux/types.h"

constexpr u32 HASH_BLOCK_SIZE = 64;
constexpr u32 MD5_DIGEST_SIZE = 16, SHA1_DIGEST_SIZE = 20, SHA256_DIGEST_SIZE = 32;

template <u32 WORDS>
struct HASH_CTX {
    u32 HashValue[WORDS];
    u64 MessageLen;
    u8 Block[HASH_BLOCK_SIZE];
    u32 BlockLen; // bytes in Block that are not hashed yet
};
using MD5_CTX = HASH_CTX<4>;
using SHA1_CTX = HASH_CTX<5>;
using SHA256_CTX = HASH_CTX<8>;

void VS_MD5_Init(MD5_CTX *);
void VS_MD5_Hash(MD5_CTX *); // hashes the full Block, and empties it
void VS_MD5_Append(MD5_CTX *, const void *data, u32 len);
void VS_MD5_End(MD5_CTX *, u8 *digest);
void VS_MD5(const void *data, u32 len, u8 *digest);

void VS_SHA1_Init(SHA1_CTX *);
void VS_SHA1_Hash(SHA1_CTX *);
void VS_SHA1_Append(SHA1_CTX *, const void *data, u32 len);
void VS_SHA1_End(SHA1_CTX *, u8 *digest);
void VS_SHA1(const void *data, u32 len, u8 *digest);

void VS_SHA256_Init(SHA256_CTX *);
void VS_SHA256_Hash(SHA256_CTX *);
void VS_SHA256_Append(SHA256_CTX *, const void *data, u32 len);
void VS_SHA256_End(SHA256_CTX *, u8 *digest);
void VS_SHA256(const void *data, u32 len, u8 *digest);

// These functions write the first mac_len bytes of the HMAC, or the whole HMAC if it is shorter.
void VS_HMAC_MD5(const void *key, u32 key_len, const void *message, u32 len, u8 *mac, u32 mac_len);
void VS_HMAC_SHA1(const void *key, u32 key_len, const void *message, u32 len, u8 *mac, u32 mac_len);
void VS_HMAC_SHA256(const void *key, u32 key_len, const void *message, u32 len, u8 *mac, u32 mac_len);

// An HMAC key whose two blocks are already hashed, which saves time when many HMACs have the same key. For each HMAC,
// append the message to a copy of "inner", and pass this copy to finish_hmac().
template <class Context>
struct HMAC_KEY {
    Context inner, outer;
};
void init_hmac(HMAC_KEY<SHA1_CTX> *, const void *key, u32 key_len);
void init_hmac(HMAC_KEY<SHA256_CTX> *, const void *key, u32 key_len);
void finish_hmac(const HMAC_KEY<SHA1_CTX> &, SHA1_CTX *message, u8 *mac);
void finish_hmac(const HMAC_KEY<SHA256_CTX> &, SHA256_CTX *message, u8 *mac);
