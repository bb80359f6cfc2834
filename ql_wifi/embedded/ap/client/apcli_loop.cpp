#include "ql_wifi/embedded/ap/client/apcli_loop.h"

#include "ql_wifi/embedded/ap/client/ap_repeater.h"
#include "ql_wifi/embedded/ap/client/apcli_conn.h"
#include "ql_wifi/embedded/common/frames/ethernet.h"
#include "ql_wifi/embedded/common/frames/frame_view.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/embedded/security/wpa/wpa_handshake.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/os/linux/pci.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <span>

// A bridge joins the links of all cards. What they know together stands in the record of the first one.
static Repeater &house_of(VSMP_ADAPTER *pAd)
{
    VSMP_ADAPTER *first = nullptr;
    each_card([&](VSMP_ADAPTER *card) { first = first ? first : card; });
    return first ? *first : *pAd;
}

static u32 this_moment() // where 0 means never
{
    const u32 now = VSMP_GetCurrentSystemTime(nullptr);
    return now ? now : u32(-1);
}

static bool are_two()
{
    s64 links = 0;
    each_card([&](const VSMP_ADAPTER *card) {
        links += std::ranges::count_if(card->ApCfg.ApCliTab, [](const APCLI_ENTRY &link) { return link.bValid; });
    });
    return links > 1;
}

static bool has_key(const SEC_CONFIG &sec) { return sec.AuthMode & AKM_KIND_WPA; }

static u32 number_of(const WDEV *link) // among those of all cards
{
    return MAX_APCLI_NUM * multi_inf_get_idx(link->sys_handle) + link->func_idx;
}
static bool lead_to_one(const Repeater &house, u32 link, u32 other) { return house.LinksMeet[link] >> other & 1; }

// Anybody can say so in a link's name, and networks may part: what is for all has to come back again and again.
static bool is_lost(const Repeater &house)
{
    constexpr s32 patience = 60 * OS_HZ;
    return house.UnheardSince && s32(VSMP_GetCurrentSystemTime(nullptr) - house.UnheardSince) > patience;
}

bool links_meet(VSMP_ADAPTER *pAd, const WDEV *link)
{
    const Repeater &house = house_of(pAd);
    const u32 number = number_of(link);
    return house.LinksMeet[number] & ~(1u << number) && !is_lost(house) && are_two();
}

void notice_that_links_meet(VSMP_ADAPTER *pAd, const WDEV *one, const WDEV *other)
{
    Repeater &house = house_of(pAd);
    const u32 a = number_of(one), b = number_of(other);
    if (is_lost(house))
        os_zero_mem(house.LinksMeet, sizeof house.LinksMeet);
    if (!lead_to_one(house, a, b)) { // what came over them until now may have been our own
        os_zero_mem(house.HeardNextDoor, sizeof house.HeardNextDoor);
        house.MetAt = this_moment();
        const u8 all = u8(house.LinksMeet[a] | house.LinksMeet[b] | 1u << a | 1u << b);
        for (u32 i = 0; i < std::size(house.LinksMeet); i++)
            if (all >> i & 1)
                house.LinksMeet[i] = all;
    }
    house.UnheardSince = 0;
}

void part_from_others(VSMP_ADAPTER *pAd, const WDEV *link)
{
    const u32 number = number_of(link);
    for (u8 &met : house_of(pAd).LinksMeet)
        met &= u8(~(1u << number));
    house_of(pAd).LinksMeet[number] = 0;
}

bool links_have_just_met(VSMP_ADAPTER *pAd)
{
    const u32 at = house_of(pAd).MetAt;
    return at && VSMP_GetCurrentSystemTime(nullptr) - at < OS_HZ;
}

void note_sent_to_all(VSMP_ADAPTER *pAd)
{
    u32 &since = house_of(pAd).UnheardSince;
    if (!since)
        since = VSMP_GetCurrentSystemTime(nullptr) | 1;
}

// --- who was heard ------------------------------------------------------------------------------------------------------
constexpr u32 ALIKE = 4; // so many whose addresses fall together

static std::span<HEARD_NEXT_DOOR> places_of(VSMP_ADAPTER *pAd, const u8 *addr)
{
    const std::span<HEARD_NEXT_DOOR> all = house_of(pAd).HeardNextDoor;
    return all.subspan((addr[3] ^ addr[4] ^ addr[5]) * ALIKE % all.size(), ALIKE);
}

// Whoever came last stands first.
static HEARD_NEXT_DOOR &place_for(VSMP_ADAPTER *pAd, const u8 *source)
{
    const std::span<HEARD_NEXT_DOOR> places = places_of(pAd, source);
    const auto is_his = [source](const HEARD_NEXT_DOOR &heard) { return same_address(heard.Addr, source); };
    const auto his = std::find_if(places.begin(), places.end() - 1, is_his); // or else the last one
    std::rotate(places.begin(), his, his + 1);
    if (!is_his(places[0])) {
        os_zero_mem(&places[0], sizeof places[0]);
        os_move_mem(places[0].Addr, source, ADDR_LEN);
    }
    return places[0];
}

static void note_passage(VSMP_ADAPTER *pAd, const WDEV *link, const u8 *addr)
{
    HEARD_NEXT_DOOR &heard = place_for(pAd, addr);
    heard.At = this_moment();
    heard.From = u8(number_of(link));
}

void hear_next_door(VSMP_ADAPTER *pAd, const WDEV *link, const u8 *source)
{
    if (are_two())
        note_passage(pAd, link, source);
}

// Null: it has not just spoken there. The bridge passes a frame on at once.
static const HEARD_NEXT_DOOR *who_has_spoken(VSMP_ADAPTER *pAd, const u8 *addr)
{
    const u32 now = VSMP_GetCurrentSystemTime(nullptr);
    for (const HEARD_NEXT_DOOR &heard : places_of(pAd, addr))
        if (heard.At && same_address(heard.Addr, addr) && now - heard.At < OS_HZ)
            return &heard;
    return nullptr;
}

bool lives_next_door(VSMP_ADAPTER *pAd, const u8 *addr) { return are_two() && who_has_spoken(pAd, addr); }

// A frame for all: another link had one of this sender just now.
static bool has_passed_another(VSMP_ADAPTER *pAd, const WDEV *link, const u8 *source)
{
    HEARD_NEXT_DOOR &heard = place_for(pAd, source);
    const u32 now = VSMP_GetCurrentSystemTime(nullptr);
    const u8 number = u8(number_of(link));
    if (heard.ToAllAt && heard.Link != number && now - heard.ToAllAt < OS_HZ)
        return true;
    heard.Link = number;
    heard.ToAllAt = this_moment();
    return false;
}

// A host of ours that went next door speaks there under its own address. That doesn't say that the links meet.
static bool has_gone_there(VSMP_ADAPTER *pAd, const WDEV *link, const u8 *source)
{
    if (links_meet(pAd, link)) // then others are noted, too
        return false;
    const u32 now = VSMP_GetCurrentSystemTime(nullptr);
    return std::ranges::any_of(places_of(pAd, source), [&](const HEARD_NEXT_DOOR &host) {
        return host.ToAllAt && same_address(host.Addr, source) && now - host.ToAllAt < 2 * OS_HZ;
    });
}

// Repeaters put their own address into what they pass on, but leave its IP address. Empty: it has none.
using Speaker = std::array<u8, ADDR_LEN>; // as no address of a card
static Speaker speaker_of(const NDIS_PACKET *pkt)
{
    constexpr struct {
        u16 type;
        u32 at, else_at; // whoever has none yet asks for one: by ARP, DHCP or as a neighbour
        u32 protocol_at; // others without one say all the same, such as which groups they are in
        u8 protocol;
    } kinds[] = {{ETHER_ARP, 14, 24, 1, 1}, {ETHER_IPV4, 12, 32, 9, 17}, {ETHER_IPV6, 20, 60, 6, 58}};
    const FrameView frame{{pkt->data, pkt->len - pkt->data_len}};
    const u32 tag = frame.get_be16(12) == ETHER_VLAN ? VLAN_TAG_LEN : 0;
    for (const auto &kind : kinds)
        if (const FrameView packet = frame.from(ETH_HEADER_LEN + tag); frame.get_be16(12 + tag) == kind.type) {
            const bool has_one = packet.get_be32(kind.at);
            if (!has_one && packet.byte(kind.protocol_at) != kind.protocol)
                return {};
            const u32 at = has_one ? kind.at : kind.else_at;
            const bool claims = packet.get_be32(at) == packet.get_be32(kind.else_at);
            const u8 mark = u8(kind.type + claims);
            return {0xFF, mark, packet.byte(at), packet.byte(at + 1), packet.byte(at + 2), packet.byte(at + 3)};
        }
    return {};
}

// --- whether a bridge joins them ----------------------------------------------------------------------------------------
// Without one each link has an address or hosts of its own, and all that is for all is for them, too.
static bool are_bridged(VSMP_ADAPTER *pAd)
{
    constexpr s32 patience = 300 * OS_HZ;
    const u32 at = house_of(pAd).BridgedAt;
    return at && s32(VSMP_GetCurrentSystemTime(nullptr) - at) < patience;
}

static void look_for_bridge(VSMP_ADAPTER *pAd, const WDEV *link, const u8 *source)
{
    if (are_two() && (lives_next_door(pAd, source) || has_passed_another(pAd, link, source)))
        house_of(pAd).BridgedAt = VSMP_GetCurrentSystemTime(nullptr) | 1;
}

// One sender's films may come over different links: an access point sends each where somebody watches it.
bool comes_twice(VSMP_ADAPTER *pAd, const WDEV *link, const u8 *source, const u8 *group)
{
    if (!links_meet(pAd, link) || !are_bridged(pAd))
        return false;
    u8 stream[ADDR_LEN]; // what is for everybody goes by the sender alone
    for (u32 i = 0; i < ADDR_LEN; i++)
        stream[i] = source[i] ^ u8(~group[i]);
    return has_passed_another(pAd, link, stream);
}

// Null: it has none, or that link is down.
static const WDEV *link_of_station(VSMP_ADAPTER *card, const u8 *host)
{
    const MAC_TABLE_ENTRY *station = MacTableLookup(card, host);
    const bool is_ours = station && station->EntryType == ENTRY_TYPE_STA_CLIENT;
    const WDEV *of_bss = is_ours && station->func_tb_idx < std::size(card->CliLinkMap)
                             ? card->CliLinkMap[station->func_tb_idx].pCliWdev
                             : nullptr;
    return of_bss && card->ApCfg.ApCliTab[of_bss->func_idx % MAX_APCLI_NUM].bValid ? of_bss : nullptr;
}

// Of the links that lead where this one does. Whichever of them asks, the answer is the same.
static const WDEV *link_of_host(const Repeater &house, const WDEV *link, const u8 *host)
{
    const auto leads_there = [&, number = number_of(link)](const WDEV *other) {
        return other && lead_to_one(house, number, number_of(other));
    };
    const WDEV *of_client = nullptr, *of_bss = nullptr, *first = nullptr;
    each_card([&](VSMP_ADAPTER *card) {
        const REPT_CLI_ENTRY *client =
            card->ApCfg.RepeaterEnable ? VSMPLookupRepeaterCliEntry(card, TRUE, host, TRUE) : nullptr;
        if (client && !of_client && leads_there(client->wdev))
            of_client = client->wdev;
        if (const WDEV *its_link = link_of_station(card, host); !of_bss && leads_there(its_link))
            of_bss = its_link;
        for (const APCLI_ENTRY &entry : card->ApCfg.ApCliTab)
            if (entry.bValid && !first && leads_there(&entry.wdev))
                first = &entry.wdev;
    });
    return of_client ? of_client : of_bss ? of_bss : first;
}

static bool takes(VSMP_ADAPTER *pAd, const WDEV *link, const NDIS_PACKET *pkt)
{
    const u8 *source = pkt->data + ADDR_LEN;
    const bool to_group = pkt->data[0] & 1;
    if (same_address(source, link->if_addr))
        return true;
    if (to_group)
        look_for_bridge(pAd, link, source);
    if (!links_meet(pAd, link) || !are_bridged(pAd))
        return true;
    const Repeater &house = house_of(pAd);
    const HEARD_NEXT_DOOR *heard = who_has_spoken(pAd, source);
    const bool has_come_from_there = heard && lead_to_one(house, number_of(link), heard->From);
    return !has_come_from_there && (!to_group || link_of_host(house, link, source) == link);
}

bool is_for_link(VSMP_ADAPTER *pAd, const WDEV *link, const NDIS_PACKET *pkt)
{
    const u8 *source = pkt->data + ADDR_LEN;
    const bool to_group = pkt->data[0] & 1;
    if (!takes(pAd, link, pkt))
        return false;
    if (const Speaker speaker = to_group && !lives_next_door(pAd, source) ? speaker_of(pkt) : Speaker{}; speaker[0])
        note_passage(pAd, link, speaker.data());
    return true;
}

bool comes_back(VSMP_ADAPTER *pAd, const NDIS_PACKET *pkt)
{
    const HEARD_NEXT_DOOR *sent = are_two() && are_bridged(pAd) ? who_has_spoken(pAd, speaker_of(pkt).data()) : nullptr;
    const WDEV *link = nullptr, *sender = nullptr;
    each_card([&](const VSMP_ADAPTER *card) {
        for (const APCLI_ENTRY &entry : card->ApCfg.ApCliTab) {
            link = entry.wdev.if_dev == pkt->dev ? &entry.wdev : link;
            sender = sent && number_of(&entry.wdev) == sent->From ? &entry.wdev : sender;
        }
    });
    if (!link || !sender || sender == link || has_gone_there(pAd, link, pkt->data + ADDR_LEN))
        return false;
    notice_that_links_meet(pAd, link, sender);
    return true;
}

// --- two repeaters of one name -----------------------------------------------------------------------------------------
// 0: both addresses are of one card. Its networks and links differ in a few bits, and in all of the first byte where
// they keep clear of other cards.
static s32 compare_cards(const u8 *a, const u8 *b)
{
    constexpr u8 of_card[ADDR_LEN] = {0, 0xEF, 0xFF, 0x0F, 0xFF, 0xFF};
    s32 order = 0;
    for (u32 i = 0; i < ADDR_LEN && !order; i++)
        order = (a[i] & of_card[i]) - (b[i] & of_card[i]);
    return order;
}

static bool has_joined(const VSMP_ADAPTER *pAd, const u8 *bssid, bool by_key)
{
    return std::ranges::any_of(pAd->MacTab.Content, [&](const MAC_TABLE_ENTRY &entry) {
        return entry.EntryType == ENTRY_TYPE_STA_CLIENT && !same_address(entry.Addr, bssid) &&
               !compare_cards(entry.Addr, bssid) && has_key(entry.SecConfig) == by_key &&
               pAd->MacTab.tr_entry[entry.wcid].PortSecured == PORT_SECURED;
    });
}

// Without a key anybody may come in under such an address: he says nothing about a link that has one.
static bool counts_as_joined(const VSMP_ADAPTER *card, const u8 *bssid, bool by_key)
{
    return has_joined(card, bssid, true) || (!by_key && has_joined(card, bssid, false));
}

static bool has_joined_another_card(const VSMP_ADAPTER *pAd, const u8 *bssid, bool by_key)
{
    bool has = false;
    each_card([&](const VSMP_ADAPTER *card) { has |= card != pAd && counts_as_joined(card, bssid, by_key); });
    return has;
}

bool has_joined_us(const VSMP_ADAPTER *pAd, const WDEV *link, const u8 *bssid)
{
    const bool by_key = has_key(link->SecConfig);
    return counts_as_joined(pAd, bssid, by_key) || has_joined_another_card(pAd, bssid, by_key);
}

// Both cards see how both links logged in, and come to one result: who has no key leaves, or else the smaller address.
// Who has joined another card of ours sees only that one, and stays.
bool has_to_yield(const VSMP_ADAPTER *pAd, const WDEV *link, const MAC_TABLE_ENTRY *root)
{
    const bool by_key = has_key(root->SecConfig);
    return (!by_key && has_joined(pAd, root->Addr, true)) ||
           (compare_cards(link->if_addr, root->Addr) < 0 && has_joined(pAd, root->Addr, by_key)) ||
           has_joined_another_card(pAd, root->Addr, by_key);
}
