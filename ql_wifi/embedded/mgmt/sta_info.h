// Who is here: tables of stations for tools and for the log.
#pragma once

#include "ql_wifi/records/adapter.h"

// Of the frame that the station was sent last, as rate_bits(). Asks the firmware, and sleeps: whoever has the entry may
// be another one afterwards. Its configured rate when there is no answer.
u16 VSMPGetLastTxRate(VSMP_ADAPTER *, const MAC_TABLE_ENTRY *);

u32 listed_entry_type(const char *arg); // what a table's argument selects: "sta" or nothing, "ap", 0 for all
void read_sleepers(VSMP_ADAPTER *, u32 (&bitmap)[4]); // a bit for each WCID that the chip holds frames back for
