// State machine for received probe requests and beacons, and for scans.
#pragma once

#include "ql_wifi/records/mlme.h"

struct MAC_TABLE_ENTRY;

void APSyncStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *table);

MAC_TABLE_ENTRY *PACInquiry(VSMP_ADAPTER *, u8 wcid); // null: the WCID is out of range

// Returns the highest RSSI of a received frame among the first three receive chains, in dBm.
s8 strongest_rssi(VSMP_ADAPTER *, const MLME_QUEUE_ELEM *);

constexpr u32 RATES_MAX = 12;
// Writes both lists of rates to "out", one after the other. If the first list is empty or too long, DEFAULT_RATES
// replaces it. Returns the number of rates.
u8 SupportRate(const u8 *rates, u8 len, const u8 *ext_rates, u8 ext_len, u8 (&out)[RATES_MAX], u8 *highest);
