// Counters that the driver adds up from the chip's.
#pragma once

#include "ql_wifi/records/hdev.h"

struct MIB_SECOND_BUCKET {
    u8 Enabled[HDEV_BAND_NUM];
    u32 ChannelBusyTime[HDEV_BAND_NUM], OBSSAirtime[HDEV_BAND_NUM], MyTxAirtime[HDEV_BAND_NUM];
    u32 MyRxAirtime[HDEV_BAND_NUM], EDCCAtime[HDEV_BAND_NUM], PdCount[HDEV_BAND_NUM], MdrdyCount[HDEV_BAND_NUM];
};

struct MIB_HALF_BUCKET {
    u8 CurrIdx;
    u8 Enabled;
    u32 ChannelBusyTime[HDEV_BAND_NUM][2], OBSSAirtime[HDEV_BAND_NUM][2], MyTxAirtime[HDEV_BAND_NUM][2];
    u32 MyRxAirtime[HDEV_BAND_NUM][2], EDCCAtime[HDEV_BAND_NUM][2], PdCount[HDEV_BAND_NUM][2];
    u32 MdrdyCount[HDEV_BAND_NUM][2];
};

struct MacCounters {
    MIB_SECOND_BUCKET OneSecMibBucket;
    MIB_HALF_BUCKET MibBucket;
    // The busy-time registers restart at every read and have several readers: one running total for each band.
    u64 ChBusyTotal[HDEV_BAND_NUM];
    u64 RxWithCrc, RealFcsErrCount;
    u32 OneSecRxFcsErrCnt, RxNoResource;
    u32 OneSecTxNoRetryOkCount, OneSecTxRetryOkCount, OneSecTxFailCount;
    u64 TxSuccessCount, TxFailCount;
    u8 ChannelQuality;
    s8 AvgRssi[4], LastRssi[4], AvgSnr[2];
};
