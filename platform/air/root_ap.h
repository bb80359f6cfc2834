// Somebody else's access point that takes clients: stations of the air, and the card as a client with all who are
// behind it. Each client is known by its address.
//
//     air::RootAp next_door(air, {2, 0, 0, 0, 0, 9}, 36, {.ssid = "next door", .passphrase = "open sesame"});
//     next_door.sendMessage(client, "hello");
//     next_door.receivedMessages();
#pragma once

#include "platform/air/access_point.h"
#include "platform/air/data_reassembler.h"
#include "platform/air/handshake.h"

#include <map>

namespace air {

struct Network {
    enum class Pmf : u8 { Never, Offered, Demanded }; // protected management frames

    std::string ssid, passphrase; // without one it is open, unless there is a WEP key
    bool wpa = false, wpa2 = true;
    std::vector<Cipher> ciphers = {Cipher::Ccmp};
    Cipher group = Cipher::Ccmp;
    Pmf pmf_mode = Pmf::Never;
    bool sha256 = false; // offers it for the log-in, too; who demands guarded frames offers nothing else
    Bytes wep_key;       // 5 or 13 bytes
    u8 wep_key_id = 0;
    bool wep_shared = false; // demands shared-key authentication

    u8 bandwidth = 0; // 0 to 2: 20 to 80 MHz
    bool wmm = true, ht = true, vht = true;
    Bytes more_elements; // of its beacon: whole ones
};

class RootAp final : public AccessPoint {
  public:
    struct Client {
        u16 aid = 0; // 0: authenticated, and no more
        Cipher cipher = Cipher::None;
        Key pairwise; // once it is in force
        bool wpa2 = false, sha256 = false, guards = false, wmm = false;
        bool talks = false;           // its port is open
        bool uses_wps = false;        // it came for a protected setup
        bool here = false;            // was heard on this channel
        Bytes elements;               // of its association request
        std::map<u8, u16> agreements; // windows of those that it proposed, by TID

      private:
        friend RootAp;
        Bytes challenge, anonce, ptk;
        u8 awaits = 0, tries = 0; // a message of the handshake: 2, 4 or 6
        u32 step = 0;             // a newer one makes older time-outs void
        u64 replay = 0, number = 0;
        bool doubted = false; // it has not yet said that it is still there
        u16 sequence = 0, last_managed = 0;
        DataReassembler unpacker;
    };

    RootAp(Medium &, const Address &, u8 channel, Network, s8 dbm = -60);

    std::map<Address, Client> clients;
    const Client *client(const Address &) const; // that is associated; or none
    const Network &network() const { return net; }

    // --- what it does of its own accord --------------------------------------------------------------------------
    void changeNetwork(Network);                                              // its clients stay as they are
    void scheduleChannelSwitch(u8 to, u8 beacons = 3, bool announced = true); // after so many of them
    void removeAllClients() { clients.clear(); }                              // all of them, without a word
    void deauth(const Address &, u8 kind = DEAUTHENTICATION, u16 reason = 3); // to one, or BROADCAST_ADDRESS
    void changeGroupKey();                                                    // each client hears of it first
    void restartFourWayHandshake(const Address &);                            // over a working link
    void startSaQuery(const Address &); // SA query: who does not answer is forgotten
    bool sendAddbaRequest(const Address &, u8 tid, u8 window = 64);
    bool sendManagement(const Address &, u8 kind, std::span<const u8> body); // any management frame

    // --- data ----------------------------------------------------------------------------------------------------
    bool sendMessage(const Address &to, const std::string &text); // from the access point itself
    std::vector<std::string> receivedMessages();                  // what was said to it, or to everyone; taken out
    // From its wire to a client or to all. False: there is no such client, or it did not hear it.
    bool send(std::span<const u8> ethernet);
    std::function<void(std::span<const u8> ethernet)> wired; // what leaves by its wire: all that is for no client

    // What a broken one would say: any management or data frame under the client's key, and EAPOL-Key packets whose
    // counter and proof are right. The data are sealed where the info says so.
    bool sendCraftedFrame(const Address &to, Frame);
    bool sendCraftedKeyFrame(const Address &to, u16 info, Bytes data);

    // The partner of a protected setup: an EAPOL frame of a client that came for it, and the answer; empty: none.
    std::function<Bytes(std::span<const u8> eapol)> answer;

    // --- its manners ---------------------------------------------------------------------------------------------
    struct {
        u16 refuses_authentication = 0, refuses_association = 0; // with this status
        bool echoes = true;                                      // sends a client's group frames to all of them
        u8 silent_from = 0xFF; // sends no message of a handshake from this one on: 1, 3, 5
        u8 wrong_mic_in = 0;   // the message that it sends with one
        u16 addba_status = 0;
        bool answers_sa_queries = true;
    } quirks;
    std::vector<Frame> managementFrames; // management frames to it but probe requests
    std::vector<std::string> refused;    // what was wrong with a client's frames
    struct : DataReassembler::Counted {
        u64 unassociated_senders = 0, mic_reports = 0;
    } counted;

    // --- the medium's side ---------------------------------------------------------------------------------------
    void receiveFrame(const Frame &) override;
    Link linkTo(const Address &) const override;

  private:
    void beforeBeacon() override;
    void buildBeacon(); // its beacon
    Bytes buildElements(bool of_beacon, bool has_qos = true) const;
    Width calculateWidth() const;
    bool isOpen() const { return net.passphrase.empty() && net.wep_key.empty(); }
    Key wepKey() const;
    Key generateGroupKey(u8 id);

    Frame createFrame(u8 kind, u8 flags, const Address &to, const Address &third, u16 number);
    bool transmit(Frame);
    bool sendToClient(const Address &, Client &, std::span<const u8> ethernet);
    bool sendGroupFrame(std::span<const u8> ethernet);

    void handleAuthentication(const Address &, const Frame &);
    void handleAssociation(const Address &, const Frame &);
    u16 negotiateAssociation(Client &, std::span<const u8> elements) const; // status
    void handleAction(const Address &, Client &, const Frame &);
    void startSaQuery(const Address &, u32 questions);
    void handleData(const Address &, Client *, const Frame &);
    void bridgeFrame(std::span<const u8> ethernet);

    void sendKeyMessage(const Address &, u8 message); // and again until it is answered
    void sendKeyMessageOrDeauth(const Address &, u32 step);
    Bytes buildKeyMessage(Client &, u8 number);
    Bytes buildKeyFrame(Client &, u16 info, std::span<const u8> iv, std::span<const u8> data, u32 key_length) const;
    Bytes buildKeyData(const Client &, u8 number) const;
    void handleEapol(const Address &, Client &, std::span<const u8> packet);
    void handleKeyFrame(const Address &, Client &, Bytes packet);
    void activateConfirmedGroupKey();

    Network net;
    Key group, next_group, integrity; // next: while clients hear of it
    u64 group_number = 0;
    u32 steps = 0;
    u16 last_aid = 0;
    struct {
        u8 to = 0, beacons = 0;
        bool announced = false;
    } moves;
    std::vector<std::string> mailbox;
};

} // namespace air
