// Sends one frame or fragment through the TX ring of its interface. The frames are management frames, and data frames
// from the software queues.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct TX_BLK;
struct VSMP_ADAPTER;

// Sends the block's frame. Bottom halves are disabled. The caller writes the ring's CPU index afterwards. False: there
// is no room for a management frame, and the caller keeps the packet. True: the frame was sent or dropped.
bool CutThroughPktTx(VSMP_ADAPTER *, TX_BLK *);
