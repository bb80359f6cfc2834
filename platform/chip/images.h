// Stand-in images for the chip's processors, in the layout that its ROM code loads. Each section ends with the
// CRC-32 of what stands before it, so a lost piece or a wrong offset shows when the section is started. Patch and N9
// sections begin with the chip revision that they are for. The CR4's image is the same for all.
#pragma once

#include "platform/chip/bytes.h"

namespace chip {

u32 crc32(std::span<const u8>);
bool hasValidCrc(std::span<const u8> section); // its last word fits the rest
bool isForRevision(std::span<const u8> section,
                   u8 revision); // revision 0 has images of its own, and all others share theirs

// Lengths are those of the whole image. The sizes of a real release: 11150, 459960 and 116516.
Block romPatch(std::size_t length, u8 revision = 0x10);
Block n9Image(std::size_t length, u8 revision = 0x10); // two sections: instructions, then data
Block cr4Image(std::size_t length);

} // namespace chip
