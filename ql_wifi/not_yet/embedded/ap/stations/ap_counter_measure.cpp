#include "ql_wifi/embedded/ap/stations/ap_counter_measure.h"

void HandleCounterMeasure(VSMP_ADAPTER *, MAC_TABLE_ENTRY *) {}
void CMTimerExec(void *, void *, void *, void *) {}
