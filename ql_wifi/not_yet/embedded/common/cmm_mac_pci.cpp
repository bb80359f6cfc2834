/*
 * Ring setup reports STATUS_OK without allocating memory, so success does not mean that
 * descriptors exist; the other calls do nothing.
 */
#include "ql_wifi/embedded/common/cmm_mac_pci.h"

void VSMPHandlePreTBTTInterrupt(VSMP_ADAPTER *) {}
int VSMPAllocTxRxRingMemory(VSMP_ADAPTER *) { return STATUS_OK; }
void VSMPFreeTxRxRingMemory(VSMP_ADAPTER *) {}
int VSMPInitTxRxRingMemory(VSMP_ADAPTER *) { return STATUS_OK; }
void VSMPResetTxRxRingMemory(VSMP_ADAPTER *) {}
void ql_asic_init_txrx_ring(VSMP_ADAPTER *) {}
