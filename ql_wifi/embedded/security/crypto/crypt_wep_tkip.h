// WEP and TKIP in software: RC4, the encryption of WEP frames, the Michael MIC, and the encryption of group keys in
// EAPOL-Key frames.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct SEC_WEP_KEY;

struct ARC4_CTX {
    u32 X, Y;
    u8 S[256];
};
void ARC4_INIT(ARC4_CTX *, const u8 *key, u32 key_len);
void ARC4_Compute(ARC4_CTX *, const u8 *in, u32 len, u8 *out); // "in" and "out" may be the same buffer
void ARC4_Discard_KeyLength(ARC4_CTX *, u32 len);

// TKIP_GTK_KEY_WRAP() encrypts a group key with RC4, and TKIP_GTK_KEY_UNWRAP() decrypts it. Both do the same. The RC4
// key consists of IV and KEK, and the first 256 bytes of the key stream are skipped.
void TKIP_GTK_KEY_WRAP(const u8 *kek, const u8 *iv, const u8 *data, u32 len, u8 *out);
void TKIP_GTK_KEY_UNWRAP(const u8 *kek, const u8 *iv, const u8 *data, u32 len, u8 *out);

constexpr u32 WEP_IV_LEN = 3, WEP_IV_HDR_LEN = 4, WEP_ICV_LEN = 4;

// Continues a CRC-32. crc: the result for the data before, or all ones at the start. The ICV of a WEP frame is the
// complement of the last result.
u32 VSMP_CALC_FCS32(u32 crc, const u8 *data, u32 len);
void VSMPInitWepEngine(const u8 *iv, const SEC_WEP_KEY *, ARC4_CTX *);
void VSMPConstructWEPIVHdr(u8 key_idx, const u8 *iv, u8 *header);
// Appends the ICV of 4 bytes to the data, and encrypts both. False: the key is empty.
bool VSMPSoftEncryptWEP(const u8 *iv, const SEC_WEP_KEY *, u8 *data, u32 len);
// Decrypts a frame body that begins with the IV header. The payload is written to the start of the buffer, and *len
// becomes its length. False: the key is empty, the body is too short, or the ICV is wrong.
bool VSMPSoftDecryptWEP(const SEC_WEP_KEY *, u8 *frame, u32 *len);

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
// Starts the MIC of an MSDU: sets the key, and adds the addresses and the priority.
void VSMPInitMICEngine(MIC_ENGINE *, const u8 *da, const u8 *sa, u8 priority, const u8 *mic_key);

// Calculates the MIC of a packet that is to be sent, and returns it in MIC_ENGINE::MIC. llc_snap: the 6 bytes that are
// sent in front of the Ethernet type, or null. Each call has its own MIC_ENGINE, because one transmission may interrupt
// another.
MIC_ENGINE VSMPCalculateMICValue(VSMP_ADAPTER *, NDIS_PACKET *, const u8 *llc_snap, const u8 *mic_key, u8 wdev_idx);
// True: the 8 bytes after the data are its MIC.
bool VSMPTkipCompareMICValue(VSMP_ADAPTER *, const u8 *data, const u8 *da, const u8 *sa, const u8 *mic_key, u8 priority,
                             u32 len);
