#include "ql_wifi/embedded/ap/client/apcli_csa.h"

#include "ql_wifi/embedded/ap/client/apcli_conn.h"
#include "ql_wifi/embedded/ap/radar/dfs_choice.h"
#include "ql_wifi/embedded/ap/radar/non_occupancy.h"
#include "ql_wifi/embedded/common/channels/channel.h"
#include "ql_wifi/embedded/common/channels/set_channel.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/log.h"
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

// True: the band can switch to the channel that the root access point announces, and no earlier announcement has
// started this switch. to: the announced channel, or 0 if there is none.
static bool may_switch_for_csa(VSMP_ADAPTER *pAd, const WDEV *wdev, u8 to)
{
    return to && pAd->CommonCfg.IEEE80211H && to != wdev->channel && to != link_of_wdev(pAd, wdev).CsaChannel &&
           is_channel_allowed(pAd, wdev, to);
}

static void store_return_channel(const VSMP_ADAPTER *pAd, APCLI_ENTRY &link, u8 old_channel)
{
    // Keeps the ReturnChannel of an earlier switch if the link has not connected since.
    if (!link.ReturnChannel || is_authorized(pAd, link))
        link.ReturnChannel = old_channel;
    link.FailedChecks = 0;
}

void switch_to_root_ap_channel(VSMP_ADAPTER *pAd, const WDEV *wdev, u8 to)
{
    if (!may_switch_for_csa(pAd, wdev, to))
        return;
    LOG(LOG_CLIENT, LOG_ERROR, "[APCLI]  Following root AP to switch channel to ch%u\n", to);
    if (queue_channel_switch(pAd, wdev, to) != STATUS_OK)
        return;
    APCLI_ENTRY &link = link_of_wdev(pAd, wdev);
    link.CsaChannel = to;
    store_return_channel(pAd, link, channel_on_air(pAd, wdev->channel));
}

void ApCliPeerCsaAction(VSMP_ADAPTER *pAd, WDEV *wdev, const BCN_IE_LIST *list)
{
    // Until the 4-way handshake has ended, nothing shows that the access point knows the passphrase.
    if (!is_authorized(pAd, link_of_wdev(pAd, wdev)) || !may_switch_for_csa(pAd, wdev, list->NewChannel))
        return;
    store_vht_centre_channels(pAd, wdev, *list);
    switch_to_root_ap_channel(pAd, wdev, list->NewChannel);
}

// Stores the old channel for each 5 GHz link that has a network to join. If the link does not connect on the new
// channel, the band returns to the old one after the non-occupancy period. This includes links that were not connected
// before the radar: their root access point may still have been starting on the old channel.
void store_return_channel_after_radar(VSMP_ADAPTER *pAd, u8 old_channel)
{
    for (APCLI_ENTRY &link : pAd->ApCfg.ApCliTab)
        if (link.Enable && link.wdev.if_up_down_state && wanted_network(link).ssid_len &&
            is_5g_channel(link.wdev.channel))
            store_return_channel(pAd, link, old_channel);
}

// True: the link can't connect yet, because the band has not finished its channel switch, or a CAC is running.
static bool awaits_channel_switch_or_cac(const VSMP_ADAPTER *pAd, const APCLI_ENTRY &link)
{
    const DFS_PARAMETERS &dfs = pAd->DfsParameter;
    const bool checks_aside = dfs.DfsZeroWaitSupport && dfs.ZeroWaitState == CAC;
    return link.wdev.channel == link.ReturnChannel || pAd->ChannelSetBusy ||
           (is_5g_channel(link.wdev.channel) && (pAd->Dot11_H.RDMode != RD_NORMAL_MODE || checks_aside));
}

// Switches the band back if the link has not connected within 20 s after a channel switch: the announcement may have
// been forged. If the band has left the old channel because of radar, it returns after the non-occupancy period.
void restore_channel_if_link_stays_down(VSMP_ADAPTER *pAd, APCLI_ENTRY &link)
{
    constexpr u8 checks_max = 10; // 20 s, with one call every 2 s
    const WDEV &wdev = link.wdev;
    const u8 old = link.ReturnChannel;
    // The channel is not allowed if it is 0, or after a change of region or wireless mode.
    if (!is_channel_allowed(pAd, &wdev, old) || awaits_channel_switch_or_cac(pAd, link))
        return;
    if (!is_authorized(pAd, link)) {
        const bool is_off = !link.Enable || !wdev.if_up_down_state;
        if (is_off || is_block_in_non_occupancy(pAd, old, max_bandwidth_on_5g(pAd)) || ++link.FailedChecks < checks_max)
            return;
        LOG(LOG_CLIENT, LOG_ERROR, "[APCLI]  No root AP on ch%u: back to ch%u\n", wdev.channel, old);
        // If this fails (no memory, or the card is stopping), the next call tries again.
        if (queue_channel_switch(pAd, &wdev, old) != STATUS_OK)
            return;
    }
    link.ReturnChannel = 0;
}
