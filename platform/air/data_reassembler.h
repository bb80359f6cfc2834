// DataReassembler: extracts the MSDUs from received 802.11 data frames. It joins fragments, splits A-MSDUs into their
// subframes, and drops duplicates.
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
    // Calls Deliver for each MSDU that the frame completes. The caller has already compared the frame's key. own: the
    // receiver's key, with which the TKIP MIC of a fragmented MSDU is checked.
    void deliverMsdus(const Frame &, const Key &own, Counted &, const Deliver &);
    void resetReassembly() { newest.clear(), parts = {}; }

  private:
    bool checkAndRemoveTkipMic(const Frame &last, const Key &);

    std::map<u8, u16> newest; // by TID: sequence control of the last unicast frame
    struct {
        u16 number = 0;
        u8 next = 0;
        Address to{}, from{};
        Bytes body;
    } parts;
};

// Returns the body of an A-MSDU that contains these Ethernet frames. Each subframe begins with its addresses and
// length. Every subframe but the last is padded to a multiple of four bytes.
Bytes buildAmsdu(const std::vector<Bytes> &ethernet);
constexpr u8 QOS_AMSDU_PRESENT = 0x80; // bit of the QoS Control field: the body is an A-MSDU

} // namespace air
