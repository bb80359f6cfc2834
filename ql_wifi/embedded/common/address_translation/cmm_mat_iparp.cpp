// Address translation for IPv4 and ARP, which share a table. Also replaces the hosts' MAC addresses in DHCP messages.
#include "ql_wifi/embedded/ap/client/ap_repeater.h"
#include "ql_wifi/embedded/common/address_translation/cmm_mat.h"
#include "ql_wifi/embedded/common/address_translation/mat_proto.h"
#include "ql_wifi/embedded/common/address_translation/mat_table.h"
#include "ql_wifi/embedded/common/frames/udp_checksum.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/records/adapter.h"

namespace {

constexpr u32 IP_HEADER_LEN = 20, IP_SOURCE_AT = 12, IP_DEST_AT = 16, IP_LEN = 4;
constexpr u32 AGE_LIMIT = 30000; // ticks

// --- table of IPv4 addresses ---------------------------------------------------------------------------------------
u32 read_ipv4_address(FrameView view, u32 at)
{
    u32 addr = 0;
    if (view.has(at + IP_LEN))
        os_move_mem(&addr, &view.left[at], IP_LEN);
    return addr;
}

u32 hash_bucket_of_ipv4(u32 addr) { return (addr ^ addr >> 8 ^ addr >> 16 ^ addr >> 24) % MAT_BUCKET_NUM; }
// True: the first byte of the address, which is the lowest byte of "addr", is 224 to 239.
bool is_ipv4_multicast(u32 addr) { return (addr & 0xF0) == 0xE0; }

bool IPMacTable_init(MAT_CFG *pMatCfg)
{
    if (!mat_alloc_table(pMatCfg, &pMatCfg->IPMacTable, "IPMacTable_init(): Allocate memory for IPMacTable failed!\n"))
        return false;
    if (pMatCfg->IPMacTable->valid) {
        LOG(LOG_CLIENT, LOG_TRACE, "%s(): IPMacTable already inited!\n", __func__);
        return true;
    }
    return mat_add_default_entry_and_enable(pMatCfg, pMatCfg->IPMacTable);
}

bool IPMacTable_release(MAT_CFG *pMatCfg)
{
    mat_free_table(&pMatCfg->IPMacTable);
    return true;
}

bool IPMacTableUpdate(MAT_CFG *pMatCfg, const u8 *mac, u32 addr)
{
    if (!mat_table_is_valid(pMatCfg->IPMacTable))
        return false;
    IPMAC_ENTRY *entry = mat_find_or_add_entry(pMatCfg, pMatCfg->IPMacTable, hash_bucket_of_ipv4(addr), AGE_LIMIT,
                                               [addr](const IPMAC_ENTRY &known) { return known.ipAddr == addr; });
    if (!entry)
        return false;
    entry->ipAddr = addr;
    os_move_mem(entry->macAddr, mac, ADDR_LEN);
    return true;
}

const u8 *IPMacTableLookUp(MAT_TABLE<IPMAC_ENTRY> *table, u32 addr)
{
    if (!mat_table_is_valid(table))
        return nullptr;
    if (is_ipv4_multicast(addr)) {
        const u8 group[ADDR_LEN] = {0x01, 0x00, 0x5E, u8(addr >> 8 & 0x7F), u8(addr >> 16), u8(addr >> 24)};
        os_move_mem(table->group_addr, group, ADDR_LEN);
        return table->group_addr;
    }
    const IPMAC_ENTRY *entry = mat_find_and_refresh_entry(
        table, hash_bucket_of_ipv4(addr), [addr](const IPMAC_ENTRY &known) { return known.ipAddr == addr; });
    return entry ? entry->macAddr : table->slot[MAT_DEFAULT_SLOT]->macAddr;
}

// --- DHCP ----------------------------------------------------------------------------------------------------------
constexpr u8 UDP = 17, NO_OPTIONS = 0x45;
constexpr u16 SERVER_PORT = 67, CLIENT_PORT = 68;
constexpr u32 UDP_HEADER_LEN = 8, UDP_CHECKSUM_OFFSET = 6;
constexpr u32 FLAGS_AT = UDP_HEADER_LEN + 10, CLIENT_ADDR_AT = UDP_HEADER_LEN + 28, MAGIC_AT = UDP_HEADER_LEN + 236;
constexpr u32 MAGIC = 0x63825363;
constexpr u16 DHCP_BROADCAST_FLAG = 0x8000;
constexpr u8 OPTION_PAD = 0, OPTION_CLIENT_ID = 61, OPTION_END = 255;

// Returns a packet's UDP datagram from port "from" to port "to", with its UDP header. Empty: the packet has no such
// datagram, is a fragment, is too short for DHCP, or has options in its IP header.
std::span<u8> find_dhcp_datagram(const NDIS_PACKET *pkt, u32 ip_at, u16 from, u16 to)
{
    const FrameView ip = view_of(pkt).from(ip_at), udp = ip.from(IP_HEADER_LEN);
    const bool whole = (ip.get_be16(6) & 0x3FFF) == 0; // a fragment has an offset, or the flag "more fragments"
    const u32 len = udp.get_be16(4);
    if (ip.byte(9) != UDP || ip.byte(0) != NO_OPTIONS || !whole || udp.get_be16(0) != from || udp.get_be16(2) != to ||
        len < MAGIC_AT || !udp.has(len))
        return {};
    return bytes_of(pkt).subspan(ip_at + IP_HEADER_LEN, len);
}

void update_udp_checksum(NDIS_PACKET *pkt, std::span<u8> udp)
{
    udp[UDP_CHECKSUM_OFFSET] = udp[UDP_CHECKSUM_OFFSET + 1] = 0;
    const u16 checksum = VSMP_UDP_Checksum(pkt);
    os_move_mem(&udp[UDP_CHECKSUM_OFFSET], &checksum, sizeof checksum);
}

// Sets the flag that requests a broadcast reply from the DHCP server. The root access point may have no station with
// the MAC address in the request, and a unicast reply would be lost. False: the request is unchanged.
bool set_dhcp_broadcast_flag(std::span<u8> udp)
{
    const FrameView view{udp};
    if (view.get_be16(FLAGS_AT) == DHCP_BROADCAST_FLAG)
        return false;
    LOG(LOG_CLIENT, LOG_TRACE, "the DHCP flag is a unicast, dhcp_magic=%02x:%02x:%02x:%02x\n", view.byte(MAGIC_AT),
        view.byte(MAGIC_AT + 1), view.byte(MAGIC_AT + 2), view.byte(MAGIC_AT + 3));
    if (view.get_be32(MAGIC_AT) != MAGIC)
        return false;
    LOG(LOG_CLIENT, LOG_TRACE, "dhcp magic macthed!\n");
    udp[FLAGS_AT] = DHCP_BROADCAST_FLAG >> 8;
    udp[FLAGS_AT + 1] = 0;
    return true;
}

// Returns the offset of the client identifier option in the UDP datagram. 0: there is no such option.
u32 find_dhcp_client_id_option(FrameView udp)
{
    if (udp.get_be32(MAGIC_AT) != MAGIC)
        return 0;
    for (u32 at = MAGIC_AT + 4; udp.has(at + 1) && udp.byte(at) != OPTION_END;) {
        if (udp.byte(at) == OPTION_CLIENT_ID)
            return at;
        at += udp.byte(at) == OPTION_PAD ? 1 : 2u + udp.byte(at + 1);
    }
    return 0;
}

// Returns the MAC address in the client identifier option, which begins with a type byte. Empty: the option contains no
// MAC address.
std::span<u8> find_mac_in_dhcp_client_id(std::span<u8> udp)
{
    constexpr u32 header_len = 2, type_len = 1;
    const FrameView view{udp};
    const u32 at = find_dhcp_client_id_option(view), addr_at = at + header_len + type_len;
    if (!at || view.byte(at + 1) < type_len + ADDR_LEN || !view.has(addr_at + ADDR_LEN))
        return {};
    return udp.subspan(addr_at, ADDR_LEN);
}

void save_and_replace_dhcp_client_id(std::span<u8> udp, REPT_CLI_ENTRY *client)
{
    const u8 *own = client->FakeMac;
    const std::span<u8> addr = find_mac_in_dhcp_client_id(udp);
    if (addr.empty())
        return;
    LOG(LOG_CLIENT, LOG_TRACE, "Client Identifier found, change Hardware Address to %pM\n", own);
    os_move_mem(client->DhcpId, addr.data(), ADDR_LEN);
    os_move_mem(addr.data(), own, ADDR_LEN);
}

// Returns the connected repeater client whose address replaces the host's address. Null: there is no such client. The
// caller writes the client's address into all DHCP requests of the host, even if another link sends them: a server
// renews a lease only for the same MAC address.
REPT_CLI_ENTRY *find_connected_repeater_client(VSMP_ADAPTER *pAd, const u8 *host)
{
    REPT_CLI_ENTRY *client =
        uses_repeater_client_addresses(pAd->ApCfg) ? VSMPLookupRepeaterCliEntry(pAd, TRUE, host, TRUE) : nullptr;
    return client && client->bValid ? client : nullptr;
}

// --- transmit and receive ------------------------------------------------------------------------------------------
NDIS_PACKET *MATProto_IP_Tx(MAT_CFG *pMatCfg, NDIS_PACKET *pkt, u32 ip_at, const u8 *own)
{
    const u32 source = read_ipv4_address(view_of(pkt).from(ip_at), IP_SOURCE_AT);
    if (source && is_valid_unicast_address(source_address_of(pkt)))
        IPMacTableUpdate(pMatCfg, source_address_of(pkt), source);

    if (find_dhcp_datagram(pkt, ip_at, CLIENT_PORT, SERVER_PORT).empty())
        return nullptr;
    NDIS_PACKET *work = copy_packet_if_not_writable(pkt, 0);
    if (!work)
        return nullptr;

    const std::span<u8> udp = find_dhcp_datagram(work, ip_at, CLIENT_PORT, SERVER_PORT);
    LOG(LOG_CLIENT, LOG_TRACE, "is bootp packet! bootpFlag=0x%x\n", FrameView{udp}.get_be16(FLAGS_AT));
    REPT_CLI_ENTRY *proxy = find_connected_repeater_client(pMatCfg->pPriv, &udp[CLIENT_ADDR_AT]);
    const bool unicast_reply_arrives =
        proxy && same_address(own, proxy->FakeMac) && pMatCfg->pPriv->CommonCfg.DhcpUcEnable == 1;
    const bool changed = !unicast_reply_arrives && set_dhcp_broadcast_flag(udp);
    if (proxy) {
        os_move_mem(&udp[CLIENT_ADDR_AT], proxy->FakeMac, ADDR_LEN);
        save_and_replace_dhcp_client_id(udp, proxy);
    }
    if (changed || proxy)
        update_udp_checksum(work, udp);
    return work == pkt ? nullptr : work;
}

const u8 *MATProto_IP_Rx(MAT_CFG *pMatCfg, NDIS_PACKET *pkt, u32 ip_at)
{
    const FrameView ip = view_of(pkt).from(ip_at);
    if (!ip.has(IP_HEADER_LEN))
        return nullptr;
    const u32 dest = read_ipv4_address(ip, IP_DEST_AT);
    const u8 *host = IPMacTableLookUp(pMatCfg->IPMacTable, dest);
    VSMP_ADAPTER *pAd = pMatCfg->pPriv;
    if (!pAd) {
        LOG(LOG_CLIENT, LOG_ERROR, "%s():ERROR! pAd is null!\n", __func__);
        return host;
    }

    const std::span<u8> udp = uses_repeater_client_addresses(pAd->ApCfg)
                                  ? find_dhcp_datagram(pkt, ip_at, SERVER_PORT, CLIENT_PORT)
                                  : std::span<u8>{};
    if (!udp.empty() && restore_host_mac_in_dhcp_reply(pAd, udp))
        update_udp_checksum(pkt, udp);
    return host;
}

constexpr u32 ARP_LEN = 28, ARP_SENDER_MAC_AT = 8, ARP_SENDER_IP_AT = 14, ARP_TARGET_MAC_AT = 18, ARP_TARGET_IP_AT = 24;

NDIS_PACKET *MATProto_ARP_Tx(MAT_CFG *pMatCfg, NDIS_PACKET *pkt, u32 arp_at, const u8 *own)
{
    const FrameView arp = view_of(pkt).from(arp_at);
    constexpr u16 ethernet = 1, request = 1, reply = 2;
    const u16 opcode = arp.get_be16(6);
    if (!arp.has(ARP_LEN) || arp.get_be16(0) != ethernet || arp.get_be16(2) != ETHER_IPV4 ||
        (opcode != request && opcode != reply))
        return nullptr;
    const u8 *sender = &arp.left[ARP_SENDER_MAC_AT];
    if (!is_valid_unicast_address(sender))
        return nullptr;
    if (const u32 addr = read_ipv4_address(arp, ARP_SENDER_IP_AT))
        IPMacTableUpdate(pMatCfg, sender, addr);

    NDIS_PACKET *work = copy_packet_if_not_writable(pkt, 0);
    if (!work)
        return nullptr;
    ASSERT_TEXT(own, "pMacAddr");
    if (own)
        os_move_mem(&bytes_of(work)[arp_at + ARP_SENDER_MAC_AT], own, ADDR_LEN);
    return work == pkt ? nullptr : work;
}

const u8 *MATProto_ARP_Rx(MAT_CFG *pMatCfg, NDIS_PACKET *pkt, u32 arp_at)
{
    const FrameView arp = view_of(pkt).from(arp_at);
    if (!arp.has(ARP_LEN))
        return nullptr;
    u8 *target = &bytes_of(pkt)[arp_at + ARP_TARGET_MAC_AT];
    const REPT_CLI_ENTRY *client = find_receiving_repeater_client(pMatCfg->pPriv, pkt);
    const u32 addr = read_ipv4_address(arp, ARP_TARGET_IP_AT);
    const u8 *host = !is_valid_unicast_address(target) ? nullptr
                     : client                          ? client->RealMac
                     : addr                            ? IPMacTableLookUp(pMatCfg->IPMacTable, addr)
                                                       : nullptr;
    if (!host)
        return BROADCAST_ADDR;
    os_move_mem(target, host, ADDR_LEN);
    return host;
}

} // namespace

extern const MAT_PROTO_HANDLE MATProtoIPHandle{IPMacTable_init, MATProto_IP_Tx, MATProto_IP_Rx, IPMacTable_release};
extern const MAT_PROTO_HANDLE MATProtoARPHandle{IPMacTable_init, MATProto_ARP_Tx, MATProto_ARP_Rx, IPMacTable_release};

bool uses_repeater_client_addresses(const AP_CFG &ap)
{
    return ap.RepeaterEnable && ap.MACRepeaterOuiMode != CLIENT_ADDR_OF_HOST;
}

bool restore_host_mac_in_dhcp_reply(VSMP_ADAPTER *pAd, std::span<u8> udp)
{
    const REPT_CLI_ENTRY *client = VSMPLookupRepeaterCliEntry(pAd, FALSE, &udp[CLIENT_ADDR_AT], TRUE);
    if (!client)
        return false;
    ASSERT_TEXT(client->bValid, "pReptEntry->CliValid == TRUE");
    os_move_mem(&udp[CLIENT_ADDR_AT], client->RealMac, ADDR_LEN);
    // A DHCP server copies the client identifier into its reply. The host refuses a reply that contains another
    // identifier than its own (RFC 6842).
    const std::span<u8> addr = find_mac_in_dhcp_client_id(udp);
    if (!addr.empty() && same_address(addr.data(), client->FakeMac) && !is_zero(client->DhcpId))
        os_move_mem(addr.data(), client->DhcpId, ADDR_LEN);
    return true;
}

void dumpIPMacTb(const MAT_CFG *pMatCfg, int bucket)
{
    if (!mat_table_is_valid(pMatCfg->IPMacTable)) {
        LOG(LOG_CFG, LOG_OFF, "%s():IPMacTable not init yet, so cannot do dump!\n", __func__);
        return;
    }
    LOG(LOG_CFG, LOG_OFF, "%s():\n", __func__);
    mat_dump_table(pMatCfg->IPMacTable, bucket, [](int slot, const IPMAC_ENTRY &entry) {
        LOG(LOG_CFG, LOG_OFF, "IPMac[%d]:\n", slot);
        LOG(LOG_CFG, LOG_OFF, "\t:IP=0x%x,Mac=%pM, lastTime=0x%lx, next=%p\n", entry.ipAddr, entry.macAddr,
            entry.lastTime, static_cast<const void *>(entry.next));
    });
}
