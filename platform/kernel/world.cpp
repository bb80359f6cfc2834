// The hosted kernel as a whole: boots and shuts down its parts, loads the driver's module, and checks what the module
// leaves behind.
#include "platform/kernel/world.h"
#include "platform/kernel/internal.h"

#include <algorithm>
#include <iterator>
#include <set>
#include <sstream>
#include <utility>

namespace kern {
namespace {

// The parts of the kernel layer, in the order in which they boot. They shut down in reverse order.
const detail::Part *const kParts[] = {
    &detail::log_part,  &detail::sched_part, &detail::memory_part, &detail::pci_part,
    &detail::file_part, &detail::user_part,  &detail::netdev_part,
};

Kernel *running;

struct Loaded {
    const Module *module;
    Ledger before;
    std::multiset<std::string> alive_before; // lines of describe_live_objects() before the module was loaded
} loaded;

std::string describe_live_objects()
{
    std::string text;
    for (const detail::Part *part : kParts)
        part->describe(text);
    return text;
}

std::multiset<std::string> split_lines(const std::string &text)
{
    std::istringstream in(text);
    std::multiset<std::string> lines;
    for (std::string line; std::getline(in, line);)
        lines.insert(line);
    return lines;
}

struct Count {
    const char *name;
    std::size_t Ledger::*value;
};
constexpr Count kCounts[] = {
    {"memory blocks", &Ledger::blocks},
    {"bytes in them", &Ledger::bytes},
    {"page fragments", &Ledger::fragments},
    {"packets", &Ledger::packets},
    {"coherent blocks", &Ledger::coherent},
    {"mappings to the device", &Ledger::mapped_to},
    {"mappings from the device", &Ledger::mapped_from},
    {"threads", &Ledger::threads},
    {"timers", &Ledger::timers},
    {"tasklets", &Ledger::tasklets},
    {"interrupt handlers", &Ledger::irqs},
    {"network devices", &Ledger::netdevs},
    {"register windows", &Ledger::regions},
    {"files", &Ledger::files},
    {"module references", &Ledger::module_refs},
};

// Panics if a module has left objects behind, after it was unloaded or its init() has failed.
void check_for_leaks(const std::string &module)
{
    const Ledger now = kernel().ledger();
    if (now == loaded.before)
        return;

    std::string text;
    for (const Count &count : kCounts)
        if (now.*count.value != loaded.before.*count.value)
            text += std::string(count.name) + ": " + std::to_string(loaded.before.*count.value) + " before, " +
                    std::to_string(now.*count.value) + " now\n";
    std::vector<std::string> left;
    std::ranges::set_difference(split_lines(describe_live_objects()), loaded.alive_before, std::back_inserter(left));
    for (const std::string &line : left)
        text += "  " + line + "\n";
    panic("%s is gone and left something behind:\n%s", module.c_str(), text.c_str());
}

} // namespace

Kernel &kernel()
{
    if (!running)
        panic("no kernel runs");
    return *running;
}

bool is_kernel_running() { return running; }

Kernel::Kernel(Options options)
{
    if (running)
        panic("one kernel runs at a time");
    running = this;
    seedRandom(options.seed);
    for (const detail::Part *part : kParts)
        part->boot(options);
}

Kernel::~Kernel()
{
    onReceive = nullptr;
    faults = {};
    if (loaded.module) {
        rtnl_lock();
        for (NetDevice *dev = netdev_next(nullptr); dev; dev = netdev_next(dev))
            netdev_close_locked(dev);
        rtnl_unlock();
        if (unloadModule())
            panic("the module is still in use:\n%s", describe_live_objects().c_str());
    }

    detail::free_stack_packets_and_devices();
    if (const Ledger left = ledger(); left != Ledger{})
        panic("still alive at the end:\n%s", describe(left).c_str());
    on_log_end(log, false);
    for (auto part = std::rbegin(kParts); part != std::rend(kParts); ++part)
        (*part)->shutdown();
    running = nullptr;
}

int Kernel::plug(Card &card)
{
    const int slot = detail::pci_plug(card);
    detail::pci_probe_slot(slot);
    return slot;
}

void Kernel::unplug(int slot) { detail::pci_unplug(slot); }

int Kernel::loadModule(const Module &module)
{
    if (loaded.module)
        return -T_EEXIST;

    loaded = {&module, ledger(), split_lines(describe_live_objects())};
    const int result = module.init();
    if (result) {
        loaded.module = nullptr;
        check_for_leaks(module.name);
    }
    return result;
}

int Kernel::unloadModule()
{
    if (!loaded.module)
        return -T_ENOENT;
    if (ledger().module_refs)
        return -T_EBUSY;

    const Module &module = *std::exchange(loaded.module, nullptr);
    module.exit();
    check_for_leaks(module.name);
    return 0;
}

Ledger Kernel::ledger() const
{
    Ledger all = {};
    for (const detail::Part *part : kParts)
        part->count(all);
    return all;
}

std::string Kernel::describe(const Ledger &ledger) const
{
    if (ledger == Ledger{})
        return {};
    std::string text;
    for (const Count &count : kCounts)
        if (ledger.*count.value)
            text += std::string(count.name) + ": " + std::to_string(ledger.*count.value) + "\n";
    return text + describe_live_objects();
}

void Kernel::run(u64 us) { detail::run_for(us); }

bool Kernel::runUntil(const std::function<bool()> &condition, u64 at_most_us)
{
    constexpr u64 CONDITION_POLL_US = 100; // µs between two tests of the condition
    for (u64 left = at_most_us; !condition(); left -= std::min(left, CONDITION_POLL_US)) {
        if (!left)
            return false;
        run(std::min(left, CONDITION_POLL_US));
    }
    return true;
}

void Kernel::fireIrq(int line) { fire_irq(line); }

bool detail::should_fail(u64 Faults::*n_th, u64 Faults::*counter)
{
    if (!running)
        return false;
    Faults &faults = running->faults;
    if (counter)
        faults.*counter += 1;
    if (!(faults.*n_th) || --(faults.*n_th))
        return false;
    if (faults.consecutive_failures > 1) {
        faults.consecutive_failures--;
        faults.*n_th = 1;
    }
    return true;
}

} // namespace kern
