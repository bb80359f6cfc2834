#include "ql_wifi/embedded/ap/client/apcli_loop.h"

#include "ql_wifi/embedded/ap/client/apcli_conn.h"
#include "ql_wifi/embedded/common/frames/ethernet.h"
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

static bool is_bridged_and_authorized(const APCLI_ENTRY &link)
{
    return link.bValid && VsmpOSNetDevIsBridged(link.wdev.if_dev) &&
           link.pAd->MacTab.tr_entry[link.RootWcid].PortSecured == PORT_SECURED;
}

// True: this link should carry the group frames rather than the other link.
static bool comes_before(const APCLI_ENTRY &link, const APCLI_ENTRY &other)
{
    const bool is_first = is_5g_channel(link.wdev.channel) && is_link_steady(link),
               is_other_first = is_5g_channel(other.wdev.channel) && is_link_steady(other);
    return is_first != is_other_first ? is_first : s32(link.LinkUpTime - other.LinkUpTime) < 0;
}

APCLI_ENTRY &link_that_forwards_group_frames(const WDEV *link)
{
    if (!VsmpOSNetDevIsBridged(link->if_dev))
        return link_entry_of_wdev(link);
    APCLI_ENTRY *first = nullptr;
    for_each_card([&](VSMP_ADAPTER *card) {
        for (APCLI_ENTRY &entry : card->ApCfg.ApCliTab)
            if (is_bridged_and_authorized(entry) && are_links_to_same_network(link, &entry.wdev) &&
                (!first || comes_before(entry, *first)))
                first = &entry;
    });
    return first ? *first : link_entry_of_wdev(link);
}

bool another_link_forwards_group_frames(const WDEV *link)
{
    return &link_that_forwards_group_frames(link).wdev != link;
}

// --- hosts behind the root access point ------------------------------------------------------------------------------
static bool are_two_links_connected()
{
    s64 links = 0;
    for_each_card([&](const VSMP_ADAPTER *card) {
        links += std::ranges::count_if(card->ApCfg.ApCliTab, [](const APCLI_ENTRY &link) { return link.bValid; });
    });
    return links > 1;
}

// Returns the table element for a host. The links of all cards use the table of the first card. If two hosts have the
// same element, the later host overwrites the earlier one.
static HOST_BEHIND_ROOT_AP &slot_of_host_behind_root_ap(VSMP_ADAPTER *pAd, const u8 *host)
{
    VSMP_ADAPTER *first = nullptr;
    for_each_card([&](VSMP_ADAPTER *card) { first = first ? first : card; });
    auto &places = (first ? first : pAd)->HostsBehindRootAp;
    return places[(host[3] ^ host[4] ^ host[5]) % std::size(places)];
}

void note_host_behind_root_ap(VSMP_ADAPTER *pAd, const u8 *host)
{
    if (!are_two_links_connected())
        return;
    HOST_BEHIND_ROOT_AP &heard = slot_of_host_behind_root_ap(pAd, host);
    os_move_mem(heard.Addr, host, ADDR_LEN);
    heard.At = VSMP_GetCurrentSystemTime(nullptr);
}

bool was_recently_heard_behind_root_ap(VSMP_ADAPTER *pAd, const u8 *host)
{
    if (!are_two_links_connected())
        return false;
    const HOST_BEHIND_ROOT_AP &heard = slot_of_host_behind_root_ap(pAd, host);
    return same_address(heard.Addr, host) && VSMP_GetCurrentSystemTime(nullptr) - heard.At < OS_HZ;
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

static bool is_wpa_secured(const SEC_CONFIG &sec) { return sec.AuthMode & AKM_KIND_WPA; }

static bool has_station_from_ap_card(const VSMP_ADAPTER *pAd, const u8 *bssid, bool by_key)
{
    return std::ranges::any_of(pAd->MacTab.Content, [&](const MAC_TABLE_ENTRY &entry) {
        return entry.EntryType == ENTRY_TYPE_STA_CLIENT && !same_address(entry.Addr, bssid) &&
               !compare_card_addresses(entry.Addr, bssid) && is_wpa_secured(entry.SecConfig) == by_key &&
               pAd->MacTab.tr_entry[entry.wcid].PortSecured == PORT_SECURED;
    });
}

// True: a client link of the access point's card is a station of the given card. by_key: our own link uses WPA. A
// station without WPA may have a forged address, so it counts only if our link has no WPA either.
static bool has_trusted_station_from_ap_card(const VSMP_ADAPTER *card, const u8 *bssid, bool by_key)
{
    return has_station_from_ap_card(card, bssid, true) || (!by_key && has_station_from_ap_card(card, bssid, false));
}

static bool another_card_has_station_from_ap_card(const VSMP_ADAPTER *pAd, const u8 *bssid, bool by_key)
{
    bool has = false;
    for_each_card(
        [&](const VSMP_ADAPTER *card) { has |= card != pAd && has_trusted_station_from_ap_card(card, bssid, by_key); });
    return has;
}

bool has_ap_card_joined_us(const VSMP_ADAPTER *pAd, const WDEV *link, const u8 *bssid)
{
    const bool by_key = is_wpa_secured(link->SecConfig);
    return has_trusted_station_from_ap_card(pAd, bssid, by_key) ||
           another_card_has_station_from_ap_card(pAd, bssid, by_key);
}

// Both cards apply this rule, and only one link disconnects: a link without WPA if the other link uses WPA, or else the
// link with the smaller address. If the root access point's card has joined another of our cards, this link disconnects
// in any case: the other side can't detect the loop.
bool must_disconnect_looped_link(const VSMP_ADAPTER *pAd, const WDEV *link, const MAC_TABLE_ENTRY *root)
{
    const bool by_key = is_wpa_secured(root->SecConfig);
    return (!by_key && has_station_from_ap_card(pAd, root->Addr, true)) ||
           (compare_card_addresses(link->if_addr, root->Addr) < 0 &&
            has_station_from_ap_card(pAd, root->Addr, by_key)) ||
           another_card_has_station_from_ap_card(pAd, root->Addr, by_key);
}
