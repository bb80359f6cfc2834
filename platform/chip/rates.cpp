#include "platform/chip/rates.h"

#include <algorithm>
#include <bit>

namespace chip {

namespace {

enum Mode : u8 { CCK, OFDM, HT, GREENFIELD, VHT };

struct Rate {
    u8 mode, mcs, streams; // streams: only used for VHT
    u8 width;
    bool short_gi, ldpc, stbc;
};

u32 rateCode(const Rate &rate)
{
    constexpr u8 kOfdm[] = {11, 15, 10, 14, 9, 13, 8, 12};
    const u32 streams = rate.mode == VHT                             ? rate.streams
                        : rate.mode == HT || rate.mode == GREENFIELD ? rate.mcs / 8 + 1
                                                                     : 1;
    const u32 space_time = std::min(rate.stbc && streams == 1 ? 2u : streams, 4u);
    const u32 value = rate.mode == OFDM ? kOfdm[rate.mcs & 7] : rate.mcs;
    return value | rate.mode << 6 | (space_time - 1) << 9 | rate.stbc << 11;
}

// Writes the eight transmit rates of a WTBL entry, 12 bits each. The first one is the given rate. fall_back: each
// further rate is one MCS lower, down to the lowest MCS with as many streams. Without fall_back, all rates are equal.
void writeRatesToWtbl(MacTables &mac, u32 station, Rate rate, bool fall_back)
{
    mac.setWtblField(station, 5, 8, 4, rate.short_gi ? 0xF : 0);
    mac.setWtblField(station, 5, 12, 2, rate.width);
    mac.setWtblField(station, 5, 14, 2, rate.ldpc ? 3 : 0);
    for (u32 bit = 0; bit < 96; bit += 12) {
        const u32 value = rateCode(rate), word = 6 + bit / 32, room = std::min(12u, 32 - bit % 32);
        mac.setWtblField(station, word, bit % 32, room, value & ((1u << room) - 1));
        if (room < 12)
            mac.setWtblField(station, word + 1, 0, 12 - room, value >> room);
        const u8 slowest = rate.mode == HT ? rate.mcs & ~7 : 0;
        if (fall_back && rate.mcs > slowest)
            rate.mcs--;
    }
}

u8 highest(u32 set) { return set ? static_cast<u8>(std::bit_width(set) - 1) : u8{0}; }

} // namespace

void chooseStationRates(MacTables &mac, u32 station, View announced)
{
    constexpr u8 static_power_save = 0; // only one receive chain of the station is on
    const u8 modes = announced.byte(21),
             at_most = announced.byte(16) == static_power_save
                           ? u8{1}
                           : std::min<u8>(announced.byte(36) ? announced.byte(38) + 1 : 4, 4);
    Rate best{.mode = CCK,
              .width = std::min<u8>(announced.byte(48), 3),
              .short_gi = announced.byte(47) != 0,
              .ldpc = announced.byte(49) != 0};
    if (announced.byte(36))
        best.width = std::min(best.width, announced.byte(37));
    if (modes & 8) {
        best.mode = VHT;
        for (u8 streams = 1; streams <= at_most; streams++) {
            if (const u16 set = announced.half(26 + 2 * streams)) {
                best.streams = streams;
                best.mcs = highest(set);
            }
        }
        if (best.width == 0 && best.streams != 3)
            best.mcs = std::min<u8>(best.mcs, 8); // MCS 9 does not exist at 20 MHz, except with three streams
    } else if (modes & 4) {
        best.mode = HT;
        best.mcs = highest(announced.word(24) & (at_most == 4 ? 0xFFFFFFFF : (1u << 8 * at_most) - 1));
    } else {
        best = {.mode = modes & 2 ? OFDM : CCK, .mcs = highest(announced.byte(modes & 2 ? 23 : 22))};
    }
    writeRatesToWtbl(mac, station, best, true);
}

u32 groupRateCode(u16 word)
{
    Rate rate{.mode = u8(word >> 13), .mcs = u8(word & 0x3F), .streams = 1, .width = u8(word >> 7 & 3)};
    if (rate.mode == VHT) {
        rate.streams = rate.mcs / 16 + 1;
        rate.mcs &= 0xF;
    }
    return rateCode(rate) << 16 | rate.width;
}

void updateRate(MacTables &mac, u32 station, View change, Block &announced)
{
    const u8 kind = change.byte(4);
    if (kind == 3 || kind == 4) { // bytes 8 to 15: mode, width, MCS, streams, short GI, short preamble, STBC, LDPC
        const Rate fixed{.mode = change.byte(8),
                         .mcs = change.byte(10),
                         .streams = std::max<u8>(change.byte(11), 1),
                         .width = std::min<u8>(change.byte(9), 3),
                         .short_gi = change.byte(12) != 0,
                         .ldpc = change.byte(15) != 0,
                         .stbc = change.byte(14) != 0};
        return writeRatesToWtbl(mac, station, fixed, kind == 4);
    }
    if (announced.empty())
        return;
    if (kind == 1)
        announced.overwriteBytes(36, change.from(8, 4));
    if (kind == 5)
        announced.byte(16, change.byte(23));
    chooseStationRates(mac, station, announced);
}

} // namespace chip
