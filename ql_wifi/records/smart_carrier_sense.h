// Smart carrier sense: how strong a signal must be before the receiver takes it for a packet.
#pragma once

#include "ql_wifi/records/hdev.h"

struct SMART_CARRIER_SENSE_CTRL { // a band's
    u8 SCSEnable;                 // 0, 1; anything else freezes the thresholds
    u8 SCSStatus;
    s8 SCSMinRssi; // the weakest station, 0: none
    u32 TrafficThreshold;
    u32 OneSecTxCount, OneSecRxCount;
    s32 CckPdBlkTh;  // dBm + 256
    s32 OfdmPdBlkTh; // 2 x (dBm + 256)
    s32 MinRssiTolerance;
    u32 ThTolerance;
    u8 OfdmSupport;
    u32 RtsCount, RtsRtyCount, CckFalseCcaCount, OfdmFalseCcaCount; // as read by the last pass
    u16 CckUpBoundary, CckLowBoundary, OfdmUpBoundary, OfdmLowBoundary;
    s32 FixedCckBoundary, FixedOfdmBoundary;
};

struct CarrierSense {
    SMART_CARRIER_SENSE_CTRL SCSCtrl[HDEV_BAND_NUM];
};
