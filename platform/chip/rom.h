// ROM code of the chip. It runs until the firmware is started, and loads the ROM patch and the images of both
// processors.
#pragma once

#include "platform/chip/framing.h"

#include <optional>

namespace chip {

class Firmware;

class Rom {
  public:
    explicit Rom(Firmware &firmware) : fw(firmware) {}

    void reset();
    bool running() const { return cr4_runs; } // true: the firmware runs instead of the ROM code

    void storeImagePiece(View piece); // appends data to the section that the host has announced last
    // returns the payload of the response, or nullopt if the ROM code has no such command
    std::optional<Block> runRomCommand(const Command &);

  private:
    struct Section {
        u32 address, length, mode;
        Block data;
        bool isForCr4() const { return mode & 0x10; }
        bool whole() const { return data.size() == length; }
    };

    u8 chipRevision() const;
    Block status(u32 value) const;
    Block refuse(u32 status, const std::string &why) const;
    Block handlePatchSemaphore(bool get);
    Block startDownload(const Command &, bool patch);
    Block finishPatch();
    Block startProcessor(const Command &);
    Block accessMemoryWord(const Command &) const;

    Firmware &fw;
    std::vector<Section> sections;
    bool semaphore_taken = false, patched = false;
    bool n9_runs = false, cr4_runs = false;
    // 8 if the firmware of the processor N9 is protected, else 0. This is bit 3 of Section::mode. The firmware of the
    // processor CR4 must have the same bit
    u32 n9_protection = 0;
};

} // namespace chip
