/*
 * Computes the index and address of a WTBL entry without reading hardware.
 */
#include "ql_wifi/mac/wtbl.h"

#include "ql_wifi/records/adapter.h"

int ql_wtbl_get_entry234(VSMP_ADAPTER *, u8 wlan_idx, WTBL_ENTRY *entry)
{
    // Indices beyond the table fall back to the last entry. Entries are 256 bytes apart, so index
    // 2 gives 0x30200.
    entry->wtbl_idx = wlan_idx < MAX_LEN_OF_MAC_TABLE ? wlan_idx : MAX_LEN_OF_MAC_TABLE - 1;
    entry->wtbl_addr = 0x30000 + 256 * entry->wtbl_idx;
    return 1;
}
