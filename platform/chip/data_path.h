// Frames: down from the host with their tokens, and up from the air.
#pragma once

#include "platform/air/frame.h"
#include "platform/chip/asked.h"
#include "platform/chip/chip.h"

namespace chip {

// How a frame was on the air.
struct Radio {
    u8 band = 0;
    u8 mode = 1; // 0 CCK, 1 OFDM, 2 HT mixed, 3 HT greenfield, 4 VHT
    u8 mcs = 0;  // of one stream for VHT
    u8 streams = 1;
    u8 bandwidth = 0; // 0 to 3: 20 to 160 MHz
    bool short_gi = false, ldpc = false, stbc = false;
    std::array<s8, 4> dbm{-50, -50, -50, -50}; // each chain
    bool fcs_error = false;
    u32 errors = 0;                // of its descriptor, word 2 bits 18 to 23
    const air::Key *key = nullptr; // a protected frame's; none: one that no entry has
    s8 in_band = 0, wide_band = 0; // strength, as the gain control saw it
    u16 frequency = 0;             // off by so many counts, 12 bits
    u8 snr = 0;                    // as a code
    u8 group = 0;                  // of a frame for several users
    bool for_several = false;
    u32 last_word = 0; // of the report, 24 bits
};

constexpr u32 NO_OWN_MAC = 15;

// How a frame that leaves is protected.
enum class FrameProtection : u8 { None, Cipher, Integrity };

// A frame that left on the air.
struct Sent {
    u8 station; // entry of the WTBL, 255 unknown
    u8 band;
    u8 queue;      // 4 * WMM set + BK 0, BE 1, VI 2, VO 3; 16 and above as the descriptor says
    u8 own_mac;    // as the descriptor says
    u8 bss;        // as the TXP says
    bool ethernet; // an 802.3 frame, whose 802.11 header is the chip's work
    bool management;
    bool clear; // not to be encrypted
    bool no_ack, group;
    bool more;   // wait for the same receiver, which dozes
    u8 fragment; // its place, as the descriptor says
    u8 tid;
    u16 sequence; // of an 802.3 frame to a known station; an 802.11 frame brings its own
    u32 rate;     // word 6 of the descriptor: its rate code in bits 16-27; the station's first one if none is fixed
    u16 token;
    FrameProtection guard;
    Asked::Key key; // that of its entry
    u64 number;     // of the packet under it
};

class DataPath {
  public:
    explicit DataPath(Chip &);
    ~DataPath();

    // --- the engine's side ---------------------------------------------------------------------------
    // First buffer of a slot of TX ring 0 or 1, with what the descriptor's segments brought.
    void receiveFromHost(Down ring, std::span<const u8> packet);
    void scheduleSending(); // the host's memory can be read again, a gate has opened
    void reset();           // forgets every frame and token

    // --- stations that doze --------------------------------------------------------------------------
    // Their frames wait inside: one leaves for a PS-Poll, some of U-APSD's categories for a trigger, all when the
    // station wakes. Those for a group wait while one of its BSS dozes, under the group's entry, until a DTIM beacon
    // has gone.
    bool isSetInTim(u32 station) const; // a beacon tells it; it asks for U-APSD's frames by itself, unless all are
    void releaseBufferedFrames(u32 station);
    void dropStationFrames(u32 station); // it is gone, and so are its frames

    // --- up ------------------------------------------------------------------------------------------
    // An 802.11 frame as it is heard, n times in a row with counting sequence numbers. Data of a known station
    // comes to the host translated, all else as it is. Which groups its descriptor has, and whether padding follows,
    // changes from frame to frame.
    void receiveFromAir(u32 n, std::span<const u8> frame, const Radio & = {});
    // Translated data without a look at the stations: an 802.3 frame.
    void receiveEthernet(u32 n, std::span<const u8> frame, u8 station = 255, u8 own_mac = 0, const Radio & = {});
    u32 ownMacIndexOf(const Address &) const; // NO_OWN_MAC: not ours
    bool isReceiverOn(u32 band) const;        // its radio and its MAC are on
    // For a buffer made by hand, its descriptor included: Chip::sendToHost.

    // --- what a test sees ----------------------------------------------------------------------------
    // Each frame that leaves; the bytes only live for the call. Without it they are kept below.
    std::function<void(const Sent &, std::span<const u8> frame)> onAir;
    struct Kept : Sent {
        std::vector<u8> frame;
    };
    std::vector<Kept> sent;

    struct Counters {
        u64 taken, sent, refused; // down: the reason of a refusal lies in Chip::complaints
        u64 tokens_returned, token_events;
        u64 up;
    } counters{};
    u32 countHeldFrames() const; // frames that the chip still holds

    // --- settings ------------------------------------------------------------------------------------
    Up token_ring = Up::Rx0;
    bool hold_tokens = false;     // keeps them until it is off and wake() was called
    u32 air_us = 20;              // from the ring to the air
    u32 max_frames_at_once = ~0u; // frames that leave then: few on slow air

  private:
    struct Impl;
    std::unique_ptr<Impl> in;
};

} // namespace chip
