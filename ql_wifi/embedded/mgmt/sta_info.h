// Tables of stations, for tools and for the log.
#pragma once

#include "ql_wifi/records/adapter.h"

// The rate of the last frame to the station, as rate_bits(); if the firmware doesn't answer, the configured rate. It
// sleeps: afterwards the entry may be another station's.
u16 VSMPGetLastTxRate(VSMP_ADAPTER *, const MAC_TABLE_ENTRY *);

u32 listed_entry_type(const char *arg); // what a table's argument selects: "sta" or nothing, "ap", 0 for all
void read_sleepers(VSMP_ADAPTER *, u32 (&bitmap)[4]); // a bit for each WCID that the chip holds frames back for
