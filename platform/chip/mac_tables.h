// Tables of the MAC that both the host and the chip's processors use: the station table (WTBL) with its indirect
// access, counters that a read clears, the transmit gates and the TSF timer.
#pragma once

#include "platform/chip/chip.h"

namespace chip {

constexpr u32 WTBL_ENTRIES = 128;
constexpr u32 WTBL_WORDS = 64;

struct MacTables {
    explicit MacTables(Chip &);

    // Words of the station table, which the host reads at 0x30000 + 256 * entry. Numbers above 127 stand for entry 127.
    u32 &wtbl(u32 entry, u32 word);
    u32 wtblField(u32 entry, u32 word, u32 lowest_bit, u32 bits);
    void setWtblField(u32 entry, u32 word, u32 lowest_bit, u32 bits, u32 value);
    // clears all words of the entry and its counters. Entry 0 keeps its counters: they are the sum of all stations
    void resetWtblEntry(u32 entry);
    void setWtblAddress(u32 entry, const Address &);
    Address address(u32 entry);

    // Values of a station that the chip updates when it receives or transmits frames.
    void storeRssi(u32 entry, const std::array<s8, 4> &dbm);
    // Sets or clears the station's bit in the registers from 0x8360 on. A set bit tells the host that the chip holds
    // back the station's queues, because the station is in power save.
    void setStationQueuesPaused(u32 entry, bool now);
    u16 advanceSequenceNumber(u32 entry, u32 tid); // returns the sequence number for the next frame, and increments it
    void countTxFrames(u32 entry, u32 frames, u32 failed, bool at_band_width = true);
    void addAirtime(u32 entry, u32 tid, bool by_us, u32 us);
    struct TxCount {
        u32 frames, failed, at_band_width;
    };
    // Numbers of transmitted frames since the host last read them. Entry 0 has the sum of all stations.
    std::array<TxCount, WTBL_ENTRIES> tx_counts{};
    TxCount readAndClearTxCount(u32 entry); // clears the numbers of an entry, and returns their previous values
    // Returns the transmit rate for a station in the format of word 6 of a TX descriptor: the first rate in the
    // station's entry, with at most the band's current width.
    u32 stationRateWord(u32 entry);
    u32 rateWidthOfBand(u32 band) const; // returns 0 to 3 for 20, 40, 80 and 160 MHz. 80 + 80 MHz count as 160 MHz
    u64 advancePacketNumber(u32 entry);  // returns the packet number for the next frame
    // sets the packet number to 0. Call it when the station gets a new key, except for a WEP key
    void resetPacketNumber(u32 entry);
    bool dozes(u32 entry) { return wtblField(entry, 3, 30, 1); }
    void setDozes(u32 entry, bool dozes) { setWtblField(entry, 3, 30, 1, dozes); }

    // Counters of a band. The offset is the position in the band's register block, which begins at 0x24800 or 0x24A00.
    // If the host reads a counter, its value is cleared.
    void addToMibCounter(u32 band, u32 offset, u32 amount);
    void countPreambleAndFrame(u32 band);

    // True: frames of this queue may be transmitted. queue: 4 * WMM set + access category. Other queues have no gate of
    // their own, only that of their band.
    bool isTxGateOpen(u32 band, u32 queue) const;

    u64 tsf() const; // TSF timer in µs, the same for both bands

    // raises the pre-beacon interrupt, which has a status and an enable register of its own
    void raisePreBeaconInterrupt();

  private:
    Chip &chip;
};

} // namespace chip
