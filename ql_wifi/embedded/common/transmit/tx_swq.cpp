#include "ql_wifi/embedded/common/transmit/tx_swq.h"

#include "ql_wifi/embedded/common/transmit/fast_path.h"
#include "ql_wifi/embedded/common/transmit/ip_gather.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"

#include <optional>

static u32 count_free_tx_order_slots(const TX_SWQ &ring)
{
    if (ring.swq[ring.EnqIdx])
        return 0;
    return ring.DeqIdx - ring.EnqIdx + (ring.EnqIdx < ring.DeqIdx ? 0 : TX_SWQ_SIZE);
}

void vsmp_tx_swq_init(VSMP_ADAPTER *pAd)
{
    BhLock guard{pAd->TxQueueLock};
    os_zero_mem(pAd->tx_swq, sizeof pAd->tx_swq);
    pAd->TxSwqUsed = 0;
}

// --- queueing packets -----------------------------------------------------------------------------------------------

static bool can_enqueue_packet(const TX_SWQ &ring, const TR_ENTRY *peer)
{
    return !ring.swq[ring.EnqIdx] && peer->enq_cap;
}

static void enqueue_packet(VSMP_ADAPTER *pAd, TX_SWQ &ring, TR_ENTRY *peer, u8 qidx, NDIS_PACKET *pkt)
{
    packet_list_append(&peer->tx_queue[qidx], pkt);
    peer->QueuedPktNum++;
    append_station_to_tx_order(pAd, ring, peer->wcid);
}

static bool has_too_many_packets(const TR_ENTRY *peer, u8 qidx)
{
    constexpr u32 station_max = 512, category_max = 256;
    return peer->QueuedPktNum > station_max && peer->tx_queue[qidx].Number > category_max;
}

static bool enqueue_packets(VSMP_ADAPTER *pAd, TX_SWQ &ring, TR_ENTRY *peer, u8 qidx, NDIS_PACKET *pkt,
                            PacketList *list)
{
    bool taken = false;
    if (has_too_many_packets(peer, qidx))
        return false;
    if (pkt && can_enqueue_packet(ring, peer)) {
        enqueue_packet(pAd, ring, peer, qidx, pkt);
        taken = true;
    }
    if (!list || count_free_tx_order_slots(ring) < list->Number)
        return taken;
    while (list->head) {
        if (!can_enqueue_packet(ring, peer))
            return false;
        enqueue_packet(pAd, ring, peer, qidx, packet_list_remove_head(list));
        taken = true;
    }
    return taken;
}

bool vsmp_enq_req(VSMP_ADAPTER *pAd, NDIS_PACKET *pkt, u8 qidx, TR_ENTRY *peer, u8 locked, PacketList *list)
{
    ASSERT(qidx < WMM_QUE_NUM);
    ASSERT_TEXT(peer->wcid != 0, "(tr_entry->wcid != 0)");
    if (qidx >= WMM_QUE_NUM || !peer->wcid) // in tx_swq, WCID 0 marks a free entry
        return false;

    std::optional<BhLock> guard;
    if (!locked)
        guard.emplace(pAd->TxQueueLock);
    TX_SWQ &ring = pAd->tx_swq[qidx];
    const u32 slot = ring.EnqIdx;
    const bool taken = enqueue_packets(pAd, ring, peer, qidx, pkt, list);
    LOG(LOG_TX, LOG_INFO, "%s():EnqPkt(%p) for WCID(%d) to tx_swq[%d].swq[%d] %s\n", __func__, pkt, peer->wcid, qidx,
        slot, taken ? "success" : "fail");
    if (!taken)
        LOG(LOG_TX, LOG_TRACE, "\t FailedCause =>OccupiedWCID:%d,EnqCap:%d\n", ring.swq[ring.EnqIdx], peer->enq_cap);
    return taken;
}

// --- freeing packets ------------------------------------------------------------------------------------------------

static void free_station_packets(VSMP_ADAPTER *pAd, TR_ENTRY &peer)
{
    // The packets' entries in tx_swq stay until deq_packet_gatter() finds no packet for them.
    BhLock guard{pAd->TxQueueLock};
    for (PacketList &queue : peer.tx_queue)
        while (NDIS_PACKET *pkt = packet_list_remove_head(&queue)) {
            peer.QueuedPktNum--;
            VSMPFreeNdisPacket(pAd, pkt);
        }
}

bool vsmp_tx_swq_exit(VSMP_ADAPTER *pAd, u8 wcid)
{
    const bool all = wcid == WCID_NONE;
    if (!all && wcid >= MAX_LEN_OF_TR_TABLE) {
        LOG(LOG_TX, LOG_ERROR, "%s():Invalid WCID[%d]\n", __func__, wcid);
        return false;
    }
    ip_gather_free_fragments(pAd, wcid);
    if (!all)
        fast_path_drop_packets_of_wcid(pAd, wcid);
    for (u32 i = all ? 0 : wcid; i < (all ? MAX_LEN_OF_TR_TABLE : wcid + 1u); i++)
        if (pAd->MacTab.tr_entry[i].EntryType != ENTRY_TYPE_FREE)
            free_station_packets(pAd, pAd->MacTab.tr_entry[i]);
    return true;
}

// --- log output -----------------------------------------------------------------------------------------------------

static void dump_tx_order(const TX_SWQ &ring, u8 qidx)
{
    LOG(LOG_TX, LOG_OFF, "\nDump TxSwQ[%d]: DeqIdx=%d, EnqIdx=%d, %s\n", qidx, ring.DeqIdx, ring.EnqIdx,
        ring.swq[ring.DeqIdx] ? "HasEntry" : "Empty");
    u32 at = ring.DeqIdx;
    for (u32 left = TX_SWQ_SIZE - count_free_tx_order_slots(ring); left; left--, at = (at + 1) % TX_SWQ_SIZE)
        LOG_PIECE(LOG_TX, LOG_OFF, " %d ", ring.swq[at]);
    LOG(LOG_TX, LOG_OFF, "\n");
}

void vsmp_tx_swq_dump(VSMP_ADAPTER *pAd, u8 qidx)
{
    if (qidx >= WMM_QUE_NUM)
        return;
    BhLock guard{pAd->TxQueueLock};
    dump_tx_order(pAd->tx_swq[qidx], qidx);
}

void vsmp_sta_txq_dump(VSMP_ADAPTER *pAd, TR_ENTRY *peer, u8 qidx)
{
    if (!peer || qidx >= WMM_QUE_NUM) {
        LOG(LOG_TX, LOG_OFF, "%s():Invalid entry(%p) or qidx(%d)\n", __func__, peer, qidx);
        return;
    }
    BhLock guard{pAd->TxQueueLock};
    const PacketList &queue = peer->tx_queue[qidx];
    LOG(LOG_TX, LOG_OFF, "\nDump TxQ[%d] of TR_ENTRY(ID:%d, MAC:%pM): %s, enq_cap=%d\n", qidx, peer->wcid, peer->Addr,
        queue.head ? "HasEntry" : "Empty", peer->enq_cap);
    u32 walked = 0;
    for (const NDIS_PACKET *pkt = queue.head; pkt; pkt = pkt->next) {
        LOG_PIECE(LOG_TX, LOG_OFF, " 0x%p ", pkt);
        if (++walked > queue.Number)
            LOG(LOG_TX, LOG_OFF, "%s():Buggy here? Queue[%d] entry number(%d) not equal!\n", __func__, qidx,
                queue.Number);
    }
    LOG(LOG_TX, LOG_OFF, "\n");
}
