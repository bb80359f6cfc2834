#include "ql_wifi/test_mode/ate_tx.h"

#include "ql_wifi/records/adapter.h"

int QL_ATEStartTx(VSMP_ADAPTER *, u8) { return 0; }
int QL_ATEStartTxSKB(VSMP_ADAPTER *, u8) { return 0; }
int QL_ATEStopTx(VSMP_ADAPTER *, u8) { return 0; }
int QL_ATETxPkt(VSMP_ADAPTER *, u8) { return 0; }
int QL_ATETxControl(VSMP_ADAPTER *, u32, NDIS_PACKET *) { return 0; }
int start_tx_thread(VSMP_ADAPTER *) { return 0; }
void stop_tx_thread(VSMP_ADAPTER *) {}
void free_test_packet(VSMP_ADAPTER *, ATE_BAND_INFO *) {}
int QL_MPSSetParm(VSMP_ADAPTER *, u32, u8, std::span<const u32>) { return 0; }
int QL_MPSTxStart(VSMP_ADAPTER *, u8) { return 0; }
int QL_MPSTxStop(VSMP_ADAPTER *, u8) { return 0; }
int QL_SetATEMPSDump(VSMP_ADAPTER *, u8) { return 0; }
int QL_ATEMPSLoadSetting(VSMP_ADAPTER *, u8) { return 0; }
void QL_ATEMPSRunStatCheck(VSMP_ADAPTER *, u8) {}
void end_sequence(VSMP_ADAPTER *, u8) {}
