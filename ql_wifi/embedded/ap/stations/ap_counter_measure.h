// What the access point does about forged TKIP frames: two within a minute, and everybody has to leave for a minute.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;

void HandleCounterMeasure(VSMP_ADAPTER *, MAC_TABLE_ENTRY *); // one MIC failure
void CMTimerExec(void *, void *context, void *, void *timer); // the minute is over
