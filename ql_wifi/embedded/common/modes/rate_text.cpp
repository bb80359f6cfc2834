#include "ql_wifi/embedded/common/modes/rate_text.h"

#include "ql_wifi/embedded/common/commands/reply_text.h"
#include "ql_wifi/records/adapter.h"

#include <span>

static constexpr u8 tmi_rate_map_cck_lp[] = {0, 1, 2, 3}, tmi_rate_map_cck_sp[] = {5, 6, 7},
                    tmi_rate_map_ofdm[] = {11, 15, 10, 14, 9, 13, 8, 12};

static const char *legacy_rate(u32 code)
{
    static constexpr const char *texts[] = {"1M LP, ", "2M LP, ",  "5M LP, ", "11M LP, ", nullptr, "2M SP, ",
                                            "5M SP, ", "11M SP, ", "48M, ",   "24M, ",    "12M, ", "6M, ",
                                            "54M, ",   "36M, ",    "18M, ",   "9M, "};
    return code < std::size(texts) && texts[code] ? texts[code] : "unkonw, ";
}

static u32 code_of(std::span<const u8> map, u32 mcs) { return mcs < map.size() ? map[mcs] : 4; }

void StatRateToString(VSMP_ADAPTER *pAd, ReplyText &text, u8 is_received, TX_RATE_WORD rate)
{
    static constexpr const char *modes[] = {"CCK", "OFDM", "MM", "GF", "VHT", "unknow", "unknow", "unknow"};
    static constexpr const char *widths[] = {"BW20", "BW40", "BW80", "BW160/8080"};
    const u32 mcs = rate.MCS;
    char speed[24];
    if (rate.MODE == MODE_CCK || rate.MODE == MODE_OFDM) {
        const std::span<const u8> cck = pAd->CommonCfg.TxPreamble ? std::span<const u8>(tmi_rate_map_cck_sp)
                                                                  : std::span<const u8>(tmi_rate_map_cck_lp);
        const u32 code = is_received ? mcs : code_of(rate.MODE == MODE_CCK ? cck : tmi_rate_map_ofdm, mcs);
        os_format(speed, "%s", legacy_rate(code));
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
