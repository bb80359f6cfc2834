// Handles association, reassociation and disassociation of stations with the access point.
// ap_cmm_peer_assoc_req_action() in ap_assoc.cpp shows all steps of an association.
#pragma once

#include "ql_wifi/records/mlme.h"

struct MAC_TABLE_ENTRY;

void APAssocStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC table[]);

// Called when the station's port has opened. Ends a repeater client that has the station's address, and announces the
// station to the bridge.
void handle_authorized_station(VSMP_ADAPTER *, MAC_TABLE_ENTRY *);
