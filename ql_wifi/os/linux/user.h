// The memory of the process whose request is being served.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include "platform/kernel/netdev.h"

using kern::capable_net_admin; // true: that process may configure the network

inline bool is_user_memory_accessible(const void *user, u32 len)
{
    return kern::is_user_memory_accessible(user, len);
} // readable and writable
// TRUE when all of it was copied. What could not be read is zeroed.
inline int copy_from_user(void *to, const void *user, u32 len) { return kern::copy_from_user(to, user, len) == 0; }
inline int copy_to_user(void *user, const void *from, u32 len) { return kern::copy_to_user(user, from, len) == 0; }
