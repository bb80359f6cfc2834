// An 802.11 frame as it is on the air, and how its bytes are read.
#pragma once

#include "platform/kernel/types.h"

#include <algorithm>
#include <array>
#include <span>
#include <string>
#include <vector>

namespace air {

using Address = std::array<u8, 6>;
using Bytes = std::vector<u8>;

constexpr Address BROADCAST_ADDRESS{0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};
constexpr u16 TEST_ETHERTYPE = 0x88B5; // an EtherType for experiments: what stations and stacks say to each other
constexpr u16 EAPOL = 0x888E;

struct Rate {
    u8 mode = 1; // 0 CCK, 1 OFDM, 2 HT mixed, 3 HT greenfield, 4 VHT
    u8 mcs = 0;  // of one stream
    u8 streams = 1;
    u8 bandwidth = 0; // 0 to 3: 20 to 160 MHz
    bool short_gi = false, ldpc = false, stbc = false;
};

enum class Cipher : u8 {
    None = 0,
    Wep40 = 1,
    Tkip = 2,
    Ccmp = 4,
    Wep104 = 5,
    Bip = 6, // guards a management frame's truth only
    Wep128 = 7,
    Ccmp256 = 10,
    Gcmp = 11,
    Gcmp256 = 12
};

struct Key {
    Cipher cipher = Cipher::None;
    u8 id = 0;
    Bytes bytes; // more may follow: MIC keys, or the one that guards management frames

    explicit operator bool() const { return cipher != Cipher::None; }
    std::size_t length() const
    {
        switch (cipher) {
        case Cipher::Wep40:
            return 5;
        case Cipher::Wep104:
            return 13;
        case Cipher::Ccmp256:
        case Cipher::Gcmp256:
            return 32;
        default:
            return 16;
        }
    }
    bool isSameKeyAs(const Key &other) const
    {
        return cipher == other.cipher && bytes.size() >= length() && other.bytes.size() >= length() &&
               std::equal(bytes.begin(), bytes.begin() + std::ptrdiff_t(length()), other.bytes.begin());
    }
};

enum Kind : u8 { // the first byte of the header
    ASSOCIATION_REQUEST = 0x00,
    ASSOCIATION_RESPONSE = 0x10,
    REASSOCIATION_REQUEST = 0x20,
    REASSOCIATION_RESPONSE = 0x30,
    PROBE_REQUEST = 0x40,
    PROBE_RESPONSE = 0x50,
    BEACON = 0x80,
    DISASSOCIATION = 0xA0,
    AUTHENTICATION = 0xB0,
    DEAUTHENTICATION = 0xC0,
    ACTION = 0xD0,
    BLOCK_ACK_REQUEST = 0x84,
    PS_POLL = 0xA4,
    DATA = 0x08,
    NULL_DATA = 0x48,
    QOS_DATA = 0x88,
    QOS_NULL = 0xC8,
};

enum Flag : u8 { // the second byte
    TO_DS = 0x01,
    FROM_DS = 0x02,
    MORE_FRAGMENTS = 0x04,
    RETRY = 0x08,
    POWER_MANAGEMENT = 0x10,
    MORE_DATA = 0x20,
    PROTECTED = 0x40,
    ORDER = 0x80,
};

// What a radio takes of the air, in channel numbers: 20 MHz are four of them.
struct Width {
    u8 centre = 0, centre2 = 0; // centre2: of the second 80 MHz
    u8 bandwidth = 0;           // 0 to 3: 20 to 160 MHz, 6: twice 80

    explicit operator bool() const { return centre; }
    bool coversWidth(const Width &) const;
};

// Both ends compare their keys: the body of a protected frame travels as it was before the cipher.
struct Frame {
    Bytes bytes; // header and body, without the check sum
    u8 channel = 0;
    Width tuned{}; // its sender's radio; nothing: not known
    Rate rate{};
    std::array<s8, 4> dbm{-50, -50, -50, -50}; // at each chain of whoever hears it
    bool broken = false;                       // its check sum is wrong
    Key key{};
    u64 number = 0; // of the packet under its key

    u8 kind() const { return bytes.empty() ? u8{0} : bytes[0]; }
    u8 flags() const { return bytes.size() < 2 ? u8{0} : bytes[1]; }
    bool isManagement() const { return (kind() & 0xC) == 0; }
    bool isData() const { return (kind() & 0xC) == 8; }
    bool carriesData() const { return isData() && !(kind() & 0x40); }
    bool qos() const { return isData() && kind() & 0x80; }
    // 1 receiver, 2 sender, 3 by kind. Zero where the frame is too short.
    Address address(std::size_t which) const
    {
        Address found{};
        if (const std::size_t at = 4 + 6 * (which - 1); bytes.size() >= at + 6)
            std::copy_n(&bytes[at], 6, found.begin());
        return found;
    }
    bool isGroupFrame() const { return bytes.size() > 4 && bytes[4] & 1; }
    u16 sequenceControl() const { return bytes.size() < 24 ? u16{0} : u16(bytes[22] | bytes[23] << 8); }
    std::size_t headerLength() const
    {
        if (!isManagement() && !isData())
            return std::min<std::size_t>(bytes.size(), 16);
        const bool four = isData() && (flags() & 3) == 3;
        const std::size_t length = 24 + 6 * four + 2 * qos() + 4 * (flags() & ORDER && (qos() || isManagement()));
        return std::min(length, bytes.size());
    }
    std::span<const u8> body() const { return std::span(bytes).subspan(headerLength()); }
};

// Returns the 24 bytes with which management and data frames begin. The addresses are those of Frame::address(1) to
// (3). The sequence number stands in the upper 12 bits of sequence_control, the fragment number in the lower 4.
Bytes header(u8 kind, u8 flags, const std::array<Address, 3> &addresses, u16 sequence_control = 0);

// --- bytes -------------------------------------------------------------------------------------------------------
inline void add(Bytes &to, std::span<const u8> more) { to.insert(to.end(), more.begin(), more.end()); }
inline void add16(Bytes &to, u32 value) { add(to, std::array{u8(value), u8(value >> 8)}); }
inline void addNet16(Bytes &to, u32 value) { add(to, std::array{u8(value >> 8), u8(value)}); }
inline u16 get16(std::span<const u8> bytes, std::size_t at)
{
    return bytes.size() < at + 2 ? u16{0} : u16(bytes[at] | bytes[at + 1] << 8);
}
inline u16 getNet16(std::span<const u8> bytes, std::size_t at)
{
    return bytes.size() < at + 2 ? u16{0} : u16(bytes[at] << 8 | bytes[at + 1]);
}

// An information element, and the body of the first one of a kind; empty when there is none.
void addElement(Bytes &, u8 id, std::span<const u8> body);
std::span<const u8> findElementBody(std::span<const u8> elements, u8 id);
bool hasElement(std::span<const u8> elements, u8 id);

std::string formatWidth(const Width &); // "centre/width"
std::string formatRate(const Rate &);   // "mode 4 MCS 9 x2, width 2"

// What an access point's HT and VHT operation elements promise, each of them empty or whole.
Width announcedWidth(u8 channel, std::span<const u8> ht, std::span<const u8> vht);

Bytes buildEthernetFrame(const Address &to, const Address &from, u16 type, std::span<const u8> payload);
Bytes buildEthernetFrame(const Address &to, const Address &from, const std::string &text);
std::string text(std::span<const u8> ethernet); // what it says

// LLC/SNAP in place of the EtherType, and back.
Bytes toSnapBody(std::span<const u8> ethernet);
Bytes toEthernetFrame(const Address &to, const Address &from, std::span<const u8> body);

std::string name(const Address &);

bool hasNotAssociatedReason(const Frame &); // a farewell to somebody who spoke without an association

} // namespace air
