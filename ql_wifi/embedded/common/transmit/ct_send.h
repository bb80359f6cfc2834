// Puts one frame or fragment into its interface's ring: management, and data that the driver has cut or gathered.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct TX_BLK;
struct VSMP_ADAPTER;

// Bottom halves are off, and the caller writes the ring's CPU index afterwards. CT_TX_REFUSED: the caller keeps the
// packet. 0: it was sent or dropped.
constexpr int CT_TX_REFUSED = 16;
int CutThroughPktTx(VSMP_ADAPTER *, TX_BLK *);
