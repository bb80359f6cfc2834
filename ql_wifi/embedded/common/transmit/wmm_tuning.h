// Bursts of the best-effort queue, by what the others have to send.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void ql_dynamic_wmm_be_tx_op(VSMP_ADAPTER *, u32 threshold);

// Once a second: bursts by what disturbs, and by how many stations share a transmission.
void CCI_ACI_scenario_maintain(VSMP_ADAPTER *);
void Mumimo_scenario_maintain(VSMP_ADAPTER *);
