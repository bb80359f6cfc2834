// Recovery from an error inside the chip: its firmware leads the host step by step through stopping its rings and
// setting them up anew.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

int ser_init(VSMP_ADAPTER *); // 1, also when its thread did not start
void ser_exit(VSMP_ADAPTER *);

void VSMP_MAC_RECOVERY(VSMP_ADAPTER *, u32 event); // from the tasklet: wakes the recovery's thread
void HwRecoveryFromError(VSMP_ADAPTER *);          // one step
void resume_recovery(VSMP_ADAPTER *);              // behind a test, during which it has to wait

// Sleeps until the chip is back: its firmware refuses every command meanwhile, and what is refused is lost. Neither a
// chip that does not come back in time nor a close keeps anybody waiting.
void outlast_recovery(VSMP_ADAPTER *);

int IsErrRecoveryInIdleStat(const VSMP_ADAPTER *); // TRUE also without an adapter
u32 ErrRecoveryCurStat(const u32 *SerCurStat);
void SerTimeLogDump(const VSMP_ADAPTER *);
void ser_sys_reset(const void *data);
