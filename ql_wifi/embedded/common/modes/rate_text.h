// Transmit rates as a person reads them.
#pragma once

#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/rates.h"

// A rate word in Mbit/s, 0 where no such rate exists. The OFDM field may hold an index or the code of the air.
u32 getRate(TX_RATE_WORD, u32 *rate);
inline u32 rate_mbps(TX_RATE_WORD word)
{
    u32 rate;
    return getRate(word, &rate);
}
u8 getLegacyOFDMMCSIndex(u8 code); // 0 to 7 for the codes 8 to 15; any other stays as it is
u8 RateIdToMbps(u32 rate_idx);     // 0 beyond the 14 legacy rates

TX_RATE_WORD rate_word_from_bits(u16 bits);                 // the other way round than rate_bits()
TX_RATE_WORD rate_from_statistic(const u8 (&last_rate)[8]); // TX_STATISTIC::last_rate

struct MAC_TABLE_ENTRY;
void count_tx_by_mcs(MAC_TABLE_ENTRY *, TX_RATE_WORD, u32 sent, u32 failed); // rates before HT have none

struct VSMP_ADAPTER;
class ReplyText;
// A line. The legacy MCS of a received frame is the code that went through the air.
void StatRateToString(VSMP_ADAPTER *, ReplyText &, u8 is_received, TX_RATE_WORD);

struct SHORT_TEXT { // a column that is put together before it is padded
    char text[40];
    template <class... Args>
    explicit SHORT_TEXT(const char *format, const Args &...args)
    {
        os_format(text, format, args...);
    }
};
inline SHORT_TEXT mcs_text(TX_RATE_WORD rate) // "2S-M9" for VHT, else the number
{
    return rate.MODE >= MODE_VHT ? SHORT_TEXT("%dS-M%d", (rate.MCS >> 4) + 1, rate.MCS & 0xF)
                                 : SHORT_TEXT("%d", rate.MCS);
}
