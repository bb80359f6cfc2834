// Reads and writes the bit fields of firmware records. The fields follow one another without gaps, from the lowest bit
// on, and a field may span two words. A BIT_FIELDS contains the widths of all fields of a record.
#pragma once

#include "ql_wifi/os/linux/types.h"

// get_bits and put_bits read and write "width" bits, beginning with bit number "at". Bit 0 is the lowest bit of the
// first byte.
inline u32 get_bits(const u8 *bytes, u32 at, u32 width)
{
    u32 value = 0;
    for (u32 i = 0; i < width; i++)
        value |= u32(bytes[(at + i) / 8] >> (at + i) % 8 & 1) << i;
    return value;
}
inline void put_bits(u8 *bytes, u32 at, u32 width, u32 value)
{
    for (u32 i = 0; i < width; i++) {
        u8 &byte = bytes[(at + i) / 8];
        const u32 bit = (at + i) % 8;
        byte = u8((byte & ~(1u << bit)) | (value >> i & 1) << bit);
    }
}

template <u32 NUM>
struct BIT_FIELDS {
    u8 width[NUM];

    constexpr u32 bit_offset(u32 field) const
    {
        u32 bits = 0;
        for (u32 i = 0; i < field; i++)
            bits += width[i];
        return bits;
    }
    template <Wire Record>
    u32 get(const Record &record, u32 field) const
    {
        return get_bits(reinterpret_cast<const u8 *>(&record), bit_offset(field), width[field]);
    }
    template <Wire Record>
    void set(Record &record, u32 field, u32 value) const // cuts off the bits of a value that don't fit
    {
        put_bits(reinterpret_cast<u8 *>(&record), bit_offset(field), width[field], value);
    }
};
