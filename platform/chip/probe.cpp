#include "platform/chip/probe.h"

#include "platform/chip/chip.h"

namespace chip {

namespace {

constexpr u32 kStatus = 0x8206C064, kCommand = 0x8206C068, kFirst = 0x8206C06C, kSecond = 0x8206C070;
constexpr u32 kTrigger = 0x81040118;
constexpr u32 kCr4Command = 0x82000208, kCr4Result = 0x8200020C, kCr4Doorbell = 0x820400C0;
constexpr u32 kIdleLoop = 0xA1C; // program counter of an N9 that has no work

// True: the command begins when the host writes the trigger register. All other commands begin as soon as they are
// written.
bool triggered(u32 command) { return command == 0x1101 || command == 0x1103 || command == 0x1109 || command == 0x1F01; }

} // namespace

Probe::Probe(Chip &its_chip) : chip(its_chip)
{
    chip.onWriteAt(kCommand, [this](u32, u32 command) {
        if (!triggered(command))
            chip.scheduleAction(20, [this, command] { runDebugProbeCommand(command); });
        return command;
    });
    chip.onWriteAt(kTrigger, [this](u32, u32 written) {
        const u32 command = chip.peekAt(kCommand);
        if (written & 1 && triggered(command))
            chip.scheduleAction(20, [this, command] { runDebugProbeCommand(command); });
        return 0;
    });
    chip.onWriteAt(kCr4Doorbell, [this](u32, u32 written) {
        if (written == 16)
            chip.scheduleAction(100, [this] { chip.pokeAt(kCr4Result, answerCr4Command(chip.peekAt(kCr4Command))); });
        return 0;
    });
}

// Runs a command of the debug probe, and increments the counter in bits 0 to 3 of the status register.
void Probe::runDebugProbeCommand(u32 command)
{
    if (chip.settings.n9_dead)
        return;
    const u32 first = chip.peekAt(kFirst), second = chip.peekAt(kSecond), word = chip.peekAt(first & ~3u);
    const u32 shift = 8 * (first & 3);
    switch (command) {
    case 0x1001:
        chip.pokeAt(kFirst, word >> shift & 0xFF);
        break;
    case 0x1002:
        chip.pokeAt(kFirst, word >> shift & 0xFFFF);
        break;
    case 0x1003:
        chip.pokeAt(kFirst, word);
        break;
    case 0x1006:
        chip.pokeAt(first & ~3u, second);
        break;
    case 0x110A: // reads a register of the processor; number 0 is the program counter
        chip.pokeAt(kFirst, first == 0 ? kIdleLoop : 0x02090000 + 4 * first);
        break;
    }
    const u32 status = chip.peekAt(kStatus);
    chip.pokeAt(kStatus, (status & ~0xFu) | ((status + 1) & 0xF));
}

u32 Probe::answerCr4Command(u32 command) const
{
    return chip.settings.cr4_dead ? 0 : command == 0xFFFFFFFF ? 1 : command;
}

} // namespace chip
