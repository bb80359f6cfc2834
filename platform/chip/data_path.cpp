#include "platform/chip/data_path.h"

#include "platform/chip/antenna.h"
#include "platform/chip/firmware.h"
#include "platform/chip/host_dma.h"
#include "platform/chip/mac_tables.h"
#include "platform/chip/rates.h"
#include "platform/kernel/sched.h"

#include <algorithm>
#include <bitset>
#include <cstring>

namespace chip {
namespace {

u16 get16(const u8 *p) { return u16(p[0] | p[1] << 8); }
u32 get32(const u8 *p) { return get16(p) | u32(get16(p + 2)) << 16; }
u16 getNet16(const u8 *p) { return u16(p[0] << 8 | p[1]); }
void put16(u8 *p, u32 value) { p[0] = u8(value), p[1] = u8(value >> 8); }
void put32(u8 *p, u32 value) { put16(p, value), put16(p + 2, value >> 16); }
void setMaskedBits(u8 *p, u32 mask, u32 value) { put32(p, (get32(p) & ~mask) | (value & mask)); }

// Descriptors and reports contain this value in bytes that have no defined meaning. The host must ignore these bytes.
constexpr u8 NOISE = 0xA5;

constexpr u32 TOKENS = 4096, TOKENS_PER_EVENT = 64, TOKEN_WAIT_US = 1000;
// Lengths of the three parts of a packet from a TX ring: the TX descriptor, the TXP (a record with the frame's token
// and bus address), and at most the first FRONT bytes of the frame
constexpr u32 DESCRIPTOR = 32, TXP = 44, FRONT = 72;
constexpr u32 NOBODY = 255;
constexpr u32 SELECTED_QUEUE = 0x81B0, FRAME_MEMORY = 0xA0000000;
constexpr u32 MOST_WAITING = 32; // limit of buffered frames for one station in power save, because it may never wake up
constexpr u32 WRONG_CIPHER = 1 << 18, WRONG_KEY = 1 << 20; // error bits in word 2 of the RX descriptor

enum Report : u32 { TX_STATUS = 0, VECTORS = 1, FRAME = 2, TIMING = 4, TX_FREE = 6 };
constexpr u32 REPORT_HEAD = 0xE01FFFFF; // defined bits in the first word of a report: length, number of entries, kind

// How a station in power save gets a buffered frame: it sends a PS-Poll, or it begins a U-APSD service period.
enum Way : u8 { BY_POLL, BY_PERIOD };
// access category of each user priority, as the host's U-APSD settings number it: BE 0, BK 1, VI 2, VO 3
constexpr u8 U_APSD_CATEGORY[8] = {0, 1, 1, 0, 2, 2, 3, 3};
constexpr u8 VOICE = 3, ALL_CATEGORIES = 0xF;
struct Sleeper {
    // number of buffered frames, and how many of them may be transmitted now. Index: BY_POLL or BY_PERIOD
    std::array<u16, 2> waiting, granted;
    bool in_period; // true: a U-APSD service period is in progress. The chip ends it with a null data frame
};

// A frame from the host that is not transmitted yet. Its bytes are still in the host's memory.
struct Held {
    u32 txd[8];
    u16 token, flags;
    u8 bss, peer, band;
    u8 front_length;
    u8 sleeper; // WTBL entry in power save for which the frame is buffered, or 255
    Way way;
    bool lost; // true: the frame is dropped. Its station was removed, or has too many buffered frames
    u32 pointer, length;
    u8 front[FRONT]; // first bytes of the frame, which the host has sent behind the TXP
};

u32 bits(u32 word, u32 lowest, u32 count) { return word >> lowest & ((1u << count) - 1); }

// True: received frames of this type stay in 802.11 form. The types are EAPOL, WAPI and TDLS.
bool keepsItsHeader(u32 ether_type) { return ether_type == 0x888E || ether_type == 0x88B4 || ether_type == 0x890D; }

// Returns the user priority of an 802.3 frame, from its VLAN tag or IP header.
u8 priorityOf(std::span<const u8> frame)
{
    if (frame.size() < 16)
        return 0;
    const u32 type = getNet16(&frame[12]);
    if (type == 0x8100)
        return frame[14] >> 5;
    if (type == 0x0800)
        return frame[15] >> 5;
    if (type == 0x86DD)
        return frame[14] >> 1 & 7;
    return 0;
}
constexpr u8 CATEGORY[8] = {1, 0, 0, 1, 2, 2, 3, 3}; // access category of each user priority: BK 0, BE 1, VI 2, VO 3

// airtimeAtRate() and airtime() return the airtime of a frame in µs. htOrVhtRate() returns a rate. Rates are in units
// of 100 kbit/s. The MCS is counted within one stream, from 0 to 9.
u32 airtimeAtRate(u32 rate, std::size_t length) { return u32(20 + length * 80 / rate); }
constexpr u32 CCK[4] = {10, 20, 55, 110}, OFDM[8] = {60, 90, 120, 180, 240, 360, 480, 540};
u32 htOrVhtRate(u32 mcs, u32 streams, u32 bandwidth)
{
    constexpr u32 HT[10] = {65, 130, 195, 260, 390, 520, 585, 650, 780, 867};
    return HT[std::min(mcs, 9u)] * std::max(streams, 1u) << (bandwidth & 3);
}

u32 airtime(const Radio &radio, std::size_t length)
{
    if (radio.mode == 0)
        return airtimeAtRate(CCK[radio.mcs & 3], length);
    if (radio.mode == 1)
        return airtimeAtRate(OFDM[radio.mcs & 7], length);
    return airtimeAtRate(htOrVhtRate(radio.mcs, radio.streams, radio.bandwidth), length);
}

// Returns the airtime for the rate in word 6 of a TX descriptor. OFDM rates in this word have the codes of the 802.11
// SIGNAL field.
u32 airtime(u32 rate_word, std::size_t length)
{
    constexpr u8 OFDM_CODES[8] = {6, 4, 2, 0, 7, 5, 3, 1};
    const u32 code = bits(rate_word, 16, 12), mcs = code & 0x3F, mode = code >> 6 & 7;
    if (mode == 0)
        return airtimeAtRate(CCK[mcs & 3], length);
    if (mode == 1)
        return airtimeAtRate(OFDM[OFDM_CODES[mcs & 7]], length);
    return airtimeAtRate(htOrVhtRate(mode == 4 ? mcs & 0xF : mcs & 7, (code >> 9 & 3) + 1, rate_word & 3), length);
}

} // namespace

struct DataPath::Impl {
    explicit Impl(Chip &c, DataPath &o) : chip(c), out(o) {}

    Chip &chip;
    DataPath &out;

    std::vector<Held> held;
    std::bitset<TOKENS> tokens; // tokens that the chip has received and not returned
    std::vector<u16> done;      // tokens that the next token event returns to the host
    kern::Event air{}, tell{};
    std::unique_ptr<u8[]> payload = std::make_unique_for_overwrite<u8[]>(0x10000 + 2);
    std::vector<u8> buffer; // holds the received frame that is passed to the host
    u16 sequence = 0;
    // number of calls of DataPath::reset() so far. A change during a transmission shows that the held frames are gone
    u32 life = 0;
    u8 last_station = 0;
    std::array<u8, 2> wrong_channel{};
    std::array<Sleeper, WTBL_ENTRIES> sleepers{};

    // --- transmit path -----------------------------------------------------------------------------------
    void refuse(const std::string &why, u32 token)
    {
        out.counters.refused++;
        if (token < TOKENS && !tokens[token]) {
            tokens[token] = true;
            returnToken(u16(token));
        }
        chip.reportViolation("token " + std::to_string(token) + ": " + why);
    }

    const char *findTxError(std::span<const u8> packet, const Held &frame) const
    {
        const u8 *txp = &packet[DESCRIPTOR];
        if (frame.token >= TOKENS)
            return "there is no such token";
        if (tokens[frame.token])
            return "the chip still holds this token";
        if (!bits(frame.txd[1], 15, 1))
            return "a data frame needs the long descriptor";
        if (frame.txd[0] >> 31)
            return "a data ring's frame is addressed to a processor";
        if (bits(frame.txd[1], 0, 8) >= WTBL_ENTRIES)
            return "the descriptor names a station above 127";
        if (frame.flags & ~0xDu)
            return "unknown flags in the TXP";
        if (txp[6])
            return "TXP byte 6 must be 0";
        if (txp[7] != 1)
            return "a TXP names one buffer";
        if (std::any_of(txp + 12, txp + 32, [](u8 b) { return b; }) ||
            std::any_of(txp + 34, txp + 44, [](u8 b) { return b; }))
            return "TXP buffers 1 to 5 must be 0";
        if (!frame.length)
            return "the TXP names an empty buffer";
        if (packet.size() > DESCRIPTOR + TXP + FRONT)
            return "more than 72 bytes of the frame behind the TXP";
        const u32 format = bits(frame.txd[1], 13, 2), header = 2 * bits(frame.txd[1], 8, 5);
        if (format != (frame.flags & 1 ? 2u : 0u))
            return "descriptor and TXP disagree on the kind of frame";
        if (frame.flags & 1 && header > frame.length)
            return "the descriptor's header length does not fit the frame";
        if (!(frame.flags & 1) && frame.length < 14)
            return "an 802.3 frame shorter than its header";
        if (bits(frame.txd[0], 0, 16) != ((DESCRIPTOR + frame.length) & 0xFFFF))
            return "the descriptor's byte count is not that of descriptor and frame";
        return nullptr;
    }

    void acceptTxFrame(Down ring, std::span<const u8> packet)
    {
        out.counters.taken++;
        if (packet.size() < DESCRIPTOR + TXP)
            return refuse("shorter than descriptor and TXP", TOKENS);

        Held frame;
        for (u32 i = 0; i < 8; i++)
            frame.txd[i] = get32(&packet[4 * i]);
        const u8 *txp = &packet[DESCRIPTOR];
        frame.flags = get16(txp);
        frame.token = get16(txp + 2);
        frame.bss = txp[4];
        frame.peer = txp[5];
        frame.band = ring == Down::Tx1;
        frame.pointer = get32(txp + 8);
        frame.length = get16(txp + 32);
        frame.sleeper = NOBODY;
        frame.lost = false;
        if (const char *wrong = findTxError(packet, frame))
            return refuse(wrong, frame.token);

        if (const u32 queue = bits(frame.txd[0], 26, 5);
            queue >= 16 && queue < 24 && (queue >= 20) != (frame.band == 1))
            chip.reportViolation("token " + std::to_string(frame.token) + ": queue " + std::to_string(queue) +
                                     " belongs to the other band's ring",
                                 false);

        const auto front = packet.subspan(DESCRIPTOR + TXP);
        frame.front_length = u8(front.size());
        std::copy(front.begin(), front.end(), frame.front);
        tokens[frame.token] = true;
        held.push_back(frame);
        if (!kern::event_pending(air))
            kern::schedule_event_in(air, out.air_us);
    }

    // Returns the WTBL entry with the peer's address, or NOBODY. Several of our interfaces may have an entry for the
    // same peer. An entry that is not connected is the last choice: its `bss` may still be the BSS of the station that
    // used the entry before.
    u8 stationAt(const u8 *address, u32 bss, u32 own_mac = NO_OWN_MAC)
    {
        const auto &stations = chip.state.stations;
        const auto is = [&](u32 i) {
            return stations[i].known && (bss == NOBODY || stations[i].bss == bss) &&
                   (own_mac == NO_OWN_MAC || stations[i].own_mac == own_mac) &&
                   !std::memcmp(stations[i].address.data(), address, 6);
        };
        if (is(last_station) && stations[last_station].connected)
            return last_station;
        u8 found = NOBODY;
        for (u32 i = 0; i < stations.size(); i++) {
            if (!is(i))
                continue;
            if (stations[i].connected)
                return last_station = u8(i);
            found = found == NOBODY ? u8(i) : found;
        }
        return found;
    }

    // Returns the WTBL entry with the key for group frames of a root access point. This entry has the access point's
    // address, and its own_mac is 14, an index that no interface has.
    u8 findGroupEntry(const u8 *address)
    {
        constexpr u32 FOR_GROUPS = 14;
        return stationAt(address, NOBODY, FOR_GROUPS);
    }

    // Returns the BSS of a root access point that a client link of ours has joined, or nullptr.
    const Bss *upstream(const u8 *bssid) const
    {
        for (const Bss &bss : chip.state.bsses)
            if (bss.active && !std::memcmp(bss.bssid.data(), bssid, bss.bssid.size()) && !isOwn(bss.bssid))
                return &bss;
        return nullptr;
    }
    bool isOwn(const Address &address) const { return out.ownMacIndexOf(address) != NO_OWN_MAC; }

    u8 receiverOf(const Held &frame, const u8 *destination)
    {
        if (frame.flags & 1)
            return u8(bits(frame.txd[1], 0, 8));
        if (frame.peer != NOBODY)
            return frame.peer;
        if (!(destination[0] & 1))
            return stationAt(destination, frame.bss);
        const Bss *bss = frame.bss < chip.state.bsses.size() ? &chip.state.bsses[frame.bss] : nullptr;
        return bss && bss->active && bss->bmc_wlan_idx < WTBL_ENTRIES ? u8(bss->bmc_wlan_idx) : u8(NOBODY);
    }

    // --- buffered frames, as the registers of the packet list engine show them ----------------------------
    // There is a queue for each station and access category. Group frames are in queue 17 (band 0) or 21 (band 1).
    static constexpr u32 OF_STATION = 0x8000, GROUP_QUEUE[2] = {17, 21};

    u32 queueOf(const Held &frame) const // returns the queue as the host selects it, or 0 if the frame is not buffered
    {
        if (!isBufferedForSleeper(frame))
            return 0;
        if (!chip.state.stations[frame.sleeper].known)
            return OF_STATION | GROUP_QUEUE[frame.band] << 8;
        const u32 tid = frame.flags & 1 ? bits(frame.txd[1], 21, 3) : priorityOf({frame.front, frame.front_length});
        return OF_STATION | u32(CATEGORY[tid]) << 8 | frame.sleeper;
    }
    // returns a register with a bit for each of 32 stations: 1 if the station's queue is empty. Each access category
    // has four of these registers
    u32 readEmptyStationQueues(u32 stored, u32 word) const
    {
        for (const Held &frame : held)
            if (const u32 queue = queueOf(frame);
                queue && bits(queue, 8, 5) == word / 4 && (queue & 0xFF) / 32 == word % 4)
                stored &= ~(1u << queue % 32);
        return stored;
    }
    u32 readEmptyQueues(u32 stored) const
    {
        constexpr u32 stations = 24;
        for (const Held &frame : held)
            if (const u32 queue = queueOf(frame))
                stored &= ~(1u << (bits(queue, 8, 5) < 4 ? stations : bits(queue, 8, 5)));
        return stored;
    }
    u32 countGroupFrames(u32 stored, u32 band) const
    {
        for (const Held &frame : held)
            stored += queueOf(frame) == (OF_STATION | GROUP_QUEUE[band] << 8);
        return stored;
    }
    // Reads one of two registers about the queue that the host has selected. counts: returns the number of frames in
    // the queue. Otherwise returns two tokens: that of the last frame in the upper half, that of the first frame in the
    // lower half. Returns "stored" if the queue is empty.
    u32 readSelectedQueue(u32 stored, bool counts)
    {
        const u32 wanted = chip.peek(SELECTED_QUEUE) & 0xFFFF;
        const Held *first = nullptr, *last = nullptr;
        u32 count = 0;
        for (const Held &frame : held)
            if (queueOf(frame) == wanted) {
                first = first ? first : &frame;
                last = &frame;
                count++;
            }
        if (!first || counts)
            return first ? count : stored;
        // Stores the first frame's descriptor in FRAME_MEMORY, where the host reads it. The descriptor of token 0
        // is not stored, because it would overwrite registers.
        for (u32 i = 0; first->token && i < 8; i++)
            chip.pokeAt(FRAME_MEMORY | u32(first->token) << 16 | 4 * i, first->txd[i]);
        return u32(last->token) << 16 | first->token;
    }

    // --- stations in power save --------------------------------------------------------------------------
    // True: the station is in power save. For the entry of a BSS's group frames: the BSS sends beacons, and one of its
    // stations is in power save.
    bool dozes(u32 entry) const
    {
        const State &state = chip.state;
        if (state.stations[entry].known)
            return chip.mac->dozes(entry);
        for (const Bss &bss : state.bsses)
            if (bss.active && bss.bmc_wlan_idx == entry && chip.firmware->asked.beacons[bss.own_mac].enabled)
                for (u32 i = 0; i < state.stations.size(); i++)
                    if (state.stations[i].known && state.stations[i].own_mac == bss.own_mac && chip.mac->dozes(i))
                        return true;
        return false;
    }

    bool isBufferedForSleeper(const Held &frame) const
    {
        return frame.sleeper != NOBODY && !frame.lost && !sleepers[frame.sleeper].granted[frame.way] &&
               dozes(frame.sleeper);
    }

    // Returns the WTBL entry for which the frame must be buffered, or NOBODY. A probe response is never buffered,
    // because its receiver is awake. Of the group frames, only data frames are buffered.
    u8 sleeperFor(const Sent &sent, const u8 *bytes)
    {
        const bool data = (bytes[0] & 0xC) == 8, group = bytes[4] & 1;
        const u32 entry = sent.ethernet || (data && group)           ? sent.station
                          : group || bytes[0] == air::PROBE_RESPONSE ? NOBODY
                                                                     : stationOf(bytes + 4, bytes + 10);
        return entry < WTBL_ENTRIES && dozes(entry) ? u8(entry) : u8(NOBODY);
    }

    u8 stationOf(const u8 *receiver, const u8 *sender)
    {
        Address own;
        std::copy_n(sender, 6, own.begin());
        const u32 own_mac = out.ownMacIndexOf(own);
        return own_mac == NO_OWN_MAC ? u8(NOBODY) : stationAt(receiver, NOBODY, own_mac);
    }

    // Returns how the station will get the frame. This depends on the access category of the frame. Management frames
    // count as voice.
    Way deliveryMethodOf(const Sent &sent, u32 sleeper) const
    {
        const u8 category = sent.management ? VOICE : U_APSD_CATEGORY[sent.tid & 7];
        return chip.firmware->asked.stations[sleeper].delivers >> category & 1 ? BY_PERIOD : BY_POLL;
    }

    // Counts the frame as buffered for the station. False: too many frames are buffered already, and this frame will be
    // dropped.
    bool bufferUntilAwake(Held &frame, u8 sleeper, Way way)
    {
        frame.sleeper = sleeper;
        frame.way = way;
        Sleeper &its = sleepers[sleeper];
        frame.lost = ++its.waiting[way] + its.waiting[!way] > MOST_WAITING;
        return !frame.lost;
    }

    // Ends the buffering of a frame that is transmitted or dropped. True: further frames are buffered for the station,
    // which gets them in the same way (by PS-Poll or in a U-APSD service period).
    bool removeFromBuffered(const Held &frame)
    {
        if (frame.sleeper == NOBODY)
            return false;
        Sleeper &its = sleepers[frame.sleeper];
        its.granted[frame.way] -= !frame.lost && its.granted[frame.way];
        return --its.waiting[frame.way] > 0;
    }

    // Updates the power save state of a station from a frame that it has sent. Releases buffered frames if the station
    // wakes up or sends a PS-Poll or a U-APSD trigger.
    void updatePowerSave(u32 station, std::span<const u8> frame, u32 tid)
    {
        const Asked::Peer &peer = chip.firmware->asked.stations[station];
        Sleeper &its = sleepers[station];
        const bool did = chip.mac->dozes(station), control = (frame[0] & 0xC) == 4,
                   does = frame[1] & air::POWER_MANAGEMENT;
        if (control && (frame[0] != air::PS_POLL || !did))
            return;
        if (!control && did != does)
            chip.mac->setDozes(station, does);
        if (!control && did && !does) {
            its.granted = {};
            its.in_period = false;
            return out.scheduleSending();
        }
        const bool triggers =
            !control && did && (frame[0] & 0x8C) == 0x88 && peer.triggers >> U_APSD_CATEGORY[tid & 7] & 1;
        const Way way = triggers || peer.delivers == ALL_CATEGORIES ? BY_PERIOD : BY_POLL;
        // while frames are released but not transmitted yet, a further PS-Poll or trigger releases nothing
        if ((!control && !triggers) || its.granted[way])
            return;
        const u32 most = control ? 1 : peer.period & 3 ? 2 * (peer.period & 3) : MOST_WAITING;
        its.granted[way] = u16(std::min<u32>(most, its.waiting[way]));
        its.in_period |= triggers;
        its.granted[way] ? out.scheduleSending() : sendNullData(station, triggers);
    }

    // Sends a null data frame, after which the station may sleep again: no frame is buffered for it, or its service
    // period ends.
    void sendNullData(u32 station, bool ends_period)
    {
        const Station &peer = chip.state.stations[station];
        sleepers[station].in_period &= !ends_period;
        if (!chip.antenna || peer.own_mac >= chip.state.own_macs.size())
            return;
        const OwnMac &own = chip.state.own_macs[peer.own_mac];
        if (!chip.state.bands[own.band].on)
            return;
        air::Bytes frame = {peer.qos ? air::QOS_NULL : air::NULL_DATA, air::FROM_DS, 0, 0};
        for (const Address &address : {peer.address, own.address, own.address})
            air::add(frame, address);
        air::add16(frame, 0);
        if (peer.qos)
            air::add16(frame, ends_period ? 0x17 : 7);
        chip.antenna->sendToMedium(
            {.station = u8(station), .band = own.band, .own_mac = peer.own_mac, .rate = stationRateWord(station)},
            frame);
    }

    // True: a management frame or an 802.3 EAPOL frame. sendHeldFrames() transmits these frames before all others.
    static bool hasPriorityOverData(const Held &frame)
    {
        constexpr u32 EAPOL = 0x888E, MANAGEMENT = 4;
        return frame.flags & MANAGEMENT || (!(frame.flags & 1) && getNet16(frame.front + 12) == EAPOL);
    }

    // Transmits at most max_frames_at_once of the frames that may leave: first management and EAPOL frames, then all
    // others, both in the order of arrival. A frame behind a closed transmit gate does not delay others.
    void sendHeldFrames()
    {
        const u32 born = life;
        u32 left = 0;
        for (const bool first : {true, false}) {
            std::size_t kept = 0;
            for (std::size_t i = 0; i < held.size(); i++) {
                if (hasPriorityOverData(held[i]) == first && left < out.max_frames_at_once &&
                    chip.dma->canReadHostMemory() && sendOrDropFrame(held[i]))
                    left++;
                else
                    held[kept++] = held[i];
                if (life != born) // a receiver of the frame has caused a reset of the chip
                    return;
            }
            held.resize(kept);
        }
        if (left == out.max_frames_at_once)
            out.scheduleSending();
        if (chip.dma->isTxRingIdle(Down::Tx0) && chip.dma->isTxRingIdle(Down::Tx1))
            sendTokenEvent();
    }

    bool sendOrDropFrame(Held &frame)
    {
        if (frame.lost) {
            removeFromBuffered(frame);
            returnToken(frame.token);
            return true;
        }
        if (isBufferedForSleeper(frame))
            return false;
        Sent sent{.band = frame.band,
                  .queue = u8(bits(frame.txd[0], 26, 5)),
                  .own_mac = u8(bits(frame.txd[1], 26, 6)),
                  .bss = frame.bss,
                  .ethernet = !(frame.flags & 1),
                  .management = bool(frame.flags & 4),
                  .clear = bool(frame.flags & 8),
                  .no_ack = bool(frame.txd[3] & 1),
                  .group = bool(bits(frame.txd[2], 10, 1)),
                  .fragment = u8(bits(frame.txd[2], 14, 2)),
                  .token = frame.token};
        // Descriptors of the fast path contain no queue. The queue follows from the user priority of the frame.
        const std::span<const u8> front{frame.front, frame.front_length};
        sent.tid = sent.ethernet ? priorityOf(front) : u8(bits(frame.txd[1], 21, 3));
        if (sent.ethernet && !bits(frame.txd[1], 8, 5)) {
            const u32 set = frame.bss < chip.state.bsses.size() ? chip.state.bsses[frame.bss].wmm_set & 3 : 0;
            sent.queue = u8(4 * set + CATEGORY[sent.tid]);
        }
        constexpr u8 probe_request = 0x40;
        const bool searches = sent.management && !front.empty() && front[0] == probe_request;
        // during the off-channel period of a scan, only probe requests are sent
        const bool visits = chip.state.bands[frame.band].scanning && !searches;
        const auto &band = chip.firmware->asked.bands[frame.band];
        if (visits || !chip.mac->isTxGateOpen(frame.band, sent.queue) || !band.test.sends ||
            chip.firmware->beacons.isBandSilenced(frame.band) || (!sent.management && band.silenced_by_radar))
            return false;

        u8 *bytes = payload.get();
        if (!chip.readHostMemory(frame.pointer, {bytes, frame.length}))
            return refuseHeld(frame, "the frame's buffer is not mapped any more"), true;
        if (std::memcmp(frame.front, bytes, std::min<std::size_t>(frame.length, front.size())))
            return refuseHeld(frame, "the bytes behind the TXP are not the frame's first ones"), true;

        u32 length = frame.length;
        if (const u32 header = 2 * bits(frame.txd[1], 8, 5);
            !sent.ethernet && bits(frame.txd[1], 17, 1) && length >= header + 2) {
            std::memmove(bytes + 2, bytes, header);
            bytes += 2;
            length -= 2;
        }
        sent.station = receiverOf(frame, bytes);
        if (frame.sleeper == NOBODY)
            if (const u8 sleeper = sleeperFor(sent, bytes); sleeper != NOBODY)
                return !bufferUntilAwake(frame, sleeper, deliveryMethodOf(sent, sleeper)) && sendOrDropFrame(frame);
        sent.more = removeFromBuffered(frame);
        sent.rate = frame.txd[6];
        if (!(frame.txd[2] >> 31))
            sent.rate = sent.station < WTBL_ENTRIES ? rateFor(sent.station, bytes + (sent.ethernet ? 0 : 4)) : 0;

        if (chip.state.bands[frame.band].on) {
            reportWrongChannel(frame.band);
            out.counters.sent++;
            setFrameProtection(sent, frame);
            countSentFrame(sent, length);
            const u32 born = life;
            const bool is_acknowledged = !chip.antenna || chip.antenna->sendToMedium(sent, {bytes, length});
            if (sent.station < WTBL_ENTRIES && chip.state.stations[sent.station].known) {
                chip.mac->countTxFrames(sent.station, 1, !is_acknowledged,
                                        (sent.rate & 3) == chip.mac->rateWidthOfBand(frame.band));
                // with a block-ack session, each frame counts as an A-MPDU with one subframe
                if (!sent.management && chip.mac->wtblField(sent.station, 4, 24 + sent.tid, 1)) {
                    for (u32 counter : {0x3C, 0x40, 0xA8})
                        chip.mac->addToMibCounter(frame.band, counter, 1);
                    chip.mac->addToMibCounter(frame.band, 0x44, is_acknowledged);
                }
            }
            if (out.onAir)
                out.onAir(sent, {bytes, length});
            else
                out.sent.push_back({sent, {bytes, bytes + length}});
            if (life != born)
                return true;
        }
        if (frame.sleeper != NOBODY && sleepers[frame.sleeper].in_period && !sleepers[frame.sleeper].granted[BY_PERIOD])
            sendNullData(frame.sleeper, true);
        report(frame, sent);
        returnToken(frame.token);
        return true;
    }

    // Sets the protection of a frame: the key in its receiver's WTBL entry, and the next packet number under this key.
    void setFrameProtection(Sent &sent, const Held &frame)
    {
        if (sent.station >= WTBL_ENTRIES)
            return;
        const bool has_key = chip.mac->wtblField(sent.station, 2, 4, 4);
        if (!sent.ethernet && bits(frame.txd[2], 11, 1))
            sent.guard = FrameProtection::Integrity;
        else if (has_key && (sent.ethernet ? !sent.clear : bits(frame.txd[3], 1, 1)))
            sent.guard = FrameProtection::Cipher;
        if (sent.guard == FrameProtection::None)
            return;
        sent.key = chip.firmware->asked.stations[sent.station].key;
        sent.number = chip.mac->advancePacketNumber(sent.station);
    }

    u32 stationRateWord(u32 station) const { return chip.mac->stationRateWord(station); }
    u32 rateFor(u32 station, const u8 *receiver) const
    {
        const auto &bsses = chip.state.bsses;
        for (std::size_t i = 0; receiver[0] & 1 && i < bsses.size(); i++)
            if (const Asked::Bss &asked = chip.firmware->asked.bsses[i];
                bsses[i].active && bsses[i].bmc_wlan_idx == station)
                return groupRateCode(std::equal(receiver, receiver + 6, air::BROADCAST_ADDRESS.begin())
                                         ? asked.broadcast_rate
                                         : asked.multicast_rate);
        return stationRateWord(station);
    }

    // Updates the station table and the MIB counters for a transmitted frame. For an 802.3 frame to a known station,
    // also suggests a block-ack session to the host if this is due.
    void countSentFrame(Sent &sent, u32 length)
    {
        const u32 time = airtime(sent.rate, length);
        chip.mac->addToMibCounter(sent.band, 0x98, time);
        chip.mac->addToMibCounter(sent.band, 0x48, time);
        if (sent.rate & 3)
            // frames at 40, 80 and 160 MHz have a counter each
            chip.mac->addToMibCounter(sent.band, 0x50 + 4 * (sent.rate & 3), 1);
        if (sent.station >= WTBL_ENTRIES)
            return;
        if (sent.ethernet)
            sent.sequence = chip.mac->advanceSequenceNumber(sent.station, sent.tid);
        if (!chip.state.stations[sent.station].known)
            return;
        chip.mac->addAirtime(sent.station, sent.tid, true, time);
        if (sent.ethernet)
            chip.firmware->suggestBlockAckIfDue(sent.station, sent.tid);
    }

    void refuseHeld(const Held &frame, const char *why)
    {
        removeFromBuffered(frame);
        tokens[frame.token] = false;
        refuse(why, frame.token);
    }

    // True: the host is in test mode. It has reported this with action 6 of the transmit power command (0x58).
    bool isTestMode() const
    {
        const auto &power = chip.firmware->asked.power;
        const auto test_mode_switch = power.find({6, 0});
        return test_mode_switch != power.end() && test_mode_switch->second;
    }

    // Reports a violation if the host's primary channel register differs from the band's channel. The host writes this
    // register a short time after the firmware's channel switch, so nothing is reported in the first 10 ms.
    void reportWrongChannel(u32 band)
    {
        constexpr u64 soon = 10'000; // µs
        const Band &now = chip.state.bands[band];
        const u8 written = u8(chip.peek(0x21230 + 0x100 * band));
        // In test mode, the host switches the channel without setting this register.
        if (!now.control_channel || now.scanning || written == now.control_channel || isTestMode()) {
            wrong_channel[band] = 0;
        } else if (wrong_channel[band] != now.control_channel && chip.now() - now.tuned_at > soon) {
            wrong_channel[band] = now.control_channel;
            chip.reportViolation("a frame leaves on channel " + std::to_string(now.control_channel) +
                                     " while the primary channel is set to " + std::to_string(written),
                                 false);
        }
    }

    // Sends the reports that the frame's TX descriptor requests: TX status and timing.
    void report(const Held &frame, const Sent &sent)
    {
        const u32 rate = bits(sent.rate, 16, 12), now = u32(chip.now());
        if (bits(frame.txd[5], 10, 1)) {
            u8 status[4 + 28];
            std::fill_n(status, sizeof status, NOISE);
            setMaskedBits(status, REPORT_HEAD, sizeof status | 1u << 16 | TX_STATUS << 29);
            u8 *entry = status + 4;
            const u32 to_mcu = bits(frame.txd[5], 9, 1), format = bits(frame.txd[5], 8, 1);
            put16(entry, rate | (frame.txd[2] >> 31) << 12 | format << 13 | to_mcu << 14 | 1u << 15);
            entry[2] = NOISE & 0x80; // no error bit is set
            entry[3] = u8(frame.txd[5]);
            entry[4] = 0x80; // bit 7: the report is for the last MPDU of the transmission
            entry[5] = u8(bits(frame.txd[1], 21, 3) << 1 | bits(frame.txd[6], 0, 2) << 6);
            put16(entry + 6, NOISE & 0xF); // bits 4 to 15: antennas, always 0 here. Bits 0 to 3 are undefined
            put16(entry + 8, out.air_us);
            entry[10] = 0;
            entry[11] = sent.station;
            put16(entry + 12, bits(frame.txd[3], 16, 12) | (NOISE & 0xF0) << 8);
            entry[15] = 1;
            chip.sendToHost(Up::Rx0, status, true);
        }
        if (bits(frame.txd[2], 30, 1)) {
            u8 timing[28]{};
            const u32 type = bits(frame.txd[7], 20, 2), subtype = bits(frame.txd[7], 16, 4);
            timing[2] = u8(type << 4 | (subtype & 3) << 6 | (NOISE & 3));
            timing[4] = timing[6] = timing[7] = NOISE;
            timing[5] = NOISE & 0xC0;
            // 0xC: both timestamps are valid. 1 << 4: the chip was the initiator of the measurement
            timing[3] = u8(subtype >> 2 | 0xC | 1 << 4 | TIMING << 5);
            put16(timing, sizeof timing);
            if (sent.station < WTBL_ENTRIES) {
                const Address ta = chip.mac->address(sent.station);
                std::copy_n(ta.begin(), 2, timing + 8);
                std::copy_n(ta.begin() + 2, 4, timing + 12);
            }
            put16(timing + 10, bits(frame.txd[3], 16, 12));
            put32(timing + 16, now);
            put32(timing + 20, now + 1);
            chip.sendToHost(Up::Rx0, timing, true);
        }
    }

    // --- tokens --------------------------------------------------------------------------------------
    void returnToken(u16 token)
    {
        done.push_back(token);
        if (done.size() >= TOKENS_PER_EVENT)
            sendTokenEvent();
        else if (!kern::event_pending(tell))
            kern::schedule_event_in(tell, TOKEN_WAIT_US);
    }

    void sendTokenEvent()
    {
        if (out.hold_tokens || chip.gone())
            return;
        for (std::size_t start = 0; start < done.size(); start += TOKENS_PER_EVENT) {
            const u32 n = u32(std::min<std::size_t>(done.size() - start, TOKENS_PER_EVENT));
            u8 event[8 + 2 * TOKENS_PER_EVENT];
            put32(event, (8 + 2 * n) | n << 16 | TX_FREE << 29);
            std::fill_n(event + 4, 4, NOISE);
            for (u32 i = 0; i < n; i++) { // in reverse, so that the host can't rely on the order of the frames
                const u16 token = done[start + n - 1 - i];
                put16(event + 8 + 2 * i, token);
                tokens[token] = false;
            }
            out.counters.tokens_returned += n;
            out.counters.token_events++;
            chip.sendToHost(out.token_ring, {event, 8 + 2 * n}, true);
        }
        done.clear();
        kern::event_cancel(tell);
    }

    // --- receive path ------------------------------------------------------------------------------------
    static constexpr u32 HEADER_BYTES = 16;
    enum Part : u32 { LAST = 1, MIDDLE, FIRST }; // position of a subframe in its A-MSDU. A single subframe is FIRST
    struct Heard {
        u32 station = NOBODY, own_mac = NO_OWN_MAC;
        u32 key_at = NOBODY; // WTBL entry with the frame's key. A root access point has a second entry for group frames
        u32 header_length = 0, tid = 0, part = 0; // part: FIRST, MIDDLE or LAST; 0 outside an A-MSDU
        u32 flags = 0;                            // bits for word 2 of the RX descriptor
        bool sealed = false, ht_control = false;
        bool from_unknown_bss = false; // true: the host has sent no BSS record for the access point that sent the frame
        // 802.11 header fields that the host still needs, in HEADER_BYTES bytes. Null: the frame stays in 802.11 form
        const u8 *translated = nullptr;
    };

    // Optional groups of fields that follow an RX descriptor. lengthOf() lists them in their order.
    static constexpr u32 HEADER = 8, UNREAD_16 = 1, UNREAD_8 = 2, VECTOR = 4;
    static u32 lengthOf(u32 groups)
    {
        u32 length = 16;
        for (const auto &[group, its] : {std::pair{HEADER, 16u}, {UNREAD_16, 16u}, {UNREAD_8, 8u}, {VECTOR, 24u}})
            length += groups & group ? its : 0;
        return length;
    }

    // Passes a frame to the host n times, behind an RX descriptor, with increasing sequence numbers. Padding and
    // optional groups vary from frame to frame. Some data frames have no receive vector.
    void sendFrameToHost(u32 n, std::span<const u8> frame, const Heard &how, const Radio &radio, const u8 *receiver)
    {
        const bool control = !how.translated && (frame[0] & 0xC) == 4, data = how.translated || (frame[0] & 0xC) == 8;
        const u32 kind =
            receiver[0] & 1 ? std::all_of(receiver, receiver + 6, [](u8 x) { return x == 0xFF; }) ? 3 : 2 : 1;
        const u32 security = how.sealed && how.key_at < WTBL_ENTRIES ? chip.mac->wtblField(how.key_at, 2, 4, 4) : 0;
        for (u32 i = 0; i < n; i++) {
            const u32 random = u32(out.counters.up++) * 0x9E3779B1, turn = random >> 24;
            const u32 groups =
                (how.translated ? HEADER : 0) | (turn & (UNREAD_16 | UNREAD_8)) | (data && turn < 32 ? 0 : VECTOR);
            // A root access point has two WTBL entries. The descriptor of a group frame contains the index of either
            // entry.
            const u32 station = how.key_at != NOBODY && random >> 23 & 1 ? how.key_at : how.station;
            const u32 own_mac = how.from_unknown_bss && random >> 22 & 1 ? NO_OWN_MAC : how.own_mac;
            const u32 pad = turn & 4 ? 2 : 0, head = lengthOf(groups), begin = head + pad;
            buffer.resize(begin + frame.size());
            u8 *const b = buffer.data();
            std::fill_n(b, begin, NOISE);
            std::copy(frame.begin(), frame.end(), b + begin);

            const u32 type_at = how.translated ? (begin + 12) / 2 : 0;
            put32(b, (u32(buffer.size()) & 0xFFFF) | type_at << 16 | groups << 25 | FRAME << 29);
            put32(b + 4, u32(how.ht_control) | kind << 1 | 1u << 3 |
                             u32(chip.state.bands[radio.band].control_channel) << 8 | how.header_length << 16 |
                             u32(pad != 0) << 22 | u32(how.translated != nullptr) << 23 | how.part << 24 |
                             own_mac << 26);
            put32(b + 8, station | how.tid << 8 | security << 12 | u32(radio.fcs_error) << 17 | how.flags |
                             radio.errors | 3u << 30);
            if (how.translated)
                std::copy_n(how.translated, HEADER_BYTES, b + 16);
            if (groups & VECTOR)
                writeRxVector(b + head - 24, radio);
            if (u8 *const number = how.translated ? b + 16 + 8 : b + begin + 22;
                how.translated || (frame.size() >= 24 && !control))
                put16(number, get16(number) + 0x10 * i);
            chip.sendToHost(Up::Rx0, buffer, false);
        }

        // The host can also request a report about each received frame: a header of 4 bytes, two words without a
        // defined meaning, and the receive vector.
        const u32 wanted = 0x191u << 16 * radio.band;
        if ((chip.peek(0x20C70) & wanted) != wanted && !test(radio.band).vectors)
            return;
        u8 report[4 + 44];
        std::fill_n(report, sizeof report, NOISE);
        setMaskedBits(report, REPORT_HEAD, sizeof report | 1u << 16 | VECTORS << 29);
        writeRxVector(report + 4 + 8, radio);
        setMaskedBits(report + 4 + 8 + 32, 0xFFFFFF, radio.last_word);
        for (u32 i = 0; i < n; i++)
            chip.sendToHost(Up::Rx0, report, true);
    }

    // Returns the RSSI that the chip reports for each receive chain. Only the chains that the band uses are measured.
    // At random, their values are moved to the first elements, for example those of chains 2 and 3 to 0 and 1. All
    // other elements are 17 or -110, which the driver must not take for a signal. In test mode, all chains are
    // measured.
    std::array<s8, 4> reportedSignal(const Radio &radio) const
    {
        const u32 used = chip.firmware->asked.bands[radio.band].path.rx_path;
        const u32 random = u32(out.counters.up) * 0x9E3779B1;
        if (!used || isTestMode())
            return radio.dbm;
        std::array<s8, 4> signal;
        signal.fill(random >> 21 & 1 ? 17 : -110);
        for (u32 chain = 0, next = 0; chain < signal.size(); chain++)
            if (used >> chain & 1)
                signal[random >> 20 & 1 ? chain : next++] = radio.dbm[chain];
        return signal;
    }

    // Writes the defined fields of a receive vector. The caller has filled the buffer with NOISE, which remains in all
    // other bits.
    static void writeRxVector(u8 *v, const Radio &radio)
    {
        constexpr u8 OFDM_CODES[8] = {11, 15, 10, 14, 9, 13, 8, 12};
        const u32 mcs = radio.mode == 2 || radio.mode == 3 ? radio.mcs + 8u * (radio.streams - 1)
                        : radio.mode == 1                  ? OFDM_CODES[radio.mcs & 7]
                                                           : radio.mcs;
        setMaskedBits(v, 0x9F3FF,
                      (mcs & 0x3F) | radio.stbc * 0x180u | u32(radio.ldpc) << 9 | (radio.mode & 7u) << 12 |
                          (radio.bandwidth & 3u) << 15 | u32(radio.short_gi) << 19);
        setMaskedBits(v + 4, 0x7FE00000,
                      ((radio.streams - 1u) & 3) << 27 | (radio.group & 0x3Fu) << 21 | u32(radio.is_mu_mimo) << 30);
        v[10] = u8(radio.in_band);
        v[11] = u8(radio.wide_band);
        for (u32 i = 0; i < 4; i++)
            v[12 + i] = dbmToRcpi(radio.dbm[i]);
        setMaskedBits(v + 16, 0xFF07FF80, (radio.frequency & 0xFFFu) << 7 | u32(radio.snr) << 24);
    }

    const Asked::Band::Test &test(u32 band) const { return chip.firmware->asked.bands[band].test; }

    bool countHeardFrames(const Radio &radio, std::size_t length, u32 n)
    {
        const u32 only_length = test(radio.band).only_length;
        if (chip.gone() || !out.isReceiverOn(radio.band) || (only_length && only_length != length))
            return false;
        for (u32 i = 0; i < n; i++)
            chip.mac->countPreambleAndFrame(radio.band);
        const u32 time = n * airtime(radio, length);
        chip.mac->addToMibCounter(radio.band, 0x9C, time);
        chip.mac->addToMibCounter(radio.band, 0x48, time);
        chip.mac->addToMibCounter(radio.band, 0x30, n);
        if (radio.mode < 2)
            chip.mac->addToMibCounter(radio.band, radio.mode ? 0x38 : 0x34, n);
        chip.mac->addToMibCounter(radio.band, radio.fcs_error ? 0x14 : 0x24, n);
        return true;
    }

    // Returns error bits for the RX descriptor. A protected frame must be encrypted with the key in its WTBL entry. If
    // the entry has a key, data and management frames must be protected.
    u32 findRxErrors(u32 station, bool sealed, bool may_be_sealed, const air::Key *key) const
    {
        if (station == NOBODY || !may_be_sealed)
            return sealed ? WRONG_KEY : 0;
        if (!sealed)
            return chip.mac->wtblField(station, 0, 26, 1) ? WRONG_CIPHER : 0;
        const Asked::Key &known = chip.firmware->asked.stations[station].key;
        const air::Key own{.cipher = air::Cipher{known.algorithm},
                           .bytes = {known.bytes.begin(), known.bytes.begin() + known.length}};
        // without a key for the frame's cipher, the chip does not try to decrypt
        if (!known.length || (key && key->cipher != own.cipher))
            return WRONG_CIPHER;
        return key && key->isSameKeyAs(own) ? 0 : WRONG_KEY;
    }

    // Passes an 802.11 data frame to the host as an 802.3 frame, and each subframe of an A-MSDU as an 802.3 frame of
    // its own. False: the frame must stay in 802.11 form.
    bool translate(u32 n, std::span<const u8> frame, Heard how, const Radio &radio)
    {
        const bool to_ds = frame[1] & 1, from_ds = frame[1] & 2, qos = frame[0] & 0x80;
        const bool amsdu = qos && frame[how.header_length - (frame[1] & 0x80 ? 6 : 2)] & 0x80;
        u8 header[HEADER_BYTES];
        std::fill_n(header, sizeof header, NOISE);
        std::copy_n(frame.begin(), 2, header);
        // The driver gets the transmitter's address only for a frame with four addresses. The transmitter of any other
        // frame is the source of the 802.3 frame, or the access point.
        if (to_ds && from_ds)
            std::copy_n(frame.begin() + 10, 6, header + 2);
        std::copy_n(frame.begin() + 22, 2, header + 8);
        how.translated = header;

        const u8 *destination = &frame[to_ds ? 16 : 4];
        const u8 *source = !from_ds ? &frame[10] : to_ds ? &frame[24] : &frame[16];
        auto body = frame.subspan(how.header_length);
        if (!amsdu)
            return body.size() >= 8 && sendEthernetToHost(n, destination, source, body, how, radio, frame.data() + 4);

        // Each subframe begins with its own addresses and length, and is padded to a multiple of four bytes.
        for (how.part = FIRST; body.size() > 14; how.part = MIDDLE) {
            const std::size_t length = getNet16(&body[12]), whole = 14 + length, next = (whole + 3) & ~std::size_t(3);
            if (length < 8 || whole > body.size())
                return how.part != FIRST;
            const bool last = next + 14 >= body.size();
            if (last && how.part != FIRST)
                how.part = LAST;
            if (!sendEthernetToHost(n, &body[0], &body[6], body.subspan(14, length), how, radio, frame.data() + 4))
                return how.part != FIRST;
            if (last)
                break;
            body = body.subspan(next);
        }
        return true;
    }

    bool sendEthernetToHost(u32 n, const u8 *destination, const u8 *source, std::span<const u8> body, const Heard &how,
                            const Radio &radio, const u8 *receiver)
    {
        constexpr u8 SNAP[6] = {0xAA, 0xAA, 3, 0, 0, 0};
        const bool snap = std::equal(SNAP, SNAP + 6, body.begin());
        if (snap && keepsItsHeader(getNet16(&body[6])))
            return false;
        if (snap)
            body = body.subspan(6);
        std::vector<u8> &e = ethernet;
        e.resize(snap ? 12 : 14);
        std::copy_n(destination, 6, e.begin());
        std::copy_n(source, 6, e.begin() + 6);
        if (!snap)
            e[12] = u8(body.size() >> 8), e[13] = u8(body.size());
        e.insert(e.end(), body.begin(), body.end());
        sendFrameToHost(n, e, how, radio, receiver);
        return true;
    }
    std::vector<u8> ethernet;
};

DataPath::DataPath(Chip &chip) : in(std::make_unique<Impl>(chip, *this))
{
    in->air = {.run = [](void *self) { static_cast<Impl *>(self)->sendHeldFrames(); }, .owner = in.get()};
    in->tell = {.run = [](void *self) { static_cast<Impl *>(self)->sendTokenEvent(); }, .owner = in.get()};
    for (u32 word = 0; word < 16; word++)
        chip.onRead(0x8300 + 4 * word, [this, word](u32 stored) { return in->readEmptyStationQueues(stored, word); });
    chip.onRead(0x80B0, [this](u32 stored) { return in->readEmptyQueues(stored); });
    chip.onRead(0x81B8, [this](u32 stored) { return in->readSelectedQueue(stored, false); });
    chip.onRead(0x81BC, [this](u32 stored) { return in->readSelectedQueue(stored, true); });
    for (u32 band = 0; band < 2; band++)
        chip.onRead(0x83C4 + 4 * band, [this, band](u32 stored) { return in->countGroupFrames(stored, band); });
}

DataPath::~DataPath() { reset(); }

void DataPath::receiveFromHost(Down ring, std::span<const u8> packet) { in->acceptTxFrame(ring, packet); }

void DataPath::scheduleSending()
{
    const bool something = !in->held.empty() || (!in->done.empty() && !hold_tokens);
    if (something && !in->chip.gone() && !kern::event_pending(in->air))
        kern::schedule_event_in(in->air, air_us);
}

void DataPath::reset()
{
    kern::event_cancel(in->air);
    kern::event_cancel(in->tell);
    in->held.clear();
    in->done.clear();
    in->tokens.reset();
    in->sleepers = {};
    in->life++;
}

u32 DataPath::countHeldFrames() const { return u32(in->held.size()); }

bool DataPath::isSetInTim(u32 station) const
{
    const auto &waiting = in->sleepers[station].waiting;
    return waiting[BY_POLL] ||
           (waiting[BY_PERIOD] && in->chip.firmware->asked.stations[station].delivers == ALL_CATEGORIES);
}

void DataPath::releaseBufferedFrames(u32 station)
{
    Sleeper &its = in->sleepers[station];
    its.granted = its.waiting;
    scheduleSending();
}

void DataPath::dropStationFrames(u32 station)
{
    Sleeper &its = in->sleepers[station];
    its.granted = {};
    its.in_period = false;
    if (its.waiting == decltype(its.waiting){})
        return;
    for (Held &frame : in->held)
        frame.lost |= frame.sleeper == station;
    scheduleSending();
}

bool DataPath::isReceiverOn(u32 band) const
{
    const auto &test = in->test(band);
    return in->chip.state.bands[band].on && (test.hears || test.vectors);
}

u32 DataPath::ownMacIndexOf(const Address &address) const
{
    const State &state = in->chip.state;
    for (u32 i = 0; i < state.own_macs.size(); i++)
        if (state.own_macs[i].active && state.own_macs[i].address == address)
            return i;
    return NO_OWN_MAC;
}

void DataPath::receiveFromAir(u32 n, std::span<const u8> frame, const Radio &received)
{
    if (frame.size() < 10 || !in->countHeardFrames(received, frame.size(), n))
        return;
    Radio radio = received;
    radio.dbm = in->reportedSignal(received);

    const u32 type = frame[0] >> 2 & 3, subtype = frame[0] >> 4;
    const bool data = type == 2, qos = data && subtype & 8, null = data && subtype & 4;
    const bool four_addresses = data && (frame[1] & 3) == 3;
    Impl::Heard how;
    how.header_length = type == 1 ? std::min<u32>(u32(frame.size()), 16) : 24 + 6 * four_addresses + 2 * qos;
    if (type != 1 && frame[1] & 0x80 && (qos || type == 0))
        how.header_length += 4;
    const bool whole = frame.size() >= how.header_length;

    Address receiver;
    std::copy_n(&frame[4], 6, receiver.begin());
    how.own_mac = ownMacIndexOf(receiver);
    if (how.own_mac == NO_OWN_MAC && !(receiver[0] & 1) && !in->test(radio.band).for_others)
        return;
    const Bss *upstream = receiver[0] & 1 && frame.size() >= 16 ? in->upstream(&frame[10]) : nullptr;
    if (frame.size() >= 16)
        how.station = in->stationAt(&frame[10], NOBODY, upstream ? upstream->own_mac : how.own_mac);
    if (how.station != NOBODY && in->chip.state.stations[how.station].unreceived)
        return;
    how.key_at = upstream && how.station != NOBODY ? in->findGroupEntry(&frame[10]) : how.station;
    if (how.station != NOBODY) {
        how.own_mac = in->chip.state.stations[how.station].own_mac;
        in->chip.mac->storeRssi(how.station, radio.dbm);
        if (type != 1)
            in->chip.mac->setStationQueuesPaused(how.station, frame[1] & 0x10);
    }
    if (qos && whole)
        how.tid = frame[24 + 6 * four_addresses] & 0xF;
    if (how.station != NOBODY)
        in->chip.mac->addAirtime(how.station, how.tid, false, n * airtime(radio, frame.size()));
    const bool fragment = type != 1 && frame.size() >= 24 && (frame[1] & 4 || frame[22] & 0xF);
    how.flags = u32(fragment) << 27 | u32(null) << 28 | u32(!data || null) << 29;
    how.ht_control = frame[1] & 0x80 && (qos || type == 0);
    how.from_unknown_bss = data && whole && (frame[1] & 3) == 2 && !in->upstream(&frame[10]);
    // shared-key authentication frames are decrypted by the host
    how.sealed = type != 1 && frame[1] & 0x40 && frame[0] != 0xB0;
    if (how.station != NOBODY && !radio.fcs_error)
        in->updatePowerSave(how.station, frame, how.tid);
    const u32 wrong = in->findRxErrors(how.key_at, how.sealed, type != 1, radio.key);
    how.flags |= wrong;

    const bool known = how.station != NOBODY && !in->chip.state.stations[how.station].untranslated;
    const bool first = frame.size() < 24 || !(frame[22] & 0xF);
    if (data && !null && whole && known && first && !wrong && in->translate(n, frame, how, radio))
        return;
    in->sendFrameToHost(n, frame, how, radio, &frame[4]);
}

void DataPath::receiveEthernet(u32 n, std::span<const u8> frame, u8 station, u8 own_mac, const Radio &radio)
{
    if (frame.size() < 14 || !in->countHeardFrames(radio, frame.size(), n))
        return;
    u8 header[Impl::HEADER_BYTES];
    std::fill_n(header, sizeof header, NOISE);
    header[0] = 0x08, header[1] = 0x01; // a data frame with the To DS flag
    put16(header + 8, u32(in->sequence) << 4);
    in->sequence = u16((in->sequence + n) & 0xFFF);
    constexpr u8 TO_US[6]{};
    in->sendFrameToHost(n, frame, {.station = station, .own_mac = own_mac, .header_length = 24, .translated = header},
                        radio, TO_US);
}

} // namespace chip
