#include "ql_wifi/embedded/common/transmit/ip_gather.h"

#include "ql_wifi/embedded/common/frames/ethernet.h"
#include "ql_wifi/embedded/common/frames/frame_view.h"
#include "ql_wifi/embedded/common/transmit/tx_swq.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/os/linux/time.h"

namespace {

// Highest number of datagrams in one queue. For a further datagram, the oldest is dropped.
constexpr u32 RECORDS_MAX = 64;
// Each call of vsmp_IpAssembleHandle() drops the incomplete datagrams that are older than this number of ticks.
constexpr u32 RECORD_TIMEOUT = 100000;

struct Datagram { // header fields that are equal in all fragments of a datagram
    u8 wcid, protocol;
    u8 addresses[8];
    u16 id;
    bool operator==(const Datagram &) const = default;
};

struct IP_GATHER_RECORD {
    ListLink list;
    PacketList packets;
    Datagram of;
    u32 len;     // total payload of the held fragments, in bytes
    u32 created; // ticks
};

struct Fragment {
    bool valid; // false: the packet contains no valid fragment of an IPv4 datagram
    bool more;
    u32 offset; // bytes
    u32 len;    // length of the payload in bytes
    Datagram of;
};

FrameView ipv4_header_of(const NDIS_PACKET *pkt)
{
    const FrameView frame{{pkt->data, pkt->len - pkt->data_len}};
    u32 type_at = 12;
    if (frame.get_be16(type_at) <= ETHER_LENGTH_MAX)
        type_at += LLC_SNAP_LEN;
    if (frame.get_be16(type_at) == ETHER_VLAN)
        type_at += VLAN_TAG_LEN;
    return frame.get_be16(type_at) == ETHER_IPV4 ? frame.from(type_at + 2) : FrameView{};
}

Fragment parse_ip_fragment(const NDIS_PACKET *pkt, u8 wcid)
{
    constexpr u32 shortest_header = 20, flags_at = 6, addresses_at = 12;
    constexpr u16 more_fragments = 0x2000, offset_mask = 0x1FFF;
    const FrameView ip = ipv4_header_of(pkt);
    const u16 flags = ip.get_be16(flags_at);
    const u32 header_len = 4 * (ip.byte(0) & 0xF), total_len = ip.get_be16(2);
    if (!(flags & (more_fragments | offset_mask)) || header_len < shortest_header || total_len <= header_len ||
        !ip.has(total_len))
        return {};
    Fragment fragment{.valid = true,
                      .more = (flags & more_fragments) != 0,
                      .offset = 8u * (flags & offset_mask),
                      .len = total_len - header_len,
                      .of = {.wcid = wcid, .protocol = ip.byte(9), .id = ip.get_be16(4)}};
    os_move_mem(fragment.of.addresses, &ip.left[addresses_at], sizeof fragment.of.addresses);
    return fragment;
}

// --- records of datagrams. Bottom halves are disabled ---------------------------------------------------------------

void free_datagram_record(VSMP_ADAPTER *pAd, IP_GATHER_RECORD *record)
{
    while (NDIS_PACKET *pkt = packet_list_remove_head(&record->packets))
        VSMPFreeNdisPacket(pAd, pkt);
    list_del(&record->list);
    os_free_mem(record);
    pAd->IpAssembleNum--;
}

using Records = ListEach<&IP_GATHER_RECORD::list>;

void free_expired_datagram_records(VSMP_ADAPTER *pAd)
{
    const u32 now = VSMP_GetCurrentSystemTick(nullptr);
    for (ListLink &head : pAd->IpAssembleHead)
        for (IP_GATHER_RECORD &record : Records(&head))
            if (now - record.created > RECORD_TIMEOUT)
                free_datagram_record(pAd, &record);
}

IP_GATHER_RECORD *find_datagram_record(ListLink *head, const Datagram &datagram)
{
    for (IP_GATHER_RECORD &record : Records(head))
        if (record.of == datagram)
            return &record;
    return nullptr;
}

IP_GATHER_RECORD *create_datagram_record(VSMP_ADAPTER *pAd, ListLink *head, const Fragment &first)
{
    u32 num = 0;
    for ([[maybe_unused]] IP_GATHER_RECORD &record : Records(head))
        num++;
    if (num >= RECORDS_MAX)
        free_datagram_record(pAd, list_entry<&IP_GATHER_RECORD::list>(head->prev)); // the oldest record
    auto *record = os_alloc_zeroed<IP_GATHER_RECORD>(pAd);
    if (!record)
        return nullptr;
    record->of = first.of;
    record->created = VSMP_GetCurrentSystemTick(nullptr);
    list_prepend(head, &record->list);
    pAd->IpAssembleNum++;
    return record;
}

// Drops the oldest datagram if more than TX_SWQ_SIZE (512) fragments in a queue wait for the rest of their datagrams.
void drop_oldest_datagram_above_limit(VSMP_ADAPTER *pAd, ListLink *head)
{
    u32 waiting = 0;
    for (const IP_GATHER_RECORD &record : Records(head))
        waiting += record.packets.Number;
    if (waiting > TX_SWQ_SIZE)
        free_datagram_record(pAd, list_entry<&IP_GATHER_RECORD::list>(head->prev)); // the oldest record
}

} // namespace

bool is_ip_fragment(const NDIS_PACKET *pkt) { return parse_ip_fragment(pkt, 0).valid; }

int vsmp_IpAssembleHandle(VSMP_ADAPTER *pAd, TR_ENTRY *peer, NDIS_PACKET *pkt, u8 que_idx)
{
    BhOff guard;
    if (pAd->IpAssembleNum)
        free_expired_datagram_records(pAd);
    const Fragment fragment = parse_ip_fragment(pkt, peer->wcid);
    if (!fragment.valid)
        return IP_GATHER_NONE;

    ListLink *head = &pAd->IpAssembleHead[que_idx];
    IP_GATHER_RECORD *record = find_datagram_record(head, fragment.of);
    if (!record && !fragment.offset)
        record = create_datagram_record(pAd, head, fragment);
    // No record: the first fragment of the datagram was not collected, for example because the fast path has sent it.
    // This packet is then sent alone, or dropped if it needs 802.11 fragmentation.
    if (!record && packet_control_block(pkt).fragments < 2)
        return IP_GATHER_NONE;
    if (!record) {
        VSMPFreeNdisPacket(pAd, pkt);
        return IP_GATHER_DROPPED;
    }
    packet_list_append(&record->packets, pkt);
    record->len += fragment.len;
    if (fragment.more) {
        drop_oldest_datagram_above_limit(pAd, head);
        return IP_GATHER_TAKEN;
    }

    // Compares lengths, not the number of fragments, because a router may have fragmented some of the fragments again.
    const bool whole = record->len == fragment.offset + fragment.len;
    const bool queued = whole && vsmp_enq_req(pAd, nullptr, que_idx, peer, FALSE, &record->packets);
    free_datagram_record(pAd, record); // also frees the fragments that were not queued
    return queued ? IP_GATHER_TAKEN : IP_GATHER_DROPPED;
}

void ip_gather_free_fragments(VSMP_ADAPTER *pAd, u8 wcid)
{
    if (!pAd->IpAssembleNum)
        return;
    BhOff guard;
    for (ListLink &head : pAd->IpAssembleHead)
        for (IP_GATHER_RECORD &record : Records(&head))
            if (wcid == WCID_NONE || record.of.wcid == wcid)
                free_datagram_record(pAd, &record);
}
