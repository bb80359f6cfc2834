// Unpacks the I/Q samples that the chip captures. Each 32-bit word contains Q in the low bits, then I, then the
// receiver's gains (LNA and LPF).
#pragma once

#include "ql_wifi/os/linux/types.h"

// Returns how many bits I and Q have in the samples of a capture node. Both values are in two's complement. Returns 0
// if only the capture of the RF test supports this node, and not the spectrum commands.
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
