// Periodic work of the driver: every 100 ms, a timer runs the functions that are due (see kPeriodicWork). This
// header also has functions for the signal strength and for the radio's power states.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;
struct WDEV;

void MlmePeriodicStart(VSMP_ADAPTER *);
void MlmePeriodicStop(VSMP_ADAPTER *);
void MlmePeriodicExec(void *, VSMP_ADAPTER *); // does the work of one 100 ms tick
void MlmeResetVesnorCounters(VSMP_ADAPTER *);  // clears the counters of the last second

// The next three functions are handlers of timers. APSDPeriodicExec() does nothing.
void MlmePeriodicExecTimer(void *, void *context, void *, void *timer);
void AsicRxAntEvalTimeout(void *, void *context, void *, void *timer);
constexpr u32 APSD_PERIOD_MS = 50;
void APSDPeriodicExec(void *, void *context, void *, void *timer);

void AsicEvaluateRxAnt(VSMP_ADAPTER *);

// Returns the highest RSSI of all receive paths in dBm, or 0 if there is no value. With two or more receive paths,
// rssi0 is ignored if rssi1 is 0.
s8 VSMPMaxRssi(VSMP_ADAPTER *, s8 rssi0, s8 rssi1, s8 rssi2, s8 rssi3);
// Returns the lowest RSSI in dBm of the receive paths that have received something, or -88 if there is no such path.
s8 VSMPMinRssi(VSMP_ADAPTER *, s8 rssi0, s8 rssi1, s8 rssi2, s8 rssi3);
// Averages the receive paths of the interface's band. rssi has one value for each path.
s8 VSMPAvgRssi(VSMP_ADAPTER *, const WDEV *, const s8 *rssi);
s8 VSMPMinSnr(VSMP_ADAPTER *, s8 snr0, s8 snr1); // returns the lowest SNR of all receive paths in dB; 0: no value
// Stores the station's ChannelQuality, 0 to 100. Null: only logs the value for the whole card.
void MlmeCalculateChannelQuality(VSMP_ADAPTER *, MAC_TABLE_ENTRY *);

bool VSMPAutoRateSwitchCheck(VSMP_ADAPTER *); // True: at least one interface uses automatic rate adaptation
bool VSMPCheckEntryEnableAutoRateSwitch(VSMP_ADAPTER *, const MAC_TABLE_ENTRY *);

// These four functions may sleep. MlmeRadioOff() and MlmeRadioOn() switch the radio of the interface's band. They
// fail if the firmware has not switched the radio.
Status MlmeRadioOff(VSMP_ADAPTER *, WDEV *);
Status MlmeRadioOn(VSMP_ADAPTER *, WDEV *);
void MlmeLpEnter(VSMP_ADAPTER *); // enters low-power mode, in which the firmware owns the chip
// Leaves low-power mode and starts the BSSs. False: the card is still in low power, or a BSS did not start.
bool MlmeLpExit(VSMP_ADAPTER *);
