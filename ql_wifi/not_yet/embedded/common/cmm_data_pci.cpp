/*
 * Each DMA-done handler returns FALSE without reading a ring or releasing a descriptor, whatever
 * the state of the adapter.
 */
#include "ql_wifi/embedded/common/cmm_data_pci.h"

int VSMPHandleTxRingDmaDoneInterrupt(VSMP_ADAPTER *, u32) { return FALSE; }
int VSMPHandleTxRing8DmaDoneInterrupt(VSMP_ADAPTER *) { return FALSE; }
int VSMPHandleFwDwloCmdRingDmaDoneInterrupt(VSMP_ADAPTER *) { return FALSE; }
int VSMPHandleMgmtRingDmaDoneInterrupt(VSMP_ADAPTER *) { return FALSE; }
int VSMPHandleBcnDmaDoneInterrupt(VSMP_ADAPTER *) { return FALSE; }
