#include "ql_wifi/test_mode/qa_tool/qa_rx_report.h"

#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_host.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/test_mode/ate_radio.h"

namespace {

enum SOURCE : u8 { // where a word of the report for the factory tool comes from
    NOTHING,
    COUNTER,        // counter of the chip, read by QlAsicGetRxStat()
    COUNTER_BAND1,  // counter of the chip, or 0 if the card has no second band
    MEASURED,       // one of the 32-bit words of ATE_RX_STATISTIC
    MEASURED_BAND1, // like MEASURED, or 0 if the card has no second band
    IN_BAND,        // in-band RSSI of a path
    WIDE_BAND,      // wide-band RSSI of a path
};
// Which bits of a chip counter the report contains. BYTE_*: a byte with the RSSI of one receive path. The number of
// this path is in REPORT_WORD::path.
enum PART : u8 { ALL, LOW, HIGH, BIT_18, BYTE_0, BYTE_1, BYTE_2, BYTE_3 };

struct REPORT_WORD {
    SOURCE source;
    u8 number; // index of the counter, of the word in ATE_RX_STATISTIC, or of the path
    PART part;
    u8 path;
};
constexpr u32 COUNTER_NUM = 25, WORD_NUM = 69;
constexpr REPORT_WORD kReport[] = {
    {COUNTER, 1},            // word 0
    {COUNTER, 2},            // word 1
    {COUNTER, 4, LOW},       // word 2
    {COUNTER, 4, HIGH},      // word 3
    {COUNTER, 5, LOW},       // word 4
    {COUNTER, 5, HIGH},      // word 5
    {COUNTER, 6, HIGH},      // word 6
    {COUNTER, 6, LOW},       // word 7
    {COUNTER, 7, HIGH},      // word 8
    {COUNTER, 7, LOW},       // word 9
    {COUNTER, 8, BYTE_2, 0}, // word 10
    {COUNTER, 8, BYTE_3, 0}, // word 11
    {COUNTER, 8, BYTE_0, 1}, // word 12
    {COUNTER, 8, BYTE_1, 1}, // word 13
    {COUNTER, 3, LOW},       // word 14
    {COUNTER, 3, HIGH},      // word 15
    {MEASURED, 0},           // word 16: frames received
    {MEASURED, 23},          // word 17: RCPI of path 0
    {MEASURED, 24},          // word 18: RCPI of path 1
    {MEASURED, 3},           // word 19: frequency offset
    {MEASURED, 15},          // word 20: always 0
    {MEASURED, 16},          // word 21: always 0
    {COUNTER, 18},           // word 22
    {COUNTER, 16},           // word 23
    {COUNTER_BAND1, 14},     // word 24
    {COUNTER_BAND1, 15},     // word 25
    {IN_BAND, 0},
    {IN_BAND, 1},
    {IN_BAND, 2},
    {IN_BAND, 3},
    {WIDE_BAND, 0}, // word 30: wide-band RSSI of path 0
    {WIDE_BAND, 1},
    {WIDE_BAND, 2},
    {WIDE_BAND, 3},
    {COUNTER, 8, BYTE_3, 0},  // word 34: same as word 11
    {COUNTER, 8, BYTE_1, 1},  // word 35: same as word 13
    {COUNTER, 11, BYTE_3, 2}, // word 36
    {COUNTER, 11, BYTE_1, 3}, // word 37
    {COUNTER, 8, BYTE_2, 0},  // word 38: same as word 10
    {COUNTER, 8, BYTE_0, 1},  // word 39: same as word 12
    {COUNTER, 11, BYTE_2, 2}, // word 40
    {COUNTER, 11, BYTE_0, 3}, // word 41
    {COUNTER, 12, BIT_18},    // word 42
    {COUNTER, 13, BIT_18},    // word 43
    {MEASURED_BAND1, 1},      // word 44: frames received on the second band
    {MEASURED, 25},           // word 45: RCPI of path 2
    {MEASURED, 26},           // word 46: RCPI of path 3
    {MEASURED, 17},           // word 47: always 0
    {MEASURED, 18},           // word 48: always 0
    {MEASURED, 19},           // word 49: SNR
    {},
    {},
    {},
    {COUNTER_BAND1, 19}, // word 53
    {COUNTER_BAND1, 17}, // word 54
    {COUNTER, 22, LOW},  // word 55
    {COUNTER, 22, HIGH}, // word 56
    {COUNTER, 23, HIGH}, // word 57
    {COUNTER, 23, LOW},  // word 58
    {COUNTER, 24, HIGH}, // word 59
    {COUNTER, 24, LOW},  // word 60
    {COUNTER, 20, LOW},  // word 61
    {COUNTER, 20, HIGH}, // word 62
    {},
    {},
    {MEASURED, 35}, // word 65: frames received with MU-MIMO
    {MEASURED, 36}, // word 66: MCS of the last frame
    {MEASURED, 37}, // word 67: word 9 of the last RX vector
    {MEASURED, 38}, // word 68: in-band RSSI of the last frame
};
static_assert(std::size(kReport) == WORD_NUM);

struct RxReport {
    VSMP_ADAPTER *pAd;
    bool two_bands;
    u32 counter[COUNTER_NUM];

    const ATE_BAND_INFO &band_of(u32 path) const { return pAd->ATECtrl.Band[path >= 2 && two_bands ? 1 : 0]; }

    // Reads each counter once, because reading clears it, and several words of the report use the same counter.
    void read_counters()
    {
        bool wanted[COUNTER_NUM] = {};
        for (const REPORT_WORD &word : kReport)
            if (word.source == COUNTER || (word.source == COUNTER_BAND1 && two_bands))
                wanted[word.number] = true;
        for (u32 i = 0; i < COUNTER_NUM; i++)
            counter[i] = wanted[i] ? QlAsicGetRxStat(pAd, i) : 0;
    }

    u32 part_of(u32 value, const REPORT_WORD &word) const
    {
        switch (word.part) {
        case ALL:
            return value;
        case LOW:
            return value & 0xFFFF;
        case HIGH:
            return value >> 16;
        case BIT_18:
            return value >> 18 & 1;
        default:
            return u32(
                QlATERSSIOffset(pAd, s8(value >> 8 * (word.part - BYTE_0)), word.path, band_of(word.path).ChannelBand));
        }
    }

    u32 read_statistic_word(u32 number) const
    {
        u32 value;
        os_move_mem(&value, reinterpret_cast<const u8 *>(&pAd->ATECtrl.RxStat) + sizeof value * number, sizeof value);
        return value;
    }

    // Returns the in-band or wide-band RSSI plus the EEPROM image's correction for the path FagcRssiPath. The chip
    // measures this RSSI only on that path, and the driver stores it for all paths.
    u32 corrected_rssi(const s32 *by_path, u32 path) const
    {
        const ATE_BAND_INFO &band = band_of(path);
        return u32(QlATERSSIOffset(pAd, by_path[path], band.FagcRssiPath, band.ChannelBand));
    }

    u32 value_of(const REPORT_WORD &word) const
    {
        const ATE_RX_STATISTIC &stat = pAd->ATECtrl.RxStat;
        switch (word.source) {
        case COUNTER:
        case COUNTER_BAND1:
            return part_of(counter[word.number], word);
        case MEASURED:
            return read_statistic_word(word.number);
        case MEASURED_BAND1:
            return two_bands ? read_statistic_word(word.number) : 0;
        case IN_BAND:
            return corrected_rssi(stat.FagcRssiIB, word.number);
        case WIDE_BAND:
            return corrected_rssi(stat.FagcRssiWB, word.number);
        default:
            return 0;
        }
    }
};

} // namespace

int PQT_GetRxStatReport(VSMP_ADAPTER *pAd, QaCall &qa)
{
    constexpr u32 in_band_at = 26, wide_at = 30;
    RxReport receiver{.pAd = pAd, .two_bands = pAd->CommonCfg.dbdc_mode != 0};
    receiver.read_counters();
    ATE_RX_STATISTIC &stat = pAd->ATECtrl.RxStat;
    stat.RxMacCount = receiver.counter[1];
    stat.Word5[0] = receiver.counter[2];
    if (receiver.two_bands) {
        stat.Word5[1] = receiver.counter[14];
        stat.Word5[2] = receiver.counter[15];
    }

    u32 report[WORD_NUM];
    for (u32 i = 0; i < WORD_NUM; i++)
        qa.put_word(report[i] = receiver.value_of(kReport[i]));
    for (u32 path = 0; path < std::size(stat.Rcpi); path++) {
        LOG(LOG_BF, LOG_INFO, "Report[0]: RCPI[%d]:%x\n", path, stat.Rcpi[path]);
        LOG(LOG_BF, LOG_INFO, "Report[1]: FAGC_RSSI_IB[%d]:%x\n", path, report[in_band_at + path]);
        LOG(LOG_BF, LOG_INFO, "Report[2]: FAGC_RSSI_WB[%d]:%x\n", path, report[wide_at + path]);
    }
    return PQT_STATUS_OK;
}
