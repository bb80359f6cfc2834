#include "ql_wifi/embedded/ap/client/apcli_auto_connect.h"

#include "ql_wifi/embedded/ap/channel/ap_scan.h"
#include "ql_wifi/embedded/ap/client/apcli_conn.h"
#include "ql_wifi/embedded/ap/client/apcli_loop.h"
#include "ql_wifi/embedded/common/channels/channel.h"
#include "ql_wifi/embedded/common/channels/scan.h"
#include "ql_wifi/embedded/common/channels/set_channel.h"
#include "ql_wifi/embedded/common/modes/vht.h"
#include "ql_wifi/embedded/common/modes/vht_elements.h"
#include "ql_wifi/embedded/security/sec_cmm.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/mac_address.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/time.h"

#include <algorithm>

// --- candidates: the networks that the link may try -----------------------------------------------------------------
CANDIDATE make_root_ap_candidate(const BSS_ENTRY &bss)
{
    CANDIDATE c;
    os_zero_mem(&c, sizeof c);
    os_move_mem(c.Bssid, bss.Bssid, ADDR_LEN);
    c.SsidLen = std::min<u8>(bss.SsidLen, SSID_LEN_MAX);
    os_move_mem(c.Ssid, bss.Ssid, c.SsidLen);
    c.Channel = bss.Channel;
    c.Rssi = bss.Rssi;
    c.HtCapabilityLen = bss.HtCapabilityLen;
    c.AddHtInfoLen = bss.AddHtInfoLen;
    os_move_mem(c.AddHtInfo, bss.AddHtInfo, sizeof c.AddHtInfo);
    c.VhtCapLen = bss.VhtCapLen;
    c.VhtOpLen = bss.VhtOpLen;
    os_move_mem(c.VhtOp, bss.VhtOp, sizeof c.VhtOp);
    return c;
}

static bool is_root_ap_candidate(VSMP_ADAPTER *pAd, const APCLI_ENTRY &link, const BSS_ENTRY &bss)
{
    if (!is_channel_allowed(pAd, &link.wdev, bss.Channel))
        return false;
    const bool is_named = os_equal_mem(link.WantedBssid, bss.Bssid, ADDR_LEN);
    if (!is_named && (!is_zero_addr(link.WantedBssid) || is_local_netdev_address(bss.Bssid)))
        return false;
    const u32 mode = auth_mode_for_next_start(link.wdev.SecConfig), cipher = cipher_for_next_start(link.wdev.SecConfig);
    const bool wep = mode & AKM_WEPAUTO && bss.AKMMap & AKM_SHARED;
    return link.WantedSsidLen && bss.SsidLen == link.WantedSsidLen &&
           os_equal_mem(bss.Ssid, link.WantedSsid, bss.SsidLen) && (bss.AKMMap & mode || wep) &&
           bss.PairwiseCipher & cipher && !has_ap_card_joined_us(pAd, &link.wdev, bss.Bssid);
}

static void log_root_ap_candidate(const APCLI_ENTRY &link, const BSS_ENTRY &bss, u32 place)
{
    LOG(LOG_CLIENT, LOG_TRACE, "Found desired ssid in Entry %2d:\n", place);
    LOG(LOG_CLIENT, LOG_TRACE, "I/F(apcli%d) ApCliAutoConnectExec:(Len=%d,Ssid=%s, Channel=%d, Rssi=%d)\n",
        link.ifIndex, bss.SsidLen, SSID_TEXT(bss.Ssid, bss.SsidLen).text, bss.Channel, bss.Rssi);
    LOG(LOG_CLIENT, LOG_TRACE, "I/F(apcli%d) ApCliAutoConnectExec::(AuthMode=%s, EncrypType=%s)\n", link.ifIndex,
        GetAuthModeStr(bss.AKMMap), GetEncryModeStr(bss.PairwiseCipher));
}

static void fill_root_ap_candidate_table(VSMP_ADAPTER *pAd, APCLI_ENTRY &link)
{
    CANDIDATE_TABLE &table = link.CandidateTab;
    table.Nr = 0;
    for (u32 i = 0; i < pAd->ScanTab.BssNr; i++) {
        const BSS_ENTRY &bss = pAd->ScanTab.BssEntry[i];
        if (!is_root_ap_candidate(pAd, link, bss))
            continue;
        log_root_ap_candidate(link, bss, i);
        table.Entry[table.Nr++] = make_root_ap_candidate(bss);
    }
    std::sort(table.Entry, table.Entry + table.Nr,
              [](const CANDIDATE &a, const CANDIDATE &b) { return a.Rssi < b.Rssi; });
}

// --- trying one candidate after the other ---------------------------------------------------------------------------
static APCLI_ENTRY *link_with_auto_connect(VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    if (wdev->wdev_type != WDEV_TYPE_APCLI || wdev->func_idx >= MAX_APCLI_NUM) {
        LOG(LOG_CLIENT, LOG_ERROR, "Error  ifIdx=%d \n", wdev->func_idx);
        return nullptr;
    }
    APCLI_ENTRY &link = pAd->ApCfg.ApCliTab[wdev->func_idx];
    return link.AutoConnectFlag == 1 ? &link : nullptr;
}

static void switch_to_last_candidate_channel(VSMP_ADAPTER *pAd, APCLI_ENTRY &link)
{
    const CANDIDATE &next = link.CandidateTab.Entry[link.CandidateTab.Nr - 1];
    if (!ApCliAutoConnectBWAdjust(pAd, &link.wdev, &next))
        return;
    link.BwAdjustCnt++;
    LOG(LOG_CLIENT, LOG_TRACE, "Switch to channel :%d\n", next.Channel);
    if (queue_channel_switch(pAd, &link.wdev, next.Channel) != STATUS_OK)
        LOG(LOG_CLIENT, LOG_ERROR, "%s: no way to channel %d\n", __func__, next.Channel);
}

// Enables the link, which then joins within 2 s. Does not run the command ApCliEnable: that command may wait for the
// management task, on which this function runs.
static void enable_link(APCLI_ENTRY &link)
{
    link.Enable = 1;
    LOG(LOG_CLIENT, LOG_TRACE, "I/F(apcli%d) Set_ApCli_Enable_Proc::(enable = %d)\n", link.ifIndex, link.Enable);
}

bool ApCliAutoConnectExec(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    LOG(LOG_CLIENT, LOG_TRACE, "---> ApCliAutoConnectExec()\n");
    APCLI_ENTRY *link = link_with_auto_connect(pAd, wdev);
    if (!link)
        return false;
    fill_root_ap_candidate_table(pAd, *link);
    if (link->CandidateTab.Nr) {
        switch_to_last_candidate_channel(pAd, *link);
    } else {
        LOG(LOG_CLIENT, LOG_TRACE, "No match entry.\n");
        link->ApCliAutoConnectRunning = FALSE;
        link->ScanAgain = pAd->ScanCtrl.IsCancelled;
    }
    enable_link(*link);
    LOG(LOG_CLIENT, LOG_TRACE, "<--- ApCliAutoConnectExec()\n");
    return true;
}

void ApCliSwitchCandidateAP(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    APCLI_ENTRY *link = link_with_auto_connect(pAd, wdev);
    if (!link || link->ScanPending || is_wps_window_open(link->WscControl))
        return;
    LOG(LOG_CLIENT, LOG_TRACE, "---> ApCliSwitchCandidateAP()\n");
    CANDIDATE_TABLE &table = link->CandidateTab;
    if (!table.Nr) {
        LOG(LOG_CLIENT, LOG_TRACE, "No Bss\n");
        link->ApCliAutoConnectRunning = FALSE;
        return;
    }
    if (--table.Nr) {
        switch_to_last_candidate_channel(pAd, *link);
    } else {
        LOG(LOG_CLIENT, LOG_TRACE, "No candidate AP, the process is about to stop.\n");
        link->ApCliAutoConnectRunning = FALSE;
    }
    enable_link(*link);
}

void start_auto_connect_scan(VSMP_ADAPTER *pAd, APCLI_ENTRY &link)
{
    if (link.ScanPending || !link.WantedSsidLen || is_wps_window_open(link.WscControl))
        return;
    SURVEY_SSID ssid{.Length = link.WantedSsidLen};
    os_move_mem(ssid.Ssid, link.WantedSsid, link.WantedSsidLen);
    if (!ApSiteSurvey_by_wdev(pAd, &ssid, SCAN_ACTIVE, FALSE, &link.wdev)) {
        link.ApCliAutoConnectRunning = FALSE;
        return;
    }
    link.ScanPending = link.ApCliAutoConnectRunning = TRUE;
    link.ScanAgain = FALSE;
    link.BwAdjustCnt = link.CandidateTab.Nr = 0;
    link.ScanTime = VSMP_GetCurrentSystemTime(nullptr);
}

void continue_auto_connect_after_scan(VSMP_ADAPTER *pAd, APCLI_ENTRY &link)
{
    if (!is_auto_connect_scanning(link) || ScanRunning(pAd) || pAd->ScanCtrl.PartialScan.bScanning)
        return;
    link.ScanPending = FALSE;
    ApCliAutoConnectExec(pAd, &link.wdev);
}

void cancel_auto_connect_scan(VSMP_ADAPTER *pAd, APCLI_ENTRY &link)
{
    if (!is_auto_connect_scanning(link))
        return;
    ApCancelScanAndWait(pAd, &link.wdev);
    link.ApCliAutoConnectRunning = link.ScanPending = FALSE;
    link.Enable = 1;
}

// --- channel widths of the band -------------------------------------------------------------------------------------
template <class Action>
static void for_each_bss_on_same_band(VSMP_ADAPTER *pAd, const WDEV *link, Action action)
{
    for (MBSS_ENTRY &bss : bss_list(pAd))
        if (HcGetBandByWdev(&bss.wdev) == HcGetBandByWdev(link))
            action(&bss.wdev);
}

void restore_bss_widths(VSMP_ADAPTER *pAd, const APCLI_ENTRY &link)
{
    bool widens = false;
    for_each_bss_on_same_band(pAd, &link.wdev, [&](WDEV *bss) {
        if (!wlan_config_is_narrow_for_link(bss))
            return;
        wlan_config_set_narrow_for_link(bss, FALSE);
        widens |= HcIsRadioAcq(bss);
    });
    // 0 stands for the channel that the band uses when the request runs. The user may set another channel before that.
    constexpr u8 where_it_is = 0;
    // Switches the channel, because the wider channel may need a CAC. If the switch can't be queued, the band stays
    // narrow until its next channel switch.
    if (widens)
        ignore_failure(queue_channel_switch(pAd, &link.wdev, where_it_is));
}

static bool adopt_ht_width(VSMP_ADAPTER *pAd, WDEV *wdev, const CANDIDATE &root, bool same_channel)
{
    if (!(wdev->PhyMode & (WMODE_GN | WMODE_AN)) || !root.HtCapabilityLen || !root.AddHtInfoLen)
        return false;
    const auto &op = reinterpret_cast<const HT_OPERATION &>(root.AddHtInfo);
    const u8 width = op.Info1 & HT_OP_STA_WIDTH ? HT_BW_40M : HT_BW_20M, side = op.Info1 & HT_OP_OFFSET;
    const u8 own_width = wlan_operate_get_ht_bw(wdev);
    bool changes_bss = false;
    for_each_bss_on_same_band(
        pAd, wdev, [&](WDEV *bss) { changes_bss |= wlan_config_is_narrow_for_link(bss) != (width == HT_BW_20M); });
    if (same_channel && side == wlan_operate_get_ext_cha(wdev) && width == own_width && !changes_bss)
        return false;
    if (width == HT_BW_20M) {
        if (own_width != HT_BW_40M)
            return false;
        for_each_bss_on_same_band(pAd, wdev, [](WDEV *bss) { wlan_config_set_narrow_for_link(bss, TRUE); });
        wlan_operate_set_ht_bw(wdev, HT_BW_20M);
        return changes_bss;
    }
    if (wlan_config_get_ht_bw(wdev) != HT_BW_40M)
        return false;
    for_each_bss_on_same_band(pAd, wdev, [side](WDEV *bss) {
        wlan_config_set_narrow_for_link(bss, FALSE);
        wlan_config_set_ext_cha(bss, side);
    });
    wlan_operate_set_ht_bw(wdev, HT_BW_40M);
    wlan_config_set_ext_cha(wdev, side);
    return true;
}

static bool may_use_vht_width(u8 configured, u8 wanted)
{
    switch (wanted) {
    case VHT_BW_20_40M:
    case VHT_BW_80M:
        return configured != VHT_BW_20_40M;
    default:
        return configured == wanted;
    }
}

static bool channel_allows_vht_width(const VSMP_ADAPTER *pAd, u8 channel, u8 vht_bw)
{
    const CHANNEL_ENTRY *entry = find_channel_entry(pAd, channel);
    if (!entry)
        return false;
    return vht_bw == VHT_BW_20_40M ||
           (vht_bw == VHT_BW_160M ? vht160_channel_group(pAd, channel) : vht80_channel_group(pAd, channel));
}

static bool adopt_vht_width(VSMP_ADAPTER *pAd, WDEV *wdev, const CANDIDATE &root, bool rest_is_same)
{
    if (!(wdev->PhyMode & WMODE_AC) || !(pAd->chipCap.phy_feature_flags & PHY_CAP_BW160) || !root.VhtCapLen ||
        !root.VhtOpLen)
        return false;
    const auto &op = reinterpret_cast<const VHT_OPERATION &>(root.VhtOp);
    const u8 wanted = check_vht_op_bw(&op), now = wlan_operate_get_vht_bw(wdev), most = wlan_config_get_vht_bw(wdev);
    const bool fits = wanted <= now; // a narrower width is set later, when the link joins
    if ((rest_is_same && fits) || !may_use_vht_width(most, wanted) ||
        !channel_allows_vht_width(pAd, root.Channel, wanted))
        return false;
    if (wanted == VHT_BW_160M || wanted == VHT_BW_80P80M)
        pAd->CommonCfg.vht_cent_ch2 = op.Centre1;
    wlan_operate_set_vht_bw(wdev, wanted);
    LOG(LOG_CLIENT, LOG_TRACE, "(%s): Follow BW info of root AP (%s) from vht_bw = %d to %d. (MAX=%d)\n",
        "ApCliAutoConnectBWAdjust", SSID_TEXT(root.Ssid, root.SsidLen).text, now, wanted, most);
    return true;
}

bool ApCliAutoConnectBWAdjust(VSMP_ADAPTER *pAd, WDEV *wdev, const CANDIDATE *root)
{
    if (!root) {
        LOG(LOG_CLIENT, LOG_ERROR, "(%s)  Error! entry is NULL.\n", __func__);
        return false;
    }
    LOG(LOG_CLIENT, LOG_TRACE, "BW info of root AP (%s):\n", SSID_TEXT(root->Ssid, root->SsidLen).text);
    const u8 ht = wlan_operate_get_ht_bw(wdev), vht = wlan_operate_get_vht_bw(wdev);
    const u8 side = wlan_operate_get_ext_cha(wdev);
    const bool moves = root->Channel != wdev->channel;
    const bool ht_changed = adopt_ht_width(pAd, wdev, *root, !moves);
    const bool vht_changed = adopt_vht_width(pAd, wdev, *root, !moves && !ht_changed);
    if (!moves && !ht_changed && !vht_changed)
        return false;
    LOG(LOG_CLIENT, LOG_TRACE, "%s:Adjust (%d %d %d)\n", __func__, moves, ht_changed, vht_changed);
    LOG(LOG_CLIENT, LOG_TRACE, "%s:HT BW:%d to %d. MAX(%d)\n", __func__, ht, wlan_operate_get_ht_bw(wdev),
        wlan_config_get_ht_bw(wdev));
    LOG(LOG_CLIENT, LOG_TRACE, "%s:VHT BW:%d to %d. MAX(%d)\n", __func__, vht, wlan_operate_get_vht_bw(wdev),
        wlan_config_get_vht_bw(wdev));
    LOG(LOG_CLIENT, LOG_TRACE, "%s:EXT CH:%d to %d\n", __func__, side, wlan_operate_get_ext_cha(wdev));
    return true;
}
