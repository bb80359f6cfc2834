// The software transmit queues. Each station has one packet queue for each access category. For each access category,
// the transmit order (tx_swq) contains the station of each packet, in the order in which the packets were queued.
#pragma once

#include "ql_wifi/records/adapter.h"

void vsmp_tx_swq_init(VSMP_ADAPTER *);

// Takes a slot in the transmit order for one packet of the station. The caller holds TxQueueLock.
inline void append_station_to_tx_order(VSMP_ADAPTER *pAd, TX_SWQ &order, u8 wcid)
{
    order.swq[order.EnqIdx] = wcid;
    order.EnqIdx = (order.EnqIdx + 1) % TX_SWQ_SIZE;
    pAd->TxSwqUsed++;
}
// Frees the packets that wait for a station in the software queues and on the fast path. WCID_NONE: frees the packets
// of all stations, but only those in the software queues.
bool vsmp_tx_swq_exit(VSMP_ADAPTER *, u8 wcid);

// Queues a packet or a list of packets. True: all of them were queued. Otherwise the caller keeps the packets that were
// not queued. A list is not begun if the transmit order has no room for all its packets. locked: the caller holds
// TxQueueLock.
bool vsmp_enq_req(VSMP_ADAPTER *, NDIS_PACKET *, u8 qidx, TR_ENTRY *, u8 locked, PacketList *);

void vsmp_tx_swq_dump(VSMP_ADAPTER *, u8 qidx);
void vsmp_sta_txq_dump(VSMP_ADAPTER *, TR_ENTRY *, u8 qidx);
