// What the access point does from time to time.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void APMlmePeriodicExec(VSMP_ADAPTER *);                                // once a second
void Bss2040CoexistTimeOut(void *, void *context, void *, void *timer); // back to the configured width

// Switches all receive paths on for a moment, to see whether they help.
void APAsicEvaluateRxAnt(VSMP_ADAPTER *);
void APAsicRxAntEvalTimeout(VSMP_ADAPTER *);
