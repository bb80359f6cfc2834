// A received buffer: what it is, and whom it goes to.
#pragma once

#include "ql_wifi/records/rx_blk.h"

struct VSMP_ADAPTER;

u16 QLFillRxBlkAndPacketProcess(VSMP_ADAPTER *, RX_BLK *, NDIS_PACKET *); // the frame's byte count
