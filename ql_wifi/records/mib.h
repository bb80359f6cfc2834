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

struct MIB_AMPDU_COUNTERS { // of one band
    u32 Success, Fail;
    u32 Range[4]; // aggregates by their number of frames
};

struct RXV_STATISTIC { // of the last reported RX vector
    u32 FreqOffset;
    s32 Rcpi[4];
    s32 FagcRssiIB[4], FagcRssiWB[4]; // in-band, wide-band
    s32 Snr;
};

constexpr u32 CONDITION_NUMBER_NUM = 10; // one collection

struct ReceiveVectors {
    u8 RxvStatOn; // the statistics are wanted
    RXV_STATISTIC RxvStat;
    u32 RxvFcsErr[HDEV_BAND_NUM], RxvMdrdy[HDEV_BAND_NUM];
    u32 CckPreambles[HDEV_BAND_NUM], OfdmPreambles[HDEV_BAND_NUM]; // since the last report
    u8 ConditionNumberCount;                                       // collected so far
    s32 ConditionNumber[CONDITION_NUMBER_NUM];
};

struct MacCounters {
    MIB_SECOND_BUCKET OneSecMibBucket;
    MIB_HALF_BUCKET MibBucket;
    u32 MibLastBusyTotal[HDEV_BAND_NUM]; // busy total at the last sample
    MIB_AMPDU_COUNTERS Ampdu[HDEV_BAND_NUM];
    // The busy-time registers restart at every read and have several readers: one running total for each band.
    u64 ChBusyTotal[HDEV_BAND_NUM];
    u64 RxWithCrc, RealFcsErrCount;
    u32 OneSecRxFcsErrCnt, RxNoResource;
    u32 OneSecTxNoRetryOkCount, OneSecTxRetryOkCount, OneSecTxFailCount;
    u64 TxSuccessCount, TxFailCount;
    u64 TxCurBwCount, TxOtherBwCount; // at the channel's width, and at others
    u64 ReceivedFragmentCount, MulticastReceivedFrameCount, WEPUndecryptableCount;
    u64 FrameDuplicateCount; // received once more, and dropped
    u64 MulticastTransmittedFrameCount, TransmittedByteCount;
    u32 RxAMSDUCount, MPDUInReceivedAMPDUCount, RxAggregateCount;
    u32 RxClientLinkCount;                                   // data over client links
    u32 repeater_wcid_error_cnt, repeater_bm_wcid_error_cnt; // data that came under another client's WCID
    u64 RxFrameCnt;
    u32 OneSecRxFrameCnt;
    u32 RxErrorCnt;
    u32 RxHWLookupWcidMismatchCount[HDEV_BAND_NUM]; // frames that came under another station's WCID
    u32 RxIcvErrorCount[HDEV_BAND_NUM];
    u8 ChannelQuality;
    s8 AvgRssi[4], LastRssi[4], AvgSnr[2];
};
