// Commands to the firmware: the frames that it sends by itself, and LEDs.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WDEV;

// Asks the thread that programs the chip to hand the interface's beacon or TIM frame over. Any context.
void VS54xx_UpdateBcnAndTimToMcu(VSMP_ADAPTER *, WDEV *, u32 frame_len, u32 update_pos, u8 is_tim);

struct BCN_OFFLOAD { // a beacon, or a TIM frame
    u8 omac_idx, enable, wlan_idx, band;
    u8 is_tim, reserved5;
    le16 csa_pos, len, tim_pos; // positions of elements in the frame; 0: it has none
    u8 frame[512];              // from the hardware's descriptor on
    u8 csa_count, reserved525[3];
};
WIRE_SIZE(BCN_OFFLOAD, 528);
[[nodiscard]] int QlCmdBcnOffloadSet(VSMP_ADAPTER *, BCN_OFFLOAD);

int DuvozLedEnhanceOP(VSMP_ADAPTER *, u8 led, u8 flag1, u8 flag2, u8 flag3, u8 mode, u8 value1, u8 value2, u8 command);
[[nodiscard]] int QlCmdLEDCtrl(VSMP_ADAPTER *, u32 led, u32 behaviour);
