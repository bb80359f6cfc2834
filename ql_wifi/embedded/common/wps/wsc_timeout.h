// Timeouts of a WPS exchange. If the peer doesn't respond, WscEAPOLTimeOutAction() waits again, at most twice. In most
// states, it also sends the last message again. Then WscTimeOutProcess() ends the exchange.
#pragma once

#include "ql_wifi/records/wsc.h"

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;

void WscEAPOLTimeOutAction(VSMP_ADAPTER *, WSC_CTRL *);
void WscTimeOutProcess(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, u32 state, WSC_CTRL *);
