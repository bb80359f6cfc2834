// Firmware of both processors: the ROM code, which loads the firmware images, and the commands and events of the
// running firmware.
//
// The firmware is strict. It refuses a command that is unknown, has the wrong length or contradicts the chip's state.
// The response then has a failure status, and `refusals` contains the reason. A test fails if it ends with refusals
// that it did not expect.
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

// Changes how the firmware handles and answers one kind of command, for a test.
struct ReplyQuirk {
    u32 times = 0xFFFFFFFF;    // number of commands to which the quirk applies
    bool mute = false;         // true: the command is carried out, but gets no response
    u64 late_us = 0;           // additional delay of the response in µs
    std::optional<u32> status; // if set: the command is not carried out, and the response has this status
    std::optional<u16> length; // length of the response's payload, which is cut or filled up with kUnsetByte
    std::optional<u8> event;   // extended id of the response's event
    bool brief = false;        // true: the response is event 1, which has only the status and the command's id
};

class Firmware {
  public:
    explicit Firmware(Chip &);
    ~Firmware();

    // Accepts a whole packet from the command or the download ring. The packet begins with the hardware descriptor.
    void receiveFromHost(Down ring, std::span<const u8> packet);
    void reset(); // restarts the ROM code, after a reset by the watchdog or a restart command

    // --- for tests -------------------------------------------------------------------------------------
    std::vector<std::string> refusals;            // refused commands and malformed packets, with the reason
    std::function<void(const Command &)> watcher; // called for every command before it is carried out
    Beacons beacons;
    Asked asked; // settings from the host that are not in Chip::state
    // payload of the newest command of each kind, except for pieces of firmware images. The key is id(cid, ext)
    std::map<u16, Block> last;

    // Values that the firmware reports to the host. Tests set them.
    s32 temperature = 40;
    bool external_amplifiers = true;
    std::array<u32, 6> captured{};                // addresses of the samples that a capture has stored
    std::array<std::array<u32, 4>, 32> waiting{}; // number of packets in the queues of each BSS: BK, BE, VI, VO

    // Events that the firmware sends without a command.
    void sendLogText(const std::string &, Core = Core::N9);
    void sendAssertionText(const std::string &); // sends one line of the text that follows a failed assertion
    void reportBeaconLoss(const Address &, u8 reason);
    // sets the temperature, and sends an event if it crosses a level of the thermal protection
    void changeTemperature(s32 degrees);
    void reportRecalibration(); // reports that the temperature has changed too much for the last calibration
    void reportThroughputBurst(u8 state);
    void radar(u8 detector);
    // Reports radar on the channel, if a running detector covers it. The bands on this channel then send no data until
    // the host permits it.
    void detectRadar(u8 channel);
    bool hasDetectorOn(u8 channel) const; // true: a running detector covers the channel, and the 5 GHz radio is on
    void reportCacEnd(u8 detector);       // reports that the CAC (channel availability check) has ended without radar
    // Suggests to the host that it starts a block-ack session for the TID. Does nothing if the TID has a session, if
    // the host has disabled these events, or if the last suggestion was less than an interval ago.
    void suggestBlockAckIfDue(u8 station, u8 tid);
    void reportPowerTable(std::span<const u8> bands); // reports the power compensation of both bands, 196 bytes each
    void reportQam256Support(u8 station, bool supported);

    void setReplyQuirk(u8 cid, u8 ext, const ReplyQuirk &manner) { quirks[id(cid, ext)] = manner; }
    void setReplyQuirk(u8 ext, const ReplyQuirk &manner) { setReplyQuirk(kExtended, ext, manner); }
    // Drops the response to the n-th command from now on, counted as in commands_with_reply. 1: the next command.
    void dropNthReply(u64 n) { mute_in = n; }
    // Number of commands so far that expected a response. The airtime commands 0x36, 0x4A and 0x4B are counted only
    // three times each after a start of the firmware.
    u64 commands_with_reply = 0;
    bool running() const { return rom.running(); }
    static constexpr u16 id(u8 cid, u8 ext) { return static_cast<u16>(cid << 8 | ext); }

    // --- for the other classes of the firmware model -------------------------------------------------------
    // Sends an event that is not the response to a command.
    void report(u8 ext, std::span<const u8> payload, Core from = Core::N9);
    void recordRefusal(const std::string &why) { refusals.push_back(why); }
    // runs the action after "us" microseconds, unless the firmware restarts before
    void scheduleAction(u64 us, std::function<void()>);

    Chip &chip;

  private:
    struct ChannelListeners { // which running radar detectors and which bands cover a channel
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
    u64 life = 0; // number of starts of the ROM code so far
    std::map<u8, u32> alike;
};

} // namespace chip
