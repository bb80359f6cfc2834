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

void notice_that_links_meet(VSMP_ADAPTER *pAd) { pAd->LinksMetAt = VSMP_GetCurrentSystemTime(nullptr) | 1; }

// Anybody can say so in a link's name: it has to be heard again and again.
bool links_meet(const VSMP_ADAPTER *pAd)
{
    constexpr u32 lately = 60 * OS_HZ;
    const auto &links = pAd->ApCfg.ApCliTab;
    return pAd->LinksMetAt && VSMP_GetCurrentSystemTime(nullptr) - pAd->LinksMetAt < lately &&
           std::ranges::all_of(links, [](const APCLI_ENTRY &link) { return link.bValid; });
}

static HEARD_NEXT_DOOR &place_of(VSMP_ADAPTER *pAd, const u8 *addr)
{
    return pAd->HeardNextDoor[(addr[3] ^ addr[4] ^ addr[5]) % std::size(pAd->HeardNextDoor)];
}

void hear_next_door(VSMP_ADAPTER *pAd, const u8 *source)
{
    if (!links_meet(pAd))
        return;
    HEARD_NEXT_DOOR &heard = place_of(pAd, source);
    os_move_mem(heard.Addr, source, ADDR_LEN);
    heard.At = VSMP_GetCurrentSystemTime(nullptr);
}

static bool lives_next_door(VSMP_ADAPTER *pAd, const u8 *addr)
{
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
