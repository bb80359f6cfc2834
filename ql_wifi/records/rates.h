// Transmit rates. TX_RATE_WORD is the transmit setting of a station, a BSS or a frame in 16 bits.
#pragma once

#include "ql_wifi/os/linux/types.h"

enum : u8 { MODE_CCK = 0, MODE_OFDM = 1, MODE_HTMIX = 2, MODE_HTGREENFIELD = 3, MODE_VHT = 4 };

enum : u8 { BW_20 = 0, BW_40 = 1, BW_80 = 2, BW_160 = 3, BW_10 = 4, BW_5 = 5, BW_8080 = 6 };

// In VHT mode, the field MCS contains the MCS in its low four bits, and the number of streams - 1 in its high two bits.
struct TX_RATE_WORD {
    u16 MCS : 6;
    u16 ldpc : 1;
    u16 BW : 2;
    u16 ShortGI : 1;
    u16 STBC : 1;
    u16 reserved : 2;
    u16 MODE : 3;
};
static_assert(sizeof(TX_RATE_WORD) == 2);

constexpr u16 rate_bits(u32 mcs, u32 ldpc, u32 bw, u32 short_gi, u32 stbc, u32 mode)
{
    return u16(mcs | ldpc << 6 | bw << 7 | short_gi << 9 | stbc << 10 | mode << 13);
}
constexpr u16 rate_bits(TX_RATE_WORD rate)
{
    return rate_bits(rate.MCS, rate.ldpc, rate.BW, rate.ShortGI, rate.STBC, rate.MODE);
}

// Replaces the rates of a station or access point that sends no valid list. Unit: 500 kbit/s. Bit 7 marks a basic rate.
constexpr u8 DEFAULT_RATES[] = {0x82, 0x84, 0x8B, 0x96, 0x12, 0x24, 0x48, 0x6C};
