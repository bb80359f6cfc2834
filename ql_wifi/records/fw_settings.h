// What the firmware was told last, for those who need to know, and what it is to be told.
#pragma once

#include "ql_wifi/records/chip.h"
#include "ql_wifi/records/power_limits.h"

struct FirmwareSettings {
    CHANNEL_SWITCH_CFG LastSwitch;
    u8 TxPowerSKU[TX_POWER_COMP_NUM]; // the power limits that it went with, by rate
    u16 PbcUpBound[5];                // "pbc_ubound": packets that a queue may hold
};
