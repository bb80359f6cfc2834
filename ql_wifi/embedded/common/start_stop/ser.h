// Recovery from errors inside the chip. The firmware announces each step of the recovery by an interrupt. The driver
// stops DMA, allocates new rings, and acknowledges each step. Before each step, the log shows the state ("Ser ...
// stat="). After the last step, the log shows the times of all steps.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void ser_init(VSMP_ADAPTER *); // starts the recovery thread; only logs a failure
void ser_exit(VSMP_ADAPTER *);

void VSMP_MAC_RECOVERY(VSMP_ADAPTER *, u32 event); // called by a tasklet; wakes the recovery thread
void HwRecoveryFromError(VSMP_ADAPTER *);          // runs the next step of the recovery

// Sleeps until a running recovery has ended. During a recovery the firmware refuses every command, and a refused
// command is lost. Also returns if the chip has not recovered 3 s after the error, or if the card closes.
void wait_for_recovery_end(VSMP_ADAPTER *);

bool IsErrRecoveryInIdleStat(const VSMP_ADAPTER *); // True: no error recovery runs, or the adapter is null
u32 ErrRecoveryCurStat(const u32 *SerCurStat);
void SerTimeLogDump(const VSMP_ADAPTER *);
void ser_sys_reset(const void *data);
