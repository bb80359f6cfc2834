#include "ql_wifi/embedded/common/modes/rate_text.h"

#include "ql_wifi/embedded/common/commands/reply_text.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>
#include <span>

namespace {

constexpr u8 OFDM_INDEX[8] = {6, 4, 2, 0, 7, 5, 3, 1}; // rate index for each of the OFDM rate codes 8 to 15

// Data bits of one subcarrier in one symbol, in units of 1/6 bit. The index is the MCS.
constexpr u8 SUBCARRIER_BITS[10] = {3, 6, 9, 12, 18, 24, 27, 30, 36, 40};
constexpr u16 SUBCARRIERS[4] = {52, 108, 234, 468};
constexpr u32 VHT_MCS_NUM = 10, HT_MCS_32 = 32;

// Returns the rate in Mbit/s. sixths: data bits of one symbol, in units of 1/6 bit. A symbol takes 4 us, or 3.6 us with
// a short guard interval.
constexpr u32 symbol_bit_sixths_to_mbps(u32 sixths, bool short_gi)
{
    return short_gi ? sixths * 10 / (6 * 36) : sixths / (6 * 4);
}

constexpr u32 vht_rate_mbps(u32 mcs, u32 streams, u32 bw, bool short_gi)
{
    const bool missing = mcs >= VHT_MCS_NUM || (bw == BW_20 && mcs == 9 && streams != 3) ||
                         (bw == BW_80 && mcs == 6 && streams == 3) || (bw == BW_160 && mcs == 9 && streams == 3);
    return missing ? 0 : symbol_bit_sixths_to_mbps(SUBCARRIERS[bw] * SUBCARRIER_BITS[mcs] * streams, short_gi);
}
static_assert(vht_rate_mbps(0, 1, BW_20, false) == 6 && vht_rate_mbps(9, 4, BW_160, true) == 3466);

// Returns the rate of an HT MCS in Mbit/s. The rate of one stream is rounded down and then multiplied by the number of
// streams, because tools expect these values.
constexpr u32 ht_rate_mbps(u32 mcs, u32 bw, bool short_gi)
{
    if (mcs == HT_MCS_32)
        return 6;
    return symbol_bit_sixths_to_mbps(SUBCARRIERS[std::min<u32>(bw, BW_40)] * SUBCARRIER_BITS[mcs & 7], short_gi) *
           ((mcs >> 3) + 1);
}
static_assert(ht_rate_mbps(15, BW_40, true) == 300 && ht_rate_mbps(8, BW_20, false) == 12);

} // namespace

u8 getLegacyOFDMMCSIndex(u8 code) { return code >= 8 && code < 16 ? OFDM_INDEX[code & 7] : code; }

u8 RateIdToMbps(u32 rate_idx)
{
    constexpr u8 legacy[] = {1, 2, 5, 11, 6, 9, 12, 18, 24, 36, 48, 54, 72, 100};
    return rate_idx < std::size(legacy) ? legacy[rate_idx] : 0;
}

TX_RATE_WORD rate_word_from_bits(u16 bits)
{
    return {.MCS = u16(bits & 0x3F),
            .ldpc = u16(bits >> 6 & 1),
            .BW = u16(bits >> 7 & 3),
            .ShortGI = u16(bits >> 9 & 1),
            .STBC = u16(bits >> 10 & 1),
            .MODE = u16(bits >> 13)};
}

TX_RATE_WORD rate_from_statistic(const u8 (&last_rate)[8])
{
    const auto [mode, reserved, stbc, short_gi, bw, ldpc, code, streams] = last_rate;
    const u32 mcs = mode == MODE_VHT    ? ((streams - 1u) << 4 & 0x30) + code
                    : mode == MODE_OFDM ? getLegacyOFDMMCSIndex(code)
                                        : code;
    return {.MCS = u16(mcs & 0x3F),
            .ldpc = u16(ldpc != 0),
            .BW = u16(bw & 3),
            .ShortGI = u16(short_gi != 0),
            .STBC = u16(stbc & 1),
            .MODE = u16(mode & 7)};
}

u32 getRate(TX_RATE_WORD word, u32 *rate)
{
    constexpr u8 cck[] = {1, 2, 5, 11}, ofdm[] = {6, 9, 12, 18, 24, 36, 48, 54};
    const u8 index = getLegacyOFDMMCSIndex(u8(word.MCS));
    if (word.MODE >= MODE_VHT)
        *rate = vht_rate_mbps(word.MCS & 0xF, (word.MCS >> 4) + 1u, word.BW, word.ShortGI);
    else if (word.MODE >= MODE_HTMIX)
        *rate = ht_rate_mbps(word.MCS, word.BW, word.ShortGI);
    else if (word.MODE == MODE_OFDM)
        *rate = index < std::size(ofdm) ? ofdm[index] : 0;
    else
        *rate = cck[word.MCS & 3]; // MCS 5 to 7 are the rates of MCS 1 to 3 with a short preamble
    return *rate;
}

// Rate codes for each MCS. CCK has codes for a long (lp) and a short (sp) preamble, but 1 Mbit/s has no short preamble.
static constexpr u8 tmi_rate_map_cck_lp[] = {0, 1, 2, 3}, tmi_rate_map_cck_sp[] = {0, 5, 6, 7},
                    tmi_rate_map_ofdm[] = {11, 15, 10, 14, 9, 13, 8, 12};

static const char *legacy_rate_text(u32 code)
{
    static constexpr const char *texts[] = {"1M LP, ", "2M LP, ",  "5M LP, ", "11M LP, ", nullptr, "2M SP, ",
                                            "5M SP, ", "11M SP, ", "48M, ",   "24M, ",    "12M, ", "6M, ",
                                            "54M, ",   "36M, ",    "18M, ",   "9M, "};
    return code < std::size(texts) && texts[code] ? texts[code] : "unkonw, ";
}

// Returns the rate code for an MCS. Values beyond the end of the map are rate codes themselves.
static u32 rate_code(std::span<const u8> map, u32 mcs) { return mcs < map.size() ? map[mcs] : mcs; }

void StatRateToString(VSMP_ADAPTER *pAd, ReplyText &text, u8 is_received, TX_RATE_WORD rate)
{
    static constexpr const char *modes[] = {"CCK", "OFDM", "MM", "GF", "VHT", "unknow", "unknow", "unknow"};
    static constexpr const char *widths[] = {"BW20", "BW40", "BW80", "BW160/8080"};
    const u32 mcs = rate.MCS;
    char speed[24];
    if (rate.MODE == MODE_CCK || rate.MODE == MODE_OFDM) {
        const bool is_short = flags_any(&pAd->OpStatusFlags, OP_STATUS_SHORT_PREAMBLE);
        const std::span<const u8> cck = is_short ? tmi_rate_map_cck_sp : tmi_rate_map_cck_lp;
        const u32 code = is_received ? mcs : rate_code(rate.MODE == MODE_CCK ? cck : tmi_rate_map_ofdm, mcs);
        os_format(speed, "%s", legacy_rate_text(code));
    } else if (rate.MODE == MODE_VHT) {
        os_format(speed, "NSS%d_MCS%d, ", mcs / 16 + 1, mcs & 0xF);
    } else {
        os_format(speed, "MCS%d, ", mcs);
    }
    text.add("%s%s%s, %cGI, %s%s %s\n",
             is_received ? "Last RX Rate                    = " : "Last TX Rate                    = ", speed,
             widths[rate.BW], rate.ShortGI ? 'S' : 'L', modes[rate.MODE], rate.STBC ? ", STBC" : " ",
             rate.ldpc ? "LDPC" : "BCC");
}
