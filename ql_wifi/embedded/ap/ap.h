// The access point's start and stop.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct MBSS_ENTRY;

void APStartUpByRf(VSMP_ADAPTER *, u8 rf); // RF_CAP_* of the bands
void APStopByRf(VSMP_ADAPTER *, u8 rf);

int vsmp_ap_init(VSMP_ADAPTER *); // at a first open: what all BSSs share, and the main one's start
void APShutdown(VSMP_ADAPTER *);
int APStartUpForMbss(VSMP_ADAPTER *, MBSS_ENTRY *);
