// Sets up the driver's description of the QL5290: its capabilities, and the tables of operations that the rest of the
// driver calls.
#pragma once

#include "ql_wifi/records/adapter.h"

void ql5290_init(VSMP_ADAPTER *);           // fills chipCap and all tables of operations
void Ql5290AsicArchOpsInit(VSMP_ADAPTER *); // fills only archOps
