// Hash table in which each protocol finds the MAC address of a host. Before a bucket gets a new entry, its outdated
// entries are deleted. If the bucket is still full (MAT_BUCKET_ENTRY_MAX), its oldest entry is deleted. Bottom halves
// must be disabled while entries are read or changed.
#pragma once

#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/records/mat.h"

template <class Entry>
Entry *MATDBEntryAlloc(const MAT_CFG *pMatCfg)
{
    return os_alloc_zeroed<Entry>(pMatCfg->pPriv);
}
inline void MATDBEntryFree(void *entry) { os_free_mem(entry); }

template <class Entry>
bool mat_table_is_valid(const MAT_TABLE<Entry> *table)
{
    return table && table->valid;
}

// Removes the entry `*link` from its chain, and frees it.
template <class Entry>
void mat_delete_entry(MAT_TABLE<Entry> *table, Entry **link)
{
    Entry *entry = *link;
    *link = entry->next;
    if (table->last == entry)
        table->last = nullptr;
    MATDBEntryFree(entry);
}

// Returns the first entry of the bucket for which is() is true, or null. Resets the age of the returned entry.
template <class Entry, class Is>
Entry *mat_find_and_refresh_entry(MAT_TABLE<Entry> *table, u32 bucket, Is is)
{
    Entry *entry = table->slot[bucket];
    while (entry && !is(*entry))
        entry = entry->next;
    if (entry)
        entry->lastTime = VSMP_GetCurrentSystemTime(nullptr);
    return entry;
}

// Returns the entry for which is() is true, or else a new entry, which the caller fills in. The returned entry becomes
// the first of its bucket. age_limit: ticks after which other entries of the bucket are deleted. Null: no memory.
template <class Entry, class Is>
Entry *mat_find_or_add_entry(const MAT_CFG *pMatCfg, MAT_TABLE<Entry> *table, u32 bucket, u32 age_limit, Is is)
{
    const u32 now = VSMP_GetCurrentSystemTime(nullptr);
    if (table->last && is(*table->last)) {
        table->last->lastTime = now;
        return table->last;
    }

    Entry **link = &table->slot[bucket], **oldest = link;
    u32 num = 0;
    while (*link && !is(**link)) {
        const s32 age = s32(now - (*link)->lastTime);
        if (age > s32(age_limit)) {
            mat_delete_entry(table, link);
            continue;
        }
        if (age > s32(now - (*oldest)->lastTime))
            oldest = link;
        link = &(*link)->next;
        num++;
    }

    Entry *entry = *link;
    if (entry) {
        *link = entry->next;
    } else {
        if (num >= MAT_BUCKET_ENTRY_MAX)
            mat_delete_entry(table, oldest);
        entry = MATDBEntryAlloc<Entry>(pMatCfg);
        if (!entry)
            return nullptr;
    }
    entry->next = table->slot[bucket];
    table->slot[bucket] = entry;
    entry->lastTime = now;
    table->last = entry;
    return entry;
}

// Allocates an empty table, unless `*table` exists already. May sleep. False: no memory, and "failure" is logged.
template <class Entry>
bool mat_alloc_table(MAT_CFG *pMatCfg, MAT_TABLE<Entry> **table, const char *failure)
{
    if (*table)
        return true;
    if (os_alloc_mem_suspend(pMatCfg->pPriv, table, sizeof **table) != STATUS_OK) {
        LOG(LOG_CLIENT, LOG_ERROR, failure);
        return false;
    }
    os_zero_mem(*table, sizeof **table);
    return true;
}

// Adds the entry that is used for unknown hosts, with the broadcast address, and marks the table as valid. False: no
// memory.
template <class Entry>
bool mat_add_default_entry_and_enable(MAT_CFG *pMatCfg, MAT_TABLE<Entry> *table)
{
    auto *unknown_host = MATDBEntryAlloc<Entry>(pMatCfg);
    if (!unknown_host) {
        LOG(LOG_CLIENT, LOG_ERROR, "IPMacTable_init(): Allocate memory for IPMacTable broadcast entry failed!\n");
        return false;
    }
    os_fill_mem(unknown_host->macAddr, ADDR_LEN, 0xFF);
    table->slot[MAT_DEFAULT_SLOT] = unknown_host;
    table->valid = TRUE;
    return true;
}

template <class Entry>
void mat_free_table(MAT_TABLE<Entry> **table)
{
    if (!*table)
        return;
    (*table)->valid = FALSE;
    for (Entry *&first : (*table)->slot)
        while (first)
            mat_delete_entry(*table, &first);
    os_free_mem(*table);
    *table = nullptr;
}

// Calls print(slot, entry) for each entry of one slot, or of all slots if "slot" is negative.
template <class Entry, class Print>
void mat_dump_table(const MAT_TABLE<Entry> *table, int slot, Print print)
{
    for (int i = 0; i < int(MAT_SLOT_NUM); i++)
        for (const Entry *entry = slot < 0 || slot == i ? table->slot[i] : nullptr; entry; entry = entry->next)
            print(i, *entry);
    LOG(LOG_CFG, LOG_OFF, "\t----EndOfDump!\n");
}
