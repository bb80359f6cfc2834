// Beamforming profiles in the chip's PFMU memory. A profile consists of two tags that describe it, the steering angles
// of each subcarrier, and the phase noise for each channel width.
#pragma once

#include "ql_wifi/records/txbf.h"
#include "ql_wifi/txbf/bit_fields.h"

struct VSMP_ADAPTER;

// --- bit fields of a profile, from the lowest bit on -----------------------------------------------------------------
enum : u32 {
    TAG1_PFMU_ID,
    TAG1_TXBF_TYPE,
    TAG1_DBW,
    TAG1_SU_MU,
    TAG1_INVALID,
    TAG1_RMSD,
    TAG1_COL1,
    TAG1_ROW1,
    TAG1_COL2,
    TAG1_ROW2,
    TAG1_COL3,
    TAG1_ROW3,
    TAG1_COL4,
    TAG1_ROW4,
    TAG1_RESERVED1,
    TAG1_NROW,
    TAG1_NCOL,
    TAG1_NG,
    TAG1_LM,
    TAG1_CODEBOOK,
    TAG1_HTC_EXIST,
    TAG1_RESERVED2,
    TAG1_SNR0,
    TAG1_SNR1,
    TAG1_SNR2,
    TAG1_SNR3,
    TAG1_LNA,
    TAG1_NUM
};
inline constexpr BIT_FIELDS<TAG1_NUM> kTag1{
    {7, 1, 2, 1, 1, 3, 3, 6, 3, 6, 3, 6, 3, 6, 1, 2, 2, 2, 2, 2, 1, 1, 8, 8, 8, 8, 8}};

enum : u32 {
    TAG2_SMART_ANT,
    TAG2_RESERVED1,
    TAG2_SE_IDX,
    TAG2_RMSD_THD,
    TAG2_RESERVED2,
    TAG2_L1SS,
    TAG2_S1SS,
    TAG2_L2SS,
    TAG2_S2SS,
    TAG2_L3SS,
    TAG2_S3SS,
    TAG2_TIMEOUT,
    TAG2_RESERVED3,
    TAG2_DESIRED_BW,
    TAG2_DESIRED_NCOL,
    TAG2_DESIRED_NROW,
    TAG2_NUM
};
inline constexpr BIT_FIELDS<TAG2_NUM> kTag2{{12, 3, 5, 3, 1, 4, 4, 4, 4, 4, 4, 8, 24, 2, 2, 2}};

// Fields: Phi11, Psi21, Phi21, Psi31, Phi31, Psi41, Phi22, Psi32, Phi32, Psi42, Phi33, Psi43, four SNRs.
inline constexpr BIT_FIELDS<16> kPfmuData{{9, 7, 9, 7, 9, 7, 9, 7, 9, 7, 9, 7, 4, 4, 4, 4}};
// Phase noise of four antennas for one stream, then for two and for three streams.
inline constexpr BIT_FIELDS<12> kPfmuPn{{11, 11, 11, 11, 11, 11, 11, 11, 11, 11, 11, 11}};
constexpr u8 PN_BW_NUM = 4; // 20, 40, 80 and 160 MHz. The record for 160 MHz contains two antennas, the others four

// --- functions that set fields of a tag ------------------------------------------------------------------------------
// Each function keeps all other fields, and returns the last word that it changed.
u32 TxBfProfileTag_PfmuIdx(PFMU_PROFILE_TAG1 *, u8 idx);
u32 TxBfProfileTag_TxBfType(PFMU_PROFILE_TAG1 *, u8 type);
u32 TxBfProfileTag_DBW(PFMU_PROFILE_TAG1 *, u8 bw);
u32 TxBfProfileTag_SuMu(PFMU_PROFILE_TAG1 *, u8 mu);
u32 TxBfProfileTag_InValid(PFMU_PROFILE_TAG1 *, u8 invalid);
u32 TxBfProfileTag_Mem(PFMU_PROFILE_TAG1 *, const u8 columns[4], const u8 rows[4]);
u32 TxBfProfileTag_Matrix(PFMU_PROFILE_TAG1 *, u8 nrow, u8 ncol, u8 ng, u8 lm, u8 codebook, u8 htc_exist);
u32 TxBfProfileTag_SNR(PFMU_PROFILE_TAG1 *, u8 sts0, u8 sts1, u8 sts2, u8 sts3);
u32 TxBfProfileTag_SmtAnt(PFMU_PROFILE_TAG2 *, u16 id);
u32 TxBfProfileTag_SeIdx(PFMU_PROFILE_TAG2 *, u8 idx);
u32 TxBfProfileTag_RmsdThd(PFMU_PROFILE_TAG2 *, u8 threshold);
u32 TxBfProfileTag_McsThd(PFMU_PROFILE_TAG2 *, const u8 l[3], const u8 s[3]);
u32 TxBfProfileTag_TimeOut(PFMU_PROFILE_TAG2 *, u8 time);
u32 TxBfProfileTag_DesiredBW(PFMU_PROFILE_TAG2 *, u8 bw);
u32 TxBfProfileTag_DesiredNc(PFMU_PROFILE_TAG2 *, u8 ncol);
u32 TxBfProfileTag_DesiredNr(PFMU_PROFILE_TAG2 *, u8 nrow);

// --- reading and writing profiles ------------------------------------------------------------------------------------
// These functions return true if the command was sent. The firmware reports the values of a read later, and the
// functions under "reports" print them.
bool TxBfProfileTagRead(VSMP_ADAPTER *, u8 pfmu_idx, u8 is_bfer);
bool TxBfProfileTagWrite(VSMP_ADAPTER *, const PFMU_PROFILE_TAG1 *, const PFMU_PROFILE_TAG2 *, u8 pfmu_idx);
bool TxBfProfileDataRead(VSMP_ADAPTER *, u8 pfmu_idx, u8 is_bfer, u16 subcarrier);
bool TxBfProfileDataWrite(VSMP_ADAPTER *, u8 pfmu_idx, u16 subcarrier, const PFMU_PROFILE_DATA *);
bool TxBfProfilePnRead(VSMP_ADAPTER *, u8 pfmu_idx);
bool TxBfProfilePnWrite(VSMP_ADAPTER *, u8 pfmu_idx, u8 bw, const PFMU_PROFILE_PN *);

// Factory tools write all subcarriers of a 20 MHz profile as 64 records: the index of the subcarrier and a value for
// each antenna, all big-endian. TxBfProfileDataFormatTranslate converts these records to the firmware's format.
// TxBfProfileDataWrite20MAll also sends them to the firmware.
constexpr u32 PFMU_20M_SUBCARRIERS = 64;
void TxBfProfileDataFormatTranslate(VSMP_ADAPTER *, const u8 from[1280], u8 to[512]);
bool TxBfProfileDataWrite20MAll(VSMP_ADAPTER *, u8 pfmu_idx, const u8 profile[1280]);

// --- reports ---------------------------------------------------------------------------------------------------------
void TxBfProfileTagPrint(VSMP_ADAPTER *, u8 with_tag2, const u8 *tags);
void TxBfProfileDataPrint(VSMP_ADAPTER *, u16 subcarrier, const u8 *data);
void TxBfProfilePnPrint(u8 bw, const u8 *pn);
void TxBfProfileMemAllocMap(const u8 *map);
