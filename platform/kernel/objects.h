// The plain halves of kernel objects. They lie in records that are zeroed, copied and cleared whole, so
// they hold nothing but what their owner gave them. Who waits on them, who holds them and whether they are
// queued is the kernel's business: it finds that by the object's address, and reports an object whose
// memory is cleared or freed while it is in use.
#pragma once

#include "platform/kernel/types.h"

namespace kern {

// All zero is an unlocked lock. One CPU: a lock keeps others out by what it disables, and the kernel
// watches that it is not taken twice and not held across a sleep.
struct SpinLock {
    u32 reserved;
};

struct Timer {
    u32 expires; // in ticks
    void (*function)(uptr data);
    uptr data;
};

struct Tasklet {
    void (*function)(uptr data);
    uptr data;
};

struct WaitQueue {
    u32 reserved;
};

struct Completion {
    u32 done; // signals nobody has waited for yet
};

struct Semaphore {
    u32 count;
};

struct ListHead {
    ListHead *next, *prev;
};

} // namespace kern
