// What a card remembers without power: the chip's one-time-programmable memory behind its controller, and a
// serial EEPROM on the board.
#pragma once

#include "platform/chip/chip.h"

namespace chip {

class Efuse {
  public:
    Efuse(Chip &, const Options &);

    using Block = std::array<u8, 16>;

    // By logical address (a multiple of 16). False where no block holds it, or none is free.
    bool read(u32 address, Block &) const;
    bool write(u32 address, const Block &); // a written bit stays written
    u32 countFreeBlocks() const;

    // The image that a new card of this number holds.
    static std::vector<u8> buildDefaultEfuseImage(int card);

    std::array<u16, 256> serial; // words; blank ones read all ones

  private:
    u32 findPhysicalBlock(u32 address) const; // physical block, 0x3F none
    void runControllerRead();
    u32 readEepromRegister(u32 stored) const;
    u32 writeEepromRegister(u32 stored, u32 written);
    void clockEepromBit(bool bit);
    void finishEepromCommand();

    Chip &chip;
    std::array<u8, 0x400> memory{}; // 60 blocks, then a map that tells which address each one holds

    // The serial device between its clocks.
    u32 command = 0, bits = 0; // operation and address; how many bits came since the start bit
    u16 data = 0;
    bool started = false, writable = false;
    bool line = true; // from the device
};

} // namespace chip
