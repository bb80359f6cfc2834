// Firmware commands that access registers, memory and the eFuse.
#include "platform/chip/efuse.h"
#include "platform/chip/operations.h"

#include <algorithm>
#include <string_view>

namespace chip {

namespace {

Reply accessEfuseBlock(Firmware &fw, const Command &command)
{
    const u32 address = command.word(0);
    if (address % 16 || address >= 0x400)
        return refuseCommand(fw, command, formatText("block %x", address));
    Efuse::Block data;
    std::copy_n(command.payload.begin() + 8, data.size(), data.begin());
    const bool valid = command.sets() ? fw.chip.efuse->write(address, data) : fw.chip.efuse->read(address, data);
    if (!valid)
        data.fill(0xFF); // the eFuse has no such block, or no space for it, so the data has no meaning
    return own(unsetBytes(24).word(0, address).word(4, valid).overwriteBytes(8, data));
}

Reply countFreeBlocks(Firmware &fw, const Command &)
{
    return own(unsetBytes(8).word(4, fw.chip.efuse->countFreeBlocks()));
}

// Reads or writes an RF register. An RF register has no address: the command selects the register by RF path and
// offset.
Reply accessRfRegister(Firmware &fw, const Command &command)
{
    u32 &value = fw.asked.rf_registers[{command.word(0), command.word(4)}];
    if (command.sets())
        value = command.word(8);
    return own(Block(command.payload).word(8, value));
}

// Reads or writes a list of registers. Each entry has three words: kind, address and value. kind: 0 for a register of
// the MAC, 1 | RF path << 8 for an RF register.
Reply accessRegisters(Firmware &fw, const Command &command)
{
    Block answer = unsetBytes(20);
    for (std::size_t at = 0; at < command.payload.size(); at += 12) {
        const u32 kind = command.word(at), address = command.word(at + 4);
        if ((kind & 0xFF) > 1)
            return refuseCommand(fw, command, formatText("register kind %x", kind));
        u32 value = command.word(at + 8);
        if (kind & 1) {
            u32 &stored = fw.asked.rf_registers[{kind >> 8, address}];
            value = command.sets() ? stored = value : stored;
        } else if (command.sets()) {
            fw.chip.pokeAt(address, value);
        } else {
            value = fw.chip.readAsProcessor(address);
        }
        answer.append(Block(12).word(0, kind).word(4, address).word(8, value));
    }
    return own(command.sets() ? unsetBytes(32).word(20, 0) : answer); // the word at offset 20 is the status; 0: success
}

Reply dumpMemory(Firmware &fw, const Command &command)
{
    Block answer = unsetBytes(68).word(0, command.word(0));
    for (u32 i = 0; i < 64; i += 4)
        answer.word(4 + i, fw.chip.peekAt(command.word(0) + i));
    return own(answer);
}

Reply readVersions(Firmware &, const Command &)
{
    constexpr std::string_view kText = "20250314120000a\0001.0.0.0\0\0\0\0";
    return own(unsetBytes(28).overwriteBytes(0, std::span(reinterpret_cast<const u8 *>(kText.data()), 28)));
}

// Selects where the firmware gets its calibration and power tables from: the eFuse, or the data in this command. The
// model only stores the data.
Reply setEfuseBufferMode(Firmware &fw, const Command &command)
{
    const u16 length = command.half(2);
    if (command.byte(0) > 1 || length > 908 || (command.byte(0) == 1) != (length != 0))
        return refuseCommand(fw, command, formatText("source %u with %u bytes", command.byte(0), length));
    const Block tables(command.payload.from(4, length));
    if (length && std::count(tables.begin(), tables.end(), 0) == length)
        return refuseCommand(fw, command, "tables of zeros");
    fw.asked.tables = tables;
    return {};
}

Reply accessRegister(Firmware &fw, const Command &command)
{
    const u32 address = command.word(0);
    if (command.sets())
        fw.chip.pokeAt(address, command.word(4));
    return own(unsetBytes(8).word(0, address).word(4, fw.chip.peekAt(address)));
}

constexpr Operation kRows[] = {
    {.ext = 0x01, .length = {24}, .run = accessEfuseBlock},
    {.ext = 0x02, .length = {12}, .run = accessRfRegister},
    {.ext = 0x09, .length = {0}, .run = readVersions},
    {.ext = 0x0E, .length = {12, 12 * 300, 12}, .run = accessRegisters},
    {.ext = 0x21, .length = {912}, .run = setEfuseBufferMode},
    {.ext = 0x4F, .length = {4}, .run = countFreeBlocks},
    {.ext = 0x57, .length = {68}, .run = dumpMemory},
    {.ext = 0, .length = {8}, .run = accessRegister, .cid = 0xC2},
};

} // namespace

constinit const std::span<const Operation> kRegisters = kRows;

} // namespace chip
