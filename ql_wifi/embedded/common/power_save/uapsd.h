// Unscheduled automatic power save delivery (U-APSD). The firmware sends the buffered frames; the driver only stores
// for which access categories a station uses U-APSD.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;

void UAPSD_Init(VSMP_ADAPTER *);
// Stores the access categories for which a station uses U-APSD. qos_info: from the station's association request.
// capable: if this is not TRUE, nothing changes.
void UAPSD_AssocParse(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, const u8 *qos_info, u8 capable);

// The next functions do nothing, because the firmware handles all service periods. UAPSD_SP_PacketCheck() is called for
// each sent packet without a token. UAPSD_QoSNullTxMgmtTxDoneHandle() is never called.
void UAPSD_SP_PacketCheck(VSMP_ADAPTER *, NDIS_PACKET *, const u8 *header);
void UAPSD_QoSNullTxMgmtTxDoneHandle(VSMP_ADAPTER *, NDIS_PACKET *, const u8 *header, u8 locked);
void UAPSD_SP_CloseInRVDone(VSMP_ADAPTER *); // called after each pass over the receive ring
void UAPSD_QueueMaintenance(VSMP_ADAPTER *);
