// Kernel memory. The kernel layer records each live block and the function that allocated it. A test can make the n-th
// allocation fail (Faults in world.h).
//
// Memory that a device may reach is in one range of addresses (arena.h), so its bus address is calculated from the
// pointer. A bus address is never 0, and has 32 bits, although the process is a 64-bit process.
#pragma once

#include "platform/kernel/types.h"

namespace kern {

void *alloc_atomic(std::size_t size); // never sleeps. Returns memory that is not zeroed, or null
void *alloc(std::size_t size);        // may sleep. Returns memory that is not zeroed, or null
void free(void *);                    // frees memory of alloc_atomic() and alloc(). Null is allowed
void *valloc(std::size_t size);       // for large blocks; may sleep. Returns memory that is not zeroed, or null
void vfree(void *);

// Page fragments: buffers for received frames. A fragment counts its users, and is freed when the last user releases
// it.
u8 *frag_alloc(std::size_t size); // never sleeps; null: no memory
void frag_get(u8 *anywhere_inside);
void frag_put(u8 *anywhere_inside);

} // namespace kern
