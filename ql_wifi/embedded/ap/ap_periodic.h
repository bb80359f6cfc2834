// Periodic work of the access point: maintenance of stations and client links, protection of older stations, CAC and
// non-occupancy periods, and automatic channel selection.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void APMlmePeriodicExec(VSMP_ADAPTER *); // called once a second
// Timer callback. Ends the fallback to 20 MHz, unless an associated station still forbids 40 MHz.
void Bss2040CoexistTimeOut(void *, void *context, void *, void *timer);

// Switches on all configured receive paths. After 20 ms, or 300 ms if at most 50 frames were sent in the last second,
// APAsicRxAntEvalTimeout() switches back to the number of paths in RxAntPath. AsicEvaluateRxAnt() never calls this
// function on the QL5290, whose hif_type is HIF_QL.
void APAsicEvaluateRxAnt(VSMP_ADAPTER *);
void APAsicRxAntEvalTimeout(VSMP_ADAPTER *);
