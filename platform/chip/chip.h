// The QL5290 seen from its pins: a register window, an interrupt line, a DMA engine, and two processors
// behind it. It is the other side of the wire: it reads bytes by its own offsets and includes nothing of
// the driver.
//
// A register changes at once (stored, cleared by writing one, window moved). What the chip does because of
// it comes later, from the event queue, never inside the register access.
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

enum class Down : u8 { Tx0, Tx1, Command, Download }; // rings that the host fills
enum class Up : u8 { Rx0, Rx1 };                      // rings that the chip fills

struct Options {
    int card = 0;             // 0 to 2: which default address the eFuse holds
    bool powered = true;      // off: the identity reads 0
    bool efuse_blank = false; // a card whose eFuse holds no image
};

// Told of each complaint that nobody has read when its chip goes.
inline void (*unread_complaint)(const std::string &) = [](const std::string &) {};

class Firmware;   // firmware.h: commands, events, download, records
class DataPath;   // data_path.h: frames and their tokens
class HostDma;    // host_dma.h: the rings
struct MacTables; // mac_tables.h: stations, counters, gates, clock
class Efuse;      // efuse.h: one-time memory, and the serial EEPROM beside the chip
class Recovery;   // recovery.h: error recovery, started by a test
class Antenna;    // antenna.h: the way to the air and back

// What a test makes the chip do wrong, or otherwise.
struct Settings {
    bool refuses_ownership = false; // until its watchdog resets it
    bool silent_ownership = false;  // hands over without the notice
    bool wtbl_busy = false;         // bit 31 of 0x23430 stays 1, and the command is lost
    bool n9_dead = false;           // heart beats stop
    bool cr4_dead = false;
    bool tx_stalled = false; // what the DMA probe at 0x4244 and the busy bits tell
    bool rx_stalled = false;
    bool rx_pse_idle = true;
    bool pse_reset_fails = false;
    u32 pse_status = 0; // 0x800C006C
    u32 extra_delay_us =
        0; // by so much later it answers each command; each interrupt of a ring comes an eighth of that late
    bool complaints_are_fatal = true; // a rule that the driver clearly broke ends the process
};

class Chip final : public kern::Card {
  public:
    explicit Chip(Options = {});
    ~Chip() override;

    // --- the slot's side -----------------------------------------------------------------------------
    void plugged(kern::Bus &) override;
    u32 config(u32 offset) const override;
    u32 barSize() const override;
    u32 read(u32 offset) override;
    void write(u32 offset, u32 value) override;

    // --- for the chip's own parts, and for tests -----------------------------------------------------
    // Words without side effects: by offset in the window, or by the address that the processors use.
    u32 peek(u32 offset) const;
    void poke(u32 offset, u32 value);
    u32 peekAt(u32 chip_address) const;
    void pokeAt(u32 chip_address, u32 value);
    u32 &word(u32 offset);                 // a register below 0x40000
    u32 readAsProcessor(u32 chip_address); // by one of its processors: counters clear, as when the host reads them

    // Words that live. What a read handler returns is read; what a write handler returns is stored.
    void onRead(u32 offset, std::function<u32(u32 stored)>);
    void onWrite(u32 offset, std::function<u32(u32 stored, u32 written)>);
    void setClearOnRead(u32 offset); // a counter
    // The same for a word outside the window, reached through the remap windows.
    void onReadAt(u32 chip_address, std::function<u32(u32 stored)>);
    void onWriteAt(u32 chip_address, std::function<u32(u32 stored, u32 written)>);

    void raiseInterruptSources(u32 sources); // interrupt sources, also while masked

    // One buffer to the host, in order. No free slot: one that must arrive (event, report) waits, a frame is
    // dropped and counted.
    void sendToHost(Up ring, std::span<const u8> buffer, bool must_arrive);
    bool readHostMemory(u32 bus_address, std::span<u8>);

    // Something the chip does a moment later. Forgotten when the card is gone or reset by its watchdog.
    void scheduleAction(u64 us, std::function<void()>);
    u64 now() const; // µs

    // What the chip sends leaves to the air, and what it hears there comes up. Until the chip's end.
    void attachToMedium(air::Medium &);

    // The watchdog of the N9 processor: back to ROM, and the firmware owns the chip again.
    void resetByWatchdog();

    // The driver broke a rule of the hardware.
    void reportViolation(const std::string &why, bool fatal = true);
    std::vector<std::string> violations; // whoever expected them clears the list

    State state{};
    std::unique_ptr<Firmware> firmware;
    std::unique_ptr<DataPath> data;
    std::unique_ptr<HostDma> dma;
    std::unique_ptr<MacTables> mac;
    std::unique_ptr<Efuse> efuse;
    std::unique_ptr<Recovery> recovery;
    std::unique_ptr<Antenna> antenna; // none: a card in an empty world
    Settings settings;

    // --- settings of a test ----------------------------------------------------------------------------
    void vanish();                          // gone from now on: all ones everywhere
    void vanishAfterAccesses(u64 accesses); // from the n-th register access on
    void runAfterAccesses(u64 accesses, std::function<void()> happens);
    bool gone() const;
    u64 accesses() const;
    bool isInRegisterAccess() const; // a register access is being served: what it causes comes later

  private:
    void scheduleOwnershipReturn(); // the ownership, a moment later

    struct Impl;
    std::unique_ptr<Impl> in;
};

} // namespace chip
