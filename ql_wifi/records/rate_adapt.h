// Records for rate adaptation, which runs in the firmware: capabilities and rates of a station, and settings of the
// adapter.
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

struct RA_INTERNAL_INFO { // internal state of rate adaptation. The driver sets initial values, but no code reads them
    u8 MinRatePER, reserved;
    u16 TpInterval;
    u8 data[28];
};

struct RA_COMMON_INFO {
    u8 OpMode, AntennaDiversity, RdgSupport;
    u8 TxStream, RxStream;
    u8 RateAlg;
    u8 switches[12]; // switches for the firmware, in the order in which the driver sends them; all are 0 at present
    u16 values[4];   // parameters for the firmware; always 0
    u32 PhyCaps;
    u32 RateAdaptInterval, QuickResponseInterval; // ms
};

enum : u32 { // RA_PARAM::Type
    RA_PARAM_OPERATING_MODE = 1,
    RA_PARAM_FIXED_RATE = 3,
    RA_PARAM_FIXED_RATE_WITH_FALLBACK = 4,
    RA_PARAM_SMPS = 5,
};
struct RA_PARAM { // a change of a station's rate or operating mode, which the driver sends to the firmware
    u32 Type;
    // Description of a fixed rate. Preamble 0: a short preamble. Ldpc 3: LDPC is on.
    u8 Mode, Bw, Mcs, VhtNss, ShortGi, Preamble, Stbc, Ldpc, SpeEn;
    u8 Is5G; // sent only with RA_PARAM_FIXED_RATE_WITH_FALLBACK
    u8 reserved[10];
};
static_assert(sizeof(RA_PARAM) == 24);

struct RateAdaptation {
    // Intervals of the firmware's rate adaptation, in ms. If no interface uses rate adaptation, the driver updates the
    // transmit counters of all stations at each RateAdaptInterval; 0: never.
    u32 RateAdaptInterval, QuickResponseInterval;
    u8 RateSwitchPending, QuickResponseRunning;
    u32 LastTxRate; // bits of the TX_RATE_WORD that was last set for any station. No code reads this field
};
