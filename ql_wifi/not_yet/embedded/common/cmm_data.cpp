#include "ql_wifi/embedded/common/cmm_data.h"

void VSMPDeQueuePacket(VSMP_ADAPTER *, u8, u8, u8, u32) {}
int VSMPCheckEtherType(VSMP_ADAPTER *, NDIS_PACKET *, TR_ENTRY *, WDEV *, u8 *, u8 *) { return TRUE; }
