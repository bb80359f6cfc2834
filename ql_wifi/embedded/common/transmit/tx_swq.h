// The software transmit queues: packets by station and access category, and the order in which they came.
#pragma once

#include "ql_wifi/records/adapter.h"

void vsmp_tx_swq_init(VSMP_ADAPTER *);

// Takes a place for one more packet in the order of its access category. The caller holds TxQueueLock.
inline void append_station_to_tx_order(VSMP_ADAPTER *pAd, TX_SWQ &order, u8 wcid)
{
    order.swq[order.EnqIdx] = wcid;
    order.EnqIdx = (order.EnqIdx + 1) % TX_SWQ_SIZE;
    pAd->TxSwqUsed++;
}
int vsmp_tx_swq_exit(VSMP_ADAPTER *, u8 wcid); // frees what waits there; WCID_NONE: for all stations

// Queues a packet, a list of them, or both. TRUE: the last one was taken. Packets that were not taken stay the
// caller's, and a list that finds too little room is left whole. locked: the caller holds TxQueueLock.
int vsmp_enq_req(VSMP_ADAPTER *, NDIS_PACKET *, u8 qidx, TR_ENTRY *, u8 locked, PacketList *);

void vsmp_tx_swq_dump(VSMP_ADAPTER *, u8 qidx);
void vsmp_sta_txq_dump(VSMP_ADAPTER *, TR_ENTRY *, u8 qidx);
