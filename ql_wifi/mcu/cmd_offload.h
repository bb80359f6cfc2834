// Commands to the firmware: LEDs, and the beacons and TIM frames that the firmware sends by itself.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WDEV;

// Queues a request to send an interface's beacon or TIM frame to the firmware. The thread that programs the chip then
// sends it. Can be called in any context. update_pos is not used.
void VS54xx_UpdateBcnAndTimToMcu(VSMP_ADAPTER *, WDEV *, u32 frame_len, u32 update_pos, u8 is_tim);

// Template of a beacon or of a TIM frame.
struct BCN_OFFLOAD {
    u8 omac_idx, enable, wlan_idx, band;
    u8 is_tim, reserved5;
    le16 csa_pos, len, tim_pos; // csa_pos, tim_pos: offsets of the CSA and TIM elements in `frame`
    u8 frame[512];              // starts with the hardware descriptor, then contains the beacon or TIM frame
    u8 csa_count, reserved525[3];
};
WIRE_SIZE(BCN_OFFLOAD, 528);
Status QlCmdBcnOffloadSet(VSMP_ADAPTER *, const BCN_OFFLOAD &);

Status DuvozLedEnhanceOP(VSMP_ADAPTER *, u8 led, u8 flag1, u8 flag2, u8 flag3, u8 mode, u8 value1, u8 value2,
                         u8 command);
Status QlCmdLEDCtrl(VSMP_ADAPTER *, u32 led, u32 behaviour);
