// Frames: down from the host with their tokens, and up from the air.
#pragma once

#include "platform/chip/chip.h"

namespace chip {

class DataPath {
  public:
    explicit DataPath(Chip &);
    ~DataPath();

    // First buffer of a slot of TX ring 0 or 1, with what the descriptor's segments brought.
    void fromHost(Down ring, std::span<const u8> packet);
    void reset();

  private:
    struct Inside;
    std::unique_ptr<Inside> in;
};

} // namespace chip
