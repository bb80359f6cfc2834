#include "ql_wifi/embedded/common/modes/rate.h"

#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/records/rates.h"

#include <algorithm>

// clang-format off
const u32 VesnorRate[256] = {
    // CCK with 1 to 11 Mbit/s, OFDM with 6 to 54 Mbit/s, and four unused values
    2, 4, 11, 22, 12, 18, 24, 36, 48, 72, 96, 108, 109, 110, 111, 112,
    // HT 20 MHz, MCS 0 to 23
    13, 26, 39, 52, 78, 104, 117, 130, 26, 52, 78, 104, 156, 208, 234, 260, 39, 78, 117, 156, 234, 312, 351, 390,
    // HT 40 MHz
    27, 54, 81, 108, 162, 216, 243, 270, 54, 108, 162, 216, 324, 432, 486, 540, 81, 162, 243, 324, 486, 648, 729, 810,
    // HT 20 MHz, short guard interval
    14, 29, 43, 57, 87, 115, 130, 144, 29, 59, 87, 115, 173, 230, 260, 288, 43, 87, 130, 173, 260, 317, 390, 433,
    // HT 40 MHz, short guard interval
    30, 60, 90, 120, 180, 240, 270, 300, 60, 120, 180, 240, 360, 480, 540, 600, 90, 180, 270, 360, 540, 720, 810, 900,
    // VHT 20 MHz, MCS 0 to 8
    13, 26, 39, 52, 78, 104, 117, 130, 156,
    // VHT 40 MHz, MCS 0 to 9
    27, 54, 81, 108, 162, 216, 243, 270, 324, 360,
    // VHT 80 MHz
    59, 117, 176, 234, 351, 468, 527, 585, 702, 780,
    // VHT 20 MHz, short guard interval
    14, 29, 43, 57, 87, 115, 130, 144, 173,
    // VHT 40 MHz, short guard interval
    30, 60, 90, 120, 180, 240, 270, 300, 360, 400,
    // VHT 80 MHz, short guard interval
    65, 130, 195, 260, 390, 520, 585, 650, 780, 866,
    // VHT 160 MHz
    118, 234, 352, 468, 702, 936, 1054, 1170, 1404, 1560,
    // VHT 160 MHz, short guard interval
    130, 260, 390, 520, 780, 1040, 1170, 1300, 1560, 1732,
    0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18, 19, 20, 21, 22, 23, 24, 25, 26, 27, 28,
    29, 30, 31, 32, 33, 34, 35, 36, 37,
};
// clang-format on

static u32 ofdm_index(u8 code)
{
    // Rate codes of the OFDM SIGNAL field, for 6 to 54 Mbit/s.
    constexpr u8 codes[] = {0xB, 0xF, 0xA, 0xE, 0x9, 0xD, 0x8, 0xC};
    const u8 *found = std::find(std::begin(codes), std::end(codes), code);
    return found == std::end(codes) ? code : u32(found - codes);
}

static u32 rate_index(u8 mode, u8 short_gi, u8 bw, u8 mcs)
{
    switch (mode) {
    case MODE_CCK:
        return mcs;
    case MODE_OFDM:
        return 4 + ofdm_index(mcs);
    case MODE_HTMIX:
    case MODE_HTGREENFIELD:
        return 16 + 24 * bw + 48 * short_gi + mcs % 8;
    }

    // first: index of the lowest rate in VesnorRate; short_gi: distance to the rates with short guard interval
    constexpr struct {
        u8 first, short_gi;
    } vht[] = {{112, 29}, {121, 29}, {131, 29}, {170, 10}}; // rows for 20, 40, 80 and 160 MHz
    const auto &row = vht[std::min<u8>(bw, BW_160)];
    // In "mcs", the bits above the MCS may contain the number of streams.
    return row.first + row.short_gi * short_gi + (mcs & 0xF);
}

void VsmpDrvMaxRateGet(VSMP_ADAPTER *, u8 mode, u8 short_gi, u8 bw, u8 mcs, u8 streams, u32 *rate)
{
    *rate = VesnorRate[std::min(rate_index(mode, short_gi, bw, mcs), 255u)] * 500000;
    if (mode >= MODE_HTMIX)
        *rate *= streams;
    LOG(LOG_OS, LOG_TRACE, "%s - MODE: %d shortGI: %d BW: %d MCS: %d Antenna num: %d  Rate = %d\n", __func__, mode,
        short_gi, bw, mcs, streams, *rate);
}
