#include "ql_wifi/embedded/tx_rx/rx_dispatch.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/records/ate.h"
#include "ql_wifi/test_mode/ate_rx.h"

namespace {

namespace rxv { // fields of an RX vector
constexpr HwField Mcs{0, 0x0000003F}, Stbc{0, 0x00000180}, Ldpc{0, 0x00000200};
constexpr HwField Mode{0, 0x00007000}, Bw{0, 0x00018000}, ShortGi{0, 0x00080000};
constexpr HwField Streams{1, 0x18000000}; // number of spatial streams - 1
constexpr HwField Rcpi{3, 0xFFFFFFFF};    // one byte for each receive path
} // namespace rxv

namespace rxv_entry { // fields of an RXV_ENTRY, whose vector starts with word 2
constexpr HwField Kind{3, 0x38000000};
constexpr HwField FagcIB{4, 0x00FF0000}, FagcWB{4, 0xFF000000};
constexpr HwField FreqCount{6, 0x0007FF80}, FreqCountCck{6, 0x0003FF80}, SnrCode{6, 0xFF000000};
constexpr HwField ConditionNumber{9, 0xFFC00000};
} // namespace rxv_entry
constexpr u32 RXV_KIND_CONDITION_NUMBER = 1;
constexpr u32 VECTOR_WORD_OFFSET = 2;

s32 as_signed(u32 byte) { return s8(byte); }

// Stores a channel condition number from the report. After the tenth number, the reports are switched off, except
// during a factory test.
void collect_channel_condition_number(VSMP_ADAPTER *pAd, const RXV_ENTRY *entry)
{
    if (field_get(entry->word, rxv_entry::Kind) != RXV_KIND_CONDITION_NUMBER ||
        pAd->ConditionNumberCount >= CONDITION_NUMBER_NUM)
        return;
    pAd->ConditionNumber[pAd->ConditionNumberCount++] = s32(field_get(entry->word, rxv_entry::ConditionNumber));
    if (pAd->ConditionNumberCount == CONDITION_NUMBER_NUM && !ate_running(pAd))
        set_channel_condition_reports_enabled(pAd, false);
}

} // namespace

void set_channel_condition_reports_enabled(VSMP_ADAPTER *pAd, bool on)
{
    const u32 reports = pAd->CommonCfg.dbdc_mode ? 0x800080 : 0x80;
    reg_update(pAd, 0x1066C, on ? 0xD0 : 0xF0, on ? 0xD0 : 0);
    reg_update(pAd, 0x20C70, reports, on ? reports : 0);
}

u16 rx_vector_rate(const u32 (&words)[2])
{
    const auto get = [&words](HwField field) { return field_get(words, field); };
    const u32 mode = get(rxv::Mode);
    const bool stbc = get(rxv::Stbc);
    u32 mcs = get(rxv::Mcs);
    if (mode == MODE_VHT && !stbc)
        mcs = (mcs & 0xF) | get(rxv::Streams) << 4;
    return rate_bits(mcs, get(rxv::Ldpc), get(rxv::Bw), get(rxv::ShortGi), stbc, mode);
}

void ParseRxVStat(VSMP_ADAPTER *pAd, const RXV_ENTRY *entry)
{
    const auto get = [entry](HwField field) { return field_get(entry->word, field); };
    RXV_STATISTIC &stat = pAd->RxvStat;
    const le32 *vector = entry->word + VECTOR_WORD_OFFSET;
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

void store_rx_signal_and_rate(RX_BLK *pRxBlk, const RXD_VECTOR *vector)
{
    const u32 rcpi = field_get(vector->word, rxv::Rcpi);
    for (u32 chain = 0; chain < 4; chain++)
        pRxBlk->rx_signal[chain] = s8(rcpi_to_dbm(u8(rcpi >> 8 * chain)));
    pRxBlk->rx_rate = rx_vector_rate(pRxBlk->rate_words);
}

void parse_report_vector(VSMP_ADAPTER *pAd, u8 kind, RX_BLK *pRxBlk, const RXV_ENTRY *entry)
{
    if (kind != RXV_OF_REPORT) {
        LOG(LOG_RX, LOG_ERROR, "%s(): invalid Type %u\n", "ParseRxVPacket", kind);
        return;
    }
    for (u32 i = 0; i < std::size(pRxBlk->rxv_words); i++)
        pRxBlk->rxv_words[i] = entry->word[8 + i];
    collect_channel_condition_number(pAd, entry);
    if (pAd->RxvStatOn)
        ParseRxVStat(pAd, entry);
    if (ate_running(pAd))
        QL_ATEUpdateRxStatistic(pAd, ATE_RX_STAT_VECTOR, entry);
    store_rx_rate_words(pRxBlk, entry->word + VECTOR_WORD_OFFSET);
    pRxBlk->rx_rate = rx_vector_rate(pRxBlk->rate_words);
}
