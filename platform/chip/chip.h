// Model of the QL5290 chip as the host sees it: a PCI card with a register window, an interrupt line, a DMA engine and
// two processors. The model has its own definitions of all formats and includes nothing of the driver.
//
// A register access takes effect at once: the value is stored, a written 1 clears a bit, or a remap window moves. The
// chip accesses the host's memory and runs commands only later, from the event queue.
//
// When a test fails, Chip::violations contains the hardware rules that the driver broke, and Firmware::refusals the
// commands that the firmware refused.
#pragma once

#include "platform/chip/state.h"
#include "platform/kernel/pci.h"

#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

namespace air {
class Medium;
}

namespace chip {

// DMA rings that the host fills with frames, commands and firmware images
enum class Down : u8 { Tx0, Tx1, Command, Download };
enum class Up : u8 { Rx0, Rx1 }; // DMA rings that the chip fills with frames, reports and events

struct Options {
    int card = 0;             // 0 to 2: selects the MAC address in the default eFuse image
    bool powered = true;      // false: the registers with the chip's identity read 0
    bool efuse_blank = false; // true: the eFuse contains no image
};

// The destructor of Chip calls this function for each entry that a test has left in Chip::violations. The test program
// replaces the function, so that such a test fails.
inline void (*report_unread_violation)(const std::string &) = [](const std::string &) {};

class Firmware;   // firmware.h: firmware download, commands and events
class DataPath;   // data_path.h: transmitted and received frames, and their tokens
class HostDma;    // host_dma.h: the DMA rings
struct MacTables; // mac_tables.h: station table, counters, transmit gates and TSF timer
class Efuse;      // efuse.h: the eFuse, and the serial EEPROM on the board
class Recovery;   // recovery.h: error recovery, which a test starts
class Antenna;    // antenna.h: connects the chip to the simulated medium

// Faults and unusual behaviour of the chip, which a test switches on.
struct Settings {
    bool refuses_ownership = false; // true: the firmware keeps the ownership of the chip until the watchdog resets it
    bool silent_ownership = false;  // true: the firmware returns the ownership without an interrupt
    // true: register 0x23430 stays busy (bit 31), and station table commands in this register are lost
    bool wtbl_busy = false;
    // true: the N9's heartbeat counter stands still, and its debug probe does not answer. Firmware commands still work
    bool n9_dead = false;
    bool cr4_dead = false;
    bool tx_stalled = false; // true: the DMA for TX stands still. The DMA probe (0x4244) and the busy bit report this
    bool rx_stalled = false;
    bool rx_pse_idle = true;
    bool pse_reset_fails = false;
    u32 pse_status = 0; // value of the PSE status register, 0x800C006C
    // µs by which each response to a command is delayed. Interrupts of the rings are delayed by an eighth of this time
    u32 extra_delay_us = 0;
    // true: a violation of a hardware rule ends the process, unless it is reported as not fatal
    bool violations_are_fatal = true;
};

class Chip final : public kern::Card {
  public:
    explicit Chip(Options = {});
    ~Chip() override;

    // --- functions that the PCI slot calls ---------------------------------------------------------------
    void plugged(kern::Bus &) override;
    u32 config(u32 offset) const override;
    u32 barSize() const override;
    u32 read(u32 offset) override;
    void write(u32 offset, u32 value) override;

    // --- for the other classes of the chip model, and for tests ------------------------------------------
    // These functions read and write words without side effects. peek() and poke() use the offset of a register, which
    // is below 0x40000. peekAt() and pokeAt() use an address of the chip's processors.
    u32 peek(u32 offset) const;
    void poke(u32 offset, u32 value);
    u32 peekAt(u32 chip_address) const;
    void pokeAt(u32 chip_address, u32 value);
    u32 &word(u32 offset); // returns the stored value of a register below 0x40000
    // reads a word as the chip's processors do. Counters are cleared, as when the host reads them
    u32 readAsProcessor(u32 chip_address);

    // Install handlers for registers with side effects. A read returns what the read handler returns. A write stores
    // what the write handler returns.
    void onRead(u32 offset, std::function<u32(u32 stored)>);
    void onWrite(u32 offset, std::function<u32(u32 stored, u32 written)>);
    void setClearOnRead(u32 offset); // makes the register a counter that a read clears
    // Install read and write handlers for the word at an address of the chip's processors. The host reaches some of
    // these words only through the remap windows.
    void onReadAt(u32 chip_address, std::function<u32(u32 stored)>);
    void onWriteAt(u32 chip_address, std::function<u32(u32 stored, u32 written)>);

    // sets bits of the interrupt source register. Only sources with a 1 in the mask register raise an interrupt
    void raiseInterruptSources(u32 sources);

    // Writes one buffer to the host. Buffers of a ring arrive in order. If the buffer can't be written now, an event or
    // a report (must_arrive) waits. A received frame is dropped and counted.
    void sendToHost(Up ring, std::span<const u8> buffer, bool must_arrive);
    bool readHostMemory(u32 bus_address, std::span<u8>);

    // Runs the function after "us" microseconds, unless the card is removed or reset by its watchdog before.
    void scheduleAction(u64 us, std::function<void()>);
    u64 now() const; // µs

    // Connects the chip to the simulated medium until the chip is destroyed. Frames that the chip sends go to the
    // medium, and frames on the chip's channels arrive from there.
    void attachToMedium(air::Medium &);

    // Resets the chip as the watchdog of the N9 processor does: the ROM code runs again, and the firmware owns the
    // chip.
    void resetByWatchdog();

    // Records that the driver broke a rule of the hardware. If both "fatal" and Settings::violations_are_fatal are
    // true, ends the process.
    void reportViolation(const std::string &why, bool fatal = true);
    // hardware rules that the driver broke. Entries that are left at the end make a test fail, so a test that expects
    // violations clears the list
    std::vector<std::string> violations;

    State state{};
    std::unique_ptr<Firmware> firmware;
    std::unique_ptr<DataPath> data;
    std::unique_ptr<HostDma> dma;
    std::unique_ptr<MacTables> mac;
    std::unique_ptr<Efuse> efuse;
    std::unique_ptr<Recovery> recovery;
    std::unique_ptr<Antenna> antenna; // null: the chip is not connected to a medium
    Settings settings;

    // --- removal of the card, and register accesses --------------------------------------------------------
    void vanish();                          // removes the card: from now on, every register reads as all ones
    void vanishAfterAccesses(u64 accesses); // removes the card at the n-th register access from now on
    void runAfterAccesses(u64 accesses, std::function<void()> happens);
    bool gone() const;
    u64 accesses() const;
    // true: a register access is in progress. The chip must not write to the host before the access has ended
    bool isInRegisterAccess() const;

  private:
    void scheduleOwnershipReturn(); // returns the ownership of the chip to the host after a short time

    struct Impl;
    std::unique_ptr<Impl> in;
};

} // namespace chip
