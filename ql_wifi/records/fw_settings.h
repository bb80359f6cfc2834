// Settings of the firmware, as the driver sent them last or will send them.
#pragma once

#include "ql_wifi/records/chip.h"
#include "ql_wifi/records/power_limits.h"

struct FirmwareSettings {
    CHANNEL_SWITCH_CFG LastSwitch[HDEV_BAND_NUM]; // where each radio was sent last
    // The last switch that was no scan: where the radio serves or listens for radar.
    CHANNEL_SWITCH_CFG Operating[HDEV_BAND_NUM];
    u8 TxPowerSKU[HDEV_BAND_NUM][TX_POWER_COMP_NUM]; // power limits sent with the last switch, by rate
    u16 PbcUpBound[5];                               // "pbc_ubound": packets that a queue may hold
    u8 TssiEnable;                                   // 1: the chip measures its transmit power
    u8 ThermalReCalMode;                             // calibration by temperature: 0 off, 1 on, 2 asked for
    u8 PDMAWatchDogDbg;
    u8 VcoPeriod; // s
};
