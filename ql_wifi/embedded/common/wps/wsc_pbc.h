// A client link looks for the one network whose button was pushed.
#pragma once

#include "ql_wifi/records/wsc.h"

struct VSMP_ADAPTER;

void WscPushPBCAction(VSMP_ADAPTER *, WSC_CTRL *); // begins. The caller holds the link

// When the link's timers run out.
void WscPBCTimeOutAction(VSMP_ADAPTER *, WSC_CTRL *);
void WscScanTimeOutAction(VSMP_ADAPTER *, WSC_CTRL *);
void WscProfileRetryTimeout(VSMP_ADAPTER *, WSC_CTRL *);
