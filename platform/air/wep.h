// Shared-key authentication sends real cipher text: ARC4 over the body and its check sum.
#pragma once

#include "platform/air/frame.h"

namespace air {

u32 computeCrc32(std::span<const u8>); // CRC-32 as 802.11 has it
Bytes arc4(std::span<const u8> key, std::span<const u8> text);

// IV, number of the key, cipher text. Back: nothing when the check sum is wrong.
Bytes wepEncrypt(std::span<const u8> body, std::span<const u8> key, u8 key_id, const std::array<u8, 3> &iv);
Bytes wepDecrypt(std::span<const u8> sealed, std::span<const u8> key);

} // namespace air
