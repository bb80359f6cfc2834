// Rate adaptation: what the firmware is told of a station and of the adapter.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct RA_PHY_CFG {
    u8 Mode, reserved, STBC, ShortGI, BW, ldpc, MCS, VhtNss;
};

struct RA_ENTRY_INFO {
    u8 fgRaValid, Wcid, fgAutoTxRateSwitch, PhyMode, Channel, Bw;
    u8 CapBit0, CapBit4;
    u8 CapBytes[4];
    u8 HtParam1;
    s8 AvgRssi[3];
    u8 Support256QamOn24G, HtParam2, SupRateNum;
    u8 SupportRateMode, SupportCCKMCS, SupportOFDMMCS;
    u32 SupportHTMCS;
    u16 SupportVHTMCS1SS, SupportVHTMCS2SS, SupportVHTMCS3SS, SupportVHTMCS4SS;
    u8 OpModeNotifyValid, OpModeChannelWidth, OpModeRxNss, OpModeRxNssType;
    u32 ClientStatusFlags;
    RA_PHY_CFG MaxPhy, CurrPhy;
    u8 Reserved64;
};

struct RA_INTERNAL_INFO { // the firmware's bookkeeping, reset here
    u8 MinRatePER, reserved;
    u16 TpInterval;
    u8 data[28];
};

struct RA_COMMON_INFO {
    u8 OpMode, AntennaDiversity, RdgSupport;
    u8 TxStream, RxStream;
    u8 RateAlg;
    u8 switches[12]; // further adapter switches, in the order they are sent
    u16 values[4];   // the last one 0
    u32 PhyCaps;
    u32 RateAdaptInterval, QuickResponseInterval; // ms
};

enum : u32 { // Type
    RA_PARAM_OPERATING_MODE = 1,
    RA_PARAM_FIXED_RATE = 3,
    RA_PARAM_FIXED_RATE_WITH_FALLBACK = 4,
    RA_PARAM_SMPS = 5,
};
struct RA_PARAM { // what of a station changed
    u32 Type;
    // A fixed rate. A short preamble is 0, LDPC is 3.
    u8 Mode, Bw, Mcs, VhtNss, ShortGi, Preamble, Stbc, Ldpc, SpeEn;
    u8 Is5G; // with fallback only
    u8 reserved[10];
};
static_assert(sizeof(RA_PARAM) == 24);

struct RateAdaptation {
    u32 RateAdaptInterval, QuickResponseInterval; // ms; 0: off
    u8 RateSwitchPending, QuickResponseRunning;
    u32 LastTxRate; // a TX_RATE_WORD
};
