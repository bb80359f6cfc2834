#include "ql_wifi/embedded/ap/client/apcli_conn.h"

#include "ql_wifi/embedded/ap/client/ap_apcli_machines.h"
#include "ql_wifi/embedded/common/tasks/mlme.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/mac_address.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/os/linux/time.h"

#include <algorithm>
#include <iterator>

LinkOrClient find_link_or_client(VSMP_ADAPTER *pAd, u32 Priv)
{
    if (Priv < MAX_APCLI_NUM) {
        APCLI_ENTRY *link = &pAd->ApCfg.ApCliTab[Priv];
        return {link, link, nullptr, Priv};
    }
    const u32 idx = Priv - REPT_PRIV_BASE;
    if (!is_rept_priv(Priv) || idx >= MAX_REPT_CLI_NUM || !pAd->pRepeaterCliPool)
        return {};
    REPT_CLI_ENTRY *client = &pAd->pRepeaterCliPool[idx];
    if (!client->CliInUse || !client->wdev || client->wdev->func_idx >= MAX_APCLI_NUM)
        return {};
    return {client, &pAd->ApCfg.ApCliTab[client->wdev->func_idx], client, Priv};
}

CLIENT_CONN *find_connection_by_priv(VSMP_ADAPTER *pAd, u32 Priv) { return find_link_or_client(pAd, Priv).conn; }

MAC_TABLE_ENTRY *root_ap_of(VSMP_ADAPTER *pAd, const APCLI_ENTRY &link)
{
    return link.bValid && link.RootWcid < MAX_LEN_OF_MAC_TABLE ? &pAd->MacTab.Content[link.RootWcid] : nullptr;
}

bool is_authorized(const VSMP_ADAPTER *pAd, const CLIENT_CONN &conn)
{
    return conn.bValid && conn.RootWcid < MAX_LEN_OF_MAC_TABLE &&
           pAd->MacTab.tr_entry[conn.RootWcid].PortSecured == PORT_SECURED;
}

void delete_root_ap_entry(VSMP_ADAPTER *pAd, const CLIENT_CONN &conn)
{
    if (conn.RootWcid >= MAX_LEN_OF_MAC_TABLE)
        return;
    u8 addr[ADDR_LEN]; // copy of the address: the original is cleared with the entry
    os_move_mem(addr, pAd->MacTab.Content[conn.RootWcid].Addr, ADDR_LEN);
    MacTableDeleteEntry(pAd, conn.RootWcid, addr);
}

// True: the link has lost its root access point less than 10 min ago. The access point may be restarting, and the link
// searches for it only on the band's present channel.
static bool has_recently_heard_root_ap(const APCLI_ENTRY &link)
{
    constexpr s32 restart_ticks = 10 * 60 * OS_HZ;
    return link.LinkUpTime && link.Enable && link.wdev.if_up_down_state &&
           s32(VSMP_GetCurrentSystemTime(nullptr) - link.BeaconRxTime) < restart_ticks;
}

bool must_keep_link_channel(const VSMP_ADAPTER *pAd, u8 band)
{
    const auto &links = pAd->ApCfg.ApCliTab;
    return std::any_of(std::begin(links), std::end(links), [band](const APCLI_ENTRY &link) {
        return (link.bValid || has_recently_heard_root_ap(link)) && HcGetBandByWdev(&link.wdev) == band;
    });
}

WANTED_NETWORK wanted_network(const APCLI_ENTRY &link)
{
    const WSC_CTRL &wsc = link.WscControl;
    const bool by_setup = is_wps_window_open(wsc) && wsc.WscSsid.SsidLength;
    const u8 *bssid = by_setup ? wsc.WscBssid : link.WantedBssid;
    return {by_setup ? wsc.WscSsid.Ssid : link.WantedSsid, by_setup ? u8(wsc.WscSsid.SsidLength) : link.WantedSsidLen,
            is_zero_addr(bssid) ? nullptr : bssid};
}

bool has_wanted_ssid(const BCN_IE_LIST &list, const WANTED_NETWORK &wanted)
{
    return wanted.ssid_len && wanted.ssid_len == list.SsidLen && os_equal_mem(wanted.ssid, list.Ssid, list.SsidLen);
}

bool is_local_netdev_address(const u8 *bssid)
{
    // Keeps the list of network devices unchanged. The network lock can't be used here: a command may hold it while it
    // waits for the management task, which calls this function.
    BhOff guard;
    NetDevice *dev = netdev_next(nullptr);
    while (dev && !os_equal_mem(dev->dev_addr, bssid, ADDR_LEN))
        dev = netdev_next(dev);
    return dev;
}

SSID_TEXT::SSID_TEXT(const char *ssid, u32 len)
{
    os_zero_mem(text, sizeof text);
    os_move_mem(text, ssid, len < SSID_LEN_MAX ? len : SSID_LEN_MAX);
}

bool request_link_or_client_disconnect(VSMP_ADAPTER *pAd, u32 Priv, u32 sub_reason)
{
    CLIENT_CONN *conn = find_connection_by_priv(pAd, Priv);
    if (!conn)
        return false;
    conn->DownSubReason = sub_reason;
    const bool queued = MlmeEnqueue(pAd, APCLI_CTRL_STATE_MACHINE, APCLI_CTRL_MSG_DISCONNECT_REQ, 0, nullptr, Priv);
    MlmeWakeUp(pAd);
    return queued;
}
