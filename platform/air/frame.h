// Frame: an 802.11 frame on the simulated radio medium, with its channel, rate, signal strength and key. Also functions
// that build and parse frames, information elements, and the Ethernet frames of simulated hosts.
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
constexpr u16 TEST_ETHERTYPE = 0x88B5; // EtherType for local experiments. Tests send texts in frames of this type.
constexpr u16 EAPOL = 0x888E;

struct Rate {
    u8 mode = 1; // 0 CCK, 1 OFDM, 2 HT mixed, 3 HT greenfield, 4 VHT
    u8 mcs = 0;  // CCK and OFDM: index of the rate; HT and VHT: MCS of one stream, HT 0 to 7
    u8 streams = 1;
    u8 bandwidth = 0; // 0 to 3: 20, 40, 80 and 160 MHz
    bool short_gi = false, ldpc = false, stbc = false;
};

enum class Cipher : u8 {
    None = 0,
    Wep40 = 1,
    Tkip = 2,
    Ccmp = 4,
    Wep104 = 5,
    Bip = 6, // adds a MIC to group management frames, and doesn't encrypt them
    Wep128 = 7,
    Ccmp256 = 10,
    Gcmp = 11,
    Gcmp256 = 12
};

struct Key {
    Cipher cipher = Cipher::None;
    u8 id = 0;
    // The first length() bytes are the key itself. TKIP MIC keys or a key for management frames may follow.
    Bytes bytes;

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

enum Kind : u8 { // frame type and subtype: the first byte of the header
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

enum Flag : u8 { // bits in the second byte of the header
    TO_DS = 0x01,
    FROM_DS = 0x02,
    MORE_FRAGMENTS = 0x04,
    RETRY = 0x08,
    POWER_MANAGEMENT = 0x10,
    MORE_DATA = 0x20,
    PROTECTED = 0x40,
    ORDER = 0x80,
};

// Frequency range that a radio occupies. Centres are channel numbers. A 20 MHz channel spans four channel numbers.
struct Width {
    u8 centre = 0, centre2 = 0; // centre2: centre of the second segment of an 80+80 MHz channel
    u8 bandwidth = 0;           // 0 to 3: 20, 40, 80 and 160 MHz; 6: 80+80 MHz

    explicit operator bool() const { return centre; }
    bool coversWidth(const Width &) const;
};

// Frames are not really encrypted: the body is plain text, and `key` is the key that a receiver must have to accept the
// frame. Only message 3 of a shared-key authentication is really encrypted. Such a frame has no `key`.
struct Frame {
    Bytes bytes; // header and body, without the frame check sequence
    u8 channel = 0;
    Width tuned{}; // channel width of the sender's radio; centre 0: unknown
    Rate rate{};
    std::array<s8, 4> dbm{-50, -50, -50, -50}; // signal strength at each receive antenna
    bool broken = false;                       // the frame check sequence is wrong
    Key key{};
    u64 number = 0; // packet number under this key

    u8 kind() const { return bytes.empty() ? u8{0} : bytes[0]; }
    u8 flags() const { return bytes.size() < 2 ? u8{0} : bytes[1]; }
    bool isManagement() const { return (kind() & 0xC) == 0; }
    bool isData() const { return (kind() & 0xC) == 8; }
    bool carriesData() const { return isData() && !(kind() & 0x40); }
    bool qos() const { return isData() && kind() & 0x80; }
    // which: 1 receiver, 2 transmitter, 3 depends on the kind of frame. Returns zeros if the frame is too short.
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

// Returns the 24-byte header of a management or data frame. addresses: Frame::address(1) to (3). sequence_control:
// sequence number in the upper 12 bits, fragment number in the lower 4.
Bytes header(u8 kind, u8 flags, const std::array<Address, 3> &addresses, u16 sequence_control = 0);

// --- building and parsing frames ---------------------------------------------------------------------------------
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

// addElement appends an information element. element returns the body of the first element with this id, or an
// empty span if there is none.
void addElement(Bytes &, u8 id, std::span<const u8> body);
std::span<const u8> element(std::span<const u8> elements, u8 id);
bool hasElement(std::span<const u8> elements, u8 id);

std::string formatWidth(const Width &); // returns text such as "42/2": centre 42, 80 MHz
std::string formatRate(const Rate &);   // returns text such as "mode 4 MCS 9 x2, width 2"

// Returns the centre and width that an access point announces. ht, vht: bodies of its HT Operation and VHT Operation
// elements, empty if the access point doesn't send them.
Width announcedWidth(u8 channel, std::span<const u8> ht, std::span<const u8> vht);

Bytes buildEthernetFrame(const Address &to, const Address &from, u16 type, std::span<const u8> payload);
Bytes buildEthernetFrame(const Address &to, const Address &from, const std::string &text);
std::string text(std::span<const u8> ethernet); // returns the payload as text

// toSnapBody returns the body of a data frame: an LLC/SNAP header with the EtherType, and the payload. toEthernetFrame
// builds the Ethernet frame from such a body.
Bytes toSnapBody(std::span<const u8> ethernet);
Bytes toEthernetFrame(const Address &to, const Address &from, std::span<const u8> body);

std::string name(const Address &);

// True: the frame is a deauthentication or disassociation with reason 6 or 7. An access point sends these reasons to a
// station that it does not regard as authenticated or associated.
bool hasNotAssociatedReason(const Frame &);

} // namespace air
