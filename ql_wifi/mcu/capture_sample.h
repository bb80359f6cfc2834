// Samples of a capture, as its node packs them: Q in the low bits, I above it, then the gains of the receiver.
#pragma once

#include "ql_wifi/os/linux/types.h"

// Of I and of Q each, in two's complement. 0: a node of the RF test's own capture.
constexpr u32 sample_bit_width(u32 node)
{
    const u32 iqc_node = node & ~0x1000u;
    if (node >= 11 && node <= 14)
        return 10;
    return iqc_node >= 0x200B && iqc_node <= 0x200E ? 12 : 0;
}

constexpr s32 extract_signed_bits(u32 word, u32 first, u32 bits)
{
    return s32(word << (32 - first - bits)) >> (32 - bits);
}
constexpr u32 lna_index(u32 sample) { return sample >> 28 & 0x3; }
constexpr u32 lpf_index(u32 sample) { return sample >> 24 & 0xF; }
