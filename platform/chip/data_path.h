// Data path of the chip. Transmits the host's frames and returns their tokens, and passes received frames to the host.
#pragma once

#include "platform/air/frame.h"
#include "platform/chip/asked.h"
#include "platform/chip/chip.h"

namespace chip {

// Rate, signal strength and errors of a received frame.
struct Radio {
    u8 band = 0;
    u8 mode = 1; // 0 CCK, 1 OFDM, 2 HT mixed, 3 HT greenfield, 4 VHT
    u8 mcs = 0;  // CCK and OFDM: index of the rate; HT and VHT: MCS of one stream, 0 to 7 or 0 to 9
    u8 streams = 1;
    u8 bandwidth = 0; // 0: 20 MHz, 1: 40 MHz, 2: 80 MHz, 3: 160 MHz
    bool short_gi = false, ldpc = false, stbc = false;
    std::array<s8, 4> dbm{-50, -50, -50, -50}; // signal strength at each receive chain in dBm
    bool fcs_error = false;
    u32 errors = 0;                // error bits for the RX descriptor (word 2, bits 18 to 23)
    const air::Key *key = nullptr; // key of a protected frame. Null: no entry of the station table has this key
    s8 in_band = 0, wide_band = 0; // signal strength that the automatic gain control has measured
    u16 frequency = 0;             // frequency offset as the receive vector codes it, 12 bits
    u8 snr = 0;                    // signal-to-noise ratio as the receive vector codes it
    u8 group = 0;                  // group id of a MU-MIMO frame
    bool is_mu_mimo = false;
    u32 last_word = 0; // last word of the receive vector report, 24 bits
};

// Converts a signal strength to the code (RCPI) that receive vectors and the station table contain.
constexpr u8 dbmToRcpi(s8 dbm) { return u8(2 * dbm + 220); }

constexpr u32 NO_OWN_MAC = 15;

// Protection of a transmitted frame: none, encryption, or a MIC only (BIP).
enum class FrameProtection : u8 { None, Cipher, Integrity };

// A frame that the chip has transmitted.
struct Sent {
    u8 station; // WTBL entry of the receiver; 255: unknown
    u8 band;
    u8 queue;   // 4 * WMM set + access category (BK 0, BE 1, VI 2, VO 3). From 16 on: queues without an access category
    u8 own_mac; // index of the sender's address in State::own_macs, from the TX descriptor
    u8 bss;     // index in State::bsses, from the TXP, the record behind the TX descriptor
    bool ethernet; // true: an 802.3 frame, for which the chip builds the 802.11 header
    bool management;
    bool clear; // true: the host forbids the encryption of the frame. Only applies to 802.3 frames
    bool no_ack, group;
    bool more;   // true: further frames are buffered for the receiver
    u8 fragment; // position of a fragment in its frame: 0 not fragmented, 1 first, 2 middle, 3 last
    u8 tid;
    u16 sequence; // sequence number that the chip gives to an 802.3 frame. An 802.11 frame already contains its own
    // Transmit rate in the format of word 6 of the TX descriptor: the rate code is in bits 16 to 27. If the descriptor
    // does not fix the rate, a unicast frame has the first rate in its receiver's WTBL entry, and a group frame has the
    // rate that the host has set for the BSS.
    u32 rate;
    u16 token;
    FrameProtection guard;
    Asked::Key key; // key in the receiver's WTBL entry. It is empty if the frame is not protected
    u64 number;     // packet number under this key, or 0 if the frame is not protected
};

class DataPath {
  public:
    explicit DataPath(Chip &);
    ~DataPath();

    // --- functions that the DMA engine calls -------------------------------------------------------------
    // Accepts a packet from TX ring 0 or 1: the TX descriptor, a record with the frame's token and bus address (TXP),
    // and the first bytes of the frame.
    void receiveFromHost(Down ring, std::span<const u8> packet);
    // call it when frames that had to wait may leave, for example because a transmit gate has opened
    void scheduleSending();
    void reset(); // drops all frames and tokens

    // --- stations in power save --------------------------------------------------------------------------
    // The chip buffers frames for stations in power save. A PS-Poll releases one frame. A U-APSD trigger releases
    // frames of the delivery-enabled access categories. When the station wakes up, all its frames leave. Group frames
    // are buffered while a station of their BSS is in power save, until a DTIM beacon was sent. The functions below
    // also accept the WTBL entry for a BSS's group frames.
    //
    // isSetInTim() is true if the TIM announces frames for the station. The TIM announces frames of delivery-enabled
    // access categories only if all categories are delivery-enabled.
    bool isSetInTim(u32 station) const;
    void releaseBufferedFrames(u32 station);
    // drops the frames that are buffered because the station is in power save. Call it when the station's WTBL entry is
    // reset
    void dropStationFrames(u32 station);

    // --- receive path ------------------------------------------------------------------------------------
    // Receives an 802.11 frame n times, with increasing sequence numbers. Unicast frames to other receivers are
    // dropped, unless a test mode function permits them.
    //
    // The host gets data frames of a known station as 802.3 frames, and all other frames in 802.11 form. Some data
    // frames of known stations also stay in 802.11 form: null data, later fragments, EAPOL, WAPI and TDLS frames,
    // frames with a wrong key or cipher, and frames of a station without header translation.
    //
    // Some values vary at random, so that the driver can't rely on them: padding and optional groups of the RX
    // descriptor, the RSSI of unused receive chains, the WTBL index of a sender with two entries, and the index of the
    // receiving interface before the host has sent the BSS record.
    void receiveFromAir(u32 n, std::span<const u8> frame, const Radio & = {});
    // Passes an 802.3 frame to the host like the data frame of a station, without any check of the sender.
    void receiveEthernet(u32 n, std::span<const u8> frame, u8 station = 255, u8 own_mac = 0, const Radio & = {});
    u32 ownMacIndexOf(const Address &) const; // returns NO_OWN_MAC if the address is none of the chip's own
    bool isReceiverOn(u32 band) const;        // true: the band's radio and its receiver are on
    // To send a buffer with an RX descriptor of its own, a test calls Chip::sendToHost.

    // --- observation by tests ----------------------------------------------------------------------------
    // Called for each frame from the host that the chip has transmitted. The bytes are valid only during the call.
    // Without this function, the frames are stored in "sent".
    std::function<void(const Sent &, std::span<const u8> frame)> onAir;
    struct Kept : Sent {
        std::vector<u8> frame;
    };
    std::vector<Kept> sent;

    struct Counters {
        // numbers of frames from the host. For each refused frame, Chip::violations has the reason
        u64 taken, sent, refused;
        u64 tokens_returned, token_events;
        u64 up;
    } counters{};
    u32 countHeldFrames() const; // frames from the host that were not transmitted or dropped yet

    // --- settings ------------------------------------------------------------------------------------
    Up token_ring = Up::Rx0;
    bool hold_tokens = false; // true: the chip keeps the tokens. After a change to false, call scheduleSending()
    u32 air_us = 20;          // µs from the arrival of a frame in the chip until it is transmitted
    // largest number of frames that the chip transmits at once, every air_us. A low number simulates a slow channel
    u32 max_frames_at_once = ~0u;

  private:
    struct Impl;
    std::unique_ptr<Impl> in;
};

} // namespace chip
