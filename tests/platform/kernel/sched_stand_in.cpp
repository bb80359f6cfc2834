// Stands in for the rest of the kernel until it is there; then this file goes. Weak, so that the real
// functions win.
#include "platform/kernel/internal.h"
#include "platform/kernel/log.h"

#define STAND_IN __attribute__((weak))

namespace kern {

static Kernel *running;

STAND_IN Kernel::Kernel(Options options)
{
    running = this;
    detail::sched_part.boot(options);
}
STAND_IN Kernel::~Kernel()
{
    detail::sched_part.shutdown();
    running = nullptr;
}
STAND_IN Kernel &kernel() { return *running; }
STAND_IN void Kernel::run(u64 us) { detail::run_for(us); }
STAND_IN void Kernel::fireIrq(int line) { fire_irq(line); }
STAND_IN Ledger Kernel::ledger() const
{
    Ledger ledger{};
    detail::sched_part.count(ledger);
    return ledger;
}
STAND_IN void log_write(u32, int, const char *, std::span<const Arg>) {}

namespace detail {
STAND_IN void netdev_softirq() {}
STAND_IN bool netdev_softirq_pending() { return false; }
STAND_IN bool fails(u64 Faults::*n_th, u64 Faults::*)
{
    return running->faults.*n_th && --(running->faults.*n_th) == 0;
}
} // namespace detail

} // namespace kern
