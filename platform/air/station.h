// A station: it finds a network, joins, talks and leaves by itself, on the board's clock.
//
//     phone.join("ci");                     probe, authentication, association
//     phone.sendMessage(BROADCAST_ADDRESS, "who is there");  an Ethernet frame by way of its access point
//     phone.receivedMessages();                        what was said to it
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

// Speaks for a station where a network wants more than an association: a handshake, protected management frames.
class Supplicant {
  public:
    virtual ~Supplicant() = default;
    virtual Bytes buildAssociationElements(const Station &) { return {}; } // of the association request, whole ones
    virtual Bytes buildProbeElements(const Station &) { return {}; }
    virtual void onAssociated(Station &) {}        // called after each association
    virtual bool finished() const { return true; } // true: the station may exchange data
    virtual void handleEapol(Station &, std::span<const u8> ethernet) = 0;
    virtual bool answerActionFrame(Station &, const Frame &) { return false; } // true: answered
    virtual bool protectsManagement() const { return false; }
};

// How it behaves. Elements are bodies without their two head bytes; empty: it does not send them.
struct StationBehaviour {
    std::vector<u8> channels;                                       // that it looks at; none: all that are in use
    Bytes rates = {0x82, 0x84, 0x8B, 0x96, 0x0C, 0x12, 0x18, 0x24}; // on 2.4 GHz
    Bytes more_rates = {0x30, 0x48, 0x60, 0x6C};
    Bytes rates_5g = {0x8C, 0x12, 0x98, 0x24, 0xB0, 0x48, 0x60, 0x6C};
    Bytes ht = {0xEF, 0x09, 0x17, 0xFF, 0xFF, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0};
    Bytes vht = {0x32, 0x00, 0x80, 0x0F, 0xFA, 0xFF, 0, 0, 0xFA, 0xFF, 0, 0}; // on 5 GHz
    bool wmm = true;
    u8 uapsd = 0; // QoS info: categories VO, VI, BK, BE, then the length of a service period; for who offers it
    u16 capabilities = 0x0421, listen_interval = 10;
    Bytes more_elements; // whole ones, at the end of its association request

    std::optional<u16> authentication; // 0 open, 1 shared key; none: shared with a WEP key that says so
    Bytes wep_key;                     // 5 or 13 bytes
    u8 wep_key_id = 0;
    bool wep_shared = false;

    u32 fragment_above = 0; // bytes of a body; 0: whole frames
    u32 answer_ms = 60;     // waits so long for an answer, and asks
    u32 attempts = 5;       // so often
    bool follows = false;   // its access point to the channel that a beacon announces
    Rate rate{.mode = 1, .mcs = 7};
    std::array<s8, 4> dbm{-50, -50, -50, -50};

    struct {
        bool answers = true;
        u16 status = 0;
        u8 window = 64; // at most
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
    bool join(const std::string &ssid, u64 patience_ms = 5000); // lets the board run until it is in, or gives up
    void startJoin(const std::string &ssid);                    // begins to join; the board runs by itself
    void startReassociation(const Address &to, u8 channel);     // reassociation with another access point
    void leave(u16 reason = 8);                                 // disassociation
    void deauthenticate(u16 reason = 3);                        // deauthentication
    void leaveSilently();                                       // without a word
    void changeMacAddress(const Address &);                     // vanishes, and returns under another address
    void tuneTo(u8 channel);                                    // tunes there; its association stays. 0: hears nothing

    enum class State { Away, Seeking, Authenticating, Associating, Associated };
    State state() const { return now; }
    bool joined() const { return now == State::Associated && (!supplicant || supplicant->finished()); }
    const Address &accessPoint() const { return ap; }
    u8 channel() const { return tuned; }
    const std::string &targetSsid() const { return ssid; }
    const Bytes &apElements() const { return offer; } // elements with which the access point was found
    u16 aid = 0;
    u16 status = 0;    // that refused it; 0xFFFF: nobody answered
    u16 deauth = 0;    // the reason with which it was sent away
    u64 beacon_at = 0; // µs: when its access point was last heard

    // --- talking -------------------------------------------------------------------------------------------------
    bool sendMessage(const Address &to, const std::string &text, u8 tid = 0);
    bool send(std::span<const u8> ethernet, u8 tid = 0);
    bool sendAmsdu(const std::vector<Bytes> &ethernet, u8 tid = 0); // one A-MSDU
    bool retransmitLastFrame();                                     // its last frame, marked as sent again
    std::vector<std::string> receivedMessages();                    // texts that were said to it, taken out
    std::vector<Bytes> takeReceivedFrames();                        // Ethernet frames, taken out, texts among them

    // --- any frame -----------------------------------------------------------------------------------------------
    bool sendRawFrame(Bytes frame);           // a whole one, as it stands
    bool sendManagement(u8 kind, Bytes body); // to its access point
    bool action(Bytes body) { return sendManagement(ACTION, std::move(body)); }
    bool sendAddbaRequest(u8 tid, u8 window = 64, u8 token = 1);
    bool sendDelba(u8 tid, bool as_sender = true, u16 reason = 1);
    bool sendBlockAckRequest(u8 tid, u16 start);
    std::array<u16, 17> numbers{}; // next sequence number of each TID, and of all else

    // What the access point said: unicast management frames, and how agreements stand.
    std::vector<Frame> managementFrames;
    struct Agreement {
        u16 status, window;
    };
    std::map<u8, Agreement> granted; // answers to its proposals, by TID
    std::map<u8, u16> accepted;      // windows of those that the access point proposed
    struct : DataReassembler::Counted {
        u64 beacons = 0;
    } counted;
    std::map<Address, Frame> beacons;           // the newest of each access point
    std::function<void(const Frame &)> onFrame; // each that it hears, before it looks at it

    // --- keys: whoever installs them protects its data from then on ------------------------------------------------
    Key pairwise;
    std::array<Key, 8> group;          // by number; 4 and above guard management frames
    void setGroupKey(Key, u64 number); // frames for all up to that number came before

    // --- power save ----------------------------------------------------------------------------------------------
    void doze(); // says so, and wakes for beacons and what they announce
    void wake();
    bool dozes() const { return asleep; }

    // --- the medium's side ---------------------------------------------------------------------------------------
    bool isTunedTo(u8 where) const override { return where == tuned; }
    bool hasAddress(const Address &a) const override { return a == own; }
    void receiveFrame(const Frame &) override;
    Link linkTo(const Address &) const override;
    bool supportsRate(const Rate &, u8 channel) const override; // by what it told its access point
    bool isWatched() const override { return false; }           // a test may let it do what it likes

  private:
    void enterState(State);
    void sendJoinRequest(); // the frame that the state asks for; again when nobody answers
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
    u8 tuned = 0;
    State now = State::Away;
    u32 step = 0, tries = 0; // a newer step makes older time-outs void
    std::vector<u8> to_visit;
    Bytes challenge; // of shared-key authentication
    u64 packet_number = 0;
    std::array<u64, 4> group_numbers{}; // the newest under each key for all
    Frame last;

    bool moving = false;             // with its access point, until it hears it there
    bool checks_association = false; // that it is still associated
    bool asleep = false;
    u64 sleeps_from = 0; // in µs: a moment after its last word has arrived
    struct {
        bool frame, period; // awake until a poll's answer has come, or the end of a U-APSD period
    } awaits{};
    DataReassembler unpacker;
    std::vector<Bytes> mailbox;
};

} // namespace air
