#include "ql_wifi/txbf/pfmu.h"

#include "ql_wifi/hw_ctrl/asic/cmm_phy.h"
#include "ql_wifi/mcu/cmd_txbf.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/test_mode/ate.h"

#define PRINT(...) LOG(LOG_BF, LOG_TRACE, __VA_ARGS__)

static constexpr char RULE[] = "===============================================================\n";

// --- functions that set fields of a tag -----------------------------------------------------------------------------
template <const auto &FIELDS, class Tag>
static u32 set_tag_field(Tag *tag, u32 field, u32 value)
{
    FIELDS.set(*tag, field, value);
    return tag->dw[FIELDS.bit_offset(field) / 32];
}

u32 TxBfProfileTag_PfmuIdx(PFMU_PROFILE_TAG1 *tag, u8 idx) { return set_tag_field<kTag1>(tag, TAG1_PFMU_ID, idx); }
u32 TxBfProfileTag_TxBfType(PFMU_PROFILE_TAG1 *tag, u8 type) { return set_tag_field<kTag1>(tag, TAG1_TXBF_TYPE, type); }
u32 TxBfProfileTag_DBW(PFMU_PROFILE_TAG1 *tag, u8 bw) { return set_tag_field<kTag1>(tag, TAG1_DBW, bw); }
u32 TxBfProfileTag_SuMu(PFMU_PROFILE_TAG1 *tag, u8 mu) { return set_tag_field<kTag1>(tag, TAG1_SU_MU, mu); }
u32 TxBfProfileTag_InValid(PFMU_PROFILE_TAG1 *tag, u8 invalid)
{
    return set_tag_field<kTag1>(tag, TAG1_INVALID, invalid);
}

u32 TxBfProfileTag_Mem(PFMU_PROFILE_TAG1 *tag, const u8 columns[4], const u8 rows[4])
{
    for (u32 pair = 0; pair < 4; pair++) {
        set_tag_field<kTag1>(tag, TAG1_COL1 + 2 * pair, columns[pair]);
        set_tag_field<kTag1>(tag, TAG1_ROW1 + 2 * pair, rows[pair]);
    }
    return tag->dw[1];
}

u32 TxBfProfileTag_Matrix(PFMU_PROFILE_TAG1 *tag, u8 nrow, u8 ncol, u8 ng, u8 lm, u8 codebook, u8 htc_exist)
{
    u32 field = TAG1_NROW;
    for (const u8 value : {nrow, ncol, ng, lm, codebook, htc_exist})
        set_tag_field<kTag1>(tag, field++, value);
    return tag->dw[1];
}

u32 TxBfProfileTag_SNR(PFMU_PROFILE_TAG1 *tag, u8 sts0, u8 sts1, u8 sts2, u8 sts3)
{
    u32 field = TAG1_SNR0;
    for (const u8 value : {sts0, sts1, sts2, sts3})
        set_tag_field<kTag1>(tag, field++, value);
    return tag->dw[2];
}

u32 TxBfProfileTag_SmtAnt(PFMU_PROFILE_TAG2 *tag, u16 id) { return set_tag_field<kTag2>(tag, TAG2_SMART_ANT, id); }
u32 TxBfProfileTag_SeIdx(PFMU_PROFILE_TAG2 *tag, u8 idx) { return set_tag_field<kTag2>(tag, TAG2_SE_IDX, idx); }
u32 TxBfProfileTag_RmsdThd(PFMU_PROFILE_TAG2 *tag, u8 threshold)
{
    return set_tag_field<kTag2>(tag, TAG2_RMSD_THD, threshold);
}

u32 TxBfProfileTag_McsThd(PFMU_PROFILE_TAG2 *tag, const u8 l[3], const u8 s[3])
{
    for (u32 streams = 0; streams < 3; streams++) {
        set_tag_field<kTag2>(tag, TAG2_L1SS + 2 * streams, l[streams]);
        set_tag_field<kTag2>(tag, TAG2_S1SS + 2 * streams, s[streams]);
    }
    return tag->dw[1];
}

u32 TxBfProfileTag_TimeOut(PFMU_PROFILE_TAG2 *tag, u8 time) { return set_tag_field<kTag2>(tag, TAG2_TIMEOUT, time); }
u32 TxBfProfileTag_DesiredBW(PFMU_PROFILE_TAG2 *tag, u8 bw) { return set_tag_field<kTag2>(tag, TAG2_DESIRED_BW, bw); }
u32 TxBfProfileTag_DesiredNc(PFMU_PROFILE_TAG2 *tag, u8 ncol)
{
    return set_tag_field<kTag2>(tag, TAG2_DESIRED_NCOL, ncol);
}
u32 TxBfProfileTag_DesiredNr(PFMU_PROFILE_TAG2 *tag, u8 nrow)
{
    return set_tag_field<kTag2>(tag, TAG2_DESIRED_NROW, nrow);
}

// --- printing of reports --------------------------------------------------------------------------------------------
static void print_pfmu_tag1(const PFMU_PROFILE_TAG1 &tag)
{
    const auto f = [&tag](u32 field) { return kTag1.get(tag, field); };
    PRINT("================ TxBf profile Tage1 Info ========================\n");
    for (u32 i = 0; i < std::size(tag.dw); i++)
        PRINT("Row data%d = 0x%x", i, u32(tag.dw[i]));
    PRINT("PFMU ID = %d        Invalid status = %d", f(TAG1_PFMU_ID), f(TAG1_INVALID));
    PRINT("iBf/eBf = %d", f(TAG1_TXBF_TYPE));
    PRINT("DBW   = %d", f(TAG1_DBW));
    PRINT("SU/MU = %d", f(TAG1_SU_MU));
    PRINT("RMSD  = %d", f(TAG1_RMSD));
    PRINT("nrow=%d, ncol=%d, ng=%d, LM=%d, CodeBook=%d, HtcExist=%d", f(TAG1_NROW), f(TAG1_NCOL), f(TAG1_NG),
          f(TAG1_LM), f(TAG1_CODEBOOK), f(TAG1_HTC_EXIST));
    PRINT("Mem Col1 = %d, Mem Row1 = %d, Mem Col2 = %d, Mem Row2 = %d", f(TAG1_COL1), f(TAG1_ROW1), f(TAG1_COL2),
          f(TAG1_ROW2));
    PRINT("Mem Col3 = %d, Mem Row3 = %d, Mem Col4 = %d, Mem Row4 = %d", f(TAG1_COL3), f(TAG1_ROW3), f(TAG1_COL4),
          f(TAG1_ROW4));
    PRINT("STS0_SNR =0x%x, STS1_SNR=0x%x, STS2_SNR=0x%x, STS3_SNR=0x%x", f(TAG1_SNR0), f(TAG1_SNR1), f(TAG1_SNR2),
          f(TAG1_SNR3));
    PRINT("iBf LNA Idx=0x%x", f(TAG1_LNA));
    PRINT(RULE);
}

static void print_pfmu_tag2(const PFMU_PROFILE_TAG2 &tag)
{
    const auto f = [&tag](u32 field) { return kTag2.get(tag, field); };
    PRINT("================ TxBf profile Tage2 Info ========================\n");
    for (u32 i = 0; i < std::size(tag.dw); i++)
        PRINT("Row data%d = 0x%x", i, u32(tag.dw[i]));
    PRINT("Smart antenna ID = 0x%x,  SE index = %d ", f(TAG2_SMART_ANT), f(TAG2_SE_IDX));
    PRINT("RMSD threshold = %d ", f(TAG2_RMSD_THD));
    PRINT("MCS L1SS thd = %d, S1SS thd = %d, L2SS thd = %d, S2SS thd = %d, L3SS thd = %d, S3SS thd = %d", f(TAG2_L1SS),
          f(TAG2_S1SS), f(TAG2_L2SS), f(TAG2_S2SS), f(TAG2_L3SS), f(TAG2_S3SS));
    PRINT("Time out = 0x%x", f(TAG2_TIMEOUT));
    PRINT("Desired BW = %d, Desired Ncol = %d, Desired Nrow = %d", f(TAG2_DESIRED_BW), f(TAG2_DESIRED_NCOL),
          f(TAG2_DESIRED_NROW));
    PRINT(RULE);
}

void TxBfProfileTagPrint(VSMP_ADAPTER *pAd, u8 with_tag2, const u8 *tags)
{
    os_move_mem(&pAd->rPfmuTag1, tags, sizeof pAd->rPfmuTag1);
    os_move_mem(&pAd->rPfmuTag2, tags + sizeof pAd->rPfmuTag1, sizeof pAd->rPfmuTag2);
    print_pfmu_tag1(pAd->rPfmuTag1);
    if (with_tag2 == 1)
        print_pfmu_tag2(pAd->rPfmuTag2);
}

void TxBfProfileDataPrint(VSMP_ADAPTER *pAd, u16 subcarrier, const u8 *data)
{
    os_move_mem(&pAd->rPfmuData, data, sizeof pAd->rPfmuData);
    u32 f[16];
    for (u32 i = 0; i < std::size(f); i++)
        f[i] = kPfmuData.get(pAd->rPfmuData, i);
    PRINT("================ TxBf profile Data - Subcarrier Idx = %d ================\n", subcarrier);
    PRINT("Psi41 = 0x%x, Phi31 = 0x%x, Psi31 = 0x%x, Phi21 = 0x%x, Psi21 = 0x%x, Phi11 = 0x%x", f[5], f[4], f[3], f[2],
          f[1], f[0]);
    PRINT("Psi43 = 0x%x, Phi33 = 0x%x, Psi42 = 0x%x, Phi32 = 0x%x, Psi32 = 0x%x, Phi22 = 0x%x", f[11], f[10], f[9],
          f[8], f[7], f[6]);
    PRINT("SNR00 = 0x%x, SNR01 = 0x%x, SNR02 = 0x%x, SNR03 = 0x%x", f[12], f[13], f[14], f[15]);
    PRINT(RULE);
}

void TxBfProfilePnPrint(u8 bw, const u8 *pn)
{
    constexpr const char *widths[PN_BW_NUM] = {"20M", "40M", "80M", "80M"};
    if (bw >= PN_BW_NUM)
        return;
    const auto value = [pn](u32 i) { return get_bits(pn, kPfmuPn.bit_offset(i), kPfmuPn.width[i]); };
    PRINT("================ TxBf profile PN Info %s ================\n", widths[bw]);
    for (u32 sts = 1; sts <= 2 && bw == PN_BW_NUM - 1; sts++)
        PRINT("%dSTS_TX0 = 0x%x, %dSTS_TX1 = 0x%x", sts, value(2 * sts - 2), sts, value(2 * sts - 1));
    for (u32 sts = 1; sts <= 3 && bw < PN_BW_NUM - 1; sts++) {
        const u32 first = 4 * (sts - 1);
        PRINT("%dSTS_TX0 = 0x%x, %dSTS_TX1 = 0x%x, %dSTS_TX2 = 0x%x, %dSTS_TX3 = 0x%x", sts, value(first), sts,
              value(first + 1), sts, value(first + 2), sts, value(first + 3));
    }
    PRINT(RULE);
}

void TxBfProfileMemAllocMap(const u8 *map)
{
    constexpr u32 rows = 64, columns = 6;
    for (u32 row = 0; row < rows; row++) {
        PRINT("========= PFMU memory allocation map =========\n");
        LOG_PIECE(LOG_BF, LOG_TRACE, "%3d :", row);
        for (u32 column = 0; column < columns; column++, map += 2)
            LOG_PIECE(LOG_BF, LOG_TRACE, "%4d |", map[0] | map[1] << 8);
        LOG_PIECE(LOG_BF, LOG_TRACE, "\n");
        PRINT(RULE);
    }
}

// --- reading and writing profiles -----------------------------------------------------------------------------------
bool TxBfProfileTagRead(VSMP_ADAPTER *pAd, u8 pfmu_idx, u8 is_bfer)
{
    return CmdETxBfPfmuProfileTagRead(pAd, pfmu_idx, is_bfer) == STATUS_OK;
}

bool TxBfProfileTagWrite(VSMP_ADAPTER *pAd, const PFMU_PROFILE_TAG1 *tag1, const PFMU_PROFILE_TAG2 *tag2, u8 pfmu_idx)
{
    const Status status = CmdETxBfPfmuProfileTagWrite(pAd, reinterpret_cast<const u8 *>(tag1),
                                                      reinterpret_cast<const u8 *>(tag2), pfmu_idx);
    print_pfmu_tag1(*tag1);
    print_pfmu_tag2(*tag2);
    return status == STATUS_OK;
}

bool TxBfProfileDataRead(VSMP_ADAPTER *pAd, u8 pfmu_idx, u8 is_bfer, u16 subcarrier)
{
    return CmdETxBfPfmuProfileDataRead(pAd, pfmu_idx, is_bfer, subcarrier) == STATUS_OK;
}

bool TxBfProfileDataWrite(VSMP_ADAPTER *pAd, u8 pfmu_idx, u16 subcarrier, const PFMU_PROFILE_DATA *data)
{
    return CmdETxBfPfmuProfileDataWrite(pAd, pfmu_idx, subcarrier, reinterpret_cast<const u8 *>(data)) == STATUS_OK;
}

bool TxBfProfilePnRead(VSMP_ADAPTER *pAd, u8 pfmu_idx) { return CmdETxBfPfmuProfilePnRead(pAd, pfmu_idx) == STATUS_OK; }

bool TxBfProfilePnWrite(VSMP_ADAPTER *pAd, u8 pfmu_idx, u8 bw, const PFMU_PROFILE_PN *pn)
{
    return CmdETxBfPfmuProfilePnWrite(pAd, pfmu_idx, bw, reinterpret_cast<const u8 *>(pn)) == STATUS_OK;
}

// --- a whole profile from a factory tool ----------------------------------------------------------------------------
struct TOOL_SUBCARRIER {
    u8 value[5][4]; // index of the subcarrier, then the phase angle of each antenna; all big-endian
};
struct PFMU_SUBCARRIER {
    // difference: phase angle of the last antenna minus that of each other antenna; 0 for missing antennas
    le16 index, difference[3];
};
WIRE_SIZE(TOOL_SUBCARRIER, 20);
WIRE_SIZE(PFMU_SUBCARRIER, 8);

static PFMU_SUBCARRIER translate_subcarrier(const TOOL_SUBCARRIER &from, u32 paths, bool second_band)
{
    u16 v[5];
    for (u32 i = 0; i < std::size(v); i++)
        v[i] = u16(from.value[i][2] << 8 | from.value[i][3]);
    const u16 index = v[0] < 32 ? v[0] + 224 : v[0] - 32;
    const auto minus = [](u16 a, u16 b) { return u16(a - b); };
    if (paths == 3)
        return {index, {minus(v[3], v[1]), minus(v[3], v[2]), 0}};
    if (second_band)
        return {index, {minus(v[2], v[1]), 0, 0}};
    return {index, {minus(v[4], v[1]), minus(v[4], v[2]), minus(v[4], v[3])}};
}

void TxBfProfileDataFormatTranslate(VSMP_ADAPTER *pAd, const u8 from[1280], u8 to[512])
{
    const bool second_band = QL_ATEGetBandIdxByIf(pAd) == 1;
    PRINT("%s :: Band index = %d", __func__, second_band);
    const u32 paths = tx_path_num_of_band(pAd, second_band);
    for (u32 i = 0; i < PFMU_20M_SUBCARRIERS; i++) {
        TOOL_SUBCARRIER subcarrier;
        os_move_mem(&subcarrier, from + i * sizeof subcarrier, sizeof subcarrier);
        const PFMU_SUBCARRIER translated = translate_subcarrier(subcarrier, paths, second_band);
        os_move_mem(to + i * sizeof translated, &translated, sizeof translated);
    }
}

bool TxBfProfileDataWrite20MAll(VSMP_ADAPTER *pAd, u8 pfmu_idx, const u8 profile[1280])
{
    u8 translated[PFMU_20M_SUBCARRIERS * sizeof(PFMU_SUBCARRIER)];
    TxBfProfileDataFormatTranslate(pAd, profile, translated);
    return CmdETxBfPfmuProfileDataWrite20MAll(pAd, pfmu_idx, translated) == STATUS_OK;
}
