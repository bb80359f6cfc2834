#include "ql_wifi/embedded/ap/channel/ap_qload.h"

void QBSS_LoadUpdate(VSMP_ADAPTER *, u32) {}
void QBSS_LoadAlarmResume(VSMP_ADAPTER *) {}

void QBSS_LoadStatusClear(VSMP_ADAPTER *, u8) {}
