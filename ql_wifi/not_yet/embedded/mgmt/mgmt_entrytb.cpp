/*
 * Inserting an entry leaves the table and the station unchanged.
 */
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"

void TRTableInsertEntry(VSMP_ADAPTER *, u8, MAC_TABLE_ENTRY *) {}
