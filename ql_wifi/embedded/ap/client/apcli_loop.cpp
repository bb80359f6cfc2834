#include "ql_wifi/embedded/ap/client/apcli_loop.h"

#include "ql_wifi/embedded/ap/client/apcli_conn.h"
#include "ql_wifi/os/linux/mac_address.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/os/linux/pci.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>
#include <iterator>

// --- two links to one network ----------------------------------------------------------------------------------------
static APCLI_ENTRY &link_entry_of_wdev(const WDEV *link) { return *static_cast<APCLI_ENTRY *>(link->func_dev); }

bool are_links_to_same_network(const WDEV *link, const WDEV *other)
{
    const APCLI_ENTRY &one = link_entry_of_wdev(link), &two = link_entry_of_wdev(other);
    const bool have_one_name = one.SsidLen == two.SsidLen && os_equal_mem(one.Ssid, two.Ssid, one.SsidLen);
    return link == other || have_one_name || (one.SharesRootNetwork && two.SharesRootNetwork);
}

// Marks both links as leading to the same network. If a bridge connects them, only one of them carries the group frames
// from now on, and RepeaterLinkMonitor disconnects the repeater clients over the other link.
void mark_links_to_same_network(const WDEV *link, const WDEV *other)
{
    if (!are_links_to_same_network(link, other))
        link_entry_of_wdev(link).SharesRootNetwork = link_entry_of_wdev(other).SharesRootNetwork = TRUE;
}

APCLI_ENTRY &link_that_forwards_group_frames(const WDEV *link)
{
    if (!VsmpOSNetDevIsBridged(link->if_dev))
        return link_entry_of_wdev(link);
    APCLI_ENTRY *longest_up = nullptr;
    for_each_card([&](VSMP_ADAPTER *card) {
        for (APCLI_ENTRY &entry : card->ApCfg.ApCliTab)
            if (VsmpOSNetDevIsBridged(entry.wdev.if_dev) && is_authorized(card, entry) &&
                are_links_to_same_network(link, &entry.wdev) &&
                (!longest_up || s32(entry.LinkUpTime - longest_up->LinkUpTime) < 0))
                longest_up = &entry;
    });
    return longest_up ? *longest_up : link_entry_of_wdev(link);
}

bool another_link_forwards_group_frames(const WDEV *link)
{
    return &link_that_forwards_group_frames(link).wdev != link;
}

// --- hosts behind the root access point ------------------------------------------------------------------------------
// Hosts from which a link of any card has received a frame.
struct HostBehindRootAp {
    u8 addr[ADDR_LEN];
    u32 heard_at; // tick at which a link last received a frame from the host
};
static HostBehindRootAp hosts_behind_root_ap[64];

// Returns the table element for a host. If two hosts have the same element, the later host overwrites the earlier one.
static HostBehindRootAp &slot_of_host_behind_root_ap(const u8 *host)
{
    return hosts_behind_root_ap[(host[3] ^ host[4] ^ host[5]) % std::size(hosts_behind_root_ap)];
}

void note_host_behind_root_ap(const u8 *host)
{
    HostBehindRootAp &heard = slot_of_host_behind_root_ap(host);
    os_move_mem(heard.addr, host, ADDR_LEN);
    heard.heard_at = VSMP_GetCurrentSystemTime(nullptr);
}

bool was_recently_heard_behind_root_ap(const u8 *host)
{
    const HostBehindRootAp &heard = slot_of_host_behind_root_ap(host);
    return same_address(heard.addr, host) && VSMP_GetCurrentSystemTime(nullptr) - heard.heard_at < OS_HZ;
}

// --- two repeaters that join each other ------------------------------------------------------------------------------
// Compares the cards to which two MAC addresses belong. 0: both belong to the same card. Bits in which the BSSs and
// links of one card differ are ignored.
static s32 compare_card_addresses(const u8 *a, const u8 *b)
{
    constexpr u8 of_card[ADDR_LEN] = {0, 0xEF, 0xFF, 0x0F, 0xFF, 0xFF};
    s32 order = 0;
    for (u32 i = 0; i < ADDR_LEN && !order; i++)
        order = (a[i] & of_card[i]) - (b[i] & of_card[i]);
    return order;
}

// True: the BSS has the SSID that this link searches for, or that another link with the same passphrase searches for. A
// router often has an SSID for each band, and both belong to the same network.
static bool does_bss_extend_network_of_link(const VSMP_ADAPTER *pAd, const WDEV *link, const MBSS_ENTRY &bss)
{
    return std::ranges::any_of(pAd->ApCfg.ApCliTab, [&](const APCLI_ENTRY &searching) {
        return bss.SsidLen == searching.WantedSsidLen &&
               os_equal_mem(bss.Ssid, searching.WantedSsid, searching.WantedSsidLen) &&
               os_equal_mem(searching.wdev.SecConfig.PSK, link->SecConfig.PSK, sizeof link->SecConfig.PSK);
    });
}

// Ignores stations whose BSS belongs to another network than the link's. Otherwise, a guest with a MAC address like the
// BSSID could keep the link from joining.
bool has_ap_card_joined_us(const VSMP_ADAPTER *pAd, const WDEV *link, const u8 *bssid)
{
    return std::ranges::any_of(pAd->MacTab.Content, [&](const MAC_TABLE_ENTRY &entry) {
        return entry.EntryType == ENTRY_TYPE_STA_CLIENT && !same_address(entry.Addr, bssid) &&
               !compare_card_addresses(entry.Addr, bssid) &&
               pAd->MacTab.tr_entry[entry.wcid].PortSecured == PORT_SECURED &&
               does_bss_extend_network_of_link(pAd, link, *entry.pMbss);
    });
}

// Two repeaters that have joined each other both run this check. Only the link with the lower address disconnects.
bool must_disconnect_looped_link(const VSMP_ADAPTER *pAd, const WDEV *link, const MAC_TABLE_ENTRY *root)
{
    return compare_card_addresses(link->if_addr, root->Addr) < 0 && has_ap_card_joined_us(pAd, link, root->Addr);
}
