// The table of stations, and what is sent to whom.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;
struct WDEV;

MAC_TABLE_ENTRY *MacTableLookup2(VSMP_ADAPTER *, const u8 *addr, WDEV *); // of that interface; null: of any

void TRTableInsertMcastEntry(VSMP_ADAPTER *, u8 wcid, WDEV *);
void MgmtTableSetMcastEntry(VSMP_ADAPTER *, u8 wcid);
