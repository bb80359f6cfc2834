#include "ql_wifi/embedded/ap/ap.h"

#include "ql_wifi/embedded/ap/ap_radio.h"
#include "ql_wifi/embedded/ap/channel/ap_auto_channel.h"
#include "ql_wifi/embedded/ap/channel/ap_qload.h"
#include "ql_wifi/embedded/ap/channel/ap_zero_wait.h"
#include "ql_wifi/embedded/ap/channel/off_channel_rx_path.h"
#include "ql_wifi/embedded/ap/radar/ap_channel_switch.h"
#include "ql_wifi/embedded/ap/radar/ap_dfs.h"
#include "ql_wifi/embedded/ap/radar/dfs_choice.h"
#include "ql_wifi/embedded/ap/stations/ap_counter_measure.h"
#include "ql_wifi/embedded/common/address_translation/cmm_mat.h"
#include "ql_wifi/embedded/common/channels/channel.h"
#include "ql_wifi/embedded/common/interfaces/wifi_sys.h"
#include "ql_wifi/embedded/common/multicast/igmp_snoop.h"
#include "ql_wifi/embedded/common/start_stop/bringup.h"
#include "ql_wifi/embedded/common/tasks/mlme_periodic.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/mcu/fw_debugger.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/os/linux/timer.h"
#include "ql_wifi/txbf/mura.h"

// --- bands and their channels ---------------------------------------------------------------------------------------
// Returns the PhyMode of the first BSS that has at least one of the modes "with", and none of the modes "without". If
// "with" is 0, only the second condition counts. Returns 0 if no BSS fits.
static u8 first_bss_phy_mode(VSMP_ADAPTER *pAd, u8 with, u8 without)
{
    for (const MBSS_ENTRY &mbss : bss_list(pAd))
        if ((!with || mbss.wdev.PhyMode & with) && !(mbss.wdev.PhyMode & without))
            return mbss.wdev.PhyMode;
    return 0;
}

static void set_band_modes(VSMP_ADAPTER *pAd)
{
    if (!pAd->CommonCfg.dbdc_mode) {
        HcSetPhyMode(pAd, pAd->ApCfg.MBSSID[0].wdev.PhyMode);
        return;
    }
    HcSetPhyMode(pAd, first_bss_phy_mode(pAd, 0, WMODE_5G));
    HcSetPhyMode(pAd, first_bss_phy_mode(pAd, WMODE_5G, WMODE_2G));
}

static void select_and_set_channel(VSMP_ADAPTER *pAd, u8 is_5g)
{
    const u8 channel = APAutoSelectChannel(pAd, pAd->ApCfg.AutoChannelAlg, is_5g);
    LOG(LOG_SEC, LOG_TRACE,
        is_5g ? "%s : Auto channel selection for 5G channel = %d\n"
              : "%s : Auto channel selection for 2G channel =%d\n",
        "ApAutoChannelAtBootUp", channel);
    AutoChSelUpdateChannel(pAd, channel, is_5g);
    HcUpdateChannel(pAd, channel);
}

// Selects a channel for each band that has a BSS without a configured channel.
static void select_and_set_auto_channels(VSMP_ADAPTER *pAd)
{
    bool done[2]{};
    for (const MBSS_ENTRY &mbss : bss_list(pAd)) {
        if (!(pAd->ApCfg.AutoChannelMask >> (&mbss - pAd->ApCfg.MBSSID) & 1))
            continue;
        // A BSS with modes of both bands selects the 2.4 GHz channel or, if that is done already, the 5 GHz channel.
        for (u8 is_5g = FALSE; is_5g <= TRUE; is_5g++) {
            if (done[is_5g] || !(mbss.wdev.PhyMode & (is_5g ? WMODE_5G : WMODE_2G)))
                continue;
            select_and_set_channel(pAd, is_5g);
            done[is_5g] = true;
            break;
        }
        if (pAd->CommonCfg.dbdc_mode ? done[0] && done[1] : done[0] || done[1])
            break;
    }
}

static void ApAutoChannelAtBootUp(VSMP_ADAPTER *pAd)
{
    AP_CFG &ap = pAd->ApCfg;
    LOG(LOG_SEC, LOG_OFF, "%s----------------->\n", __func__);
    LOG(LOG_SEC, LOG_OFF, "%s: AutoChannelBootup = %d, AutoChannelFlag = %d\n", __func__, ap.AutoChannelAtBootup,
        ap.AutoChannelMask);
    if (ap.AutoChannelAtBootup && ap.AutoChannelMask) {
        VSMPEnableRxTx(pAd);
        select_and_set_auto_channels(pAd);
        ap.AutoChannelAtBootup = FALSE;
        ap.AutoChannelMask = 0;
    }
    LOG(LOG_SEC, LOG_OFF, "%s<-----------------\n", __func__);
}

// --- zero wait: the CAC runs on the second receive path, and the BSSs use another channel meanwhile -----------------
static void update_off_channel_and_zero_wait_support(VSMP_ADAPTER *pAd)
{
    BGND_SCAN_CTRL &scan = pAd->BgndScanCtrl;
    scan.BgndScanSupport = can_receive_off_channel(pAd);
    if (!scan.BgndScanSupport)
        pAd->DfsParameter.DfsZeroWaitSupport = FALSE;
}

static void leave_dfs_channel_for_zero_wait(VSMP_ADAPTER *pAd, u8 channel)
{
    constexpr u32 by_busy_time = 3;
    BGND_SCAN_CTRL &scan = pAd->BgndScanCtrl;
    LOG(LOG_OS, LOG_ERROR, "Channel %d is a DFS channel. Trigger Auto Channel selection!\n", channel);
    scan.ZeroWaitCh = channel;
    scan.SelectsForZeroWait = TRUE;
    u8 meanwhile = APAutoSelectChannel(pAd, by_busy_time, TRUE);
    scan.SelectsForZeroWait = FALSE;
    if (!meanwhile || RadarChannelCheck(pAd, meanwhile))
        meanwhile = WrapDfsRandomSelectChannel(pAd, TRUE);
    // no channel is usable without a CAC: the BSSs stay on their channel, and are silent until its CAC ends
    if (!meanwhile) {
        scan.ZeroWaitCh = pAd->DfsParameter.DfsZeroWaitSupport = 0;
        return;
    }
    LOG(LOG_OS, LOG_ERROR, "Get a new Channel %d for DFS zero wait (temporary) using!\n", meanwhile);
    if (!HcUpdateChannel(pAd, meanwhile))
        LOG(LOG_SEC, LOG_ERROR, "%s(): Update Channel %d faild, not support this RF\n", "APOneShotSettingInitialize",
            meanwhile);
    pAd->DfsParameter.ZeroWaitState = INIT_CAC;
}

static void init_zero_wait(VSMP_ADAPTER *pAd)
{
    const u8 supported = pAd->DfsParameter.DfsZeroWaitSupport, channel = HcGetChannelByRf(pAd, RF_CAP_5G);
    LOG(LOG_OS, LOG_ERROR, "Current Channel is %d. DfsZeroWaitSupport=%d\n", channel, supported);
    if (channel && supported && pAd->BgndScanCtrl.BgndScanSupport && RadarChannelCheck(pAd, channel))
        leave_dfs_channel_for_zero_wait(pAd, channel);
    else if (supported)
        clear_zero_wait_request(pAd);
}

// --- start of the access point --------------------------------------------------------------------------------------
static void APOneShotSettingInitialize(VSMP_ADAPTER *pAd)
{
    WDEV *wdev = &pAd->ApCfg.MBSSID[0].wdev;
    set_band_modes(pAd);
    LOG(LOG_SEC, LOG_TRACE, "---> APOneShotSettingInitialize\n");
    VSMPInitTimer(pAd, &pAd->ApCfg.CMTimer, vsmp_timer_callback<CMTimerExec>, pAd, FALSE);
    MulticastFilterTableInit(pAd);
    BuildChannelList(pAd);
    WifiSysOpen(pAd, wdev);
    ApAutoChannelAtBootUp(pAd);
    leave_channel_in_non_occupancy(pAd);
    update_off_channel_and_zero_wait_support(pAd);
    init_zero_wait(pAd);
    pAd->DfsParameter.MbssOpening = FALSE;
    ap_rf_channel_check(pAd, RF_CAP_2G);
    ap_rf_channel_check(pAd, RF_CAP_5G);
    VSMP_11N_D3_TimerInit(pAd);
    QBSS_LoadInit(pAd);
    MATEngineInit(pAd);
    LOG(LOG_SEC, LOG_TRACE, "<--- APOneShotSettingInitialize\n");
}

void vsmp_ap_init(VSMP_ADAPTER *pAd)
{
    const u8 *addr = pAd->CurrentAddress;
    for (MBSS_ENTRY &mbss : bss_list(pAd))
        mbss.WscControl.WscRxBufLen = mbss.WscControl.WscTxBufLen = 0;
    APOneShotSettingInitialize(pAd);
    LOG(LOG_SEC, LOG_TRACE, "apstart up %pM\n", addr);
    APStartUpForMain(pAd);
    ignore_failure(MlmeRadioOn(pAd, &pAd->ApCfg.MBSSID[0].wdev)); // MlmeRadioOn() tries twice, and logs a failure
    VsmpOSNetDevAddrSet(pAd, pAd->net_dev, addr);
    if (pAd->chipCap.hif_type == HIF_QL) {
        enable_interrupts(pAd);
        VSMPEnableRxTx(pAd);
        flags_set(&pAd->Flags, fVSMP_ADAPTER_START_UP);
    }
    SetMuraPlatformTypeProc(pAd);
    fdb_enable(pAd);
}

void vsmp_ap_exit(VSMP_ADAPTER *pAd)
{
    VSMPReleaseTimer(&pAd->ApCfg.CMTimer, nullptr);
    VSMP_11N_D3_TimerRelease(pAd);
    MultiCastFilterTableReset(pAd);
}
