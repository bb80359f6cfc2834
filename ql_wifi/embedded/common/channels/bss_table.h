// The table of access points that scans have found.
#pragma once

#include "ql_wifi/records/bss_table.h"

constexpr s32 BSS_NOT_FOUND = -1;

void BssTableInit(BSS_TABLE *); // removes all entries

// Adds an access point to the table, or updates its entry. Returns the index of the entry, or BSS_NOT_FOUND if the
// table is full. elements: the elements of the frame, as PeerBeaconAndProbeRspSanity has returned them.
s32 BssTableSetEntry(VSMP_ADAPTER *, BSS_TABLE *, const BCN_IE_LIST *, s8 rssi, std::span<const u8> elements);
void BssEntrySet(VSMP_ADAPTER *, BSS_ENTRY *, const BCN_IE_LIST *, s8 rssi, std::span<const u8> elements);

// Returns the index of the entry with this BSSID on the band of "channel", or BSS_NOT_FOUND.
s32 BssTableSearch(const BSS_TABLE *, const u8 *bssid, u8 channel);
// Returns the index of the first entry of ScanTab with this SSID on a channel that the interface may use, or
// BSS_NOT_FOUND.
s32 BssSsidTableSearchBySSID(VSMP_ADAPTER *, const WDEV *, const char *ssid, u8 ssid_len);
void BssTableDeleteEntry(BSS_TABLE *, const u8 *bssid, u8 channel);
void BssTableDeleteOldest(BSS_TABLE *); // removes the entry whose latest beacon is the oldest
void BssTableSortByRssi(BSS_TABLE *, u8 weakest_first);
// Sets the entry's authentication and cipher fields from its RSN and WPA elements. Without these elements, the Privacy
// bit decides between WEP and no encryption.
void BssCipherParse(BSS_ENTRY *);
