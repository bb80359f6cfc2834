#include "platform/air/frame.h"

#include <cstdio>
#include <cstdlib>

namespace air {

namespace {

constexpr u8 SNAP[6] = {0xAA, 0xAA, 3, 0, 0, 0};

// Returns the offset of the first complete element with this id, or elements.size() if there is none.
std::size_t findElementOffset(std::span<const u8> elements, u8 id)
{
    for (std::size_t at = 0; at + 2 <= elements.size(); at += 2u + elements[at + 1])
        if (elements[at] == id && at + 2 + elements[at + 1] <= elements.size())
            return at;
    return elements.size();
}

} // namespace

void addElement(Bytes &to, u8 id, std::span<const u8> body)
{
    add(to, std::array{id, u8(body.size())});
    add(to, body);
}

std::span<const u8> element(std::span<const u8> elements, u8 id)
{
    const std::size_t at = findElementOffset(elements, id);
    return at == elements.size() ? std::span<const u8>{} : elements.subspan(at + 2, elements[at + 1]);
}

bool hasElement(std::span<const u8> elements, u8 id) { return findElementOffset(elements, id) != elements.size(); }

Bytes header(u8 kind, u8 flags, const std::array<Address, 3> &addresses, u16 sequence_control)
{
    Bytes bytes{kind, flags, 0, 0}; // the last two bytes are the Duration field: 0
    for (const Address &address : addresses)
        add(bytes, address);
    add16(bytes, sequence_control);
    return bytes;
}

// --- channel widths -----------------------------------------------------------------------------------------------
namespace {

constexpr u8 TWICE_80 = 6;
struct Span {
    int from, to;
};
Span around(u8 centre, u8 bandwidth) { return {centre - (2 << bandwidth), centre + (2 << bandwidth)}; }

} // namespace

bool Width::coversWidth(const Width &other) const
{
    const auto inside = [&](u8 its_centre, u8 its_bandwidth) {
        const auto [from, to] = around(its_centre, its_bandwidth);
        const auto covers = [&](u8 own_centre, u8 own_bandwidth) {
            const Span own = around(own_centre, own_bandwidth);
            return own.from <= from && to <= own.to;
        };
        return bandwidth == TWICE_80 ? covers(centre, 2) || covers(centre2, 2) : covers(centre, bandwidth);
    };
    if (other.bandwidth == TWICE_80)
        return bandwidth == TWICE_80 && inside(other.centre, 2) && inside(other.centre2, 2);
    return inside(other.centre, other.bandwidth);
}

std::string formatWidth(const Width &width)
{
    return std::to_string(width.centre) + (width.centre2 ? "+" + std::to_string(width.centre2) : "") + "/" +
           std::to_string(width.bandwidth);
}

std::string formatRate(const Rate &rate)
{
    return "mode " + std::to_string(rate.mode) + " MCS " + std::to_string(rate.mcs) + " x" +
           std::to_string(rate.streams) + ", width " + std::to_string(rate.bandwidth);
}

Width announcedWidth(u8 channel, std::span<const u8> ht, std::span<const u8> vht)
{
    constexpr u8 ABOVE = 1, BELOW = 3;
    if (vht.size() >= 3 && vht[0] == 1 && vht[2] == 0)
        return {vht[1], 0, 2};
    if (vht.size() >= 3 && vht[0] == 1 && std::abs(vht[1] - vht[2]) == 8)
        return {vht[2], 0, 3};
    if (vht.size() >= 3 && vht[0] == 1)
        return {vht[1], vht[2], TWICE_80};
    const u8 side = ht.size() >= 2 ? ht[1] & 3 : 0;
    return side == ABOVE ? Width{u8(channel + 2), 0, 1} : side == BELOW ? Width{u8(channel - 2), 0, 1} : Width{channel};
}

Bytes buildEthernetFrame(const Address &to, const Address &from, u16 type, std::span<const u8> payload)
{
    Bytes frame;
    frame.reserve(2 * to.size() + 2 + payload.size());
    add(frame, to);
    add(frame, from);
    addNet16(frame, type);
    add(frame, payload);
    return frame;
}

Bytes buildEthernetFrame(const Address &to, const Address &from, const std::string &text)
{
    return buildEthernetFrame(to, from, TEST_ETHERTYPE, {reinterpret_cast<const u8 *>(text.data()), text.size()});
}

std::string text(std::span<const u8> ethernet)
{
    const auto payload = ethernet.subspan(std::min<std::size_t>(ethernet.size(), 14));
    return {reinterpret_cast<const char *>(payload.data()), payload.size()};
}

Bytes toSnapBody(std::span<const u8> ethernet)
{
    Bytes body;
    body.reserve(ethernet.size());
    const bool has_type = getNet16(ethernet, 12) >= 0x600;
    if (has_type)
        add(body, SNAP);
    add(body, ethernet.subspan(std::min<std::size_t>(ethernet.size(), has_type ? 12 : 14)));
    return body;
}

Bytes toEthernetFrame(const Address &to, const Address &from, std::span<const u8> body)
{
    // Header of IEEE 802.1H, for EtherTypes that have an LLC/SNAP form of their own.
    constexpr u8 TUNNEL[6] = {0xAA, 0xAA, 3, 0, 0, 0xF8};
    const bool snap =
        body.size() >= 8 && (std::equal(SNAP, SNAP + 6, body.begin()) || std::equal(TUNNEL, TUNNEL + 6, body.begin()));
    return snap ? buildEthernetFrame(to, from, getNet16(body, 6), body.subspan(8))
                : buildEthernetFrame(to, from, u16(body.size()), body);
}

std::string name(const Address &a)
{
    char text[18];
    std::snprintf(text, sizeof text, "%02x:%02x:%02x:%02x:%02x:%02x", a[0], a[1], a[2], a[3], a[4], a[5]);
    return text;
}

bool hasNotAssociatedReason(const Frame &frame)
{
    constexpr u16 NOT_AUTHENTICATED = 6, NOT_ASSOCIATED = 7;
    const u16 reason = get16(frame.body(), 0);
    return (frame.kind() == DEAUTHENTICATION || frame.kind() == DISASSOCIATION) &&
           (reason == NOT_AUTHENTICATED || reason == NOT_ASSOCIATED);
}

} // namespace air
