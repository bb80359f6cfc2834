// Zero wait: the second receive path listens for radar on a channel (CAC), while the BSSs use another channel. After
// the CAC, the BSSs switch to the checked channel. So they need not be silent during the CAC.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WDEV;
struct MLME_QUEUE_ELEM;

void DfsZeroWaitStart(VSMP_ADAPTER *, u8 start); // start TRUE: queues the CAC for the management task

// Called when the 5 GHz band starts, before its radio is tuned, and when a BSS joins the running band. If the band's
// channel needs a CAC, and the second receive path can run it, the band gets another channel to use meanwhile.
void set_band_channel_for_zero_wait(VSMP_ADAPTER *);
// Prepares a CAC for "wanted" on the second receive path, in place of an earlier one. Returns the channel that the band
// uses meanwhile. 0: no CAC was prepared, for example because "wanted" needs none, or because a client link uses 5 GHz.
u8 prepare_zero_wait(VSMP_ADAPTER *, u8 wanted);
// Ends a CAC or background scan on the second receive path, and gives the band all antennas. May sleep.
void stop_off_channel_rx(VSMP_ADAPTER *);
// Cancels the request for a CAC, for example because another channel was selected.
void clear_zero_wait_request(VSMP_ADAPTER *);

// MbssZeroWaitStopValidate() is called before each start of a BSS, and ZeroWaitUpdateForMbss() after it. If the BSS
// joins a running band, the CAC stops before the start, and begins again after it.
bool MbssZeroWaitStopValidate(VSMP_ADAPTER *, u8 channel, u8 apidx); // returns true if a CAC was running
void ZeroWaitUpdateForMbss(VSMP_ADAPTER *, bool stopped, u8 channel);

// --- called by the background scan, which uses the same receive path ------------------------------------------------
void DfsZeroWaitTimeout(void *, void *context, void *, void *timer);
void DfsZeroWaitStartAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *);
void DfsZeroWaitStopAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *);
