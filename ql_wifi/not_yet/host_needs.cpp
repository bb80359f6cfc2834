#include "ql_wifi/not_yet/host_needs.h"

u8 HcGetAmountOfBand(VSMP_ADAPTER *) { return 1; }
int HcSetRadioCurStatByChannel(VSMP_ADAPTER *, u8, u8) { return 0; }
void HcSetAllSupportedBandsRadioOff(VSMP_ADAPTER *) {}
void HcSetAllSupportedBandsRadioOn(VSMP_ADAPTER *) {}
void TaTidRecAndCmp(VSMP_ADAPTER *, const RX_BLK *, u16, u8) {}
int VSMP_RADIO_ON_OFF_CTRL(VSMP_ADAPTER *, u8, u8) { return 0; }
int VSMP_STA_ENTRY_ADD(VSMP_ADAPTER *, u32, const u8 *, u8, u8) { return 0; }
void UAPSD_SP_CloseInRVDone(VSMP_ADAPTER *) {}
int QL_ATETxControl(VSMP_ADAPTER *, u32, NDIS_PACKET *) { return 0; }
u32 QL_ATEUpdateRxStatistic(VSMP_ADAPTER *, u32, const void *) { return 0; }
