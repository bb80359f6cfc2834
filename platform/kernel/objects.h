// Locks, timers, tasklets and wait objects, as they are stored in the driver's records. They contain only plain values,
// because the driver zeroes, copies and clears its records as a whole. The scheduler (sched*.cpp) keeps everything
// else, such as waiting threads, lock owners and queues, and finds it by the address of the object. The scheduler
// panics if the memory of an object is freed while the object is in use, or if a queued tasklet or a pending timer was
// cleared.
#pragma once

#include "platform/kernel/types.h"

namespace kern {

// A zeroed lock is ready for use. There is only one CPU, so a lock excludes other code only by disabling interrupts or
// bottom halves. The kernel layer reports a lock that is taken twice, or held while its owner sleeps.
struct SpinLock {
    u32 reserved;
};

struct Timer {
    u32 expires; // ticks: the value of jiffies() at which the timer runs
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
    u32 done; // number of calls to complete() that no thread has waited for yet
};

struct Semaphore {
    u32 count;
};

struct ListHead {
    ListHead *next, *prev;
};

} // namespace kern
