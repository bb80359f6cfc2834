// Kernel memory. A ledger knows every live block with the place that allocated it; the n-th allocation can
// be made to fail (see world.h). Memory that a device may reach lies in one arena, so that a bus address is
// arithmetic: 32 bits, never 0, in a 64-bit process.
#pragma once

#include "platform/kernel/types.h"

namespace kern {

void *alloc_atomic(std::size_t size); // never sleeps, not zeroed; null when there is none
void *alloc(std::size_t size);        // may sleep, not zeroed
void free(void *);                    // of both; null is fine
void *valloc(std::size_t size);       // large, may sleep, not zeroed
void vfree(void *);

// Page fragments: raw buffers with a count of users, for received frames.
u8 *frag_alloc(std::size_t size); // never sleeps
void frag_get(u8 *anywhere_inside);
void frag_put(u8 *anywhere_inside);

} // namespace kern
