// Smart carrier sense: adapts how strong a signal must be before the receiver treats it as a packet.
#pragma once

#include "ql_wifi/records/hdev.h"

struct SMART_CARRIER_SENSE_CTRL { // settings and state of one band
    u8 SCSEnable;                 // 0: off, 1: on, other values: the thresholds stay as they are
    u8 SCSStatus;
    s8 SCSMinRssi; // RSSI of the weakest station in dBm; 0: no station
    u32 TrafficThreshold;
    u32 OneSecTxCount, OneSecRxCount;
    s32 CckPdBlkTh;  // dBm + 256
    s32 OfdmPdBlkTh; // 2 x (dBm + 256)
    s32 MinRssiTolerance;
    u32 ThTolerance;
    u8 OfdmSupport;
    // Counters from the last adjustment of the thresholds.
    u32 RtsCount, RtsRtyCount, CckFalseCcaCount, OfdmFalseCcaCount;
    u16 CckUpBoundary, CckLowBoundary, OfdmUpBoundary, OfdmLowBoundary;
    s32 FixedCckBoundary, FixedOfdmBoundary;
};

struct CarrierSense {
    SMART_CARRIER_SENSE_CTRL SCSCtrl[HDEV_BAND_NUM];
};
