// Interrupt lines: requests, handlers, and the order in which interrupts and softirqs are served.
#include "platform/kernel/sched_cpu.h"

#include <algorithm>
#include <array>
#include <bit>

namespace kern {
using namespace detail;

// How often the handlers of a line may run while the line stays raised. If they run more often, the kernel reports an
// interrupt storm.
constexpr u32 MAX_RUNS_RAISED = 1000;
constexpr u32 MAX_RUNS_AT_ONCE = 100'000; // limit for all lines together, in one call of serve_interrupts()

struct Handler {
    IrqHandler function;
    void *cookie;
    std::string name;
    const void *caller;
};
struct Line {
    std::vector<Handler> handlers;
    bool shared;
    u32 runs_raised;
};
static std::array<Line, IRQ_LINES> lines;

static u64 irq_line_mask(int line)
{
    if (line < 0 || line >= IRQ_LINES)
        panic("there is no interrupt line %d", line);
    return u64(1) << line;
}

int request_irq(int line, IrqHandler function, bool shared, const char *name, void *cookie)
{
    might_sleep("request_irq");
    if (line < 0 || line >= IRQ_LINES || !function || (shared && !cookie))
        return -T_EINVAL;
    Line &l = lines[std::size_t(line)];
    if (kernel().faults.irq || (!l.handlers.empty() && !(shared && l.shared)))
        return -T_EBUSY;

    l.shared = shared;
    l.runs_raised = 0;
    l.handlers.push_back({function, cookie, name, __builtin_return_address(0)});
    cpu.lines_taken |= irq_line_mask(line);
    serve_irqs_and_softirqs_if_due();
    return 0;
}

// Removes a handler. The caller is a thread, so no handler runs at this moment, and there is nothing to wait for.
void free_irq(int line, void *cookie)
{
    might_sleep("free_irq");
    const u64 mask = irq_line_mask(line);
    std::vector<Handler> &handlers = lines[std::size_t(line)].handlers;
    const auto found = std::ranges::find(handlers, cookie, &Handler::cookie);
    if (found == handlers.end())
        panic("free_irq: nobody requested line %d with the cookie %p", line, cookie);

    handlers.erase(found);
    if (handlers.empty())
        cpu.lines_taken &= ~mask;
}

void synchronize_irq(int line)
{
    irq_line_mask(line);
    might_sleep("synchronize_irq");
}

void set_irq_line(int line, bool raised)
{
    if (raised) {
        cpu.lines_raised |= irq_line_mask(line);
    } else {
        cpu.lines_raised &= ~irq_line_mask(line);
        lines[std::size_t(line)].runs_raised = 0;
    }
}

void fire_irq(int line)
{
    cpu.lines_fired |= irq_line_mask(line);
    serve_irqs_and_softirqs_if_due();
}

static void run_irq_handlers(int number)
{
    Line &line = lines[std::size_t(number)];
    cpu.lines_fired &= ~irq_line_mask(number);
    cpu.lines_running |= irq_line_mask(number);
    cpu.busy += HARD;
    for (const Handler &handler : line.handlers) {
        cpu.irq_off = true;
        const Activity below =
            std::exchange(cpu.activity, {"interrupt handler", reinterpret_cast<const void *>(handler.function)});
        const u32 busy = cpu.busy, held = cpu.held_count;
        handler.function(number, handler.cookie);
        // A handler may leave interrupts enabled, so cpu.irq_off is only compared with itself.
        check_locks_and_irqs_restored(busy, held, cpu.irq_off);
        cpu.activity = below;
    }
    cpu.busy -= HARD;
    cpu.irq_off = false;
    cpu.lines_running &= ~irq_line_mask(number);
    if (!(cpu.lines_raised & irq_line_mask(number)))
        line.runs_raised = 0;
}

[[noreturn]] static void report_irq_storm(int number)
{
    const Handler &handler = lines[std::size_t(number)].handlers.front();
    panic("interrupt storm: line %d stays raised whatever its handlers do (\"%s\", %s)", number, handler.name.c_str(),
          format_symbol(reinterpret_cast<const void *>(handler.function)).c_str());
}

static int choose_irq_line(u64 due)
{
    if (cpu.shuffle)
        for (u32 skip = random_below(u32(std::popcount(due))); skip > 0; skip--)
            due &= due - 1;
    return std::countr_zero(due);
}

// Runs the handlers of all pending lines. Lines are level-triggered: the handlers run again if their line is still
// raised.
void detail::serve_interrupts()
{
    u32 runs = 0;
    while (const u64 due = pending_interrupts()) {
        const int number = choose_irq_line(due);
        if (++lines[std::size_t(number)].runs_raised > MAX_RUNS_RAISED || ++runs > MAX_RUNS_AT_ONCE)
            report_irq_storm(number);
        run_irq_handlers(number);
    }
}

void detail::serve_irqs_and_softirqs()
{
    if (cpu.irq_off || cpu.in_event)
        return;
    serve_interrupts();
    if (cpu.busy == 0)
        serve_softirqs();
}

void detail::clear_irq_handlers()
{
    for (Line &line : lines)
        line = {};
}

void detail::count_irq_handlers(Ledger &ledger)
{
    for (const Line &line : lines)
        ledger.irqs += line.handlers.size();
}

void detail::describe_irq_handlers(std::string &text)
{
    for (int number = 0; number < IRQ_LINES; number++)
        for (const Handler &handler : lines[std::size_t(number)].handlers)
            text += "interrupt handler \"" + handler.name + "\" on line " + std::to_string(number) + ", requested " +
                    describe_caller(handler.caller) + "\n";
}

} // namespace kern
