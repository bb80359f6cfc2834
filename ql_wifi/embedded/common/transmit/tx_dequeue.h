// Empties the software transmit queues.
#pragma once

#include "ql_wifi/records/adapter.h"

// Sends what the hardware has room for: voice first, then video, background and best effort. All callers ask for all
// queues (4) of all stations (WCID_NONE). "max" holds for each queue.
void VSMPDeQueuePacket(VSMP_ADAPTER *, u8 in_irq, u8 queue, u8 wcid, u32 max);
inline void dequeue_all_tx_queues(VSMP_ADAPTER *pAd)
{
    constexpr u8 all_queues = 4;
    constexpr u32 max_packets = 1024;
    VSMPDeQueuePacket(pAd, FALSE, all_queues, WCID_NONE, max_packets);
}

struct DEQ_INFO { // of one call
    u8 inited;
    u8 end;    // nothing more can be selected
    u8 closed; // queues that found too little room in the hardware, a bit each
    s8 cur_qidx;
    u8 cur_wcid;
    u16 q_max_cnt[WMM_QUE_NUM]; // how many packets each queue may still send
    u16 deq_pkt_cnt;            // packets, and so places in the order, that the last gathering took
};
int vsmp_deq_req(VSMP_ADAPTER *, u32 max, DEQ_INFO *);       // chooses queue and station. Always TRUE
int deq_packet_gatter(VSMP_ADAPTER *, DEQ_INFO *, TX_BLK *); // FALSE: nothing to send
int vsmp_deq_report(VSMP_ADAPTER *, DEQ_INFO *);             // always TRUE
