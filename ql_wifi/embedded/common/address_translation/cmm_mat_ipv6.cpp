// Address translation for IPv6. Also replaces the hosts' MAC addresses in neighbour discovery messages.
#include "ql_wifi/embedded/common/address_translation/mat_proto.h"
#include "ql_wifi/embedded/common/address_translation/mat_table.h"
#include "ql_wifi/embedded/common/frames/udp_checksum.h"
#include "ql_wifi/os/linux/packet.h"

namespace {

constexpr u32 IPV6_HEADER_LEN = 40, SOURCE_AT = 8, DEST_AT = 24, ADDRESS_LEN = 16;
constexpr u32 AGE_LIMIT = 30000; // ticks
constexpr u8 IPV6_LOOPBACKADDR[ADDRESS_LEN] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1};

// --- table of IPv6 addresses ---------------------------------------------------------------------------------------
u32 hash_bucket_of_ipv6(const u8 *addr) { return (addr[10] ^ addr[13] ^ addr[14] ^ addr[15]) % MAT_BUCKET_NUM; }

bool IPv6MacTable_init(MAT_CFG *pMatCfg)
{
    if (!mat_alloc_table(pMatCfg, &pMatCfg->IPv6MacTable,
                         "IPMacTable_init(): Allocate memory for IPv6MacTable failed!\n"))
        return false;
    if (pMatCfg->IPv6MacTable->valid) {
        LOG(LOG_CLIENT, LOG_TRACE, "%s(): IPv6MacTable already inited!\n", __func__);
        return true;
    }
    return mat_add_default_entry_and_enable(pMatCfg, pMatCfg->IPv6MacTable);
}

bool IPv6MacTable_release(MAT_CFG *pMatCfg)
{
    mat_free_table(&pMatCfg->IPv6MacTable);
    return true;
}

auto match_ipv6_address(const u8 *addr)
{
    return [addr](const IPV6MAC_ENTRY &known) { return os_equal_mem(known.ipv6Addr, addr, ADDRESS_LEN); };
}

void IPv6MacTableUpdate(MAT_CFG *pMatCfg, const u8 *mac, const u8 *addr)
{
    const bool is_host_address =
        addr[0] != 0xFF && !is_zero({addr, ADDRESS_LEN}) && !os_equal_mem(addr, IPV6_LOOPBACKADDR, ADDRESS_LEN);
    if (!is_host_address || !is_valid_unicast_address(mac) || !mat_table_is_valid(pMatCfg->IPv6MacTable))
        return;
    IPV6MAC_ENTRY *entry = mat_find_or_add_entry(pMatCfg, pMatCfg->IPv6MacTable, hash_bucket_of_ipv6(addr), AGE_LIMIT,
                                                 match_ipv6_address(addr));
    if (!entry) {
        LOG(LOG_CLIENT, LOG_ERROR, "IPv6MacTableUpdate():Insertion failed!\n");
        return;
    }
    os_move_mem(entry->ipv6Addr, addr, ADDRESS_LEN);
    os_move_mem(entry->macAddr, mac, ADDR_LEN);
}

// --- neighbour discovery -------------------------------------------------------------------------------------------
enum : u8 {
    HOP_BY_HOP = 0,
    TCP = 6,
    UDP = 17,
    ROUTING = 43,
    FRAGMENT = 44,
    ICMPV6 = 58,
    NOTHING = 59,
    DEST_OPTIONS = 60
};

// Returns the ICMPv6 message of a packet. Empty: the packet has none, or contains only a fragment of the message.
FrameView find_icmpv6_message(FrameView ip)
{
    const u32 end = IPV6_HEADER_LEN + ip.get_be16(4);
    if (!ip.has(end))
        return {};
    ip.left = ip.left.first(end); // removes padding at the end of the Ethernet frame

    u32 at = IPV6_HEADER_LEN;
    for (u8 next = ip.byte(6); at < end;) {
        const FrameView header = ip.from(at);
        switch (next) {
        case HOP_BY_HOP:
        case ROUTING:
        case DEST_OPTIONS:
            at += (header.byte(1) + 1) * 8;
            break;
        case FRAGMENT:
            // A fragment has an offset, or the flag "more fragments". The checksum covers the whole message, so it
            // can't be updated in a fragment.
            if (header.get_be16(2) & 0xFFF9)
                return {};
            at += 8;
            break;
        case ICMPV6:
            return header;
        case TCP:
        case UDP:
        case NOTHING:
            return {};
        default:
            LOG(LOG_CLIENT, LOG_TRACE, "IPv6ExtHdrHandle failed!\n");
            return {};
        }
        next = header.byte(0);
    }
    return {};
}

struct ND_MESSAGE {
    u8 type, options_at;
    // Type of the option that contains the MAC address to replace.
    u8 option;
};
constexpr u8 SOURCE_ADDR = 1, TARGET_ADDR = 2;
constexpr ND_MESSAGE kNdMessages[] = {
    {133, 8, SOURCE_ADDR},  // router solicitation
    {134, 16, SOURCE_ADDR}, // router advertisement
    {135, 24, SOURCE_ADDR}, // neighbour solicitation
    {136, 24, TARGET_ADDR}, // neighbour advertisement
    {137, 40, TARGET_ADDR}, // redirect
};

// Returns the offset of the MAC address that the caller replaces by the frame's new source address. 0: the message
// contains no such address.
u32 find_sender_mac_in_nd_message(FrameView message, const u8 *source)
{
    const u8 type = message.byte(0);
    const auto *known = std::ranges::find(kNdMessages, type, &ND_MESSAGE::type);
    if (known == std::end(kNdMessages)) {
        LOG(LOG_CLIENT, LOG_TRACE, "Un-supported ICMPv6 msg type(0x%x)! Ignore it\n", type);
        return 0;
    }
    // Duplicate address detection: the sender has no IP address yet, and the message contains no MAC address.
    if (is_zero({source, ADDRESS_LEN}))
        return 0;

    constexpr u32 header_len = 2;
    for (u32 at = known->options_at; message.has(at + header_len + ADDR_LEN); at += message.byte(at + 1) * 8) {
        if (message.byte(at + 1) == 0)
            return 0;
        if (message.byte(at) == known->option)
            return at + header_len;
    }
    return 0;
}

void update_icmpv6_checksum(std::span<u8> message, const u8 *addresses)
{
    constexpr u32 checksum_at = 2;
    message[checksum_at] = message[checksum_at + 1] = 0;
    if (message.size() % 4)
        return;
    // The checksum also covers a pseudo header with both addresses, the length and the protocol. The length is below 64
    // KB, so it fits into one 16-bit word.
    const u32 start = u32(message.size()) + ICMPV6;
    const u32 sum = ones_complement_sum16(message, ones_complement_sum16({addresses, 2 * ADDRESS_LEN}, start));
    const be16 checksum = u16(~sum);
    os_move_mem(&message[checksum_at], &checksum, sizeof checksum);
}

// --- transmit and receive ------------------------------------------------------------------------------------------
NDIS_PACKET *MATProto_IPv6_Tx(MAT_CFG *pMatCfg, NDIS_PACKET *pkt, u32 ip_at, const u8 *own)
{
    const FrameView ip = view_of(pkt).from(ip_at);
    if (!ip.has(IPV6_HEADER_LEN))
        return nullptr;
    const u8 *source = &ip.left[SOURCE_AT];
    IPv6MacTableUpdate(pMatCfg, source_address_of(pkt), source);

    const FrameView message = find_icmpv6_message(ip);
    const u32 addr_at = message.size() ? find_sender_mac_in_nd_message(message, source) : 0;
    if (!addr_at)
        return nullptr;
    const u32 message_at = u32(message.left.data() - pkt->data);
    NDIS_PACKET *work = copy_packet_if_not_writable(pkt, 0);
    if (!work)
        return nullptr;
    const std::span<u8> changed = bytes_of(work).subspan(message_at, message.size());
    os_move_mem(&changed[addr_at], own, ADDR_LEN);
    update_icmpv6_checksum(changed, &bytes_of(work)[ip_at + SOURCE_AT]);
    return work == pkt ? nullptr : work;
}

const u8 *MATProto_IPv6_Rx(MAT_CFG *pMatCfg, NDIS_PACKET *pkt, u32 ip_at)
{
    const FrameView ip = view_of(pkt).from(ip_at);
    MAT_TABLE<IPV6MAC_ENTRY> *table = pMatCfg->IPv6MacTable;
    if (!ip.has(IPV6_HEADER_LEN) || !mat_table_is_valid(table))
        return nullptr;
    const u8 *dest = &ip.left[DEST_AT];
    if (dest[0] == 0xFF) {
        table->group_addr[0] = table->group_addr[1] = 0x33;
        os_move_mem(table->group_addr + 2, dest + 12, 4);
        return table->group_addr;
    }
    const IPV6MAC_ENTRY *entry = mat_find_and_refresh_entry(table, hash_bucket_of_ipv6(dest), match_ipv6_address(dest));
    return entry ? entry->macAddr : table->slot[MAT_DEFAULT_SLOT]->macAddr;
}

} // namespace

extern const MAT_PROTO_HANDLE MATProtoIPv6Handle{IPv6MacTable_init, MATProto_IPv6_Tx, MATProto_IPv6_Rx,
                                                 IPv6MacTable_release};

void dumpIPv6MacTb(const MAT_CFG *pMatCfg, int bucket)
{
    if (!mat_table_is_valid(pMatCfg->IPv6MacTable)) {
        LOG(LOG_CFG, LOG_OFF, "%s():IPv6MacTable not init yet, so cannot do dump!\n", __func__);
        return;
    }
    LOG(LOG_CFG, LOG_OFF, "%s():\n", __func__);
    mat_dump_table(pMatCfg->IPv6MacTable, bucket, [](int slot, const IPV6MAC_ENTRY &entry) {
        const FrameView ip{entry.ipv6Addr};
        LOG(LOG_CFG, LOG_OFF, "IPv6Mac[%d]:\n", slot);
        LOG(LOG_CFG, LOG_OFF, "\t:IPv6=%04x:%04x:%04x:%04x:%04x:%04x:%04x:%04x,Mac=%pM, lastTime=0x%lx, next=%p\n",
            ip.get_be16(0), ip.get_be16(2), ip.get_be16(4), ip.get_be16(6), ip.get_be16(8), ip.get_be16(10),
            ip.get_be16(12), ip.get_be16(14), entry.macAddr, entry.lastTime, static_cast<const void *>(entry.next));
    });
}
