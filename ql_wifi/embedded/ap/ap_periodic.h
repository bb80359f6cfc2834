// What the access point does from time to time.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void APMlmePeriodicExec(VSMP_ADAPTER *);                                // once a second
void Bss2040CoexistTimeOut(void *, void *context, void *, void *timer); // back to the configured width

// Switches on all configured receive paths. After 20 ms, or 300 ms if at most 50 frames were sent in the last second,
// APAsicRxAntEvalTimeout() returns to the usual ones (RxAntPath).
void APAsicEvaluateRxAnt(VSMP_ADAPTER *);
void APAsicRxAntEvalTimeout(VSMP_ADAPTER *);
