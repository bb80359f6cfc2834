// Byte buffers whose values are read and written by offset. Values are little-endian, as on the chip's processors.
#pragma once

#include "platform/kernel/types.h"

#include <span>
#include <vector>

namespace chip {

// Read-only bytes, mostly from the host. The functions don't check the length: the caller does this first.
class View : public std::span<const u8> {
  public:
    using std::span<const u8>::span;
    View(std::span<const u8> bytes) : std::span<const u8>(bytes) {}

    u8 byte(std::size_t at) const { return (*this)[at]; }
    u16 half(std::size_t at) const { return static_cast<u16>(byte(at) | byte(at + 1) << 8); }
    u32 word(std::size_t at) const { return half(at) | static_cast<u32>(half(at + 2)) << 16; }
    View from(std::size_t at) const { return subspan(at); }
    View from(std::size_t at, std::size_t length) const { return subspan(at, length); }
};

// A buffer with its own memory. The bytes of Block(length) are 0 until they are written.
class Block : public std::vector<u8> {
  public:
    using std::vector<u8>::vector;
    explicit Block(std::span<const u8> bytes) : std::vector<u8>(bytes.begin(), bytes.end()) {}

    Block &byte(std::size_t at, u32 value)
    {
        (*this)[at] = static_cast<u8>(value);
        return *this;
    }
    Block &half(std::size_t at, u32 value) { return byte(at, value).byte(at + 1, value >> 8); }
    Block &word(std::size_t at, u32 value) { return half(at, value).half(at + 2, value >> 16); }
    Block &overwriteBytes(std::size_t at, std::span<const u8> bytes)
    {
        for (u8 value : bytes)
            (*this)[at++] = value;
        return *this;
    }
    Block &append(std::span<const u8> bytes)
    {
        insert(end(), bytes.begin(), bytes.end());
        return *this;
    }
};

// Most events and responses to the host are first filled with this value. It remains in the bytes without a defined
// meaning, so that no driver can rely on them.
constexpr u8 kUnsetByte = 0xA5;
inline Block unsetBytes(std::size_t length) { return Block(length, kUnsetByte); }

} // namespace chip
