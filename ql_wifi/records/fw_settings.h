// Settings of the firmware: the channels and transmit power limits that the driver sent last, and values that private
// commands set.
#pragma once

#include "ql_wifi/records/chip.h"
#include "ql_wifi/records/power_limits.h"

struct FirmwareSettings {
    // Last channel switch of each radio that the firmware accepted, scans included.
    CHANNEL_SWITCH_CFG LastSwitch[HDEV_BAND_NUM];
    // Like LastSwitch, but without scans: the channel on which each radio serves its stations or runs a CAC.
    CHANNEL_SWITCH_CFG Operating[HDEV_BAND_NUM];
    // Transmit power limit of each rate, as sent with the last channel switch that the firmware accepted.
    u8 TxPowerSKU[HDEV_BAND_NUM][TX_POWER_COMP_NUM];
    // highest number of packets in each of the firmware's queues; set by the private command "pbc_ubound"
    u16 PbcUpBound[5];
    u8 TssiEnable; // value of the private command "tssi_enable"; has no effect
    // Recalibration when the temperature changes. 0: off. 1: on. 2: on, and the command that set this value has also
    // started a recalibration at once.
    u8 ThermalReCalMode;
    u8 PDMAWatchDogDbg;
    u8 VcoPeriod; // value of the private command "VcoPeriod", in seconds; has no effect
};
