// Settings of the firmware that the driver has sent or will send: channels, transmit power limits, calibration.
#pragma once

#include "ql_wifi/records/chip.h"
#include "ql_wifi/records/power_limits.h"

struct FirmwareSettings {
    CHANNEL_SWITCH_CFG LastSwitch[HDEV_BAND_NUM]; // last channel switch of each radio, scans included
    // Last channel switch of each radio outside of scans. On this channel, the radio serves its stations or checks for
    // radar.
    CHANNEL_SWITCH_CFG Operating[HDEV_BAND_NUM];
    // Transmit power limit of each rate, as sent with the last channel switch.
    u8 TxPowerSKU[HDEV_BAND_NUM][TX_POWER_COMP_NUM];
    u16 PbcUpBound[5];   // most packets that each queue may hold; the private command "pbc_ubound" sets the limits
    u8 TssiEnable;       // 1: the private command "tssi_enable" has switched TSSI on
    u8 ThermalReCalMode; // calibration after a change of temperature: 0 off, 1 on, 2 on and just started by a command
    u8 PDMAWatchDogDbg;
    u8 VcoPeriod; // s
};
