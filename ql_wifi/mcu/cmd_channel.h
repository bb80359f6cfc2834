// Commands to the firmware: a channel with its power limits and its stored calibration.
#pragma once

#include "ql_wifi/records/chip.h"

int QlCmdChannelSwitch(VSMP_ADAPTER *, CHANNEL_SWITCH_CFG);
int QlCmdSetTxRxPath(VSMP_ADAPTER *, const CHANNEL_SWITCH_CFG *);

// Three powers of the back-off list's row for the channel; untouched where no row has it.
void ql_FillBFBackoff(VSMP_ADAPTER *, u8 channel, u8 is_5g, u8 power[3]);

struct CAL_TARGET {    // what a calibration result is for
    u16 Freq;          // MHz
    u8 CentralChannel; // as asked for
    u8 Bw;             // BW_*
    u8 Is5G, IsSecBW80;
    u8 Online; // 1: the firmware calibrates, no result is restored
};
enum : u8 { CAL_FROM_CHIP = 0, CAL_TO_CHIP = 1 }; // direction

template <u32 SIZE>
struct CAL_RESULT {
    u8 header[8];
    u8 data[SIZE];
};
using DCOC_RESULT = CAL_RESULT<256>;
using DPD_RESULT = CAL_RESULT<216>;
int QlCmdGetRXDCOCCalResult(VSMP_ADAPTER *, u8 direction, CAL_TARGET, DCOC_RESULT *);
int QlCmdGetTXDPDCalResult(VSMP_ADAPTER *, u8 direction, CAL_TARGET, DPD_RESULT *);
