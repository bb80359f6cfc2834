// Channel load of a band, as the BSS Load element of beacons contains it, and the alarm for a channel that is too busy.
#pragma once

#include "ql_wifi/os/linux/types.h"

constexpr u32 QLOAD_BUCKET_NUM = 20; // each bucket of a histogram covers 1/20 of a period

struct QLOAD_CTRL {
    u8 LoadEnabled;
    // Tick of the last load update. Always 0 at present, because the beacon tasklet passes no time.
    u32 LastUpdateTick;
    u8 ChannelUtilization;
    u32 PriBusySum; // us
    u8 SampleCount, SamplesPerUtilization;
    u32 LastPriBusyTime, LastSecBusyTime; // us
    u32 PriBusyHistogram[QLOAD_BUCKET_NUM], SecBusyHistogram[QLOAD_BUCKET_NUM];

    // 1: the driver is handling an alarm: it changes BSSs to 20 MHz, or selects another channel. Load updates pause
    // meanwhile.
    u8 FlgQloadAlarm;
    u8 AlarmTimeThreshold; // percentage of busy time from which the channel is too busy; 0: no alarm
    u8 AlarmNumThreshold;  // the alarm is raised when this number of load updates in a row find the channel too busy
    u8 OverThresholdCount;
    // Counts the load updates after an alarm. At 100, the value returns to 0, and another alarm is possible.
    u8 AlarmHoldOff;
    u32 AlarmTotal;
    u8 AlarmIssued;        // 1: an alarm has narrowed a BSS to 20 MHz; cleared by the next periodic beacon update
    u32 MeasuredPeriod;    // ms; measurement period for which BusyTimeThreshold was calculated
    u32 BusyTimeThreshold; // us
    u32 LastSecBusyTotal;  // us; total busy time of the band at the last load update
};
