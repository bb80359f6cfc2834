// The state machines by which a client link joins its root access point: search (sync), authentication, association,
// and the control machine, which starts the other three. Repeater clients use the same machines, but skip the search.
// The Priv of each message names the link or repeater client that the message is for: see apcli_conn.h.
#pragma once

#include "ql_wifi/records/adapter_flags.h"
#include "ql_wifi/records/state_machine.h"

// Values of APCLI_RESULT::Status in addition to the 802.11 status codes.
enum : u16 {
    MLME_STATUS_SANITY_FAIL = 81,
    MLME_STATUS_NO_RESOURCE = 82,
    MLME_STATUS_REJECTED = 83,
};

// A message to the control machine (APCLI_CTRL_STATE_MACHINE): the result of a search, an authentication or an
// association, or the request to connect a new repeater client.
struct APCLI_RESULT {
    le16 Status; // 0: success. Otherwise the 802.11 status code of the root access point, or MLME_STATUS_*
    // MAC address of the new repeater client in a request to connect it. Otherwise zeros. Never read.
    u8 Addr[ADDR_LEN];
    u8 ifIndex;
    u8 CliIdx; // index of the repeater client; CLI_IDX_NONE: the result is for the link
};
WIRE_SIZE(APCLI_RESULT, 10);

struct APCLI_PROBE_REQ { // a Bssid of zeros stands for any access point
    u8 Bssid[ADDR_LEN], SsidLen;
    char Ssid[SSID_LEN_MAX];
};
WIRE_SIZE(APCLI_PROBE_REQ, 39);

struct LinkOrClient;
// Both functions queue a message for APCLI_CTRL_STATE_MACHINE: the first without data, the second with an APCLI_RESULT
// that contains the status. Call them only on the management task, since they don't wake it.
void queue_link_ctrl_message(VSMP_ADAPTER *, const LinkOrClient &, u32 msg);
void queue_link_ctrl_message(VSMP_ADAPTER *, const LinkOrClient &, u32 msg, u16 status);
// Deletes the station table entry that was reserved for the root access point before the association. Does nothing once
// the link or repeater client is connected.
void delete_reserved_root_ap_entry(VSMP_ADAPTER *, const LinkOrClient &);

void ApCliAuthStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *table);
void ApCliAssocStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *table);
void ApCliSyncStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *table);
void ApCliCtrlStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *table);
