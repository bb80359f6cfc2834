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

    u8 FlgQloadAlarm;      // 1: the alarm is raised. Updates pause until a BSS is narrowed or another channel chosen
    u8 AlarmTimeThreshold; // percent of the period; 0: no alarm
    u8 AlarmNumThreshold;  // busy updates in a row
    u8 OverThresholdCount;
    u8 AlarmHoldOff; // updates since the last alarm. After 100 it is 0, and busy updates count again
    u32 AlarmTotal;
    u8 AlarmIssued;        // 1: a BSS was narrowed, and its beacon has not been rebuilt yet
    u32 MeasuredPeriod;    // ms; BusyTimeThreshold applies to a period of this length
    u32 BusyTimeThreshold; // us
    u32 LastSecBusyTotal;  // busy total at the last update
};
