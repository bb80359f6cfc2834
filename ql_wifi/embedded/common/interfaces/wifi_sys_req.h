// Functions that queue snapshots of device, BSS and station records for the thread that programs the chip. The memory
// at WIFISYS_REQ::pPeerInfo is freed with the request, even if the request fails.
#pragma once

#include "ql_wifi/records/assoc_req.h"

struct PEER_LINK_INFO { // WIFISYS_REQ::pPeerInfo for a station that associates
    ASSOC_REQ_INFO assoc;
    u8 rdg; // 1: the station supports reverse-direction grants
};

void HW_WIFISYS_OPEN(VSMP_ADAPTER *, const WIFISYS_REQ *);  // waits up to 2 s
void HW_WIFISYS_CLOSE(VSMP_ADAPTER *, const WIFISYS_REQ *); // waits up to 2 s
Status HW_WIFISYS_LINKUP(VSMP_ADAPTER *, const WIFISYS_REQ *);
void HW_WIFISYS_LINKDOWN(VSMP_ADAPTER *, const WIFISYS_REQ *);
Status HW_WIFISYS_PEER_LINKUP(VSMP_ADAPTER *, const WIFISYS_REQ *);
void HW_WIFISYS_PEER_LINKDOWN(VSMP_ADAPTER *, const WIFISYS_REQ *);
void HW_WIFISYS_PEER_UPDATE(VSMP_ADAPTER *, const WIFISYS_REQ *); // waits up to 2 s
// Queues the same request as HW_WIFISYS_PEER_UPDATE(), but doesn't wait, because the thread that runs the requests also
// calls this function.
Status HW_WIFISYS_PORT_SECURED(VSMP_ADAPTER *, const WIFISYS_REQ *);
// With "waits", waits up to 2 s, and STATUS_OK means that the firmware has accepted the rates. Without "waits",
// STATUS_OK only means that the request is queued.
Status HW_WIFISYS_RA_UPDATE(VSMP_ADAPTER *, const WIFISYS_REQ *, bool waits);

// Disconnects a station that the firmware has refused, because the station would otherwise believe that it is
// connected. Only two threads may call this function: the management task, which assigns WCIDs, and the thread that
// programs the chip, which releases them. In another thread, the WCID could meanwhile belong to another station.
void disconnect_refused_station(VSMP_ADAPTER *, u8 wcid);
