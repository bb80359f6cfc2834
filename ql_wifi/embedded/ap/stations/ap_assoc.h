// Associations with the access point: the way of a request.
#pragma once

#include "ql_wifi/records/mlme.h"

struct MAC_TABLE_ENTRY;

void APAssocStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC table[]);

// Once the station's port is open: ends a repeater client in its name, and tells the bridge where the station is.
void handle_authorized_station(VSMP_ADAPTER *, MAC_TABLE_ENTRY *);
