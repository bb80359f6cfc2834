// Beacons that the driver sends through a TX ring, the pre-TBTT interrupt, detection of a stalled DMA engine, and
// printing of DMA descriptors.
#pragma once

#include "ql_wifi/records/adapter.h"

// Both functions queue the interface's beacon for a TX ring. They are only used if chipCap.bcn_offload is 0. Otherwise
// the firmware sends the beacons.
void VS54xx_UpdateBeaconToAsic(VSMP_ADAPTER *, WDEV *, u32 frame_len, u32 update_pos);
void QlUpdateBeaconToAsic(VSMP_ADAPTER *, WDEV *, u32 frame_len);

void VSMPHandlePreTBTTInterrupt(VSMP_ADAPTER *);

// MonitorTxRing() and MonitorRxRing() detect a stalled DMA engine. True: the engine was stalled in each of the ten
// previous calls, and no interrupt of the TX or RX rings has come meanwhile. PDMAWatchDog() calls these functions every
// 100 ms if PDMAMonitorEn is set.
bool MonitorTxRing(VSMP_ADAPTER *);
bool MonitorRxRing(VSMP_ADAPTER *);

void dump_txd(VSMP_ADAPTER *, const PCI_DMA_DESC *);
void dump_rxd(VSMP_ADAPTER *, const PCI_DMA_DESC *);
