// The driver's clock: a timer that ticks ten times a second, and what is due at each tick.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;
struct WDEV;

void MlmePeriodicStart(VSMP_ADAPTER *);
void MlmePeriodicStop(VSMP_ADAPTER *);
void MlmePeriodicExec(void *, VSMP_ADAPTER *); // one tick
void MlmeResetVesnorCounters(VSMP_ADAPTER *);  // those of the last second

// Handlers of timers.
void MlmePeriodicExecTimer(void *, void *context, void *, void *timer);
void AsicRxAntEvalTimeout(void *, void *context, void *, void *timer);
constexpr u32 APSD_PERIOD_MS = 50;
void APSDPeriodicExec(void *, void *context, void *, void *timer);

void AsicEvaluateRxAnt(VSMP_ADAPTER *);

// One figure for several chains, dBm; 0: none heard anything.
s8 VSMPMaxRssi(VSMP_ADAPTER *, s8 rssi0, s8 rssi1, s8 rssi2);
s8 VSMPMinRssi(VSMP_ADAPTER *, s8 rssi0, s8 rssi1, s8 rssi2, s8 rssi3);
s8 VSMPAvgRssi(VSMP_ADAPTER *, const WDEV *, const s8 *rssi); // of four chains
s8 VSMPMinSnr(VSMP_ADAPTER *, s8 snr0, s8 snr1);
void MlmeCalculateChannelQuality(VSMP_ADAPTER *, MAC_TABLE_ENTRY *); // 0 to 100, into the entry; null: the card's

int VSMPAutoRateSwitchCheck(VSMP_ADAPTER *); // TRUE: some interface adapts its rates
int VSMPCheckEntryEnableAutoRateSwitch(VSMP_ADAPTER *, const MAC_TABLE_ENTRY *);

// All may sleep.
int MlmeRadioOff(VSMP_ADAPTER *, WDEV *); // of the interface's band. 0: the firmware did it
int MlmeRadioOn(VSMP_ADAPTER *, WDEV *);
void MlmeLpEnter(VSMP_ADAPTER *); // low power: the firmware owns the chip
int MlmeLpExit(VSMP_ADAPTER *);   // FALSE: the card is still in low power, or a BSS did not start
