// Watchdogs for the host DMA engine and for the chip's packet switch engine (PSE). They detect an engine that is stuck,
// and reset it.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

// waits until the DMA engine is idle, or until a timeout; called before the card closes
void QLPciPollTxRxEmpty(VSMP_ADAPTER *);

// Both watchdogs are called by a timer every 100 ms, if they are enabled. Timers must not sleep, so the reset uses busy
// waits.
void PDMAWatchDog(VSMP_ADAPTER *);
void PSEWatchDog(VSMP_ADAPTER *);
// Checks the packet switch engine (PSE). True: the ten checks before this one found the PSE stuck.
bool PciMonitorRxPse(VSMP_ADAPTER *);

// PDMAResetAndRecovery() resets the DMA engine and empties all rings. The tokens of the dropped frames become free.
// PSEResetAndRecovery() resets the packet switch engine (PSE), and then calls PDMAResetAndRecovery(). Both functions do
// nothing while the rings are not set up, or while the chip recovers from an error.
void PDMAResetAndRecovery(VSMP_ADAPTER *);
void PSEResetAndRecovery(VSMP_ADAPTER *);

void QlStopDmaRx(VSMP_ADAPTER *, u8 level);
void QlStopDmaTx(VSMP_ADAPTER *, u8 level);
