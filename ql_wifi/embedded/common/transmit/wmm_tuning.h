// Bursts of the best-effort queue. Several features ask for a length, each with a priority; the highest one holds.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WDEV;

// Add a request and withdraw it. Without an interface nothing happens.
void enable_tx_burst(VSMP_ADAPTER *, WDEV *, u8 ac, u8 priority, u16 txop);
void disable_tx_burst(VSMP_ADAPTER *, WDEV *, u8 ac, u8 priority, u16 txop);
u8 query_tx_burst_prio(VSMP_ADAPTER *, const WDEV *); // the highest that the interface asks with, 0 also for none

void ql_dynamic_wmm_be_tx_op(VSMP_ADAPTER *, u32 threshold); // no bursts while more packets than that wait elsewhere

// Once a second: bursts by what disturbs, and by how many stations share a transmission.
void CCI_ACI_scenario_maintain(VSMP_ADAPTER *);
void Mumimo_scenario_maintain(VSMP_ADAPTER *);

constexpr u32 NULL_FRAME_LEN = 24;
void ComposeNullFrame(VSMP_ADAPTER *, u8 *frame, const u8 *addr1, const u8 *addr2,
                      const u8 *addr3); // to an access point
