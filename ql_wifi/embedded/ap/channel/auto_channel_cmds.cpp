// Private commands for automatic channel selection, partial scans, and 20/40 MHz coexistence.
#include "ql_wifi/embedded/ap/ap_radio.h"
#include "ql_wifi/embedded/ap/ap_restart.h"
#include "ql_wifi/embedded/ap/channel/ap_auto_channel.h"
#include "ql_wifi/embedded/ap/channel/ap_coexist.h"
#include "ql_wifi/embedded/ap/channel/ap_scan.h"
#include "ql_wifi/embedded/common/channels/scan.h"
#include "ql_wifi/embedded/common/commands/request_target.h"
#include "ql_wifi/embedded/common/modes/phy_mode.h"
#include "ql_wifi/embedded/common/profile/profile_keys.h"
#include "ql_wifi/hw_ctrl/radio/wmode.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/private_commands.h"

#include <utility>

static bool start_selection_by_busy_time(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    finish_announced_channel_switch(pAd, wdev); // otherwise the switch would stay announced during the whole scan
    return AutoChSelScanStart(pAd, wdev);
}

// Starts an automatic channel selection for the interface's band. Does nothing if the interface is a client link and
// the algorithm is 3 (by busy time).
static bool start_channel_selection(VSMP_ADAPTER *pAd, u32 algorithm)
{
    const APCLI_ENTRY *link = link_of_request(pAd);
    WDEV *wdev = link ? first_open_bss(pAd, HcGetBandByWdev(&link->wdev)) : wdev_of_request(pAd);
    if (algorithm == CHOOSE_BY_BUSY_TIME)
        return link || !wdev || start_selection_by_busy_time(pAd, wdev);
    if (link && !wdev)
        return false;
    // The scan's probe requests contain the algorithm's number as SSID.
    const SURVEY_SSID ssid{.Length = 1, .Ssid = {char('0' + algorithm)}};
    return ApSiteSurvey_by_wdev(pAd, &ssid, SCAN_ACTIVE, TRUE, wdev ? wdev : &pAd->ApCfg.MBSSID[0].wdev);
}

static bool Set_AutoChannelSel_Proc(VSMP_ADAPTER *pAd, char *value)
{
    if (!value || value[0] < '1' || value[0] > '3' || value[1]) {
        LOG(LOG_CFG, LOG_ERROR, "Set_AutoChannelSel_Proc Alg isn't defined\n");
        return false;
    }
    const u32 algorithm = u32(value[0] - '0'), before = std::exchange(pAd->ApCfg.AutoChannelAlg, algorithm);
    LOG(LOG_CFG, LOG_OFF, "\33[42m%s: Alg = %d \33[m\n", __func__, algorithm);
    if (start_channel_selection(pAd, algorithm))
        return true;
    pAd->ApCfg.AutoChannelAlg = before; // a running selection keeps its algorithm
    return false;
}

static bool Set_AutoChannelSelCheckTime_Proc(VSMP_ADAPTER *pAd, char *value)
{
    const MBSS_ENTRY *bss = bss_of_request(pAd);
    if (!bss) {
        LOG(LOG_CFG, LOG_ERROR, "\33[41m%s(): Not support current interface type = %u!!\33[m\n", __func__,
            pAd->OS_Handle->ioctl_if_type);
        return true;
    }
    const u8 hours = u8(os_str_tol(value, nullptr, 10)), band = HcGetBandByWdev(&bss->wdev);
    pAd->ApCfg.ACSCheckTime[band] = hours * 3600u;
    pAd->ApCfg.ACSCheckCount[band] = 0;
    LOG(LOG_CFG, LOG_OFF, "\33[42m%s(): ACSCheckTime[%d]=%u seconds(%u hours)\33[m\n", __func__, band,
        pAd->ApCfg.ACSCheckTime[band], hours);
    return true;
}

static bool Set_PartialScan_Proc(VSMP_ADAPTER *pAd, char *value)
{
    WDEV *wdev = wdev_of_request(pAd);
    if (!wdev || ate_running(pAd)) // a factory test allows no scan
        return false;
    PARTIAL_SCAN &partial = pAd->ScanCtrl.PartialScan;
    const bool wanted = u8(os_str_tol(value, nullptr, 10)) != 0;
    const bool others_scan = !partial.bScanning && ScanRunning(pAd);
    // A partial scan would never end on an interface that is closed, or whose radio is off.
    if (wanted && (others_scan || IsHcRadioCurStatOffByWdev(wdev)))
        return false;
    if (is_other_partial_scan_running(pAd, wdev)) // the partial scan of another interface continues
        return !wanted;
    partial.bScanning = wanted;
    if (wanted)
        partial.pwdev = wdev;
    LOG(LOG_CFG, LOG_TRACE, "%s(): bScanning = %u \n", __func__, partial.bScanning);
    return true;
}

static bool Set_OBSSScanParam_Proc(VSMP_ADAPTER *pAd, char *value)
{
    char none[1] = {};
    set_obss_scan_params(&pAd->CommonCfg, split_values(value ? value : none, "-"),
                         "Wrong OBSSScanParamtetrs format in ioctl cmd!!!!! Use default value\n");
    return true;
}

static bool Set_AP2040ReScan_Proc(VSMP_ADAPTER *pAd, char *)
{
    MBSS_ENTRY *bss = bss_of_request(pAd);
    if (!bss || ate_running(pAd)) // a factory test has set the channel itself
        return false;
    WDEV *wdev = &bss->wdev;
    finish_announced_channel_switch(pAd, wdev);
    const u8 ht_bw = wlan_operate_get_ht_bw(wdev), ext_cha = wlan_operate_get_ext_cha(wdev);
    const u8 old_fallback = pAd->CoexFallbackTo20, old_requests = pAd->BSSCoexist2040;
    pAd->CoexScanChannel = 0;
    APOverlappingBSSScan(pAd, wdev);
    SetCommonHtVht(pAd, wdev);
    // Tunes the radio only on 2.4 GHz: on 5 GHz, the width could grow without a CAC.
    if (wmode_2_rfic(wdev->PhyMode) & RF_CAP_2G && HcIsRfRun(pAd, RF_CAP_2G))
        ap_phy_rrm_init_byRf(pAd, RF_CAP_2G);
    LOG(LOG_CFG, LOG_TRACE, "Set_AP2040ReScan_Proc() Trigger AP ReScan !!!\n");
    if (IsHcRadioCurStatOffByWdev(wdev) || HcIsBandTuned(pAd, wdev))
        return true;
    wlan_operate_set_ht_bw(wdev, ht_bw); // the radio has kept its old width: restores the old settings
    wlan_operate_set_ext_cha(wdev, ext_cha);
    pAd->CoexFallbackTo20 = old_fallback;
    // Removes a new request for 20 MHz, which would narrow the BSSs at the next DTIM beacon.
    if (!(old_requests & COEX_20M_REQUEST))
        pAd->BSSCoexist2040 &= u8(~COEX_20M_REQUEST);
    SetCommonHtVht(pAd, wdev);
    return false;
}

static constexpr PRIV_CMD_ENTRY kSet[] = {
    {"AutoChannelSel", Set_AutoChannelSel_Proc}, {"ACSCheckTime", Set_AutoChannelSelCheckTime_Proc},
    {"PartialScan", Set_PartialScan_Proc},       {"OBSSScanParam", Set_OBSSScanParam_Proc},
    {"AP2040Rescan", Set_AP2040ReScan_Proc},
};
const COMMAND_FILE auto_channel_cmds{.set = kSet};
