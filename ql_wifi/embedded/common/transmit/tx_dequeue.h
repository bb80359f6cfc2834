// Sends the packets of the software transmit queues, which tx_swq.h fills.
#pragma once

#include "ql_wifi/records/adapter.h"

// Sends queued packets while slots and tokens are free: voice first, then video, background and best effort. `max`
// limits the number of packets of each queue. The function ignores in_irq, queue and wcid: it always handles all queues
// of all stations.
void VSMPDeQueuePacket(VSMP_ADAPTER *, u8 in_irq, u8 queue, u8 wcid, u32 max);
inline void dequeue_all_tx_queues(VSMP_ADAPTER *pAd)
{
    constexpr u8 all_queues = 4;
    constexpr u32 max_packets = 1024;
    VSMPDeQueuePacket(pAd, FALSE, all_queues, WCID_NONE, max_packets);
}

struct DEQ_INFO { // state of one call of VSMPDeQueuePacket()
    u8 inited;
    u8 end;    // 1: no queue has a packet that may be sent
    u8 closed; // bit N: queue N is stopped in this call, because there is no room for its next packet
    s8 cur_qidx;
    u8 cur_wcid;
    u16 q_max_cnt[WMM_QUE_NUM]; // number of packets that each queue may still send
    u16 deq_pkt_cnt;            // number of entries that vsmp_deq_report() removes from tx_swq: 0 or 1
};
void vsmp_deq_req(VSMP_ADAPTER *, u32 max, DEQ_INFO *); // Selects the next queue and station.
// Fills the TX_BLK for the selected packet. False: the packet was freed meanwhile, or there is no ring slot or token.
bool deq_packet_gatter(VSMP_ADAPTER *, DEQ_INFO *, TX_BLK *);
// Removes the packet's entry from tx_swq, which lists the stations in the order in which their packets are sent.
void vsmp_deq_report(VSMP_ADAPTER *, DEQ_INFO *);
