#include "ql_wifi/embedded/ap/ap_restart.h"

#include "ql_wifi/embedded/ap/ap.h"
#include "ql_wifi/embedded/ap/ap_mbss.h"
#include "ql_wifi/embedded/ap/channel/ap_scan.h"
#include "ql_wifi/embedded/ap/radar/ap_channel_switch.h"
#include "ql_wifi/embedded/ap/radar/ap_dfs.h"
#include "ql_wifi/embedded/common/channels/scan.h"
#include "ql_wifi/embedded/common/interfaces/wifi_sys.h"
#include "ql_wifi/embedded/common/start_stop/ser.h"
#include "ql_wifi/hw_ctrl/radio/wmode.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/os/linux/task.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/records/adapter.h"

void finish_announced_channel_switch(VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    if (is_about_to_switch_channel(pAd, wdev))
        Dot11HCntDownTimeoutAction(pAd);
}

// True: the band is off, or is switching its channel. Both end with a start of the band, which also applies all new
// settings.
static bool is_band_off_or_switching(const VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    const bool moves =
        is_5g_channel(wdev->channel) && pAd->CommonCfg.IEEE80211H && pAd->Dot11_H.RDMode == RD_SWITCHING_MODE;
    return moves || IsHcRadioCurStatOffByWdev(wdev);
}

// Ends a scan. If the radio has not returned to the operating channel, tunes it back, and gives the chip 10 ms to send
// the frames that wait for this channel: the caller is about to stop interfaces, which deletes the keys of their peers.
void end_scan_and_tune_back(VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    constexpr u32 time_to_send_ms = 10;
    wait_for_recovery_end(pAd); // a chip that recovers from an error sends no frames
    ApCancelScanAndWait(pAd, wdev);
    if (!pAd->LastSwitch[HcGetBandByWdev(wdev)].bScan || is_band_off_or_switching(pAd, wdev))
        return;
    return_to_operating_channel(pAd, HcGetBandByWdev(wdev));
    msleep(time_to_send_ms);
}

// Values of IsRestarting: whether the command queue or a user's command holds a RestartLock. A user's command is a
// private command, or opens or closes an interface. The kernel's network lock lets only one of them run at a time.
enum : u8 { NO_RESTART, RESTART_BY_QUEUE, RESTART_BY_COMMAND };

RestartLock::RestartLock(VSMP_ADAPTER *pAd)
    : whose(pAd->ApCfg.IsRestarting), mine(is_current(pAd->CmdQ.task) ? RESTART_BY_QUEUE : RESTART_BY_COMMAND)
{
    // The command queue also handles radar, which must not wait longer than 3 s.
    const u32 longest_ms = mine == RESTART_BY_QUEUE ? 3000 : 10'000;
    poll_until(longest_ms, [this] { return whose == NO_RESTART || whose == mine; });
    outermost = whose != mine;
    whose = mine;
}

RestartLock::~RestartLock()
{
    if (outermost && whose == mine)
        whose = NO_RESTART;
}

bool restart_band_of(VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    const RestartLock turn(pAd);
    const u8 rf = wmode_2_rfic(wdev->PhyMode);
    if (is_band_off_or_switching(pAd, wdev))
        return true;
    // Returns the radio to its operating channel if a scan has left it on another one. APStopByRf() does not do this
    // itself: it also runs after radar, when the operating channel is closed.
    end_scan_and_tune_back(pAd, wdev);
    APStopByRf(pAd, rf);
    APStartUpByRf(pAd, rf);
    finish_announced_channel_switch(pAd, wdev); // switches at once if radar was detected during the restart
    return are_bsses_accepted_by_fw(pAd, rf);
}

bool restart_bss(VSMP_ADAPTER *pAd, u32 idx)
{
    const RestartLock turn(pAd);
    WDEV *wdev = &pAd->ApCfg.MBSSID[idx].wdev;
    if (is_band_off_or_switching(pAd, wdev))
        return true;
    end_scan_and_tune_back(pAd, wdev);
    WifiSysApLinkDown(pAd, wdev);
    WifiSysClose(pAd, wdev);
    start_bss_on_running_card(pAd, idx);
    return check_wdev_accepted_by_fw(pAd, wdev) == STATUS_OK;
}
