// The table of stations and, at the same WCIDs, what is sent to whom.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;
struct WDEV;

// Null when there is none.
MAC_TABLE_ENTRY *MacTableLookup(VSMP_ADAPTER *, const u8 *addr);
MAC_TABLE_ENTRY *MacTableLookup2(VSMP_ADAPTER *, const u8 *addr, WDEV *); // of that interface; null: of any

// The entry under which an interface sends its group frames.
void TRTableInsertMcastEntry(VSMP_ADAPTER *, u8 wcid, WDEV *);
void MgmtTableSetMcastEntry(VSMP_ADAPTER *, u8 wcid);
void TRTableInsertEntry(VSMP_ADAPTER *, u8 wcid, MAC_TABLE_ENTRY *);
