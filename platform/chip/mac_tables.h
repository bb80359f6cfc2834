// The MAC's tables as both sides of the chip see them: the table of stations (WTBL) with its indirect
// access, counters that clear, the transmit gates and the clock.
#pragma once

#include "platform/chip/chip.h"

namespace chip {

constexpr u32 WTBL_ENTRIES = 128;
constexpr u32 WTBL_WORDS = 64;

struct MacTables {
    explicit MacTables(Chip &);

    // Plain words, those that the host reads at 0x30000 + 256 * entry. An entry above 127 is entry 127.
    u32 &wtbl(u32 entry, u32 word);
    u32 wtblField(u32 entry, u32 word, u32 lowest_bit, u32 bits);
    void setWtblField(u32 entry, u32 word, u32 lowest_bit, u32 bits, u32 value);
    void resetWtblEntry(u32 entry); // all its words
    void setWtblAddress(u32 entry, const Address &);
    Address readWtblAddress(u32 entry);

    // What a living station changes in its entry.
    void storeRssi(u32 entry, const std::array<s8, 4> &dbm);
    void setStationQueuesPaused(u32 entry, bool now); // the queues of who sleeps stand still
    u16 advanceSequenceNumber(u32 entry, u32 tid);    // the one to send now; counts on
    void countTxFrames(u32 entry, u32 frames, u32 failed, bool at_band_width = true);
    void addAirtime(u32 entry, u32 tid, bool by_us, u32 us);
    struct TxCount {
        u32 frames, failed, at_band_width;
    };
    std::array<TxCount, WTBL_ENTRIES> tx_counts{}; // since the host asked about that station; 0: all of them together
    TxCount readAndClearTxCount(u32 entry);        // what it was
    // The rate at which frames for a station leave, as word 6 of a descriptor has it: the first one of its entry, no
    // wider than its band is now.
    u32 stationRateWord(u32 entry);
    u32 rateWidthOfBand(u32 band) const; // as rates count it: 80 + 80 MHz are 160
    u64 advancePacketNumber(u32 entry);  // the one to use now
    void resetPacketNumber(u32 entry);   // under a new key
    bool dozes(u32 entry) { return wtblField(entry, 3, 30, 1); }
    void setDozes(u32 entry, bool dozes) { setWtblField(entry, 3, 30, 1, dozes); }

    // Counters of a band: by offset in its block (0x24800, 0x24A00), cleared by reading.
    void addToMibCounter(u32 band, u32 offset, u32 amount);
    void countPreambleAndFrame(u32 band); // a preamble, and the frame behind it

    // A closed gate holds its queues' frames. Queue: 4 * set + access category; others are never held.
    bool isTxGateOpen(u32 band, u32 queue) const;

    u64 tsf() const; // µs, of both bands

    void raisePreBeaconInterrupt(); // the second-level interrupt some time before a beacon

  private:
    Chip &chip;
};

} // namespace chip
