#include "ql_wifi/embedded/tx_rx/rx_dispatch.h"
#include "ql_wifi/hw_ctrl/registers.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/test_mode/ate.h"

namespace {

namespace rxv { // fields of an RX vector
constexpr HwField Mcs{0, 0x0000003F}, StbcLow{0, 0x00000080}, StbcHigh{0, 0x00000100}, Ldpc{0, 0x00000200};
constexpr HwField Mode{0, 0x00007000}, Bw{0, 0x00018000}, ShortGi{0, 0x00080000};
constexpr HwField Streams{1, 0x18000000}; // less one
constexpr HwField Rcpi{3, 0xFFFFFFFF};    // a byte for each chain
} // namespace rxv

namespace rxv_entry { // fields of an RXV_ENTRY, whose vector starts with word 2
constexpr HwField Kind{3, 0x38000000};
constexpr HwField FagcIB{4, 0x00FF0000}, FagcWB{4, 0xFF000000};
constexpr HwField FreqCount{6, 0x0007FF80}, FreqCountCck{6, 0x0003FF80}, SnrCode{6, 0xFF000000};
constexpr HwField ConditionNumber{9, 0xFFC00000};
} // namespace rxv_entry
constexpr u32 RXV_KIND_CONDITION_NUMBER = 1;
constexpr u32 VECTOR_AT = 2;

s32 dbm(u8 rcpi) { return (rcpi - 220) / 2; }
s32 as_signed(u32 byte) { return s8(byte); }

void set_rate(RX_BLK *pRxBlk, const le32 *vector)
{
    const u32 words[] = {vector[0], vector[1]};
    const auto get = [&words](HwField field) { return u16(field_get(words, field)); };
    TX_RATE_WORD rate{.MCS = get(rxv::Mcs),
                      .ldpc = get(rxv::Ldpc),
                      .BW = get(rxv::Bw),
                      .ShortGI = get(rxv::ShortGi),
                      .STBC = u16(get(rxv::StbcLow) | get(rxv::StbcHigh)),
                      .MODE = get(rxv::Mode)};
    if (rate.MODE == MODE_VHT && !rate.STBC)
        rate.MCS = u16((rate.MCS & 0xF) | get(rxv::Streams) << 4);
    pRxBlk->rx_rate = rate_bits(rate);
}

// The collection ends with the tenth number.
void collect_condition_number(VSMP_ADAPTER *pAd, const RXV_ENTRY *entry)
{
    if (field_get(entry->word, rxv_entry::Kind) != RXV_KIND_CONDITION_NUMBER ||
        pAd->ConditionNumberCount >= CONDITION_NUMBER_NUM)
        return;
    pAd->ConditionNumber[pAd->ConditionNumberCount++] = s32(field_get(entry->word, rxv_entry::ConditionNumber));
    if (pAd->ConditionNumberCount < CONDITION_NUMBER_NUM || ate_running(pAd))
        return;
    reg_update(pAd, 0x1066C, 0xF0, 0);
    reg_update(pAd, 0x20C70, pAd->CommonCfg.dbdc_mode ? 0x800080 : 0x80, 0);
}

} // namespace

void ParseRxVStat(VSMP_ADAPTER *pAd, const RXV_ENTRY *entry)
{
    const auto get = [entry](HwField field) { return field_get(entry->word, field); };
    RXV_STATISTIC &stat = pAd->RxvStat;
    const le32 *vector = entry->word + VECTOR_AT;
    if (field_get(vector, rxv::Mode) >= MODE_HTMIX)
        stat.FreqOffset = get(rxv_entry::FreqCount) * 10000 * (2u << field_get(vector, rxv::Bw)) >> 15;
    else
        stat.FreqOffset = get(rxv_entry::FreqCountCck) * 1000 >> 11;
    for (u32 chain = 0; chain < std::size(stat.Rcpi); chain++)
        stat.Rcpi[chain] = as_signed(entry->word[5] >> 8 * chain);
    for (s32 &rssi : stat.FagcRssiIB)
        rssi = as_signed(get(rxv_entry::FagcIB));
    for (s32 &rssi : stat.FagcRssiWB)
        rssi = as_signed(get(rxv_entry::FagcWB));
    stat.Snr = s32(get(rxv_entry::SnrCode) / 4) - 16;
}

void ParseRxVPacket(VSMP_ADAPTER *pAd, u8 kind, RX_BLK *pRxBlk, const void *vector)
{
    constexpr u8 type_mask = 0x0C, data = 0x08;
    if (kind == RXV_OF_FRAME) {
        const auto *frame = static_cast<const RXD_VECTOR *>(vector);
        if ((pRxBlk->pHeader[0] & type_mask) != data) {
            const u32 rcpi = field_get(frame->word, rxv::Rcpi);
            for (u32 chain = 0; chain < 4; chain++)
                pRxBlk->rx_signal[chain] = s8(dbm(u8(rcpi >> 8 * chain)));
        }
        set_rate(pRxBlk, frame->word);
        return;
    }
    if (kind != RXV_OF_REPORT) {
        LOG(LOG_RX, LOG_ERROR, "%s(): invalid Type %u\n", __func__, kind);
        return;
    }

    const auto *entry = static_cast<const RXV_ENTRY *>(vector);
    for (u32 i = 0; i < std::size(pRxBlk->rxv_words); i++)
        pRxBlk->rxv_words[i] = entry->word[8 + i];
    collect_condition_number(pAd, entry);
    if (pAd->RxvStatOn)
        ParseRxVStat(pAd, entry);
    if (ate_running(pAd))
        QL_ATEUpdateRxStatistic(pAd, ATE_RX_STAT_VECTOR, entry);
    set_rate(pRxBlk, entry->word + VECTOR_AT);
}
