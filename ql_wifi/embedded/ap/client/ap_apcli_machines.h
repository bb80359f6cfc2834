// The state machines by which a client link joins its root access point. Repeater clients use the same ones. The Priv
// of each message names the link or repeater client that it is for: see apcli_conn.h.
#pragma once

#include "ql_wifi/records/adapter_flags.h"
#include "ql_wifi/records/state_machine.h"

enum : u16 { // APCLI_RESULT::Status, beside the root access point's status codes
    MLME_STATUS_SANITY_FAIL = 81,
    MLME_STATUS_NO_RESOURCE = 82,
    MLME_STATUS_REJECTED = 83,
};

struct APCLI_RESULT {  // what the other machines report to the control machine
    le16 Status;       // 0: success. Else the root access point's status code, or MLME_STATUS_*
    u8 Addr[ADDR_LEN]; // of a new repeater client
    u8 ifIndex;
    u8 CliIdx; // CLI_IDX_NONE: the link itself
};
WIRE_SIZE(APCLI_RESULT, 10);

struct APCLI_PROBE_REQ { // a Bssid of zeros: any access point
    u8 Bssid[ADDR_LEN], SsidLen;
    char Ssid[SSID_LEN_MAX];
};
WIRE_SIZE(APCLI_PROBE_REQ, 39);

struct LinkOrClient;
// Queues a message for the control machine. With a status it carries an APCLI_RESULT, without one it has no body. Only
// on the management task, which is not woken for it.
void queue_link_ctrl_message(VSMP_ADAPTER *, const LinkOrClient &, u32 msg);
void queue_link_ctrl_message(VSMP_ADAPTER *, const LinkOrClient &, u32 msg, u16 status);
// Deletes the station entry of the root access point that was reserved for an association. Does nothing once the link
// or repeater client is connected.
void delete_reserved_root_ap_entry(VSMP_ADAPTER *, const LinkOrClient &);

void ApCliAuthStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *table);
void ApCliAssocStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *table);
void ApCliSyncStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *table);
void ApCliCtrlStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *table);
