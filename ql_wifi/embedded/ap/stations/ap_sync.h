// Probes, beacons of others, and scans.
#pragma once

#include "ql_wifi/records/state_machine.h"

void APSyncStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *table);
