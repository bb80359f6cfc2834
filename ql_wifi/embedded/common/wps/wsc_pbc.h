// A client link looks for the one network whose button was pushed.
#pragma once

#include "ql_wifi/records/wsc.h"

struct VSMP_ADAPTER;
struct APCLI_ENTRY;

// Begins the search. The caller has raised the link's "Holds", so that it joins no network meanwhile.
void WscPushPBCAction(VSMP_ADAPTER *, WSC_CTRL *);

// Called when the link's timers run out.
void WscPBCTimeOutAction(VSMP_ADAPTER *, WSC_CTRL *);
void WscScanTimeOutAction(VSMP_ADAPTER *, WSC_CTRL *);
void WscProfileRetryTimeout(VSMP_ADAPTER *, WSC_CTRL *);

// Moves the link's band to the channel of the network that a run has found. 0: the move is queued.
int switch_to_wps_channel(VSMP_ADAPTER *, APCLI_ENTRY &, u8 channel);
// Called every two seconds. Moves the band back to its old channel after a run that brought no network.
void restore_channel_if_wps_ended(VSMP_ADAPTER *, APCLI_ENTRY &);
