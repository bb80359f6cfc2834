#include "ql_wifi/test_mode/ate_rx.h"

#include "ql_wifi/embedded/common/commands/cmm_cfg.h"
#include "ql_wifi/embedded/common/power/rssi.h"
#include "ql_wifi/embedded/tx_rx/rx_dispatch.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/mcu/cmd_test.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/test_mode/ate.h"
#include "ql_wifi/test_mode/ate_log.h"
#include "ql_wifi/test_mode/ate_radio.h"
#include "ql_wifi/test_mode/ate_tx.h"

#include <algorithm>

// --- start and stop of the reception -------------------------------------------------------------------------------
static void clear_rx_counts_not_read_by_tool(VSMP_ADAPTER *pAd)
{
    ATE_CTRL &ate = pAd->ATECtrl;
    if (!ate.ToolOpened) // the factory tool clears this counter by a command of its own
        os_zero_mem(ate.RxStat.RxCount, sizeof ate.RxStat.RxCount);
    pAd->RxWithCrc = 0;
}

static Status restart_phy_counters(VSMP_ADAPTER *pAd)
{
    for (u8 band = 0; band < ate_band_count(pAd); band++)
        for (const u8 control : {0, 1})
            if (const Status status = QlCmdSetPhyCounter(pAd, control, band); status != STATUS_OK)
                return status;
    return STATUS_OK;
}

Status QL_ATEStartRx(VSMP_ADAPTER *pAd, u8 band_idx)
{
    constexpr u32 settle_ms = 30;
    if (const Status refused = ate_check_start_allowed(pAd, band_idx, ATE_START_RX); refused != STATUS_OK)
        return refused;
    ATE_BAND_INFO *band = &pAd->ATECtrl.Band[band_idx];
    if (band->Mode & ATE_MODE_BIT_RXFRAME)
        return STATUS_OK;
    Status status = ate_quiesce_band(pAd, band_idx, true);
    if (status == STATUS_OK && band->TxPending)
        status = QlATESetMacTxRx(pAd, ATE_MAC_TX, TRUE, band_idx);
    clear_rx_counts_not_read_by_tool(pAd);
    AsicSetWPDMA(pAd, PDMA_TX_RX, TRUE);
    if (status == STATUS_OK)
        status = QlATESetMacTxRx(pAd, ATE_MAC_RXV, TRUE, band_idx);
    if (status == STATUS_OK)
        status = restart_phy_counters(pAd);
    if (status != STATUS_OK)
        return status;
    msleep(settle_ms);
    band->Mode |= ATE_MODE_BIT_RXFRAME;
    return STATUS_OK;
}

Status QL_ATEStopRx(VSMP_ADAPTER *pAd, u8 band_idx)
{
    ATE_BAND_INFO *band = find_ate_band(pAd, band_idx);
    if (!band)
        return STATUS_FAIL;
    const Status status = QlATESetMacTxRx(pAd, ATE_MAC_RXV, FALSE, band_idx);
    band->Mode &= ~ATE_MODE_BIT_RXFRAME;
    return status;
}

// --- a received frame ----------------------------------------------------------------------------------------------
void QL_ATESampleRssi(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk)
{
    ATE_RX_STATISTIC &stat = pAd->ATECtrl.RxStat;
    if (const u32 groups = field_get(pRxBlk->rmac_info->word, rxd::GroupValid); groups & RXD_GROUP_3)
        // Stores the signal strength here, because the receive path doesn't do this for data frames.
        store_rx_signal_and_rate(pRxBlk, rxd_vector(pRxBlk->rmac_info, groups));
    const u8 channel = u8(field_get(pRxBlk->rmac_info->word, rxd::ChFrequency));
    const u32 paths = std::min<u32>(pAd->Antenna >> 4 & 0xF, std::size(stat.LastRssi));
    for (u8 path = 0; path < paths; path++) {
        stat.Snr[path] = 0; // the chip reports no SNR with a frame
        if (!pRxBlk->rx_signal[path])
            continue;
        const s8 rssi = ConvertToRssi(pAd, pRxBlk->rx_signal, path, channel);
        const bool first = stat.MaxRssi[path] == -1; // MaxRssi is -1 after a reset
        stat.LastRssi[path] = rssi;
        stat.MaxRssi[path] = first ? rssi : std::max(stat.MaxRssi[path], rssi);
        stat.MinRssi[path] = std::min(stat.MinRssi[path], rssi);
        stat.AvgRssiX8[path] = s16(stat.AvgRssiX8[path] + rssi - stat.AvgRssi[path]);
        stat.AvgRssi[path] = s8(stat.AvgRssiX8[path] >> 3);
    }
    stat.RssiCount++;
}

void QL_ATERxDoneHandle(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk)
{
    constexpr u32 frame = 2;
    const u8 channel = u8(field_get(pRxBlk->rmac_info->word, rxd::ChFrequency));
    pAd->ReceivedFragmentCount++;
    if (pRxBlk->rmac_info->word[0] >> 29 == frame)
        LOG(LOG_BF, LOG_INFO, "\t\tChFrequency=%x, band0:%x, band1:%x\n", channel, reg_read(pAd, 0x21230),
            reg_read(pAd, 0x21330));
    QL_ATESampleRssi(pAd, pRxBlk);
    u32 *count = pAd->ATECtrl.RxStat.RxCount;
    count[0]++;
    if (HcGetBandByChannel(pAd, channel) == 1)
        count[1]++;
}

// --- reported RX vectors -------------------------------------------------------------------------------------------
namespace {

namespace rxv { // fields of RXV_ENTRY, which has two words before the RX vector
constexpr HwField Mcs{2, 0x0000007F}, Stbc{2, 0x00000180}, Ldpc{2, 0x00000200}, Mode{2, 0x00007000};
constexpr HwField Bw{2, 0x00018000}, ShortGi{2, 0x00080000};
constexpr HwField GroupId{3, 0x07E00000}, Nsts{3, 0x38000000}, Mu{3, 0x40000000};
constexpr HwField FagcIB{4, 0x00FF0000}, FagcWB{4, 0xFF000000};
constexpr HwField FreqCount{6, 0x0007FF80}, FreqCountCck{6, 0x0003FF80}, SnrCode{6, 0xFF000000};
constexpr HwField Word9{10, 0x00FFFFFF};
} // namespace rxv
constexpr u32 VECTOR_WORD_OFFSET = 2;

void print_rx_vector_fields(const RXV_ENTRY &entry)
{
    struct LINE {
        const char *text;
        HwField field;
    };
    constexpr LINE lines[] = {{"\t\tMCS=%d\n", rxv::Mcs},     {"\t\tBW=%d\n", rxv::Bw},
                              {"\t\tSGI=%d\n", rxv::ShortGi}, {"\t\tSTBC=%d\n", rxv::Stbc},
                              {"\t\tLDPC=%d\n", rxv::Ldpc},   {"\t\tNsts=%d\n", rxv::Nsts}};
    const u32 mode = field_get(entry.word, rxv::Mode);
    LOG(LOG_BF, LOG_OFF, "\t\tPhyMode=%d(%s)\n", mode, get_phymode_str(u8(mode)));
    for (const LINE &line : lines)
        LOG(LOG_BF, LOG_OFF, line.text, field_get(entry.word, line.field));
}

u32 frequency_offset(const RXV_ENTRY &entry)
{
    const char *name = "QL_ATEUpdateRxStatistic";
    if (field_get(entry.word, rxv::Mode) == MODE_CCK) {
        LOG(LOG_BF, LOG_INFO, "\t%s, MODE_CCK RX\n", name);
        return field_get(entry.word, rxv::FreqCountCck) * 1000 >> 11;
    }
    LOG(LOG_BF, LOG_INFO, "\t%s, MODE_OFDM RX\n", name);
    return field_get(entry.word, rxv::FreqCount) * (2u << field_get(entry.word, rxv::Bw)) * 10000 >> 15;
}

void update_stats_and_log_rx_vector(VSMP_ADAPTER *pAd, const RXV_ENTRY &entry)
{
    constexpr u32 group_last = 62;
    const auto get = [&entry](HwField field) { return field_get(entry.word, field); };
    const auto as_signed = [](u32 byte) { return s32(s8(byte)); };
    ATE_CTRL &ate = pAd->ATECtrl;
    ATE_RX_STATISTIC &stat = ate.RxStat;
    stat.FreqOffset = frequency_offset(entry);
    for (u32 path = 0; path < std::size(stat.Rcpi); path++) {
        stat.Rcpi[path] = entry.word[5].byte[path];
        stat.FagcRssiIB[path] = as_signed(get(rxv::FagcIB));
        stat.FagcRssiWB[path] = as_signed(get(rxv::FagcWB));
    }
    stat.SNR0 = s32(get(rxv::SnrCode) / 4) - 16;
    if (const u32 group = get(rxv::GroupId); get(rxv::Mu) && group >= 1 && group <= group_last) {
        stat.MuCount++;
        LOG(LOG_BF, LOG_TRACE, "%s, get MU packet #%d\n", "QL_ATEUpdateRxStatistic", stat.MuCount);
    }
    stat.LastMcs = get(rxv::Mcs);
    stat.LastWord9 = get(rxv::Word9);
    stat.LastFagcRssiIB = stat.FagcRssiIB[0];
    if (ate.en_log & ATE_LOG_RXV)
        QL_ATEInsertLog(pAd, entry.word + VECTOR_WORD_OFFSET, ATE_LOG_RXV,
                        sizeof(RXV_ENTRY) - VECTOR_WORD_OFFSET * sizeof(le32));
    if (ate.en_log & ATE_LOG_RXINFO)
        print_rx_vector_fields(entry);
    else
        LOG(LOG_BF, LOG_INFO, "%s, EN_LOG:%x\n", "QL_ATEUpdateRxStatistic", ate.en_log);
}

} // namespace

u32 QL_ATEUpdateRxStatistic(VSMP_ADAPTER *pAd, u32 request, const void *record)
{
    ATE_RX_STATISTIC &stat = pAd->ATECtrl.RxStat;
    switch (request) {
    case ATE_RX_STAT_VECTOR:
        update_stats_and_log_rx_vector(pAd, *static_cast<const RXV_ENTRY *>(record));
        return 0;
    case 1:
        return 2;
    case ATE_RX_STAT_RESET:
        os_zero_mem(&stat, sizeof stat);
        std::fill(std::begin(stat.MaxRssi), std::end(stat.MaxRssi), s8(-1));
        return 0;
    case ATE_RX_STAT_MAC:
        return stat.RxMacCount = static_cast<const ATE_MAC_STATISTIC *>(record)->RxMacCount;
    default:
        return 3;
    }
}
