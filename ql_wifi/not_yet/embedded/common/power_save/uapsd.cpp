/*
 * Service periods are not tracked, and the packet is neither changed nor freed.
 */
#include "ql_wifi/embedded/common/power_save/uapsd.h"

void UAPSD_Init(VSMP_ADAPTER *) {}
void UAPSD_SP_PacketCheck(VSMP_ADAPTER *, NDIS_PACKET *, const u8 *) {}
void UAPSD_SP_CloseInRVDone(VSMP_ADAPTER *) {}
