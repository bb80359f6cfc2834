#include "ql_wifi/embedded/ap/radar/ap_dfs.h"

#include "ql_wifi/records/adapter.h"

void Dot11HCntDownTimeoutAction(VSMP_ADAPTER *) {}

u8 WrapDfsByPassChannel(VSMP_ADAPTER *, WDEV *, u8) { return 0; }
void DfsSetCalibration(VSMP_ADAPTER *, u8) {}
void DFsSetFalseAlarmPrevent(VSMP_ADAPTER *, u8) {}
u8 DfsSwitchCheck(VSMP_ADAPTER *, u8) { return 0; }

void DfsSetScanRunning(VSMP_ADAPTER *, u8) {}
void WrapDfsRddReportHandle(VSMP_ADAPTER *, u8) {}
void DfsCacEndHandle(VSMP_ADAPTER *, u8) {}
void ChannelSwitchingCountDownProc(VSMP_ADAPTER *) {}
void DfsNonOccupancyCountDown(VSMP_ADAPTER *) {}
void DfsCheckRDDByTXTP(VSMP_ADAPTER *) {}

int DfsRadarChannelCheck(VSMP_ADAPTER *) { return FALSE; }
void DfsCacNormalStart(VSMP_ADAPTER *) {}
void WrapDfsRadarDetectStart(VSMP_ADAPTER *) {}
void WrapDfsRadarDetectStop(VSMP_ADAPTER *) {}
void DfsBFSoundingRecovery(VSMP_ADAPTER *) {}
u8 MbssZeroWaitStopValidate(VSMP_ADAPTER *, u8, u8) { return 0; }
void ZeroWaitUpdateForMbss(VSMP_ADAPTER *, u8, u8, u8) {}
int DfsIsClass2DeauthDisable(VSMP_ADAPTER *) { return FALSE; }

void DfsSetCountryRegion(VSMP_ADAPTER *pAd) { pAd->DfsParameter.CountryRegionChanged = TRUE; }
u8 WrapDfsRandomSelectChannel(VSMP_ADAPTER *, u8) { return 0; }
