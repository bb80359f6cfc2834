#include "platform/air/packets.h"

namespace air {

namespace {

constexpr std::size_t ETHERNET = 14, IP_HEADER = 20, UDP_HEADER = 8, BOOTP = 236;
constexpr std::array<u8, 4> DHCP_MAGIC{0x63, 0x82, 0x53, 0x63};

void putNet16(Bytes &bytes, std::size_t at, u16 value) { bytes[at] = u8(value >> 8), bytes[at + 1] = u8(value); }

} // namespace

u16 internetChecksum(std::span<const u8> bytes, u32 sum)
{
    for (std::size_t at = 0; at < bytes.size(); at += 2)
        sum += u32(bytes[at]) << 8 | (at + 1 < bytes.size() ? bytes[at + 1] : 0u);
    while (sum >> 16)
        sum = (sum & 0xFFFF) + (sum >> 16);
    return u16(~sum);
}

template <class Place>
static u16 checksumWithPseudoHeader(const Place &from, const Place &to, u8 protocol, std::span<const u8> payload)
{
    Bytes all(from.begin(), from.end());
    add(all, to);
    addNet16(all, u32(payload.size()));
    addNet16(all, protocol);
    add(all, payload);
    return internetChecksum(all);
}
u16 transportChecksum(const Ip &from, const Ip &to, u8 protocol, std::span<const u8> payload)
{
    return checksumWithPseudoHeader(from, to, protocol, payload);
}
u16 transportChecksum(const Ip6 &from, const Ip6 &to, u8 protocol, std::span<const u8> payload)
{
    return checksumWithPseudoHeader(from, to, protocol, payload);
}

Bytes buildArpFrame(u16 operation, const Endpoint &from, const Endpoint &to)
{
    Bytes packet = {0, 1, 8, 0, 6, 4, 0, u8(operation)};
    add(packet, from.address);
    add(packet, from.ip);
    add(packet, operation == 1 ? Address{} : to.address);
    add(packet, to.ip);
    return buildEthernetFrame(operation == 1 ? BROADCAST_ADDRESS : to.address, from.address, ARP, packet);
}

Bytes buildIpv4Frame(const Endpoint &from, const Endpoint &to, u8 protocol, std::span<const u8> payload)
{
    Bytes packet = {0x45, 0};
    addNet16(packet, u32(IP_HEADER + payload.size()));
    add(packet, std::array<u8, 8>{0, 0, 0, 0, 64, protocol, 0, 0});
    add(packet, from.ip);
    add(packet, to.ip);
    putNet16(packet, 10, internetChecksum(packet));
    add(packet, payload);
    return buildEthernetFrame(to.address, from.address, IPV4, packet);
}

Bytes buildIpv6Frame(const Endpoint &from, const Endpoint &to, u8 protocol, std::span<const u8> payload)
{
    Bytes packet = {0x60, 0, 0, 0};
    addNet16(packet, u32(payload.size()));
    add(packet, std::array<u8, 2>{protocol, 255});
    add(packet, from.ip6);
    add(packet, to.ip6);
    add(packet, payload);
    return buildEthernetFrame(to.address, from.address, IPV6, packet);
}

Bytes buildUdpFrame(const Endpoint &from, const Endpoint &to, u16 from_port, u16 to_port, std::span<const u8> data)
{
    Bytes datagram;
    addNet16(datagram, from_port);
    addNet16(datagram, to_port);
    addNet16(datagram, u32(UDP_HEADER + data.size()));
    addNet16(datagram, 0);
    add(datagram, data);
    const u16 sum = transportChecksum(from.ip, to.ip, UDP, datagram);
    putNet16(datagram, 6, sum ? sum : 0xFFFF);
    return buildIpv4Frame(from, to, UDP, datagram);
}

Bytes buildIcmpEcho(const Endpoint &from, const Endpoint &to, bool answers, std::span<const u8> data)
{
    Bytes message = {u8(answers ? 0 : 8), 0, 0, 0};
    add(message, data);
    putNet16(message, 2, internetChecksum(message));
    return buildIpv4Frame(from, to, ICMP, message);
}

static Bytes buildIcmpv6Frame(const Endpoint &from, const Endpoint &to, Bytes message)
{
    putNet16(message, 2, transportChecksum(from.ip6, to.ip6, ICMP6, message));
    return buildIpv6Frame(from, to, ICMP6, message);
}

Bytes buildIcmpv6Echo(const Endpoint &from, const Endpoint &to, bool answers, std::span<const u8> data)
{
    Bytes message = {u8(answers ? 129 : 128), 0, 0, 0};
    add(message, data);
    return buildIcmpv6Frame(from, to, std::move(message));
}

// Builds a request to the multicast group that belongs to the target address. The group's address ends with the last
// three bytes of the target address.
Bytes buildNeighbourSolicitation(const Endpoint &from, const Ip6 &target)
{
    const Endpoint group{.address = {0x33, 0x33, 0xFF, target[13], target[14], target[15]},
                         .ip6 = {0xFF, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0xFF, target[13], target[14], target[15]}};
    Bytes message = {135, 0, 0, 0, 0, 0, 0, 0};
    add(message, target);
    add(message, std::array<u8, 2>{1, 1});
    add(message, from.address);
    return buildIcmpv6Frame(from, group, std::move(message));
}

Bytes buildNeighbourAdvertisement(const Endpoint &from, const Endpoint &to)
{
    constexpr u8 SOLICITED = 0x40, OVERRIDES = 0x20;
    Bytes message = {136, 0, 0, 0, SOLICITED | OVERRIDES, 0, 0, 0};
    add(message, from.ip6);
    add(message, std::array<u8, 2>{2, 1});
    add(message, from.address);
    return buildIcmpv6Frame(from, to, std::move(message));
}

Bytes buildPppoeDiscovery(const Endpoint &from, const Address &to, u8 code, u16 session, const Tags &tags)
{
    Bytes payload;
    for (const auto &[type, value] : tags) {
        addNet16(payload, type);
        addNet16(payload, u32(value.size()));
        add(payload, value);
    }
    Bytes packet = {0x11, code};
    addNet16(packet, session);
    addNet16(packet, u32(payload.size()));
    add(packet, payload);
    return buildEthernetFrame(to, from.address, PPPOE_DISCOVERY, packet);
}

Tags parsePppoeTags(std::span<const u8> frame)
{
    Tags tags;
    constexpr std::size_t header = ETHERNET + 6;
    if (frame.size() < header)
        return tags;
    auto rest = frame.subspan(header, std::min<std::size_t>(frame.size() - header, getNet16(frame, header - 2)));
    while (rest.size() >= 4 && rest.size() >= 4u + getNet16(rest, 2)) {
        const std::size_t length = getNet16(rest, 2);
        tags.push_back({getNet16(rest, 0), Bytes(rest.begin() + 4, rest.begin() + 4 + std::ptrdiff_t(length))});
        rest = rest.subspan(4 + length);
    }
    return tags;
}

Bytes buildDhcpClientFrame(const Endpoint &client, u8 type, u32 transaction, u16 flags)
{
    Bytes message = {1, 1, 6, 0};
    addNet16(message, transaction >> 16);
    addNet16(message, transaction);
    addNet16(message, 0);
    addNet16(message, flags);
    message.resize(28);
    add(message, client.address);
    message.resize(BOOTP);
    add(message, DHCP_MAGIC);
    add(message, std::array<u8, 6>{53, 1, type, 61, 7, 1});
    add(message, client.address);
    message.push_back(255);
    const Endpoint nobody{.address = client.address},
        everybody{.address = BROADCAST_ADDRESS, .ip = {255, 255, 255, 255}};
    return buildUdpFrame(nobody, everybody, 68, 67, message);
}

u8 parseDhcpMessageType(std::span<const u8> frame)
{
    constexpr std::size_t options = ETHERNET + IP_HEADER + UDP_HEADER + BOOTP;
    if (frame.size() < options + 4 || getNet16(frame, 12) != IPV4 || frame[23] != UDP ||
        !std::equal(DHCP_MAGIC.begin(), DHCP_MAGIC.end(), frame.begin() + options))
        return 0;
    for (std::size_t at = options + 4; at + 2 < frame.size() && frame[at] != 255; at += 2u + frame[at + 1])
        if (frame[at] == 53)
            return frame[at + 2];
    return 0;
}

} // namespace air
