// Transmit power: what the board maker's files allow for each channel, and what the firmware makes of it.
#pragma once

#include "ql_wifi/records/hdev.h"

constexpr u32 POWER_ROW_CHANNEL_NUM = 64;

struct POWER_ROW { // channels that share their values
    ListLink list;
    u8 StartChannel;
    u8 num;
    u8 Channel[POWER_ROW_CHANNEL_NUM];
    u8 band; // 0: 2.4 GHz, 1: 5 GHz
};

// Half dB; 0: no limit.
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

struct BF_GAIN { // of some numbers of streams
    ListLink list;
    u8 StartNss, num;
    u8 Nss[4];
    u8 Gain[4];
};

constexpr u32 TX_POWER_COMP_NUM = 49;

constexpr u32 RATE_POWER_WORDS = 5;

struct PowerLimits {
    ListLink SingleSkuPwrList, BfBackOffPwrList;
    ListLink BfGainList; // always empty: no file has these values yet
    u8 SkuTableIdx;
    s8 SkuRateDiffTable[18];
    s8 TxPowerCompTable[HDEV_BAND_NUM][TX_POWER_COMP_NUM][4]; // reported by the firmware, by stream count
    u8 TestSkuOn[HDEV_BAND_NUM];                              // the test mode applies the limits
    u8 BfBackOffOn[HDEV_BAND_NUM];                            // "BFBACKOFFenable"
    u8 BFBackOffMode;                                         // transmit paths that the last back-off was for
    u32 RatePower[2][2][RATE_POWER_WORDS]; // 4 bits a rate; [40 MHz][5 GHz]. This chip's EEPROM has none: zeros
};
