// The life of a card, over and over, each time with the fault at another moment.
#pragma once

#include "board/board.h"
#include "platform/chip/firmware.h"

#include <functional>

constexpr unsigned kSeconds = 50; // of the processor's time that a life may take

// One life for each moment from 1 to `last`, each in a process of its own: the driver is freshly loaded, and a report
// of the kernel's watch ends only that one. `some` of them, spread over all, unless the environment says SWEEP=whole;
// SWEEP=17 is that moment alone, for as long as it takes.
void runScenarioSweep(u64 last, u64 some, const std::function<void(u64 moment)> &scenario, unsigned seconds = kSeconds);

// What a healthy life counts, to know how many moments there are, and what is alive after its close.
struct Counts {
    u64 allocations, mappings, commands, accesses;
    kern::Ledger closed;
};
Counts countOperationsWithoutFault();
Counts countOperationsInChild(const std::function<Counts()> &scenario); // by one in a process of its own

// How the firmware treats a command that waits for an answer: not in time, wrongly, or not at all.
extern const std::vector<chip::ReplyQuirk> quirks;
void set_nth_reply_quirk(chip::Firmware &, u64 n, const chip::ReplyQuirk &); // from now on, whatever it asks for

// A card from its slot to its last close, as far as it comes. Its driver is not loaded yet.
struct CardScenario : Board {
    explicit CardScenario(bool shuffle = false, u64 seed = 1);

    bool loadDriver(); // the driver serves the card
    bool open();
    void exchangeFramesAndShowEeprom(); // a burst of frames both ways, and a command
    void close();
    void runCardLifecycle();      // all of them
    bool testBssUnlessCardGone(); // the firmware knows its address and its BSS, both sides stand on the channel, and
                                  // frames pass both ways
    bool testFrameForwarding(std::size_t frames);
    void expectOpenAndCloseWithoutFault(
        const kern::Ledger &closed);     // without a fault: the next open does, and its close leaves no more than this
    void unloadDriverAndExpectNoLeaks(); // nothing is left, and it did not take for ever
};
