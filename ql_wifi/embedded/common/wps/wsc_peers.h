// Stations that want to be set up: those that ask, and those with a pushed button.
#pragma once

#include "ql_wifi/records/wsc.h"

struct VSMP_ADAPTER;

// The list is locked inside.
void WscInsertPeerEntryByMAC(VSMP_ADAPTER *, WSC_PEER_LIST *, const u8 *mac); // or renews its time
void WscDelListEntryByMAC(VSMP_ADAPTER *, WSC_PEER_LIST *, const u8 *mac);
void WscClearPeerList(VSMP_ADAPTER *, WSC_PEER_LIST *);
void WscMaintainPeerList(VSMP_ADAPTER *, WSC_CTRL *); // who was silent for 30 s goes
void WscAssignEntryMAC(VSMP_ADAPTER *, WSC_CTRL *);   // the exchange is for who asked first
int WscApShowPeerList(VSMP_ADAPTER *, char *);

void WscPBC_DPID_FromSTA(VSMP_ADAPTER *, const u8 *mac); // its button was pushed
void WscPBCSessionOverlapCheck(VSMP_ADAPTER *);          // sets WscPBCOverlap
