// WEP encryption, with ARC4 and CRC-32. Most frames on the simulated medium are plain text, but shared-key
// authentication sends real cipher text: ARC4 over the body and its CRC-32.
#pragma once

#include "platform/air/frame.h"

namespace air {

u32 computeCrc32(std::span<const u8>); // returns the CRC-32 that 802.11 uses for FCS and ICV
Bytes arc4(std::span<const u8> key, std::span<const u8> text);

// wepEncrypt returns the IV, the key ID, and the encrypted body with its ICV. wepDecrypt returns the decrypted body, or
// nothing if the ICV is wrong.
Bytes wepEncrypt(std::span<const u8> body, std::span<const u8> key, u8 key_id, const std::array<u8, 3> &iv);
Bytes wepDecrypt(std::span<const u8> sealed, std::span<const u8> key);

} // namespace air
