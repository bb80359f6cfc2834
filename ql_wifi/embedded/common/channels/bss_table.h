// The table of access points that were heard.
#pragma once

#include "ql_wifi/records/bss_table.h"

constexpr s32 BSS_NOT_FOUND = -1;

void BssTableInit(BSS_TABLE *); // empty; each entry keeps its buffer

// The entry's index; BSS_NOT_FOUND when the table is full. The elements are those that PeerBeaconAndProbeRspSanity
// kept.
s32 BssTableSetEntry(VSMP_ADAPTER *, BSS_TABLE *, const BCN_IE_LIST *, s8 rssi, std::span<const u8> elements);
void BssEntrySet(VSMP_ADAPTER *, BSS_ENTRY *, const BCN_IE_LIST *, s8 rssi, std::span<const u8> elements);

s32 BssTableSearch(const BSS_TABLE *, const u8 *bssid, u8 channel);                        // on the channel's band
s32 BssSsidTableSearchBySSID(VSMP_ADAPTER *, const WDEV *, const char *ssid, u8 ssid_len); // on the interface's band
void BssTableDeleteEntry(BSS_TABLE *, const u8 *bssid, u8 channel);
void BssTableDeleteOldest(BSS_TABLE *); // removes the entry that was heard longest ago
void BssTableSortByRssi(BSS_TABLE *, u8 weakest_first);
void BssCipherParse(BSS_ENTRY *); // what its elements say of security
