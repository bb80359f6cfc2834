// Recovery from an error inside the chip: its firmware leads the host step by step through stopping its rings and
// setting them up anew.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

int ser_init(VSMP_ADAPTER *); // 1, also when its thread did not start
void ser_exit(VSMP_ADAPTER *);

void VSMP_MAC_RECOVERY(VSMP_ADAPTER *, u32 event); // from the tasklet: wakes the recovery's thread
void HwRecoveryFromError(VSMP_ADAPTER *);          // one step
void resume_recovery(VSMP_ADAPTER *);              // after a factory test, during which a recovery waits

// Sleeps until a running recovery has ended: meanwhile the firmware refuses every command, and a refused command is
// lost. It returns as well when the chip does not recover in time, and when the card closes.
void wait_for_recovery_end(VSMP_ADAPTER *);

int IsErrRecoveryInIdleStat(const VSMP_ADAPTER *); // TRUE also without an adapter
u32 ErrRecoveryCurStat(const u32 *SerCurStat);
void SerTimeLogDump(const VSMP_ADAPTER *);
void ser_sys_reset(const void *data);
