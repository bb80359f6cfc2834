// The code that runs when no firmware does: it takes a patch and the images of both processors.
#pragma once

#include "platform/chip/framing.h"

#include <optional>

namespace chip {

class Firmware;

class Rom {
  public:
    explicit Rom(Firmware &firmware) : fw(firmware) {}

    void reset();
    bool running() const { return cr4_runs; } // the firmware takes over

    void storeImagePiece(View piece);                    // of the section that was announced last
    std::optional<Block> runRomCommand(const Command &); // payload of the answer; none: not a command of the ROM code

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
    u32 n9_protection = 0; // bit 3 of its sections' mode, which the CR4's repeats
};

} // namespace chip
