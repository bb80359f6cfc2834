// Association requests, taken apart.
#pragma once

#include "ql_wifi/records/assoc_req.h"
#include "ql_wifi/records/mlme.h"

// FALSE: drop the request. The caller has cleared the record.
int PeerAssocReqCmmSanity(VSMP_ADAPTER *, u8 is_reassoc, const MLME_QUEUE_ELEM *, u32 frame_len, ASSOC_REQ_INFO *);
