// Completes the driver's own management and control frames, writes their descriptors, and queues them for the fast
// path's tasklet.
#pragma once

#include "ql_wifi/records/adapter.h"

// Both functions send a packet that begins with room for the descriptor. If the packet is refused, the caller has to
// free it. MlmeHardTransmitTxRing() makes the chip use its data queue que_idx, and MlmeHardTransmitMgmtRing() the
// band's management queue.
Status MlmeHardTransmitTxRing(VSMP_ADAPTER *, u8 que_idx, NDIS_PACKET *);
Status MlmeHardTransmitMgmtRing(VSMP_ADAPTER *, NDIS_PACKET *);

constexpr u32 PS_POLL_LEN = 16;
void ComposePsPoll(VSMP_ADAPTER *, u8 *frame, u16 aid, const u8 *bssid, const u8 *ta);
