// Beacons that the driver sends through a TX ring, the pre-TBTT interrupt, detection of a stalled DMA engine, and
// printing of DMA descriptors.
#pragma once

#include "ql_wifi/records/adapter.h"

// Send the interface's beacon through a TX ring. Only used if chipCap.bcn_offload is 0: otherwise the firmware sends
// the beacons.
void VS54xx_UpdateBeaconToAsic(VSMP_ADAPTER *, WDEV *, u32 frame_len, u32 update_pos);
void QlUpdateBeaconToAsic(VSMP_ADAPTER *, WDEV *, u32 frame_len);

void VSMPHandlePreTBTTInterrupt(VSMP_ADAPTER *);

// Called by PDMAWatchDog(), every 100 ms if PDMAMonitorEn is set. TRUE: each of the ten calls before this one has found
// the DMA engine stalled, and no interrupt of its rings has come meanwhile.
int MonitorTxRing(VSMP_ADAPTER *);
int MonitorRxRing(VSMP_ADAPTER *);

void dump_txd(VSMP_ADAPTER *, const PCI_DMA_DESC *);
void dump_rxd(VSMP_ADAPTER *, const PCI_DMA_DESC *);
