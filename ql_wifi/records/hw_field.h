// Fields of the chip's formats, which are rows of 32-bit words. A format's writer and its printer use the same fields.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct HwField {
    u8 word;
    u32 mask;
};

// The words are little-endian ones in place (le32), or plain ones under construction (u32).
template <class Word>
constexpr u32 field_get(const Word *words, HwField field)
{
    return (u32(words[field.word]) & field.mask) >> __builtin_ctz(field.mask);
}

// A value wider than its field does not spill into the neighbours.
template <class Word>
constexpr void field_set(Word *words, HwField field, u32 value)
{
    words[field.word] = (u32(words[field.word]) & ~field.mask) | (value << __builtin_ctz(field.mask) & field.mask);
}
