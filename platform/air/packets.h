// Packets as hosts send them: ARP, IPv4, IPv6 and PPPoE, each as an Ethernet frame.
#pragma once

#include "platform/air/frame.h"

namespace air {

using Ip = std::array<u8, 4>;
using Ip6 = std::array<u8, 16>;
constexpr u16 ARP = 0x0806, IPV4 = 0x0800, IPV6 = 0x86DD, PPPOE_DISCOVERY = 0x8863, PPPOE_SESSION = 0x8864;
constexpr u8 ICMP = 1, UDP = 17, ICMP6 = 58;

struct Endpoint { // an end of a conversation
    Address address{};
    Ip ip{};
    Ip6 ip6{};
};

// Over what checksums cover; 0 when a packet that holds its own one is whole.
u16 internetChecksum(std::span<const u8>, u32 so_far = 0);
u16 transportChecksum(const Ip &from, const Ip &to, u8 protocol, std::span<const u8> payload); // with the pseudo header
u16 transportChecksum(const Ip6 &from, const Ip6 &to, u8 protocol, std::span<const u8> payload);

Bytes buildArpFrame(u16 operation, const Endpoint &from, const Endpoint &to); // 1 asks everyone, 2 answers
Bytes buildIpv4Frame(const Endpoint &from, const Endpoint &to, u8 protocol, std::span<const u8> payload);
Bytes buildIpv6Frame(const Endpoint &from, const Endpoint &to, u8 protocol, std::span<const u8> payload);
Bytes buildUdpFrame(const Endpoint &from, const Endpoint &to, u16 from_port, u16 to_port, std::span<const u8> data);
Bytes buildIcmpEcho(const Endpoint &from, const Endpoint &to, bool answers, std::span<const u8> data);   // ICMP
Bytes buildIcmpv6Echo(const Endpoint &from, const Endpoint &to, bool answers, std::span<const u8> data); // and ICMPv6

// Asks whose address it is, or tells. A link-layer address follows as an option.
Bytes buildNeighbourSolicitation(const Endpoint &from, const Ip6 &target);
Bytes buildNeighbourAdvertisement(const Endpoint &from, const Endpoint &to);

// Type and value of each tag.
using Tags = std::vector<std::pair<u16, Bytes>>;
Bytes buildPppoeDiscovery(const Endpoint &from, const Address &to, u8 code, u16 session, const Tags &);
Tags parsePppoeTags(std::span<const u8> ethernet);

// A client's DHCP message: 1 discover, 3 request.
Bytes buildDhcpClientFrame(const Endpoint &client, u8 type, u32 transaction, u16 flags = 0);
u8 parseDhcpMessageType(std::span<const u8> ethernet); // 2 offer, 5 acknowledged; 0: it is none

} // namespace air
