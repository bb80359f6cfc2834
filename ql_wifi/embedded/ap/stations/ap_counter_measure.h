// Counter-measures against forged TKIP frames: after two within a minute, all stations are sent away, and none may join
// for a minute.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;

void HandleCounterMeasure(VSMP_ADAPTER *, MAC_TABLE_ENTRY *); // counts one MIC failure
void CMTimerExec(void *, void *context, void *, void *timer); // the minute is over
