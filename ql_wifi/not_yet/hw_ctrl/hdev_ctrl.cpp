/*
 * Describes a single 2.4 GHz radio on band 0 and channel 1, whatever device or channel is asked
 * about. Requests to change channel, bandwidth or radio state return 0 and store nothing, so the
 * getters keep their answers.
 */
#include "ql_wifi/hw_ctrl/hdev_ctrl.h"

#include "ql_wifi/records/wdev.h"

u8 HcGetRadioChannel(VSMP_ADAPTER *) { return 1; }
u8 HcGetRadioPhyMode(VSMP_ADAPTER *) { return WMODE_2G; }
int HcUpdateChannel(VSMP_ADAPTER *, u8) { return 0; }

AUTO_CH_CTRL *HcGetAutoChCtrl(VSMP_ADAPTER *)
{
    // One object serves all adapters and lives until the program ends, so callers share its
    // contents and must not free it.
    static AUTO_CH_CTRL first_band;
    return &first_band;
}

int HcCfgInit(VSMP_ADAPTER *) { return 0; }
void HcCfgExit(VSMP_ADAPTER *) {}
int HcRadioInit(VSMP_ADAPTER *, u8, u8) { return 0; }
int HcAcquireRadioForWdev(VSMP_ADAPTER *, WDEV *) { return 0; }
u8 HcGetWmmIdx(VSMP_ADAPTER *, WDEV *) { return 0; }
u8 HcGetRadioRfIC(VSMP_ADAPTER *) { return RF_CAP_2G; }
// Agrees with HcGetRadioRfIC: RF_CAP_2G gives 1, any other value 0.
u8 HcIsRfRun(VSMP_ADAPTER *, u8 rf_cap) { return rf_cap == RF_CAP_2G; }
u8 HcGetPhyModeByRf(VSMP_ADAPTER *, u8) { return WMODE_2G; }
void RxTrackingInit(WDEV *) {}

u8 HcGetBandByWdev(const WDEV *) { return 0; }
u8 HcGetBandByChannel(VSMP_ADAPTER *, u8) { return 0; }
u8 HcGetChannelByRf(VSMP_ADAPTER *, u8) { return 1; }
u8 HcGetBw(VSMP_ADAPTER *, WDEV *) { return 0; }
u8 HcIsBfCapSupport(const WDEV *) { return FALSE; }
// Support is wider than HcIsRfRun: any band counts as supported, even one that is not running.
u8 HcIsRfSupport(VSMP_ADAPTER *, u8) { return TRUE; }
u8 IsHcRadioCurStatOffByChannel(VSMP_ADAPTER *, u8) { return FALSE; }
int HcSuspendMSDUTxByChannel(VSMP_ADAPTER *, u8) { return 0; }
int HcUpdateMSDUTxAllowByChannel(VSMP_ADAPTER *, u8) { return 0; }
int HcUpdateRadio(VSMP_ADAPTER *, u8, u8, u8) { return 0; }
int HcUpdateExtCha(VSMP_ADAPTER *, u8, u8) { return 0; }
int HcBbpSetBwByChannel(VSMP_ADAPTER *, u8, u8) { return 0; }
