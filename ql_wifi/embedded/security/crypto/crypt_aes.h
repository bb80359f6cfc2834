// AES encryption of single blocks, and the modes CBC, CMAC, key wrap and CCM. The length of the output is passed as a
// pointer: before the call, the length is the size of the buffer, and afterwards the number of bytes written. After an
// error, the length is unchanged.
#pragma once

#include "ql_wifi/os/linux/types.h"

constexpr u32 AES_BLOCK_SIZE = 16;
constexpr u32 AES_KEY_WRAP_GROWTH = 8;

struct AES_KEY {
    u8 Round[15][AES_BLOCK_SIZE];
    u32 Rounds; // 10, 12 or 14
};

void VS_AES_KeyExpansion(const u8 *key, u32 key_len, AES_KEY *); // key_len: 16, 24 or 32 bytes

void VS_AES_Encrypt(const u8 *plain, u32 len, const u8 *key, u32 key_len, u8 *cipher, u32 *cipher_len);
void VS_AES_Decrypt(const u8 *cipher, u32 len, const u8 *key, u32 key_len, u8 *plain, u32 *plain_len);

// CBC adds 1 to 16 bytes of padding. Each of these bytes contains the number of padding bytes.
void AES_CBC_Encrypt(const u8 *plain, u32 len, const u8 *key, u32 key_len, const u8 *iv, u32 iv_len, u8 *cipher,
                     u32 *cipher_len);
void AES_CBC_Decrypt(const u8 *cipher, u32 len, const u8 *key, u32 key_len, const u8 *iv, u32 iv_len, u8 *plain,
                     u32 *plain_len);

void AES_CMAC_GenerateSubKey(const u8 *key, u32 key_len, u8 *k1, u8 *k2);
void AES_CMAC(const u8 *message, u32 len, const u8 *key, u32 key_len, u8 *mac, u32 *mac_len);

// AES_Key_Wrap() and AES_Key_Unwrap() return 0, or a negative number after an error. The data has a multiple of 8
// bytes, and at least 16. The wrapped data has 8 bytes more. The size of the output buffer is not checked.
int AES_Key_Wrap(const u8 *data, u32 len, const u8 *kek, u32 kek_len, u8 *wrapped, u32 *wrapped_len);
int AES_Key_Unwrap(const u8 *wrapped, u32 len, const u8 *kek, u32 kek_len, u8 *data, u32 *data_len);

// AES_CCM_Encrypt() and AES_CCM_Decrypt() return 0, or a negative number after an error. The MIC of mac_len bytes
// follows the cipher text.
int AES_CCM_Encrypt(const u8 *plain, u32 len, const u8 *key, u32 key_len, const u8 *nonce, u32 nonce_len, const u8 *aad,
                    u32 aad_len, u32 mac_len, u8 *cipher, u32 *cipher_len);
int AES_CCM_Decrypt(const u8 *cipher, u32 len, const u8 *key, u32 key_len, const u8 *nonce, u32 nonce_len,
                    const u8 *aad, u32 aad_len, u32 mac_len, u8 *plain, u32 *plain_len);
