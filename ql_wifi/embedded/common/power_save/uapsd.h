// Unscheduled power save delivery.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void UAPSD_Init(VSMP_ADAPTER *);
void UAPSD_SP_PacketCheck(VSMP_ADAPTER *, NDIS_PACKET *, const u8 *header); // a frame that has left
void UAPSD_SP_CloseInRVDone(VSMP_ADAPTER *);                                // after a run over received frames
