// What the ciphers make of a protected frame. Whoever uses the air compares keys and reads plain text; these are the
// bytes that a receiver without a key would see.
#pragma once

#include "platform/air/frame.h"

namespace air {

// TKIP's proof of a whole body, with the key of its direction. Where a body travels in parts, its sender puts the proof
// behind it and its receiver takes it off: hardware deals with whole ones only.
Bytes computeTkipMic(std::span<const u8> key, const Address &to, const Address &from, u8 tid, std::span<const u8> body);
constexpr std::size_t TKIP_MIC_LENGTH = 8, TKIP_MIC_KEY_FROM_AP = 16,
                      TKIP_MIC_KEY_FROM_STATION = 24; // in the pairwise key

class FrameEncryptor {
  public:
    // Header and body, without the check sum.
    Bytes protectFrame(const Frame &);

  private:
    Bytes encryptTkip(const Frame &, std::span<const u8> key);
};

} // namespace air
