// The DMA rings' memory: made at probe, filled at every open, emptied at every close.
#pragma once

#include "ql_wifi/records/adapter.h"

int VSMPAllocTxRxRingMemory(VSMP_ADAPTER *); // 0, or a status. The next function frees what was made
void VSMPFreeTxRxRingMemory(VSMP_ADAPTER *); // some or all of it may be missing
int VSMPInitTxRxRingMemory(VSMP_ADAPTER *);  // 0 or a status
void VSMPResetTxRxRingMemory(VSMP_ADAPTER *);

void ql_asic_init_txrx_ring(VSMP_ADAPTER *); // tells the chip where the rings are

// After the DMA engine was reset: the ring goes on where the engine stands. QID_RX means both RX rings.
void VSMPRingCleanUp(VSMP_ADAPTER *, u8 ring);

void DumpPseInfo(VSMP_ADAPTER *); // links of frames and pages in the chip's packet memory
