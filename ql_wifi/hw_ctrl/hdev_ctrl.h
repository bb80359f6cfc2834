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
