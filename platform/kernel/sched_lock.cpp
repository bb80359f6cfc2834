// Mutual exclusion on the simulated CPU: disabled interrupts, disabled bottom halves, and spin locks, whose use is
// checked.
#include "platform/kernel/sched_cpu.h"

namespace kern {
using namespace detail;

// --- contexts -----------------------------------------------------------------------------------------

bool in_interrupt() { return cpu.busy > 0; }
bool irqs_disabled() { return cpu.irq_off; }

void local_irq_disable()
{
    allow_random_interrupt();
    cpu.irq_off = true;
}

void local_irq_enable()
{
    cpu.irq_off = false;
    serve_irqs_and_softirqs_if_due();
}

u32 local_irq_save()
{
    allow_random_interrupt();
    return std::exchange(cpu.irq_off, true);
}

void local_irq_restore(u32 state)
{
    cpu.irq_off = state != 0;
    serve_irqs_and_softirqs_if_due();
}

void local_bh_disable()
{
    allow_random_interrupt();
    cpu.busy++;
}

void local_bh_enable()
{
    if ((cpu.busy & (HARD - 1)) == 0)
        panic("bottom halves are enabled more often than they were disabled");
    if (--cpu.busy == 0)
        serve_irqs_and_softirqs_if_due();
}

// --- locks --------------------------------------------------------------------------------------------

static std::string describe_lock_owner(const Held &held)
{
    std::string text = "taken " + describe_caller(held.caller) + " by \"" + held.thread->name + "\"";
    if (held.activity.kind)
        text += std::string(", ") + held.activity.kind + " " + format_symbol(held.activity.function);
    return text;
}

[[noreturn, gnu::cold]] static void report_invalid_lock(const SpinLock &lock, const void *caller)
{
    for (const Held &held : std::span(cpu.held, cpu.held_count))
        if (held.lock == &lock)
            panic("lock %p is taken twice: %s, while it is held, %s", static_cast<const void *>(&lock),
                  describe_caller(caller).c_str(), describe_lock_owner(held).c_str());
    panic("more than %u locks are held at once", MAX_HELD);
}

[[noreturn, gnu::cold]] static void report_unlock_of_free_lock(const SpinLock &lock, const void *caller)
{
    panic("lock %p is released %s, but nobody holds it", static_cast<const void *>(&lock),
          describe_caller(caller).c_str());
}

static void record_held_lock(const SpinLock &lock, const void *caller)
{
    const u32 count = cpu.held_count;
    for (u32 i = 0; i < count; i++)
        if (cpu.held[i].lock == &lock) [[unlikely]]
            report_invalid_lock(lock, caller);
    if (count == MAX_HELD) [[unlikely]]
        report_invalid_lock(lock, caller);
    cpu.held[count] = {&lock, caller, cpu.current, cpu.activity};
    cpu.held_count = count + 1;
}

// Removes a lock from the held locks. The search begins with the lock that was taken last, because this is nearly
// always the right one. But locks may be released in any order.
static void release_held_lock(const SpinLock &lock, const void *caller)
{
    u32 i = cpu.held_count;
    while (i > 0 && cpu.held[i - 1].lock != &lock)
        i--;
    if (i == 0) [[unlikely]]
        report_unlock_of_free_lock(lock, caller);
    for (cpu.held_count--; i <= cpu.held_count; i++)
        cpu.held[i - 1] = cpu.held[i];
}

void spin_lock(SpinLock &lock)
{
    allow_random_interrupt();
    record_held_lock(lock, __builtin_return_address(0));
}

void spin_unlock(SpinLock &lock)
{
    release_held_lock(lock, __builtin_return_address(0));
    allow_random_interrupt();
}

void spin_lock_bh(SpinLock &lock)
{
    local_bh_disable();
    record_held_lock(lock, __builtin_return_address(0));
}

void spin_unlock_bh(SpinLock &lock)
{
    release_held_lock(lock, __builtin_return_address(0));
    local_bh_enable();
}

u32 spin_lock_irqsave(SpinLock &lock)
{
    const u32 state = local_irq_save();
    record_held_lock(lock, __builtin_return_address(0));
    return state;
}

void spin_unlock_irqrestore(SpinLock &lock, u32 state)
{
    release_held_lock(lock, __builtin_return_address(0));
    local_irq_restore(state);
}

void detail::check_locks_in_freed_memory(uptr start, uptr end)
{
    for (u32 i = 0; i < cpu.held_count; i++) {
        const uptr address = reinterpret_cast<uptr>(cpu.held[i].lock);
        if (address >= start && address < end)
            panic("memory ends with a held lock in it, %s", describe_lock_owner(cpu.held[i]).c_str());
    }
}

// --- checks of the context ----------------------------------------------------------------------------

void might_sleep(const char *what)
{
    if (cpu.busy == 0 && !cpu.irq_off && cpu.held_count == 0 && !cpu.in_event) [[likely]]
        return;
    if (cpu.activity.kind)
        panic("%s may sleep, but is called in %s %s", what, cpu.activity.kind,
              format_symbol(cpu.activity.function).c_str());
    if (cpu.held_count > 0)
        panic("%s may sleep, but a lock is held, %s", what, describe_lock_owner(cpu.held[cpu.held_count - 1]).c_str());
    panic("%s may sleep, but %s are disabled", what, cpu.irq_off ? "interrupts" : "bottom halves");
}

void detail::check_locks_and_irqs_restored(u32 busy, u32 held, bool irq_off)
{
    if (cpu.held_count > held)
        panic("a lock is still held at the end of its context, %s",
              describe_lock_owner(cpu.held[cpu.held_count - 1]).c_str());
    if (cpu.held_count < held)
        panic("a lock was released that the code below holds");
    if (cpu.busy != busy)
        panic("bottom halves are not as they were found: disabled %u times, before %u", cpu.busy % HARD, busy % HARD);
    if (cpu.irq_off != irq_off)
        panic("interrupts are left %s", cpu.irq_off ? "disabled" : "enabled");
}

} // namespace kern
