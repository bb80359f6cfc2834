// The station's side of WPA and WPA2, with libcrypto: it shares nothing with the access point but the air.
//
//     phone.supplicant = std::make_unique<Passphrase>("open sesame");
//     phone.join("ci");
#pragma once

#include "platform/air/station.h"

namespace air {

class Passphrase final : public Supplicant {
  public:
    explicit Passphrase(std::string its_text) : text(std::move(its_text)) {} // or 64 hexadecimal digits: the key
    explicit Passphrase(Bytes its_pmk) : pmk(std::move(its_pmk)) {}          // of 802.1X: a log-in server gave it

    // How it behaves. It takes the best that the network offers, as far as it may.
    struct {
        bool wpa2 = true, ccmp = true;
        bool protects_management = true;
        Bytes element;            // a whole one in place of its own, in the association request,
        Bytes element_later;      // and in message 2
        u8 silent_from = 0xFF;    // answers no message from this one on: 1, 3, 5 (group message 1)
        u8 wrong_mic_in = 0;      // the message that it sends with one: 2, 4, 6
        u8 wrong_counter_in = 0;  // the message that it sends with a replay counter of its own: 2, 4, 6
        u8 repeats = 1;           // sends each so often
        bool secure_in_2 = false; // says in message 2 that it has keys, once it does: newer ones do
    } quirks;

    std::vector<u8> receivedMessages; // messages of the access point
    std::vector<std::string> refused; // and what was wrong with some
    Bytes network_element;            // that message 3 has to repeat
    Bytes pmkid;                      // that message 1 named
    bool has_keys = false;

    void sendEapolStart(Station &);                                     // EAPOL-Start
    void reportMicFailure(Station &);                                   // of TKIP
    Bytes message(u8 number, u16 info, std::span<const u8> data) const; // any one, with its MIC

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
    void sendKeyReply(Station &, u8 number, std::span<const u8> data);
    bool installGroupKeys(Station &, std::span<const u8> data, u8 key_id, u64 number);

    std::string text;
    Bytes pmk;
    std::string pmk_of;     // the network that the text was hashed with
    Address logged_in_at{}; // the access point that remembers the key

    bool rsn = true, sha256 = false, guards = false, login = false;
    Cipher pairwise = Cipher::Ccmp, group = Cipher::Ccmp;
    Bytes own_element;
    u8 version = 2;
    Bytes counter, snonce, anonce, ptk, fresh; // fresh: of message 1, until message 3 proves it
    u32 nonces = 0;
};

} // namespace air
