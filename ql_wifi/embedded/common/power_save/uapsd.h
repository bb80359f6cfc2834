// Unscheduled power save delivery: the firmware's work. The driver notes what a station asked for.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;

void UAPSD_Init(VSMP_ADAPTER *);
void UAPSD_AssocParse(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, const u8 *qos_info, u8 capable); // of an association request

// Called when frames are finished, to end a service period. The firmware runs all of these, so there is nothing to end.
void UAPSD_SP_PacketCheck(VSMP_ADAPTER *, NDIS_PACKET *, const u8 *header); // a frame that has left
void UAPSD_QoSNullTxMgmtTxDoneHandle(VSMP_ADAPTER *, NDIS_PACKET *, const u8 *header, u8 locked);
void UAPSD_SP_CloseInRVDone(VSMP_ADAPTER *); // after a run over received frames
void UAPSD_QueueMaintenance(VSMP_ADAPTER *);
