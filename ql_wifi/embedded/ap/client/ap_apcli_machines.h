// How a client link joins its root access point. Repeater clients use the same machines. The Priv of each message says
// whom it concerns: see apcli_conn.h.
#pragma once

#include "ql_wifi/records/state_machine.h"

struct APCLI_RESULT {  // what the machines tell the control machine
    le16 Status;       // 0, a status of the peer, or MLME_STATUS_*
    u8 Addr[ADDR_LEN]; // of a new repeater client
    u8 ifIndex;
    u8 CliIdx; // CLI_IDX_NONE: the link itself
};
WIRE_SIZE(APCLI_RESULT, 10);

void ApCliAuthStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *table);
void ApCliAssocStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *table);
void ApCliSyncStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *table);
void ApCliCtrlStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *table);
