// Radar, and the count-down to another channel.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WDEV;

void DfsParamInit(VSMP_ADAPTER *); // the state of the detectors; what is configured stays
void Dot11HCntDownTimeoutAction(VSMP_ADAPTER *);
void DfsSetCalibration(VSMP_ADAPTER *, u8 off);
void DFsSetFalseAlarmPrevent(VSMP_ADAPTER *, u8 on);
u8 WrapDfsByPassChannel(VSMP_ADAPTER *, WDEV *, u8 channel); // 1: too narrow for the interface's bandwidth
u8 DfsSwitchCheck(VSMP_ADAPTER *, u8 channel);               // 1: TX calibration may be bypassed

void DfsSetScanRunning(VSMP_ADAPTER *, u8 running);
void WrapDfsRddReportHandle(VSMP_ADAPTER *, u8 detector);
void DfsCacEndHandle(VSMP_ADAPTER *, u8 event);
void ChannelSwitchingCountDownProc(VSMP_ADAPTER *); // ends the count-down when it is through

// Once a second.
void DfsNonOccupancyCountDown(VSMP_ADAPTER *);
void DfsCheckRDDByTXTP(VSMP_ADAPTER *); // detectors rest while the stations are busy

void DfsSetCountryRegion(VSMP_ADAPTER *);                   // the next channel list belongs to another region
u8 WrapDfsRandomSelectChannel(VSMP_ADAPTER *, u8 no_radar); // 0: none without radar

int DfsRadarChannelCheck(VSMP_ADAPTER *); // TRUE: the operating channel may have radar
void DfsCacNormalStart(VSMP_ADAPTER *);
void WrapDfsRadarDetectStart(VSMP_ADAPTER *);
void WrapDfsRadarDetectStop(VSMP_ADAPTER *);
void DfsBFSoundingRecovery(VSMP_ADAPTER *);
// Around the start of a further BSS, while radar is checked beside the traffic. 1: that was stopped for it.
u8 MbssZeroWaitStopValidate(VSMP_ADAPTER *, u8 channel, u8 apidx);
void ZeroWaitUpdateForMbss(VSMP_ADAPTER *, u8 stopped, u8 channel, u8 apidx);
int DfsIsClass2DeauthDisable(VSMP_ADAPTER *); // radar was heard, and the move is not over
