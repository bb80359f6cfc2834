// The fast transmit path: from an interface to a ring by way of its tasklet.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

int FullOffloadFrameTx(VSMP_ADAPTER *, NDIS_PACKET *, u8 que_idx, u8 user_priority); // takes the packet
