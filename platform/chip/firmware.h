// Both processors' firmware: the ROM code that loads images, and the commands and events of the running one.
#pragma once

#include "platform/chip/chip.h"

#include <string>

namespace chip {

class Firmware {
  public:
    explicit Firmware(Chip &);
    ~Firmware();

    // A whole packet from the command or the download ring, its hardware descriptor in front.
    void fromHost(Down ring, std::span<const u8> packet);
    void reset(); // the watchdog, or a restart command: ROM code again

  private:
    struct Inside;
    std::unique_ptr<Inside> in;
};

} // namespace chip
