// Copies data from and to the user process that has sent the current ioctl.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include "platform/kernel/netdev.h"

using kern::capable_net_admin; // true: the process has CAP_NET_ADMIN

// True: the process may read and write all "len" bytes that begin at "user".
inline bool is_user_memory_accessible(const void *user, u32 len) { return kern::is_user_memory_accessible(user, len); }
// copy_from_user and copy_to_user return true if all bytes were copied. copy_from_user writes zeros for the bytes that
// it could not read.
inline bool copy_from_user(void *to, const void *user, u32 len) { return kern::copy_from_user(to, user, len) == 0; }
inline bool copy_to_user(void *user, const void *from, u32 len) { return kern::copy_to_user(user, from, len) == 0; }
