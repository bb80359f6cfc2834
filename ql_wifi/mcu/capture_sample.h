// Unpacks the I/Q samples that the chip captures. Each sample is a 32-bit word. From the lowest bit on, it contains Q,
// I, and the receiver's gains (LPF, then LNA).
#pragma once

#include "ql_wifi/os/linux/types.h"

// Returns how many bits I and Q each have in a sample. Both are in two's complement. node: the point in the receiver
// where the chip takes the samples. Returns 0 for a node that the spectrum commands don't support. The callers then use
// the capture commands of the RF test.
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
