#include "ql_wifi/embedded/ap/channel/ap_qload.h"

void QBSS_LoadUpdate(VSMP_ADAPTER *, u32) {}
void QBSS_LoadAlarmResume(VSMP_ADAPTER *) {}
void QBSS_LoadAlarmReset(VSMP_ADAPTER *) {}

void QBSS_LoadStatusClear(VSMP_ADAPTER *, u8) {}
u32 QBSS_LoadElementAppend(VSMP_ADAPTER *, u8 *, const QLOAD_CTRL *) { return 0; }
u8 QBSS_LoadIsAlarmIssued(VSMP_ADAPTER *) { return FALSE; }
void QBSS_LoadInit(VSMP_ADAPTER *) {}
