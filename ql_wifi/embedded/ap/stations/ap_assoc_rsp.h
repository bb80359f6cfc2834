// Builds and sends association responses.
#pragma once

#include "ql_wifi/records/assoc_req.h"

struct WDEV;

struct ASSOC_RESULT {
    bool is_reassoc;
    bool only_b; // the station supports only 802.11b rates
    u16 status;  // status code; 0: the station is associated
};
void send_assoc_response(VSMP_ADAPTER *, WDEV *, const MAC_TABLE_ENTRY *, const ASSOC_REQ_INFO *, const ASSOC_RESULT &);
void send_minimal_assoc_response(VSMP_ADAPTER *, WDEV *, const MAC_TABLE_ENTRY *, const ASSOC_REQ_INFO *,
                                 const ASSOC_RESULT &);
