#include "platform/air/wire.h"

#include <utility>

namespace air {

namespace {

constexpr std::size_t ETHERNET = 14;
enum Discovery : u8 { PADI = 0x09, PADO = 0x07, PADR = 0x19, PADS = 0x65, PADT = 0xA7 };
enum Tag : u16 { SERVICE_NAME = 0x0101, SERVER_NAME = 0x0102, HOST_UNIQ = 0x0103, COOKIE = 0x0104 };

template <class Place>
Place readField(std::span<const u8> bytes, std::size_t at)
{
    Place place{};
    if (bytes.size() >= at + place.size())
        std::copy_n(bytes.begin() + std::ptrdiff_t(at), place.size(), place.begin());
    return place;
}

Endpoint readIpv4Sender(std::span<const u8> frame)
{
    return {.address = readField<Address>(frame, 6), .ip = readField<Ip>(frame, ETHERNET + 12)};
}

} // namespace

Wire::Wire(RootAp &its_ap, u8 its_net) : ap(its_ap), net(its_net)
{
    ap.wired = [this](std::span<const u8> frame) { receiveFromAp(frame); };
}

Wire::~Wire() { ap.wired = {}; }

Wire::Host &Wire::add(const std::string &name)
{
    const u8 number = u8(hosts.size() + 1);
    Host host;
    host.address = {0x02, 0x11, 0x7E, 0, net, number};
    host.ip = {192, 168, net, number};
    host.ip6 = {0xFE, 0x80, 0, 0, 0, 0, 0, 0, 0, 0x11, 0x7E, 0xFF, 0xFE, 0, net, number};
    host.name = name;
    return *hosts.emplace_back(std::make_unique<Host>(std::move(host)));
}

std::string Wire::name(const Ip &ip)
{
    std::string text;
    for (const u8 part : ip)
        text += (text.empty() ? "" : ".") + std::to_string(part);
    return text;
}

Wire::Host *Wire::findHost(const std::string &wanted)
{
    for (const auto &host : hosts)
        if (host->name == wanted || name(host->ip) == wanted)
            return host.get();
    return nullptr;
}

std::vector<std::string> Wire::Host::receivedMessages()
{
    std::vector<std::string> texts;
    for (const Bytes &frame : std::exchange(received, {}))
        if (getNet16(frame, 12) == TEST_ETHERTYPE)
            texts.push_back(text(frame));
    return texts;
}

void Wire::receiveFromAp(std::span<const u8> frame)
{
    const Bytes whole(frame.begin(), frame.end());
    for (const auto &host : hosts)
        if (whole[0] & 1 || std::equal(host->address.begin(), host->address.end(), whole.begin())) {
            host->received.push_back(whole);
            answerFrame(*host, whole);
        }
}

// Answers a frame on behalf of the host. The answer to an ARP request or neighbour solicitation is sent to the MAC
// address inside the request, not to the sender of the frame. A real host does the same, because it stores the address
// from the request.
void Wire::answerFrame(Host &host, std::span<const u8> frame)
{
    switch (getNet16(frame, 12)) {
    case ARP: {
        const Endpoint from{.address = air::readField<Address>(frame, 22), .ip = air::readField<Ip>(frame, 28)};
        if (frame.size() >= 42 && getNet16(frame, 20) == 1 && air::readField<Ip>(frame, 38) == host.ip)
            send(buildArpFrame(2, host, from));
        return;
    }
    case IPV4:
        return handleIpv4(host, frame);
    case IPV6:
        return handleIpv6(host, frame);
    case PPPOE_DISCOVERY:
    case PPPOE_SESSION:
        return &host == hosts[0].get() ? handlePppoe(host, frame) : void();
    }
}

void Wire::handleIpv4(Host &host, std::span<const u8> frame)
{
    const auto packet = frame.subspan(ETHERNET);
    const std::size_t header = packet.empty() ? 0 : 4u * (packet[0] & 0xF), length = getNet16(packet, 2);
    if (header < 20 || length < header || packet.size() < length || internetChecksum(packet.first(header)))
        return refused.push_back("an IPv4 header that is broken");
    const auto payload = packet.subspan(header, length - header);
    const Ip to = air::readField<Ip>(packet, 16);
    if (getNet16(packet, 6) & 0x3FFF) // fragments of IP packets are ignored
        return;
    if (packet[9] == UDP && payload.size() < 8)
        return refused.push_back("a UDP datagram that is cut short");
    if (packet[9] == UDP && getNet16(payload, 6) && transportChecksum(air::readField<Ip>(packet, 12), to, UDP, payload))
        return refused.push_back("a UDP datagram whose checksum is wrong");
    if (packet[9] == UDP && getNet16(payload, 2) == 67 && &host == hosts[0].get())
        return handleDhcp(host, payload.subspan(8));
    if (packet[9] == ICMP && payload.size() >= 4 && payload[0] == 8 && to == host.ip)
        send(buildIcmpEcho(host, readIpv4Sender(frame), true, payload.subspan(4)));
}

// Answers a DHCP discover or request. The answer is a broadcast if the client requests one. Otherwise it is sent to the
// MAC address in the client's message.
void Wire::handleDhcp(const Host &host, std::span<const u8> message)
{
    constexpr std::size_t flags = 10, hardware = 28, options = 240;
    if (message.size() < options + 3 || message[0] != 1)
        return;
    Bytes who(message.begin() + hardware, message.begin() + hardware + 6);
    u8 type = 0;
    for (std::size_t at = options; at + 2 < message.size() && message[at] != 255; at += 2u + message[at + 1]) {
        const auto value = message.subspan(at + 2, std::min<std::size_t>(message[at + 1], message.size() - at - 2));
        if (message[at] == 53 && !value.empty())
            type = value[0];
        if (message[at] == 61)
            who.assign(value.begin(), value.end());
    }
    if (type != 1 && type != 3)
        return;
    const u8 next = u8(100 + leases.size());
    const Ip ip = leases.try_emplace(who, Ip{192, 168, net, next}).first->second;

    Bytes reply(message.begin(), message.begin() + options);
    reply[0] = 2;
    std::copy(ip.begin(), ip.end(), reply.begin() + 16);
    air::add(reply, std::array<u8, 5>{53, 1, u8(type == 1 ? 2 : 5), 54, 4});
    air::add(reply, host.ip);
    air::add(reply, std::array<u8, 12>{51, 4, 0, 0, 14, 16, 1, 4, 255, 255, 255, 0});
    air::add(reply, std::array<u8, 2>{61, u8(who.size())}); // client identifier, returned as RFC 6842 requires
    air::add(reply, who);
    reply.push_back(255);
    const bool to_all = message[flags] & 0x80;
    const Endpoint client{.address = to_all ? BROADCAST_ADDRESS : air::readField<Address>(message, hardware),
                          .ip = to_all ? Ip{255, 255, 255, 255} : ip};
    send(buildUdpFrame(host, client, 67, 68, reply));
}

void Wire::handleIpv6(Host &host, std::span<const u8> frame)
{
    const auto packet = frame.subspan(ETHERNET);
    if (packet.size() < 40 || packet.size() < 40u + getNet16(packet, 4))
        return refused.push_back("an IPv6 packet that is cut short");
    const auto message = packet.subspan(40, getNet16(packet, 4));
    Endpoint from{.address = air::readField<Address>(frame, 6), .ip6 = air::readField<Ip6>(packet, 8)};
    if (packet[6] != ICMP6 || message.size() < 8)
        return;
    if (transportChecksum(from.ip6, air::readField<Ip6>(packet, 24), ICMP6, message))
        return refused.push_back("an ICMPv6 message whose checksum is wrong");
    if (message[0] == 128 && air::readField<Ip6>(packet, 24) == host.ip6)
        send(buildIcmpv6Echo(host, from, true, message.subspan(4)));
    if (message[0] != 135 || air::readField<Ip6>(message, 8) != host.ip6)
        return;
    if (message.size() >= 32 && message[24] == 1)
        from.address = air::readField<Address>(message, 26);
    send(buildNeighbourAdvertisement(host, from));
}

void Wire::handlePppoe(const Host &host, std::span<const u8> frame)
{
    if (frame.size() < ETHERNET + 6 || frame[ETHERNET] != 0x11)
        return;
    const Address from = air::readField<Address>(frame, 6);
    const u16 session = getNet16(frame, ETHERNET + 2);
    const auto known = sessions.find(session);
    if (getNet16(frame, 12) == PPPOE_SESSION) { // LCP echo requests are answered, all other PPP packets are ignored
        const auto ppp = frame.subspan(ETHERNET + 6);
        if (known == sessions.end() || known->second != from || ppp.size() < 6 || getNet16(ppp, 0) != 0xC021 ||
            ppp[2] != 9)
            return;
        Bytes reply(frame.begin(), frame.end());
        std::copy(from.begin(), from.end(), reply.begin());
        std::copy(host.address.begin(), host.address.end(), reply.begin() + 6);
        reply[ETHERNET + 8] = 10;
        return void(send(reply));
    }
    Tags tags = {{SERVICE_NAME, {}}};
    for (const auto &tag : parsePppoeTags(frame))
        if (tag.first == HOST_UNIQ)
            tags.push_back(tag);
    switch (frame[ETHERNET + 1]) {
    case PADI:
        tags.push_back({SERVER_NAME, Bytes(host.name.begin(), host.name.end())});
        tags.push_back({COOKIE, {1, 2, 3, 4, 5, 6, 7, 8}});
        return void(send(buildPppoeDiscovery(host, from, PADO, 0, tags)));
    case PADR:
        sessions[++last_session] = from;
        return void(send(buildPppoeDiscovery(host, from, PADS, last_session, tags)));
    case PADT:
        if (known != sessions.end() && known->second == from)
            sessions.erase(known);
        return;
    }
}

void Wire::endPppoeSession(u16 session)
{
    const auto found = sessions.find(session);
    if (found == sessions.end() || hosts.empty())
        return;
    send(buildPppoeDiscovery(*hosts[0], found->second, PADT, session, {}));
    sessions.erase(found);
}

} // namespace air
