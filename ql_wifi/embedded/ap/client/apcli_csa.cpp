#include "ql_wifi/embedded/ap/client/apcli_csa.h"

#include "ql_wifi/embedded/ap/client/apcli_conn.h"
#include "ql_wifi/embedded/ap/radar/dfs_choice.h"
#include "ql_wifi/embedded/ap/radar/non_occupancy.h"
#include "ql_wifi/embedded/common/channels/channel.h"
#include "ql_wifi/embedded/common/channels/set_channel.h"
#include "ql_wifi/hw_ctrl/links/wlan_config.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

static void store_vht_centre_channels(VSMP_ADAPTER *pAd, const WDEV *wdev, const BCN_IE_LIST &list)
{
    const u8 configured = wlan_config_get_vht_bw(wdev), announced = list.wb_info_len ? list.wb_info[0] : u8(0);
    if (!(pAd->chipCap.phy_feature_flags & PHY_CAP_BW160) || announced != configured)
        return;
    if (announced == VHT_BW_160M || announced == VHT_BW_80P80M)
        pAd->CommonCfg.vht_cent_ch = list.wb_info[1];
    if (announced == VHT_BW_80P80M)
        pAd->CommonCfg.vht_cent_ch2 = list.wb_info[2];
}

static APCLI_ENTRY &link_of_wdev(VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    return pAd->ApCfg.ApCliTab[wdev->func_idx % MAX_APCLI_NUM];
}

// True: the band has to follow the root access point to this channel, even if the band has already begun a switch to
// another channel. False: no channel is announced (0), 802.11h is off (IEEE80211H), or the band can't use the channel,
// is already on it, or already switches to it. The last case is frequent, since each beacon repeats the announcement.
static bool may_switch_for_csa(VSMP_ADAPTER *pAd, const WDEV *wdev, u8 to)
{
    return to && pAd->CommonCfg.IEEE80211H && to != wdev->channel && to != link_of_wdev(pAd, wdev).CsaChannel &&
           is_channel_allowed(pAd, wdev, to);
}

static void record_channel_switch(UNCONFIRMED_SWITCH &move, u8 from, u8 to)
{
    if (!move.To)
        move.From = from;
    move.To = to;
    move.FailedChecks = 0;
}

void switch_to_root_ap_channel(VSMP_ADAPTER *pAd, const WDEV *wdev, u8 to)
{
    if (!may_switch_for_csa(pAd, wdev, to))
        return;
    LOG(LOG_CLIENT, LOG_ERROR, "[APCLI]  Following root AP to switch channel to ch%u\n", to);
    if (queue_channel_switch(pAd, wdev, to) != 0)
        return;
    APCLI_ENTRY &link = link_of_wdev(pAd, wdev);
    link.CsaChannel = to;
    record_channel_switch(link.UnconfirmedSwitch, channel_on_air(pAd, wdev->channel), to);
}

void ApCliPeerCsaAction(VSMP_ADAPTER *pAd, WDEV *wdev, const BCN_IE_LIST *list)
{
    if (!may_switch_for_csa(pAd, wdev, list->NewChannel))
        return;
    store_vht_centre_channels(pAd, wdev, *list);
    switch_to_root_ap_channel(pAd, wdev, list->NewChannel);
}

// Records the switch also for links that are not connected: their access point may be about to start on the old
// channel.
void record_radar_channel_switch(VSMP_ADAPTER *pAd, u8 from, u8 to)
{
    for (APCLI_ENTRY &link : pAd->ApCfg.ApCliTab)
        if (link.Enable && link.wdev.if_up_down_state && wanted_network(link).ssid_len &&
            is_5g_channel(link.wdev.channel))
            record_channel_switch(link.UnconfirmedSwitch, from, to);
}

void confirm_switch_if_root_ap_heard(APCLI_ENTRY &link, const BCN_IE_LIST &list)
{
    if (link.UnconfirmedSwitch.To && list.Channel == link.UnconfirmedSwitch.To &&
        os_equal_mem(list.Bssid, link.UnconfirmedSwitch.Root, ADDR_LEN))
        link.UnconfirmedSwitch.To = 0;
}

// True: the band is in a radar check (CAC), or switches its channel. The root access point also has to check its
// channel, so its missing beacons mean nothing yet.
static bool is_in_cac_or_switch(VSMP_ADAPTER *pAd, const APCLI_ENTRY &link)
{
    const DFS_PARAMETERS &dfs = pAd->DfsParameter;
    const bool checks_aside = dfs.DfsZeroWaitSupport && dfs.ZeroWaitState == CAC;
    return is_5g_channel(link.wdev.channel) && (pAd->Dot11_H.RDMode != RD_NORMAL_MODE || checks_aside);
}

static bool is_channel_in_nop(VSMP_ADAPTER *pAd, u8 channel)
{
    return is_5g_channel(channel) && is_block_in_non_occupancy(pAd, channel, max_bandwidth_on_5g(pAd));
}

// Switches the band back if the link has not found its root access point within 10 s after a channel switch. The
// announcement may have been forged or withdrawn, or the band may have left because of radar that the root access point
// did not detect.
void revert_failed_channel_switch(VSMP_ADAPTER *pAd, APCLI_ENTRY &link)
{
    constexpr u8 checks_max = 5; // 10 s, with one call every 2 s
    UNCONFIRMED_SWITCH &move = link.UnconfirmedSwitch;
    if (!move.To)
        return;
    // After radar, the old channel is in its non-occupancy period. The switch back waits until this period ends.
    if (!link.bValid && is_channel_in_nop(pAd, move.From)) {
        move.To = link.wdev.channel;
        move.FailedChecks = 0;
        return;
    }
    const bool is_off = !link.Enable || !link.wdev.if_up_down_state; // a disabled link finds no access point
    // Does not count this check if the access point can't be found yet. ChannelSetBusy: a channel switch is running.
    if (is_off || is_in_cac_or_switch(pAd, link) || pAd->ChannelSetBusy) {
        move.FailedChecks = 0;
        return;
    }
    const bool is_there = link.wdev.channel == move.To;
    if (!(is_there && link.bValid) && ++move.FailedChecks < checks_max)
        return;
    if (is_there && !link.bValid) {
        LOG(LOG_CLIENT, LOG_ERROR, "[APCLI]  No root AP on ch%u: back to ch%u\n", move.To, move.From);
        // If this fails (no memory, or the card is stopping), the next call tries again.
        if (queue_channel_switch(pAd, &link.wdev, move.From) != 0)
            return;
    }
    move.To = 0;
}
