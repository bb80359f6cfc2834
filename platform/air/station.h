// Station: a simulated Wi-Fi station. It finds a network, joins it, exchanges data, saves power and leaves, in the
// board's virtual time. WPA and WPS need a Supplicant. After a failed attempt to join, `status` or `deauth` contains
// the reason.
//
//     phone.join("ci");                                      probe, authentication, association
//     phone.sendMessage(BROADCAST_ADDRESS, "who is there");  Ethernet frame, sent through the access point
//     phone.receivedMessages();                              texts that the phone received
#pragma once

#include "platform/air/data_reassembler.h"
#include "platform/air/medium.h"

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <utility>

namespace air {

class Station;

// Adds to a station what a network requires besides the association: a key handshake, protected management frames, WPS.
class Supplicant {
  public:
    virtual ~Supplicant() = default;
    // buildAssociationElements returns elements for the association request, buildProbeElements for probe requests. The
    // elements have id and length.
    virtual Bytes buildAssociationElements(const Station &) { return {}; }
    virtual Bytes buildProbeElements(const Station &) { return {}; }
    virtual void onAssociated(Station &) {} // called after each association
    // true: the handshake or WPS exchange has succeeded, and joined() may return true
    virtual bool finished() const { return true; }
    virtual void handleEapol(Station &, std::span<const u8> ethernet) = 0;
    // True: the supplicant has handled the frame.
    virtual bool answerActionFrame(Station &, const Frame &) { return false; }
    virtual bool protectsManagement() const { return false; }
};

// Capabilities and behaviour of a station. The elements have no id and length here, except in more_elements. An empty
// element is not sent, except Supported Rates.
struct StationBehaviour {
    std::vector<u8> channels; // channels to scan; empty: all that are in use
    // Rates on 2.4 GHz. rates: Supported Rates element. more_rates: Extended Supported Rates element.
    Bytes rates = {0x82, 0x84, 0x8B, 0x96, 0x0C, 0x12, 0x18, 0x24};
    Bytes more_rates = {0x30, 0x48, 0x60, 0x6C};
    Bytes rates_5g = {0x8C, 0x12, 0x98, 0x24, 0xB0, 0x48, 0x60, 0x6C};
    Bytes ht = {0xEF, 0x09, 0x17, 0xFF, 0xFF, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0};
    Bytes vht = {0x32, 0x00, 0x80, 0x0F, 0xFA, 0xFF, 0, 0, 0xFA, 0xFF, 0, 0}; // sent only on 5 GHz
    bool wmm = true;
    // QoS Info field of the association request, for access points with U-APSD. Bits 0 to 3 enable U-APSD for VO, VI,
    // BK and BE. The bits above them limit the length of a service period.
    u8 uapsd = 0;
    u16 capabilities = 0x0421, listen_interval = 10;
    Bytes more_elements; // further elements at the end of the association request, with id and length

    std::optional<u16> authentication; // 0: open system, 1: shared key. If it has no value, wep_shared decides
    Bytes wep_key;                     // 5 or 13 bytes
    u8 wep_key_id = 0;
    bool wep_shared = false;

    // longest body in bytes that is not fragmented; 0: no fragments. An A-MSDU is never fragmented
    u32 fragment_above = 0;
    u32 join_request_timeout_ms = 60; // time after which an unanswered join request is repeated
    u32 attempts = 5;                 // largest number of transmissions of a join request
    bool follows = false;             // the station follows the channel switches that beacons announce
    Rate rate{.mode = 1, .mcs = 7};
    std::array<s8, 4> dbm{-50, -50, -50, -50};

    struct {
        bool answers = true;
        u16 status = 0;
        u8 window = 64; // largest window that the station accepts
    } agreements;
};

class Station final : public Listener {
  public:
    Station(Medium &, std::string name, const Address &);
    ~Station() override;

    const Address &address() const { return own; }
    const std::string &name() const { return called; }
    StationBehaviour behaviour;
    std::unique_ptr<Supplicant> supplicant;

    // --- joining and leaving -------------------------------------------------------------------------------------
    // Runs the board until the station has joined, has failed, or patience_ms have passed. True: joined.
    bool join(const std::string &ssid, u64 patience_ms = 5000);
    void startJoin(const std::string &ssid); // starts to join, and does not wait for the result
    void startReassociation(const Address &to, u8 channel);
    void leave(u16 reason = 8); // sends a disassociation
    void deauthenticate(u16 reason = 3);
    void leaveSilently();                   // ends the association without a frame, and switches the receiver off
    void changeMacAddress(const Address &); // calls leaveSilently(), then sets the new address
    void tuneTo(u8 channel);                // changes the channel and keeps the association; 0: receiver off

    enum class State { Away, Seeking, Authenticating, Associating, Associated };
    State state() const { return now; }
    bool joined() const { return now == State::Associated && (!supplicant || supplicant->finished()); }
    const Address &accessPoint() const { return ap; }
    u8 channel() const { return tuned; }
    const std::string &network() const { return ssid; }
    // Returns the elements of the beacon or probe response by which the access point was found.
    const Bytes &apElements() const { return offer; }
    bool isApEncrypted() const { return ap_privacy; } // the Privacy bit of the access point's beacon or probe response
    u16 aid = 0;
    u16 status = 0; // status code with which the access point refused; 0xFFFF: no response
    // reason code of the deauthentication or disassociation with which the access point removed the station
    u16 deauth = 0;
    // µs: when the access point's last beacon arrived, or its association response if that came later
    u64 beacon_at = 0;

    // --- data --------------------------------------------------------------------------------------------------------
    bool sendMessage(const Address &to, const std::string &text, u8 tid = 0);
    bool send(std::span<const u8> ethernet, u8 tid = 0);
    bool sendAmsdu(const std::vector<Bytes> &ethernet, u8 tid = 0); // sends the Ethernet frames as one A-MSDU
    bool retransmitLastFrame();                                     // sends the last frame again, with the Retry bit
    std::vector<std::string> receivedMessages();                    // returns and removes the texts that were received
    std::vector<Bytes> takeReceivedFrames();                        // returns and removes all received Ethernet frames

    // --- single frames -----------------------------------------------------------------------------------------------
    bool sendRawFrame(Bytes frame);           // frame: with header; sent unchanged and unencrypted
    bool sendManagement(u8 kind, Bytes body); // sends a management frame to the access point
    bool action(Bytes body) { return sendManagement(ACTION, std::move(body)); }
    bool sendAddbaRequest(u8 tid, u8 window = 64, u8 token = 1);
    bool sendDelba(u8 tid, bool as_sender = true, u16 reason = 1);
    bool sendBlockAckRequest(u8 tid, u16 start);
    // next sequence number of each TID. The last number is for frames that are not QoS data
    std::array<u16, 17> numbers{};

    // received unicast management frames
    std::vector<Frame> managementFrames;
    struct Agreement {
        u16 status, window;
    };
    std::map<u8, Agreement> granted; // by TID: responses to the station's ADDBA requests
    std::map<u8, u16> accepted;      // by TID: window sizes of the sessions that the access point requested
    struct : DataReassembler::Counted {
        u64 beacons = 0;
    } counted;
    std::map<Address, Frame> beacons; // by access point: its last beacon
    // called for each intact frame of at least 24 bytes on the station's channel, before the station handles the frame
    std::function<void(const Frame &)> onFrame;

    // --- keys: once `pairwise` is set, the station encrypts its data frames --------------------------------------------
    Key pairwise;
    std::array<Key, 8> group; // by key ID; keys from 4 on protect group management frames
    // Installs a group key. number: the last packet number used under this key. Group frames up to this number are
    // dropped. If the same key is installed again, `number` is ignored.
    void setGroupKey(Key, u64 number);

    // --- power save ----------------------------------------------------------------------------------------------
    // Announces power save mode. From then on, the station requests its buffered frames after beacons that announce
    // them.
    void doze();
    void wake();
    bool dozes() const { return asleep; }

    // --- functions that the medium calls -----------------------------------------------------------------------------
    bool isTunedTo(u8 where) const override { return where == tuned; }
    bool hasAddress(const Address &a) const override { return a == own; }
    void receiveFrame(const Frame &) override;
    Link linkTo(const Address &) const override;
    bool supportsRate(const Rate &, u8 channel) const override; // true: `behaviour` contains this rate
    // False: Watcher does not check the station's frames, because tests may make a station break the rules of 802.11.
    bool isWatched() const override { return false; }

  private:
    void enterState(State);
    // Sends the authentication or association request of the current state, and repeats it until the access point
    // responds or all attempts are used up.
    void sendJoinRequest();
    void probeNextChannel();
    void failJoinAttempt(u16 why);
    void endAssociation();

    void joinMatchingAp(const Frame &);
    void handleAuthResponse(const Frame &);
    void handleAssocResponse(const Frame &);
    bool scheduleDelayedRetry(u16 result, std::span<const u8> body);
    void handleActionFrame(const Frame &);
    void sendNullData();
    void sendPsPoll();
    void respondToTim(const Frame &beacon);
    void followChannelSwitch(const Frame &beacon);
    void updatePollState(const Frame &);
    bool isUapsdTid(u32 tid) const;
    void sendSaQueryOrLeave(u32 questions);
    bool detectGroupReplay(const Frame &);
    void handleData(const Frame &);
    void deliver(const Address &to, const Address &from, std::span<const u8> body);

    Frame createFrame(u8 kind, const Address &to, const Address &third, u32 row);
    bool transmit(Frame);
    bool sendBody(const Address &to, const Address &from, std::span<const u8> body, u8 tid, u8 qos_flags);
    Bytes buildOwnElements(bool association) const;
    Bytes buildSharedKeyReply(std::span<const u8> challenge);

    Medium &medium;
    const std::string called;
    Address own;
    Address ap{}, old_ap{};
    std::string ssid;
    Bytes offer;
    bool ap_privacy = false;
    u8 tuned = 0;
    State now = State::Away;
    u32 step = 0, tries = 0; // step: changes with each request; timeouts of earlier steps are ignored
    std::vector<u8> channels_to_scan;
    Bytes challenge; // challenge text of shared-key authentication
    u64 packet_number = 0;
    std::array<u64, 4> group_numbers{}; // by key ID: last packet number of the group frames
    Frame last;

    bool moving = false;             // the last beacon announced a channel switch, and the station follows it
    bool checks_association = false; // an SA query is running, which checks whether the association still exists
    bool asleep = false;
    u64 awake_until = 0; // µs: until this time, a dozing station can receive the response to its last frame
    struct {
        // A dozing station can also receive while it waits for a frame that it requested by PS-Poll, or for the end of
        // a U-APSD service period.
        bool frame, period;
    } awaits{};
    DataReassembler reassembler;
    std::vector<Bytes> mailbox;
};

} // namespace air
