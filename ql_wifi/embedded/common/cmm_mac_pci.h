// Beacons by way of the host interface, and the rings' monitors.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void VSMPHandlePreTBTTInterrupt(VSMP_ADAPTER *);

// The rings' memory: made at probe, filled at every open, emptied at every close.
int VSMPAllocTxRxRingMemory(VSMP_ADAPTER *); // 0 or a status
void VSMPFreeTxRxRingMemory(VSMP_ADAPTER *); // what was never made is fine
int VSMPInitTxRxRingMemory(VSMP_ADAPTER *);  // 0 or a status
void VSMPResetTxRxRingMemory(VSMP_ADAPTER *);
void ql_asic_init_txrx_ring(VSMP_ADAPTER *);
