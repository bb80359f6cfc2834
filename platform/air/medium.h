// Medium: the simulated radio medium that connects the card, stations and access points. A frame reaches every other
// listener that is tuned to its channel, unless it is lost. Receivers identify the sender only by its MAC address. All
// times are in the board's virtual time.
//
// If a frame does not arrive in a test: `tap` receives all sent frames. `impairments` and `fate` decide which frames
// are lost.
#pragma once

#include "platform/air/frame.h"
#include "platform/air/watcher.h"
#include "platform/kernel/sched.h"

#include <functional>
#include <map>
#include <random>

namespace air {

// A radio that uses the medium: a station, an access point, or the card.
class Listener {
  public:
    virtual ~Listener() = default;
    virtual bool isTunedTo(u8 channel) const = 0;
    // True: the listener acknowledges unicast frames to this address.
    virtual bool hasAddress(const Address &) const = 0;
    // True: the frame is strong enough for the listener's receiver.
    virtual bool detectsFrame(const Frame &) const { return true; }
    // called for each frame that arrives on the listener's channel, except its own frames
    virtual void receiveFrame(const Frame &) = 0;
    virtual Link linkTo(const Address &) const { return {}; }
    // True: the listener can receive frames at this rate on this channel.
    virtual bool supportsRate(const Rate &, u8) const { return true; }
    virtual bool isWatched() const { return true; } // True: Watcher checks the frames that this listener sends
    virtual void hearRadar(u8) {} // called for radar pulses on any channel. u8: the channel of the pulses
};

enum class Fate { Arrives, IsLost, IsDuplicated };

class Medium {
  public:
    Medium();
    ~Medium();
    Medium(const Medium &) = delete;

    void join(Listener &);
    void leave(Listener &); // also cancels the listener's scheduled actions

    // Sends a frame. Unless it is lost, it arrives after the delay in `impairments`. False: the frame is unicast and
    // was not acknowledged, even after all retransmissions.
    bool send(const Listener &from, Frame);

    void scheduleAction(const void *owner, u64 us, std::function<void()>);
    void cancelActions(const void *owner);

    bool isChannelUsed(u8 channel) const; // True: a listener is tuned to this channel
    const std::vector<Listener *> &listeners() const { return present; }

    // --- settings for tests ------------------------------------------------------------------------------------------
    struct Impairments {
        u32 lost = 0, repeated = 0; // per thousand frames: lost in all transmission attempts, or received twice
        u32 delay_us = 10;
        u32 jitter_us = 0; // upper limit of a random delay, added to delay_us; frames then arrive out of order
    } impairments;
    std::map<u8, u32> busy; // by channel: percent of the time for which other devices occupy it
    void radar(u8 channel); // sends radar pulses on this channel at once
    // if set: decides whether a frame is lost or duplicated, in place of `lost` and `repeated`
    std::function<Fate(const Frame &)> fate;
    std::mt19937 random{1};

    std::function<void(const Frame &)> tap; // called for each frame that is sent, also if the frame is then lost
    u64 sent = 0;
    Watcher watcher;

  private:
    struct TimedAction {
        u64 at, sequence;
        const void *owner;
        std::function<void()> run;
        bool operator<(const TimedAction &other) const
        {
            return at != other.at ? at > other.at : sequence > other.sequence;
        }
    };
    void scheduleNextAction();
    void runDueActions();
    void deliver(const Listener *from, const Frame &);
    bool isPresent(const Listener *) const;

    std::vector<Listener *> present;
    u64 departures = 0;
    std::vector<TimedAction> actions; // a heap: the action that is due first is at the front
    u64 sequence = 0;
    kern::Event event{};
};

} // namespace air
