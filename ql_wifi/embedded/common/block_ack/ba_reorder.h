// Received frames of an agreement, back in order.
//
// A frame that is next in line goes up at once. One behind a gap waits in a block of the pool, by its number, until
// the gap closes, the peer says that it won't, or the time is up.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct BARecEntry;
struct RX_BLK;
struct VSMP_ADAPTER;

int ba_reordering_resource_init(VSMP_ADAPTER *, u32 blocks); // TRUE or FALSE
void ba_reordering_resource_release(VSMP_ADAPTER *);         // frees what still waits

// Frames of a TID with an agreement. Each takes the block's packet.
void Indicate_AMPDU_Packet(VSMP_ADAPTER *, RX_BLK *, u8 wdev_idx);
void BAReorder(VSMP_ADAPTER *, RX_BLK *, u8 wdev_idx); // one that the chip has translated

int CntlEnqueueForRecv(VSMP_ADAPTER *, u8 wcid, u32 len, const u8 *frame); // a BlockAckReq; TRUE: it was heeded
void ba_indicate_all(VSMP_ADAPTER *, BARecEntry *);                        // all that waits goes up
void ba_begin(VSMP_ADAPTER *, BARecEntry *, u16 start);                    // the same, before it begins anew

void ba_timeout_monitor(VSMP_ADAPTER *); // every 100 ms: who waits too long?
void ba_timeout_flush(VSMP_ADAPTER *);   // releases them, in the receive tasklet; clears ba_flush_pending
