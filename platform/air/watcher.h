// The rules of the air. Whoever breaks one is named; a test that did not ask for it fails.
#pragma once

#include "platform/air/frame.h"

#include <map>

namespace air {

class Listener;

// How a station stands to a sender.
struct Link {
    bool joined = false;
    bool awake = true;  // it hears what is for itself,
    bool dozes = false; // though not what is for all
    Key key{};          // its data is protected with
    bool protects_management = false;
};

class Watcher {
  public:
    void checkFrameRules(const Frame &, const std::vector<Listener *> &);

    std::vector<std::string> violations;
    bool watches = true;

  private:
    void reportViolation(const Frame &, const std::string &what);
    void checkBeacon(const Frame &);
    std::map<Address, u32> wrong_width_beacons;       // beacons in a row whose width the radio does not have
    std::map<std::pair<Address, Bytes>, u64> numbers; // the newest one of each sender's keys
};

} // namespace air
