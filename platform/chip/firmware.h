// Both processors' firmware: the ROM code that loads images, and the commands and events of the running one.
//
// It is strict: a command that is unknown, of the wrong length or that does not fit what the chip knows is
// answered with a failure, and the reason is kept in `refusals`. A test that did not ask for one ends with none.
#pragma once

#include "platform/chip/asked.h"
#include "platform/chip/beacons.h"
#include "platform/chip/chip.h"
#include "platform/chip/framing.h"
#include "platform/chip/probe.h"
#include "platform/chip/rom.h"

#include <map>
#include <optional>
#include <string>

namespace chip {

// How the firmware treats one kind of command when a test wants it otherwise.
struct ReplyQuirk {
    u32 times = 0xFFFFFFFF;    // for so many commands
    bool mute = false;         // carried out, but not answered
    u64 late_us = 0;           // answered later than usual
    std::optional<u32> status; // not carried out, answered with this
    std::optional<u16> length; // payload of the answer, cut or filled up with noise
    std::optional<u8> event;   // extended number of the answer's event
    bool brief = false;        // answered by event 1: the status and the command
};

class Firmware {
  public:
    explicit Firmware(Chip &);
    ~Firmware();

    // A whole packet from the command or the download ring, its hardware descriptor in front.
    void receiveFromHost(Down ring, std::span<const u8> packet);
    void reset(); // the watchdog, or a restart command: ROM code again

    // --- for tests -------------------------------------------------------------------------------------
    std::vector<std::string> refusals;            // what did not fit, and why
    std::function<void(const Command &)> watcher; // sees every command before it is carried out
    Beacons beacons;
    Asked asked;               // what the host wants of the chip, apart from Chip::state
    std::map<u16, Block> last; // payload of the newest command, by cid << 8 | extended id

    // What the firmware senses.
    s32 temperature = 40;
    bool external_amplifiers = true;
    std::array<u32, 6> captured{};                // addresses where the samples of a capture lie
    std::array<std::array<u32, 4>, 32> waiting{}; // packets in the queues of each BSS: BK, BE, VI, VO

    // What it tells by itself.
    void sendLogText(const std::string &, Core = Core::N9);
    void sendAssertionText(const std::string &); // lines of an assertion
    void reportBeaconLoss(const Address &, u8 reason);
    void changeTemperature(s32 degrees); // with the report that the protection levels ask for
    void reportRecalibration();          // because of the temperature
    void reportThroughputBurst(u8 state);
    void radar(u8 detector);
    void detectRadar(u8 channel);                     // by the detectors that run and hear it
    bool hasDetectorOn(u8 channel) const;             // one of them would
    void reportCacEnd(u8 detector);                   // the channel is free of radar
    void suggestBlockAckIfDue(u8 station, u8 tid);    // suggests an agreement now and then, if the host wants that
    void reportPowerTable(std::span<const u8> bands); // compensation of both bands, 196 bytes each
    void reportQam256Support(u8 station, bool supported);

    void setReplyQuirk(u8 cid, u8 ext, const ReplyQuirk &manner) { quirks[id(cid, ext)] = manner; }
    void setReplyQuirk(u8 ext, const ReplyQuirk &manner) { setReplyQuirk(kExtended, ext, manner); }
    // The n-th command from now on that waits for an answer (1: the next) waits in vain.
    void dropNthReply(u64 n) { mute_in = n; }
    u64 commands_with_reply = 0; // commands that waited for an answer so far
    bool running() const { return rom.running(); }
    static constexpr u16 id(u8 cid, u8 ext) { return static_cast<u16>(cid << 8 | ext); }

    // --- for its own parts -----------------------------------------------------------------------------
    // An event that no command asked for.
    void report(u8 ext, std::span<const u8> payload, Core from = Core::N9);
    void recordRefusal(const std::string &why) { refusals.push_back(why); }
    void scheduleAction(u64 us, std::function<void()>); // unless the firmware restarts before

    Chip &chip;

  private:
    struct ChannelListeners { // who is on a channel
        std::array<bool, 2> detectors, bands;
    };
    ChannelListeners listenersOn(u8 channel) const;
    ReplyQuirk takeReplyQuirk(const Command &);
    struct Reply runCommand(const Command &);
    void sendReply(const Command &, struct Reply, const ReplyQuirk &);

    Rom rom;
    Probe probe;
    std::map<u16, ReplyQuirk> quirks;
    u64 mute_in = 0;
    u64 life = 0; // counts the restarts
    std::map<u8, u32> alike;
};

} // namespace chip
