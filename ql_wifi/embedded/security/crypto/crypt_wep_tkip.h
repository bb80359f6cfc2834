// What the old ciphers need in software: RC4, WEP frames, the Michael MIC, TKIP's key data and the CRC that they use.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct SEC_WEP_KEY;

struct ARC4_CTX {
    u32 X, Y;
    u8 S[256];
};
void ARC4_INIT(ARC4_CTX *, const u8 *key, u32 key_len);
void ARC4_Compute(ARC4_CTX *, const u8 *in, u32 len, u8 *out); // one buffer may be both
void ARC4_Discard_KeyLength(ARC4_CTX *, u32 len);

// RC4 with IV and KEK, without the first 256 bytes of its stream. Either way it is the same.
void TKIP_GTK_KEY_WRAP(const u8 *kek, const u8 *iv, const u8 *data, u32 len, u8 *out);
void TKIP_GTK_KEY_UNWRAP(const u8 *kek, const u8 *iv, const u8 *data, u32 len, u8 *out);

constexpr u32 WEP_IV_LEN = 3, WEP_IV_HDR_LEN = 4, WEP_ICV_LEN = 4;

u32 VSMP_CALC_FCS32(u32 crc, const u8 *data, u32 len); // starts with all ones; its complement is sent
void VSMPInitWepEngine(const u8 *iv, const SEC_WEP_KEY *, ARC4_CTX *);
void VSMPConstructWEPIVHdr(u8 key_idx, const u8 *iv, u8 *header);
int VSMPSoftEncryptWEP(const u8 *iv, const SEC_WEP_KEY *, u8 *data, u32 len); // 4 bytes more: the ICV. FALSE: no key
// The frame begins with its IV header; the payload takes its place, and len becomes the payload's.
int VSMPSoftDecryptWEP(const SEC_WEP_KEY *, u8 *frame, u32 *len); // FALSE: no key, or not encrypted with this one

constexpr u32 TKIP_MIC_LEN = 8;

struct MIC_ENGINE {
    u32 K0, K1;
    u32 L, R;
    u32 PartialWord, PartialBytes;
    u8 MIC[TKIP_MIC_LEN];
};
void VSMPTkipSetMICKey(MIC_ENGINE *, const u8 *mic_key);
void VSMPTkipAppend(MIC_ENGINE *, const u8 *data, u32 len);
void VSMPTkipGetMIC(MIC_ENGINE *);
// As each MSDU begins: the key, then addresses and priority.
void VSMPInitMICEngine(MIC_ENGINE *, const u8 *da, const u8 *sa, u8 priority, const u8 *mic_key);

// Of a packet to be sent; "llc_snap" (6 bytes, or null) replaces its 802.3 header. The result lies in MIC: each call
// has an engine of its own, since sending may interrupt sending.
MIC_ENGINE VSMPCalculateMICValue(VSMP_ADAPTER *, NDIS_PACKET *, const u8 *llc_snap, const u8 *mic_key, u8 wdev_idx);
// TRUE: the 8 bytes behind the data are its MIC.
int VSMPTkipCompareMICValue(VSMP_ADAPTER *, const u8 *data, const u8 *da, const u8 *sa, const u8 *mic_key, u8 priority,
                            u32 len);
