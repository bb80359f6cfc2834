// Makes frames of the bodies that travel: joins the parts of one, takes those apart that travel together, and passes
// over what came before.
#pragma once

#include "platform/air/frame.h"

#include <functional>
#include <map>

namespace air {

class DataReassembler {
  public:
    struct Counted {
        u64 repeated = 0, unreadable = 0, fragments = 0;
    };
    using Deliver = std::function<void(const Address &to, const Address &from, std::span<const u8> body)>;
    void deliverMsdus(const Frame &, const Key &own, Counted &, const Deliver &); // a data frame whose key was right
    void resetReassembly() { newest.clear(), parts = {}; }

  private:
    bool checkAndRemoveTkipMic(const Frame &last, const Key &);

    std::map<u8, u16> newest; // sequence control of each TID's last frame
    struct {
        u16 number = 0;
        u8 next = 0;
        Address to{}, from{};
        Bytes body;
    } parts;
};

// Several Ethernet frames as one body. Each begins with its addresses and length, and is filled up to a multiple of
// four but the last.
Bytes buildAmsdu(const std::vector<Bytes> &ethernet);
constexpr u8 QOS_AMSDU_PRESENT = 0x80; // of the QoS field

} // namespace air
