// Builds and parses the packets of simulated hosts: ARP, IPv4, IPv6, ICMP, UDP, DHCP and PPPoE, each as an Ethernet
// frame.
#pragma once

#include "platform/air/frame.h"

namespace air {

using Ip = std::array<u8, 4>;
using Ip6 = std::array<u8, 16>;
constexpr u16 ARP = 0x0806, IPV4 = 0x0800, IPV6 = 0x86DD, PPPOE_DISCOVERY = 0x8863, PPPOE_SESSION = 0x8864;
constexpr u8 ICMP = 1, UDP = 17, ICMP6 = 58;

struct Endpoint { // addresses of one host
    Address address{};
    Ip ip{};
    Ip6 ip6{};
};

// internetChecksum and transportChecksum return an Internet checksum. For data that contains its own checksum, 0 means
// that the data is intact. transportChecksum also covers the pseudo header of UDP and ICMPv6. so_far: sum of the data
// before this, 0 if there is none.
u16 internetChecksum(std::span<const u8>, u32 so_far = 0);
u16 transportChecksum(const Ip &from, const Ip &to, u8 protocol, std::span<const u8> payload);
u16 transportChecksum(const Ip6 &from, const Ip6 &to, u8 protocol, std::span<const u8> payload);

Bytes buildArpFrame(u16 operation, const Endpoint &from, const Endpoint &to); // operation: 1 broadcast request, 2 reply
Bytes buildIpv4Frame(const Endpoint &from, const Endpoint &to, u8 protocol, std::span<const u8> payload);
Bytes buildIpv6Frame(const Endpoint &from, const Endpoint &to, u8 protocol, std::span<const u8> payload);
Bytes buildUdpFrame(const Endpoint &from, const Endpoint &to, u16 from_port, u16 to_port, std::span<const u8> data);
// buildIcmpEcho and buildIcmpv6Echo return an echo frame. answers: true for a reply, false for a request.
Bytes buildIcmpEcho(const Endpoint &from, const Endpoint &to, bool answers, std::span<const u8> data);
Bytes buildIcmpv6Echo(const Endpoint &from, const Endpoint &to, bool answers, std::span<const u8> data);

// Both functions return a frame of IPv6 neighbour discovery: the request and the response. Each contains the sender's
// MAC address as an option.
Bytes buildNeighbourSolicitation(const Endpoint &from, const Ip6 &target);
Bytes buildNeighbourAdvertisement(const Endpoint &from, const Endpoint &to);

// PPPoE tags, each with its type and value.
using Tags = std::vector<std::pair<u16, Bytes>>;
Bytes buildPppoeDiscovery(const Endpoint &from, const Address &to, u8 code, u16 session, const Tags &);
Tags parsePppoeTags(std::span<const u8> ethernet);

// Returns an Ethernet frame with a DHCP message of a client. type: 1 discover, 3 request. flags: 0x8000 requests a
// broadcast reply.
Bytes buildDhcpClientFrame(const Endpoint &client, u8 type, u32 transaction, u16 flags = 0);
// Returns the type of a DHCP message, such as 2 for an offer and 5 for an acknowledgement. 0: the frame is no DHCP
// message.
u8 parseDhcpMessageType(std::span<const u8> ethernet);

} // namespace air
