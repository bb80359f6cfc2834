#include "ql_wifi/embedded/ap/radar/ap_dfs.h"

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
