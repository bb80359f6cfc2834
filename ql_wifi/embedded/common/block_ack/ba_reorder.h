// Received frames of an agreement, back in order.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

int CntlEnqueueForRecv(VSMP_ADAPTER *, u8 wcid, u32 len, const u8 *frame); // a BlockAckReq; TRUE: it was heeded
void ba_timeout_monitor(VSMP_ADAPTER *);                                   // every 100 ms: who waits too long?
