// Memory of the DMA rings. The descriptors are allocated when the card is probed. The receive buffers are allocated
// when the first interface goes up, and freed when the last interface goes down. A recovery of the chip replaces the
// receive buffers.
#pragma once

#include "ql_wifi/records/adapter.h"

// Fails if there is too little memory. The caller then has to call VSMPFreeTxRxRingMemory(), which frees the part that
// was allocated.
Status VSMPAllocTxRxRingMemory(VSMP_ADAPTER *);
void VSMPFreeTxRxRingMemory(VSMP_ADAPTER *); // also works if only some of the memory is allocated
// Initialises all descriptors and allocates the receive buffers. Fails if there is too little memory.
Status VSMPInitTxRxRingMemory(VSMP_ADAPTER *);
void VSMPResetTxRxRingMemory(VSMP_ADAPTER *);

void ql_asic_init_txrx_ring(VSMP_ADAPTER *); // writes the rings' addresses and sizes to the chip's registers

// Empties a ring after a reset of the DMA engine. The ring continues at the engine's current index. QID_RX stands for
// both RX rings.
void VSMPRingCleanUp(VSMP_ADAPTER *, u8 ring);

// Logs the registers of the chip's packet memory, and how frames and pages are linked there: over 30,000 lines.
void DumpPseInfo(VSMP_ADAPTER *);
