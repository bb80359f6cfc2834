// WpsPeer: a simulated enrollee or registrar for WPS, in a station or an access point. By the messages M1 to M8, it
// checks that the other peer has the same PIN, and sends or receives the credential of a network. For push button, the
// PIN is eight zeros. The cryptography is that of libcrypto. If an exchange fails, `refused` and `error` contain the
// reason.
//
//     joinByWps(phone, "ci");              by push button; then joins the network with the key that it received
//     joinByWps(phone, "ci", "12345670");  the same with a PIN
#pragma once

#include "platform/air/station.h"

#include <optional>

namespace air {

struct Credential {
    std::string ssid, key;
    u16 authentication = 0x20, encryption = 8; // WPA2-PSK, AES
    Address address{};
};

// One end of a WPS exchange. It receives EAPOL frames and returns the answers. The caller transmits them.
class WpsPeer {
  public:
    enum class Role : u8 { Enrollee, Registrar };
    // Where the peer runs. In an access point, it sends EAP requests. In a station, it sends EAP responses.
    enum class Place : u8 { Station, AccessPoint };

    WpsPeer(Role, Place, std::string its_pin = "", Credential = {});

    const Role role;
    const Place place;
    std::string pin; // 4 or 8 digits; empty: push button
    // Credential to send. An access point sends the credential of its own network. A registrar in a station sends new
    // settings for an access point; without an SSID, it only reads the access point's settings.
    Credential gives;
    Address own{}; // this peer's MAC address; only an enrollee sends it
    std::array<u8, 16> uuid{0x5E, 0x70};

    // Faults for tests. Messages have the numbers 1 to 8 for M1 to M8, 9 for WSC_ACK, 10 for WSC_NACK and 11 for
    // WSC_Done. 0 stands for the EAP frames before M1.
    struct {
        u8 silent_from = 0xFF;    // messages from this number on are not sent
        u8 wrong_in = 0;          // message with a wrong byte; 0: none
        std::size_t wrong_at = 1; // position of the wrong byte, counted from the end of the message: 1 is the last byte
        u32 fragment_above = 0;   // longest message in bytes before it is fragmented; 0: no fragments
        u16 pin_device_password_id = 0; // Device Password ID of the PIN: 0 default, 5 a PIN that a registrar has shown
    } quirks;

    Bytes startExchange();                   // resets the exchange, and returns the EAPOL-Start of a station
    Bytes answer(std::span<const u8> eapol); // returns the answer to an EAPOL frame, or nothing
    // Returns an EAPOL frame with a WPS message in any state of the exchange. type: value of the Message Type
    // attribute, 4 for M1. The authenticator also covers "heard", a message of the other peer. Keys and nonces that are
    // not known yet are zeros.
    Bytes forgeMessage(u8 type, const Bytes &heard);

    // Numbers of the received messages: 1 to 8 for M1 to M8, 9 WSC_ACK, 10 WSC_NACK, 11 WSC_Done.
    std::vector<u8> receivedMessages;
    std::vector<std::string> refused; // reasons why messages were refused
    std::optional<Credential> learned;
    u16 error = 0;         // configuration error of a WSC_NACK that was received or sent
    bool finished = false; // the exchange has succeeded

  private:
    struct Answer {
        u8 op = 0; // WSC opcode; 0: no answer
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
    Bytes secret, pke, pkr; // Diffie-Hellman: own private key, public keys of enrollee and registrar
    Bytes enrollee_nonce, registrar_nonce;
    Address enrollee{};
    Bytes auth_key, wrap_key;
    // own_nonces: random numbers for the hashes of the PIN. This peer sends them only after the other peer's hashes
    // (peer_pin_hashes) have arrived.
    std::array<Bytes, 2> own_nonces, peer_pin_hashes;
    Bytes last_sent, last_heard;
    Answer last_answer;
    Bytes last_packet; // a station's response to the EAP request with identifier `id`
    bool has_received_request = false;
    Bytes incoming, outgoing; // incoming: fragments received so far; outgoing: fragments still to send
    std::size_t sent_parts = 0;
};

// Returns the WPS element for an access point's beacon, which announces an open WPS window for push button or PIN.
Bytes buildWpsBeaconElement(const WpsPeer &);

class WpsSupplicant final : public Supplicant {
  public:
    explicit WpsSupplicant(std::string pin = "")
        : partner(WpsPeer::Role::Enrollee, WpsPeer::Place::Station, std::move(pin))
    {
    }
    WpsSupplicant(std::string pin, Credential gives) // the station is a registrar, which configures the access point
        : partner(WpsPeer::Role::Registrar, WpsPeer::Place::Station, std::move(pin), std::move(gives))
    {
    }
    WpsPeer partner;

    Bytes buildProbeElements(const Station &) override;
    Bytes buildAssociationElements(const Station &) override;
    void onAssociated(Station &) override;
    bool finished() const override { return partner.finished; }
    void handleEapol(Station &, std::span<const u8> ethernet) override;
};

// Joins a network by WPS: runs the exchange, then joins with the received credential. Runs the board meanwhile. Returns
// the credential, or nothing if the exchange failed.
std::optional<Credential> joinByWps(Station &, const std::string &ssid, const std::string &pin = "");

} // namespace air
