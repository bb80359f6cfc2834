// Upkeep of the stations.
#pragma once

#include "ql_wifi/records/rates.h"

struct VSMP_ADAPTER;

void MacTableMaintenance(VSMP_ADAPTER *); // once a second, from a timer: nothing in it may wait
// Called when the station table is full. Disconnects one silent station that has not logged in or has never sent data,
// if there is one: the next station that joins finds room.
void disconnect_idle_unauthorized_station(VSMP_ADAPTER *);
u16 MacTableAssocStaNumGet(VSMP_ADAPTER *); // of all BSSs

struct PEER_STATE {
    u32 Sst; // SST_*; 0 also for an unknown address
    u16 Aid;
    u8 PsMode;         // 0: awake
    TX_RATE_WORD Rate; // for frames to it
};
PEER_STATE APSsPsInquiry(VSMP_ADAPTER *, const u8 *addr); // a group address counts as associated and awake
