// Commands to the firmware: the templates that it sends by itself, LEDs, and what it counts and measures.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

struct BCN_OFFLOAD { // a beacon, or a TIM frame
    u8 omac_idx, enable, wlan_idx, band;
    u8 is_tim, reserved5;
    le16 csa_pos, len, tim_pos; // positions of elements in the frame; 0: it has none
    u8 frame[512];              // from the hardware's descriptor on
    u8 csa_count, reserved525[3];
};
WIRE_SIZE(BCN_OFFLOAD, 528);
int QlCmdBcnOffloadSet(VSMP_ADAPTER *, BCN_OFFLOAD);

struct TX_STATISTIC { // of one station; only the fields that were asked for are filled
    le32 fields;
    le32 total, failed;
    u8 reserved12[8];
    u8 last_rate[8];
    le32 cur_bw_total, other_bw_total;
};
WIRE_SIZE(TX_STATISTIC, 36);
int QlCmdGetTxStatistic(VSMP_ADAPTER *, u32 fields, u8 wcid, TX_STATISTIC *);

int QlCmdGetThermalSensorResult(VSMP_ADAPTER *, u8 action, u32 *result);
int QlCmdPktBudgetCtrl(VSMP_ADAPTER *, u8 bss_idx, u16 wcid, u8 type);

int DuvozLedEnhanceOP(VSMP_ADAPTER *, u8 led, u8 flag1, u8 flag2, u8 flag3, u8 mode, u8 value1, u8 value2, u8 command);
