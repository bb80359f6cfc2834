// Action frames.
#pragma once

#include "ql_wifi/records/state_machine.h"

void ActionStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *table);
