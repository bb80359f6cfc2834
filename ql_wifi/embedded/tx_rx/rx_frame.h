// A received frame checked, and on its way by its type.
#pragma once

#include "ql_wifi/records/adapter.h"

constexpr int RX_FRAME_FREED = 2;
int header_packet_process(VSMP_ADAPTER *, NDIS_PACKET *, RX_BLK *); // 0: the frame goes on, or RX_FRAME_FREED
int rx_packet_process(VSMP_ADAPTER *, NDIS_PACKET *, RX_BLK *);     // takes the packet; 0
