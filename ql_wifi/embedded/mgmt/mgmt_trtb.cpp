#include "ql_wifi/embedded/common/modes/mlme_rates.h"
#include "ql_wifi/embedded/common/transmit/tx_swq.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/embedded/tx_rx/rx_defrag.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/mac_address.h"
#include "ql_wifi/os/linux/memory.h"

// Clears the sequence numbers of the peer's last frames. A station that associates again may restart its numbering, and
// its new frames must not be dropped as duplicates.
void reset_duplicate_detection(TR_ENTRY *entry)
{
    BhOff guard;
    os_zero_mem(entry->previous_amsdu_state, sizeof entry->previous_amsdu_state);
    os_fill_mem(entry->previous_sn, sizeof entry->previous_sn, 0xFF); // -1: no frame was received
    os_fill_mem(entry->cacheSn, sizeof entry->cacheSn, 0xFF);
}

static void init_tx_queues(VSMP_ADAPTER *pAd, TR_ENTRY *entry, u8 wcid)
{
    if (entry->QueuedPktNum)
        vsmp_tx_swq_exit(pAd, wcid); // drops the frames for the peer that had this WCID before
    for (PacketList &queue : entry->tx_queue)
        packet_list_init(&queue);
    os_zero_mem(entry->TokenCount, sizeof entry->TokenCount);
    entry->QueuedPktNum = entry->deq_cnt = entry->deq_bytes = 0;
    entry->PsQueueState = entry->PsQueueSeconds = 0;
    entry->enq_cap = entry->deq_cap = TRUE;
}

static void init_tr_entry(VSMP_ADAPTER *pAd, u8 wcid, u32 type, WDEV *wdev, const u8 *addr, u8 port, u8 rate)
{
    TR_ENTRY *entry = &pAd->MacTab.tr_entry[wcid];
    init_tx_queues(pAd, entry, wcid);
    reset_duplicate_detection(entry);
    entry->NonQosDataSeq = 0;
    os_zero_mem(entry->TxSeq, sizeof entry->TxSeq);
    entry->PsMode = entry->isCached = entry->LockEntryTx = 0;
    entry->PortSecured = port;
    entry->CurrTxRate = rate;
    entry->wcid = wcid;
    os_move_mem(entry->Addr, addr, ADDR_LEN);
    entry->wdev = wdev;
    entry->EntryType = type;
    if (!wdev) {
        LOG(LOG_TX, LOG_ERROR, "%s: wdev == NULL\n", "TRTableInsertEntry");
        return;
    }
    entry->func_tb_idx = wdev->func_idx;
    entry->OmacIdx = wdev->OmacIdx;
    os_move_mem(entry->bssid, wdev->bssid, ADDR_LEN);
}

void TRTableInsertEntry(VSMP_ADAPTER *pAd, u8 wcid, MAC_TABLE_ENTRY *entry)
{
    if (wcid >= MAX_LEN_OF_TR_TABLE)
        return;
    entry->tr_tb_idx = wcid;
    init_tr_entry(pAd, wcid, entry->EntryType, entry->wdev, entry->Addr, PORT_NOT_SECURED, entry->MaxSupportedRate);
}

void TRTableInsertMcastEntry(VSMP_ADAPTER *pAd, u8 wcid, WDEV *wdev)
{
    if (wcid >= MAX_LEN_OF_TR_TABLE)
        return;
    init_tr_entry(pAd, wcid, ENTRY_CAT_MCAST, wdev, BROADCAST_ADDR, PORT_SECURED, legacy_rate_index(wdev->MgmtTxRate));
}

void TRTableResetEntry(VSMP_ADAPTER *pAd, u8 wcid)
{
    if (wcid >= MAX_LEN_OF_TR_TABLE)
        return;
    TR_ENTRY &entry = pAd->MacTab.tr_entry[wcid];
    if (entry.EntryType == ENTRY_TYPE_FREE)
        return;
    entry.enq_cap = entry.deq_cap = FALSE;
    vsmp_tx_swq_exit(pAd, wcid);
    discard_station_fragments(pAd, wcid);
    entry.EntryType = ENTRY_TYPE_FREE;
}

void MgmtTableSetMcastEntry(VSMP_ADAPTER *pAd, u8 wcid)
{
    if (wcid >= MAX_LEN_OF_MAC_TABLE) {
        LOG(LOG_ANY, LOG_ERROR, "%s: wcid out of boundary!", __func__);
        return;
    }
    MAC_TABLE_ENTRY *entry = &pAd->MacTab.Content[wcid];
    entry->EntryType = ENTRY_CAT_MCAST;
    entry->Sst = SST_ASSOC;
    entry->Aid = entry->wcid = wcid;
    os_move_mem(entry->Addr, BROADCAST_ADDR, ADDR_LEN);
    entry->HTPhyMode.MODE = MODE_OFDM;
    entry->HTPhyMode.MCS = 3;
    entry->wdev = get_default_wdev(pAd);
}

static void dump_addr(const char *name, const u8 *addr) { LOG(LOG_CFG, LOG_OFF, "\t%s=%pM\n", name, addr); }

void TRTableEntryDump(VSMP_ADAPTER *pAd, u32 idx, const char *caller, u32 line)
{
    ASSERT_TEXT(idx < MAX_LEN_OF_TR_TABLE, "tr_idx < MAX_LEN_OF_TR_TABLE");
    if (idx >= MAX_LEN_OF_TR_TABLE)
        return;
    const TR_ENTRY &tr = pAd->MacTab.tr_entry[idx];
    const PacketList *queue = tr.tx_queue;
    LOG(LOG_CFG, LOG_OFF, "Dump TR_ENTRY called by function %s(%d)\n", caller, line);
    LOG(LOG_CFG, LOG_OFF, "TR_ENTRY[%d]\n", idx);
    LOG(LOG_CFG, LOG_OFF, "\tEntryType=%x\n", tr.EntryType);
    LOG(LOG_CFG, LOG_OFF, "\twdev=%p\n", tr.wdev);
    LOG(LOG_CFG, LOG_OFF, "\twcid=%d\n", tr.wcid);
    LOG(LOG_CFG, LOG_OFF, "\tfunc_tb_idx=%d\n", tr.func_tb_idx);
    dump_addr("Addr", tr.Addr);
    dump_addr("bssid", tr.bssid);
    LOG(LOG_CFG, LOG_OFF, "\t\tbIAmBadAtheros=%d, isCached=%d, PortSecured=%d, PsMode=%d, LockEntryTx=%d\n",
        tr.bIAmBadAtheros, tr.isCached, tr.PortSecured, tr.PsMode, tr.LockEntryTx);
    LOG(LOG_CFG, LOG_OFF, "\t\tNonQosDataSeq=%d\n", tr.NonQosDataSeq);
    LOG(LOG_CFG, LOG_OFF, "\t\tTxSeq[0]=%d, TxSeq[1]=%d, TxSeq[2]=%d, TxSeq[3]=%d\n", tr.TxSeq[0], tr.TxSeq[1],
        tr.TxSeq[2], tr.TxSeq[3]);
    LOG(LOG_CFG, LOG_OFF, "\tCurrTxRate=%x\n", tr.CurrTxRate);
    LOG(LOG_CFG, LOG_OFF, "\t\tenq_cap=%d, deq_cap=%d\n", tr.enq_cap, tr.deq_cap);
    LOG(LOG_CFG, LOG_OFF, "\t\tQueuedPkt: TxQ[0]=%d, TxQ[1]=%d, TxQ[2]=%d, TxQ[3]=%d, PSQ=%d\n", queue[0].Number,
        queue[1].Number, queue[2].Number, queue[3].Number, 0);
    LOG(LOG_CFG, LOG_OFF, "\t\tdeq_cnt=%d, deq_bytes=%d\n", tr.deq_cnt, tr.deq_bytes);
}
