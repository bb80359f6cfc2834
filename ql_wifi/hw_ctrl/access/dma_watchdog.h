// Is the host's DMA engine idle, or stuck? A stuck one is reset, and so is the chip's packet switch engine (PSE).
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void QLPciPollTxRxEmpty(VSMP_ADAPTER *); // waits for idle DMA before a close

// Every 100 ms while they are switched on. Busy waits only: they run in timers.
void PDMAWatchDog(VSMP_ADAPTER *);
void PSEWatchDog(VSMP_ADAPTER *);
int PciMonitorRxPse(VSMP_ADAPTER *); // 1: a reset is due

// Do nothing on a card that is not up. Frames that the reset drops give their tokens back.
void PDMAResetAndRecovery(VSMP_ADAPTER *);
void PSEResetAndRecovery(VSMP_ADAPTER *);

int QlStopDmaRx(VSMP_ADAPTER *, u8 level);
int QlStopDmaTx(VSMP_ADAPTER *, u8 level);
