// Simulates the recovery from an error inside the chip. A test starts the recovery. The chip sends an event for each
// step, and waits for the host's answer before the next step.
#pragma once

#include "platform/chip/chip.h"

namespace chip {

class Recovery {
  public:
    explicit Recovery(Chip &);

    enum Event : u32 { None = 0, Stop = 0x04, Reinit = 0x08, Done = 0x10, Resume = 0x20 };

    void start();
    void reset(); // ends the recovery, because the processors have restarted
    bool running() const { return event != None; }
    Event last() const { return event; } // the event that was sent last, or None if no recovery is running

    // the chip sends nothing more after the host's answer to this event. None: the recovery runs to its end
    Event silent_after = None;

  private:
    void notifyHost(Event);
    u32 handleHostAnswer(u32 answer);

    Chip &chip;
    Event event = None;
    u32 number = 0; // number of the current recovery. Delayed steps with an older number are ignored
};

} // namespace chip
