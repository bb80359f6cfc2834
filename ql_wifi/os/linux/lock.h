// Spinlocks, atomic bits, completions, semaphores and tasklets. The platform has one CPU, so a spinlock only disables
// what could interrupt its holder: bottom halves, or all interrupts. Another thread runs only where the current one
// sleeps or may sleep.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include "platform/kernel/sched.h"

// Holds a lock with bottom halves disabled: no timer, tasklet or transmission of the network stack runs meanwhile.
// BhLocks of different locks may be nested.
class BhLock {
  public:
    explicit BhLock(SpinLock &lock) : lock(lock) { kern::spin_lock_bh(lock); }
    ~BhLock() { kern::spin_unlock_bh(lock); }
    BhLock(const BhLock &) = delete;

  private:
    SpinLock &lock;
};

// Holds a lock with interrupts disabled. The destructor restores the previous interrupt state.
class IrqLock {
  public:
    explicit IrqLock(SpinLock &lock) : lock(lock), state(kern::spin_lock_irqsave(lock)) {}
    ~IrqLock() { kern::spin_unlock_irqrestore(lock, state); }
    IrqLock(const IrqLock &) = delete;

  private:
    SpinLock &lock;
    u32 state;
};

// BhOff disables bottom halves, and IrqOff disables interrupts, both without a lock. The destructors restore the
// previous state.
class BhOff {
  public:
    BhOff() { kern::local_bh_disable(); }
    ~BhOff() { kern::local_bh_enable(); }
    BhOff(const BhOff &) = delete;
};
class IrqOff {
  public:
    IrqOff() : state(kern::local_irq_save()) {}
    ~IrqOff() { kern::local_irq_restore(state); }
    IrqOff(const IrqOff &) = delete;

  private:
    u32 state;
};

inline void OS_SPIN_LOCK_IRQSAVE(SpinLock &lock, u32 *state) { *state = kern::spin_lock_irqsave(lock); }
inline void OS_SPIN_UNLOCK_IRQRESTORE(SpinLock &lock, u32 state) { kern::spin_unlock_irqrestore(lock, state); }
inline void OS_SPIN_LOCK_IRQ(SpinLock &) { kern::local_irq_disable(); }
inline void OS_SPIN_UNLOCK_IRQ(SpinLock &) { kern::local_irq_enable(); }
inline void OS_SPIN_LOCK(SpinLock &) {}
inline void OS_SPIN_UNLOCK(SpinLock &) {}

inline bool OS_TEST_BIT(u32 bit, const u32 *words) { return words[bit / 32] >> (bit % 32) & 1; }
inline void OS_SET_BIT(u32 bit, u32 *words) { __atomic_fetch_or(&words[bit / 32], 1u << (bit % 32), __ATOMIC_RELAXED); }
inline void OS_CLEAR_BIT(u32 bit, u32 *words)
{
    __atomic_fetch_and(&words[bit / 32], ~(1u << (bit % 32)), __ATOMIC_RELAXED);
}

// The functions flags_* access flag words atomically, because the interrupt handler changes these words as well.
inline void flags_set(u32 *word, u32 bits) { __atomic_fetch_or(word, bits, __ATOMIC_RELAXED); }
inline void flags_clear(u32 *word, u32 bits) { __atomic_fetch_and(word, ~bits, __ATOMIC_RELAXED); }
inline bool flags_any(const u32 *word, u32 bits) { return __atomic_load_n(word, __ATOMIC_RELAXED) & bits; }
inline u32 flags_of(const u32 *word, u32 bits) { return __atomic_load_n(word, __ATOMIC_RELAXED) & bits; }
inline void write_barrier() { __atomic_thread_fence(__ATOMIC_RELEASE); }

using kern::complete;
using kern::completion_init;
using kern::down;
using kern::down_trylock; // returns false if another thread holds the semaphore
using kern::in_interrupt;
// True: the caller may sleep. False in interrupts and tasklets, and while bottom halves or interrupts are disabled, for
// example by a BhLock or an IrqLock.
inline bool may_sleep() { return !in_interrupt() && !kern::irqs_disabled(); }
using kern::tasklet_init;
using kern::tasklet_kill;
using kern::tasklet_schedule;
using kern::up;
using kern::wait_for_completion_timeout; // timeout in ticks; returns 0 if it expired
