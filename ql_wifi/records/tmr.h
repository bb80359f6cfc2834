// Timing measurement of IEEE 802.11: the chip reports when a frame left one device and arrived at the other.
#pragma once

#include "ql_wifi/os/linux/types.h"

enum : u8 { TMR_DISABLE = 0, TMR_INITIATOR = 1, TMR_RESPONDER = 2 };

struct TMR_CTRL {
    u8 reserved;
    u8 role; // TMR_*
    u32 TOAECalibrationResult;
};

struct TimingMeasurement {
    TMR_CTRL *pTmrCtrlStruct; // null while timing measurement is off
};
