// Fills in the last fields of the driver's own management and control frames, and their descriptor.
#pragma once

#include "ql_wifi/records/adapter.h"

// The packet begins with room for the descriptor. 0: taken; 1: refused, and the caller frees it.
int MlmeHardTransmitTxRing(VSMP_ADAPTER *, u8 que_idx, NDIS_PACKET *); // in order with the data
int MlmeHardTransmitMgmtRing(VSMP_ADAPTER *, NDIS_PACKET *);           // on the band's own queue for them

constexpr u32 PS_POLL_LEN = 16;
void ComposePsPoll(VSMP_ADAPTER *, u8 *frame, u16 aid, const u8 *bssid, const u8 *ta);
