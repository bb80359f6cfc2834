// Passphrase: the supplicant of a simulated station for WPA and WPA2, with a passphrase or with the PMK of an 802.1X
// authentication. It uses libcrypto and none of the driver's code. If a handshake fails, `refused` contains the reason.
//
//     phone.supplicant = std::make_unique<Passphrase>("open sesame");
//     phone.join("ci");
#pragma once

#include "platform/air/station.h"

namespace air {

class Passphrase final : public Supplicant {
  public:
    // its_text: a passphrase, or 64 hexadecimal digits, which are the PMK.
    explicit Passphrase(std::string its_text) : text(std::move(its_text)) {}
    explicit Passphrase(Bytes its_pmk) : pmk(std::move(its_pmk)) {} // PMK from an 802.1X server

    // Capabilities, and faults for tests. The supplicant chooses the best protection that both the network and these
    // settings allow. Messages 1 to 4 are the four-way handshake, and 5 and 6 the group key handshake.
    struct {
        bool wpa2 = true, ccmp = true;
        bool protects_management = true;
        Bytes element;            // replaces the RSN or WPA element in the association request
        Bytes element_later;      // replaces the RSN or WPA element in message 2
        u8 silent_from = 0xFF;    // messages from this number on get no answer: 1, 3 or 5 (group key)
        u8 wrong_mic_in = 0;      // message that is sent with a wrong MIC: 2, 4 or 6
        u8 wrong_counter_in = 0;  // message that is sent with a wrong replay counter: 2, 4 or 6
        u8 repeats = 1;           // number of times that each message is sent
        bool secure_in_2 = false; // sets the Secure bit in message 2 of a rekeying, as newer stations do
    } quirks;

    std::vector<u8> receivedMessages; // numbers of the received EAPOL-Key messages: 1, 3, or 5 (group key)
    std::vector<std::string> refused; // messages that were ignored, with the reason
    Bytes network_element;            // RSN or WPA element of the network; message 3 must repeat it
    Bytes pmkid;                      // PMKID from message 1
    bool has_keys = false;

    void sendEapolStart(Station &);
    void reportMicFailure(Station &); // reports a MIC failure of TKIP
    // Returns an EAPOL-Key frame. WITH_MIC in `info` adds the MIC. number: 0 for a frame outside a handshake.
    Bytes message(u8 number, u16 info, std::span<const u8> data) const;

    Bytes buildAssociationElements(const Station &) override;
    void onAssociated(Station &) override;
    bool finished() const override { return has_keys; }
    void handleEapol(Station &, std::span<const u8> ethernet) override;
    bool answerActionFrame(Station &, const Frame &) override; // answers SA queries
    bool protectsManagement() const override { return has_keys && guards; }

    bool answers_sa_queries = true;

  private:
    void negotiateSecurity(const Station &);
    void derivePairwiseKeys(const Station &, std::span<const u8> anonce);
    void sendEapolKeyReply(Station &, u8 number, std::span<const u8> data);
    bool installGroupKeys(Station &, std::span<const u8> data, u8 key_id, u64 number);

    std::string text;
    Bytes pmk;
    std::string pmk_of;       // SSID with which `pmk` was derived from the passphrase
    Address pmk_caching_ap{}; // access point that has the PMK of the 802.1X authentication in its cache

    bool rsn = true, sha256 = false, guards = false, login = false;
    Cipher pairwise = Cipher::Ccmp, group = Cipher::Ccmp;
    Bytes own_element;
    u8 version = 2;
    Bytes counter, snonce, anonce, ptk, fresh; // fresh: PTK from message 1; becomes `ptk` when message 3 is valid
    u32 nonces = 0;
};

} // namespace air
