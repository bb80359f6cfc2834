#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"

MAC_TABLE_ENTRY *MacTableLookup2(VSMP_ADAPTER *, const u8 *, WDEV *) { return nullptr; }
void TRTableInsertMcastEntry(VSMP_ADAPTER *, u8, WDEV *) {}
void MgmtTableSetMcastEntry(VSMP_ADAPTER *, u8) {}
