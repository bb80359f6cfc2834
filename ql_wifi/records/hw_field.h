// Bit fields in the chip's formats, such as descriptors and firmware commands. A format is an array of 32-bit words.
// The code that writes a format and the code that prints it use the same HwField constants.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct HwField {
    u8 word;
    u32 mask;
};

// Returns the value of a field. Word is le32 for words in the chip's byte order, or u32 in the CPU's byte order.
template <class Word>
constexpr u32 field_get(const Word *words, HwField field)
{
    return (u32(words[field.word]) & field.mask) >> __builtin_ctz(field.mask);
}

// Writes a value to a field. Drops the bits of the value that don't fit into the field.
template <class Word>
constexpr void field_set(Word *words, HwField field, u32 value)
{
    words[field.word] = (u32(words[field.word]) & ~field.mask) | (value << __builtin_ctz(field.mask) & field.mask);
}
