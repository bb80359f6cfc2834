// RootAp: a simulated access point for stations, and for the client links of the card with their repeater clients. It
// supports open networks, WEP, WPA and WPA2. Each client has an entry in `clients`, by its MAC address. `refused` lists
// what was wrong with the frames of clients.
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

    std::string ssid, passphrase; // passphrase: empty for an open network or WEP
    bool wpa = false, wpa2 = true;
    std::vector<Cipher> ciphers = {Cipher::Ccmp};
    Cipher group = Cipher::Ccmp;
    Pmf pmf_mode = Pmf::Never;
    bool sha256 = false; // WPA2: offers PSK with SHA-256 besides PSK; Pmf::Demanded offers only PSK with SHA-256
    Bytes wep_key;       // 5 or 13 bytes; empty: no WEP
    u8 wep_key_id = 0;
    bool wep_shared = false; // accepts only shared-key authentication

    u8 bandwidth = 0; // 0 to 2: 20, 40 and 80 MHz
    bool wmm = true, ht = true, vht = true;
    Bytes more_elements; // further elements of the beacon, with id and length
};

class RootAp final : public AccessPoint {
  public:
    struct Client {
        u16 aid = 0; // association ID; 0: authenticated, but not associated
        Cipher cipher = Cipher::None;
        Key pairwise; // set when the four-way handshake ends, or at the association with WEP
        bool wpa2 = false, sha256 = false, guards = false, wmm = false;
        bool talks = false;           // the 802.1X port is open: the client may exchange data
        bool uses_wps = false;        // the client associated only for WPS
        bool here = false;            // the client has sent a frame on the current channel
        Bytes elements;               // elements of the client's association request
        std::map<u8, u16> agreements; // block-ack sessions that the client requested: window size by TID

      private:
        friend RootAp;
        Bytes challenge, anonce, ptk;
        u8 awaits = 0, tries = 0; // awaits: message that the client must send next: 2, 4 or 6 (group key); 0: none
        u32 step = 0;             // changes with each handshake message; timeouts of earlier steps are ignored
        u64 replay = 0, number = 0;
        bool sa_query_pending = false; // an SA query is running, and the client has not responded yet
        u16 sequence = 0, last_managed = 0;
        DataReassembler reassembler;
    };

    RootAp(Medium &, const Address &, u8 channel, Network, s8 dbm = -60);

    std::map<Address, Client> clients;
    const Client *client(const Address &) const; // returns the associated client with this address, or nullptr
    const Network &network() const { return net; }

    // --- actions of the access point ---------------------------------------------------------------------------------
    // Replaces the settings of the network. Its clients stay associated with their pairwise keys, but don't receive the
    // new group key.
    void changeNetwork(Network);
    // Switches to the channel `to` after this number of beacons. announced: these beacons contain a CSA.
    void scheduleChannelSwitch(u8 to, u8 beacons = 3, bool announced = true);
    void removeAllClients() { clients.clear(); } // forgets all clients, without a deauthentication
    // Sends a deauthentication or disassociation to one client, or to all by BROADCAST_ADDRESS, and removes them.
    void deauth(const Address &, u8 kind = DEAUTHENTICATION, u16 reason = 3);
    // Sends a new group key to all clients with a pairwise key. Group frames are encrypted with the new key once all
    // these clients have confirmed it. Does nothing without WPA or WPA2.
    void changeGroupKey();
    void restartFourWayHandshake(const Address &); // replaces the client's pairwise key while the link is in use
    // removes the client if it answers no SA query
    void startSaQuery(const Address &);
    bool sendAddbaRequest(const Address &, u8 tid, u8 window = 64);
    // Sends any management frame. False: the frame is unicast and was not acknowledged, or a test has set `silent`.
    bool sendManagement(const Address &, u8 kind, std::span<const u8> body);

    // --- data ----------------------------------------------------------------------------------------------------
    bool sendMessage(const Address &to, const std::string &text); // sends a text from the access point's own address
    // Returns and removes the texts that were sent to the access point or to a group address.
    std::vector<std::string> receivedMessages();
    // Sends an Ethernet frame from the wired network to a client, or a group frame to all clients. False: no such
    // client has an open port, or the client did not acknowledge the frame.
    bool send(std::span<const u8> ethernet);
    // Called for each frame that a client sends to the wired network: each group frame, and each frame to an address
    // that belongs neither to the access point nor to a client.
    std::function<void(std::span<const u8> ethernet)> wired;

    // sendCraftedFrame and sendCraftedKeyFrame send frames that only a faulty access point would send. sendCraftedFrame
    // sends any management or data frame. If the client has a pairwise key, the frame is encrypted like other frames of
    // its kind. sendCraftedKeyFrame sends an EAPOL-Key frame with a valid replay counter. WITH_MIC in `info` adds a
    // valid MIC, and KEY_DATA_ENCRYPTED encrypts the data.
    bool sendCraftedFrame(const Address &to, Frame);
    bool sendCraftedKeyFrame(const Address &to, u16 info, Bytes data);

    // Called for each EAPOL frame of a client that associated for WPS, unless it is an EAPOL-Key frame. Returns the
    // EAPOL frame that the access point sends back, or nothing.
    std::function<Bytes(std::span<const u8> eapol)> answer;

    // --- faults and settings for tests -------------------------------------------------------------------------------
    struct {
        u16 refuses_authentication = 0, refuses_association = 0; // status code of the refusal; 0: accepts
        bool echoes = true;                                      // sends the group frames of a client to all clients
        u8 silent_from = 0xFF; // handshake messages from this number on are not sent: 1, 3 or 5 (group key)
        u8 wrong_mic_in = 0;   // handshake message that is sent with a wrong MIC: 3 or 5
        u16 addba_status = 0;
        bool answers_sa_queries = true;
    } quirks;
    std::vector<Frame> managementFrames; // received management frames, without probe requests and retransmissions
    std::vector<std::string> refused;    // reasons why frames of clients were refused
    struct : DataReassembler::Counted {
        u64 unassociated_senders = 0, mic_reports = 0;
    } counted;

    // --- functions that the medium calls -----------------------------------------------------------------------------
    void receiveFrame(const Frame &) override;
    Link linkTo(const Address &) const override;

  private:
    void beforeBeacon() override;
    void buildBeacon();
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
    // returns a status code, 0 for success
    u16 negotiateAssociation(Client &, u16 capabilities, std::span<const u8> elements) const;
    void handleAction(const Address &, Client &, const Frame &);
    void startSaQuery(const Address &, u32 questions);
    void handleData(const Address &, Client *, const Frame &);
    void bridgeFrame(std::span<const u8> ethernet);

    // Begins a step of a handshake: sends an EAPOL-Key message to the client, and expects the next message as its
    // answer.
    void sendKeyMessage(const Address &, u8 message);
    // Called every second until the client has answered. Sends the message of this step up to four times, and then
    // deauthenticates the client.
    void sendKeyMessageOrDeauth(const Address &, u32 step);
    Bytes buildKeyMessage(Client &, u8 number);
    Bytes buildKeyFrame(Client &, u16 info, std::span<const u8> iv, std::span<const u8> data, u32 key_length) const;
    Bytes buildKeyData(const Client &, u8 number) const;
    void handleEapol(const Address &, Client &, std::span<const u8> packet);
    void handleKeyFrame(const Address &, Client &, Bytes packet);
    void activateConfirmedGroupKey();

    Network net;
    // next_group: replaces `group` once all clients have confirmed it; integrity: key for BIP
    Key group, next_group, integrity;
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
