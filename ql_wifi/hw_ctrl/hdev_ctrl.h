// The radio's bands and what is bound to them.
#pragma once

#include "ql_wifi/records/hdev.h"

struct WDEV;

// Band 0's.
u8 HcGetRadioChannel(VSMP_ADAPTER *);
u8 HcGetRadioPhyMode(VSMP_ADAPTER *);
AUTO_CH_CTRL *HcGetAutoChCtrl(VSMP_ADAPTER *);

int HcUpdateChannel(VSMP_ADAPTER *, u8 channel); // 0, or -1 when no band takes it

int HcCfgInit(VSMP_ADAPTER *); // 0, or -1 without memory
void HcCfgExit(VSMP_ADAPTER *);
int HcRadioInit(VSMP_ADAPTER *, u8 rf_ic_type, u8 dbdc_mode);
int HcAcquireRadioForWdev(VSMP_ADAPTER *, WDEV *);
u8 HcGetWmmIdx(VSMP_ADAPTER *, WDEV *);
u8 HcGetRadioRfIC(VSMP_ADAPTER *);
u8 HcIsRfRun(VSMP_ADAPTER *, u8 rf_cap);
u8 HcGetPhyModeByRf(VSMP_ADAPTER *, u8 rf_cap);
void RxTrackingInit(WDEV *);

// Looked up by an interface, by a channel, or by the bands of frequencies that are wanted (RF_CAP_*).
u8 HcGetBandByWdev(const WDEV *);
u8 HcGetBandByChannel(VSMP_ADAPTER *, u8 channel);
u8 HcGetChannelByRf(VSMP_ADAPTER *, u8 rf_cap); // 0: no such band
u8 HcGetBw(VSMP_ADAPTER *, WDEV *);             // BW_*
u8 HcIsBfCapSupport(const WDEV *);
u8 HcIsRfSupport(VSMP_ADAPTER *, u8 rf_cap);
u8 IsHcRadioCurStatOffByChannel(VSMP_ADAPTER *, u8 channel);

// What a channel switch changes in the band that serves the channel.
int HcSuspendMSDUTxByChannel(VSMP_ADAPTER *, u8 channel);
int HcUpdateMSDUTxAllowByChannel(VSMP_ADAPTER *, u8 channel);
int HcUpdateRadio(VSMP_ADAPTER *, u8 bw, u8 central_channel, u8 central_channel2);
int HcUpdateExtCha(VSMP_ADAPTER *, u8 channel, u8 ext_cha);
int HcBbpSetBwByChannel(VSMP_ADAPTER *, u8 bw, u8 channel);
