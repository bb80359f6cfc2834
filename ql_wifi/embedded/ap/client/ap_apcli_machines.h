// How a client link joins its root access point. Repeater clients use the same machines. The Priv of each message says
// whom it concerns: see apcli_conn.h.
#pragma once

#include "ql_wifi/records/adapter_flags.h"
#include "ql_wifi/records/state_machine.h"

enum : u16 { // APCLI_RESULT::Status, beside those of the peer
    MLME_STATUS_SANITY_FAIL = 81,
    MLME_STATUS_NO_RESOURCE = 82,
    MLME_STATUS_REJECTED = 83,
};

struct APCLI_RESULT {  // what the machines tell the control machine
    le16 Status;       // 0, a status of the peer, or MLME_STATUS_*
    u8 Addr[ADDR_LEN]; // of a new repeater client
    u8 ifIndex;
    u8 CliIdx; // CLI_IDX_NONE: the link itself
};
WIRE_SIZE(APCLI_RESULT, 10);

struct APCLI_PROBE_REQ { // zeros: any BSSID
    u8 Bssid[ADDR_LEN], SsidLen;
    char Ssid[SSID_LEN_MAX];
};
WIRE_SIZE(APCLI_PROBE_REQ, 39);

struct Party;
// From the other machines; without a status it is a message of its own. On the management task.
void report_to_ctrl(VSMP_ADAPTER *, const Party &, u32 msg);
void report_to_ctrl(VSMP_ADAPTER *, const Party &, u32 msg, u16 status);
void release_reserved_entry(VSMP_ADAPTER *, const Party &); // of an association that did not come about

void ApCliAuthStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *table);
void ApCliAssocStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *table);
void ApCliSyncStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *table);
void ApCliCtrlStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *table);
