// The software transmit queues. Each station has one packet queue for each access category. For each access category,
// tx_swq contains the station of each packet, in the order in which the packets were queued and will be sent.
#pragma once

#include "ql_wifi/records/adapter.h"

void vsmp_tx_swq_init(VSMP_ADAPTER *);

// Adds an entry to tx_swq for one packet of the station. The caller holds TxQueueLock.
inline void append_station_to_tx_order(VSMP_ADAPTER *pAd, TX_SWQ &order, u8 wcid)
{
    order.swq[order.EnqIdx] = wcid;
    order.EnqIdx = (order.EnqIdx + 1) % TX_SWQ_SIZE;
    pAd->TxSwqUsed++;
}
// Frees the packets that wait for a station in the software queues and on the fast path. WCID_NONE: frees the packets
// of all stations, but only those in the software queues.
bool vsmp_tx_swq_exit(VSMP_ADAPTER *, u8 wcid);

// Queues a packet, or all packets of a list. False: nothing was queued, for example because tx_swq has too few free
// entries, and the caller keeps the packets. locked: the caller holds TxQueueLock.
bool vsmp_enq_req(VSMP_ADAPTER *, NDIS_PACKET *, u8 qidx, TR_ENTRY *, u8 locked, PacketList *);

void vsmp_tx_swq_dump(VSMP_ADAPTER *, u8 qidx);
void vsmp_sta_txq_dump(VSMP_ADAPTER *, TR_ENTRY *, u8 qidx);
