// What the ciphers make of a protected frame. Whoever uses the air compares keys and reads plain text; these are the
// bytes that a receiver without a key would see.
#pragma once

#include "platform/air/frame.h"

#include <map>

namespace air {

class Sealer {
  public:
    // Header and body, without the check sum.
    Bytes seal(const Frame &);

  private:
    Bytes tkip(const Frame &, std::span<const u8> key);
    std::map<Address, Bytes> parts; // TKIP proves a body as a whole, behind its last part
};

} // namespace air
