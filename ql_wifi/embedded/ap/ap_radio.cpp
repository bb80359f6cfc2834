#include "ql_wifi/embedded/ap/ap_radio.h"

#include "ql_wifi/embedded/ap/radar/non_occupancy.h"
#include "ql_wifi/embedded/common/beacon/bcn.h"
#include "ql_wifi/embedded/common/channels/channel.h"
#include "ql_wifi/embedded/common/channels/set_channel.h"
#include "ql_wifi/embedded/common/hw_requests/hw_ctrl_req.h"
#include "ql_wifi/embedded/common/modes/ht.h"
#include "ql_wifi/embedded/common/modes/phy_mode.h"
#include "ql_wifi/embedded/common/modes/vht.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/asic/cmm_phy.h"
#include "ql_wifi/hw_ctrl/radio/wmode.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/wdev_list.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"

#include <algorithm>

// --- channel widths -------------------------------------------------------------------------------------------------
static u8 max_allowed_bandwidth(const CHANNEL_ENTRY &entry)
{
    if (entry.Flags & CHANNEL_160M_CAP)
        return BW_160;
    if (entry.Flags & CHANNEL_80M_CAP)
        return BW_80;
    return entry.Flags & CHANNEL_40M_CAP ? BW_40 : BW_20;
}

// Returns the greatest channel width (BW_*) that the region allows, and that includes no channel in its non-occupancy
// period.
static u8 max_available_bandwidth(const VSMP_ADAPTER *pAd, const CHANNEL_ENTRY &entry)
{
    u8 bw = max_allowed_bandwidth(entry);
    while (pAd->CommonCfg.IEEE80211H && bw > BW_20 && is_block_in_non_occupancy(pAd, entry.Channel, bw))
        bw--;
    return bw;
}

// True: the second segment of 80+80 MHz differs from the first segment, is allowed in the region, and is not in a
// non-occupancy period.
static bool may_use_second_segment(const VSMP_ADAPTER *pAd, u8 channel)
{
    const u8 centre2 = pAd->CommonCfg.vht_cent_ch2, second = u8(centre2 - 2);
    const CHANNEL_ENTRY *entry = find_channel_entry(pAd, second);
    return centre2 != vht_cent_ch_freq(channel, VHT_BW_80M) && entry && entry->Flags & CHANNEL_80M_CAP &&
           !(pAd->CommonCfg.IEEE80211H && is_block_in_non_occupancy(pAd, second, BW_80));
}

static u8 allowed_wdev_bandwidth(const VSMP_ADAPTER *pAd, const WDEV *wdev, u8 limit)
{
    const u8 ht_bw = wlan_config_get_ht_bw(wdev);
    const bool has_vht = wdev->PhyMode & WMODE_AC && ht_bw == HT_BW_40M;
    u8 vht_bw = has_vht ? wlan_config_get_vht_bw(wdev) : u8(VHT_BW_20_40M);
    // The radio can't use 160 MHz and 80+80 MHz together, so the last setting decides which of them is allowed.
    // Interfaces with the other width use the first 80 MHz.
    if (vht_bw == (pAd->CommonCfg.vht_bw == VHT_BW_80P80M ? VHT_BW_160M : VHT_BW_80P80M))
        vht_bw = VHT_BW_80M;
    const bool uses_8080 = vht_bw == VHT_BW_80P80M;
    u8 wanted = std::min<u8>(ht_bw == HT_BW_40M ? BW_40 : BW_20, limit);
    if (uses_8080)
        wanted = limit < BW_80 ? limit : may_use_second_segment(pAd, wdev->channel) ? u8(BW_8080) : u8(BW_80);
    else if (vht_bw != VHT_BW_20_40M)
        wanted = std::min<u8>(vht_bw == VHT_BW_160M ? BW_160 : BW_80, limit);
    LOG(LOG_CFG, LOG_TRACE, uses_8080 ? "%s: IN BW8080 wdev(%d)  %d [%d, %d] %d\n" : "%s: wdev(%d)  %d [%d, %d] %d\n",
        "channel_bw_rule", wdev->wdev_idx, wlan_operate_get_bw(wdev), vht_bw, limit, wanted);
    return wanted;
}

static u8 vht_bandwidth_of(u8 bw)
{
    if (bw == BW_8080)
        return VHT_BW_80P80M;
    return bw == BW_80 || bw == BW_160 ? u8(bw - BW_40) : u8(VHT_BW_20_40M);
}

static void set_operating_bandwidth(WDEV *wdev, u8 bw, u8 old_bw)
{
    if (bw == BW_20) {
        wlan_operate_set_ext_cha(wdev, EXT_CHA_NONE);
        wlan_operate_set_ht_bw(wdev, HT_BW_20M);
        wlan_operate_set_vht_bw(wdev, VHT_BW_20_40M);
        return;
    }
    if (old_bw == BW_20)
        wlan_operate_set_ext_cha(wdev, wlan_config_get_ext_cha(wdev));
    wlan_operate_set_ht_bw(wdev, HT_BW_40M);
    wlan_operate_set_vht_bw(wdev, vht_bandwidth_of(bw));
}

static void update_centre_channels(VSMP_ADAPTER *pAd, u8 channel)
{
    COMMON_CONFIG &cfg = pAd->CommonCfg;
    u8 ht_bw = BW_20, ext_cha = EXT_CHA_NONE;
    if (!get_ht_cent_ch(pAd, &ht_bw, &ext_cha, channel))
        cfg.CentralChannel = channel;
    const u8 bw = ht_bw == BW_40 ? decide_phy_bw_by_channel(pAd, channel) : u8(BW_20);
    cfg.vht_cent_ch = vht_cent_ch_freq(channel, vht_bandwidth_of(bw));
}

static void adjust_bandwidths_to_channel(VSMP_ADAPTER *pAd, u8 rf, u8 channel)
{
    const CHANNEL_ENTRY *entry = find_channel_entry(pAd, channel);
    if (!entry || !is_5g_channel(channel))
        return;
    const u8 limit = max_available_bandwidth(pAd, *entry);
    bool changed = false;
    for (WDEV *wdev : pAd->wdev_list) {
        if (!wdev || !(wmode_2_rfic(wdev->PhyMode) & rf))
            continue;
        const u8 old_bw = wlan_operate_get_bw(wdev), bw = allowed_wdev_bandwidth(pAd, wdev, limit);
        if (bw == old_bw)
            continue;
        LOG(LOG_CFG, LOG_OFF, "channel_adjust_bw_by_region: channel(%d) wdev(%d) change bw from %d to %d\n", channel,
            wdev->wdev_idx, old_bw, bw);
        set_operating_bandwidth(wdev, bw, old_bw);
        SetCommonHtVht(pAd, wdev); // the HT and VHT elements of our frames depend on the width
        changed = true;
    }
    if (changed)
        update_centre_channels(pAd, channel);
}

// Selects the secondary channels for 40 MHz. N_ChannelCheck() is called with the modes of each interface, since a BSS
// may use fewer modes than its band.
static void update_ht_bw_and_secondary_channels(VSMP_ADAPTER *pAd, u8 rf, u8 channel)
{
    for (const WDEV *wdev : pAd->wdev_list)
        if (wdev && wmode_2_rfic(wdev->PhyMode) & rf)
            N_ChannelCheck(pAd, wdev->PhyMode, channel);
}

// --- tuning the radio -----------------------------------------------------------------------------------------------
void update_5g_bandwidths(VSMP_ADAPTER *pAd)
{
    adjust_bandwidths_to_channel(pAd, RF_CAP_5G, HcGetChannelByRf(pAd, RF_CAP_5G));
}

// Renews the beacons and BSS records of interfaces that are already active, because the radio may have another width or
// centre channel now. This is not needed while a channel switch is announced, since the switch ends with a restart of
// the band.
static void renew_beacons_and_bss_records(VSMP_ADAPTER *pAd, u8 rf)
{
    for (WDEV *wdev : pAd->wdev_list) {
        if (!wdev || !(wmode_2_rfic(wdev->PhyMode) & rf) || wdev->csa_count || !HcIsBandTuned(pAd, wdev))
            continue;
        if (wdev->bss_info_argument.State >= BSS_INFO_STATE_ACTIVE)
            HW_BECON_UPDATE(pAd, wdev, BCN_REASON_IE_CHANGE);
    }
}

void ap_phy_rrm_init_byRf(VSMP_ADAPTER *pAd, u8 rf)
{
    COMMON_CONFIG &cfg = pAd->CommonCfg;
    const u8 channel = HcGetChannelByRf(pAd, rf), band = HcGetBandByChannel(pAd, channel);
    if (channel == 0) {
        LOG(LOG_SEC, LOG_OFF, "%sBandIdx %d Channel setting is 0\n", __func__, band);
        return;
    }
    cfg.CentralChannel = channel;
    AsicSetTxStream(pAd, pAd->Antenna >> 4 & 0xF, OPMODE_AP, TRUE);
    AsicSetRxStream(pAd, pAd->Antenna & 0xF, band);
    update_ht_bw_and_secondary_channels(pAd, rf, channel);
    AsicBBPAdjust(pAd, channel);
    adjust_bandwidths_to_channel(pAd, rf, channel);

    const u8 bw = decide_phy_bw_by_channel(pAd, channel);
    const bool is_wide = bw == BW_80 || bw == BW_160 || bw == BW_8080;
    if (is_wide) // the last interface that was set up may have stored the centre of a narrower block
        cfg.vht_cent_ch = vht_cent_ch_freq(channel, vht_bandwidth_of(bw));
    const u8 centre = is_wide ? cfg.vht_cent_ch : cfg.CentralChannel;
    LOG(LOG_SEC, LOG_TRACE, "pAd->CommonCfg.CentralChannel=%d\n", cfg.CentralChannel);
    LOG(LOG_SEC, LOG_TRACE, "pAd->hw_cfg.cent_ch=%d,BW=%d\n", centre, bw);
    AsicSwitchChannel(pAd, centre, FALSE);
    AsicLockChannel(pAd, centre);
    renew_beacons_and_bss_records(pAd, rf);
    LOG(LOG_SEC, LOG_OFF, "%s(): AP Set CentralFreq at %d(Prim=%d, HT-CentCh=%d, VHT-CentCh=%d, BBP_BW=%d)\n", __func__,
        centre, channel, cfg.CentralChannel, cfg.vht_cent_ch, bw);
}

void ap_rf_channel_check(VSMP_ADAPTER *pAd, u8 rf)
{
    const u8 channel = HcGetChannelByRf(pAd, rf);
    // Skips a channel that the region does not allow: VSMPSetPhyMode() replaces it when a BSS starts.
    if (HcIsRfSupport(pAd, rf) && find_channel_entry(pAd, channel))
        update_ht_bw_and_secondary_channels(pAd, rf, channel);
}

// Clears pending interrupts, then enables the chip's interrupts. If these are already enabled, does nothing: a pending
// interrupt may announce an answer of the firmware, and must not be cleared.
void enable_interrupts(VSMP_ADAPTER *pAd)
{
    IrqOff off;
    if (flags_any(&pAd->Flags, fVSMP_ADAPTER_INTERRUPT_ACTIVE))
        return;
    reg_write(pAd, REG_INT_SOURCE, 0xFFFFFFFF);
    reg_write(pAd, REG_INT_MASK, pAd->int_enable_reg);
    flags_set(&pAd->Flags, fVSMP_ADAPTER_INTERRUPT_ACTIVE);
}
