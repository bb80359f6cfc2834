// Counters of frames and airtime. The driver counts some of them itself, and adds up others from the chip's MIB
// counters.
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

struct MIB_AMPDU_COUNTERS { // A-MPDU counters of one band
    u32 Success, Fail;
    u32 Range[4]; // numbers of A-MPDUs with 1, 2 to 5, 6 to 15, and 16 to 22 subframes
};

struct RXV_STATISTIC { // values from the last RX vector report; updated only while RxvStatOn is 1
    u32 FreqOffset;
    s32 Rcpi[4];
    s32 FagcRssiIB[4], FagcRssiWB[4]; // in-band (IB) and wide-band (WB) signal strength
    s32 Snr;
};

constexpr u32 CONDITION_NUMBER_NUM = 10; // number of channel condition numbers that one measurement collects

struct ReceiveVectors {
    u8 RxvStatOn; // 1: RxvStat, RxvFcsErr and RxvMdrdy are updated
    RXV_STATISTIC RxvStat;
    u32 RxvFcsErr[HDEV_BAND_NUM], RxvMdrdy[HDEV_BAND_NUM];
    // Preambles that the chip has detected since the private command "rx stat" last printed or reset these counters.
    u32 CckPreambles[HDEV_BAND_NUM], OfdmPreambles[HDEV_BAND_NUM];
    u8 ConditionNumberCount; // number of valid entries in ConditionNumber
    s32 ConditionNumber[CONDITION_NUMBER_NUM];
};

struct MacCounters {
    MIB_SECOND_BUCKET OneSecMibBucket;
    MIB_HALF_BUCKET MibBucket;
    u32 MibLastBusyTotal[HDEV_BAND_NUM]; // value of ChBusyTotal when the busy time was last sampled for MibBucket
    MIB_AMPDU_COUNTERS Ampdu[HDEV_BAND_NUM];
    // Total time in which the channel was busy. Reading the chip's register clears it, and several functions need the
    // busy time. So update_ch_busy_total() adds each value to this total.
    u64 ChBusyTotal[HDEV_BAND_NUM];
    u64 RxWithCrc, RealFcsErrCount, RxNoResource;
    u32 OneSecRxFcsErrCnt;
    u32 OneSecTxNoRetryOkCount, OneSecTxRetryOkCount, OneSecTxFailCount;
    u64 TxSuccessCount, TxFailCount;
    u64 TxCurBwCount, TxOtherBwCount; // frames sent at the current channel width, and at other widths
    u64 ReceivedFragmentCount, MulticastReceivedFrameCount, WEPUndecryptableCount;
    u64 FrameDuplicateCount; // duplicate frames, which were dropped
    u64 MulticastTransmittedFrameCount, TransmittedByteCount;
    u32 RxAMSDUCount, MPDUInReceivedAMPDUCount, RxAggregateCount;
    u32 RxClientLinkCount; // data frames that client links received; never read
    // Data frames from a root access point for which the chip reported a wrong WCID.
    // repeater_wcid_error_cnt: the WCID belongs to another client link or repeater client.
    // repeater_bm_wcid_error_cnt: group frames whose WCID belongs to no client link.
    u32 repeater_wcid_error_cnt, repeater_bm_wcid_error_cnt;
    u64 RxFrameCnt;
    u32 OneSecRxFrameCnt;
    u32 RxErrorCnt;
    // Frames with a decryption error for which the chip reported another station's WCID.
    u32 RxHWLookupWcidMismatchCount[HDEV_BAND_NUM];
    u32 RxIcvErrorCount[HDEV_BAND_NUM];
    u8 ChannelQuality;
    s8 AvgRssi[4], LastRssi[4], AvgSnr[2];
};
