#include "ql_wifi/not_yet/event_needs.h"

void WrapDfsRddReportHandle(VSMP_ADAPTER *, u8) {}
void DfsCacEndHandle(VSMP_ADAPTER *, u8) {}
void ChannelSwitchingCountDownProc(VSMP_ADAPTER *) {}
void VSMP_BASetup(VSMP_ADAPTER *, TR_ENTRY *, u8) {}
void ql_dynamic_wmm_be_tx_op(VSMP_ADAPTER *, u32) {}
int QL_ATERFTestCB(VSMP_ADAPTER *, const u8 *, u32) { return 0; }
