// What the firmware was told last, for those who need to know, and what it is to be told.
#pragma once

#include "ql_wifi/records/chip.h"
#include "ql_wifi/records/power_limits.h"

struct FirmwareSettings {
    CHANNEL_SWITCH_CFG LastSwitch[HDEV_BAND_NUM];    // where each radio was sent last
    CHANNEL_SWITCH_CFG Operating[HDEV_BAND_NUM];     // and what was no visit: where it serves, and listens for radar
    u8 TxPowerSKU[HDEV_BAND_NUM][TX_POWER_COMP_NUM]; // the power limits that it went with, by rate
    u16 PbcUpBound[5];                               // "pbc_ubound": packets that a queue may hold
    u8 TssiEnable;                                   // its transmit power is measured
    u8 ThermalReCalMode;                             // calibration by temperature: 0 off, 1 on, 2 asked for
    u8 PDMAWatchDogDbg;
    u8 VcoPeriod; // s
};
