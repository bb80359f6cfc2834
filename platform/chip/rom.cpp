#include "platform/chip/rom.h"

#include "platform/chip/firmware.h"
#include "platform/chip/images.h"

namespace chip {

namespace {

constexpr u32 kSync = 0x1134; // register from which the host reads which code is running
constexpr u32 kRomReady = 1, kN9Runs = 3, kBothRun = 7;
constexpr u32 kPatchAddress = 0x80000;
constexpr u32 kInvalid = 1, kWrongCrc = 2; // status of a refused command

} // namespace

void Rom::reset()
{
    sections.clear();
    semaphore_taken = patched = n9_runs = cr4_runs = false;
    const bool powered = fw.chip.peek(0x1008) != 0; // without power, the registers with the chip's identity read 0
    fw.chip.poke(kSync, powered ? kRomReady : 0);
}

Block Rom::status(u32 value) const { return unsetBytes(4).byte(0, value); }

Block Rom::refuse(u32 value, const std::string &why) const
{
    fw.recordRefusal("ROM: " + why);
    return status(value);
}

u8 Rom::chipRevision() const { return u8(fw.chip.peek(0x1004)); }

void Rom::storeImagePiece(View piece)
{
    if (sections.empty() || sections.back().data.size() + piece.size() > sections.back().length)
        return fw.recordRefusal(formatText("ROM: %zu bytes of an image that nobody announced", piece.size()));
    sections.back().data.append(piece);
}

std::optional<Block> Rom::runRomCommand(const Command &command)
{
    struct Row {
        u8 cid;
        std::size_t length;
    };
    constexpr Row kRows[] = {{0x01, 12}, {0x02, 8}, {0x03, 12}, {0x05, 12}, {0x07, 0}, {0x10, 4}, {0xEF, 0}};
    for (const Row &row : kRows) {
        if (row.cid == command.cid && row.length != command.payload.size())
            return refuse(kInvalid, formatText("command %02x with %zu bytes", command.cid, command.payload.size()));
    }

    switch (command.cid) {
    case 0x01:
        return startDownload(command, false);
    case 0x02:
        return startProcessor(command);
    case 0x03:
        return accessMemoryWord(command);
    case 0x05:
        return startDownload(command, true);
    case 0x07:
        return finishPatch();
    case 0x10:
        return handlePatchSemaphore(command.word(0) == 1);
    case 0x20: // loopback test of the host interface, or a channel request without a response
        return status(0);
    case 0xEF:
        // The ROM code restarts after the response was sent.
        fw.scheduleAction(2000, [this] { fw.reset(); });
        return status(0);
    default:
        return std::nullopt;
    }
}

// Takes or returns the semaphore that the host needs to load the ROM patch. Status 0: the semaphore is taken already,
// 1: the patch is loaded already, 2: the host must load the patch, 3: the semaphore was returned.
Block Rom::handlePatchSemaphore(bool get)
{
    if (!get) {
        semaphore_taken = false;
        return status(3);
    }
    if (patched)
        return status(1);
    if (semaphore_taken)
        return status(0);
    semaphore_taken = true;
    return status(2);
}

Block Rom::startDownload(const Command &command, bool patch)
{
    const Section section{command.word(0), command.word(4), command.word(8), {}};
    const u32 protection = section.isForCr4() ? n9_protection : (section.mode & 1) << 3;

    if (patch != (section.address == kPatchAddress))
        return refuse(kInvalid, formatText("command %02x for address %08x", command.cid, section.address));
    if (!sections.empty() && !sections.back().whole())
        return refuse(kInvalid, formatText("a new section, %zu of %u bytes of the last one came",
                                           sections.back().data.size(), sections.back().length));
    if (patch && (!semaphore_taken || section.mode != 0x80000000))
        return refuse(kInvalid, formatText("a patch with mode %08x, semaphore %d", section.mode, semaphore_taken));
    if (!patch && ((section.mode & ~0x17u) != (0x80000000 | protection)))
        return refuse(kInvalid, formatText("a section with mode %08x", section.mode));
    if (section.isForCr4() ? cr4_runs : n9_runs)
        return refuse(kInvalid, formatText("a section at %08x for a processor that runs", section.address));

    sections.push_back(section);
    return status(0);
}

Block Rom::finishPatch()
{
    if (sections.empty() || sections.back().address != kPatchAddress)
        return refuse(kInvalid, "the end of a patch that never began");
    const Section patch = std::move(sections.back());
    sections.pop_back();
    if (!patch.whole())
        return refuse(kInvalid, formatText("%zu of %u bytes of the patch came", patch.data.size(), patch.length));
    if (!hasValidCrc(patch.data))
        return refuse(kWrongCrc, "the patch is damaged");
    if (!isForRevision(patch.data, chipRevision()))
        return refuse(kInvalid, formatText("a patch for revision %02x", patch.data[0]));
    patched = true;
    return status(0);
}

// Starts a processor. Option 1 starts the N9, whose firmware consists of two downloaded sections. Option 4 starts the
// CR4, whose firmware is a single section.
Block Rom::startProcessor(const Command &command)
{
    const u32 option = command.word(0), address = command.word(4);
    const bool cr4 = option == 4;
    if (option != 1 && option != 4)
        return refuse(kInvalid, formatText("a start with option %u", option));
    if (cr4 ? !n9_runs || cr4_runs : n9_runs)
        return refuse(kInvalid, formatText("a start with option %u while sync is %u", option, fw.chip.peek(kSync)));

    std::size_t ready = 0;
    // the N9 begins in its first section, which contains the instructions
    const u32 entry = cr4 || sections.empty() ? 0 : sections.front().address;
    for (const Section &section : sections) {
        if (section.isForCr4() != cr4 || !section.whole())
            return refuse(kInvalid, formatText("a start with %zu of %u bytes at %08x", section.data.size(),
                                               section.length, section.address));
        if (!hasValidCrc(section.data))
            return refuse(kWrongCrc, formatText("the section at %08x is damaged", section.address));
        if (!cr4 && !isForRevision(section.data, chipRevision()))
            return refuse(kInvalid, formatText("a section for revision %02x", section.data[0]));
        ready++;
    }
    if (ready != (cr4 ? 1 : 2) || address != entry)
        return refuse(kInvalid, formatText("a start at %08x with %zu sections", address, ready));

    if (!cr4)
        n9_protection = sections.front().mode & 8;
    sections.clear();
    n9_runs = true;
    fw.scheduleAction(cr4 ? 3000 : 300, [this, cr4] {
        cr4_runs = cr4;
        fw.chip.poke(kSync, cr4 ? kBothRun : kN9Runs);
    });
    return status(0);
}

// Reads or writes a word at an address of the chip's processors.
Block Rom::accessMemoryWord(const Command &command) const
{
    const u32 address = command.word(4);
    if (command.byte(0) == 1)
        fw.chip.pokeAt(address, command.word(8));
    return unsetBytes(8).word(4, fw.chip.peekAt(address));
}

} // namespace chip
