#include "ql_wifi/test_mode/ate.h"

int vsmp_ate_init(VSMP_ADAPTER *) { return 0; }
void ATEExit(VSMP_ADAPTER *) {}
bool ate_running(const VSMP_ADAPTER *) { return false; }
void VSMPCfgTssiGainFromEEPROM(VSMP_ADAPTER *) {}
int QL_ATETxControl(VSMP_ADAPTER *, u32, NDIS_PACKET *) { return 0; }
u32 QL_ATEUpdateRxStatistic(VSMP_ADAPTER *, u32, const void *) { return 0; }
s8 QL_ATEGetBandIdxByIf(VSMP_ADAPTER *) { return 0; }
u32 QlATEGetTxPwrGroup(u8, u8, u8) { return 0; }
void PQT_BF_INFO_CB(VSMP_ADAPTER *, const u8 *, u32) {}
int QL_ATERxDoneHandle(VSMP_ADAPTER *, RX_BLK *) { return 0; }
