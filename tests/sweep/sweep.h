// Runs a scenario many times, each time with a fault at another moment, with another random seed, or with another
// command or setting.
//
// A failed scenario prints the number of its moment. This command runs only moment 17 again:
//
//     SWEEP=17 ./test -R NAME
#pragma once

#include "board/board.h"
#include "platform/chip/firmware.h"

#include <functional>

constexpr unsigned kSeconds = 50; // default limit for a scenario's processor time, in seconds

// Runs the scenario for "some" moments, spread evenly over 1 to "last". The scenario decides what a moment means: for
// example, the number of the operation that fails, or a random seed. For each moment, the scenario runs in a process of
// its own: a violation that the kernel layer detects ends only this process. The environment variable SWEEP=whole runs
// all moments. SWEEP=17 runs only moment 17, in the test's own process and with no limit on its processor time.
void runScenarioSweep(u64 last, u64 some, const std::function<void(u64 moment)> &scenario, unsigned seconds = kSeconds);

// Numbers of operations in a scenario without a fault. A sweep injects its faults at such operations. "closed" contains
// the resources that are still in use when the interface is closed, or zeros if the test doesn't need them.
struct Counts {
    u64 allocations, mappings, commands, accesses;
    kern::Ledger closed;
};
Counts countOperationsWithoutFault();
Counts countOperationsInChild(const std::function<Counts()> &scenario); // runs the scenario in a child process

// Faults of the firmware's reply to a command: missing, late, of a wrong length, or a refusal.
extern const std::vector<chip::ReplyQuirk> quirks;
// Applies the quirk to the n-th command from now on that needs a reply, whatever the command is.
void set_nth_reply_quirk(chip::Firmware &, u64 n, const chip::ReplyQuirk &);

// A board with one card, and the steps from loading its driver to closing vn0. The constructor doesn't load the
// driver.
struct CardScenario : Board {
    explicit CardScenario(bool shuffle = false, u64 seed = 1);

    bool loadDriver(); // true: the driver has created vn0
    bool open();
    void exchangeFramesAndShowEeprom(); // exchanges frames in both directions, then runs the command "e2pinfo"
    void close();
    // Calls the four functions above in this order, and tests the BSS after open(). Ends early if vn0 can't come up.
    void runCardLifecycle();
    // True: the firmware has our MAC address and an active BSS, the radio is on the profile's channel, and frames pass
    // in both directions. Also returns true if the card is gone.
    bool testBssUnlessCardGone();
    bool testFrameForwarding(std::size_t frames);
    // Removes the injected faults, and expects that the interface comes up and works. When it is closed again, no
    // more resources may be in use than "closed" contains.
    void expectOpenAndCloseWithoutFault(const kern::Ledger &closed);
    // Expects that all resources are free, and that the scenario took less than 100 s of the board's time.
    void unloadDriverAndExpectNoLeaks();
};
