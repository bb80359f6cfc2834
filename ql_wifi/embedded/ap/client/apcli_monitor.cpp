#include "ql_wifi/embedded/ap/client/apcli_monitor.h"

#include "ql_wifi/embedded/ap/channel/ap_scan.h"
#include "ql_wifi/embedded/ap/client/ap_repeater.h"
#include "ql_wifi/embedded/ap/client/apcli_auto_connect.h"
#include "ql_wifi/embedded/ap/client/apcli_conn.h"
#include "ql_wifi/embedded/ap/client/apcli_csa.h"
#include "ql_wifi/embedded/ap/client/apcli_link.h"
#include "ql_wifi/embedded/ap/client/apcli_loop.h"
#include "ql_wifi/embedded/ap/client/apcli_sync.h"
#include "ql_wifi/embedded/ap/radar/ap_dfs.h"
#include "ql_wifi/embedded/common/channels/channel.h"
#include "ql_wifi/embedded/common/channels/scan.h"
#include "ql_wifi/embedded/common/frames/mgmt_frame.h"
#include "ql_wifi/embedded/common/modes/vht_elements.h"
#include "ql_wifi/embedded/common/transmit/wmm_tuning.h"
#include "ql_wifi/embedded/common/wps/wsc_pbc.h"
#include "ql_wifi/hw_ctrl/radio/rate_adapt.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/hw_ctrl/resources/wdev_list.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/time.h"

#include <algorithm>
#include <iterator>

// --- maintenance, every 2 s -----------------------------------------------------------------------------------------
static void log_reconnect_to_root_ap(const APCLI_ENTRY &link, u32 now, bool is_silent)
{
    const u32 idx = link.ifIndex;
    LOG(LOG_CLIENT, LOG_ERROR, "ApCliIfMonitor: IF(apcli%d) - no Beancon is received from root-AP.\n", idx);
    LOG(LOG_CLIENT, LOG_ERROR, "ApCliIfMonitor: Reconnect the Root-Ap again.\n");
    if (!is_silent)
        return;
    LOG(LOG_CLIENT, LOG_ERROR, "ApCliIfMonitor apcli%d time1: %lu\n", idx, link.BeaconTick);
    LOG(LOG_CLIENT, LOG_ERROR, "ApCliIfMonitor apcli%d time2: %lu\n", idx, link.BeaconNow32);
    LOG(LOG_CLIENT, LOG_ERROR, "ApCliIfMonitor apcli%d time3: %lu\n", idx, link.BeaconRxTime);
    LOG(LOG_CLIENT, LOG_ERROR, "ApCliIfMonitor apcli%d OS_HZ: %d\n", idx, OS_HZ);
    LOG(LOG_CLIENT, LOG_ERROR, "ApCliIfMonitor apcli%d time now: %lu\n", idx, now);
}

// Requests the management task to disconnect the link's repeater clients and the link. An enabled link then joins
// again. reason: APCLI_DISCONNECT_SUB_*
static void disconnect_from_root_ap(VSMP_ADAPTER *pAd, const APCLI_ENTRY &link, u32 reason)
{
    if (!link.bValid)
        return;
    for_each_repeater_client_of_link(
        pAd, link, [&](const LinkOrClient &client) { request_link_or_client_disconnect(pAd, client.Priv, reason); });
    request_link_or_client_disconnect(pAd, link.ifIndex, reason);
}

static void keep_link_alive_or_disconnect(VSMP_ADAPTER *pAd, APCLI_ENTRY &link)
{
    constexpr s32 handshake_ticks = 30 * OS_HZ, silence_ticks = 6 * OS_HZ;
    const MAC_TABLE_ENTRY *root = root_ap_of(pAd, link);
    if (!root || link.RootWcid >= HcGetMaxStaNum(pAd))
        return;
    // Now32 was read earlier. The times below may be later, so the differences are signed.
    const u32 now = pAd->Mlme.Now32;
    const TR_ENTRY &tr = pAd->MacTab.tr_entry[root->wcid];
    const bool is_stuck = tr.PortSecured != PORT_SECURED && !is_wps_window_open(link.WscControl) &&
                          s32(now - link.LinkUpTime) > handshake_ticks;
    const bool is_silent = s32(now - link.BeaconRxTime) > silence_ticks;
    if (must_disconnect_looped_link(pAd, &link.wdev, root)) {
        LOG(LOG_CLIENT, LOG_ERROR, "apcli%d leaves: its access point has joined us\n", link.ifIndex);
        return disconnect_from_root_ap(pAd, link, APCLI_DISCONNECT_SUB_NONE);
    }
    if (!is_stuck && !is_silent) {
        ApCliVSMPSendNullFrame(pAd, tr.CurrTxRate, (root->CapFlags & STA_CAP_WMM) != 0, root, FALSE);
        return;
    }
    log_reconnect_to_root_ap(link, now, is_silent);
    disconnect_from_root_ap(pAd, link,
                            is_silent ? APCLI_DISCONNECT_SUB_BEACON_MISS : APCLI_DISCONNECT_SUB_APCLI_CONNECT_TOO_LONG);
}

void ApCliIfMonitor(VSMP_ADAPTER *pAd)
{
    if (!flags_any(&pAd->Flags, fVSMP_ADAPTER_START_UP) || flags_any(&pAd->Flags, fVSMP_ADAPTER_GONE))
        return;
    if (!ScanRunning(pAd))
        RepeaterLinkMonitor(pAd);
    for (APCLI_ENTRY &link : pAd->ApCfg.ApCliTab) {
        if (is_scanning_band_of(pAd, &link.wdev)) {
            if (link.bValid) // beacons missed during a scan do not count
                VSMP_GetCurrentSystemTime(&link.BeaconRxTime);
        } else if (link.DevCreated) {
            continue_auto_connect_after_scan(pAd, link);
            keep_link_alive_or_disconnect(pAd, link);
            restore_channel_if_link_stays_down(pAd, link);
            restore_channel_if_wps_ended(pAd, link);
        }
    }
}

// --- received beacons -----------------------------------------------------------------------------------------------
static bool has_wanted_ssid_or_bssid(const APCLI_ENTRY &link, const BCN_IE_LIST &list)
{
    const WANTED_NETWORK wanted = wanted_network(link);
    return has_wanted_ssid(list, wanted) || (wanted.bssid && os_equal_mem(wanted.bssid, list.Bssid, ADDR_LEN));
}

static u8 width_in_beacon(const BCN_IE_LIST &list)
{
    return announced_bw(reinterpret_cast<const HT_OPERATION *>(list.AddHtInfo),
                        list.vht_op_len ? reinterpret_cast<const VHT_OPERATION *>(list.vht_op_ie) : nullptr);
}

static bool uses_at_least_width(const BCN_IE_LIST &list, u8 width)
{
    if (width != BW_160)
        return width_in_beacon(list) >= width;
    const auto *op = reinterpret_cast<const VHT_OPERATION *>(list.vht_op_ie);
    // An access point with 80+80 MHz does not use a whole 160 MHz channel: its two segments are not adjacent.
    return list.vht_op_len && check_vht_op_bw(op) == VHT_BW_160M;
}

// Sets PeerExist if a link's wanted access point sends on the link's channel. PeerExist ends a running CAC early: the
// access point may send only if its channel is free of radar.
void ApCliCheckPeerExistence(VSMP_ADAPTER *pAd, const BCN_IE_LIST &list)
{
    // The access point must use at least the width of our open interfaces, and that of the radio. The radio may be
    // wider, because it keeps its width when a BSS closes.
    const bool is_wide_enough = uses_at_least_width(list, decide_phy_bw_by_channel(pAd, list.Channel)) &&
                                uses_at_least_width(list, tuned_bandwidth(channel_cfg_of_5g_radio(pAd)));
    for (APCLI_ENTRY &link : pAd->ApCfg.ApCliTab)
        if (list.Channel == link.wdev.channel && has_wanted_ssid_or_bssid(link, list) && is_wide_enough)
            link.PeerExist = TRUE;
}

// Stores the channel width that the root access point announces in its last beacon. Frames to this access point, also
// from repeater clients, are then at most as wide.
static void apply_root_ap_width(VSMP_ADAPTER *pAd, const APCLI_ENTRY &link, MAC_TABLE_ENTRY *root,
                                const BCN_IE_LIST &list)
{
    if (!list.AddHtInfoLen)
        return;
    const u8 side = reinterpret_cast<const HT_OPERATION *>(list.AddHtInfo)->Info1 & HT_OP_OFFSET;
    const bool same_side = is_5g_channel(link.wdev.channel) || side == wlan_operate_get_ext_cha(&link.wdev);
    root->MaxRxWidth = u8((same_side ? width_in_beacon(list) : u8(BW_20)) + 1);
    update_peer_operating_mode(pAd, root);
    for_each_repeater_client_of_link(pAd, link, [pAd](const LinkOrClient &client) {
        if (client.conn->bValid && client.conn->RootWcid < MAX_LEN_OF_MAC_TABLE)
            update_peer_operating_mode(pAd, &pAd->MacTab.Content[client.conn->RootWcid]);
    });
}

void handle_beacon_for_links(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem, const BCN_IE_LIST &list,
                             std::span<const u8> elements)
{
    ApCliCheckPeerExistence(pAd, list);
    for (APCLI_ENTRY &link : pAd->ApCfg.ApCliTab) {
        MAC_TABLE_ENTRY *root = root_ap_of(pAd, link);
        if (root && os_equal_mem(root->Addr, list.Bssid, ADDR_LEN)) {
            // A beacon from a neighbouring channel does not count as a sign that the connection works: the access point
            // has switched to that channel.
            if (list.Channel == channel_on_air(pAd, link.wdev.channel))
                VSMP_GetCurrentSystemTime(&link.BeaconRxTime);
            apply_root_ap_width(pAd, link, root, list);
            apply_root_ap_power_limit(pAd, link, list.AironetCellPowerLimit);
            if (!list.NewChannel)
                link.CsaChannel = 0;
            ApCliPeerCsaAction(pAd, &link.wdev, &list);
        } else if (link.SyncState == APCLI_SYNC_ST_WAIT_PROBE_RSP && link.wdev.channel == list.Channel) {
            consider_root_ap(pAd, link, Elem, list, elements);
        }
    }
}

// --- transmit bursts (TXOP) -----------------------------------------------------------------------------------------
void apcli_dync_txop_alg(VSMP_ADAPTER *pAd, WDEV *wdev, u32 tx_mbit, u32 rx_mbit)
{
    constexpr u8 best_effort = 2, priority = 6;
    constexpr u16 busy = 0x30, held = 0x80, mostly_sends = 0xFE;
    if (!pAd || !wdev) {
        LOG(LOG_CLIENT, LOG_ERROR, "%s:: pAd or wdev is NULL!\n", __func__);
        return;
    }
    const u16 level = wdev->asked.TxBurstPrios & 1u << priority ? wdev->asked.TxBurstTxop[priority] : u16(0);
    u8(&count)[5] = pAd->ApCfg.ApCliTab[wdev->func_idx % MAX_APCLI_NUM].TxopCnt;
    bool seen[5] = {};

    u32 high = 830;
    const u32 low = level == mostly_sends ? 200 : 250;
    if (level == busy && count[1] < 4) {
        high = 780;
        seen[3] = tx_mbit < 781;
    } else if (level == busy) {
        high = 830 - std::min(10u * count[1] + 50, 150u);
    }
    seen[1] = tx_mbit > high;
    seen[2] = !seen[1] && tx_mbit > low && !(wdev->PhyMode & WMODE_5G) && tx_mbit * 100 / (tx_mbit + rx_mbit) >= 71;

    u16 next = seen[1] ? busy : seen[2] ? mostly_sends : u16(0);
    if (count[3]) {
        seen[3] = true;
        next = held;
        if (tx_mbit < 830) {
            seen[4] = true;
            count[3] = u8(std::min(240u, count[3] + u32(u8(1u << std::min<u8>(count[4], 31)))));
        }
    }
    if (next != level && next)
        enable_tx_burst(pAd, wdev, best_effort, priority, next);
    else if (next != level)
        disable_tx_burst(pAd, wdev, best_effort, priority, 0);
    for (u32 i = 0; i < std::size(count); i++)
        count[i] = seen[i] ? u8(count[i] + 1) : u8(0);
    if (count[3] > 240)
        count[3] = 0;
}
