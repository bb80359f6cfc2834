// Authentication of stations.
#pragma once

#include "ql_wifi/records/state_machine.h"

void APAuthStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *table);
