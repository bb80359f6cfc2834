// TX bursts (TXOP) of the best-effort queue. Several features request bursts of different length, each with a priority.
// The request with the highest priority applies.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WDEV;

// enable_tx_burst() adds a request for bursts of the best-effort queue, and disable_tx_burst() withdraws it. ac: only
// logged. txop: units of 32 us. For a null interface, both functions do nothing.
void enable_tx_burst(VSMP_ADAPTER *, WDEV *, u8 ac, u8 priority, u16 txop);
void disable_tx_burst(VSMP_ADAPTER *, WDEV *, u8 ac, u8 priority, u16 txop);
// Returns the highest priority of the interface's requests, or 0 if there are none.
u8 query_tx_burst_prio(VSMP_ADAPTER *, const WDEV *);

// Forbids bursts of the best-effort queue if more than `threshold` packets have waited in the other queues since the
// last call. Otherwise allows bursts again.
void ql_dynamic_wmm_be_tx_op(VSMP_ADAPTER *, u32 threshold);

// Called once a second. CCI_ACI_scenario_maintain() requests bursts while other transmitters disturb the channel.
// Mumimo_scenario_maintain() requests bursts while at least two stations support MU-MIMO.
void CCI_ACI_scenario_maintain(VSMP_ADAPTER *);
void Mumimo_scenario_maintain(VSMP_ADAPTER *);

constexpr u32 NULL_FRAME_LEN = 24;
// Builds a null data frame to an access point. No code calls this function.
void ComposeNullFrame(VSMP_ADAPTER *, u8 *frame, const u8 *addr1, const u8 *addr2, const u8 *addr3);
