// The bands of a card: which interfaces use them, on which channel and width they are, and whether their radio is on.
#pragma once

#include "ql_wifi/records/hdev.h"

struct AUTO_CH_CTRL;
struct VSMP_ADAPTER;
struct WDEV;

Status HcCfgInit(VSMP_ADAPTER *); // fails if there is no memory
void HcCfgExit(VSMP_ADAPTER *);
// releases all interfaces from their bands, and resets the bands to their default channels
void HcRadioInit(VSMP_ADAPTER *, u8 rf_ic_type, u8 dbdc_mode);

// Binds an interface to a band. Returns false if it gets no band, for example because no band supports its PhyMode.
bool HcAcquireRadioForWdev(VSMP_ADAPTER *, WDEV *);
void HcReleaseRadioForWdev(VSMP_ADAPTER *, WDEV *);
bool HcIsRadioAcq(const WDEV *);
WDEV *first_open_bss(VSMP_ADAPTER *, u8 band); // the band's first BSS that is up, or null
// True: another interface of the same band is up, either a BSS or a client link.
bool HcBandHasOtherOpenWdev(VSMP_ADAPTER *, const WDEV *);

// These functions describe band 0, which may be on 2.4 or 5 GHz. Only the AUTO_CH_CTRL belongs to the whole card.
u8 HcGetRadioChannel(VSMP_ADAPTER *);
u8 HcGetRadioPhyMode(VSMP_ADAPTER *);
u8 HcGetRadioRfIC(VSMP_ADAPTER *); // RF_CAP_*
AUTO_CH_CTRL *HcGetAutoChCtrl(VSMP_ADAPTER *);
QLOAD_CTRL *HcGetQloadCtrl(VSMP_ADAPTER *);

// These functions describe the first band that supports one of the frequencies in rf_cap (RF_CAP_*). Only HcIsRfRun()
// checks all bands: it returns true if the PhyMode of a band includes one of these frequencies.
u8 HcGetChannelByRf(VSMP_ADAPTER *, u8 rf_cap); // 0: there is no such band
u8 HcGetCentralChByRf(VSMP_ADAPTER *, u8 rf_cap);
u8 HcGetPhyModeByRf(VSMP_ADAPTER *, u8 rf_cap);
s8 HcGetBwByRf(VSMP_ADAPTER *, u8 rf_cap); // BW_*, or -1
QLOAD_CTRL *HcGetQloadCtrlByRf(VSMP_ADAPTER *, u8 rf_cap);
bool HcIsRfSupport(VSMP_ADAPTER *, u8 rf_cap);
bool HcIsRfRun(VSMP_ADAPTER *, u8 rf_cap);

// These functions describe the band of an interface.
u8 HcGetBandByWdev(const WDEV *);         // if the interface is down: the band that supports its PhyMode
u8 HcGetBw(VSMP_ADAPTER *, const WDEV *); // BW_*; 255 if the interface has no band
// True: the firmware accepted the band's last channel switch; switches for scans don't count
bool HcIsBandTuned(const VSMP_ADAPTER *, const WDEV *);
bool HcIsBfCapSupport(const WDEV *);
u8 HcGetMgmtQueueIdx(VSMP_ADAPTER *, const WDEV *);
u8 HcGetBcnQueueIdx(VSMP_ADAPTER *, const WDEV *);
u8 HcGetTxRingIdx(VSMP_ADAPTER *, const WDEV *);
u8 HcGetWmmIdx(VSMP_ADAPTER *, const WDEV *);

u8 HcGetBandByChannel(VSMP_ADAPTER *, u8 channel);
u8 HcGetExtCha(VSMP_ADAPTER *, u8 channel);
u8 HcGetCentralChSide(VSMP_ADAPTER *, u8 channel);
u8 HcGetAmountOfBand(VSMP_ADAPTER *);

// These functions only read or store the driver's state of a radio or of green AP. They don't switch anything in the
// chip. HcIsRadioOff() also works for an interface that is down: it describes the band that supports its PhyMode.
bool HcIsRadioOff(VSMP_ADAPTER *, const WDEV *);
void HcSetRadioCurStatByChannel(VSMP_ADAPTER *, u8 channel, u8 state); // RADIO_STAT_*
void HcSetAllSupportedBandsRadioOff(VSMP_ADAPTER *);
void HcSetAllSupportedBandsRadioOn(VSMP_ADAPTER *);
bool IsHcRadioCurStatOffByWdev(const WDEV *);
bool IsHcRadioCurStatOffByChannel(VSMP_ADAPTER *, u8 channel);
bool IsHcAllSupportedBandsRadioOff(VSMP_ADAPTER *);
void HcSetGreenAPActiveByBand(VSMP_ADAPTER *, u8 band, u8 active);
bool IsHcGreenAPActiveByBand(VSMP_ADAPTER *, u8 band);
bool IsHcGreenAPActiveByWdev(const WDEV *);

// These functions change settings of a band, and most of them update its interfaces as well. If no band supports the
// mode or channel, they only log this. Functions of type bool then return false. HcUpdateChannel() also returns false
// if the channel does not fit the band's mode: the band then stores the channel, but its interfaces keep the old one.
bool HcUpdatePhyMode(VSMP_ADAPTER *, u8 phy_mode);
void HcSetPhyMode(VSMP_ADAPTER *, u8 phy_mode);
bool HcUpdateChannel(VSMP_ADAPTER *, u8 channel);
void HcUpdateRadio(VSMP_ADAPTER *, u8 bw, u8 central_channel, u8 central_channel2);
void HcUpdateExtCha(VSMP_ADAPTER *, u8 channel, u8 ext_cha);
// Sets the band's channel width to that of its widest interface. "own_bw", the width that the caller needs, is ignored.
void HcBbpSetBwByChannel(VSMP_ADAPTER *, u8 own_bw, u8 channel);
bool HcUpdateCsaCntByChannel(VSMP_ADAPTER *, u8 channel);
void HcSuspendMSDUTxByChannel(VSMP_ADAPTER *, u8 channel);
// resumes interfaces on this channel, and suspends the band's other interfaces
void HcUpdateMSDUTxAllowByChannel(VSMP_ADAPTER *, u8 channel);
// True: the interface's band may change to this width and extension channel. False: the band already has them, the
// change would give other interfaces a narrower channel, or the interface has no band.
bool hc_radio_acquire(const WDEV *, u8 bw, u8 ext_cha);

// Prints all bands, and the units of the chip that are assigned to them. The firmware reports these assignments. If it
// doesn't answer, they are missing, and the result is not STATUS_OK.
Status HcShowBandInfo(VSMP_ADAPTER *);
void HdevCfgShow(HDEV_CFG *);
