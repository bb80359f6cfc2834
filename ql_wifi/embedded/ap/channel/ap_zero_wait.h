// A channel is checked for radar with the second receive path, while the BSSs serve on another one.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WDEV;
struct MLME_QUEUE_ELEM;

void DfsZeroWaitStart(VSMP_ADAPTER *, u8 start); // queued for the management task; FALSE: does nothing

// Called when the 5 GHz band starts, before its radio is tuned: if the channel has to be checked for radar, the band
// takes another one to serve on meanwhile.
void set_band_channel_for_zero_wait(VSMP_ADAPTER *);
// The channel to serve on while the second receive path checks "wanted" for radar. 0: there is no such check.
u8 prepare_zero_wait(VSMP_ADAPTER *, u8 wanted);
void stop_off_channel_rx(VSMP_ADAPTER *);     // ends a check or a scan, and gives the band all antennas. May sleep
void clear_zero_wait_request(VSMP_ADAPTER *); // another one was chosen

// Before and after the start of a further BSS on a running band: the check pauses meanwhile.
u8 MbssZeroWaitStopValidate(VSMP_ADAPTER *, u8 channel, u8 apidx); // 1: a check was running, and has been stopped
void ZeroWaitUpdateForMbss(VSMP_ADAPTER *, u8 stopped, u8 channel);

// --- for the background scan, which shares the path -----------------------------------------------------------------
void DfsZeroWaitTimeout(void *, void *context, void *, void *timer);
void DfsZeroWaitStartAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *);
void DfsZeroWaitStopAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *);
