#include "ql_wifi/embedded/ap/ap_restart.h"

#include "ql_wifi/embedded/ap/ap.h"
#include "ql_wifi/embedded/ap/ap_mbss.h"
#include "ql_wifi/embedded/ap/channel/ap_scan.h"
#include "ql_wifi/embedded/ap/radar/ap_channel_switch.h"
#include "ql_wifi/embedded/ap/radar/ap_dfs.h"
#include "ql_wifi/embedded/common/channels/scan.h"
#include "ql_wifi/embedded/common/modes/wmode.h"
#include "ql_wifi/hw_ctrl/access/ser.h"
#include "ql_wifi/hw_ctrl/links/wifi_sys.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/os/linux/task.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/records/adapter.h"

void end_announced_move(VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    if (is_5g_channel(wdev->channel) && is_announcing(pAd))
        Dot11HCntDownTimeoutAction(pAd);
}

// While it is closed, silent, or on its way to another channel: the start that ends this takes everything up.
static bool will_start(const VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    const bool moves =
        is_5g_channel(wdev->channel) && pAd->CommonCfg.IEEE80211H && pAd->Dot11_H.RDMode == RD_SWITCHING_MODE;
    return moves || IsHcRadioCurStatOffByWdev(wdev);
}

// A survey ends first. If its way back was lost, what waits in the chip would leave when the band starts anew or
// somebody else brings the radio back: by then its stations are forgotten, and their keys.
void bring_radio_back(VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    constexpr u32 time_to_send_ms = 10;
    outlast_recovery(pAd); // a chip that mends an error sends no farewells
    ApEndSurvey(pAd, wdev);
    if (!pAd->LastSwitch[HcGetBandByWdev(wdev)].bScan || will_start(pAd, wdev))
        return;
    tune_back(pAd, HcGetBandByWdev(wdev));
    msleep(time_to_send_ms);
}

// Commands that are asked for come one by one, and so do those of the queue's thread.
enum : u8 { NOBODYS_TURN, TURN_OF_QUEUE, TURN_OF_COMMAND };

RestartTurn::RestartTurn(VSMP_ADAPTER *pAd)
    : whose(pAd->ApCfg.IsRestarting), mine(is_current(pAd->CmdQ.task) ? TURN_OF_QUEUE : TURN_OF_COMMAND)
{
    constexpr u32 step_ms = 10;
    const u32 longest_ms = mine == TURN_OF_QUEUE ? 3000 : 10'000; // radar does not wait any longer
    for (u32 ms = 0; whose != NOBODYS_TURN && whose != mine && ms < longest_ms; ms += step_ms)
        msleep(step_ms);
    outermost = whose != mine;
    whose = mine;
}

RestartTurn::~RestartTurn()
{
    if (outermost && whose == mine)
        whose = NOBODYS_TURN;
}

int restart_band_of(VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    const RestartTurn turn(pAd);
    const u8 rf = wmode_2_rfic(wdev->PhyMode);
    if (will_start(pAd, wdev))
        return TRUE;
    bring_radio_back(pAd, wdev); // not in the stop itself: a band that moves has its new channel there, maybe unchecked
    APStopByRf(pAd, rf);
    APStartUpByRf(pAd, rf);
    end_announced_move(pAd, wdev); // radar was heard meanwhile
    return APConfirmByRf(pAd, rf);
}

int restart_bss(VSMP_ADAPTER *pAd, u32 idx)
{
    const RestartTurn turn(pAd);
    WDEV *wdev = &pAd->ApCfg.MBSSID[idx].wdev;
    if (will_start(pAd, wdev))
        return TRUE;
    bring_radio_back(pAd, wdev);
    may_fail(WifiSysApLinkDown(pAd, wdev)); // closed is closed
    may_fail(WifiSysClose(pAd, wdev));
    start_on_running_card(pAd, idx);
    return WifiSysConfirm(pAd, wdev) == STATUS_OK;
}
