// Compares MAC addresses, and defines the broadcast address and the zero address.
#pragma once

#include "ql_wifi/os/linux/types.h"

// True: the MAC addresses are the same. The data path compares several addresses for each frame, so this function is
// inline. It compares in two steps, because the compiler would call a function to compare six bytes.
inline bool same_address(const u8 *a, const u8 *b)
{
    return __builtin_memcmp(a, b, 4) == 0 && __builtin_memcmp(a + 4, b + 4, 2) == 0;
}
constexpr u8 BROADCAST_ADDR[ADDR_LEN] = {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};
constexpr u8 ZERO_ADDR[ADDR_LEN] = {}; // means "no address"
inline bool is_broadcast(const u8 *addr) { return same_address(addr, BROADCAST_ADDR); }
inline bool is_zero_addr(const u8 *addr) { return same_address(addr, ZERO_ADDR); }
