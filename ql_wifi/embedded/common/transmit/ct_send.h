// One frame or fragment into its interface's ring: management, and data that the driver has cut or gathered.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct TX_BLK;
struct VSMP_ADAPTER;

// With bottom halves off. The caller writes the ring's CPU index. CT_TX_REFUSED: the packet is still the caller's.
// 0: it was sent or dropped.
constexpr int CT_TX_REFUSED = 16;
int CutThroughPktTx(VSMP_ADAPTER *, TX_BLK *);
