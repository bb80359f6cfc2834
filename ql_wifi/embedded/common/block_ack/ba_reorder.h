// Received frames of an agreement, back in order.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct RX_BLK;
struct VSMP_ADAPTER;

// Frames of a TID with an agreement. Each takes the block's packet.
void Indicate_AMPDU_Packet(VSMP_ADAPTER *, RX_BLK *, u8 wdev_idx);
void BAReorder(VSMP_ADAPTER *, RX_BLK *, u8 wdev_idx); // one that the chip has translated

int CntlEnqueueForRecv(VSMP_ADAPTER *, u8 wcid, u32 len, const u8 *frame); // a BlockAckReq; TRUE: it was heeded
void ba_timeout_monitor(VSMP_ADAPTER *);                                   // every 100 ms: who waits too long?
