/*
 * Returns STATUS_OK without reading or updating counters.
 */
#include "ql_wifi/mac/mib.h"

int NICUpdateRawCounters(VSMP_ADAPTER *) { return STATUS_OK; }
