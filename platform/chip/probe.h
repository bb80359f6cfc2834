// Debug interfaces of the chip's processors: the N9's debug probe and the CR4's mailbox. The host uses them to see what
// a processor does, even if its firmware hangs.
#pragma once

#include "platform/kernel/types.h"

namespace chip {

class Chip;

class Probe {
  public:
    explicit Probe(Chip &);

  private:
    void runDebugProbeCommand(u32 command);
    u32 answerCr4Command(u32 command) const;

    Chip &chip;
};

} // namespace chip
