// 802.11 authentication of stations with the access point, which precedes the association, and deauthentication.
#pragma once

#include "ql_wifi/records/mlme.h"

struct RX_BLK;

void APAuthStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC table[]);

struct DEAUTH_REQ { // body of AP_AUTH_MSG_MLME_DEAUTH_REQ and AP_ASSOC_MSG_MLME_DISASSOC_REQ
    u8 Addr[ADDR_LEN];
    u16 Reason;
};
static_assert(sizeof(DEAUTH_REQ) == 8);

void APCls2errAction(VSMP_ADAPTER *, RX_BLK *); // handles a frame whose sender is not authenticated with the BSS
