// Channel load of a band, as the BSS Load element of beacons contains it, and the alarm for a channel that is too busy.
#pragma once

#include "ql_wifi/os/linux/types.h"

constexpr u32 QLOAD_BUCKET_NUM = 20; // each bucket of a histogram covers 1/20 of a period

struct QLOAD_CTRL {
    u8 LoadEnabled;
    u32 LastUpdateTick; // time of the last update in ticks; 0: not known
    u8 ChannelUtilization;
    u32 PriBusySum; // us
    u8 SampleCount, SamplesPerUtilization;
    u32 LastPriBusyTime, LastSecBusyTime; // us
    u32 PriBusyHistogram[QLOAD_BUCKET_NUM], SecBusyHistogram[QLOAD_BUCKET_NUM];

    // 1: the alarm is raised. Load updates pause until a BSS is narrowed to 20 MHz, or another channel is selected.
    u8 FlgQloadAlarm;
    u8 AlarmTimeThreshold; // busy time from which an update counts as busy, in percent of a period; 0: no alarm
    u8 AlarmNumThreshold;  // busy updates in a row that raise the alarm
    u8 OverThresholdCount;
    // Counts the updates after an alarm. After 100 updates, the count returns to 0, and another alarm is possible.
    u8 AlarmHoldOff;
    u32 AlarmTotal;
    u8 AlarmIssued;        // 1: a BSS was narrowed after the last periodic beacon update
    u32 MeasuredPeriod;    // length of the last period in ms; BusyTimeThreshold applies to it
    u32 BusyTimeThreshold; // us
    u32 LastSecBusyTotal;  // total busy time of the band at the last update
};
