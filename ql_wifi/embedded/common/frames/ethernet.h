// Ethernet headers, and the LLC/SNAP header that contains the EtherType in the body of an 802.11 frame.
#pragma once

#include "ql_wifi/os/linux/mac_address.h"

#include <algorithm>
#include <span>

constexpr u32 ETH_HEADER_LEN = 14, VLAN_TAG_LEN = 4;
constexpr u32 LLC_SNAP_LEN = 8;        // includes the EtherType
constexpr u16 ETHER_LENGTH_MAX = 1500; // a larger value in the length field is an EtherType

enum : u16 {
    ETHER_IPV4 = 0x0800,
    ETHER_ARP = 0x0806,
    ETHER_AARP = 0x80F3,
    ETHER_VLAN = 0x8100,
    ETHER_IPX = 0x8137,
    ETHER_IPV6 = 0x86DD,
    ETHER_PPPOE_DISCOVERY = 0x8863,
    ETHER_PPPOE_SESSION = 0x8864,
    ETHER_EAPOL = 0x888E,
};

constexpr u8 SNAP_802_1H[6] = {0xAA, 0xAA, 3, 0, 0, 0};
constexpr u8 SNAP_BRIDGE_TUNNEL[6] = {0xAA, 0xAA, 3, 0, 0, 0xF8};

inline bool has_snap_header(std::span<const u8> body, const u8 (&snap)[6])
{
    return body.size() >= sizeof snap && std::equal(snap, snap + sizeof snap, body.begin());
}

// An Ethernet header, and the payload that follows it.
struct EthernetFrame {
    u8 header[ETH_HEADER_LEN];
    std::span<u8> body;
};

// Converts the body of an 802.11 frame to an Ethernet frame. The EtherType of the LLC/SNAP header moves into the
// Ethernet header. A body without this header stays whole, and the Ethernet header contains its length instead. The
// same applies to IPX and AppleTalk ARP frames, unless they begin with SNAP_BRIDGE_TUNNEL.
inline EthernetFrame to_ethernet(const u8 *dest, const u8 *source, std::span<u8> body)
{
    bool typed = false;
    if (body.size() >= LLC_SNAP_LEN) {
        const u16 type = u16(body[6] << 8 | body[7]);
        typed = has_snap_header(body, SNAP_802_1H) ? type != ETHER_IPX && type != ETHER_AARP
                                                   : has_snap_header(body, SNAP_BRIDGE_TUNNEL);
    }
    EthernetFrame frame;
    std::copy_n(dest, ADDR_LEN, frame.header);
    std::copy_n(source, ADDR_LEN, frame.header + ADDR_LEN);
    frame.header[12] = typed ? body[6] : u8(body.size() >> 8);
    frame.header[13] = typed ? body[7] : u8(body.size());
    frame.body = typed ? body.subspan(LLC_SNAP_LEN) : body;
    return frame;
}
