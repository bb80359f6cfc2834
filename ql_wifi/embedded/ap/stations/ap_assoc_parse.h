// Parses association requests.
#pragma once

#include "ql_wifi/records/assoc_req.h"
#include "ql_wifi/records/mlme.h"

// Parses a request into a record that the caller has cleared. False: the request is invalid and must be dropped.
bool PeerAssocReqCmmSanity(VSMP_ADAPTER *, u8 is_reassoc, const MLME_QUEUE_ELEM *, u32 frame_len, ASSOC_REQ_INFO *);
