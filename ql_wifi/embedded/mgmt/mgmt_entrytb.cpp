#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"

#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

static constexpr u8 BROADCAST_BYTE = 0xFF;

static u8 hash_of(const u8 *addr) { return addr[0] ^ addr[1] ^ addr[2] ^ addr[3] ^ addr[4] ^ addr[5]; }

MAC_TABLE_ENTRY *MacTableLookup(VSMP_ADAPTER *pAd, const u8 *addr) { return MacTableLookup2(pAd, addr, nullptr); }

MAC_TABLE_ENTRY *MacTableLookup2(VSMP_ADAPTER *pAd, const u8 *addr, WDEV *wdev)
{
    MAC_TABLE_ENTRY *entry = pAd->MacTab.Hash[hash_of(addr)];
    for (; entry && entry->EntryType != ENTRY_TYPE_FREE; entry = entry->pNext)
        if (os_equal_mem(entry->Addr, addr, ADDR_LEN) && (!wdev || entry->wdev == wdev))
            return entry;
    return nullptr;
}

static void forget_received(TR_ENTRY *entry)
{
    os_zero_mem(entry->LastFrag, sizeof entry->LastFrag);
    os_fill_mem(entry->LastSeq, sizeof entry->LastSeq, 0xFF); // -1: none
    os_fill_mem(entry->cacheSn, sizeof entry->cacheSn, 0xFF);
}

static void start_queues(TR_ENTRY *entry)
{
    for (PacketList &queue : entry->tx_queue)
        packet_list_init(&queue);
    packet_list_init(&entry->ps_queue);
    entry->QueuedPktNum = entry->deq_cnt = entry->deq_bytes = 0;
    entry->enq_cap = entry->deq_cap = TRUE;
}

void TRTableInsertMcastEntry(VSMP_ADAPTER *pAd, u8 wcid, WDEV *wdev)
{
    if (wcid >= MAX_LEN_OF_TR_TABLE)
        return;
    TR_ENTRY *entry = &pAd->MacTab.tr_entry[wcid];
    entry->EntryType = ENTRY_CAT_MCAST;
    entry->wdev = wdev;
    entry->func_tb_idx = wdev->func_idx;
    entry->wcid = wcid;
    entry->OmacIdx = wdev->OmacIdx;
    os_fill_mem(entry->Addr, ADDR_LEN, BROADCAST_BYTE);
    os_move_mem(entry->bssid, wdev->bssid, ADDR_LEN);

    entry->NonQosDataSeq = 0;
    os_zero_mem(entry->TxSeq, sizeof entry->TxSeq);
    forget_received(entry);
    entry->PsMode = 0;
    entry->isCached = FALSE;
    entry->PortSecured = PORT_SECURED;
    entry->CurrTxRate = pAd->MlmeRate;
    start_queues(entry);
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
    os_fill_mem(entry->Addr, ADDR_LEN, BROADCAST_BYTE);
    entry->HTPhyMode.MODE = MODE_OFDM;
    entry->HTPhyMode.MCS = 3;
    entry->wdev = &pAd->ApCfg.MBSSID[0].wdev;
}
