#include "platform/chip/antenna.h"

#include "platform/chip/firmware.h"
#include "platform/chip/mac_tables.h"

#include <algorithm>
#include <utility>

namespace chip {

namespace {

constexpr u32 PEER_IS_AP = 0x10002; // connection type in a station record: the peer is a root access point
constexpr std::size_t INTEGRITY_KEY = 16;

// Decodes the rate in word 6 of a TX descriptor.
air::Rate decodeRateWord(u32 word)
{
    constexpr u8 OFDM_CODES[8] = {6, 4, 2, 0, 7, 5, 3, 1};
    const u32 code = word >> 16 & 0xFFF, mcs = code & 0x3F;
    air::Rate rate{.mode = u8(code >> 6 & 7),
                   .streams = u8((code >> 9 & 3) + 1),
                   .bandwidth = u8(word & 3),
                   .short_gi = bool(word >> 30 & 1),
                   .ldpc = bool(word >> 29 & 1),
                   .stbc = bool(code >> 11)};
    rate.mcs = u8(rate.mode == 0   ? mcs & 3
                  : rate.mode == 1 ? OFDM_CODES[mcs & 7]
                  : rate.mode == 4 ? mcs & 0xF
                                   : mcs & 7);
    return rate;
}

// Returns the key for the frame. Frames that have only a MIC (BIP) use a second key, which follows the CCMP key in the
// same entry.
air::Key keyOf(const Sent &sent)
{
    const auto begin = sent.key.bytes.begin();
    if (sent.guard == FrameProtection::Integrity)
        return {.cipher = air::Cipher::Bip, .id = 4, .bytes = {begin + INTEGRITY_KEY, begin + 2 * INTEGRITY_KEY}};
    return {.cipher = air::Cipher{sent.key.algorithm}, .id = sent.key.id, .bytes = {begin, begin + sent.key.length}};
}

// Returns the packet number of a frame that BIP protects. The frame contains it directly before the MIC.
u64 bipPacketNumberIn(const air::Bytes &frame)
{
    constexpr std::size_t from_end = 14, length = 6;
    u64 number = 0;
    for (std::size_t i = length; i-- > 0 && frame.size() >= from_end;)
        number = number << 8 | frame[frame.size() - from_end + i];
    return number;
}

} // namespace

// Joins the medium. When the host then reads how long a band's channel was busy, the time includes the share that other
// devices occupy (Medium::busy).
Antenna::Antenna(Chip &its_chip, air::Medium &its_medium) : chip(its_chip), medium(its_medium)
{
    constexpr u32 busy_us = 0x24848, next_band = 0x200;
    medium.join(*this);
    for (u32 band = 0; band < 2; band++)
        chip.onRead(busy_us + next_band * band, [this, band, last = chip.now()](u32 busy_count) mutable {
            const u64 since = std::exchange(last, chip.now());
            const auto busy = medium.busy.find(chip.state.bands[band].control_channel);
            return busy_count + (busy == medium.busy.end() ? 0 : u32((last - since) * busy->second / 100));
        });
}

Antenna::~Antenna() { medium.leave(*this); }

u32 Antenna::bandTunedTo(u8 channel) const
{
    u32 band = 0;
    while (band < 2 && !(channel && chip.data->isReceiverOn(band) && chip.state.bands[band].control_channel == channel))
        band++;
    return chip.gone() ? 2 : band;
}

bool Antenna::hasAddress(const air::Address &address) const { return chip.data->ownMacIndexOf(address) != NO_OWN_MAC; }

// The first band ignores frames below the packet-detect threshold that the host has set for their modulation. The
// register fields count from -256 dBm, for CCK in steps of 1 dB, and for OFDM in steps of 0.5 dB.
bool Antenna::detectsFrame(const air::Frame &frame) const
{
    constexpr u32 cck = 0x12310, ofdm = 0x1229C;
    if (bandTunedTo(frame.channel) != 0)
        return true;
    const s32 strongest = 256 + *std::max_element(frame.dbm.begin(), frame.dbm.end());
    return frame.rate.mode == 0 ? strongest >= s32(chip.word(cck) >> 1 & 0xFF)
                                : 2 * strongest >= s32(chip.word(ofdm) >> 20 & 0x1FF);
}

// Builds the 802.11 header for an 802.3 frame. The frame goes to a station, to a group or, on a client link, to the
// root access point.
air::Bytes Antenna::buildDataHeader(const Sent &sent, std::span<const u8> ethernet) const
{
    const State &state = chip.state;
    const bool to_peer = sent.station < state.stations.size() && state.stations[sent.station].known;
    const bool from_bss = sent.bss < state.bsses.size() && state.bsses[sent.bss].active;
    const u32 own_mac = to_peer    ? state.stations[sent.station].own_mac
                        : from_bss ? state.bsses[sent.bss].own_mac
                                   : sent.own_mac;
    const bool up = to_peer && chip.firmware->asked.stations[sent.station].connection_type == PEER_IS_AP;
    const bool qos = to_peer && state.stations[sent.station].qos;
    const Address sender = own_mac < state.own_macs.size() ? state.own_macs[own_mac].address : Address{};
    const auto to = ethernet.first(6), from = ethernet.subspan(6, 6);

    air::Bytes header = {qos ? air::QOS_DATA : air::DATA, up ? air::TO_DS : air::FROM_DS, 0, 0};
    air::add(header, up ? std::span<const u8>(state.stations[sent.station].address) : to);
    air::add(header, sender);
    air::add(header, up ? to : from);
    air::add16(header, sent.sequence << 4);
    if (qos)
        air::add16(header, sent.tid);
    return header;
}

static air::Width toAirWidth(const Band &band)
{
    constexpr u8 WIDTH_160 = 3;
    if (band.bandwidth == WIDTH_160 && band.central_channel2) // two adjacent segments of 80 MHz
        return {u8((band.central_channel + band.central_channel2) / 2), 0, WIDTH_160};
    return {band.central_channel, band.central_channel2, band.bandwidth};
}

bool Antenna::sendToMedium(const Sent &sent, std::span<const u8> frame)
{
    const Band &band = chip.state.bands[sent.band];
    air::Frame out{.channel = band.control_channel, .tuned = toAirWidth(band), .rate = decodeRateWord(sent.rate)};
    if (sent.ethernet) {
        out.bytes = buildDataHeader(sent, frame);
        air::add(out.bytes, air::toSnapBody(frame));
    } else {
        out.bytes.assign(frame.begin(), frame.end());
    }
    if (sent.more)
        out.bytes[1] |= air::MORE_DATA;
    if (sent.guard != FrameProtection::None) {
        out.key = keyOf(sent);
        out.number = sent.guard == FrameProtection::Integrity ? bipPacketNumberIn(out.bytes) : sent.number;
        if (sent.guard == FrameProtection::Cipher)
            out.bytes[1] |= air::PROTECTED;
    }
    return medium.send(*this, std::move(out)) || sent.no_ack;
}

void Antenna::hearRadar(u8 channel)
{
    if (!chip.gone())
        chip.firmware->detectRadar(channel);
}

void Antenna::receiveFrame(const air::Frame &frame)
{
    chip.data->receiveFromAir(1, frame.bytes,
                              {.band = u8(bandTunedTo(frame.channel)),
                               .mode = frame.rate.mode,
                               .mcs = frame.rate.mcs,
                               .streams = frame.rate.streams,
                               .bandwidth = frame.rate.bandwidth,
                               .short_gi = frame.rate.short_gi,
                               .ldpc = frame.rate.ldpc,
                               .stbc = frame.rate.stbc,
                               .dbm = frame.dbm,
                               .fcs_error = frame.broken,
                               .key = &frame.key});
}

} // namespace chip
