#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_host.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/mac/mib.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/text.h"

#include <utility>

namespace {

#define PRINT(...) LOG(LOG_HIF, LOG_OFF, __VA_ARGS__)

struct Row {
    u32 offset; // offset in the band's block of registers
    u32 mask;
    const char *text;
};
constexpr u32 BEACONS = 0x10, CH_BUSY = 0x48;
constexpr u32 ALL = 0xFFFFFFFF, LOW = 0x0000FFFF, HIGH = 0xFFFF0000, BITS_24 = 0x00FFFFFF;

constexpr Row kControl[] = {
    {0x00, ALL, "MIB Status Control=0x%x\n"},
    {0x04, ALL, "MIB Per-BSS Status Control=0x%x\n"},
};
constexpr Row kTiming[] = {
    {0x20, ALL, "\tChannelIdleCnt=0x%x\n"},      {0x2C, BITS_24, "\tCCA_NAV_Tx_Time=0x%x\n"},
    {0x30, 0x03FFFFFF, "\tRx_MDRDY_CNT=0x%x\n"}, {0x34, LOW, "\tCCK_MDRDY=0x%x\n"},
    {0x38, LOW, "\tOFDM_MDRDY=0x%x\n"},          {0x38, HIGH, "\tOFDM_GREEN_MDRDY=0x%x\n"},
    {CH_BUSY, ALL, "\tPCCA_TIME=0x%x\n"},        {0x4C, BITS_24, "\tSCCA_TIME=0x%x\n"},
    {0x50, BITS_24, "\tPED_TIME=0x%x\n"},
};
constexpr Row kTx[] = {
    {BEACONS, ALL, "\tBeaconTxCnt=0x%x\n"},
    {0x54, LOW, "\tTx 40MHz Cnt=0x%x\n"},
    {0x58, LOW, "\tTx 80MHz Cnt=0x%x\n"},
    {0x5C, LOW, "\tTx 160MHz Cnt=0x%x\n"},
};
constexpr Row kAmpdu[] = {
    {0x3C, LOW, "\tAMPDU Pkt Cnt=0x%x\n"},
    {0x40, BITS_24, "\tAMPDU MPDU Pkt Cnt=0x%x\n"},
    {0x44, BITS_24, "\tAMPDU MPDU Ack Pkt Cnt=0x%x\n"},
    {0xA8, LOW, "\tTx Agg Range 1=0x%x\n"},
    {0xA8, HIGH, "\tTx Agg Range 2~5=0x%x\n"},
    {0xAC, LOW, "\tTx Agg Range 6~15=0x%x\n"},
    {0xAC, HIGH, "\tTx Agg Range 16~22=0x%x\n"},
    {0xB0, LOW, "\tTx Agg Range 23~33=0x%x\n"},
    {0xB0, HIGH, "\tTx Agg Range 34~49=0x%x\n"},
    {0xB4, LOW, "\tTx Agg Range 50~57=0x%x\n"},
    {0xB4, HIGH, "\tTx Agg Range 58~64=0x%x\n"},
};
constexpr Row kMu[] = {
    {0x90, LOW, "\tMUBF Tx Cnt=0x%x\n"},
    {0x90, HIGH, "\tMU Tx Success MPDU Cnt=0x%x\n"},
    {0x94, LOW, "\tMU to SU PPDU Cnt=0x%x\n"},
};
constexpr Row kRx[] = {
    {0x1C, HIGH, "\tVector Mismatch Cnt=0x%x\n"}, {0x1C, LOW, "\tDelimiter Fail Cnt=0x%x\n"},
    {0x14, LOW, "\tRxFCSErrCnt=0x%x\n"},          {0x18, LOW, "\tRxFifoFullCnt=0x%x\n"},
    {0x18, HIGH, "\tRxLenMismatch=0x%x\n"},       {0x24, ALL, "\tRxMPDUCnt=0x%x\n"},
    {0x28, LOW, "\tRx PF Drop=0x%x\n"},
};
constexpr Row kDelimiters[] = {
    {0xB8, LOW, "\tDummy delimiter insertion range 0=0x%x\n"},
    {0xB8, HIGH, "\tDummy delimiter insertion range 1=0x%x\n"},
    {0xBC, LOW, "\tDummy delimiter insertion range 2=0x%x\n"},
    {0xBC, HIGH, "\tDummy delimiter insertion range 3=0x%x\n"},
};

constexpr u32 BSS_COUNTERS = 0x100, BSS_NUM = 4; // four words for each BSS: TX frames, TX bytes, RX frames, RX bytes
// One word for each BSS: TX frames in the low half, RX frames in the high half.
constexpr u32 MBSS_COUNTERS = 0x140, MBSS_NUM = 16;

struct Section {
    const char *title;
    std::span<const Row> rows;
};
constexpr Section kSections[] = {
    {nullptr, kControl},
    {"===Phy/Timing Related Counters===\n", kTiming},
    {"===Tx Related Counters(Generic)===\n", kTx},
    {"===AMPDU Related Counters===\n", kAmpdu},
    {"===MU Related Counters===\n", kMu},
    {"===Rx Related Counters(Generic)===\n", kRx},
};

u32 mib_block_address(u32 band) { return 0x24800 + 0x200 * band; }

// Reads the counters of a band for printing. Reading clears the registers, so collect_raw_mib_counters() first adds
// their values to the driver's statistics.
struct Counters {
    VSMP_ADAPTER *pAd;
    u32 band;
    MIB_RAW raw = collect_raw_mib_counters(pAd, band, true);

    u32 read(u32 offset) const
    {
        const struct {
            u32 offset, value;
        } taken[] = {{0x14, raw.FcsErr},       {0x18, raw.FifoFull},    {0x30, raw.Mdrdy},       {0x40, raw.AmpduMpdus},
                     {0x44, raw.AmpduSuccess}, {0xA8, raw.AggRangeLow}, {0xAC, raw.AggRangeHigh}};
        for (const auto &counter : taken)
            if (counter.offset == offset)
                return counter.value;
        if (offset == BEACONS) {
            BCN_WATCH &watch = pAd->BcnWatch[band];
            const u32 printed = std::exchange(watch.SentCountAtPrint, update_sent_beacon_total(pAd, band));
            return watch.SentCountAtPrint - printed;
        }
        if (offset != CH_BUSY)
            return reg_read(pAd, mib_block_address(band) + offset);
        const u32 before = u32(pAd->ChBusyTotal[band]);
        return update_ch_busy_total(pAd, u8(band)) - before;
    }
};

// Prints a list of counters. If a register contains two counters, it is read only once, because reading clears it.
void print_counter_rows(const Counters &counters, std::span<const Row> rows)
{
    u32 value = 0;
    const Row *last = nullptr;
    for (const Row &row : rows) {
        if (!last || last->offset != row.offset)
            value = counters.read(row.offset);
        PRINT(row.text, field_get(value, row.mask));
        last = &row;
    }
}

void print_bss_counters(VSMP_ADAPTER *pAd, u32 band)
{
    const u32 base = mib_block_address(band);
    PRINT("===Per-BSS Related Tx/Rx Counters===\n");
    PRINT("BSS Idx   TxCnt/DataCnt  TxByteCnt  RxOkCnt/DataCnt  RxByteCnt\n");
    for (u32 bss = 0; bss < BSS_NUM; bss++) {
        const u32 at = base + BSS_COUNTERS + 16 * bss;
        PRINT("%d\t0x%x\t0x%x\t0x%x\t0x%x\n", bss, reg_read(pAd, at), reg_read(pAd, at + 4), reg_read(pAd, at + 8),
              reg_read(pAd, at + 12));
    }
    PRINT("===Per-MBSS Related MIB Counters===\n");
    PRINT("MBSSIdx   TxOkCnt  RxOkCnt\n");
    for (u32 bss = 0; bss < MBSS_NUM; bss++) {
        const u32 value = reg_read(pAd, base + MBSS_COUNTERS + 4 * bss);
        PRINT("%d\t0x%x\t0x%x\n", bss, value & 0xFFFF, value >> 16);
    }
}

void print_band_counters(VSMP_ADAPTER *pAd, u32 band)
{
    const Counters counters{pAd, band};
    PRINT("Band %d MIB Status\n", band);
    for (const Section &section : kSections) {
        if (section.title)
            PRINT(section.title);
        print_counter_rows(counters, section.rows);
    }
    print_bss_counters(pAd, band);
    PRINT("===Dummy delimiter insertion result===\n");
    print_counter_rows(counters, kDelimiters);
}

} // namespace

void dump_dmac_mib_info(VSMP_ADAPTER *pAd, const char *band)
{
    const bool all = !band || !*band;
    const u32 wanted = all ? 0 : u32(os_str_tol(band, nullptr, 10));
    for (u32 i = 0; i < HDEV_BAND_NUM; i++)
        if (all || i == wanted)
            print_band_counters(pAd, i);
}

bool Show_MibBucket_Proc(VSMP_ADAPTER *pAd, char *)
{
    static constexpr struct {
        const char *text;
        u32 (MIB_SECOND_BUCKET::*field)[HDEV_BAND_NUM];
    } rows[] = {
        {"Channel Busy Time = %d\n", &MIB_SECOND_BUCKET::ChannelBusyTime},
        {"OBSS Air Time = %d\n", &MIB_SECOND_BUCKET::OBSSAirtime},
        {"My Tx Air Time = %d\n", &MIB_SECOND_BUCKET::MyTxAirtime},
        {"My Rx Air Time = %d\n", &MIB_SECOND_BUCKET::MyRxAirtime},
        {"EDCCA Time = %d\n", &MIB_SECOND_BUCKET::EDCCAtime},
        {"PD count = %x\n", &MIB_SECOND_BUCKET::PdCount},
        {"MDRDY Count = %x\n", &MIB_SECOND_BUCKET::MdrdyCount},
    };
    const MIB_SECOND_BUCKET &bucket = pAd->OneSecMibBucket;
    for (u32 band = 0; is_ql5290(pAd) && band < HcGetAmountOfBand(pAd); band++) {
        LOG(LOG_CFG, LOG_ERROR, "====Bnad%d Enable = %d====\n", band, bucket.Enabled[band]);
        for (const auto &row : rows)
            LOG(LOG_CFG, LOG_ERROR, row.text, (bucket.*row.field)[band]);
    }
    return true;
}
