#include "ql_wifi/not_yet/mcu_needs.h"

#include "ql_wifi/hw_ctrl/registers.h"

void DfsSetScanRunning(VSMP_ADAPTER *, u8) {}
u8 TxPowerGetChBand(u8 band, u8 central_channel) { return band || central_channel > 13; }
u32 Get_Icap_WifiSpec_Capture_Node_Info(VSMP_ADAPTER *pAd) { return reg_read(pAd, 0x10C04) & 0xFFFF; }
u32 QlATEGetTxPwrGroup(u8, u8, u8) { return 0; }
void PQT_BF_INFO_CB(VSMP_ADAPTER *, const u8 *, u32) {}
void TxBfProfileTagPrint(VSMP_ADAPTER *, u8, const u8 *) {}
void TxBfProfileDataPrint(VSMP_ADAPTER *, u16, const u8 *) {}
void TxBfProfilePnPrint(u8, const u8 *) {}
void TxBfProfileMemAllocMap(const u8 *) {}
void StaRecBfRead(VSMP_ADAPTER *, const u8 *) {}
void iBFPhaseCalReport(VSMP_ADAPTER *, u8, u8, u8, u8, u8, const u8 *) {}
