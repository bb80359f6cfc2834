#include "platform/chip/images.h"

#include <string_view>

namespace chip {

namespace {

constexpr std::size_t kPatchHeader = 30, kTrailer = 36;

struct Section {
    u32 address;
    u8 chip, features;
    std::string_view date; // 13 characters
};
constexpr Section kInstructions{0x00100000, 0x52, 0x01, "202503141200N"};
constexpr Section kData{0x02090000, 0x52, 0x01, "202503141201D"};
constexpr Section kCr4{0x00200000, 0x52, 0x02, "202503141202C"};

std::span<const u8> bytes(std::string_view text) { return {reinterpret_cast<const u8 *>(text.data()), text.size()}; }

// Returns a section with pseudo-random bytes, which depend on the seed. The section begins with the revision and ends
// with the CRC-32 of its other bytes.
Block filled(std::size_t length, u32 seed, u8 revision = 0)
{
    Block section(length);
    for (std::size_t i = 0; i + 4 < length; i++) {
        seed = seed * 1664525 + 1013904223;
        section.byte(i, seed >> 24);
    }
    section.byte(0, revision);
    return section.word(length - 4, crc32(std::span(section).first(length - 4)));
}

Block trailer(const Section &section, std::size_t length)
{
    Block block(kTrailer);
    block.word(0, section.address).byte(4, section.chip).byte(5, section.features);
    return block.overwriteBytes(16, bytes(section.date)).word(32, static_cast<u32>(length - 4));
}

} // namespace

u32 crc32(std::span<const u8> bytes)
{
    u32 crc = 0xFFFFFFFF;
    for (u8 value : bytes) {
        crc ^= value;
        for (int bit = 0; bit < 8; bit++)
            crc = crc & 1 ? crc >> 1 ^ 0xEDB88320 : crc >> 1;
    }
    return ~crc;
}

bool hasValidCrc(std::span<const u8> section)
{
    if (section.size() < 4)
        return false;
    const std::size_t length = section.size() - 4;
    return View(section).word(length) == crc32(section.first(length));
}

bool isForRevision(std::span<const u8> section, u8 revision) { return !section[0] == !revision; }

Block romPatch(std::size_t length, u8 revision)
{
    Block image(kPatchHeader);
    image.overwriteBytes(0, bytes("20250314115900a")).overwriteBytes(16, bytes("QL52"));
    image.overwriteBytes(20, bytes("\x8a\x10\x8a\x10")).overwriteBytes(24, bytes("\x01\x02\x03\x04"));
    const Block data = filled(length - kPatchHeader, 1, revision);
    u16 sum = 0;
    for (u8 value : data)
        sum = static_cast<u16>(sum + value);
    return image.half(28, sum).append(data);
}

Block n9Image(std::size_t length, u8 revision)
{
    const std::size_t data = (length - 2 * kTrailer) / 5, instructions = length - 2 * kTrailer - data;
    Block image = filled(instructions, 2, revision).append(filled(data, 3, revision));
    return image.append(trailer(kInstructions, instructions)).append(trailer(kData, data));
}

Block cr4Image(std::size_t length)
{
    Block image = filled(length - kTrailer, 4);
    return image.append(trailer(kCr4, length - kTrailer));
}

} // namespace chip
