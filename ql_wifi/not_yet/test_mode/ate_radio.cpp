#include "ql_wifi/test_mode/ate_radio.h"

#include "ql_wifi/records/adapter.h"

int QL_ATESetChannel(VSMP_ADAPTER *, u8, u32, u8) { return 0; }
int QL_ATESetTxPowerX(VSMP_ADAPTER *, const ATE_TXPOWER &) { return 0; }
int QL_ATESetTxPower0(VSMP_ADAPTER *, ATE_TXPOWER) { return 0; }
int QL_ATESetTxPower1(VSMP_ADAPTER *, ATE_TXPOWER) { return 0; }
int QL_ATESetTxPower2(VSMP_ADAPTER *, ATE_TXPOWER) { return 0; }
int QL_ATESetTxPower3(VSMP_ADAPTER *, ATE_TXPOWER) { return 0; }
int QL_ATESetPowerDropLevel(VSMP_ADAPTER *, u32, u8) { return 0; }
int QL_ATEGetTxPower(VSMP_ADAPTER *, u32, u8, u32, ATE_POWER_FOUND *) { return 0; }
int QL_ATESetTxFreqOffset(VSMP_ADAPTER *, u32) { return 0; }
int QL_ATEGetTxFreqOffset(VSMP_ADAPTER *, u32 *) { return 0; }
int QL_ATESetTSSI(VSMP_ADAPTER *, u8, u8) { return 0; }
int QL_ATESetDPD(VSMP_ADAPTER *, u8, u8) { return 0; }
int QL_ATESetCfgOnOff(VSMP_ADAPTER *, u32, u32, u8) { return 0; }
int QL_ATEGetCfgOnOff(VSMP_ADAPTER *, u32, u8, u32 *) { return 0; }
int QL_ATELowPower(VSMP_ADAPTER *, u32) { return 0; }
int QL_ATESetRxAntenna(VSMP_ADAPTER *, u32, u8) { return 0; }
int QlATEInitCCK_OFDM_Path(VSMP_ADAPTER *, u8) { return 0; }
int QlATESetCCK_OFDM_Path(VSMP_ADAPTER *, s32, u8) { return 0; }
int QL_ATESetAntennaPort(VSMP_ADAPTER *, u8, u8, u8) { return 0; }
int QlATESetMacTxRx(VSMP_ADAPTER *, u32, u32, u8) { return 0; }
int QlATESetRxPath(VSMP_ADAPTER *, u32, u8) { return 0; }
int QlATESetTxStream(VSMP_ADAPTER *, u32, u8) { return 0; }
int QlATESetRxFilter(VSMP_ADAPTER *, const ATE_RX_FILTER &) { return 0; }
int QL_ATESetRXFilterPktLen(VSMP_ADAPTER *, u8, u8, u32) { return 0; }
int QL_ATESetSlotTime(VSMP_ADAPTER *, u32, u32, u8) { return 0; }
int QL_ATESetAIFS(VSMP_ADAPTER *, u32) { return 0; }
int QL_ATESetAutoResp(VSMP_ADAPTER *, u8, const u8 *, u8) { return 0; }
int QL_ATEDevInfoUpdate(VSMP_ADAPTER *, u8, u8, const u8 *) { return 0; }
int QL_ATEBssInfoUpdate(VSMP_ADAPTER *, u8, u8, const u8 *) { return 0; }
int QL_OnOffRDD(VSMP_ADAPTER *, u32, u32, u32) { return 0; }
int QL_ATEFWPacketCMDClockSwitchDisable(VSMP_ADAPTER *, u8) { return 0; }
int QL_ATEGetFWInfo(VSMP_ADAPTER *, u8 *) { return 0; }
int QL_ATEStartContinousTx(VSMP_ADAPTER *, u32, u8) { return 0; }
int QL_ATEStopContinousTx(VSMP_ADAPTER *, u32, u8) { return 0; }
int QL_ATEDBDCTxTone(VSMP_ADAPTER *, const TX_TONE_CFG &) { return 0; }
int QL_ATESetDBDCTxTonePower(VSMP_ADAPTER *, s32, s32, u8, u8) { return 0; }
int QL_ATEStartTxTone(VSMP_ADAPTER *, u32) { return 0; }
int QL_ATESetTxTonePower(VSMP_ADAPTER *, s32, s32) { return 0; }
int QL_ATEStopTxTone(VSMP_ADAPTER *) { return 0; }
u32 QlATECh2Freq(u32, u32) { return 0; }
u32 QlATEGetTxPwrGroup(u8, u8, u8) { return 0; }
s32 QlATERSSIOffset(VSMP_ADAPTER *, s32, u32, u32) { return 0; }
