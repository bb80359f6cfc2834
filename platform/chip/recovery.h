// Recovery from an error inside the chip, step by step with the host. Started by a test.
#pragma once

#include "platform/chip/chip.h"

namespace chip {

class Recovery {
  public:
    explicit Recovery(Chip &);

    enum Event : u32 { None = 0, Stop = 0x04, Reinit = 0x08, Done = 0x10, Resume = 0x20 };

    void start();
    void reset(); // the processors began anew: nothing goes on
    bool running() const { return event != None; }
    Event last() const { return event; } // told to the host, and not answered yet

    Event silent_after = None; // a recovery that the chip never finishes

  private:
    void notifyHost(Event);
    u32 handleHostAnswer(u32 answer);

    Chip &chip;
    Event event = None;
};

} // namespace chip
