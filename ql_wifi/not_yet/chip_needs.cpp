#include "ql_wifi/not_yet/chip_needs.h"

void UpdateBeaconHandler(VSMP_ADAPTER *, WDEV *, u32) {}
u8 QLAPAutoSelectChannel(VSMP_ADAPTER *pAd, u32, u8) { return pAd->ChannelList[0].Channel; }
u8 HcGetBandByWdev(const WDEV *) { return 0; }
u8 HcGetBandByChannel(VSMP_ADAPTER *, u8) { return 0; }
u8 HcGetChannelByRf(VSMP_ADAPTER *, u8) { return 0; }
u8 HcGetPhyModeByRf(VSMP_ADAPTER *, u8) { return 0; }
u8 HcGetWmmIdx(VSMP_ADAPTER *, WDEV *) { return 0; }
u8 HcIsBfCapSupport(const WDEV *) { return 0; }
u8 HcIsRfSupport(VSMP_ADAPTER *, u8) { return 0; }
u8 IsHcRadioCurStatOffByChannel(VSMP_ADAPTER *, u8) { return 0; }
int HcSuspendMSDUTxByChannel(VSMP_ADAPTER *, u8) { return 0; }
int HcUpdateMSDUTxAllowByChannel(VSMP_ADAPTER *, u8) { return 0; }
int HcUpdateRadio(VSMP_ADAPTER *, u8, u8, u8) { return 0; }
int HcUpdateExtCha(VSMP_ADAPTER *, u8, u8) { return 0; }
int HcBbpSetBwByChannel(VSMP_ADAPTER *, u8, u8) { return 0; }
u8 HcGetMaxStaNum(VSMP_ADAPTER *) { return HDEV_DEFAULT_MAX_STA_NUM; }
u8 HcGetWcidLinkType(VSMP_ADAPTER *, u8) { return 0; }
int HcHwAcquireWcid(VSMP_ADAPTER *, u8) { return 0; }
int HcHwReleaseWcid(VSMP_ADAPTER *, u8) { return 0; }
int HwCtrlSetFlag(VSMP_ADAPTER *, u32) { return 0; }
u8 wlan_operate_get_rts_pkt_thld(WDEV *) { return 0; }
u32 wlan_operate_get_rts_len_thld(WDEV *) { return 0; }
u8 decide_phy_bw_by_channel(VSMP_ADAPTER *, u8) { return 0; }
void VSMPSetAGCInitValue(VSMP_ADAPTER *, u8) {}
void vow_update_om_wmm(VSMP_ADAPTER *, WDEV *, const EDCA_SET *) {}
void RepeaterCtrlInit(VSMP_ADAPTER *) {}
void RepeaterCtrlExit(VSMP_ADAPTER *) {}
void QBSS_LoadStatusClear(VSMP_ADAPTER *, u8) {}
u8 DfsSwitchCheck(VSMP_ADAPTER *, u8) { return 0; }
bool ate_running(const VSMP_ADAPTER *) { return false; }
