// Frames in and out of the DMA rings.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

// The bottom halves of the rings. TRUE: there is more to do.
int VSMPHandleTxRingDmaDoneInterrupt(VSMP_ADAPTER *, u32 ring_set); // 0x1, 0x2: TX rings, 0x40: group frames
int VSMPHandleTxRing8DmaDoneInterrupt(VSMP_ADAPTER *);              // firmware commands
int VSMPHandleFwDwloCmdRingDmaDoneInterrupt(VSMP_ADAPTER *);
int VSMPHandleMgmtRingDmaDoneInterrupt(VSMP_ADAPTER *);
int VSMPHandleBcnDmaDoneInterrupt(VSMP_ADAPTER *);
int RxRing1DoneInterruptHandle(VSMP_ADAPTER *); // firmware events
void VSMPHandleRxCoherentInterrupt(VSMP_ADAPTER *);
