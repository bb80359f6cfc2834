// Authentication of stations.
#pragma once

#include "ql_wifi/records/state_machine.h"

struct RX_BLK;

void APAuthStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *table);
void APCls2errAction(VSMP_ADAPTER *, RX_BLK *); // data of a stranger
