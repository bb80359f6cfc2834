// Radar, and the count-down to another channel.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WDEV;
struct DFS_PARAMETERS;
struct CHANNEL_SWITCH_CFG;

void DfsParamInit(VSMP_ADAPTER *); // the state of the detectors; what is configured stays
void Dot11HCntDownTimeoutAction(VSMP_ADAPTER *);
void DfsSetCalibration(VSMP_ADAPTER *, u8 off);
void DFsSetFalseAlarmPrevent(VSMP_ADAPTER *, u8 on);
u8 WrapDfsByPassChannel(VSMP_ADAPTER *, const WDEV *, u8 channel); // 1: too narrow for the interface's bandwidth
u8 DfsSwitchCheck(VSMP_ADAPTER *, u8 channel);                     // 1: TX calibration may be bypassed

void DfsSetScanRunning(VSMP_ADAPTER *, u8 band, u8 running);
void WrapDfsRddReportHandle(VSMP_ADAPTER *, u8 detector);
bool handle_radar_heard_by_station(VSMP_ADAPTER *,
                                   u8 channel); // radar that a station reported. False: we don't send on that channel
void DfsCacEndHandle(VSMP_ADAPTER *, u8 event);
void ChannelSwitchingCountDownProc(VSMP_ADAPTER *); // at each beacon that announces a move. The last one ends it

// Once a second.
void DfsNonOccupancyCountDown(VSMP_ADAPTER *);
void DfsCheckRDDByTXTP(VSMP_ADAPTER *);          // detectors rest while the stations are busy
void DfsRetryAndCountDownSwitch(VSMP_ADAPTER *); // repeats what a full queue or the firmware refused

u8 WrapDfsRandomSelectChannel(VSMP_ADAPTER *, u8 no_radar); // 0: none without radar

int DfsRadarChannelCheck(VSMP_ADAPTER *); // TRUE: the operating channel may have radar
void DfsCacNormalStart(VSMP_ADAPTER *);
void WrapDfsRadarDetectStart(VSMP_ADAPTER *);
void WrapDfsRadarDetectStop(VSMP_ADAPTER *);
// True: the 5 GHz radio is tuned to the whole width that its interfaces want on this channel. A radio on 80+80 MHz does
// not cover 160 MHz, nor 80+80 MHz with another second segment.
bool is_tuned_to_full_bandwidth(VSMP_ADAPTER *, u8 channel);
// True: the detectors already listen on its channel for other interfaces, and with the width that the band will have
// with this one. It needs no check of its own.
bool is_covered_by_detectors(VSMP_ADAPTER *, const WDEV *);
// Detectors that run listen anew, on the channel and with the width that the radio has now. One in a test is left
// alone.
void restart_detectors(VSMP_ADAPTER *);
void DfsBFSoundingRecovery(VSMP_ADAPTER *);
// TRUE: radar has stopped the BSSs. Until they are back, unknown senders get no deauthentication.
int DfsIsClass2DeauthDisable(VSMP_ADAPTER *);

// The stop and start that follow radar; only for the thread of internal commands.
void DfsRestartAction(VSMP_ADAPTER *);
void restart_5g_band(VSMP_ADAPTER *, const char *caller); // stays down while no channel is left

// --- for the other files of this room -------------------------------------------------------------------------------
DFS_PARAMETERS *DfsGetSysParameters(VSMP_ADAPTER *); // as the band is now
// As the detectors listen. They follow the radio, which an interface that closes and a link that opens leave as it is.
DFS_PARAMETERS *DfsGetDetectorParameters(VSMP_ADAPTER *);
[[nodiscard]] int qlRddControl(VSMP_ADAPTER *, u8 control, u8 detector,
                               u8 input); // RDD_CTRL_*. 0, or the status of the failure
// Lets the band send data again after radar. Repeated each second until the firmware takes it.
void DfsEnableTx(VSMP_ADAPTER *, u8 band);
void DfsEnableTxAfterRestart(VSMP_ADAPTER *, const char *caller); // the same for the 5 GHz band, with its log line
u8 detector_of_5g(const VSMP_ADAPTER *);                          // the detector of the 5 GHz band
const CHANNEL_SWITCH_CFG &channel_cfg_of_5g_radio(const VSMP_ADAPTER *); // as it is tuned, whatever its BSSs are set to
u8 tuned_bandwidth(const CHANNEL_SWITCH_CFG &);                          // BW_*
// TRUE: the move that ends was caused by a detector test, and the band is back on its old channel.
int DfsDetRateModeCheck(VSMP_ADAPTER *, u8 mode);
