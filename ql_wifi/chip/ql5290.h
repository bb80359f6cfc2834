// The QL5290 described: its capabilities, and the tables of operations that the generic layers call.
#pragma once

#include "ql_wifi/records/adapter.h"

void ql5290_init(VSMP_ADAPTER *);          // fills all of it
int Ql5290AsicArchOpsInit(VSMP_ADAPTER *); // 1
