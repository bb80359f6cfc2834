// The debug probe of the N9 and the mailbox of the CR4: what a host asks when it suspects the firmware.
#pragma once

#include "platform/kernel/types.h"

namespace chip {

class Chip;

class Probe {
  public:
    explicit Probe(Chip &);

  private:
    void runProbeCommand(u32 command);
    u32 answerCr4Command(u32 command) const;

    Chip &chip;
};

} // namespace chip
