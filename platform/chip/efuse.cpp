#include "platform/chip/efuse.h"

#include <algorithm>

namespace chip {
namespace {

constexpr u32 STATUS = 0x81070000, CONTROL = 0x81070008, DATA = 0x81070030;
constexpr u32 START = 1u << 30, VALID = 1u << 29, NO_BLOCK = 0x3F;
constexpr u32 MAP = 0x3C0, BLOCKS = 60;
constexpr u8 USED = 0x80; // highest bit of a used map entry. The other bits are the number of the logical block

constexpr u32 SERIAL = 0x0004;
constexpr u32 OTHER = 0, WRITE = 1, READ = 2; // operations of the serial EEPROM
constexpr u32 DISABLE = 0, ENABLE = 3;        // kinds of the operation OTHER, in the first two bits of the address
constexpr u32 WRITE_US = 3000;
constexpr u32 CLOCK = 1, SELECT = 2, TO_DEVICE = 4, FROM_DEVICE = 8, WIDE = 0x30;

} // namespace

Efuse::Efuse(Chip &c, const Options &options) : chip(c)
{
    serial.fill(0xFFFF);
    if (!options.efuse_blank) {
        const std::vector<u8> image = buildDefaultEfuseImage(options.card);
        for (u32 address = 0; address < image.size(); address += 16) {
            Block block;
            std::copy_n(&image[address], 16, block.begin());
            if (std::any_of(block.begin(), block.end(), [](u8 b) { return b; }))
                write(address, block);
        }
    }

    chip.pokeAt(STATUS, 0);
    chip.onWriteAt(CONTROL, [this](u32, u32 written) {
        if (written & START)
            chip.scheduleAction(2, [this] { runControllerRead(); });
        return written;
    });
    chip.poke(SERIAL, 0x10);
    chip.onRead(SERIAL, [this](u32 stored) { return readEepromRegister(stored); });
    chip.onWrite(SERIAL, [this](u32 stored, u32 written) { return writeEepromRegister(stored, written); });
}

std::vector<u8> Efuse::buildDefaultEfuseImage(int card)
{
    std::vector<u8> image(0x400);
    image[0] = 0x90, image[1] = 0x52;
    const u8 address[6] = {0x00, 0x51, 0x4C, 0x52, 0x90, u8(0x10 * (card + 1))};
    std::copy_n(address, 6, &image[4]);
    image[0x34] = 0x44; // four transmit and four receive paths
    return image;
}

u32 Efuse::findPhysicalBlock(u32 address) const
{
    const auto map = memory.begin() + MAP;
    const auto found = std::find(map, map + BLOCKS, u8(USED | address >> 4));
    return address < 0x400 && found != map + BLOCKS ? u32(found - map) : NO_BLOCK;
}

bool Efuse::read(u32 address, Block &block) const
{
    const u32 place = findPhysicalBlock(address);
    if (place == NO_BLOCK)
        return false;
    std::copy_n(&memory[16 * place], 16, block.begin());
    return true;
}

bool Efuse::write(u32 address, const Block &block)
{
    u32 place = findPhysicalBlock(address);
    if (place == NO_BLOCK) {
        const auto map = memory.begin() + MAP;
        place = u32(std::find(map, map + BLOCKS, u8(0)) - map);
        if (place == BLOCKS || address >= 0x400)
            return false;
        map[place] = u8(USED | address >> 4);
    }
    for (u32 i = 0; i < 16; i++)
        memory[16 * place + i] |= block[i];
    return true;
}

u32 Efuse::countFreeBlocks() const { return u32(std::count(&memory[MAP], &memory[MAP] + BLOCKS, u8(0))); }

// Runs the read command of the eFuse controller. Mode 0 reads by logical address, mode 1 by the number of the physical
// block.
void Efuse::runControllerRead()
{
    const u32 control = chip.peekAt(CONTROL) & ~(START | VALID | 0x3F), address = control >> 16 & 0x3F0;
    const u32 mode = control >> 6 & 3;
    const u32 place = mode == 1 ? address >> 4 : findPhysicalBlock(address);
    const bool valid = mode <= 1 && (mode == 1 || place != NO_BLOCK);
    for (u32 i = 0; i < 16; i += 4) {
        const u8 *p = &memory[16 * place + i];
        chip.pokeAt(DATA + i, valid ? p[0] | p[1] << 8 | p[2] << 16 | u32(p[3]) << 24 : 0);
    }
    chip.pokeAt(CONTROL, control | (valid ? VALID : 0) | (place & 0x3F));
}

// --- serial EEPROM: start bit, two bits for the operation, address, data; the most significant bit is first

u32 Efuse::readEepromRegister(u32 stored) const { return line ? stored | FROM_DEVICE : stored & ~FROM_DEVICE; }

u32 Efuse::writeEepromRegister(u32 stored, u32 written)
{
    if (stored & SELECT && !(written & SELECT))
        finishEepromCommand();
    else if (written & SELECT && written & CLOCK && !(stored & CLOCK))
        clockEepromBit(written & TO_DEVICE);
    return (written & ~WIDE) | (stored & WIDE);
}

void Efuse::clockEepromBit(bool bit)
{
    if (!started) {
        started = bit;
        return;
    }
    const u32 width = chip.peek(SERIAL) & WIDE ? 8 : 6, whole = 2 + width, number = bits++;
    if (number < whole) {
        command = command << 1 | u32(bit);
        if (number + 1 == whole && command >> width == READ)
            line = false; // the EEPROM sends a 0 before the data
        return;
    }
    const u32 given = number - whole, address = (command + given / 16) & ((1u << width) - 1);
    if (command >> width == READ)
        line = serial[address] >> (15 - given % 16) & 1;
    else if (given < 16)
        data = u16(data << 1 | u32(bit));
}

void Efuse::finishEepromCommand()
{
    const u32 width = chip.peek(SERIAL) & WIDE ? 8 : 6, whole = 2 + width;
    const u32 operation = command >> width, address = command & ((1u << width) - 1), further = address >> (width - 2);
    if (bits >= whole && operation == OTHER && (further == ENABLE || further == DISABLE))
        writable = further == ENABLE;
    if (bits == whole + 16 && operation == WRITE && writable)
        chip.scheduleAction(WRITE_US, [this, address, word = data] { serial[address] = word; });
    command = bits = data = 0;
    started = false;
    line = true;
}

} // namespace chip
