// Transmit power limits of each channel, from the files of the board maker (see power_tables.cpp), and the power
// offsets that the firmware reports.
#pragma once

#include "ql_wifi/records/hdev.h"

constexpr u32 POWER_ROW_CHANNEL_NUM = 64;

struct POWER_ROW { // channels that have the same limits
    ListLink list;
    u8 StartChannel;
    u8 num;
    u8 Channel[POWER_ROW_CHANNEL_NUM];
    u8 band; // 0: 2.4 GHz, 1: 5 GHz
};

// Power limits in half dBm, and power differences in half dB. 0: no limit.
struct SINGLE_SKU_CH_POWER : POWER_ROW {
    struct Limits {
        u8 CCK[2];
        u8 OFDM[5];
        u8 VHT20[7], VHT40[7], VHT80[7], VHT160[7];
        u8 PwrTxStreamDelta[3], PwrTxNSSDelta[4];
    } limits;
};

struct BF_BACKOFF_CH_POWER : POWER_ROW {
    struct Limits {
        u8 MaxPower[3];
    } limits;
};

struct BF_GAIN { // beamforming gains for the stream counts in Nss
    ListLink list;
    u8 StartNss, num;
    u8 Nss[4];
    u8 Gain[4];
};

constexpr u32 TX_POWER_COMP_NUM = 49;

constexpr u32 RATE_POWER_WORDS = 5;

struct PowerLimits {
    ListLink SingleSkuPwrList, BfBackOffPwrList;
    ListLink BfGainList; // always empty: no file contains beamforming gains yet
    u8 SkuTableIdx;
    s8 SkuRateDiffTable[18];
    // Power offsets that the firmware reported. The indexes are: band, rate, and number of streams - 1 for frames with
    // spatial extension. For all other frames, the last index is 3.
    s8 TxPowerCompTable[HDEV_BAND_NUM][TX_POWER_COMP_NUM][4];
    u8 TestSkuOn[HDEV_BAND_NUM];   // 1: test frames use the power offsets in TxPowerCompTable
    u8 BfBackOffOn[HDEV_BAND_NUM]; // 1: beamforming has lower power limits (profile key BFBACKOFFenable)
    // number of transmit paths at the last channel switch, or the value of a test command. No code reads this field.
    u8 BFBackOffMode;
    // Power offset of each rate, in 4 bits. The first index is 1 for 40 MHz channels, the second index is 1 for 5 GHz.
    // All values are 0, since the EEPROM of this chip has none.
    u32 RatePower[2][2][RATE_POWER_WORDS];
};
