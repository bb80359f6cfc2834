// What the chip layer calls of files that are still to come.
#pragma once

#include "ql_wifi/records/adapter.h"

// embedded/common/bcn.h
enum : u32 { BCN_REASON_STATE_CHANGE = 0, BCN_REASON_IE_CHANGE = 1, BCN_REASON_RENEW_ALL = 2, BCN_REASON_PERIODIC = 3 };
void UpdateBeaconHandler(VSMP_ADAPTER *, WDEV *, u32 reason);

// embedded/ap/ap_auto_channel.h
u8 QLAPAutoSelectChannel(VSMP_ADAPTER *, u32 algorithm, u8 is_5g);

// hw_ctrl/hdev_ctrl.h
u8 HcGetBandByWdev(const WDEV *);
u8 HcGetBandByChannel(VSMP_ADAPTER *, u8 channel);
u8 HcGetChannelByRf(VSMP_ADAPTER *, u8 rf_cap);
u8 HcGetPhyModeByRf(VSMP_ADAPTER *, u8 rf_cap);
u8 HcGetWmmIdx(VSMP_ADAPTER *, WDEV *);
u8 HcIsBfCapSupport(const WDEV *);
u8 HcIsRfSupport(VSMP_ADAPTER *, u8 rf_cap);
u8 IsHcRadioCurStatOffByChannel(VSMP_ADAPTER *, u8 channel);
int HcSuspendMSDUTxByChannel(VSMP_ADAPTER *, u8 channel);
int HcUpdateMSDUTxAllowByChannel(VSMP_ADAPTER *, u8 channel);
int HcUpdateRadio(VSMP_ADAPTER *, u8 bw, u8 central_channel, u8 central_channel2);
int HcUpdateExtCha(VSMP_ADAPTER *, u8 channel, u8 ext_cha);
int HcBbpSetBwByChannel(VSMP_ADAPTER *, u8 bw, u8 channel);

// hw_ctrl/hdev_resource.h
u8 HcGetMaxStaNum(VSMP_ADAPTER *);
u8 HcGetWcidLinkType(VSMP_ADAPTER *, u8 wcid);
int HcHwAcquireWcid(VSMP_ADAPTER *, u8 wcid);
int HcHwReleaseWcid(VSMP_ADAPTER *, u8 wcid);

// hw_ctrl/hw_ctrl.h
int HwCtrlSetFlag(VSMP_ADAPTER *, u32 flags);

// hw_ctrl/wlan_config.h
u8 wlan_operate_get_rts_pkt_thld(WDEV *);
u32 wlan_operate_get_rts_len_thld(WDEV *);

// embedded/common/wdev.h
u8 decide_phy_bw_by_channel(VSMP_ADAPTER *, u8 channel);

// embedded/common/mlme.h
void VSMPSetAGCInitValue(VSMP_ADAPTER *, u8 bw);

// embedded/common/vow.h
void vow_update_om_wmm(VSMP_ADAPTER *, WDEV *, const EDCA_SET *);

// embedded/ap/ap_repeater.h
void RepeaterCtrlInit(VSMP_ADAPTER *);
void RepeaterCtrlExit(VSMP_ADAPTER *);

// embedded/ap/ap_qload.h, ap_dfs.h
void QBSS_LoadStatusClear(VSMP_ADAPTER *, u8 channel);
u8 DfsSwitchCheck(VSMP_ADAPTER *, u8 channel);

// test_mode/ate.h
bool ate_running(const VSMP_ADAPTER *);
