#include "ql_wifi/embedded/common/modes/phy_mode.h"

#include "ql_wifi/embedded/ap/radar/ap_dfs.h"
#include "ql_wifi/embedded/common/channels/channel.h"
#include "ql_wifi/embedded/common/channels/set_channel.h"
#include "ql_wifi/embedded/common/modes/ht.h"
#include "ql_wifi/embedded/common/modes/mlme_rates.h"
#include "ql_wifi/embedded/common/modes/vht.h"
#include "ql_wifi/embedded/common/tasks/cmd_queue.h"
#include "ql_wifi/hw_ctrl/radio/wmode.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"

#include <algorithm>
#include <iterator>

void SetCommonHtVht(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    if (!wdev) {
        LOG(LOG_MGMT, LOG_ERROR, "%s(): Can't update HT/VHT due to wdev is null!\n", __func__);
        return;
    }
    SetCommonHT(pAd, wdev->PhyMode, wdev->channel, wdev);
    if (wdev->PhyMode & WMODE_AC)
        SetCommonVHT(pAd, wdev, wdev->PhyMode, wdev->channel);
}

void set_extcha_for_wdev(VSMP_ADAPTER *pAd, WDEV *wdev, u8 above)
{
    wlan_config_set_ext_cha(wdev, above ? EXT_CHA_ABOVE : EXT_CHA_BELOW);
    SetCommonHtVht(pAd, wdev);
}

// True: an enabled client link on this band has an SSID to join. The BSSs then stay on the configured channel, because
// the link may search for its root access point only there.
static bool has_enabled_link_on_band(const VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    return std::ranges::any_of(pAd->ApCfg.ApCliTab, [wdev](const APCLI_ENTRY &link) {
        return link.Enable && link.WantedSsidLen && HcGetBandByWdev(&link.wdev) == HcGetBandByWdev(wdev);
    });
}

// True: the interface may start on the band's channel. The region must allow the channel, and the channel must be wide
// enough for the interface. The width doesn't matter if other interfaces already use the channel, or if a client link
// will search for its root access point there.
static bool may_keep_band_channel(VSMP_ADAPTER *pAd, const WDEV *wdev, u8 channel)
{
    return IsChannelInList(pAd, channel) && (HcBandHasOtherOpenWdev(pAd, wdev) || has_enabled_link_on_band(pAd, wdev) ||
                                             !WrapDfsByPassChannel(pAd, wdev, channel));
}

// True: the region doesn't allow the interface's channel, but other BSSs of the band still use it, and the region
// allows another channel for the whole band.
static bool is_unlisted_channel_in_use(VSMP_ADAPTER *pAd, const WDEV *wdev, u8 channel)
{
    const auto serves = [wdev](const MBSS_ENTRY &bss) {
        return &bss.wdev != wdev && HcIsRadioAcq(&bss.wdev) && HcGetBandByWdev(&bss.wdev) == HcGetBandByWdev(wdev);
    };
    return !IsChannelInList(pAd, channel) && GetFirstChByPhyMode(pAd, wdev->PhyMode) &&
           std::ranges::any_of(bss_list(pAd), serves);
}

void VSMPSetPhyMode(VSMP_ADAPTER *pAd, WDEV *wdev, u8 phy_mode)
{
    u8 channel = wdev->channel ? wdev->channel : HcGetChannelByRf(pAd, wmode_2_rfic(phy_mode));
    if (!HcUpdatePhyMode(pAd, phy_mode)) {
        LOG(LOG_CFG, LOG_OFF, "%s(): Set PhyMode=%d failed, Chip not support\n", __func__, phy_mode);
        return;
    }
    BuildChannelList(pAd);
    bool stays = channel == 0 || may_keep_band_channel(pAd, wdev, channel);
    if (!stays && is_unlisted_channel_in_use(pAd, wdev, channel)) {
        // The restart first disconnects the stations, and then switches all BSSs to a channel that the region allows.
        const u8 rf = wmode_2_rfic(wdev->PhyMode);
        stays = VSEnqueueInternalCmd(pAd, CMDTHREAD_AP_SOFT_RESTART, &rf, sizeof rf) == STATUS_OK;
    }
    if (!stays) {
        channel = GetFirstChByPhyMode(pAd, phy_mode);
        LOG(LOG_CFG, LOG_ERROR, "%s(): channel out of range, use first ch=%d\n", __func__, channel);
        if (HcUpdateChannel(pAd, channel))
            store_band_channel_and_cancel_csa(pAd, channel); // the other interfaces of the band switch, too
    }
    // An interface with modes of both bands uses the rates of the band on which it runs.
    VSMPUpdateRateInfo(phy_mode & (is_5g_channel(wdev->channel) ? WMODE_5G : WMODE_2G), wdev);
    MlmeUpdateTxRatesWdev(pAd, FALSE, wdev);
    SetCommonHtVht(pAd, wdev);
}

// --- rate lists, in units of 500 kbit/s -----------------------------------------------------------------------------
struct RATE_SET {
    u8 SupRate[8], SupRateLen;
    u8 ExtRate[4], ExtRateLen;
    u8 DesireRate[12];
    u8 MgmtMode; // MODE_*
    u8 PhyModes[8];
};
static constexpr u8 BASIC = 0x80;
static constexpr RATE_SET kRateSets[] = {
    {{2 | BASIC, 4 | BASIC, 11 | BASIC, 22 | BASIC}, 4, {}, 0, {2, 4, 11, 22}, MODE_CCK, {0x02}},
    {{2 | BASIC, 4 | BASIC, 11 | BASIC, 22 | BASIC, 18, 36, 72, 108},
     8,
     {12, 24, 48, 96},
     4,
     {2, 4, 11, 22, 12, 18, 24, 36, 48, 72, 96, 108},
     MODE_CCK,
     {0x04, 0x06, 0x07, 0x08, 0x0A, 0x0C, 0x0E, 0x1F}},
    {{12 | BASIC, 18, 24 | BASIC, 36, 48 | BASIC, 72, 96, 108},
     8,
     {},
     0,
     {12, 18, 24, 36, 48, 72, 96, 108},
     MODE_OFDM,
     {0x01, 0x10, 0x11, 0x1D, 0x30, 0x31}},
};

void VSMPUpdateRateInfo(u8 phy_mode, WDEV *wdev)
{
    static constexpr RATE_SET none{};
    const RATE_SET *set = std::find_if(std::begin(kRateSets), std::end(kRateSets), [phy_mode](const RATE_SET &row) {
        return phy_mode && std::find(row.PhyModes, std::end(row.PhyModes), phy_mode) != std::end(row.PhyModes);
    });
    const bool known = set != std::end(kRateSets);
    if (!known)
        set = &none;
    os_zero_mem(wdev->SupRate, sizeof wdev->SupRate);
    os_zero_mem(wdev->ExtRate, sizeof wdev->ExtRate);
    os_move_mem(wdev->SupRate, set->SupRate, sizeof set->SupRate);
    os_move_mem(wdev->ExtRate, set->ExtRate, sizeof set->ExtRate);
    os_move_mem(wdev->DesireRate, set->DesireRate, sizeof set->DesireRate);
    wdev->SupRateLen = set->SupRateLen;
    wdev->ExtRateLen = set->ExtRateLen;
    if (!known)
        return;
    wdev->MgmtTxRate.MODE = set->MgmtMode & 7;
    wdev->MgmtTxRate.MCS = 0;
    wdev->MgmtTxRate.BW = BW_20;
}

bool VSMPCheckStrPrintAble(const char *text, u32 length)
{
    return std::all_of(text, text + length, [](char c) { return c >= 0x20 && c <= 0x7E; });
}
