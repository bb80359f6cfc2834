// A peer that doesn't answer gets the last message again, twice at most. Then the exchange ends.
#pragma once

#include "ql_wifi/records/wsc.h"

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;

void WscEAPOLTimeOutAction(VSMP_ADAPTER *, WSC_CTRL *);
void WscTimeOutProcess(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, u32 state, WSC_CTRL *);
