// Keys, MICs, EAPOL-Key fields and security elements of WPA and WPA2, computed with libcrypto. The simulated stations
// (passphrase.h) and access points (root_ap.h) use them. The driver has an implementation of its own.
#pragma once

#include "platform/air/frame.h"

namespace air {

// Key Information field of an EAPOL-Key frame. Its lowest three bits are the descriptor version, which selects MIC and
// encryption: see computeEapolMic().
enum Info : u16 {
    PAIRWISE = 0x8,
    INSTALL = 0x40,
    ACK = 0x80,
    WITH_MIC = 0x100,
    SECURE = 0x200,
    ERROR = 0x400,
    REQUEST = 0x800,
    KEY_DATA_ENCRYPTED = 0x1000,
};
// Offsets in an EAPOL-Key frame, from the start of the EAPOL header.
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
// Returns the descriptor type of EAPOL-Key frames in WPA2 (rsn) or WPA.
constexpr u8 descriptorOf(bool rsn) { return rsn ? 2 : 254; }
// Returns the flags of a Key Information field, without its descriptor version and key index.
constexpr u16 keyInfoFlags(u16 info) { return info & 0xFFC8; }
// Returns the flags that the Key Information field of a message must have. number: 1 to 4 for the four-way handshake, 5
// and 6 for the group key handshake.
u16 requiredKeyInfo(u8 number, bool rsn);

constexpr u8 RSN_ELEMENT = 48, VENDOR_ELEMENT = 221;
constexpr std::array<u8, 3> RSN_OUI{0x00, 0x0F, 0xAC}, WPA_OUI{0x00, 0x50, 0xF2};
constexpr u16 PMF_CAPABLE = 0x80, PMF_REQUIRED = 0x40; // bits of the RSN capabilities: protected management frames

enum class Hash : u8 { Md5, Sha1, Sha256 };
Bytes hmac(Hash, std::span<const u8> key, std::span<const u8> data);

// Returns the PMK for a passphrase. A text of 64 hexadecimal digits is the PMK itself.
Bytes derivePmk(const std::string &passphrase, const std::string &ssid);

struct HandshakeInput { // addresses and nonces from which the PTK is derived
    Address access_point, station;
    Bytes anonce, snonce;
};
// returns KCK, KEK and temporal key. With TKIP, the MIC keys follow
Bytes derivePtk(std::span<const u8> pmk, const HandshakeInput &, bool sha256);
Bytes derivePmkid(std::span<const u8> pmk, const Address &access_point, const Address &station, bool sha256);

// computeEapolMic returns the MIC of an EAPOL-Key frame whose MIC field is zero. version: the frame's descriptor
// version. It selects MIC and encryption of the key data: 1 HMAC-MD5 and ARC4, 2 HMAC-SHA1 and AES key wrap, 3 AES-CMAC
// and AES key wrap.
Bytes computeEapolMic(u8 version, std::span<const u8> ptk, std::span<const u8> packet);
Bytes encryptKeyData(u8 version, std::span<const u8> ptk, std::span<const u8> iv, Bytes keys);
Bytes decryptKeyData(u8 version, std::span<const u8> ptk, std::span<const u8> iv,
                     std::span<const u8> sealed); // returns nothing if unwrapping fails

// Contents of an RSN element, or of the vendor-specific element of WPA.
struct Suites {
    Cipher group = Cipher::None;
    std::vector<u8> ciphers, akms; // suite types. akms: 1 is 802.1X, 2 is PSK, 5 and 6 are the same with SHA-256
    u16 capabilities = 0;

    bool offersCipher(Cipher) const;
    bool offersAkm(u8) const;
};
// Returns the RSN or WPA element with id and length. Capabilities and PMKID are only in an RSN element.
Bytes buildSecurityElement(const Suites &, bool rsn, std::span<const u8> pmkid = {});
Suites parseSecurityElement(std::span<const u8> element, bool rsn); // element: with id and length
// findSecurityElement and findVendorElement return the first matching element with id and length, or an empty span if
// there is none. type: type of the vendor-specific element, 1 for WPA, 2 for WMM, 4 for WPS.
std::span<const u8> findSecurityElement(std::span<const u8> all, bool rsn);
std::span<const u8> findVendorElement(std::span<const u8> all, u8 type);

} // namespace air
