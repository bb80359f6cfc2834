// Small services beside the rings: beacons handed over by the host, the interrupt before a beacon, and whether the DMA
// engine stands still.
#pragma once

#include "ql_wifi/records/adapter.h"

// The beacon update of interfaces whose beacons the firmware does not send.
void VS54xx_UpdateBeaconToAsic(VSMP_ADAPTER *, WDEV *, u32 frame_len, u32 update_pos);
void QlUpdateBeaconToAsic(VSMP_ADAPTER *, WDEV *, u32 frame_len);

void VSMPHandlePreTBTTInterrupt(VSMP_ADAPTER *);

// Polled by the watchdog. TRUE: stalled for ten polls in a row.
int MonitorTxRing(VSMP_ADAPTER *);
int MonitorRxRing(VSMP_ADAPTER *);

void dump_txd(VSMP_ADAPTER *, const PCI_DMA_DESC *);
void dump_rxd(VSMP_ADAPTER *, const PCI_DMA_DESC *);
