// How busy a band's channel is, as beacons tell it, and the alarm when it is too busy.
#pragma once

#include "ql_wifi/os/linux/types.h"

constexpr u32 QLOAD_BUCKET_NUM = 20; // twentieths of a beacon period

struct QLOAD_CTRL {
    u8 LoadEnabled;
    u32 LastUpdateTick; // 0: none
    u8 ChannelUtilization;
    u32 PriBusySum; // us
    u8 SampleCount, SamplesPerUtilization;
    u32 LastPriBusyTime, LastSecBusyTime; // us
    u32 PriBusyHistogram[QLOAD_BUCKET_NUM], SecBusyHistogram[QLOAD_BUCKET_NUM];

    u8 FlgQloadAlarm;      // raised: updates rest until somebody has acted
    u8 AlarmTimeThreshold; // percent of the period; 0: no alarm
    u8 AlarmNumThreshold;  // busy updates in a row
    u8 OverThresholdCount;
    u8 AlarmHoldOff; // updates since the last alarm, 0: they count again
    u32 AlarmTotal;
    u8 AlarmIssued;        // a BSS was narrowed, and the beacons don't know yet
    u32 MeasuredPeriod;    // ms, for which this holds:
    u32 BusyTimeThreshold; // us
    u32 SecBusySeen;       // busy total at the last update
};
