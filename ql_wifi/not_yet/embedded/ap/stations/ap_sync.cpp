#include "ql_wifi/embedded/ap/stations/ap_sync.h"

void APSyncStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *) {}
