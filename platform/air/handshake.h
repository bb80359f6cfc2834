// What both ends of a WPA or WPA2 handshake reckon, with libcrypto: keys, proofs and EAPOL-Key packets.
#pragma once

#include "platform/air/frame.h"

namespace air {

enum Info : u16 { // of an EAPOL-Key frame; the lowest three bits say how it is proved and sealed
    PAIRWISE = 0x8,
    INSTALL = 0x40,
    ACK = 0x80,
    WITH_MIC = 0x100,
    SECURE = 0x200,
    ERROR = 0x400,
    REQUEST = 0x800,
    KEY_DATA_ENCRYPTED = 0x1000,
};
// Places in the packet, from its EAPOL header on.
enum At : std::size_t {
    TYPE = 1,
    BODY_LENGTH = 2,
    DESCRIPTOR = 4,
    INFO = 5,
    KEY_LENGTH = 7,
    COUNTER = 9,
    NONCE = 17,
    IV = 49,
    GROUP_NUMBER = 65,
    MIC = 81,
    DATA_LENGTH = 97,
    DATA_BEGIN = 99
};
// The descriptor type of EAPOL-Key frames in WPA2 (rsn) or WPA.
constexpr u8 descriptorOf(bool rsn) { return rsn ? 2 : 254; }
// Returns the flags of the key information, without its descriptor version and key index.
constexpr u16 keyInfoFlags(u16 info) { return info & 0xFFC8; }
// Returns the flags that a message must have. Number: 1 to 4 of the four-way handshake, 5 and 6 of the group key's.
u16 requiredKeyInfo(u8 number, bool rsn);

constexpr u8 RSN_ELEMENT = 48, VENDOR_ELEMENT = 221;
constexpr std::array<u8, 3> RSN_OUI{0x00, 0x0F, 0xAC}, WPA_OUI{0x00, 0x50, 0xF2};
constexpr u16 PMF_CAPABLE = 0x80, PMF_REQUIRED = 0x40; // of the RSN capabilities: protected management frames

enum class Hash : u8 { Md5, Sha1, Sha256 };
Bytes hmac(Hash, std::span<const u8> key, std::span<const u8> data);

// 64 hexadecimal digits are the key itself.
Bytes derivePmk(const std::string &passphrase, const std::string &ssid);

struct HandshakeInput { // of a handshake
    Address access_point, station;
    Bytes anonce, snonce;
};
Bytes derivePtk(std::span<const u8> pmk, const HandshakeInput &, bool sha256); // KCK, KEK, then the key of the data
Bytes derivePmkid(std::span<const u8> pmk, const Address &access_point, const Address &station, bool sha256);

// Over a packet whose own MIC is zero. Version 1 proves by MD5 and seals by ARC4, 2 by SHA-1, 3 by AES.
Bytes computeEapolMic(u8 version, std::span<const u8> ptk, std::span<const u8> packet);
Bytes encryptKeyData(u8 version, std::span<const u8> ptk, std::span<const u8> iv, Bytes keys);
Bytes decryptKeyData(u8 version, std::span<const u8> ptk, std::span<const u8> iv,
                     std::span<const u8> sealed); // or nothing

// An RSN element, or WPA's, which is a vendor's.
struct Suites {
    Cipher group = Cipher::None;
    std::vector<u8> ciphers, akms; // by their numbers; 2 is a passphrase, 6 the same with SHA-256
    u16 capabilities = 0;

    bool offersCipher(Cipher) const;
    bool offersAkm(u8) const;
};
Bytes buildSecurityElement(const Suites &, bool rsn, std::span<const u8> pmkid = {}); // whole
Suites parseSecurityElement(std::span<const u8> element, bool rsn);                   // of a whole one
// The whole element among others; empty when there is none. Type: of the vendor's, 1 for WPA, 4 for WPS.
std::span<const u8> findSecurityElement(std::span<const u8> all, bool rsn);
std::span<const u8> findVendorElement(std::span<const u8> all, u8 type);

} // namespace air
