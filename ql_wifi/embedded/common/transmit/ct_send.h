// Sends one frame or fragment through the TX ring of its interface. The frames are management frames, and data frames
// from the software queues.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct TX_BLK;
struct VSMP_ADAPTER;

// Puts the block's frame on the TX ring. Must be called with bottom halves disabled. The chip sends the frame when the
// caller calls kick_tx_rings(). False: there is no room for a management frame, and the caller keeps the packet. True:
// the frame is on the ring, or was dropped.
bool CutThroughPktTx(VSMP_ADAPTER *, TX_BLK *);
