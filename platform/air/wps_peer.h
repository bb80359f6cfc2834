// The other end of a protected setup (WPS): it proves a PIN or a pushed button in eight messages, and gives or gets a
// network's key. Its cryptography is libcrypto's.
//
//     setUp(phone, "ci");              the button, then into the network with the key that it got
//     setUp(phone, "ci", "12345670");  the same with a PIN
#pragma once

#include "platform/air/station.h"

#include <optional>

namespace air {

struct Credential {
    std::string ssid, key;
    u16 authentication = 0x20, encryption = 8; // WPA2 with a passphrase, AES
    Address address{};
};

// One end, wherever it sits: EAPOL packets in, EAPOL packets out.
class WpsPeer {
  public:
    enum class Role : u8 { Enrollee, Registrar };
    enum class Place : u8 { Station, AccessPoint }; // this one asks, the other one answers

    WpsPeer(Role, Place, std::string its_pin = "", Credential = {});

    const Role role;
    const Place place;
    std::string pin;  // 4 or 8 digits; none: a button was pushed
    Credential gives; // a registrar; without an SSID it only reads the access point's. An access point: its own
    Address own{};    // of an enrollee
    std::array<u8, 16> uuid{0x5E, 0x70};

    // Messages count from 1 to 8; 0 is what comes before them, 9 ACK, 10 NACK, 11 DONE.
    struct {
        u8 silent_from = 0xFF;    // sends no message from this one on
        u8 wrong_in = 0;          // the message in which
        std::size_t wrong_at = 1; // this byte is wrong, counted from the end
        u32 fragment_above = 0;   // bytes of a message; 0: whole ones
        u16 kind_of_pin = 0;      // 5: one that a registrar has shown
    } quirks;

    Bytes startExchange();                   // EAPOL-Start, with which a station begins
    Bytes answer(std::span<const u8> eapol); // or nothing

    std::vector<u8> receivedMessages; // messages, as above
    std::vector<std::string> refused; // what was wrong with some
    std::optional<Credential> learned;
    u16 error = 0;         // that a NACK named, or that it named itself
    bool finished = false; // with success

  private:
    struct Answer {
        u8 op = 0; // 0: none
        Bytes data;
    };
    Answer handleFragment(u8 op, u8 flags, std::span<const u8> data);
    Answer handleWpsMessage(const Bytes &message);
    Answer answerWithNack(u16 why, const std::string &text);
    Answer buildAnswer(u8 type);
    Bytes buildWscPacket(Answer);
    Bytes buildEapPacket(u8 code, std::span<const u8> body) const;

    Bytes buildWpsMessage(u8 type);
    void addDeviceAttributes(Bytes &, bool enrollee) const;
    Bytes buildEncryptedSettings(u8 type);
    Bytes decryptSettings(std::span<const u8> message);
    void deriveKeys();
    Bytes computePinHash(std::span<const u8> nonce, u32 half) const;
    Bytes randomBytes(std::size_t);

    std::mt19937 dice;
    u8 id = 0;
    Bytes secret, pke, pkr;                // Diffie-Hellman
    Bytes enrollee_nonce, registrar_nonce; // of the exchange
    Address enrollee{};
    Bytes auth_key, wrap_key;
    std::array<Bytes, 2> own_nonces, its_hashes; // secret until the other end has committed itself
    Bytes last_sent, last_heard;
    Answer last_answer;
    Bytes last_packet; // a station's answer to the request "id"
    bool is_asked = false;
    Bytes incoming, outgoing; // parts
    std::size_t sent_parts = 0;
};

// An access point's announcement of a pushed button or a PIN run, for the elements of its beacon.
Bytes buildWpsBeaconElement(const WpsPeer &);

class WpsSupplicant final : public Supplicant {
  public:
    explicit WpsSupplicant(std::string pin = "")
        : partner(WpsPeer::Role::Enrollee, WpsPeer::Place::Station, std::move(pin))
    {
    }
    WpsSupplicant(std::string pin, Credential gives) // as registrar
        : partner(WpsPeer::Role::Registrar, WpsPeer::Place::Station, std::move(pin), std::move(gives))
    {
    }
    WpsPeer partner;

    Bytes buildProbeElements(const Station &) override;
    Bytes buildAssociationElements(const Station &) override;
    void onAssociated(Station &) override;
    bool finished() const override { return partner.finished; }
    void handleEapol(Station &, std::span<const u8> ethernet) override;

  private:
    void setMissingUuid(const Station &);
};

// The board runs until the station is in the network with what it was given, or has given up.
std::optional<Credential> joinByWps(Station &, const std::string &ssid, const std::string &pin = "");

} // namespace air
