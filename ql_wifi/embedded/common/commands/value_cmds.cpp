#include "ql_wifi/embedded/common/commands/value_cmds.h"

#include "ql_wifi/embedded/ap/ap_radio.h"
#include "ql_wifi/embedded/ap/stations/ap_security.h"
#include "ql_wifi/embedded/common/beacon/bcn.h"
#include "ql_wifi/embedded/common/modes/phy_mode.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/radio/wmode.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"

#include <algorithm>
#include <cstring>

static bool is_bss_active(const WDEV *wdev)
{
    const u32 state = wdev->bss_info_argument.State;
    return state == BSS_INFO_STATE_ACTIVE || state == BSS_INFO_STATE_ACTIVE_ACKED;
}

// Sends the beacon period and the DTIM period of all running BSSs to the firmware. The basic part of a BSS record
// contains both periods. BSS_INFO_SYNC_MODE restarts the beacon timer.
static bool send_beacon_and_dtim_periods(VSMP_ADAPTER *pAd)
{
    for (const MBSS_ENTRY &bss : bss_list(pAd)) {
        const WDEV &wdev = bss.wdev;
        if (!is_bss_active(&wdev))
            continue;
        BSS_INFO_ARGUMENT info = wdev.bss_info_argument;
        const bool extended = wdev.OmacIdx >= pAd->chipCap.omac_range_end;
        info.BssInfoFeature = BSS_INFO_BASIC | (extended ? 0u : BSS_INFO_SYNC_MODE);
        if (AsicBssInfoUpdate(pAd, info) != STATUS_OK)
            return false; // skips the other BSSs: if the firmware does not answer, each command takes seconds
    }
    return true;
}

// Tunes the band of a running BSS. Does nothing while a channel switch is announced, because the end of the switch
// tunes the band.
static bool tune_band_if_bss_active(VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    if (!is_bss_active(wdev) || wdev->csa_count)
        return true;
    ap_phy_rrm_init_byRf(pAd, channel_2_rfic(wdev->channel));
    return HcIsBandTuned(pAd, wdev);
}

bool apply_setting_changes(VSMP_ADAPTER *pAd, WDEV *wdev, u32 then)
{
    if (wdev && (then & UPDATE_HT_VHT))
        SetCommonHtVht(pAd, wdev);
    if (wdev && (then & UPDATE_TUNING) && !tune_band_if_bss_active(pAd, wdev))
        return false;
    if ((then & UPDATE_BSS_INFO) && !send_beacon_and_dtim_periods(pAd))
        return false;
    if (wdev && (then & UPDATE_REKEY_TIMER) && is_bss_active(wdev))
        APStartRekeyTimer(pAd, wdev);
    // UPDATE_TUNING changes all beacons, because BSSs with more than 20 MHz on one channel share the secondary channel.
    if (then & (UPDATE_ALL_BEACONS | UPDATE_TUNING))
        for (MBSS_ENTRY &bss : bss_list(pAd))
            UpdateBeaconHandler(pAd, &bss.wdev, BCN_REASON_IE_CHANGE);
    else if (wdev && (then & (UPDATE_BEACON | UPDATE_HT_VHT)))
        UpdateBeaconHandler(pAd, wdev, BCN_REASON_IE_CHANGE);
    return true;
}

void log_setting_value(VSMP_ADAPTER *pAd, u8 level, const char *line, s32 value)
{
    if (std::count(line, line + std::strlen(line), '%') == 2)
        LOG(LOG_CFG, level, line, pAd->OS_Handle->ioctl_if, value);
    else
        LOG(LOG_CFG, level, line, value);
}
