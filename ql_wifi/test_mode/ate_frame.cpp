#include "ql_wifi/test_mode/ate_frame.h"

#include "ql_wifi/embedded/security/random_byte.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/radio/power_tables.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/mac/ql_dmac.h"
#include "ql_wifi/mac/tx_rate.h"
#include "ql_wifi/mcu/cmd_wtbl.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/test_mode/ate.h"

#include <algorithm>

const u8 TemplateFrame[ATE_HEADER_LEN] = {0x88, 0,    0,    0,    0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0x00,
                                          0xAA, 0xBB, 0x12, 0x34, 0x56, 0x00, 0x11, 0x22, 0xAA, 0xBB, 0xCC};

namespace {

constexpr u32 ADDR1_AT = 4, ADDR2_AT = 10, ADDR3_AT = 16;
constexpr u32 DATA_HEADER_LEN = 24, QOS_HEADER_LEN = 26;
enum : u8 { PAYLOAD_ONCE = 0, PAYLOAD_REPEATED = 1, PAYLOAD_RANDOM = 2 };

bool is_beamformed(const ATE_BAND_INFO &band) { return band.ETxBf || band.ITxBf; }

// Returns the WCID of the band's test frames. Both bands use the same WCID, except with PktTxTime: the chip's station
// entry may then contain the rate, so the second band gets an entry of its own. Beamformed frames always use the WCID
// of their receiver.
u8 wcid_of_test_frames(const ATE_CTRL &ate, u8 band_idx)
{
    const ATE_BAND_INFO &band = ate.Band[band_idx];
    return band_idx && band.PktTxTime && !is_beamformed(band) ? u8(ATE_PEER_NUM) : ate.Wcid;
}

u8 spatial_extension(VSMP_ADAPTER *pAd, const ATE_BAND_INFO &band)
{
    const bool by_index = band.TxAntennaSel < 0;
    if (!pAd->BfCertification)
        return by_index ? u8(band.TxAntennaSel) : ant_to_spe_idx(u32(band.TxAntennaSel));
    if (pAd->BfCertificationOn)
        LOG(LOG_BF, LOG_TRACE, "TxInfo.AntPri = 0 \n");
    else
        LOG(LOG_BF, LOG_TRACE, "TxInfo.AntPri = 24 \n");
    return pAd->BfCertificationOn ? 0 : 24;
}

// --- test frames with a given duration -----------------------------------------------------------------------------
// Returns the rate of an MCS, or the first rate for an unknown MCS. rates: table for one spatial stream with the long
// guard interval.
template <u32 SIZE>
u32 rate_of_mcs(const u16 (&rates)[SIZE], u32 mcs)
{
    return rates[mcs < SIZE ? mcs : 0];
}

u32 legacy_rate_100kbps(const ATE_BAND_INFO &band)
{
    constexpr u16 cck[] = {10, 20, 55, 110}, ofdm[] = {60, 90, 120, 180, 240, 360, 480, 540};
    if (band.TxMode == MODE_OFDM)
        return rate_of_mcs(ofdm, band.Mcs);
    return rate_of_mcs(cck, band.Mcs >= 9 && band.Mcs <= 11 ? band.Mcs - 8 : band.Mcs);
}

u32 adjust_rate_for_gi(u32 rate, const ATE_BAND_INFO &band) { return band.Sgi ? rate / 9 * 10 : rate; }

u32 ht_rate_kbps(const ATE_BAND_INFO &band)
{
    constexpr u16 rates[] = {6500, 13000, 19500, 26000, 39000, 52000, 58500, 65000};
    if (band.Mcs == 32)
        return adjust_rate_for_gi(6000, band);
    return adjust_rate_for_gi(rates[band.Mcs % 8] * (band.BW == BW_40 ? 2 : 1) * (band.Mcs / 8 + 1), band);
}

u32 vht_rate_100kbps(const ATE_BAND_INFO &band)
{
    constexpr u16 rates[][10] = {
        {65, 130, 195, 260, 390, 520, 585, 650, 780, 65},
        {135, 270, 405, 540, 810, 1080, 1215, 1350, 1620, 1800},
        {293, 585, 878, 1170, 1755, 2340, 2633, 2925, 3510, 3900},
        {585, 1170, 1755, 2340, 3510, 4680, 5265, 5850, 7020, 7800},
    };
    return adjust_rate_for_gi(rate_of_mcs(rates[band.BW <= BW_160 ? band.BW : u8(BW_20)], band.Mcs), band);
}

struct PPDU_LIMIT { // longest PPDU of a PHY mode. The index of kPpduLimits is MODE_*
    u32 bytes;
    const char *line;
};
constexpr PPDU_LIMIT kPpduLimits[] = {
    {2304, "%s(): Expected txlen > CCK mode PPDU max length, reduce the txlen=%d \n"},
    {2304, "%s(): Expected txlen > OFDM mode PPDU max length, reduce the txlen=%d \n"},
    {65000, "%s(): Expected txlen > HT mode PPDU max length, reduce the txlen=%d \n"},
    {65000, "%s(): Expected txlen > HT mode PPDU max length, reduce the txlen=%d \n"},
    {428800, "%s(): Expected txlen > VHT mode PPDU max length, reduce the txlen=%d \n"},
};

// Writes the rate and the A-MPDU settings of the test frames to their entry in the chip's station table (WTBL).
Status ql_ate_wtbl_cfg(VSMP_ADAPTER *pAd, u8 band_idx)
{
    const ATE_BAND_INFO &band = pAd->ATECtrl.Band[band_idx];
    const u8 wcid = wcid_of_test_frames(pAd->ATECtrl, band_idx);
    const u8 nss = std::max<u8>(band.Nss, 1);
    const u32 r = tx_rate_to_tmi_rate(band.TxMode, band.Mcs, get_nsts_by_mcs(band.TxMode, band.Mcs, band.Stbc, nss),
                                      band.Stbc, band.TxMode == MODE_CCK);
    const bool ht = band.TxMode == MODE_HTMIX || band.TxMode == MODE_HTGREENFIELD, vht = band.TxMode == MODE_VHT;
    const u32 s = band.TxAntennaSel < 0 ? u8(band.TxAntennaSel) : ant_to_spe_idx(u32(band.TxAntennaSel));
    const u32 bw = band.PerPktBW <= BW_160 ? band.PerPktBW : u32(BW_20);
    if (bw != band.PerPktBW)
        LOG(LOG_BF, LOG_ERROR, "%s(): Can't find such bw, use default\n", __func__);
    const WTBL_DW words[] = {
        {2, 0x9FFFFFFF,
         vht  ? 0x60000000
         : ht ? 0x20000000
              : 0u},
        {3, 0xD8E0F000, band.NeedAmpdu ? 0x27000000 | s << 16 | (s & 7) * 01111 : 0},
        {4, 0, band.NeedAmpdu ? 0xFFFFFFFF : 0},
        {5, 0xFFF7C0FF, u32(band.Sgi != 0) << (8 + bw) | bw << 12 | (ht || vht ? 0x80000 : 0)},
        {6, 0, r | r << 12 | r << 24},
        {7, 0, r >> 8 | r << 4 | r << 16 | r << 28},
        {8, 0, r >> 4 | r << 8 | r << 20},
    };
    LOG(LOG_BF, LOG_TRACE, "%s(): phy_mode=%d, mcs=%d, nss=%d, stbc=%d, wtbl_rate=0x%x\n", __func__, band.TxMode,
        band.Mcs, nss, band.Stbc, r);
    AsicSetWPDMA(pAd, PDMA_TX_RX, TRUE);
    constexpr u8 segment = 1;
    ate_mark_station_for_cleanup(pAd, wcid);
    return WtblResetAndDWsSet(pAd, wcid, segment, words);
}

void ql_ate_ampdu_ba_limit(VSMP_ADAPTER *pAd, const ATE_BAND_INFO &band, const WDEV *wdev)
{
    constexpr u32 limits = 0x20A40, no_limit = 0x20A50, sets = 0x8360;
    const u8 set = HcGetWmmIdx(pAd, wdev);
    const u32 window = std::min(band.AmpduCount, 0x3Fu) * 0x01010101;
    if (set >= WMM_SET_NUM)
        LOG(LOG_BF, LOG_ERROR, "%s(): wdev_idx=%d, invalid WmmIdx=%d, reset to 0!\n", __func__, band.wdev_idx, set);
    for (u32 i = 0; i < WMM_SET_NUM; i++)
        if (set == i || set >= WMM_SET_NUM)
            reg_write(pAd, limits + 4 * i, window);
    reg_write(pAd, no_limit, 0);
    for (u32 i = 0; i < WMM_SET_NUM; i++)
        reg_write(pAd, sets + 4 * i, 0);
    LOG(LOG_BF, LOG_TRACE, "%s(): wdev_idx=%d, WmmIdx=%d\n", __func__, band.wdev_idx, set);
}

// Computes length, header length and aggregation of a test frame with the duration PktTxTime, and stores them in
// "band".
void set_frame_size_by_tx_time(ATE_BAND_INFO *band)
{
    u32 length = ql_ate_get_txlen_by_pkt_tx_time(*band);
    if (!length) {
        LOG(LOG_BF, LOG_ERROR, "%s(): Can't get txlen by pkt tx time\n", "QL_ATEGenPkt");
        length = band->TxLength;
    }
    ATE_FRAME_KIND kind = ql_ate_get_hlen_by_pkt_tx_time(*band, length);
    if (!kind.HdrLen) {
        LOG(LOG_BF, LOG_ERROR, "%s(): Can't get hdrlen by pkt tx time\n", "QL_ATEGenPkt");
        kind.HdrLen = DATA_HEADER_LEN;
    }
    length = std::max<u32>(length, kind.HdrLen);
    band->PktLength = length;
    band->PktHdrLen = kind.HdrLen;
    band->NeedQos = kind.NeedQos;
    band->NeedAmsdu = kind.NeedAmsdu;
    band->NeedAmpdu = kind.NeedAmpdu;
    const u32 mpdu = band->TxMode == MODE_VHT ? 6600 : 3996;
    band->MsduLength = kind.NeedAmpdu ? mpdu : length;
    band->AmpduCount = kind.NeedAmpdu ? u8((length + mpdu - 1) / mpdu) : 1;
    LOG(LOG_BF, LOG_TRACE, "%s(): new_txlen/new_hlen=%d/%d, qos/amsdu/ampdu=%d/%d/%d\n", "QL_ATEGenBurstPkt", length,
        kind.HdrLen, kind.NeedQos, kind.NeedAmsdu, kind.NeedAmpdu);
}

// --- the TX descriptor ---------------------------------------------------------------------------------------------
void set_tx_info_rate(TEST_TX_INFO *info, const ATE_BAND_INFO &band)
{
    info->Mcs = band.Mcs;
    info->BandWidth = band.PerPktBW;
    info->ShortGI = band.Sgi;
    info->Stbc = band.Stbc;
    info->Ldpc = band.Ldpc;
    info->PhyMode = band.TxMode;
    info->VhtNss = std::max<u8>(band.Nss, 1);
    if (band.TxMode != MODE_CCK) {
        info->EtxBFEnable = band.ETxBf;
        info->ItxBFEnable = band.ITxBf;
        return;
    }
    const bool short_preamble = band.Mcs >= 9 && band.Mcs <= 11;
    info->Preamble = !short_preamble;
    info->Mcs = short_preamble ? band.Mcs - 9 : band.Mcs;
}

Status QlSetTestFrame(VSMP_ADAPTER *pAd, u8 band_idx, const WDEV *wdev, u32 length, u32 header_len, const u8 *receiver)
{
    const ATE_BAND_INFO &band = pAd->ATECtrl.Band[band_idx];
    const bool ampdu = band.PktTxTime && band.NeedAmpdu;
    const bool qos = band.PktTxTime && (band.NeedQos || band.NeedAmsdu || band.NeedAmpdu);
    TEST_TX_INFO info{.PktLen = u16(length),
                      .WifiHdrLen = u8(header_len),
                      .QueIdx = ampdu ? u8(1) : u8(band.QueIdx),
                      .WmmSet = HcGetWmmIdx(pAd, wdev),
                      .Wcid = wcid_of_test_frames(pAd->ATECtrl, band_idx),
                      .OwnMacIdx = wdev->OmacIdx,
                      .AntPri = spatial_extension(pAd, band),
                      .LongFmt = 1,
                      .FixRate = !ampdu,
                      .BaDisable = !ampdu,
                      .TxS2Host = pAd->ATECtrl.TxsEnable,
                      .TxS2Mcu = pAd->ATECtrl.TxsEnable,
                      .RemainTxCnt = ampdu ? u8(1) : u8(15)};
    if (qos) {
        info.Type = 2;
        info.SubType = 8;
        info.HdrPad = HDR_PAD_MODE;
    } else {
        info.BmcPkt = receiver[0] & 1;
    }
    const TMR_CTRL *tmr = pAd->pTmrCtrlStruct;
    info.TimingMeasure = tmr && tmr->role == TMR_INITIATOR;
    set_tx_info_rate(&info, band);
    constexpr u8 extensions = 24;
    info.PowerOffset = u8(std::clamp<s32>(
        SKUTxPwrOffsetGet(pAd, band_idx, band.PerPktBW, band.TxMode, band.Mcs, band.Nss, info.AntPri >= extensions),
        -16, 15));
    LOG(LOG_BF, LOG_TRACE, "%s(): TxInfo.Wcid/Wmmset/QueIdx=%d/%d/%d\n", __func__, info.Wcid, info.WmmSet, info.QueIdx);
    return QlWriteTMacInfo(pAd, txd_at(band.TestBuf), &info);
}

// --- header and payload --------------------------------------------------------------------------------------------
void QlATEPayloadInit(VSMP_ADAPTER *pAd, const ATE_BAND_INFO &band, std::span<u8> payload)
{
    const u32 pattern = std::min(band.PayloadLen, ATE_PATTERN_MAX);
    LOG(LOG_BF, LOG_INFO, "%s, len:%d, band_idx:%u, len:%u, pl_len:%u, policy:%x\n", __func__, payload.size(),
        &band - pAd->ATECtrl.Band, band.TxLength, band.PayloadLen, band.FixedPayload);
    LOG(LOG_BF, LOG_INFO, "%s, payload:%x\n", __func__, band.Payload[0]);
    if (band.FixedPayload == PAYLOAD_RANDOM) {
        for (u8 &byte : payload)
            byte = RandomByte(pAd);
        return;
    }
    if (!pattern)
        return;
    if (band.FixedPayload == PAYLOAD_ONCE)
        payload = payload.first(std::min<std::size_t>(pattern, payload.size()));
    for (u32 i = 0; i < payload.size(); i++)
        payload[i] = band.Payload[i % pattern];
}

#define PRINT(...) LOG_PIECE(LOG_BF, LOG_OFF, __VA_ARGS__)
void dump_frame(VSMP_ADAPTER *pAd, std::span<const u8> descriptor, std::span<const u8> frame, u32 header_len)
{
    PRINT("[TXCONTENT DUMP START]\n");
    dump_tmac_info(pAd, reinterpret_cast<const TMAC_TXD *>(descriptor.data()));
    PRINT("[TXD RAW]: ");
    for (const u8 byte : descriptor)
        PRINT("%04x", byte);
    constexpr const char *lines[] = {"\nADDR1: %pM\n", "ADDR2: %pM\n", "ADDR3: %pM\n"};
    const u8 *addr = &frame[ADDR1_AT];
    for (const char *line : lines) {
        PRINT(line, addr);
        addr += ADDR_LEN;
    }
    PRINT("FC: %04x\n", frame[0] | frame[1] << 8);
    PRINT("\tFrom DS: %x\n", frame[1] >> 1 & 1);
    PRINT("\tTo DS: %x\n", frame[1] & 1);
    PRINT("[CONTENT RAW]: ");
    for (const u8 byte : frame.subspan(header_len))
        LOG_PIECE(LOG_BF, LOG_INFO, "%02x", byte);
    PRINT("\n[TXCONTENT DUMP END]\n");
}
#undef PRINT

Status build_test_frame(VSMP_ADAPTER *pAd, u8 band_idx, const WDEV *wdev)
{
    ATE_CTRL &ate = pAd->ATECtrl;
    ATE_BAND_INFO &band = ate.Band[band_idx];
    const u32 descriptor_len = pAd->chipCap.tx_hw_hdr_len;
    const u32 length = band.PktTxTime ? band.MsduLength : band.TxLength,
              header_len = band.PktTxTime ? band.PktHdrLen : band.HdrLen;
    if (length < header_len || length > ATE_TEST_BUF_LEN - descriptor_len || header_len > ATE_HEADER_LEN)
        return STATUS_FAIL;

    const u8 *receiver = band.Addr1;
    if (is_beamformed(band)) {
        if (ate.Wcid < 1 || ate.Wcid >= ATE_PEER_NUM)
            ate.Wcid = 1;
        receiver = ate.Peer[ate.Wcid].Addr;
    }
    os_zero_mem(band.TestBuf, ATE_TEST_BUF_LEN);
    band.FrameLen = 0;
    if (const Status status = QlSetTestFrame(pAd, band_idx, wdev, length, header_len, receiver); status != STATUS_OK)
        return status;

    u8 *frame = band.TestBuf + descriptor_len;
    os_move_mem(frame, band.Header, header_len);
    os_move_mem(frame + ADDR1_AT, receiver, ADDR_LEN);
    os_move_mem(frame + ADDR2_AT, band.Addr2, ADDR_LEN);
    os_move_mem(frame + ADDR3_AT, band.Addr3, ADDR_LEN);
    QlATEPayloadInit(pAd, band, {frame + header_len, length - header_len});
    band.FrameLen = length;
    band.FrameWcid = band.PktTxTime ? wcid_of_test_frames(ate, band_idx) : u8(0);
    // Makes the next transmission build TestPkt again, from the new frame.
    band.PktReady = 0;
    if (ate.en_log & ATE_LOG_TXDUMP)
        dump_frame(pAd, {band.TestBuf, descriptor_len}, {frame, length}, header_len);
    return STATUS_OK;
}

} // namespace

u8 ant_to_spe_idx(u32 paths)
{
    constexpr u8 ant_to_spe_idx_map[] = {0, 0, 1, 0, 3, 2, 4, 0, 9, 8, 6, 10, 16, 12, 18, 0};
    return paths < std::size(ant_to_spe_idx_map) ? ant_to_spe_idx_map[paths] : 0;
}

u32 ql_ate_get_txlen_by_pkt_tx_time(const ATE_BAND_INFO &band)
{
    const bool vht = band.TxMode == MODE_VHT, legacy = band.TxMode <= MODE_OFDM;
    if (band.TxMode > MODE_VHT)
        return 0;
    const u32 rate = vht ? vht_rate_100kbps(band) : legacy ? 100 * legacy_rate_100kbps(band) : ht_rate_kbps(band);
    const u64 length = div64_u64(u64(band.PktTxTime) * rate, vht ? 80 : 8000);
    LOG(LOG_BF, LOG_TRACE, "%s(): phy_mode=%d, mcs/mcs_1ss=%d/%d, nss=%d, bw/bw_fact=%d/%d, sgi=%d\n", __func__,
        band.TxMode, band.Mcs, band.Mcs % 8, band.Nss, band.BW, band.BW == BW_40 ? 2 : 1, band.Sgi);
    LOG(LOG_BF, LOG_TRACE, "%s(): txlen=%d, pkt_tx_time=%d, tx_data_rate=%d\n", __func__, length, band.PktTxTime, rate);
    const PPDU_LIMIT &longest = kPpduLimits[band.TxMode];
    if (length <= longest.bytes)
        return u32(length);
    LOG(LOG_BF, LOG_ERROR, longest.line, __func__, longest.bytes);
    return longest.bytes;
}

ATE_FRAME_KIND ql_ate_get_hlen_by_pkt_tx_time(const ATE_BAND_INFO &band, u32 length)
{
    constexpr u32 shortest = 23, msdu = 2304, ht_amsdu = 4096, vht_mpdu = 6700;
    const bool vht = band.TxMode == MODE_VHT;
    if (length < shortest)
        return {.HdrLen = u8(band.HdrLen)};
    ATE_FRAME_KIND kind{.HdrLen = DATA_HEADER_LEN};
    if (band.TxMode <= MODE_OFDM) {
        if (length > msdu)
            LOG(LOG_BF, LOG_ERROR, "%s(): Can't generate frame with such length for CCK/OFDM mode!! \n", __func__);
    } else if (vht || length > msdu) {
        const bool aggregates = length > (vht ? vht_mpdu : ht_amsdu);
        kind = {.HdrLen = QOS_HEADER_LEN, .NeedQos = 1, .NeedAmsdu = !vht || aggregates, .NeedAmpdu = aggregates};
    }
    LOG(LOG_BF, LOG_TRACE, "%s(): pkt_len=%d, need_qos/amsdu/ampdu/dataframe/hlen=%d/%d/%d/%d/%d\n", __func__, length,
        kind.NeedQos, kind.NeedAmsdu, kind.NeedAmpdu, kind.NeedQos, kind.HdrLen);
    return kind;
}

Status ql_ate_mcs32_handle(VSMP_ADAPTER *pAd, u8 wcid, u8 bw)
{
    constexpr u8 segment = 1, word = 5;
    ate_mark_station_for_cleanup(pAd, wcid);
    return WtblDwSet(pAd, wcid, segment, word, 0xFFFFCFFF, u32(bw & 3) << 12);
}

Status QL_ATEGenPkt(VSMP_ADAPTER *pAd, u8 band_idx)
{
    ATE_BAND_INFO *band = find_ate_band(pAd, band_idx);
    if (!band || !band->TestBuf) {
        LOG(LOG_BF, LOG_ERROR, "%s(): NULL buf, band_idx:%u\n", __func__, band_idx);
        return STATUS_FAIL;
    }
    const WDEV *wdev = ate_wdev_of_band(pAd, band_idx);
    if (!wdev) {
        LOG(LOG_BF, LOG_ERROR, "%s():: Cannot get Wdev by idx:%d\n", "QlSetTestFrame", band->wdev_idx);
        return STATUS_INVALID;
    }
    if (band->PktTxTime) {
        set_frame_size_by_tx_time(band);
        if (band->NeedAmpdu) {
            if (const Status status = ql_ate_wtbl_cfg(pAd, band_idx); status != STATUS_OK)
                return status;
            ql_ate_ampdu_ba_limit(pAd, *band, wdev);
        }
    }
    return build_test_frame(pAd, band_idx, wdev);
}
