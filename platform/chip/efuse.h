// Memory that keeps its contents without power: the chip's eFuse, which can be written once, and a serial EEPROM on the
// board.
#pragma once

#include "platform/chip/chip.h"

namespace chip {

class Efuse {
  public:
    Efuse(Chip &, const Options &);

    using Block = std::array<u8, 16>;

    // Read and write a block of 16 bytes by its logical address, a multiple of 16. False: the eFuse does not contain
    // this block, or has no free space to add it.
    bool read(u32 address, Block &) const;
    bool write(u32 address, const Block &); // bits can be set, but never cleared
    u32 countFreeBlocks() const;

    // Returns the eFuse image of a new card. card: 0 to 2, selects the MAC address.
    static std::vector<u8> buildDefaultEfuseImage(int card);

    std::array<u16, 256> serial; // words of the serial EEPROM. Blank words are 0xFFFF

  private:
    u32 findPhysicalBlock(u32 address) const; // returns 0x3F if no physical block contains this address
    void runControllerRead();
    u32 readEepromRegister(u32 stored) const;
    u32 writeEepromRegister(u32 stored, u32 written);
    void clockEepromBit(bool bit);
    void finishEepromCommand();

    Chip &chip;
    std::array<u8, 0x400> memory{}; // 60 blocks, then a map with the logical address that each block contains

    // State of the serial EEPROM between two clock pulses.
    u32 command = 0, bits = 0; // operation and address so far, and the number of bits since the start bit
    u16 data = 0;
    bool started = false, writable = false;
    bool line = true; // data line from the EEPROM to the host
};

} // namespace chip
