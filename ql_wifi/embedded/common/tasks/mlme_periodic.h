// The driver's clock: a timer that ticks ten times a second, and what is due at each tick.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;
struct WDEV;

void MlmePeriodicStart(VSMP_ADAPTER *);
void MlmePeriodicStop(VSMP_ADAPTER *);
void MlmePeriodicExec(void *, VSMP_ADAPTER *); // one tick

// Handlers of timers.
void MlmePeriodicExecTimer(void *, void *context, void *, void *timer);
void AsicRxAntEvalTimeout(void *, void *context, void *, void *timer);
constexpr u32 APSD_PERIOD_MS = 50;
void APSDPeriodicExec(void *, void *context, void *, void *timer);

// One figure for several chains, dBm; 0: none heard anything.
s8 VSMPMaxRssi(VSMP_ADAPTER *, s8 rssi0, s8 rssi1, s8 rssi2);
s8 VSMPMinSnr(VSMP_ADAPTER *, s8 snr0, s8 snr1);
