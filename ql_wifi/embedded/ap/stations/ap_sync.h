// What the access point hears of others: probe requests, and beacons of its neighbours.
#pragma once

#include "ql_wifi/records/mlme.h"

struct MAC_TABLE_ENTRY;

void APSyncStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *table);

MAC_TABLE_ENTRY *PACInquiry(VSMP_ADAPTER *, u8 wcid); // null: there is no such place in the table

constexpr u32 RATES_MAX = 12;
// Joins both lists in "out", with a default list in place of a first one that is empty or too long. Returns the number
// of rates.
u8 SupportRate(const u8 *rates, u8 len, const u8 *ext_rates, u8 ext_len, u8 (&out)[RATES_MAX], u8 *highest);
