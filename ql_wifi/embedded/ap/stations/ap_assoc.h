// Associations with the access point.
#pragma once

#include "ql_wifi/records/state_machine.h"

struct RX_BLK;

void APAssocStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *table);

void APCls3errAction(VSMP_ADAPTER *, RX_BLK *);                // data of a station that did not associate
void MbssKickOutStas(VSMP_ADAPTER *, u32 bss_idx, u16 reason); // every station of the BSS
