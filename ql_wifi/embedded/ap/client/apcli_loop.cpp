#include "ql_wifi/embedded/ap/client/apcli_loop.h"

#include "ql_wifi/embedded/ap/client/ap_repeater.h"
#include "ql_wifi/embedded/common/frames/ethernet.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>
#include <iterator>

static bool are_two(const VSMP_ADAPTER *pAd)
{
    return std::ranges::all_of(pAd->ApCfg.ApCliTab, [](const APCLI_ENTRY &link) { return link.bValid; });
}

// Anybody can say so in a link's name, and networks may part: what is for all has to come back again and again.
bool links_meet(const VSMP_ADAPTER *pAd)
{
    constexpr s32 patience = 60 * OS_HZ;
    const bool is_lost = pAd->UnheardSince && s32(VSMP_GetCurrentSystemTime(nullptr) - pAd->UnheardSince) > patience;
    return pAd->LinksMeet && are_two(pAd) && !is_lost;
}

void notice_that_links_meet(VSMP_ADAPTER *pAd)
{
    if (!links_meet(pAd)) // what came over them until now may have been our own
        os_zero_mem(pAd->HeardNextDoor, sizeof pAd->HeardNextDoor);
    pAd->LinksMeet = TRUE;
    pAd->UnheardSince = 0;
}

void note_sent_to_all(VSMP_ADAPTER *pAd)
{
    if (!pAd->UnheardSince)
        pAd->UnheardSince = VSMP_GetCurrentSystemTime(nullptr) | 1;
}

static HEARD_NEXT_DOOR &place_of(VSMP_ADAPTER *pAd, const u8 *addr)
{
    return pAd->HeardNextDoor[(addr[3] ^ addr[4] ^ addr[5]) % std::size(pAd->HeardNextDoor)];
}

static HEARD_NEXT_DOOR &place_for(VSMP_ADAPTER *pAd, const u8 *source)
{
    HEARD_NEXT_DOOR &heard = place_of(pAd, source);
    if (!same_address(heard.Addr, source))
        os_zero_mem(&heard, sizeof heard);
    os_move_mem(heard.Addr, source, ADDR_LEN);
    return heard;
}

void hear_next_door(VSMP_ADAPTER *pAd, const u8 *source)
{
    if (are_two(pAd))
        place_for(pAd, source).At = VSMP_GetCurrentSystemTime(nullptr);
}

bool comes_twice(VSMP_ADAPTER *pAd, const WDEV *link, const u8 *source)
{
    if (!links_meet(pAd))
        return false;
    HEARD_NEXT_DOOR &heard = place_for(pAd, source);
    const u32 now = VSMP_GetCurrentSystemTime(nullptr);
    if (heard.ToAllAt && heard.Link != link->func_idx && now - heard.ToAllAt < OS_HZ)
        return true;
    heard.Link = u8(link->func_idx);
    heard.ToAllAt = now;
    return false;
}

bool lives_next_door(VSMP_ADAPTER *pAd, const u8 *addr)
{
    if (!are_two(pAd))
        return false;
    const HEARD_NEXT_DOOR &heard = place_of(pAd, addr); // the bridge passes a frame on at once
    return same_address(heard.Addr, addr) && VSMP_GetCurrentSystemTime(nullptr) - heard.At < OS_HZ;
}

static const WDEV *link_of_host(VSMP_ADAPTER *pAd, const u8 *host)
{
    const REPT_CLI_ENTRY *client =
        pAd->ApCfg.RepeaterEnable ? VSMPLookupRepeaterCliEntry(pAd, TRUE, host, TRUE) : nullptr;
    if (client)
        return client->wdev;
    const MAC_TABLE_ENTRY *station = MacTableLookup(pAd, host);
    const bool is_ours = station && station->EntryType == ENTRY_TYPE_STA_CLIENT;
    const WDEV *of_bss = is_ours && station->func_tb_idx < std::size(pAd->CliLinkMap)
                             ? pAd->CliLinkMap[station->func_tb_idx].pCliWdev
                             : nullptr;
    return of_bss ? of_bss : &pAd->ApCfg.ApCliTab[0].wdev;
}

bool is_for_link(VSMP_ADAPTER *pAd, const WDEV *link, const NDIS_PACKET *pkt)
{
    const u8 *source = pkt->data + ADDR_LEN;
    if (!links_meet(pAd) || same_address(source, link->if_addr)) // without a bridge each link speaks for itself
        return true;
    if (lives_next_door(pAd, source))
        return false;
    const bool to_group = pkt->data[0] & 1;
    return !to_group || link_of_host(pAd, source) == link;
}

// --- two repeaters of one name -----------------------------------------------------------------------------------------
// 0: both addresses are of one card. Its networks and links differ in a few bits.
static s32 compare_cards(const u8 *a, const u8 *b)
{
    constexpr u8 of_card[ADDR_LEN] = {0xF9, 0xEF, 0xFF, 0x0F, 0xFF, 0xFF};
    s32 order = 0;
    for (u32 i = 0; i < ADDR_LEN && !order; i++)
        order = (a[i] & of_card[i]) - (b[i] & of_card[i]);
    return order;
}

static bool has_key(const SEC_CONFIG &sec) { return sec.AuthMode & AKM_KIND_WPA; }

static bool has_joined(const VSMP_ADAPTER *pAd, const u8 *bssid, bool by_key)
{
    return std::ranges::any_of(pAd->MacTab.Content, [&](const MAC_TABLE_ENTRY &entry) {
        return entry.EntryType == ENTRY_TYPE_STA_CLIENT && !same_address(entry.Addr, bssid) &&
               !compare_cards(entry.Addr, bssid) && has_key(entry.SecConfig) == by_key &&
               pAd->MacTab.tr_entry[entry.wcid].PortSecured == PORT_SECURED;
    });
}

// Without a key anybody may come in under such an address: he says nothing about a link that has one.
bool has_joined_us(const VSMP_ADAPTER *pAd, const WDEV *link, const u8 *bssid)
{
    return has_joined(pAd, bssid, true) || (!has_key(link->SecConfig) && has_joined(pAd, bssid, false));
}

// Both cards see how both links logged in, and come to one result: who has no key leaves, or else the smaller address.
bool has_to_yield(const VSMP_ADAPTER *pAd, const WDEV *link, const MAC_TABLE_ENTRY *root)
{
    const bool by_key = has_key(root->SecConfig);
    return (!by_key && has_joined(pAd, root->Addr, true)) ||
           (compare_cards(link->if_addr, root->Addr) < 0 && has_joined(pAd, root->Addr, by_key));
}
