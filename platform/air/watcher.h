// Watcher: checks that the card's frames follow the rules of 802.11, such as rate, channel width, packet number,
// encryption and power save. Each violation is a text that names sender and receiver. A test fails if any are left in
// `violations` at its end.
#pragma once

#include "platform/air/frame.h"

#include <map>

namespace air {

class Listener;

// The link between a listener and a sender, as the listener knows it.
struct Link {
    bool joined = false;
    bool awake = true;  // the listener receives unicast frames now
    bool dozes = false; // the listener is in power save mode. It may miss group frames, even if it is awake now
    Key key{};          // pairwise key; Cipher::None: data is not encrypted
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
    // By sender: number of successive beacons that announce a channel width which the sender's radio does not cover.
    std::map<Address, u32> wrong_width_beacons;
    std::map<std::pair<Address, Bytes>, u64> numbers; // by sender and key: highest packet number
};

} // namespace air
