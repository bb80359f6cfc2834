// The radio's bands: which interface runs on which, on what channel, and whether it is on.
#pragma once

#include "ql_wifi/records/hdev.h"

struct AUTO_CH_CTRL;
struct VSMP_ADAPTER;
struct WDEV;

int HcCfgInit(VSMP_ADAPTER *); // 0, or -1 without memory
void HcCfgExit(VSMP_ADAPTER *);
int HcRadioInit(VSMP_ADAPTER *, u8 rf_ic_type, u8 dbdc_mode); // releases all interfaces

int HcAcquireRadioForWdev(VSMP_ADAPTER *, WDEV *); // 0, or 1 when no band serves its modes
int HcReleaseRadioForWdev(VSMP_ADAPTER *, WDEV *);
int HcIsRadioAcq(const WDEV *);
WDEV *first_open_bss(VSMP_ADAPTER *, u8 band); // null: there is none
bool HcBandHasOtherOpenWdev(VSMP_ADAPTER *,
                            const WDEV *); // true: its radio also serves other interfaces, BSSs or client links

// Of band 0, on 2.4 or 5 GHz.
u8 HcGetRadioChannel(VSMP_ADAPTER *);
u8 HcGetRadioPhyMode(VSMP_ADAPTER *);
u8 HcGetRadioRfIC(VSMP_ADAPTER *); // RF_CAP_*
AUTO_CH_CTRL *HcGetAutoChCtrl(VSMP_ADAPTER *);
QLOAD_CTRL *HcGetQloadCtrl(VSMP_ADAPTER *);

// Of the first band that serves one of these frequencies (RF_CAP_*).
u8 HcGetChannelByRf(VSMP_ADAPTER *, u8 rf_cap); // 0: none
u8 HcGetCentralChByRf(VSMP_ADAPTER *, u8 rf_cap);
u8 HcGetPhyModeByRf(VSMP_ADAPTER *, u8 rf_cap);
s8 HcGetBwByRf(VSMP_ADAPTER *, u8 rf_cap); // BW_*, or -1
QLOAD_CTRL *HcGetQloadCtrlByRf(VSMP_ADAPTER *, u8 rf_cap);
int HcIsRfSupport(VSMP_ADAPTER *, u8 rf_cap);
int HcIsRfRun(VSMP_ADAPTER *, u8 rf_cap);

// Of the interface's band.
u8 HcGetBandByWdev(const WDEV *);                      // also while it is closed: the one that serves its modes
u8 HcGetBw(VSMP_ADAPTER *, const WDEV *);              // BW_*, or 255
int HcIsBandTuned(const VSMP_ADAPTER *, const WDEV *); // FALSE: its radio did not take the last channel or width
int HcIsBfCapSupport(const WDEV *);
u8 HcGetMgmtQueueIdx(VSMP_ADAPTER *, const WDEV *);
u8 HcGetBcnQueueIdx(VSMP_ADAPTER *, const WDEV *);
u8 HcGetTxRingIdx(VSMP_ADAPTER *, const WDEV *);
u8 HcGetWmmIdx(VSMP_ADAPTER *, const WDEV *);

u8 HcGetBandByChannel(VSMP_ADAPTER *, u8 channel);
u8 HcGetExtCha(VSMP_ADAPTER *, u8 channel);
u8 HcGetTunedExtCha(VSMP_ADAPTER *, u8 channel);
u8 HcGetAmountOfBand(VSMP_ADAPTER *);

// These only note the state. The caller switches the chip's radio.
// TRUE: the band that serves the interface is off. Also for a closed interface.
int HcIsRadioOff(VSMP_ADAPTER *, const WDEV *);
void HcSetRadioCurStatByChannel(VSMP_ADAPTER *, u8 channel, u8 state); // RADIO_STAT_*
void HcSetAllSupportedBandsRadioOff(VSMP_ADAPTER *);
void HcSetAllSupportedBandsRadioOn(VSMP_ADAPTER *);
int IsHcRadioCurStatOffByWdev(const WDEV *);
int IsHcRadioCurStatOffByChannel(VSMP_ADAPTER *, u8 channel);
int IsHcAllSupportedBandsRadioOff(VSMP_ADAPTER *);
void HcSetGreenAPActiveByBand(VSMP_ADAPTER *, u8 band, u8 active);
u8 IsHcGreenAPActiveByBand(VSMP_ADAPTER *, u8 band);
u8 IsHcGreenAPActiveByWdev(const WDEV *);

// Settings of a band, which all its interfaces take over. 0, or -1 when no band serves the mode or channel.
int HcUpdatePhyMode(VSMP_ADAPTER *, u8 phy_mode);
int HcSetPhyMode(VSMP_ADAPTER *, u8 phy_mode);
int HcUpdateChannel(VSMP_ADAPTER *, u8 channel);
int HcUpdateRadio(VSMP_ADAPTER *, u8 bw, u8 central_channel, u8 central_channel2);
int HcUpdateExtCha(VSMP_ADAPTER *, u8 channel, u8 ext_cha);
// Tunes the band to the width that all its interfaces together need. "own_bw", the caller's own need, is ignored.
int HcBbpSetBwByChannel(VSMP_ADAPTER *, u8 own_bw, u8 channel);
int HcUpdateCsaCntByChannel(VSMP_ADAPTER *, u8 channel);
int HcSuspendMSDUTxByChannel(VSMP_ADAPTER *, u8 channel);
int HcUpdateMSDUTxAllowByChannel(VSMP_ADAPTER *, u8 channel); // only interfaces on that channel may send
// 0: the band has another width or extension channel than these, and may change to them. -1: there is no need, or the
// band would get narrower for other interfaces.
int hc_radio_acquire(const WDEV *, u8 bw, u8 ext_cha);

int HcShowBandInfo(VSMP_ADAPTER *); // STATUS_OK, or without what the firmware knows
void HdevCfgShow(HDEV_CFG *);
