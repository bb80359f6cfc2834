// Builds substitutes for the firmware images, in the layout that the chip's ROM code loads. Each section ends with the
// CRC-32 of its other bytes, by which the ROM code detects a lost piece or a wrong offset after the download. Sections
// of the patch and of the N9 begin with the chip revision for which they are built. The CR4's image is the same for all
// revisions.
#pragma once

#include "platform/chip/bytes.h"

namespace chip {

u32 crc32(std::span<const u8>);
bool hasValidCrc(std::span<const u8> section); // true: the last word is the CRC-32 of the other bytes
// True: the ROM code of this chip revision accepts the section. Revision 0 has images of its own, and all other
// revisions share the same images.
bool isForRevision(std::span<const u8> section, u8 revision);

// Each function returns an image with the given total length. The images of a real release have 11150, 459960 and
// 116516 bytes.
Block romPatch(std::size_t length, u8 revision = 0x10);
Block n9Image(std::size_t length, u8 revision = 0x10); // two sections: instructions, then data
Block cr4Image(std::size_t length);

} // namespace chip
