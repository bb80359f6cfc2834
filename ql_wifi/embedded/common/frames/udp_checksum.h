// Computes the complete UDP checksum of IPv4 frames. For ICMPv6, computes only the sum of 16-bit words, from which the
// caller forms the checksum.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include <span>

// Adds big-endian 16-bit words to "start" and returns the sum. An odd last byte is the high byte of a word.
u32 ones_complement_sum16(std::span<const u8>, u32 start);
// Returns the UDP checksum of an Ethernet frame, in network byte order. The frame may have a VLAN tag. The IP header
// must have no options, and the UDP checksum field must be 0. Returns 0 if the length in the UDP header is below 8, or
// if the frame is shorter than this length.
u16 VSMP_UDP_Checksum(const NDIS_PACKET *);
