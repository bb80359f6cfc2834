// Private commands that change the wireless mode of a BSS.
#include "ql_wifi/embedded/ap/ap.h"
#include "ql_wifi/embedded/ap/ap_restart.h"
#include "ql_wifi/embedded/ap/radar/ap_channel_switch.h"
#include "ql_wifi/embedded/ap/radar/ap_dfs.h"
#include "ql_wifi/embedded/common/commands/cmm_cfg.h"
#include "ql_wifi/embedded/common/commands/request_target.h"
#include "ql_wifi/embedded/common/modes/phy_mode.h"
#include "ql_wifi/hw_ctrl/radio/wmode.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/private_commands.h"

static bool shares_band(u8 mode, u8 other) { return wmode_2_rfic(mode) & wmode_2_rfic(other); }

// Restarts the old band and the new band of the BSS, which are often the same. On a card with one radio, all interfaces
// change to the new band. Returns false if the firmware refused one of the BSSs.
static bool restart_bands_with_mode(VSMP_ADAPTER *pAd, WDEV *wdev, u8 mode)
{
    const RestartLock turn(pAd);
    const u8 bands = wmode_2_rfic(wdev->PhyMode) | wmode_2_rfic(mode);
    if (bands & RF_CAP_5G && is_channel_switch_announced(pAd))
        Dot11HCntDownTimeoutAction(pAd); // switches at once
    APStopByRf(pAd, bands);
    HcUpdatePhyMode(pAd, mode); // selects a channel of the other band if the card has one radio
    for (WDEV *other : pAd->wdev_list) {
        if (!other || (other != wdev && (pAd->CommonCfg.dbdc_mode || shares_band(other->PhyMode, mode))))
            continue;
        other->PhyMode = mode;
        other->channel = HcGetChannelByRf(pAd, wmode_2_rfic(mode));
        if (HcIsRadioAcq(other)) // a client link, or an interface that a factory test uses
            VSMPSetPhyMode(pAd, other, mode);
    }
    // Removes modes that no BSS uses any more from each band's PhyMode. HcSetPhyMode() first leaves only the modes of
    // one BSS. The other BSSs add their modes in APStartUpByRf().
    for (const MBSS_ENTRY &bss : bss_list(pAd))
        if (bss.wdev.if_up_down_state && wmode_2_rfic(bss.wdev.PhyMode) & bands)
            HcSetPhyMode(pAd, bss.wdev.PhyMode);
    HcSetPhyMode(pAd, mode);
    APStartUpByRf(pAd, bands);
    // The queue may be stopped, because the radio of the old band was off.
    if (!HcIsRadioOff(pAd, wdev) && !ate_running(pAd))
        queue_wake(wdev->if_dev);
    return are_bsses_accepted_by_fw(pAd, bands);
}

static bool Set_Cmm_WirelessMode_Proc(VSMP_ADAPTER *pAd, char *value)
{
    MBSS_ENTRY *bss = bss_with_index_of_request(pAd);
    u8 mode = cfgmode_2_wmode(u8(parse_number(value)));
    wmode_valid_and_correct(pAd, &mode);
    // HcIsRfSupport() is false if the card supports only the other band.
    if (!bss || !HcIsRfSupport(pAd, wmode_2_rfic(mode)) || !VS_CfgSetMbssWirelessMode(pAd, value)) {
        LOG(LOG_CFG, LOG_ERROR, "Set_WirelessMode_Proc::parameters out of range\n");
        return false;
    }
    // On a card with one radio, only the main BSS can change the band.
    const MBSS_ENTRY &main = pAd->ApCfg.MBSSID[0];
    if (!pAd->CommonCfg.dbdc_mode && bss != &main && !shares_band(main.wdev.PhyMode, mode))
        return false;
    for (MBSS_ENTRY &other : bss_list(pAd))
        if (&other == bss || wmode_band_equal(other.wdev.PhyMode, mode))
            other.wdev.bWmmCapable = other.bWmmCapableSaved;
    LOG(LOG_CFG, LOG_TRACE, "Set_Cmm_WirelessMode_Proc::(BSS%d=%d)\n", bss - pAd->ApCfg.MBSSID, mode);
    // A closed BSS only stores its mode and channel, and applies them when it opens. On a card with one radio, a mode
    // of the other band changes the band of all interfaces, so these restart.
    const u8 rf = wmode_2_rfic(mode), channel = HcGetChannelByRf(pAd, rf);
    if (!bss->wdev.if_up_down_state && channel_2_rfic(channel) & rf) {
        bss->wdev.PhyMode = mode;
        bss->wdev.channel = channel;
        return true;
    }
    return restart_bands_with_mode(pAd, &bss->wdev, mode);
}

static constexpr PRIV_CMD_ENTRY kSet[] = {
    {"WirelessMode", Set_Cmm_WirelessMode_Proc},
    {"MBSSWirelessMode", Set_Cmm_WirelessMode_Proc},
};
const COMMAND_FILE phy_mode_cmds{.set = kSet};
