#include "platform/chip/mac_tables.h"

#include "platform/chip/data_path.h"
#include "platform/chip/firmware.h"

#include <algorithm>
#include <utility>

namespace chip {
namespace {

constexpr u32 WTBL = 0x30000;
constexpr u32 UPDATE = 0x23430, NEW_ADDRESS = 0x23010, NEW_CAPABILITY = 0x23020;
constexpr u32 SET_GATES = 0x20D00, BAND_GATES = 0x20D10, CLOCK = 0x24210;
constexpr u32 QUEUES_EMPTY = 0x80B0, STATION_QUEUES_EMPTY = 0x8300, PAUSED_STATIONS = 0x8360, PAGES_EMPTY = 0xC0B0;
constexpr u32 ADDRESS_LOW = 0x2145C, ADDRESS_ACCESS = 0x21460;
constexpr u32 MIB = 0x24800, MIB_SIZE = 0x200;
constexpr u32 OTHERS_AIRTIME = 0x215D8, PREAMBLES = 0x1020C, FRAMES = 0x10220, PHY_SIZE = 0x200;
constexpr u32 PRE_BEACON_STATUS = 0x24654, PRE_BEACON_ENABLE = 0x24658, PRE_BEACON = 1u << 31;

// Returns a start value for a counter. The hardware guarantees no particular value, so the host must subtract its first
// reading.
constexpr u32 anyStart(u32 offset) { return 0x9E3779B1 * offset; }

} // namespace

MacTables::MacTables(Chip &c) : chip(c)
{
    // A command to the station table selects an entry and the actions for it. Bit 31 is set while the last command is
    // still in progress.
    chip.onRead(UPDATE,
                [this](u32 stored) { return chip.settings.wtbl_busy ? stored | 1u << 31 : stored & ~(1u << 31); });
    chip.onWrite(UPDATE, [this](u32, u32 command) {
        const u32 entry = command & 0xFF;
        if (entry >= WTBL_ENTRIES || chip.settings.wtbl_busy)
            return command;
        if (command & 0x0800)
            for (u32 i = 0; i < 2; i++)
                wtbl(entry, i) = chip.word(NEW_ADDRESS + 4 * i);
        if (command & 0x2000)
            for (u32 i = 0; i < 4; i++)
                wtbl(entry, 5 + i) = chip.word(NEW_CAPABILITY + 4 * i);
        if (command & 0x4000)
            readAndClearTxCount(entry);
        if (command & 0x8000)
            wtbl(entry, 28) = 0;
        return command;
    });

    chip.poke(QUEUES_EMPTY, 0xFFFFFFFF);
    chip.poke(PAGES_EMPTY, 0xFFFFFFFF);
    for (u32 i = 0; i < 16; i++)
        chip.poke(STATION_QUEUES_EMPTY + 4 * i, 0xFFFFFFFF);

    // Default EIFS, RIFS, SIFS and slot time, until the host sets others. The slot is a long one.
    for (u32 timing : {0x210A4, 0x21074})
        chip.poke(timing, 360 | 2 << 10 | 10 << 16 | 20 << 24);

    // Each band's register block begins with control words. All words after them are counters.
    for (u32 band = 0; band < 2; band++)
        for (u32 offset = 0x10; offset < MIB_SIZE; offset += 4) {
            const u32 counter = MIB + MIB_SIZE * band + offset;
            chip.poke(counter, anyStart(counter));
            chip.setClearOnRead(counter);
        }
    for (u32 band = 0; band < 2; band++)
        for (const u32 counter : {OTHERS_AIRTIME + 4 * band, PREAMBLES + PHY_SIZE * band, FRAMES + PHY_SIZE * band})
            chip.poke(counter, anyStart(counter));
    // Flushes and resets end at once: the host reads their bits as 0. In the status registers, a written 1 clears the
    // bit.
    for (u32 queue = 0x20D20; queue <= 0x20D3C; queue += 4)
        chip.onWrite(queue, [](u32, u32) { return 0u; });
    chip.onWrite(0x20C04, [](u32, u32) { return 0u; });
    for (u32 reset : {0x20C70, 0x20600, 0x20204})
        chip.onWrite(reset, [](u32, u32 written) { return written & ~4u; });
    for (u32 status : {0x24234, 0x24238, 0x24308, 0x2430C})
        chip.onWrite(status, [](u32 stored, u32 written) { return stored & ~written; });

    chip.onWrite(0x215C4, [this](u32, u32 written) {
        if (written >> 30)
            chip.word(OTHERS_AIRTIME) = chip.word(OTHERS_AIRTIME + 4) = 0;
        return written;
    });
    for (u32 band = 0; band < 2; band++)
        chip.onWrite(0x10614 + 0x200 * band, [this, band](u32, u32 written) {
            if (written & 1u << 20)
                chip.word(PREAMBLES + PHY_SIZE * band) = 0;
            if (written & 1u << 22)
                chip.word(FRAMES + PHY_SIZE * band) = 0;
            return written;
        });

    for (u32 gate = SET_GATES; gate < BAND_GATES + 8; gate += 4) {
        chip.poke(gate, gate < BAND_GATES ? 0x0F0F0F0F : 0x0F000F0F);
        chip.onWrite(gate, [this](u32, u32 written) {
            chip.data->scheduleSending();
            return written;
        });
    }

    chip.onWrite(CLOCK, [this](u32, u32 written) {
        if ((written & 3) == 3) {
            chip.word(CLOCK + 8) = u32(tsf());
            chip.word(CLOCK + 12) = u32(tsf() >> 32);
        }
        return written;
    });

    // Table with the addresses of repeater clients and of their root access points. Bits 24 to 29 select an address.
    // Bit 16 is cleared when the host can read this address.
    chip.onWrite(ADDRESS_ACCESS, [this](u32, u32 written) {
        if (written & 1u << 16)
            chip.scheduleAction(1, [this, written] {
                const auto &known = chip.firmware->asked.repeated;
                const auto found = known.find(u8(written >> 24 & 0x3F));
                const Address a = found == known.end() ? Address{} : found->second;
                chip.word(ADDRESS_LOW) = a[0] | a[1] << 8 | a[2] << 16 | u32(a[3]) << 24;
                chip.word(ADDRESS_ACCESS) = (written & 0xFFFE0000) | a[4] | a[5] << 8;
            });
        return written;
    });

    chip.poke(PRE_BEACON_ENABLE, PRE_BEACON);
    chip.onWrite(PRE_BEACON_STATUS, [](u32 stored, u32 written) { return stored & ~written; });
}

u32 &MacTables::wtbl(u32 entry, u32 word)
{
    return chip.word(WTBL + 4 * (WTBL_WORDS * std::min(entry, WTBL_ENTRIES - 1) + word % WTBL_WORDS));
}

u32 MacTables::wtblField(u32 entry, u32 word, u32 lowest_bit, u32 bits)
{
    return u32(wtbl(entry, word) >> lowest_bit & ((u64(1) << bits) - 1));
}

void MacTables::setWtblField(u32 entry, u32 word, u32 lowest_bit, u32 bits, u32 value)
{
    const u32 mask = u32((u64(1) << bits) - 1) << lowest_bit;
    u32 &stored = wtbl(entry, word);
    stored = (stored & ~mask) | (value << lowest_bit & mask);
}

void MacTables::resetWtblEntry(u32 entry)
{
    if (entry)
        readAndClearTxCount(entry);
    setStationQueuesPaused(entry, false);
    std::fill_n(&wtbl(entry, 0), WTBL_WORDS, 0u);
}

MacTables::TxCount MacTables::readAndClearTxCount(u32 entry)
{
    std::fill_n(&wtbl(entry, 14), 4, 0u);
    return std::exchange(tx_counts[std::min(entry, WTBL_ENTRIES - 1)], {});
}

void MacTables::setWtblAddress(u32 entry, const Address &a)
{
    setWtblField(entry, 0, 0, 16, u32(a[4] | a[5] << 8));
    wtbl(entry, 1) = a[0] | a[1] << 8 | a[2] << 16 | u32(a[3]) << 24;
}

Address MacTables::address(u32 entry)
{
    const u32 high = wtbl(entry, 0), low = wtbl(entry, 1);
    return {u8(low), u8(low >> 8), u8(low >> 16), u8(low >> 24), u8(high), u8(high >> 8)};
}

void MacTables::storeRssi(u32 entry, const std::array<s8, 4> &dbm)
{
    for (u32 chain = 0; chain < 4; chain++)
        setWtblField(entry, 28, 8 * chain, 8, dbmToRcpi(dbm[chain]));
}

void MacTables::setStationQueuesPaused(u32 entry, bool now)
{
    u32 &paused = chip.word(PAUSED_STATIONS + 4 * (entry / 32));
    paused = now ? paused | 1u << entry % 32 : paused & ~(1u << entry % 32);
}

// Returns the sequence number of the TID for the next frame, and increments it. The entry has 12 bits for each TID,
// without gaps from word 11 on.
u16 MacTables::advanceSequenceNumber(u32 entry, u32 tid)
{
    const u32 first = 12 * (tid & 7), word = 11 + first / 32, shift = first % 32;
    const u64 both = wtbl(entry, word) | u64(wtbl(entry, word + 1)) << 32;
    const u64 now = both >> shift & 0xFFF, mask = u64(0xFFF) << shift;
    const u64 next = (both & ~mask) | ((now + 1) & 0xFFF) << shift;
    wtbl(entry, word) = u32(next);
    if (next >> 32 != both >> 32)
        wtbl(entry, word + 1) = u32(next >> 32);
    return u16(now);
}

void MacTables::countTxFrames(u32 entry, u32 frames, u32 failed, bool at_band_width)
{
    for (TxCount *account : {&tx_counts[0], &tx_counts[std::min(entry, WTBL_ENTRIES - 1)]}) {
        account->frames += frames;
        account->failed += failed;
        account->at_band_width += at_band_width ? frames : 0;
    }
    setWtblField(entry, 16, 0, 16, wtblField(entry, 16, 0, 16) + frames);
    setWtblField(entry, 16, 16, 16, wtblField(entry, 16, 16, 16) + failed);
}

u32 MacTables::rateWidthOfBand(u32 band) const
{
    const u8 width = chip.state.bands[band].bandwidth;
    return width < 4 ? width : width == 6 ? 3 : 0;
}

u32 MacTables::stationRateWord(u32 entry)
{
    // VHT MCS 9 exists at 20 MHz only with this number of streams
    constexpr u32 vht = 4, best_mcs = 9, streams_with_mcs_9 = 3;
    const u32 own_mac = chip.state.stations[entry].own_mac;
    const u32 band = own_mac < chip.state.own_macs.size() ? chip.state.own_macs[own_mac].band : 0;
    const u32 width = std::min(wtblField(entry, 5, 12, 2), rateWidthOfBand(band));
    u32 code = wtblField(entry, 6, 0, 12);
    if (!width && (code & 0x3F) == best_mcs && (code >> 6 & 7) == vht && (code >> 9 & 3) + 1 != streams_with_mcs_9)
        code--;
    return width | code << 16 | wtblField(entry, 5, 14, 1) << 29 | wtblField(entry, 5, 8, 1) << 30;
}

void MacTables::resetPacketNumber(u32 entry)
{
    wtbl(entry, 9) = 0;
    setWtblField(entry, 10, 0, 16, 0);
}

u64 MacTables::advancePacketNumber(u32 entry)
{
    if (!++wtbl(entry, 9))
        setWtblField(entry, 10, 0, 16, wtblField(entry, 10, 0, 16) + 1);
    return wtbl(entry, 9) | u64(wtblField(entry, 10, 0, 16)) << 32;
}

void MacTables::addToMibCounter(u32 band, u32 offset, u32 amount)
{
    chip.word(MIB + MIB_SIZE * (band & 1) + offset) += amount;
}

void MacTables::countPreambleAndFrame(u32 band)
{
    chip.word(PREAMBLES + PHY_SIZE * (band & 1))++;
    chip.word(FRAMES + PHY_SIZE * (band & 1))++;
}

void MacTables::addAirtime(u32 entry, u32 tid, bool by_us, u32 us)
{
    constexpr u8 category[] = {1, 0, 0, 1, 2, 2, 3, 3}; // counter of each TID: BK 0, BE 1, VI 2, VO 3
    wtbl(entry, 19 + 2 * category[tid & 7] + !by_us) += us;
}

bool MacTables::isTxGateOpen(u32 band, u32 queue) const
{
    if (!(chip.peek(BAND_GATES + 4 * (band & 1)) & 0x0F000F0F))
        return false;
    return queue >= 16 || chip.peek(SET_GATES + 4 * (queue / 4)) >> 8 * (queue % 4) & 0xF;
}

u64 MacTables::tsf() const { return chip.now(); }

void MacTables::raisePreBeaconInterrupt()
{
    chip.word(PRE_BEACON_STATUS) |= PRE_BEACON;
    if (chip.word(PRE_BEACON_ENABLE) & PRE_BEACON)
        chip.raiseInterruptSources(1u << 27);
}

} // namespace chip
