// The checksum of UDP over IPv4.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include <span>

u32 ones_complement_sum16(std::span<const u8>, u32 start); // of big-endian words; an odd last byte counts as a high one
// Of an Ethernet frame, with or without a VLAN tag, whose IP header has no options and whose checksum field is 0. As it
// is stored there; 0 for a frame that is shorter than it says.
u16 VSMP_UDP_Checksum(const NDIS_PACKET *);
