// A client link looks for the one network whose button was pushed.
#pragma once

#include "ql_wifi/records/wsc.h"

struct VSMP_ADAPTER;
struct APCLI_ENTRY;

void WscPushPBCAction(VSMP_ADAPTER *, WSC_CTRL *); // begins. The caller holds the link

// When the link's timers run out.
void WscPBCTimeOutAction(VSMP_ADAPTER *, WSC_CTRL *);
void WscScanTimeOutAction(VSMP_ADAPTER *, WSC_CTRL *);
void WscProfileRetryTimeout(VSMP_ADAPTER *, WSC_CTRL *);

// A run takes the link's band to another channel. 0: queued. However it ends, the band returns unless it brought a
// network: that is looked after every other second.
int go_for_setup(VSMP_ADAPTER *, APCLI_ENTRY &, u8 channel);
void return_from_setup(VSMP_ADAPTER *, APCLI_ENTRY &);
