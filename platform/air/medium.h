// The air of a board: whoever listens on a channel hears what is sent there. Senders are known by their address.
// Time is the board's clock.
#pragma once

#include "platform/air/frame.h"
#include "platform/air/watcher.h"
#include "platform/kernel/sched.h"

#include <functional>
#include <map>
#include <random>

namespace air {

// Who uses the air: a station, an access point, the card.
class Listener {
  public:
    virtual ~Listener() = default;
    virtual bool isTunedTo(u8 channel) const = 0;
    virtual bool hasAddress(const Address &) const = 0; // it acknowledges what is sent there
    virtual void receiveFrame(const Frame &) = 0;       // all that its channel carries but its own
    virtual Link linkTo(const Address &) const { return {}; }
    virtual bool supportsRate(const Rate &, u8) const { return true; } // what is sent like that on this channel
    virtual bool isWatched() const { return true; }                    // its frames must keep the rules
    virtual void hearRadar(u8) {}                                      // on this channel
};

enum class Fate { Arrives, IsLost, IsDuplicated };

class Medium {
  public:
    Medium();
    ~Medium();
    Medium(const Medium &) = delete;

    void join(Listener &);
    void leave(Listener &); // also forgets what it wanted to do later

    // The frame arrives a moment later. False: it was for somebody who did not hear it, however often it was sent.
    bool send(const Listener &from, Frame);

    void scheduleAction(const void *owner, u64 us, std::function<void()>);
    void cancelActions(const void *owner);

    bool isChannelUsed(u8 channel) const; // somebody listens there
    const std::vector<Listener *> &listeners() const { return present; }

    // --- settings of a test --------------------------------------------------------------------------------------
    struct Impairments {
        u32 lost = 0, repeated = 0; // frames of a thousand, after all attempts to send them
        u32 delay_us = 10;
        u32 jitter_us = 0; // on top, at random: frames overtake each other
    } impairments;
    std::map<u8, u32> busy;                  // percent of the time that strangers fill a channel with noise
    void radar(u8 channel);                  // pulses there, now
    std::function<Fate(const Frame &)> fate; // decides instead of the weather
    std::mt19937 random{1};

    std::function<void(const Frame &)> tap; // sees all that is sent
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
    std::vector<TimedAction> actions; // a heap: what is due first stands first
    u64 sequence = 0;
    kern::Event event{};
};

} // namespace air
