// Converts transmit rates to Mbit/s and to text, for logs and private commands.
#pragma once

#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/rates.h"

// Both functions return the rate in Mbit/s, or 0 if this rate doesn't exist. In OFDM mode, MCS is a rate index from 0
// to 7, or a rate code from 8 to 15 as in the SIGNAL field of a frame.
u32 getRate(TX_RATE_WORD, u32 *rate);
inline u32 rate_mbps(TX_RATE_WORD word)
{
    u32 rate;
    return getRate(word, &rate);
}
// Converts OFDM rate codes 8 to 15 to rate indexes 0 to 7. Other values are returned unchanged.
u8 getLegacyOFDMMCSIndex(u8 code);
u8 RateIdToMbps(u32 rate_idx); // returns 0 if rate_idx is 14 or more

TX_RATE_WORD rate_word_from_bits(u16 bits);                 // converts the result of rate_bits() back to a rate
TX_RATE_WORD rate_from_statistic(const u8 (&last_rate)[8]); // last_rate: TX_STATISTIC::last_rate

struct VSMP_ADAPTER;
class ReplyText;
// Adds a line with the rate to the reply. CCK and OFDM: MCS is a rate code for a received frame, else a rate index.
void StatRateToString(VSMP_ADAPTER *, ReplyText &, u8 is_received, TX_RATE_WORD);

struct SHORT_TEXT { // a short text, for example a table column that is padded later
    char text[40];
    template <class... Args>
    explicit SHORT_TEXT(const char *format, const Args &...args)
    {
        os_format(text, format, args...);
    }
};
inline SHORT_TEXT mcs_text(TX_RATE_WORD rate) // returns a text like "2S-M9" for VHT, or else the MCS alone
{
    return rate.MODE >= MODE_VHT ? SHORT_TEXT("%dS-M%d", (rate.MCS >> 4) + 1, rate.MCS & 0xF)
                                 : SHORT_TEXT("%d", rate.MCS);
}
