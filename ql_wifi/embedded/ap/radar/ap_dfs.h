// DFS: radar detection on 5 GHz, the channel availability check (CAC), and the restart of the band after radar. The
// handling of a radar report begins in WrapDfsRddReportHandle(). If a 5 GHz network stays silent, look at
// Dot11_H.RDMode and at DfsStopWifi, CacRefused and TxStartRefused.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WDEV;
struct DFS_PARAMETERS;
struct CHANNEL_SWITCH_CFG;

void DfsParamInit(VSMP_ADAPTER *); // resets the state of radar detection; settings are kept
void Dot11HCntDownTimeoutAction(VSMP_ADAPTER *);
void DfsSetCalibration(VSMP_ADAPTER *, u8 off);
void DFsSetFalseAlarmPrevent(VSMP_ADAPTER *, u8 on);
// True: the interface's configured bandwidth doesn't fit on the channel.
bool WrapDfsByPassChannel(VSMP_ADAPTER *, const WDEV *, u8 channel);
// True: the firmware has to skip the TX calibration when it tunes the radio to this channel.
bool DfsSwitchCheck(VSMP_ADAPTER *, u8 channel);

void DfsSetScanRunning(VSMP_ADAPTER *, u8 band, u8 running);
void WrapDfsRddReportHandle(VSMP_ADAPTER *, u8 detector);
// Handles radar that a station has reported. False: the radar detectors don't cover this channel, and nothing was done.
bool handle_radar_reported_by_station(VSMP_ADAPTER *, u8 channel);
void DfsCacEndHandle(VSMP_ADAPTER *, u8 event);
// Advances the countdown of an announced channel switch, and ends the switch after CSPeriod calls. Called for each
// beacon, once a second, and when the firmware reports the end of its own countdown.
void ChannelSwitchingCountDownProc(VSMP_ADAPTER *);

// DfsNonOccupancyCountDown, DfsCheckRDDByTXTP and DfsRetryAndCountDownSwitch are called once a second.
void DfsNonOccupancyCountDown(VSMP_ADAPTER *);
void DfsCheckRDDByTXTP(VSMP_ADAPTER *); // suspends the radar detectors while a station receives more than 600 Mbit/s
// Repeats failed restarts of the band and refused firmware commands. Advances an announced channel switch.
void DfsRetryAndCountDownSwitch(VSMP_ADAPTER *);

// Returns a random 5 GHz channel. With "no_radar", considers only channels that need no CAC, and returns 0 if none is
// usable.
u8 WrapDfsRandomSelectChannel(VSMP_ADAPTER *, u8 no_radar);

bool DfsRadarChannelCheck(VSMP_ADAPTER *); // True: radar detection is enabled, and the band's channel needs it
void DfsCacNormalStart(VSMP_ADAPTER *);
void WrapDfsRadarDetectStart(VSMP_ADAPTER *);
void WrapDfsRadarDetectStop(VSMP_ADAPTER *);
// True: the 5 GHz radio is tuned to the whole width for which its interfaces are configured on this channel. A radio on
// 80+80 MHz does not cover 160 MHz, nor 80+80 MHz with another second segment.
bool is_tuned_to_full_bandwidth(VSMP_ADAPTER *, u8 channel);
// True: the 5 GHz radio is already tuned to this interface's channel for another open interface, and is wide enough for
// both.
bool is_tuned_for_other_wdev(VSMP_ADAPTER *, const WDEV *);
// True: the interface needs no CAC, because the detectors already run on its channel for another interface, and cover
// its width.
bool is_covered_by_detectors(VSMP_ADAPTER *, const WDEV *);
// Restarts running detectors on the radio's current channel and width. Does nothing during a detector test or a pulse
// measurement.
void restart_detectors(VSMP_ADAPTER *);
void DfsBFSoundingRecovery(VSMP_ADAPTER *);
// True: radar was detected, and the 5 GHz band has not restarted since. Until then, its BSSs send no deauthentication
// to devices that are not authenticated.
bool DfsIsClass2DeauthDisable(VSMP_ADAPTER *);

// Restarts the band after radar. Called only by the command thread.
void restart_5g_band_after_radar(VSMP_ADAPTER *);
// Stops and starts the 5 GHz band. The band stays down while radar has closed all its channels.
void restart_5g_band(VSMP_ADAPTER *, const char *caller);

// --- parameters and commands for radar detection --------------------------------------------------------------------
// Updates DfsParameter to the band's current settings, and returns it.
DFS_PARAMETERS *DfsGetSysParameters(VSMP_ADAPTER *);
// Updates DfsParameter like DfsGetSysParameters(), but takes channel and width from the radio, since the detectors
// listen there. The band's settings may differ after an interface has closed, or a client link has opened.
DFS_PARAMETERS *update_detector_parameters(VSMP_ADAPTER *);
// Sends a command to a radar detector. control: RDD_CTRL_*.
Status qlRddControl(VSMP_ADAPTER *, u8 control, u8 detector, u8 input);
// Allows the band to send data again after radar. If the firmware refuses, or if the band has to restart first, the
// command is sent later: the driver tries again each second.
void DfsEnableTx(VSMP_ADAPTER *, u8 band);
void DfsEnableTxAfterRestart(VSMP_ADAPTER *, const char *caller); // calls DfsEnableTx() for the 5 GHz band
u8 band_of_5g_radio(const VSMP_ADAPTER *);    // returns the index of the 5 GHz band, and of its radar detector
bool is_5g_radio_tuned(const VSMP_ADAPTER *); // False: the firmware has refused the channel
// True: DFS is enabled, and the channel to which the 5 GHz radio is tuned needs radar detection, at least in a part of
// its width. After a refused channel switch, this is still the old channel.
bool is_5g_radio_on_radar_channel(const VSMP_ADAPTER *);
// Returns the channel and width to which the 5 GHz radio is tuned. The settings of its BSSs may differ.
const CHANNEL_SWITCH_CFG &channel_cfg_of_5g_radio(const VSMP_ADAPTER *);
u8 tuned_bandwidth(const CHANNEL_SWITCH_CFG &); // returns BW_*
// During a detector test, cancels the channel switch that a radar report has caused: the band gets its old channel
// back, and its RDMode becomes "mode". False: no test runs, and nothing was done.
bool DfsDetRateModeCheck(VSMP_ADAPTER *, u8 mode);
