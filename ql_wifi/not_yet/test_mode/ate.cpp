#include "ql_wifi/test_mode/ate.h"

#include "ql_wifi/records/adapter.h"

int vsmp_ate_init(VSMP_ADAPTER *) { return 0; }
void ATEExit(VSMP_ADAPTER *) {}
void VSMPCfgTssiGainFromEEPROM(VSMP_ADAPTER *) {}
int QL_ATEStart(VSMP_ADAPTER *) { return 0; }
int QL_ATEStop(VSMP_ADAPTER *) { return 0; }
void ate_end_band(VSMP_ADAPTER *, u8) {}
void ate_note_own_mac(VSMP_ADAPTER *, u8, u8) {}
void ate_note_bss(VSMP_ADAPTER *, u8) {}
void ate_note_station(VSMP_ADAPTER *, u8) {}
ATE_BAND_INFO *ate_band(VSMP_ADAPTER *, s32) { return nullptr; }
ATE_BAND_INFO *ate_band_of_request(VSMP_ADAPTER *) { return nullptr; }
const ATE_PEER *ate_peer(VSMP_ADAPTER *, u8) { return nullptr; }
WDEV *QL_ATEGetWDev(VSMP_ADAPTER *) { return nullptr; }
s8 QL_ATEGetBandIdxByIf(VSMP_ADAPTER *) { return 0; }
s32 QL_ATEGetWDevIdxByBand(VSMP_ADAPTER *, s8) { return 0; }
int QL_ATESetBW(VSMP_ADAPTER *, u32, u8) { return 0; }
int QL_ATESetTxAntenna(VSMP_ADAPTER *, s32, u8) { return 0; }
int ql_ate_set_duty_cycle(VSMP_ADAPTER *, u32, u8) { return 0; }
int ql_ate_set_pkt_tx_time(VSMP_ADAPTER *, u32, u8) { return 0; }
void PQT_BF_INFO_CB(VSMP_ADAPTER *, const u8 *, u32) {}
