// Returns random bytes that can't be predicted, for keys and nonces.
#pragma once

#include "platform/kernel/log.h"

inline void os_random_bytes(void *buf, u32 len) { kern::random_bytes({static_cast<u8 *>(buf), len}); }
