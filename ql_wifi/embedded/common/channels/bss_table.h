// The table of access points that scans have found.
#pragma once

#include "ql_wifi/records/bss_table.h"

constexpr s32 BSS_NOT_FOUND = -1;

void BssTableInit(BSS_TABLE *); // removes all entries

// Adds an access point, or updates its entry. Returns the index of the entry, or BSS_NOT_FOUND if the table is full.
// elements: as PeerBeaconAndProbeRspSanity has returned them.
s32 BssTableSetEntry(VSMP_ADAPTER *, BSS_TABLE *, const BCN_IE_LIST *, s8 rssi, std::span<const u8> elements);
void BssEntrySet(VSMP_ADAPTER *, BSS_ENTRY *, const BCN_IE_LIST *, s8 rssi, std::span<const u8> elements);

s32 BssTableSearch(const BSS_TABLE *, const u8 *bssid, u8 channel); // searches entries on the band of this channel
// Searches entries on the band of this interface.
s32 BssSsidTableSearchBySSID(VSMP_ADAPTER *, const WDEV *, const char *ssid, u8 ssid_len);
void BssTableDeleteEntry(BSS_TABLE *, const u8 *bssid, u8 channel);
void BssTableDeleteOldest(BSS_TABLE *); // removes the entry whose latest beacon is the oldest
void BssTableSortByRssi(BSS_TABLE *, u8 weakest_first);
void BssCipherParse(BSS_ENTRY *); // sets the entry's authentication and cipher fields from its RSN and WPA elements
