// Maintenance of the station table, once a second: disconnects idle stations, sends keep-alive frames, and updates
// statistics.
#pragma once

#include "ql_wifi/records/rates.h"

struct VSMP_ADAPTER;

void MacTableMaintenance(VSMP_ADAPTER *); // called once a second from a timer, so it must not sleep
// Called when the station table is full. Disconnects one silent station whose port is not open or that has never sent
// data, if there is one. The next station that joins then finds a free entry.
void disconnect_idle_unauthorized_station(VSMP_ADAPTER *);
u16 MacTableAssocStaNumGet(VSMP_ADAPTER *); // returns the number of associated stations of all BSSs

struct PEER_STATE {
    u32 Sst; // SST_*; SST_NOT_AUTH for an unknown address
    u16 Aid;
    u8 PsMode;         // always 0 (awake), because the chip handles power save by itself
    TX_RATE_WORD Rate; // transmit rate for frames to the station
};
PEER_STATE APSsPsInquiry(VSMP_ADAPTER *, const u8 *addr); // a group address counts as associated and awake
