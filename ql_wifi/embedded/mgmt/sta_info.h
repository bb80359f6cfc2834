// Tables of stations, for tools and for the log.
#pragma once

#include "ql_wifi/records/adapter.h"

// The rate of the last frame that was sent to the station, as rate_bits(). Asks the firmware, and sleeps: the entry may
// belong to another station afterwards. Without an answer it is the configured rate.
u16 VSMPGetLastTxRate(VSMP_ADAPTER *, const MAC_TABLE_ENTRY *);

u32 parse_entry_filter(const char *arg); // what a table's argument selects: "sta" or nothing, "ap", 0 for all
void read_sleeping_stations(VSMP_ADAPTER *,
                            u32 (&bitmap)[4]); // a bit for each WCID that the chip holds frames back for
