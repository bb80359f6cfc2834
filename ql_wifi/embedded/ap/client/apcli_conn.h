// Whom a message of the client machines concerns: a link, or a repeater client over one.
#pragma once

#include "ql_wifi/records/apcli.h"
#include "ql_wifi/records/mlme.h"
#include "ql_wifi/records/repeater.h"

inline bool is_rept_priv(u32 Priv) { return Priv >= REPT_PRIV_BASE; }

// Of link 0 or 1, or of repeater client Priv - 64. Null: there is none, or its slot is not in use.
CLIENT_CONN *connection_of(VSMP_ADAPTER *, u32 Priv);

struct Party {
    CLIENT_CONN *conn; // null: there is none
    APCLI_ENTRY *link;
    REPT_CLI_ENTRY *client; // null: it is the link itself
    u32 Priv;

    explicit operator bool() const { return conn; }
    const u8 *own_addr() const { return client ? client->FakeMac : link->wdev.if_addr; }
    u8 cli_idx() const { return client ? client->CliIdx : u8(CLI_IDX_NONE); }
};
Party party_of(VSMP_ADAPTER *, u32 Priv);

// The station entry of the root access point that the link is connected to. Null: it is not.
MAC_TABLE_ENTRY *root_ap_of(VSMP_ADAPTER *, const APCLI_ENTRY &);

// Asks the management task to end this connection. From any context; 0: queued.
int ask_to_disconnect(VSMP_ADAPTER *, u32 Priv, u32 sub_reason);
