// Requests that carry snapshots of device, BSS and station records to the thread that programs the chip. That thread
// frees what a request owns, also if the request fails. Each returns an HWCTRL_STATUS_*.
#pragma once

#include "ql_wifi/records/assoc_req.h"

struct PEER_LINK_INFO { // pPeerInfo of a station that links up
    ASSOC_REQ_INFO assoc;
    u8 rdg; // it takes part in reverse-direction grants
};

[[nodiscard]] int HW_WIFISYS_OPEN(VSMP_ADAPTER *, const WIFISYS_REQ *);  // waits, 2 s at most
[[nodiscard]] int HW_WIFISYS_CLOSE(VSMP_ADAPTER *, const WIFISYS_REQ *); // waits too
[[nodiscard]] int HW_WIFISYS_LINKUP(VSMP_ADAPTER *, const WIFISYS_REQ *);
[[nodiscard]] int HW_WIFISYS_LINKDOWN(VSMP_ADAPTER *, const WIFISYS_REQ *);
[[nodiscard]] int HW_WIFISYS_PEER_LINKUP(VSMP_ADAPTER *, const WIFISYS_REQ *);
[[nodiscard]] int HW_WIFISYS_PEER_LINKDOWN(VSMP_ADAPTER *, const WIFISYS_REQ *);
[[nodiscard]] int HW_WIFISYS_PEER_UPDATE(VSMP_ADAPTER *, const WIFISYS_REQ *); // waits too
// Does not wait: the thread that programs the chip calls it, too.
[[nodiscard]] int HW_WIFISYS_PORT_SECURED(VSMP_ADAPTER *, const WIFISYS_REQ *);
// If it waits, 0 means that the firmware has accepted it. Otherwise 0 means that it is queued.
[[nodiscard]] int HW_WIFISYS_RA_UPDATE(VSMP_ADAPTER *, const WIFISYS_REQ *, bool waits);

// Sends away a station that the firmware did not take: else it would believe that it is connected. Only for the thread
// that programs the chip, which releases WCIDs, and for the management task, which assigns them. Called from elsewhere
// it could meet another station at this WCID.
void disconnect_refused_station(VSMP_ADAPTER *, u8 wcid);
