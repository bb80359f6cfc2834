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

    // 1: the alarm is being handled. Load updates pause until a BSS is narrowed to 20 MHz, or until the command thread
    // has handled the request for another channel.
    u8 FlgQloadAlarm;
    u8 AlarmTimeThreshold; // busy time from which an update counts as busy, in percent of a period; 0: no alarm
    u8 AlarmNumThreshold;  // number of consecutive busy updates after which the alarm is raised
    u8 OverThresholdCount;
    // Above 0 after an alarm: each load update then adds 1. At 100, the value returns to 0, and another alarm is
    // possible.
    u8 AlarmHoldOff;
    u32 AlarmTotal;
    u8 AlarmIssued;        // 1: an alarm has narrowed a BSS, and the periodic beacon update has not read this flag yet
    u32 MeasuredPeriod;    // length of a measurement period in ms to which BusyTimeThreshold was last adapted
    u32 BusyTimeThreshold; // us
    u32 LastSecBusyTotal;  // us; total busy time of the band at the last load update
};
