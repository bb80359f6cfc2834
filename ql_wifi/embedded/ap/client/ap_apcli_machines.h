// How a client link joins its root access point. Repeater clients use the same machines.
#pragma once

#include "ql_wifi/records/state_machine.h"

void ApCliAuthStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *table);
void ApCliAssocStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *table);
void ApCliSyncStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *table);
void ApCliCtrlStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *table);
