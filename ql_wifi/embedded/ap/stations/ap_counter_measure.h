// TKIP countermeasures: after two MIC failures within a minute, all stations are disconnected, and none may join for a
// minute.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;

void HandleCounterMeasure(VSMP_ADAPTER *, MAC_TABLE_ENTRY *); // handles a MIC failure of this station
// Timer handler: one minute after the last MIC failure, stations may join again.
void CMTimerExec(void *, void *context, void *, void *timer);
