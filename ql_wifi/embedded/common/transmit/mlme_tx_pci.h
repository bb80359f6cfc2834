// Completes the driver's own management and control frames, writes their descriptors, and queues them for the fast
// path's tasklet.
#pragma once

#include "ql_wifi/records/adapter.h"

// Send a packet that begins with room for the descriptor. Return 0, or 1 if the packet was refused and the caller has
// to free it.
int MlmeHardTransmitTxRing(VSMP_ADAPTER *, u8 que_idx, NDIS_PACKET *); // sends the frame in order with data frames
int MlmeHardTransmitMgmtRing(VSMP_ADAPTER *, NDIS_PACKET *);           // uses the band's management queue

constexpr u32 PS_POLL_LEN = 16;
void ComposePsPoll(VSMP_ADAPTER *, u8 *frame, u16 aid, const u8 *bssid, const u8 *ta);
