// Smart carrier sense: adapts how strong a signal must be before the receiver treats it as a packet.
#pragma once

#include "ql_wifi/records/hdev.h"

struct SMART_CARRIER_SENSE_CTRL { // settings and state of one band; the driver adjusts the thresholds of band 0 only
    u8 SCSEnable; // 0: off, 1: on, other values: the periodic adjustment does not change CckPdBlkTh and OfdmPdBlkTh
    u8 SCSStatus;
    s8 SCSMinRssi; // RSSI of the weakest station in dBm; 0: no station, or SCSEnable is not 1
    u32 TrafficThreshold;
    u32 OneSecTxCount, OneSecRxCount;
    s32 CckPdBlkTh;  // carrier-sense threshold for CCK, in dBm + 256
    s32 OfdmPdBlkTh; // carrier-sense threshold for OFDM, in 2 x (dBm + 256)
    s32 MinRssiTolerance;
    u32 ThTolerance;
    u8 OfdmSupport;
    // Counter values that the last periodic adjustment of the thresholds has read.
    u32 RtsCount, RtsRtyCount, CckFalseCcaCount, OfdmFalseCcaCount;
    u16 CckUpBoundary, CckLowBoundary, OfdmUpBoundary, OfdmLowBoundary;
    s32 FixedCckBoundary, FixedOfdmBoundary;
};

struct CarrierSense {
    SMART_CARRIER_SENSE_CTRL SCSCtrl[HDEV_BAND_NUM];
};
